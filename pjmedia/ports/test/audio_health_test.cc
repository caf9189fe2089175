/// Watching one direction of the sound device.

#include <pjmedia/audio_health.h>

#include <vector>

#include <gtest/gtest.h>

#include <testing/test_clock.h>

using std::chrono::milliseconds;

// Feeds callbacks to a health record and checks its figures, once for the time between callbacks,
// which the test clock sets, and once for the loudness of their samples.
TEST(AudioHealth, CountsGapsBetweenCallbacks)
{
    ko_audio_health health;
    health.power_interval_ms = 250;
    health.report_interval_sec = 60;
    const int16_t samples[10] = {};
    let_time_pass(std::chrono::hours(1));  // nothing came before the first callback
    for (const int gap_ms : {0, 60, 300, 6'000, 25'000}) {
        let_time_pass(milliseconds(gap_ms));
        ko_freeze_counts(&health, samples, 10);
    }
    EXPECT_EQ(health.callback_count, 5);
    // The kinds overlap: 3, 2 and 1 make more freezes than there were callbacks, so a long gap
    // counts in several of them.
    EXPECT_EQ(health.short_freezes, 3);
    EXPECT_EQ(health.reconnect_freezes, 2);
    EXPECT_EQ(health.long_freezes, 1);
}

TEST(AudioHealth, MeasuresHowLoudTheSoundIs)
{
    std::vector<int16_t> loud(100, INT16_MAX / 10), silent(100);
    ko_audio_health health;
    health.report_interval_sec = 5;
    ko_freeze_counts(&health, silent.data(), silent.size());
    EXPECT_EQ(health.average_power, -120);
    ko_freeze_counts(&health, loud.data(), loud.size());
    EXPECT_NEAR(health.average_power, -20, 0.01) << "the first sound is the average";
    ko_freeze_counts(&health, silent.data(), silent.size());
    // A new level weighs a tenth: 0.9 * -20 + 0.1 * -120 = -30.
    EXPECT_NEAR(health.average_power, -30, 0.01) << "silence is -120 dB";
    EXPECT_EQ(health.short_term_power.min, -120);
    EXPECT_EQ(health.recent_power.count, 0);

    // With no interval to wait for, the next callback already makes a report. It holds the running
    // average, 0.9 * -30 + 0.1 * -20 = -29, and not the level of that callback.
    health.report_interval_sec = 0;
    ko_freeze_counts(&health, loud.data(), loud.size());
    EXPECT_EQ(health.recent_power.count, 1);
    EXPECT_EQ(health.recent_power.last, -29);
    EXPECT_EQ(health.short_term_power.count, 0) << "begins anew with each report";
}
