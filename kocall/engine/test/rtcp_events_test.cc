/// RTCP of a call, where it reaches the engine.

#include "state/rtcp_events.h"

#include <ko/system_context.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/transport_feedback_util.h>

#include "engine_fixture.h"

namespace {

// Feeds the engine a bandwidth estimate of a chosen size and checks the interval it derives for
// transport feedback. The estimate is reached through a table of operations, so a single function
// is enough to stand in for a real estimator. Each case sets its inputs in the call's context,
// sends one RTCP event through process_rtcp_event and reads the interval back.
struct fixed_estimate : sender_bwe {
    uint32_t bitrate = 0;
};

class RtcpEvents : public engine_fixture {};

TEST_F(RtcpEvents, FeedbackAboutPacketsTakesATwentiethOfWhatMayBeSent)
{
    const ko_stream_mutex_guard lock;
    sender_bwe_op operations;
    operations.get_target_bitrate = [](sender_bwe* bwe) { return static_cast<fixed_estimate*>(bwe)->bitrate; };
    fixed_estimate estimate;
    estimate.op = &operations;
    alignas(8) char nothing[8] = {};
    call_media_state& media = ctx()->media;
    media.sender_bwe[0] = &estimate;
    media.tfb_received = reinterpret_cast<tfb_receive_state*>(nothing);  // that it is there is enough

    // A twentieth of 100'000 is 5000 bit/s, and 261 ms of that are about 1305 bits. At 1'000'000
    // the same bits would take 26 ms and at 10'000 2610 ms, but the results stop at 100 and 1000.
    // With WebRTC payload types they stop at 50 and 250. An estimate of 0 gives the same as
    // 100'000.
    const struct {
        uint32_t bitrate;
        uint32_t webrtc_payload_types;
        uint32_t interval_ms;
    } cases[] = {{1'000'000, 0, 100}, {100'000, 0, 261}, {0, 0, 261},     {10'000, 0, 1000},
                 {1'000'000, 1, 50},  {100'000, 1, 155}, {10'000, 1, 250}};
    for (const auto& each : cases) {
        estimate.bitrate = each.bitrate;
        ctx()->network.webrtc_payload_types = each.webrtc_payload_types;
        process_rtcp_event(ctx(), PJMEDIA_RTCP_TRANSPORT_FEEDBACK, 2, false);
        EXPECT_EQ(media.tfb_min_interval_ms, each.interval_ms) << each.bitrate << " bps";
    }
    // The estimate and the buffer are locals of this test, so the context must let go of them
    // before they disappear.
    media.sender_bwe[0] = nullptr;
    media.tfb_received = nullptr;
    media.tfb_min_interval_ms = 0;
    ctx()->network.webrtc_payload_types = 0;
}

}  // namespace
