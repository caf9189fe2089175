/// The quality manager and the steps of the video rate control, with the streams of a real call.

#include <ko/voip_params.h>
#include <pjmedia/quality_manager.h>

#include <gtest/gtest.h>
#include <pjmedia/rate_control_state.h>
#include <pjmedia/vid_rate_control.h>

#include "pjmedia/streams/test/video_call.h"

namespace {

using namespace std::chrono_literals;

/// Alice's side of a call, as the rate controls see it.
class QualityManager : public testing::Test {
protected:
    // Bob has a stream and Carol has none, so both kinds of peers are present. The rate control
    // must exist before rc_params can point into it, and both it and the manager before apply().
    QualityManager()
    {
        streams.begin(PJMEDIA_FORMAT_H264);
        own.vid_stream = streams.alice.own;
        call.add("bob", 2).media.vid_stream_slot[0].vid_stream = streams.alice.other;
        call.add("carol", 3);  // has no camera
        call.is_video_call = true;
        vid_rc.enable_ul_vid_disable = true;
        EXPECT_EQ(ko_vid_rate_control_create(call.pool, 0, &own.rate_control), PJ_SUCCESS);
        own.rc_params = &vrc_get_config(own.rate_control);
        EXPECT_EQ(ko_vid_quality_manager_create(call.pool, call.params->media, &self.media, &manager), PJ_SUCCESS);
        apply();
    }
    // vid_rc refers to the call's parameters, while the rate control works on a copy. A test that
    // changes a parameter has to call this before the change counts.
    void apply()
    {
        vrc_copy_config(own.rate_control, vid_rc);
        vrc_apply_params(own.rate_control, call.params->media);
        vqm_apply_params(manager, call.params->media);
    }

    /// Each second the peer reports such a round-trip time, and the regular look at the link comes.
    void report(uint32_t rtt_ms, std::chrono::seconds time)
    {
        for (; time > 0s; time -= 1s) {
            let_time_pass(1s);
            rc_peer_rr_summary summary;
            summary.valid = true;
            summary.rtt_average = rtt_ms * 1000;
            summary.rr_seq = ++rr_seq;
            summary.last_rtcp_time = pj_now();
            // The link of the sound is brought up to date first, because vid_disable_unpause()
            // goes by it. The same summaries reach the video side if that returns true.
            vqm_update_audio_lqm(manager, 0, {&summary, 1});
            if (vid_disable_unpause(manager, 0, true))
                vqm_process_video_rr_summaries(manager, 0, {&summary, 1});
        }
    }
    // Asks the stream itself and not the manager, which can tell of a pause while the stream still
    // runs.
    bool is_paused() { return !pjmedia_vid_stream_is_running(own.vid_stream); }

    // The order of these members matters: call comes from streams, self adds Alice to call, and
    // own refers into self.
    test_video_call streams;
    simulated_call& call = streams.media_call();
    simulated_participant& self = call.add("alice", 1);
    participant_vid_stream_slot& own = self.media.vid_stream_slot[0];
    ko_vid_rc_params& vid_rc = call.params->media.vid_rc;
    ko_vid_quality_manager* manager = nullptr;
    uint32_t rr_seq = 0;
};

TEST_F(QualityManager, PausesPicturesOnAPoorLinkForAWhile)
{
    vid_rc.aud_ul_lqm_params.poor_lqm.max_rtt_ema_ms = 3000;
    apply();
    report(3000, 20s);
    EXPECT_FALSE(is_paused()) << "too early";
    // More than ten of the twenty reports were put off. The counters are read here before the
    // first pause, so both pauses show up in the reading at the end.
    EXPECT_GT(vqm_take_uplink_stats(manager).refused_as_too_early, 10u);
    report(3000, 1s);
    EXPECT_TRUE(is_paused());
    report(3000, 29s);
    EXPECT_TRUE(is_paused()) << "the sound is still poor";
    report(3000, 2s);
    EXPECT_FALSE(is_paused()) << "but that doesn't count for ever";

    report(3000, 25s);
    EXPECT_TRUE(is_paused());
    report(100, 25s);
    EXPECT_FALSE(is_paused());
    const vqm_uplink_stats stats = vqm_take_uplink_stats(manager);
    EXPECT_EQ(stats.pauses, 2u);
    EXPECT_EQ(stats.resumes, 2u);
    // The first pause runs from second 21 to second 51 or 52, which is 30 or 31 seconds; the
    // second makes up the rest.
    EXPECT_NEAR(stats.paused_ms, 55'000, 3000);
}

TEST_F(QualityManager, LeavesACameraAloneThatTheUserTurnedOff)
{
    report(3000, 21s);
    ASSERT_TRUE(is_paused());
    vqm_set_user_enabled(manager, false);
    // Short delays for 25 seconds ended a pause in the test before, but here the user's choice
    // holds it for the whole minute. Turning the camera on ends it without a further report.
    report(100, 60s);
    EXPECT_TRUE(is_paused());
    vqm_set_user_enabled(manager, true);
    EXPECT_FALSE(is_paused());

    report(3000, 21s);
    ASSERT_TRUE(is_paused());
    vid_disable_resume(manager, VQM_PEER_JOINED);
    EXPECT_FALSE(is_paused()) << "the links are others";
}

TEST_F(QualityManager, MayOnlySeemToPause)
{
    call.params->media.simulate_vpause = true;
    apply();
    report(3000, 21s);
    EXPECT_TRUE(vqm_take_uplink_stats(manager).is_paused);
    EXPECT_FALSE(is_paused());
    report(100, 27s);
    EXPECT_FALSE(vqm_take_uplink_stats(manager).is_paused);
}

TEST_F(QualityManager, ReportsOfThePeersChangeWhatIsSent)
{
    const auto run = [&](int seconds) {
        for (; seconds > 0; seconds--) {
            streams.run(1000);
            ko_vid_quality_manager_process_rtcp_remb_for_video(manager, &call.context, 0, UPDATE_BITRATE_FROM_RTCP_RR);
        }
        return vrc_get_last_target(own.rate_control);
    };
    const uint32_t at_first = run(3);
    const uint32_t on_clean_link = run(15);
    EXPECT_GT(on_clean_link, at_first);
    // The cap is handed down to Alice's own flow control. Ten passes with the same cap leave
    // transaction_id at 1, so an unchanged limit isn't a new transaction each second.
    call.media.flow_control_cap.bitrate = 500'000;
    streams.alice.transport.network.loses = [](int packet) { return packet % 4 == 0; };
    EXPECT_LT(run(10), on_clean_link / 2);
    EXPECT_EQ(self.media.flow_control.limit.bitrate, 500'000u);
    EXPECT_EQ(self.media.flow_control.transaction_id, 1);
}

}  // namespace
