/// Counters of streams, and the packets that probe a path.

#include <gtest/gtest.h>
#include <ko/params/vid_rc.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/afb_module.h>
#include <pjmedia/probing_controller.h>

#include "rx_loss_window.h"
#include "testing/test_clock.h"
#include "testing/test_pool.h"

namespace {

using namespace std::chrono_literals;

// Covers three separate things: counters whose growth is averaged by level, a window that decides
// when a missing packet is lost, and bursts that probe a path. Each test controls its own time, by
// the timestamps it passes or by letting the test clock run, so averages and limits can be checked
// to the exact value.
TEST(AfbModule, GrowthIsToldByLevel)
{
    test_pool pool;
    const afb_event_desc descs[] = {
        {.event_id = 4, .bucket_count = 3, .bounds = {100'000, 300'000}, .counter_count = 2},
    };
    ko_afb_module* module = nullptr;
    ASSERT_EQ(ko_afb_module_create(pool, 1000, descs, &module), PJ_SUCCESS);

    pj_timestamp now = pj_now();
    const auto update = [&](double key, double first, double second) {
        const double counters[] = {first, second};
        return ko_afb_module_update_counter(module, 4, key, counters, now);
    };
    update(50'000, 10, 0);
    // No time has passed, so this is ignored and 10 stays the base for the next growth.
    EXPECT_EQ(update(50'000, 40, 0), PJ_EIGNORED);
    pj_timestamp_add_msec(&now, 2000);
    // Just below the first bound, so level 0: the first counter grew from 10 to 40 in 2000 ms,
    // which is 0.015 per ms.
    update(99'999, 40, 0);
    pj_timestamp_add_msec(&now, 1000);
    // A bound belongs to the level above it. The second counter grew by 5 in 1000 ms, hence 0.005
    // at level 1.
    update(100'000, 40, 5);
    pj_timestamp_add_msec(&now, 1000);
    update(-1, 41, 5);
    EXPECT_EQ(ko_afb_module_update_counter(module, 5, 0, {}, now), PJ_EINVAL);

    afb_event_snapshot found;
    ASSERT_TRUE(afb_snapshot_counters(module, 0, &found));
    EXPECT_FALSE(afb_snapshot_counters(module, 1, &found));
    EXPECT_DOUBLE_EQ(found.averages[0][0], 0.015);
    EXPECT_DOUBLE_EQ(found.averages[1][1], 0.005);
    EXPECT_DOUBLE_EQ(found.averages[0][2], 0.001) << "what makes no sense counts for the last level";
    EXPECT_DOUBLE_EQ(found.times_ms[0], 1000);

    ko_afb_module_reset(module);
    ASSERT_TRUE(afb_snapshot_counters(module, 0, &found));
    EXPECT_EQ(found.times_ms[0], 0);
}

TEST(RxLossWindow, LatePacketsAreNotLost)
{
    test_pool pool;
    fast_ramp_rx_loss_window window;
    ASSERT_EQ(window.create(pool, 15, 1000), PJ_SUCCESS);
    const pj_timestamp now = pj_now();
    const auto receive = [&](int first, int last) {
        for (int seq = first; seq <= last; ++seq)
            window.on_packet(static_cast<uint16_t>(seq), now);
    };
    // The numbers run past 65,535, and the cast in receive() wraps them. 65,530 is left out at
    // first.
    receive(65'500, 65'529);
    receive(65'531, 65'536 + 8);
    receive(65'530, 65'530);  // 14 behind
    receive(65'536 + 9, 65'536 + 40);
    EXPECT_EQ(window.lost_count(), 0);
    // 65,536 + 41 is missing. With + 56 it is 15 behind and may still come; with + 57 it is 16
    // behind and lost.
    receive(65'536 + 42, 65'536 + 56);
    EXPECT_EQ(window.lost_count(), 0);
    receive(65'536 + 57, 65'536 + 57);
    EXPECT_EQ(window.lost_count(), 1);
    EXPECT_GT(window.loss_ratio(now), 0);
    receive(20'000, 20'030);  // a new beginning
    // The jump to 20,000 isn't taken for thousands of lost packets.
    EXPECT_EQ(window.lost_count(), 1);
}

TEST(ProbingController, ABurstCountsWhenItWasOne)
{
    ko_vid_rc_params params;
    params.enable_bitrate_probing = true;
    // From first to last, five packets take 100 ms at steps of 25 ms and 104 ms at 26 ms; only the
    // first burst is accepted.
    for (const auto step : {25ms, 26ms}) {
        ko_probing_controller controller;
        controller.params = &params;
        EXPECT_FALSE(probing_controller_is_active(&controller));
        controller.sent.state = PROBING_RUNNING;
        for (int i = 0; i < 5; ++i) {
            probing_controller_on_packet_sent(&controller, 1000);
            let_time_pass(step);
        }
        EXPECT_TRUE(probing_controller_has_pending(&controller));
        EXPECT_EQ(probing_controller_finish_cluster(&controller), step == 25ms ? PJ_SUCCESS : PJ_EINVAL);
        EXPECT_FALSE(probing_controller_is_active(&controller));
    }
    ko_probing_controller receiver;
    EXPECT_EQ(probing_controller_on_probe_received(&receiver, 1000, 0, 3, 1), PJ_SUCCESS);
    // A probe with 2 after one with 3 is ignored and leaves the count at 1.
    EXPECT_EQ(probing_controller_on_probe_received(&receiver, 1000, 0, 2, 7), PJ_EIGNORED);
    EXPECT_EQ(receiver.received.packet_count, 1);
}

}  // namespace
