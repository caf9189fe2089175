/// Calls that come in.

#include <gmock/gmock.h>

#include <ko/voip_params.h>

#include "engine_fixture.h"
#include "signaling/app_events.h"
#include "state/call_state.h"
#include "state/group_call.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// The 64 hexadecimal digits make a key of 32 bytes. Offers to a single user need it; the group
// offers below ring without it.
const std::string KEY = "<enc>" + std::string(64, 'A') + "</enc>";
const std::string AUDIO = "<audio enc='opus' rate='16000'/>";
const std::string SETTINGS = "<voip_settings uncompressed='1'>\"{}\"</voip_settings>";
const std::string RELAY =
    "<relay transaction-id='1'><token>AA</token><te2 relay_id='1' token_id='0'>0A000001 1F90</te2></relay>";

// Used both for the group of the user's own call and for the group-jid of incoming offers, since
// the two must name the same group to be matched.
const std::string GROUP = "5-6@" + std::string(KO_SERVICE_GROUP_DOMAIN);

/// Offers of 200, unless another user is named.
class CallOffer : public engine_fixture {
protected:
    static pj_status_t receive(const std::string& call_id, const std::string& parts = KEY + AUDIO,
                               const std::string& attributes = "", const std::string& sender = PEER,
                               const std::string& creator = "")
    {
        // Without a creator the sender counts as the creator, so the two differ only where a test
        // names both. Settings and relay follow the parts in each offer, which leaves the parts to
        // decide whether it can be taken.
        return receive_offer("<offer call-id='" + call_id + "' call-creator='" + (creator.empty() ? sender : creator) +
                                 "' " + attributes + ">" + parts + SETTINGS + RELAY + "</offer>",
                             sender);
    }
    /// This user, 200 and so on, of whom the first two are connected.
    static std::string group_info(int count)
    {
        std::string text = "<group_info media='audio' transaction-id='3'>";
        // Only 200 gets "connected"; this user, 100, and those after 200 get "receipt". Tests edit
        // the text by relying on this order: the first "receipt" is this user's, the last one
        // belongs to the last user, and "connected" occurs once.
        for (int i = 1; i <= count; i++) {
            const std::string user = std::to_string(i * 100);
            text += "<user jid='" + user + "@@' state='" + (i == 2 ? "connected" : "receipt") + "'><device jid='" +
                    user + (i == 1 ? ".0:1" : "") + "@@'/></user>";
        }
        return text + "</group_info>";
    }
    /// The user is about to call the group.
    static void prepare_call_of_group(const char* call_id)
    {
        // An ordinary call is started first because it creates the context and its pool. Then the
        // group is put in and the state set back to the one before calling, so that an offer finds
        // the call not yet under way. What the start sent and told is cleared away.
        ASSERT_EQ(start_call(call_id), PJ_SUCCESS);
        const ko_stream_mutex_guard lock;
        ASSERT_EQ(ko_jid_create_group_from_raw(ctx()->pool, &ctx()->identities.group, GROUP), PJ_SUCCESS);
        change_call_state(ctx(), kCallStatePreCalling);
        clear();
    }
    /// 200 has two devices, and both ring.
    static void call_peer(const char* call_id)
    {
        test_pool pool;
        const ko_jid* devices[] = {device_of(pool, PEER), device_of(pool, "200.0:3@@")};
        const ko_jid* user = nullptr;
        ko_call_participant_jid* peer = nullptr;
        // The user's JID is derived from the first device, so user and devices agree on 200.
        ASSERT_EQ(ko_jid_user_from_device(pool, &user, devices[0]), PJ_SUCCESS);
        ASSERT_EQ(ko_call_participant_jid_create2(pool, &peer, user, nullptr, 2, devices), PJ_SUCCESS);
        ko_call_start_request request;
        request.participants = &peer;
        request.participant_count = 1;
        set_text(request.call_id, call_id);
        ASSERT_EQ(ko_call_start(&request), PJ_SUCCESS);
        clear();
    }
};

