/// The receive-side estimators as streams share them.

#include <pjmedia/receive_estimators.h>

#include <gtest/gtest.h>
#include <ko/params/bwe.h>
#include <pj/status.h>
#include <pjmedia/bwe.h>

#include "testing/test_clock.h"
#include "testing/test_pool.h"

namespace {

using namespace std::chrono_literals;

rbwe* create_estimator(pj_pool_t* pool, int32_t mode)
{
    ko_bwe_params params;
    params.bwe_impl = 2;
    params.webrtc.bwe_mode = mode;
    return webrtc_bwe_create(pool, 96'000, params);
}

/// Packets on a free path, for a second unless there are fewer.
void feed(rbwe_stream* stream, int64_t* send_ms, uint32_t size = 1000, int count = 50)
{
    for (int i = 0; i < count; ++i) {
        const rbwe_packet_info packet = {.ssrc = 1, .size = size + 20 * (i % 7u), .send_time_ms = *send_ms += 20};
        let_time_pass(i % 5 == 3 ? 33ms : i % 5 == 4 ? 7ms : 20ms);  // one in five comes late
        bwe_stream_incoming_packet(stream, &packet);
        bwe_process(stream->owner);
    }
}

TEST(ReceiveEstimators, StreamsShareTheEstimateAndItsFloor)
{
    test_pool pool;
    ko_bwe_params params;
    params.bwe_impl = 2;
    params.webrtc.bwe_mode = 2;
    params.webrtc.action_on_rtp_marker = 2;
    int64_t send_ms = 1000;
    for (rbwe* bwe : {webrtc_bwe_create(pool, 96'000, params), webrtc_bwe_local_create(pool, 10'000, params)}) {
        rbwe_stream* audio = bwe_attach_stream(bwe, 16'000, true);
        rbwe_stream* video = bwe_attach_stream(bwe, 90'000, false);
        EXPECT_EQ(bwe_stream_configure_bitrates(audio, 6000, 40'000), PJ_SUCCESS);
        EXPECT_EQ(bwe_stream_configure_bitrates(video, 24'000, 5'000'000), PJ_SUCCESS);
        EXPECT_EQ(bwe_get_last_estimate(bwe), 30'000);

        const uint32_t none = bwe_get_estimate(bwe);
        EXPECT_TRUE(none == 0 || none == RBWE_NO_ESTIMATE);
        for (int i = 0; i < 6; ++i)
            feed(video, &send_ms);
        const uint32_t estimate = bwe_get_estimate(bwe);
        EXPECT_GT(estimate, 300'000);
        bwe_stream_set_bitrate(audio, 2'000'000);
        EXPECT_NEAR(bwe_get_estimate(bwe), 2'000'000, 50'000);

        bwe_on_rx_rtp_marker(bwe);
        bwe_detach_stream(audio);
        EXPECT_EQ(bwe_get_last_estimate(bwe), 24'000);
        bwe_destroy(bwe);
        feed(video, &send_ms);  // a stream that ends later does no harm
        EXPECT_EQ(bwe_get_estimate(bwe), none);
    }
}

TEST(ReceiveEstimators, TheModeChoosesTheStreams)
{
    test_pool pool;
    for (int32_t mode = 0; mode <= 4; ++mode) {
        rbwe* bwe = create_estimator(pool, mode);
        EXPECT_EQ(bwe_attach_stream(bwe, 16'000, true) != nullptr, mode != 1) << mode;
        EXPECT_EQ(bwe_attach_stream(bwe, 90'000, false) != nullptr, mode != 0) << mode;
        bwe_destroy(bwe);
    }
}

/// Voice and pictures count their time from different moments. When they count as one stream and the pictures end, the
/// voice must not look like packets from long ago.
TEST(ReceiveEstimators, SenderReportsBringStreamsOntoOneTime)
{
    test_pool pool;
    rbwe* bwe = create_estimator(pool, 3);
    rbwe_stream* streams[] = {bwe_attach_stream(bwe, 16'000, true), bwe_attach_stream(bwe, 90'000, false)};
    const int64_t starts_ms[] = {5000, 90'000};
    const uint32_t clock_rates[] = {16'000, 90'000};
    bwe_stream_configure_bitrates(streams[0], 6000, 5'000'000);

    for (int64_t ms = 0; ms < 20'000; ms += 10) {
        const bool is_late = ms >= 15'000;  // a queue builds up
        let_time_pass(is_late ? 12ms : 10ms);
        const size_t i = ms < 10'000 ? ms / 10 % 2 : 0;
        const int64_t send_ms = starts_ms[i] + ms;
        if (ms % 1000 < 20)
            bwe_set_stream_offset(streams[i], static_cast<uint32_t>(65'536 + ms * 65'536 / 1000),
                                  static_cast<uint32_t>(send_ms * clock_rates[i] / 1000));
        const rbwe_packet_info packet = {.ssrc = 1, .size = 1000, .send_time_ms = send_ms};
        bwe_stream_incoming_packet(streams[i], &packet);
        bwe_process(bwe);
    }
    EXPECT_LT(bwe_get_estimate(bwe), 670'000) << "what comes at last";
    bwe_destroy(bwe);
}

/// For so many seconds the peer sends as much as the estimate says.
uint32_t estimate_after(int seconds, rbwe_stream* stream, int64_t* send_ms)
{
    for (int i = 0; i < seconds; ++i)
        feed(stream, send_ms, bwe_get_estimate(stream->owner) / 400);
    return bwe_get_estimate(stream->owner);
}

TEST(ReceiveEstimators, DelaysThatFallAtOnceHoldNothingUp)
{
    test_pool pool;
    rbwe* bwe = create_estimator(pool, 1);
    rbwe_stream* video = bwe_attach_stream(bwe, 90'000, false);
    bwe_stream_configure_bitrates(video, 24'000, 5'000'000);

    int64_t send_ms = 1000;
    feed(video, &send_ms);
    for (int i = 0; i < 3; ++i) {
        send_ms += 800;  // what was sent before is lost, or waits no longer
        feed(video, &send_ms, 1000, 5);
    }
    EXPECT_GT(estimate_after(10, video, &send_ms), 500'000);

    // What waited while the computer slept comes late, and what follows is much younger.
    let_time_pass(15s);
    feed(video, &send_ms, 1000, 4);
    send_ms += 15'000;
    EXPECT_GT(estimate_after(20, video, &send_ms), 2'000'000);
    bwe_destroy(bwe);
}

TEST(ReceiveEstimators, QueuesAreSeenAfterTimestampsHaveBegunAnew)
{
    constexpr int64_t WRAP_MS = 47'721'858;  // 32 bits at 90 kHz
    test_pool pool;
    rbwe* bwe = create_estimator(pool, 1);
    rbwe_stream* video = bwe_attach_stream(bwe, 90'000, false);
    bwe_stream_configure_bitrates(video, 24'000, 5'000'000);

    for (int64_t ms = 0; ms < 20'000; ms += 10) {
        let_time_pass(ms < 10'000 ? 10ms : 12ms);
        const rbwe_packet_info packet = {.ssrc = 1, .size = 1000, .send_time_ms = (WRAP_MS - 2000 + ms) % WRAP_MS};
        bwe_stream_incoming_packet(video, &packet);
        bwe_process(bwe);
    }
    EXPECT_LT(bwe_get_estimate(bwe), 670'000) << "what comes at last";
    bwe_destroy(bwe);
}

}  // namespace
