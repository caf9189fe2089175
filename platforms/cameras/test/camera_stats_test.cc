/*
 * Takes one camera_stats through three failed starts, a switch, two pictures and a failed stop,
 * with time passing in between. The stages build on one another, so their order matters.
 */
#include <ko/camera_stats.h>

#include <gtest/gtest.h>

#include <ko/device_issues.h>

#include "testing/test_clock.h"

namespace {

using std::chrono::milliseconds;

TEST(CameraStats, KeepTheLongestTimes)
{
    camera_stats stats;
    for (const int msec : {30, 200, 70}) {
        stats.on_start_begin();
        let_time_pass(milliseconds(msec));
        stats.on_start_done(DEVICE_VIDEO_NOT_AUTHORISED);
    }
    EXPECT_FALSE(stats.figures().permission);
    EXPECT_EQ(stats.figures().last_issue, 0x20U);
    // The longest of the three counts: not the last with 70 ms and not a sum, which would be at
    // least 270.
    EXPECT_GE(stats.figures().start_duration, 200U);
    EXPECT_LT(stats.figures().start_duration, 270U);

    let_time_pass(milliseconds(500));
    stats.on_switch_begin();
    EXPECT_GE(stats.figures().start_failure_duration, 500U) << "it ends with the next operation";
    stats.on_switch_done(DEVICE_OKAY, false);
    EXPECT_FALSE(stats.figures().permission) << "the camera stands still";
    let_time_pass(milliseconds(300));
    stats.on_frame();
    let_time_pass(milliseconds(1000));
    stats.on_frame();
    EXPECT_GE(stats.figures().first_frame_duration, 300U);
    // The second picture comes some 1300 ms after the switch and must not replace the first.
    EXPECT_LT(stats.figures().first_frame_duration, 1000U);
    EXPECT_EQ(stats.figures().switch_count, 1);

    stats.on_stop_begin();
    stats.on_stop_done(DEVICE_VIDEO_TIMEOUT);
    EXPECT_EQ(stats.figures().stop_failure_count, 1);
    // Issues gather as bits: 0x20 from the starts, 0x40 from the stop.
    EXPECT_EQ(stats.figures().issues, 0x60U);
}

}  // namespace