// Ringing needs no action of the user: the preaccept goes out as soon as the offer is received,
// with the rate taken from it. The accept follows only when the application asks for it.
TEST_F(CallOffer, Rings)
{
    EXPECT_EQ(receive("A"), PJ_SUCCESS);
    EXPECT_THAT(told_states(), ElementsAre(kCallStateReceivedCall));
    EXPECT_EQ(count_events(KO_EVENT_CALL_OFFER_RECEIVED), 1U);
    ASSERT_THAT(sent_tags(), ElementsAre("preaccept"));
    EXPECT_EQ(sent()[0].target, PEER);
    EXPECT_THAT(sent()[0].text, HasSubstr("rate='16000'"));

    // The same offer again changes nothing.
    receive("A");
    EXPECT_EQ(sent().size(), 1U);
    EXPECT_EQ(ko_call_accept(), PJ_SUCCESS);
    EXPECT_EQ(sent_tags().back(), "accept");
}

TEST_F(CallOffer, ThatWasTakenInVainIsReportedWithItsWait)
{
    ASSERT_EQ(receive("A"), PJ_SUCCESS);
    ASSERT_EQ(ko_call_accept(), PJ_SUCCESS);
    // The relay is never reached in this test, so the whole time between accepting and ending
    // counts as waiting: 5 seconds are reported as about 5000 ms, give or take 1000.
    let_time_pass(std::chrono::seconds(5));
    EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    EXPECT_NEAR(reports().back().row.value(fs_column::accepted_but_not_connected_time_spent_ms), 5000, 1000);
}

TEST_F(CallOffer, IsRejectedWhenTheCallCantBegin)
{
    // The first offer has no key, the second only a rate of 24000, the third 33 users, one more
    // than the largest group accepted below. The third has neither key nor audio, yet it is its
    // size that is told.
    const struct {
        const char* reason;
        std::string parts;
    } cases[] = {
        {"reason='no-raw-e2e'", AUDIO},
        {"reason='unsupported-audio-caps'", KEY + "<audio enc='opus' rate='24000'/>"},
        {"reason='group_size_exceed'", group_info(33)},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.reason);
        clear();
        // Two characters from the tenth position of the reason make each call id different: "A-r",
        // "Asu" and "Aou". With one id for all, the later offers could pass for repetitions of the
        // first.
        EXPECT_NE(receive("A" + std::string(c.reason, 10, 2), c.parts), PJ_SUCCESS);
        ASSERT_THAT(sent_tags(), ElementsAre("reject"));
        EXPECT_THAT(sent()[0].text, HasSubstr(c.reason));
        // A rejected offer leaves no context behind; a null pool is the sign of that.
        EXPECT_EQ(ctx()->pool, nullptr);
    }
    // Nothing of them is left that could hinder the next.
    EXPECT_EQ(receive("B"), PJ_SUCCESS);
    EXPECT_EQ(ko_call_get_call_state(), kCallStateReceivedCall);
}

TEST_F(CallOffer, OfAGroupBringsItsParticipants)
{
    // 32 users, this one included, are the most that an offer may bring. The group's transaction
    // id, 3, is kept with the call, as later updates are numbered from there.
    EXPECT_EQ(receive("A", AUDIO + group_info(32)), PJ_SUCCESS);
    ASSERT_EQ(ko_call_get_call_state(), kCallStateReceivedCall);
    EXPECT_EQ(ctx()->group_call->participant_count, 32U);
    EXPECT_EQ(ctx()->group_call->offer_transaction_id, 3);
    EXPECT_THAT(sent_tags(), ElementsAre("preaccept"));
}

/// The relay may answer before the service has told that this user is in the call now.
TEST_F(CallOffer, OfAGroupBeginsOnceTheServiceSaysSo)
{
    ASSERT_EQ(receive("A", AUDIO + group_info(3)), PJ_SUCCESS);
    // Takes the number with its quotes. The first "receipt" is this user's state, the first '3' is
    // the transaction id of the group, and the '1' before the token is that of the relay. With
    // "'4'" both ids become 4, so the update is newer than the offer.
    const auto update = [](const char* number, const char* own_state) {
        std::string text = "<group_update call-id='A'>" + group_info(3) + SETTINGS + RELAY + "</group_update>";
        text.replace(text.find("receipt"), 7, own_state).replace(text.find("'3'"), 3, number);
        return receive_message(text.replace(text.find("'1'><token"), 3, number), "A@call");
    };
    EXPECT_EQ(update("'4'", "receipt"), PJ_SUCCESS);
    // The relay answers while the service still lists this user as "receipt". Accepting then must
    // not be told as failed; the next update, number 5, says "connected" and makes the call
    // active.
    reach_relay();
    EXPECT_EQ(ko_call_accept(), PJ_SUCCESS);
    EXPECT_EQ(count_events(KO_EVENT_CALL_ACCEPT_FAILED), 0U);
    EXPECT_EQ(update("'5'", "connected"), PJ_SUCCESS);
    EXPECT_EQ(ko_call_get_call_state(), kCallStateCallActive);
}

