/// Messages that come early, late or in bursts.

#include "state/message_buffer.h"

#include <memory>

#include <gmock/gmock.h>

#include <pj/time.h>

#include "engine_fixture.h"
#include "state/engine_state.h"
#include "state/timer_entries.h"

namespace {

using testing::ElementsAre;

// Outside the fixture, because note() is handed over as a plain function and has no other place to
// write to. The fixture empties it before each test.
std::vector<std::pair<call_message_type, int32_t>> handled;  ///< with the number of the group information

pj_status_t note(ko_call_ctx*, const call_message_header* message, size_t)
{
    const bool is_update = message->type == kCallMessageGroupUpdate;
    // Only a group update may be cast to its full type here; the others are noted with 0.
    handled.emplace_back(message->type,
                         is_update ? static_cast<const group_update_message*>(message)->group_info.transaction_id : 0);
    return PJ_SUCCESS;
}

// Gives messages to a buffer of its own and checks the verdict on each. Those that the buffer kept
// come out later through note(), in the order in which the engine would handle them.
class MessageBuffer : public engine_fixture {
protected:
    MessageBuffer()
    {
        settings.enable_callee_message_buffer = true;
        settings.enable_caller_message_buffer = true;
        settings.enable_group_call_buffer = true;
        settings.group_call_buffer_process_delay = 1;
        // Low enough that the small calls of these tests are treated like large ones.
        settings.group_call_buffer_participants_threshold = 1;
        message_buffer_create(ko_call_engine().pool_factory, &buffer);
        handled.clear();
    }
    ~MessageBuffer() override { message_buffer_destroy(buffer); }

    // Message has to be the concrete type, since its size is passed on along with the header. The
    // lock is taken here, also when the test holds it already, so it must stay one that a thread
    // can take twice.
    template <class Message>
    message_buffer_verdict judge(Message& message, call_message_type type, const char* call_id,
                                 std::string_view sender = PEER)
    {
        const ko_stream_mutex_guard lock;
        message.type = type;
        set_text(message.call_id, call_id);
        set_text(message.target_jid_text, sender);
        return message_buffer_preprocess_message(buffer, ctx(), &message, sizeof message);
    }
    /// An offer, or an update, of a group call.
    template <class Message>
    message_buffer_verdict judge_group(call_message_type type, const char* call_id, int32_t transaction_id,
                                       int32_t relay_transaction_id = -1)
    {
        const auto message = std::make_unique<Message>();
        message->group_info.transaction_id = transaction_id;
        message->group_info.participant_count = 1;
        message->relay_info.transaction_id = relay_transaction_id;
        // Group messages come from the address of the call itself: "G" is sent by "G@call".
        return judge(*message, type, call_id, std::string(call_id) + "@call");
    }
    message_buffer_verdict judge_offer(const char* call_id)
    {
        const auto offer = std::make_unique<offer_message>();
        return judge(*offer, kCallMessageOffer, call_id);
    }
    message_buffer_verdict judge_terminate(const char* call_id, int32_t transaction_id = -1,
                                           std::string_view sender = PEER)
    {
        terminate_message terminate;
        terminate.transaction_id = transaction_id;
        return judge(terminate, kCallMessageTerminate, call_id, sender);
    }

