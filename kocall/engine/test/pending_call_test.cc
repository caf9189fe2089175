/// A second call that waits.

#include "state/pending_call.h"

#include <gmock/gmock.h>

#include <ko/voip_params.h>

#include "engine_fixture.h"
#include "signaling/call_end.h"
#include "state/call_state.h"
#include "state/engine_state.h"

namespace {

using testing::ElementsAre;

/// An active call, and the offer of another one.
class PendingCall : public engine_fixture {
protected:
    // Leaves an active call "OWN" and an offer "OTHER" from 400@@ that has not been delivered yet.
    // A test changes the offer as it needs and then hands it to receive.
    PendingCall()
    {
        begin_own_call();

        offer_->type = kCallMessageOffer;
        set_text(offer_->call_id, "OTHER");
        set_text(offer_->target_jid_text, "400@@");
        // All three fields share one device id, which lives in pool_. The offer is therefore good
        // just as long as that pool.
        offer_->target_jid = offer_->target_device_jid = offer_->call_creator = device_of(pool_, "400@@");
        offer_->target_user_jid = user("400@@");
    }
    ~PendingCall() override { end_current_call(ctx()); }

    // Ends whatever call there is first, so a test can use it again for a second round. The
    // setting comes after start_call because it belongs to the parameters of the new call, and the
    // active state is set by hand, without an answer from a peer.
    static void begin_own_call()
    {
        end_current_call(ctx());
        EXPECT_EQ(start_call("OWN"), PJ_SUCCESS);
        ctx()->voip_params->enable_pending_call = true;
        change_call_state(ctx(), kCallStateCallActive);
    }
    const ko_jid* user(const char* device)
    {
        const ko_jid* jid = nullptr;
        EXPECT_EQ(ko_jid_user_from_device(pool_, &jid, device_of(pool_, device)), PJ_SUCCESS);
        return jid;
    }
    // The length has to come from the caller: seen through the header type, sizeof message would
    // leave out the fields of an offer or a terminate.
    static pj_status_t receive(const call_message_header& message, size_t length)
    {
        return handle_pending_call_message(ctx(), &message, length);
    }
    pj_status_t receive_terminate(const char* call_id, const char* sender = "400@@")
    {
        terminate_message terminate;
        terminate.type = kCallMessageTerminate;
        terminate.target_user_jid = user(sender);
        set_text(terminate.call_id, call_id);
        return receive(terminate, sizeof terminate);
    }
    // Returns the same static object on each call, filled anew. A reference kept from before shows
    // the later state, not the earlier one.
    static const ko_call_waiting_info& info()
    {
        static ko_call_waiting_info info;
        pending_call_fill_info(ctx(), &info);
        return info;
    }