TEST_F(CallOffer, OfAGroupIsTakenBackByItsCallerAlone)
{
    ASSERT_EQ(receive("A", AUDIO + group_info(3)), PJ_SUCCESS);
    // 300 is a member but did not create the call, so his terminate leaves it ringing. The same
    // message from 200, who sent the offer, ends it.
    receive_message("<terminate call-id='A'/>", "300@@");
    EXPECT_EQ(ko_call_get_call_state(), kCallStateReceivedCall);
    receive_message("<terminate call-id='A'/>", PEER);
    EXPECT_EQ(ko_call_get_call_state(), kCallStateNone);

    // A call that anybody may join stays open while others talk.
    std::string others = group_info(3);
    // The last "receipt" is that of 300, who thus talks already when 200 leaves. Together with
    // joinable='1' this keeps the call ringing.
    others.replace(others.rfind("receipt"), 7, "connected");
    ASSERT_EQ(receive("B", AUDIO + others, "joinable='1'"), PJ_SUCCESS);
    receive_message("<terminate call-id='B'/>", PEER);
    EXPECT_EQ(ko_call_get_call_state(), kCallStateReceivedCall);
}

/// His battery may be empty, for instance.
TEST_F(CallOffer, OfAGroupCanBeAcceptedWhenItsCallerIsGone)
{
    ASSERT_EQ(receive("A", AUDIO + group_info(4)), PJ_SUCCESS);
    std::string others = group_info(4);
    // Only 200 is "connected" in this text, so it is the caller who becomes "terminated". The
    // transaction id rises from 3 to 4 to make the update newer than the offer; 300 and 400 remain
    // to talk to.
    others.replace(others.find("connected"), 9, "terminated").replace(others.find("'3'"), 3, "'4'");
    ASSERT_EQ(receive_message("<group_update call-id='A'>" + others + "</group_update>", "A@call"), PJ_SUCCESS);
    EXPECT_EQ(ko_call_accept(), PJ_SUCCESS);
    EXPECT_EQ(sent_tags().back(), "accept");
}

// ---- while there is another call ----

TEST_F(CallOffer, OfTheUserWhoIsBeingCalledTakesTheLowerCallId)
{
    // Both users call each other, and the own call is "B". "A" sorts before it and replaces it;
    // "C" sorts after it and is rejected as busy. "A1" and "A2" sort before it too, but video in
    // an audio call or a creator other than the sender rules them out.
    const struct {
        const char* call_id;
        const char* parts;
        const char* creator;
        bool switches;
    } cases[] = {
        {"A", "", PEER, true},
        {"C", "", PEER, false},
        {"A1", "<video enc='vp8' dec='VP8'/>", PEER, false},
        {"A2", "", "300@@", false},  // the sender passes another's call off as its own
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.call_id);
        call_peer("B");
        // Muting comes before the offer to show that it carries over into the call that takes the
        // place of "B". What it sends is cleared, so that the tags below come from the offer
        // alone.
        ko_call_mute(true);
        clear();
        receive(c.call_id, KEY + AUDIO + c.parts, "", PEER, c.creator);
        EXPECT_TRUE(call_get_self(ctx())->info.is_muted);
        if (c.switches) {
            // The own call is ended first, then the new one is answered without asking, since the
            // user wanted to talk to 200 anyway.
            EXPECT_THAT(sent_tags(), ElementsAre("terminate", "preaccept", "accept"));
            EXPECT_STREQ(ctx()->identities.call_id, c.call_id);
            EXPECT_THAT(told_states(), Not(Contains(kCallStateReceivedCall)));  // nobody is asked to answer
            EXPECT_EQ(count_events(KO_EVENT_CALL_OFFER_RECEIVED), 0U);
        } else {
            ASSERT_THAT(sent_tags(), ElementsAre("reject"));
            EXPECT_THAT(sent()[0].text, HasSubstr("reason='busy'"));
            EXPECT_STREQ(ctx()->identities.call_id, "B");
        }
        // The flag serves as the expected number, 1 or 0, so each case tells exactly one of these
        // two events, and tells it once.
        EXPECT_EQ(count_events(KO_EVENT_AUTO_SWITCHED_TO_NEW_CALL), c.switches);
        EXPECT_EQ(count_events(KO_EVENT_PENDING_CALL_AUTO_REJECTED), !c.switches);
        EXPECT_EQ(count_events(KO_EVENT_CALL_MISSED), 0U) << "the two talk, or know that they tried";
        // Ends whichever call is left, so that the next case starts its own "B" afresh.
        ko_call_end(0);
    }
}

