/// What RTCP of a call leads to.

#include <gtest/gtest.h>

#include <pjmedia/call_rates.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/transport_feedback_util.h>
#include <testing/simulated_call/simulated_call.h>

namespace {

struct fixed_estimate : sender_bwe {
    uint32_t bitrate = 0;
};

TEST(RtcpOfACall, FeedbackAboutPacketsTakesATwentiethOfWhatMayBeSent)
{
    simulated_call call;
    call.add("100@@", 1);
    const ko_stream_mutex_guard lock;
    sender_bwe_op operations;
    // The cast holds because the one estimator this test installs is a fixed_estimate.
    operations.get_target_bitrate = [](sender_bwe* bwe) { return static_cast<fixed_estimate*>(bwe)->bitrate; };
    fixed_estimate estimate;
    estimate.op = &operations;
    alignas(8) char nothing[8] = {};
    call_media_state& media = call.media;
    media.sender_bwe[0] = &estimate;
    media.tfb_received = reinterpret_cast<tfb_receive_state*>(nothing);  // that it is there is enough

    // At 100'000 bps a twentieth is 5'000 bps, and 261 ms of that carry 1'305 bits. Ten times the
    // rate would give about 26 ms, which is held at 100; a tenth would give 2'610 ms, held at
    // 1'000. A bitrate of 0 expects the same as 100'000. With the WebRTC flag the bounds are 50
    // and 250 ms.
    const struct {
        uint32_t bitrate;
        bool is_for_webrtc;
        uint32_t interval_ms;
    } cases[] = {{1'000'000, false, 100}, {100'000, false, 261}, {0, false, 261},    {10'000, false, 1000},
                 {1'000'000, true, 50},   {100'000, true, 155},  {10'000, true, 250}};
    for (const auto& each : cases) {
        estimate.bitrate = each.bitrate;
        media.pt_remap.enabled = each.is_for_webrtc;
        process_rtcp_event(&call.context, PJMEDIA_RTCP_TRANSPORT_FEEDBACK, 2, false);
        EXPECT_EQ(media.tfb_min_interval_ms, each.interval_ms) << each.bitrate << " bps";
    }
}

}  // namespace