    // Both locks are taken before the constructor's body runs and released after the destructor's
    // body, so the calls are also begun and ended under them.
    const ko_mutex_guard api_lock_{ko_call_engine().api_mutex};
    const ko_stream_mutex_guard stream_lock_;
    test_pool pool_;
    // Has to stay below pool_, from which it is allocated while the members are initialised.
    // Nothing deletes it, as its memory goes with the pool.
    offer_message* offer_ = pj_pool_new<offer_message>(pool_);
};

// A terminate has to match the waiting call by id and then by sender: THIRD from 400@@ is a
// mismatch, OTHER from 500@@ is ignored, and OTHER from 400@@ ends it.
TEST_F(PendingCall, WaitsUntilItsCallerGivesUp)
{
    EXPECT_TRUE(pending_call_should_handle(ctx(), *offer_));
    EXPECT_EQ(receive(*offer_, sizeof *offer_), PJ_SUCCESS);
    EXPECT_EQ(info().type, 1);
    EXPECT_STREQ(info().call_id, "OTHER");
    EXPECT_EQ(info().peer_count, 1);
    EXPECT_EQ(info().peer_raw_jids[0], with_user_domain("400@@"));

    // There is only one.
    EXPECT_EQ(receive_terminate("THIRD"), KO_ECALL_PENDING_CALL_ID_MISMATCH);
    // This renames the message that was already delivered. The waiting call still answers to OTHER
    // below, so it must not depend on this object any more.
    set_text(offer_->call_id, "THIRD");
    EXPECT_FALSE(pending_call_should_handle(ctx(), *offer_));

    EXPECT_EQ(receive_terminate("OTHER", "500@@"), PJ_EIGNORED) << "somebody else, who knows its id";
    EXPECT_EQ(info().type, 1);
    EXPECT_EQ(receive_terminate("OTHER"), PJ_SUCCESS);
    EXPECT_EQ(info().type, 0);
    EXPECT_EQ(count_events(KO_EVENT_CALL_MISSED), 1U);
    // One event for the arrival and one for the end. The two terminates that did not fit raised
    // none.
    EXPECT_THAT(numbers_of(KO_EVENT_CALL_WAITING_STATE_CHANGED), ElementsAre(1, 4));

    settings.enable_callee_message_buffer = true;
    // The id was changed to THIRD above and has to be that of the ended call again, since the
    // buffer is to recognise an offer whose call is already over.
    set_text(offer_->call_id, "OTHER");
    EXPECT_EQ(message_buffer_preprocess_message(ko_call_engine().message_buffer, ctx(), offer_, sizeof(offer_message)),
              kMessageExpiredOffer)
        << "the offer comes again";
}

TEST_F(PendingCall, OpensNoCameraInAVoiceCall)
{
    // Gives video to the waiting call alone. The preview is then judged by the call id passed in,
    // so OWN is refused and OTHER is allowed.
    offer_->video_count = 1;
    ASSERT_EQ(receive(*offer_, sizeof *offer_), PJ_SUCCESS);
    EXPECT_EQ(call_setup_video_preview(ctx(), nullptr, "OWN"), KO_ECALL_VIDEO_NOT_ENABLED);
    EXPECT_EQ(call_setup_video_preview(ctx(), nullptr, "OTHER"), PJ_SUCCESS);
}

TEST_F(PendingCall, OfAGroupNamesTheCallerFirst)
{
    call_group_info& group = offer_->group_info;
    for (const char* member : {"100@@", "500@@", "600@@", "400@@"})
        group.participants[group.participant_count++].jid = user(member);
    // 100@@ is not counted among the peers. The rest, 500, 600, 400, come out as 400, 600, 500:
    // the caller changes places with the first, and the others are not shifted along.
    EXPECT_EQ(receive(*offer_, sizeof *offer_), PJ_SUCCESS);
    ASSERT_EQ(info().peer_count, 3);
    EXPECT_EQ(info().peer_raw_jids[0], with_user_domain("400@@"));
    EXPECT_EQ(info().peer_raw_jids[1], with_user_domain("600@@"));
    EXPECT_EQ(info().peer_raw_jids[2], with_user_domain("500@@"));

    EXPECT_EQ(receive_terminate("OTHER", "500@@"), PJ_EIGNORED) << "only he himself goes";
    EXPECT_EQ(ko_call_reject_without_call_ctx("OTHER", false, offer_->target_device_jid, nullptr, "", {}), PJ_SUCCESS);
    EXPECT_EQ(sent().back().target, "OTHER@call");
    EXPECT_FALSE(pending_call_exists());
}

TEST_F(PendingCall, DoesNotComeInOnceItIsTurnedAway)
{
    EXPECT_EQ(receive(*offer_, sizeof *offer_), PJ_SUCCESS);
    clear();
    // Set after the offer has arrived, because the arrival raises the same event and would end the
    // own call too early. Here the own call ends in the middle of the rejection, when the waiting
    // call must not take its place.
    set_on_event([](ko_call_event_id id) {
        if (id == KO_EVENT_CALL_WAITING_STATE_CHANGED)
            end_current_call(ctx());
    });
    EXPECT_EQ(ko_call_reject_without_call_ctx("OTHER", false, offer_->target_device_jid, nullptr, "", {}), PJ_SUCCESS);
    EXPECT_FALSE(pending_call_exists());
    EXPECT_THAT(sent_tags(), ElementsAre("reject"));
}

TEST_F(PendingCall, ComesInWhenTheOwnCallEnds)
{
    EXPECT_EQ(receive(*offer_, sizeof *offer_), PJ_SUCCESS);
    end_current_call(ctx());
    EXPECT_FALSE(pending_call_exists());
}

/// The own call ended while the user turned the other one away.
TEST_F(PendingCall, IsTurnedAwayAlsoWhenItHasBegunToRing)
{
    // Puts the current call by hand into the state of one that was waiting and now rings. It keeps
    // the id OWN, so the rejection has to find it as the current call and not as a waiting one.
    ctx()->is_caller = false;
    ctx()->is_from_pending = true;
    ctx()->state = kCallStateReceivedCall;
    clear();
    EXPECT_EQ(ko_call_reject_without_call_ctx("OWN", false, offer_->target_device_jid, nullptr, "", {}), PJ_SUCCESS);
    EXPECT_THAT(sent_tags(), ElementsAre("reject"));
    EXPECT_EQ(ctx()->pool, nullptr);
}

TEST_F(PendingCall, DoesNotComeInOnceItsCallerGaveUp)
{
    // Both events are raised while the terminate is handled, so each round ends the own call from
    // inside that handling, at a different point.
    for (const ko_call_event_id moment : {KO_EVENT_CALL_MISSED, KO_EVENT_CALL_WAITING_STATE_CHANGED}) {
        begin_own_call();
        EXPECT_EQ(receive(*offer_, sizeof *offer_), PJ_SUCCESS);
        set_on_event([moment](ko_call_event_id id) {
            if (id == moment)
                ko_call_end(0);
        });
        EXPECT_EQ(receive_terminate("OTHER"), PJ_SUCCESS);
        // Without this, the next round's offer would raise the waiting event with the old handler
        // still in place.
        set_on_event(nullptr);
        EXPECT_FALSE(pending_call_exists());
        EXPECT_EQ(ctx()->pool, nullptr);
    }
}

}  // namespace