TEST_F(CallOffer, ThatCantTakeTheOwnCallsPlaceEndsBoth)
{
    call_peer("B");
    // "A" sorts before "B", so the own call is given up first; only then does the offer fail for
    // want of a key. Neither call is left, and the application hears of a single state, none.
    receive("A", AUDIO);
    EXPECT_THAT(sent_tags(), ElementsAre("terminate", "reject"));
    EXPECT_THAT(told_states(), ElementsAre(kCallStateNone));
    EXPECT_EQ(ctx()->pool, nullptr);
}

TEST_F(CallOffer, WaitsUntilTheActiveCallIsOver)
{
    ASSERT_EQ(start_call("B"), PJ_SUCCESS);
    {
        const ko_stream_mutex_guard lock;
        // Waiting is allowed by the parameters of the running call, so this can be set only after
        // the start. The state is forced to active because no peer answers here.
        ctx()->voip_params->enable_pending_call = true;
        change_call_state(ctx(), kCallStateCallActive);
    }
    clear();
    receive("A", KEY + AUDIO, "", "300@@");
    EXPECT_THAT(numbers_of(KO_EVENT_CALL_WAITING_STATE_CHANGED), ElementsAre(1));
    // A waiting offer is not answered at all, not even by a preaccept, until its turn comes.
    EXPECT_THAT(sent_tags(), IsEmpty());

    ko_call_end(0);
    // Ending the own call brings up the one that waited: it becomes the current call, rings, and
    // its caller, 300, gets the next message.
    EXPECT_STREQ(ctx()->identities.call_id, "A");
    EXPECT_EQ(told_states().back(), kCallStateReceivedCall);
    EXPECT_EQ(sent().back().target, "300@@");
}

TEST_F(CallOffer, WaitsNoLongerThanItsCallerDoesWhateverOthersSend)
{
    settings.enable_callee_message_buffer = settings.enable_caller_message_buffer = true;
    ASSERT_EQ(start_call("OWN"), PJ_SUCCESS);
    {
        const ko_stream_mutex_guard lock;
        ctx()->voip_params->enable_pending_call = true;
        change_call_state(ctx(), kCallStateCallActive);
    }
    receive("WAITS", KEY + AUDIO, "", "300@@");
    // Each of these has a call id of its own, so none counts as a repetition. They must neither
    // displace the waiting call nor keep its terminate from being matched to it.
    for (int i = 0; i < 40; i++)
        receive("OTHER" + std::to_string(i), KEY + AUDIO, "", "400@@");
    receive_message("<terminate call-id='WAITS'/>", "300@@");
    // The first number comes when the call begins to wait, the second when its caller ends it. The
    // forty other offers add none.
    EXPECT_THAT(numbers_of(KO_EVENT_CALL_WAITING_STATE_CHANGED), ElementsAre(1, 4));
}

