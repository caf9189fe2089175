/// States of a call, their times and its result.

#include <ko/system_context.h>
#include <pj/pool.h>
#include <pj/time.h>

#include "engine_fixture.h"
#include "state/call_outcome.h"
#include "state/call_state.h"
#include "state/call_terms.h"
#include "state/call_timers.h"
#include "state/call_times.h"
#include "state/group_call.h"
#include "state/media_health.h"
#include "state/participant_life.h"

namespace {

/// A call without messages or media: only its record and the self participant.
class BareCall : public engine_fixture {
protected:
    // The stream mutex is taken here and given back only in the destructor, so the test bodies
    // change the record of the call without locking it themselves. The steps build on each other:
    // the record is renewed first, then gets its pool, and the self device and the group call are
    // made from that pool. The self participant comes after both.
    BareCall()
    {
        ko_system_context_lock_stream_mutex();
        renew_call_ctx(ctx());
        EXPECT_EQ(ko_call_create_pool(&ctx()->pool, "call", 100000, 1000), PJ_SUCCESS);
        ctx()->identities.self_device = device_of(ctx()->pool, SELF);
        set_text(ctx()->identities.call_id, "CALL");
        EXPECT_EQ(group_call_create(ctx()->pool, ctx(), &ctx()->group_call), PJ_SUCCESS);
        EXPECT_EQ(call_ensure_self_participant(ctx()), PJ_SUCCESS);
        EXPECT_EQ(init_call_timers(ctx()), PJ_SUCCESS);
    }
    ~BareCall() override
    {
        // Undoes the constructor in an order that matters: timers and the self participant go
        // while the pool behind the group call still exists. The record is renewed before the
        // mutex is given back, so whoever locks next finds no pointer into the released pool.
        destroy_call_timer_worker(ctx());
        ko_call_group_destroy_participant(ctx(), call_get_self(ctx()), false);
        pj_pool_release(ctx()->pool);
        renew_call_ctx(ctx());
        ko_system_context_unlock_stream_mutex();
    }