    ko_message_buffer* buffer = nullptr;
};

TEST_F(MessageBuffer, KnowsCallsThatEndedBeforeTheirOfferCame)
{
    // The end of an unknown call is kept in mind, so that the offer that comes after it doesn't
    // ring.
    EXPECT_EQ(judge_terminate("A"), kMessageConsumed);
    EXPECT_EQ(judge_offer("A"), kMessageExpiredOffer);
    interruption_message late;
    // It isn't stored to wait for an offer, as the call is known to be over.
    EXPECT_EQ(judge(late, kCallMessageInterruption, "A"), kMessageDropped);
    EXPECT_EQ(judge_offer("B"), kMessageProcess);

    // A group call can begin again, with newer group information.
    judge_group<offer_message>(kCallMessageOffer, "G", 5);
    EXPECT_EQ(judge_terminate("G", 4, "G@call"), kMessageConsumed) << "older than the offer";
    // 6 is newer than the offer's 5, so this end counts, and an offer with the same 6 is too old
    // to begin the call again.
    EXPECT_EQ(judge_terminate("G", 6, "G@call"), kMessageForCallLog);
    EXPECT_EQ(judge_group<offer_message>(kCallMessageOffer, "G", 6), kMessageExpiredOffer);
    // The call is over already, but the number still moves on: after 8, an offer with 7 is expired
    // and only one with 9 is new.
    EXPECT_EQ(judge_terminate("G", 8, "G@call"), kMessageDropped);
    EXPECT_EQ(judge_group<offer_message>(kCallMessageOffer, "G", 7), kMessageExpiredOffer)
        << "the end came first again";
    EXPECT_EQ(judge_group<offer_message>(kCallMessageOffer, "G", 9), kMessageProcess);

    // Only the last thirty are kept.
    for (int i = 0; i < 30; i++)
        judge_terminate(std::to_string(i).c_str());
    // The thirty ends above have pushed out that of "A", whose offer now looks like any new one.
    EXPECT_EQ(judge_offer("A"), kMessageProcess);

    // What ended here is not pushed out by calls that anybody can make up.
    {
        const ko_stream_mutex_guard lock;
        message_buffer_record_terminate(buffer, false, "HERE");
    }
    // Twice as many as are kept, so "HERE" would be gone if it shared their places.
    for (int i = 0; i < 60; i++)
        judge_terminate(("made up " + std::to_string(i)).c_str());
    EXPECT_EQ(judge_offer("HERE"), kMessageExpiredOffer);
}

TEST_F(MessageBuffer, OnlyANewerInvitationBringsAGroupBack)
{
    for (const bool is_refused : {false, true}) {
        const char* const call_id = is_refused ? "REFUSED" : "LEFT";
        EXPECT_EQ(judge_group<offer_message>(kCallMessageOffer, call_id, 5), kMessageProcess);
        if (is_refused)
            message_buffer_refuse_call(buffer, true, call_id);
        else
            message_buffer_record_terminate(buffer, true, call_id);
        // The same invitation again, with 5, must not ring after the user has left or refused.
        EXPECT_EQ(judge_group<offer_message>(kCallMessageOffer, call_id, 5), kMessageDropped);
        // An update is newer but invites nobody, so it only reaches the list of calls. The offer
        // with 7 does bring the group back.
        EXPECT_EQ(judge_group<group_update_message>(kCallMessageGroupUpdate, call_id, 6), kMessageForCallLog);
        EXPECT_EQ(judge_group<offer_message>(kCallMessageOffer, call_id, 7), kMessageProcess);
    }
}

/// Another device of this user answered it.
TEST_F(MessageBuffer, AUserIsCalledBackIntoACallOfTwoThatHasBecomeAGroup)
{
    EXPECT_EQ(judge_offer("A"), kMessageProcess);
    message_buffer_record_terminate(buffer, false, "A");
    EXPECT_EQ(judge_offer("A"), kMessageExpiredOffer);
    // The recorded end was that of a call of two, so it doesn't hold against an offer with group
    // information, though the id is the same. Once that is refused too, the same 3 is expired.
    EXPECT_EQ(judge_group<offer_message>(kCallMessageOffer, "A", 3), kMessageProcess);
    message_buffer_refuse_call(buffer, false, "A");
    EXPECT_EQ(judge_group<offer_message>(kCallMessageOffer, "A", 3), kMessageExpiredOffer);
}

TEST_F(MessageBuffer, KeepsEarlyMessagesUntilTheirCallIsKnown)
{
    interruption_message interruption;
    notify_message notify;
    EXPECT_EQ(judge(interruption, kCallMessageInterruption, "A"), kMessageConsumed);
    EXPECT_EQ(judge(interruption, kCallMessageInterruption, "B"), kMessageConsumed);
    EXPECT_EQ(judge(notify, kCallMessageNotify, "A"), kMessageConsumed);
    EXPECT_EQ(judge_offer("A"), kMessageProcess);
    // The call is known by now, so this one needn't wait and is not among those handled below.
    EXPECT_EQ(judge(notify, kCallMessageNotify, "A"), kMessageProcess);

    const ko_stream_mutex_guard lock;
    message_buffer_process_buffered_messages(buffer, ctx(), "A", note);
    // The second round must find nothing: messages leave the buffer when they are handled. The one
    // for "B" stays, as its call is still unknown.
    message_buffer_process_buffered_messages(buffer, ctx(), "A", note);
    EXPECT_THAT(handled, ElementsAre(std::pair(kCallMessageInterruption, 0), std::pair(kCallMessageNotify, 0)));
}

/// Any sender can name calls that nobody knows, and those whose id he knows.
TEST_F(MessageBuffer, ManyEarlyMessagesPushTheOldestOfTheirSenderOut)
{
    notify_message notify;
    judge(notify, kCallMessageNotify, "A");
    // The first of the hundred is for "A" as well. It is the oldest of its sender and has to go,
    // while the one from PEER stays, which leaves one for "A".
    for (int i = 0; i < 100; i++)
        judge(notify, kCallMessageNotify, i < 1 ? "A" : "B", "900@@");
    const auto count_waiting = [&](const char* call_id) {
        const ko_stream_mutex_guard lock;
        // Counts this call alone. Counting also takes the messages out, so it works once for each
        // call.
        handled.clear();
        message_buffer_process_buffered_messages(buffer, ctx(), call_id, note);
        return handled.size();
    };
    EXPECT_EQ(count_waiting("A"), 1u);

    ASSERT_EQ(start_call("OWN"), PJ_SUCCESS);
    for (int i = 0; i < 3; i++)
        judge(notify, kCallMessageNotify, "OWN");
    // Each comes from another sender, so a limit for each sender would not hold them back.
    for (int i = 0; i < 100; i++)
        judge(notify, kCallMessageNotify, "B", std::to_string(900 + i) + "@@");
    EXPECT_EQ(count_waiting("OWN"), 3u) << "many senders took the place of what the present call waits for";
}

TEST_F(MessageBuffer, GathersTheUpdatesOfLargeGroupCalls)
{
    ASSERT_EQ(start_call("A", {"200@@", "300@@"}), PJ_SUCCESS);
    {
        const ko_stream_mutex_guard lock;
        ctx()->group_call->self->info.state = kParticipantStateConnected;
    }
    const auto update = [&](int32_t transaction_id, int32_t relay_transaction_id = -1) {
        return judge_group<group_update_message>(kCallMessageGroupUpdate, "A", transaction_id, relay_transaction_id);
    };
    EXPECT_EQ(update(1), kMessageProcess) << "the first one opens the window";
    // Carries relay information with the number 7, which the later updates lack, so it can't be
    // replaced by them.
    EXPECT_EQ(update(2, 7), kMessageConsumed);
    EXPECT_EQ(update(4), kMessageConsumed);
    EXPECT_EQ(update(3), kMessageConsumed);
    notify_message notify;
    // Has to wait behind the updates that came before it, or it would be handled ahead of them.
    EXPECT_EQ(judge(notify, kCallMessageNotify, "A"), kMessageConsumed);

    // Does the timer's work by hand until the window has passed. The lock is released between the
    // rounds.
    while (handled.empty()) {
        const ko_stream_mutex_guard lock;
        group_message_buffer_on_timer(buffer, ctx(), note);
    }
    // Of 2, 4 and 3, the 3 is left out, being older than the 4 already there. The 1 was processed
    // at once and never came through here.
    EXPECT_THAT(handled, ElementsAre(std::pair(kCallMessageGroupUpdate, 2), std::pair(kCallMessageGroupUpdate, 4),
                                     std::pair(kCallMessageNotify, 0)));
}

TEST_F(MessageBuffer, CallsOfOthersDontPushTheCurrentOneOut)
{
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    {
        const ko_stream_mutex_guard lock;
        // start_call() makes this side the caller, but the offer below is one that it receives.
        ctx()->is_caller = false;
    }
    judge_offer("A");
    for (int i = 0; i < 60; i++)
        judge_offer(std::to_string(i).c_str());
    // If the sixty offers had pushed "A" out, its end would be taken for that of an unknown call
    // and consumed.
    EXPECT_EQ(judge_terminate("A"), kMessageProcess);
}

/// The window that the timer ends was opened a moment after the timer was set.
TEST_F(MessageBuffer, ATimerThatComesEarlyEndsTheSameWindow)
{
    ASSERT_EQ(start_call("A", {"200@@", "300@@"}), PJ_SUCCESS);
    const ko_stream_mutex_guard lock;
    ctx()->group_call->self->info.state = kParticipantStateConnected;
    judge_group<group_update_message>(kCallMessageGroupUpdate, "A", 1);
    judge_group<group_update_message>(kCallMessageGroupUpdate, "A", 2);
    const auto fire = [this] {
        // A timer that has gone off is no longer pending, so the entry is cancelled before its
        // work is done by hand.
        cancel_call_timer_entry(&ctx()->timers.group_call_buffer);
        group_message_buffer_on_timer(buffer, ctx(), note);
    };
    const pj_timestamp start = pj_now();
    // The first round comes before the window can be trusted to have ended. The limit of five
    // seconds makes a lost window fail the test instead of hanging it.
    do
        fire();
    while (handled.empty() && pj_msec_since(start) < 5000);
    // Just the update with 2: the first one opened the window and was not stored.
    EXPECT_EQ(handled.size(), 1U);
}

}  // namespace
