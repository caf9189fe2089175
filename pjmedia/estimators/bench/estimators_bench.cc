/// What the estimators cost.

#include <memory>

#include <ko/params/bwe.h>
#include <ko/params/vid_rc.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pjmedia/bwe.h>
#include <pjmedia/rc_rtcp_report.h>
#include <pjmedia/receive_estimators.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/sender_estimators.h>
#include <pjmedia/transport_feedback_util.h>

#include "testing/bench/bench.h"

/// One walk over the feedback about 1,000 packets, while the caller holds the lock that senders need.
BENCH(feedback_walk)
{
    constexpr uint32_t PACKETS = 1000;
    // That is 100 ns for each packet.
    constexpr double MAX_NS = 100'000;
    pj_caching_pool factory;
    pj_caching_pool_init(&factory, PJ_POOL_POLICY_MALLOC, 0);
    pj_pool_t* pool = pj_pool_create(&factory, "bench", 4096, 4096);
    const int32_t log_level = pj_log_get_level();
    // Writing the log would be measured too. The old level comes back at the end.
    pj_log_set_level(1);

    // The sender's estimator reads its settings where they stand, so these have to outlive it.
    const ko_vid_rc_params params;
    const ko_bwe_params bwe_params;
    sender_bwe* sender = nullptr;
    tfrc_sender_bwe_create(pool, &params, 300'000, &sender);
    rbwe* receiver = webrtc_bwe_local_create(pool, 10'000, bwe_params);
    rbwe_stream* stream = bwe_attach_stream(receiver, 0, true);

    const auto buffer = std::make_unique<tfb_send_buffer>();
    int64_t now_ms = 1000;
    const double walk = bench_nanoseconds(
        [&] {
            for (uint32_t i = 0; i < PACKETS; ++i) {
                // Four packets take 30 + 1 + 1 + 1 = 33 ms, which makes about 970 kbit/s. The time
                // goes on from run to run, so that no packet is older than those already fed. Each
                // arrives 30 ms after it was sent, so no queue seems to build up.
                now_ms += i % 4 == 0 ? 30 : 1;  // pictures of four packets
                buffer->packets[i] = {.ssrc = 1, .size = 1000, .send_time_ms = now_ms, .arrival_time_ms = now_ms + 30};
            }
            bwe_process_feedback_ring(buffer.get(), 0, PACKETS - 1, receiver, stream, sender);
        },
        1, 200);
    bench_report("feedback on 1,000 packets", walk, bench_at_most, MAX_NS, "ns");

    pj_log_set_level(log_level);
    bwe_destroy(receiver);
    // The sender's estimator has no destroy call here; it lives in the pool and goes with it.
    pj_pool_release(pool);
    pj_caching_pool_destroy(&factory);
}