    /// Lets the running period have begun so much earlier.
    static void age(ko_stopwatch* watch, uint32_t msec) { pj_timestamp_sub_msec(watch, msec); }
};

TEST_F(BareCall, AConnectedCallOnlyBecomesLonelyActiveOrNone)
{
    for (const ko_call_state connected : {kCallStateCallActive, kCallStateConnectedLonely}) {
        ASSERT_EQ(change_call_state(ctx(), connected), PJ_SUCCESS);
        // The last entry is the state that the call is in already: a change to the same state is
        // ignored like the refused ones. None of these attempts is told, which is why only three
        // states appear at the end.
        for (const ko_call_state refused : {kCallStateCalling, kCallStateLink, kCallStateRejoining, connected})
            EXPECT_EQ(change_call_state(ctx(), refused), PJ_EIGNORED);
        EXPECT_EQ(ctx()->state, connected);
    }
    EXPECT_EQ(change_call_state(ctx(), kCallStateNone), PJ_SUCCESS);
    EXPECT_EQ(told_states(), (std::vector<int32_t>{kCallStateCallActive, kCallStateConnectedLonely, kCallStateNone}));
}

TEST_F(BareCall, KeepsTheTimesOfItsPeriods)
{
    change_call_state(ctx(), kCallStateCallActive);
    const pj_timestamp first_connect = ctx()->times.first_connect;
    EXPECT_GT(ctx()->times.first_active_time.sec, 0);
    // Makes the running period look five seconds longer without waiting. This has to happen before
    // the next change of state, which closes the period and adds it to the total.
    age(&ctx()->times.active, 5000);

    change_call_state(ctx(), kCallStateConnectedLonely);
    EXPECT_EQ(ctx()->timers.lonely_interval_index, 0U);
    age(&ctx()->times.lonely, 70000);

    change_call_state(ctx(), kCallStateCallActive);
    // Becoming active for the second time starts a new period, but the moment of the first
    // connection stays.
    EXPECT_EQ(ctx()->times.first_connect.u64, first_connect.u64);
    // The totals also hold the few real milliseconds that the test takes. Dividing by 1000 drops
    // them: 5000 and a little more still gives 5.
    EXPECT_EQ(get_total_active_call_duration_ms(ctx()) / 1000, 5U);
    EXPECT_EQ(get_total_connected_lonely_duration_ms(ctx()) / 1000, 70U);

    uint32_t duration = 0;
    EXPECT_EQ(ko_call_get_call_duration(&duration), PJ_SUCCESS);
    // The duration of the call joins active and lonely time: 5 + 70 = 75 seconds.
    EXPECT_EQ(duration / 1000, 75U);
    change_call_state(ctx(), kCallStateNone);
    EXPECT_EQ(ko_call_get_call_duration(&duration), KO_ECALL_NOT_ACTIVE);
}

TEST_F(BareCall, NobodyIsToldOfTheWayIntoALinkAndOut)
{
    change_call_state(ctx(), kCallStateCalling);
    // Drops what the change to calling has recorded, so that the single event expected below can
    // only come from the link.
    clear();
    // Here PJ_EIGNORED means that nobody was told, not that the change was refused: the state is
    // the new one afterwards. For a connected call the same code comes with an unchanged state, so
    // callers can't tell the two apart by the code alone.
    EXPECT_EQ(change_call_state(ctx(), kCallStateLink), PJ_EIGNORED);
    EXPECT_EQ(ctx()->state, kCallStateLink);

    set_text(ctx()->link.token, "TOKEN");
    EXPECT_EQ(change_call_link_state_and_notify(ctx(), kCallLinkStateQuerySent), PJ_SUCCESS);
    EXPECT_EQ(change_call_link_state_and_notify(ctx(), kCallLinkStateQuerySent), PJ_EIGNORED);
    // Leaving the link is as silent as entering it, and so is the reset of the link state after
    // it. With the repeated QuerySent ignored too, one event remains of the whole way.
    EXPECT_EQ(change_call_state(ctx(), kCallStateNone), PJ_EIGNORED);
    EXPECT_EQ(change_call_link_state_and_notify(ctx(), kCallLinkStateNone), PJ_EIGNORED);
    ASSERT_EQ(events().size(), 1U);
    EXPECT_EQ(events()[0].id, KO_EVENT_CALL_LINK_STATE_CHANGED);
    EXPECT_EQ(events()[0].number, kCallLinkStateQuerySent);
}

TEST_F(BareCall, ItsResultFollowsFromEvents)
{
    const ko_call_outcome& outcome = ctx()->outcome;
    // Two failures in a row: the first one decides. The failed relay binds change neither the
    // setup error nor the end reason that the audio failure has left.
    ko_call_send_event<KO_EVENT_AUDIO_INIT_ERROR>(ctx(), nullptr);
    ko_call_send_event<KO_EVENT_RELAY_BINDS_FAILED>(ctx(), nullptr);
    EXPECT_EQ(outcome.result, kCallResultSetupError);
    EXPECT_EQ(outcome.setup_error, KO_SETUP_ERROR_AUDIO_INIT_ERROR);
    EXPECT_EQ(outcome.end_reason, kCallEndReasonAudioInitError);

    // Connecting replaces even a setup error as the result. From then on a reject doesn't count
    // any more, whatever its reason.
    change_call_state(ctx(), kCallStateCallActive);
    EXPECT_EQ(outcome.result, kCallResultConnected);
    call_result_from_reject_reason(ctx(), "busy");
    EXPECT_EQ(outcome.result, kCallResultConnected);
}

TEST_F(BareCall, NoLongerEndsForWantOfPacketsWhenTheyFlowAgain)
{
    // The state is assigned directly, so nothing that change_call_state does besides takes place.
    // For the same reason it is put back by hand at the end.
    ctx()->state = kCallStateCallActive;
    ko_call_send_event<KO_EVENT_RX_TIMEOUT>(ctx());
    EXPECT_EQ(ctx()->outcome.end_reason, kCallEndReasonMediaTimeout);
    // The end reason set by the timeout is provisional: this check of the stream statistics takes
    // it back, so a call that ends later isn't blamed on a gap that is over.
    EXPECT_EQ(get_and_check_stream_stats(ctx()), PJ_SUCCESS);
    EXPECT_EQ(ctx()->outcome.end_reason, kCallEndReasonNone);
    ctx()->state = kCallStateNone;
}

TEST_F(BareCall, TheReasonOfATerminateSaysWhyItEnded)
{
    // The same reason can lead to different results, depending on the state: relay_bind_failed is
    // a missed call while it rings, but a setup error once the accept is sent. An empty or unknown
    // reason counts as the peer hanging up in an active call, and an empty one gives no end reason
    // in a call that still rings.
    const struct {
        ko_call_state state;
        const char* reason;
        ko_call_end_reason end_reason;
        ko_call_result result;
    } cases[] = {
        {kCallStateCallActive, "heartbeat", kCallEndReasonHeartbeat, kCallResultConnected},
        {kCallStateCallActive, "", kCallEndReasonPeer, kCallResultConnected},
        {kCallStateCallActive, "unheard of", kCallEndReasonPeer, kCallResultConnected},
        {kCallStateCallActive, "accepted_elsewhere", kCallEndReasonAcceptedElsewhere, kCallResultAcceptedElsewhere},
        {kCallStateReceivedCall, "", kCallEndReasonNone, kCallResultMissed},
        {kCallStateReceivedCall, "relay_bind_failed", kCallEndReasonRelayBindFailed, kCallResultMissed},
        {kCallStateAcceptSent, "relay_bind_failed", kCallEndReasonRelayBindFailed, kCallResultSetupError},
    };
    for (const auto& [state, reason, end_reason, result] : cases) {
        ctx()->outcome = {};
        ctx()->state = state;
        // Assigning the state doesn't set the result as change_call_state would, so an active call
        // gets it here. Of the active cases, only accepted_elsewhere replaces it.
        if (state == kCallStateCallActive)
            set_call_result(ctx(), kCallResultConnected);
        terminate_reason_apply(ctx(), reason);
        EXPECT_EQ(ctx()->outcome.end_reason, end_reason) << reason;
        EXPECT_EQ(ctx()->outcome.result, result) << reason;
    }
    ctx()->state = kCallStateNone;
}

TEST_F(BareCall, MediaFailuresAreEventsOrSetupErrors)
{
    EXPECT_EQ(ko_system_context_post_media_event(&ctx()->context, KO_MEDIA_STREAM_ERROR, nullptr), PJ_SUCCESS);
    // From here on the same media error is reported as a fatal event of the call instead of a
    // media event. The code after it is refused with PJ_EINVAL and leaves no event, so two are
    // counted.
    ctx()->app_settings.report_setup_errors = true;
    EXPECT_EQ(ko_system_context_post_media_event(&ctx()->context, KO_MEDIA_STREAM_ERROR, nullptr), PJ_SUCCESS);
    EXPECT_EQ(ko_system_context_post_media_event(&ctx()->context, static_cast<ko_media_event_code>(10020), nullptr),
              PJ_EINVAL);
    ASSERT_EQ(events().size(), 2U);
    EXPECT_EQ(events()[0].id, KO_EVENT_MEDIA_STREAM_ERROR);
    EXPECT_EQ(events()[1].id, KO_EVENT_CALL_FATAL);
}

TEST_F(BareCall, InformationSplitsItsTimeBySoundAndPictures)
{
    const auto info = std::make_unique<ko_call_info>();
    EXPECT_EQ(ko_call_get_call_info(info.get()), KO_ECALL_NOT_ACTIVE);

    // The self user serves as the peer too, which is why 100@@ is expected below.
    ctx()->identities.peer_user = call_get_self(ctx())->user_jid;
    // Video time is taken out of the whole duration and the rest is audio: 9000 - 2000 = 7000 ms.
    ctx()->media.video_active_time = 2000;
    change_call_state(ctx(), kCallStateCallActive);
    age(&ctx()->times.active, 9000);
    ASSERT_EQ(ko_call_get_call_info(info.get()), PJ_SUCCESS);
    EXPECT_EQ(info->call_duration / 1000, 9U);
    EXPECT_EQ(info->video_duration, 2000U);
    EXPECT_EQ(info->audio_duration / 1000, 7U);
    EXPECT_EQ(without_user_domain(info->peer_raw_jid), "100@@");

    // A link that has not led into its call has no peer yet.
    ctx()->state = kCallStateLink;
    ASSERT_EQ(ko_call_get_call_info(info.get()), PJ_SUCCESS);
    EXPECT_STREQ(info->peer_raw_jid, "");
    // In the link state the video time is the largest uint32_t, although video_active_time still
    // holds 2000. Whoever adds up durations must treat this value separately.
    EXPECT_EQ(info->video_duration, 0xFFFFFFFF);
}

TEST_F(BareCall, TellsItsIdWhenThereIsRoom)
{
    char id[5];
    // The constructor has already set the id, yet it isn't given out: the state decides whether
    // there is a call to ask about.
    EXPECT_EQ(ko_call_get_call_id(id, sizeof id), KO_ECALL_NOT_ACTIVE);
    change_call_state(ctx(), kCallStateCalling);
    // The terminating zero needs room too: four characters take five bytes, so a size of 4 is
    // refused and 5 just fits.
    EXPECT_EQ(ko_call_get_call_id(id, 4), PJ_ETOOSMALL);
    EXPECT_EQ(ko_call_get_call_id(id, 5), PJ_SUCCESS);
    EXPECT_STREQ(id, "CALL");
}

}  // namespace
