// What the rate controls know when they decide.

#include <ko/voip_params.h>
#include <pjmedia/rate_control_state.h>

#include <gtest/gtest.h>
#include <pj/status.h>
#include <pjmedia/bwe.h>

#include "pjmedia/streams/test/video_call.h"

namespace {

// Builds calls with several peers and checks how their separate states become one set of figures
// for the rate controls. Reports are written straight into the statistics of the streams;
// process_video_rtcp_rr() takes the worst loss, delay and receive rate from them and can also fill
// a summary for each peer with a stream. rc_state_update_from_rr() does the like for screens and
// orientations. The tests change one thing in the call and ask again to see its effect.
TEST(RateControlState, ReportsOfAllPeersAreOneAboutTheWorstLink)
{
    test_video_call streams;
    streams.begin(PJMEDIA_FORMAT_H264);
    simulated_call& call = streams.media_call();
    call.add("alice", 1).media.vid_stream_slot[0].vid_stream = streams.alice.own;
    simulated_participant& bob = call.add("bob", 2);
    bob.media.vid_stream_slot[0].vid_stream = streams.alice.other;
    simulated_participant& carol = call.add("carol", 3);
    carol.media.vid_stream_slot[0].vid_stream = streams.bob.other;
    call.add("dave", 4);  // has no camera
    carol.video_state = kVideoStatePaused;

    pjmedia_rtcp_stat& from_bob = streams.alice.session.stat;
    // Loss is told in 256ths, so 64 is 0.25 and Carol's 128 is 0.5.
    from_bob.tx.fraction_lost = 64;
    from_bob.peer.rx_bitrate = 300'000;
    running_stat_add(&from_bob.rtt.normalised.total, 50'000);
    pjmedia_rtcp_stat& from_carol = streams.bob.session.stat;
    from_carol.tx.fraction_lost = 128;
    from_carol.peer.rx_bitrate = 200'000;
    from_carol.peer.flow_control.bitrate = 500'000;
    running_stat_add(&from_carol.rtt.normalised.total, 20'000);

    // An estimate of 0 means that none is known. With Bob's 0 and Carol's 90,000 the report says
    // 0, so Carol's estimate isn't taken for both.
    static constexpr rbwe_op NEW = {.get_last_estimate = [](rbwe*) { return 0U; }};
    static constexpr rbwe_op OLD = {.get_last_estimate = [](rbwe*) { return 90'000U; }};
    rbwe new_link, old_link;
    new_link.op = &NEW;
    old_link.op = &OLD;
    bob.media.receive_bwe = &new_link;
    carol.media.receive_bwe = &old_link;

    rc_rtcp_report report;
    rc_peer_rr_summary summaries[RC_MAX_PEERS];
    ASSERT_EQ(process_video_rtcp_rr(&call.context, 0, &report, summaries), PJ_SUCCESS);
    EXPECT_EQ(report.loss, 0.5f);
    EXPECT_EQ(report.rtt.last, 50'000);
    EXPECT_EQ(report.peer_video_rx_rate, 200'000);
    EXPECT_EQ(report.peer_flow_control.bitrate, 500'000);
    EXPECT_FALSE(report.is_peer_paused) << "one of them sends";
    EXPECT_EQ(report.min_remote_estimate, 0) << "one of them isn't known yet";
    EXPECT_EQ(report.connected_count, 4);
    EXPECT_EQ(summaries[0].loss, 0.25f);
    EXPECT_EQ(summaries[1].loss, 0.5f);
    EXPECT_FALSE(summaries[2].valid);
    EXPECT_EQ(carol.media.rtt_usec, 20'000);
    // An array with one place too few is refused, while the empty one below is accepted and no
    // summaries are written.
    EXPECT_EQ(process_video_rtcp_rr(&call.context, 0, &report, std::span(summaries).first(RC_MAX_PEERS - 1)),
              PJ_EINVAL);

    call.media.sfu_mode = true;  // each peer gets one of the two own streams
    // Carol now gets stream 1, so her loss of 0.5 no longer counts for stream 0 and Bob's 0.25
    // remains.
    carol.media.rx_stream_index = 1;
    ASSERT_EQ(process_video_rtcp_rr(&call.context, 0, &report, {}), PJ_SUCCESS);
    EXPECT_EQ(report.loss, 0.25f);
}

TEST(RateControlState, ScreensCountAsLongAsThereIsOneToGoBy)
{
    simulated_call call;
    call.info.follow_peer_orientation = true;
    call.media.device.peer_screen_width = 720;
    call.add("alice", 1).seen.orientation = kDeviceOrientationPortrait;
    simulated_participant& bob = call.add("bob", 2);
    bob.seen.screen_width = 1080;
    bob.seen.orientation = kDeviceOrientationLandscapeLeft;

    rc_call_state state;
    ASSERT_EQ(rc_state_update_from_rr(&call.context, &state), PJ_SUCCESS);
    EXPECT_EQ(state.peer_screen_width, 1080);
    EXPECT_TRUE(state.is_orientation_mismatch);

    // Once Carol is there with her screen shared, Bob's 1080 and his orientation no longer count,
    // and the width falls back to the device's 720.
    call.add("carol", 3).seen.is_sharing_screen = true;
    ASSERT_EQ(rc_state_update_from_rr(&call.context, &state), PJ_SUCCESS);
    EXPECT_EQ(state.peer_screen_width, 720) << "the last that was told";
    EXPECT_FALSE(state.is_orientation_mismatch);
    EXPECT_TRUE(state.receives_screen);

    // This flag drops the fallback to 720 as well, and 0 stands for a width that isn't known.
    call.params->media.enable_group_call_aspect_ratio_fix = true;
    ASSERT_EQ(rc_state_update_from_rr(&call.context, &state), PJ_SUCCESS);
    EXPECT_EQ(state.peer_screen_width, 0);
}

}  // namespace
