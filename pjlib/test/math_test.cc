/// Averages and peaks.

#include <pj/math.h>

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

// Checks the smoothing of round-trip times and the counting of peaks against tables of cases. An
// average moves towards the sample by the share alpha: 120 + (200 - 120) * 0.125 = 130. The low
// envelope does the same upwards but drops to a smaller sample at once, so 80 after 100 gives 80
// and not 90.
TEST(RttAverage, FollowsTheSamples)
{
    struct {
        uint32_t average;
        int32_t sample;
        // Kept between 0 and 1: 1.5 and NAN act like 1 and take the sample, -1 acts like 0 and
        // keeps the average.
        float alpha;
        uint32_t expected;
        uint32_t expected_low;  ///< by the low envelope
    } const cases[] = {
        {0, 120, 0.125f, 120, 120}, {120, 200, 0.125f, 130, 130}, {100, 80, 0.5f, 90, 80},
        {100, 100, 0.1f, 100, 100}, {100, 0, 0.5f, 100, 100},  // not a measurement
        {100, 180, 1.5f, 180, 180}, {100, 180, -1, 100, 100},     {100, 180, NAN, 180, 180},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.average << " " << c.sample << " " << c.alpha);
        uint32_t average = c.average;
        update_rtt_ema(&average, c.sample, c.alpha);
        EXPECT_EQ(average, c.expected);
        uint32_t low = c.average;
        update_rtt_min_ema(&low, c.sample, c.alpha);
        EXPECT_EQ(low, c.expected_low);
    }
}

TEST(PeakCounter, CountsAFallAfterARise)
{
    struct {
        // The first value counts as a rise, so {3, 2} has a peak. A plateau does not end the rise,
        // and a continued fall adds no second peak.
        std::vector<uint32_t> series;
        uint32_t peaks;
    } const cases[] = {{{1, 3, 2}, 1}, {{1, 3, 3, 2}, 1}, {{3, 2}, 1}, {{3, 2, 1}, 1}, {{1, 2, 3}, 0}};
    for (const auto& c : cases) {
        peak_counter counter;
        uint32_t reported = 0;
        for (const uint32_t value : c.series)
            reported += peak_counter_update(&counter, value);
        EXPECT_EQ(counter.count, c.peaks) << testing::PrintToString(c.series);
        EXPECT_EQ(reported, c.peaks) << testing::PrintToString(c.series);
    }
}