/// The service may deliver an offer more than once, and after its call.
TEST_F(CallOffer, IsToldAsMissedOnceAtMost)
{
    settings.enable_callee_message_buffer = true;
    // Counts the missed calls told for one id. The terminate, if any, comes before the offer, and
    // the offer comes twice, so a result of 1 shows that the repetition was not counted.
    const auto count_missed = [](const char* call_id, const std::string& end) {
        clear();
        if (!end.empty())
            receive_message("<terminate call-id='" + std::string(call_id) + "'" + end + "/>", "300@@");
        receive(call_id, KEY + AUDIO, "", "300@@");
        receive(call_id, KEY + AUDIO, "", "300@@");
        return count_events(KO_EVENT_CALL_MISSED);
    };
    EXPECT_EQ(count_missed("EARLY", " reason='timeout'"), 1U);
    // The call was taken on another device, so the late offer is no missed call, unlike the one
    // that timed out.
    EXPECT_EQ(count_missed("ELSEWHERE", " reason='accepted_elsewhere'"), 0U);

    receive("ANSWERED", KEY + AUDIO, "", "300@@");
    EXPECT_EQ(ko_call_accept(), PJ_SUCCESS);
    ko_call_end(0);
    // An empty end sends no terminate. The call was already answered and ended here, and the
    // engine has to remember that when the offer is delivered again.
    EXPECT_EQ(count_missed("ANSWERED", ""), 0U);

    ASSERT_EQ(start_call("OWN"), PJ_SUCCESS);
    // Waiting is not switched on for this call, so an offer that comes during it is missed at
    // once.
    EXPECT_EQ(count_missed("BUSY", ""), 1U);
}

TEST_F(CallOffer, OfTheOwnGroupIsJoinedThroughTheLobby)
{
    const std::string attributes = "joinable='1' group-jid='" + GROUP + "'";
    prepare_call_of_group("B");
    // The offer is for the very group that the user is about to call. He joins that call through
    // the lobby instead of starting a second one, and no terminate is sent for "B".
    receive("A", AUDIO + group_info(3), attributes);
    EXPECT_THAT(sent_tags(), ElementsAre("lobby"));
    EXPECT_THAT(told_states(), ElementsAre(kCallStateRejoining));
    EXPECT_EQ(count_events(KO_EVENT_AUTO_SWITCHED_TO_NEW_CALL), 1U);

    // Called again while it waits there, the user can answer as usual.
    receive("A", AUDIO + group_info(4), attributes);
    // The second offer has the same call id but is no mere repetition: it comes while the call is
    // in the lobby, so it is preaccepted and rings. The report still marks the call as a rejoin.
    EXPECT_THAT(sent_tags(), ElementsAre("lobby", "preaccept"));
    EXPECT_EQ(told_states().back(), kCallStateReceivedCall);
    EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    EXPECT_EQ(reports().back().row.value(fs_column::joinable_is_rejoin), 1);
}

TEST_F(CallOffer, OfTheOwnGroupComesTooLateWhenTheApplicationBeginsAnotherCall)
{
    prepare_call_of_group("B");
    // The handler starts "C" while the offer of "A" is still being handled. The engine has to
    // notice that the current call has changed: it rejects "A" and sends no lobby message.
    set_on_event([](ko_call_event_id id) {
        // The handler gets other events too, and must not start a call for those.
        if (id == KO_EVENT_AUTO_SWITCHED_TO_NEW_CALL)
            start_call("C", {"400@@"});
    });
    receive("A", AUDIO + group_info(3), "joinable='1' group-jid='" + GROUP + "'");
    EXPECT_STREQ(ctx()->identities.call_id, "C");
    EXPECT_THAT(sent_tags(), ElementsAre("offer", "reject"));
}

TEST_F(CallOffer, OfAGroupThatOthersCanJoinIsLoggedWhenThatChanges)
{
    settings.joinable_log_option = 1;
    ASSERT_EQ(receive("A", AUDIO + group_info(3), "joinable='1'"), PJ_SUCCESS);
    clear();
    // set_call_joinable() is called directly here, not through the public interface, so the test
    // holds the lock itself.
    const ko_stream_mutex_guard lock;
    const struct {
        bool joinable;
        bool force;
        // The count runs on from case to case. The call is joinable from the start, so setting
        // that again logs nothing unless forced; turning it off logs once, and repeating that adds
        // nothing.
        size_t events;
    } cases[] = {{true, false, 0}, {true, true, 1}, {false, false, 2}, {false, false, 2}};
    for (const auto& c : cases) {
        set_call_joinable(ctx(), c.joinable, c.force, &ctx()->signaling.received_offer->group_info);
        EXPECT_EQ(count_events(KO_EVENT_UPDATE_JOINABLE_CALL_LOG), c.events);
        EXPECT_EQ(ctx()->group.is_joinable, c.joinable);
    }
    // Stays true after the call has stopped being joinable.
    EXPECT_TRUE(ctx()->group.was_joinable);
}

}  // namespace
