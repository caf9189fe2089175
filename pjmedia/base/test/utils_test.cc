/// Small helpers: rates, levels, kinds of transport, clocks.

#include <vector>

#include <gtest/gtest.h>
#include <pj/time.h>
#include <pjmedia/frame.h>
#include <pjmedia/utils/audio_level.h>
#include <pjmedia/utils/network_type.h>
#include <pjmedia/utils/real_time_clock.h>
#include <pjmedia/utils/sliding_window.h>
#include <pjmedia/utils/transport_type.h>

#include "testing/test_pool.h"

namespace {

/// A moment of a clock that only the test moves.
pj_timestamp at_ms(uint32_t ms)
{
    // The clock starts at one tick, so even at_ms(0) is not a zero timestamp.
    pj_timestamp time{1};
    pj_timestamp_add_msec(&time, ms);
    return time;
}

}  // namespace

TEST(SlidingWindowMeter, TellsARateOnceEightSlotsHavePassed)
{
    sliding_window_meter meter;
    sliding_window_meter_init(&meter, 1000);
    // Ten units every 100 ms make 100 per second, the value the rate must come within 12 of once
    // it is told at all. The sum is read at the same moment as it is added to, so the new value
    // already counts.
    for (uint32_t ms = 0; ms <= 3000; ms += 100) {
        const pj_timestamp time = at_ms(ms);
        sliding_window_meter_add(&meter, 10, &time);
        const uint32_t rate = sliding_window_meter_get_rate(&meter, &time);
        // The first value and the second one share a slot.
        if (ms < 900)
            EXPECT_EQ(rate, 0u) << ms;
        else
            EXPECT_NEAR(rate, 100, 12) << ms;
    }

    // A pause of a whole window: only the new value is left.
    const pj_timestamp later = at_ms(4100);
    // 4100 is 1100 ms after the last value, more than the window of 1000 ms. The old slots are
    // dropped, so the total is 7 and not 7 on top of them, and the rate is 0 again because the
    // meter has to fill up anew.
    sliding_window_meter_add(&meter, 7, &later);
    EXPECT_EQ(meter.total, 7u);
    EXPECT_EQ(sliding_window_meter_get_rate(&meter, &later), 0u);
}

TEST(SlidingWindowRatio, ForgetsWhatIsOlderThanItsWindow)
{
    test_pool pool;
    sliding_window_ratio* ratio = nullptr;
    ASSERT_EQ(sliding_window_ratio_create(pool, 1000, &ratio), PJ_SUCCESS);
    const pj_timestamp start = at_ms(0), middle = at_ms(500), end = at_ms(1050);

    // An empty window answers 0 instead of dividing by zero.
    EXPECT_EQ(sliding_window_ratio_get(ratio, &start), 0.0f);
    sliding_window_ratio_update(ratio, 10, 5, &start);
    sliding_window_ratio_update(ratio, 10, 0, &middle);
    // Both updates are inside the window: (5 + 0) / (10 + 10) = 0.25.
    EXPECT_EQ(sliding_window_ratio_get(ratio, &middle), 0.25f);
    // At 1050 ms the first update is older than 1000 ms and falls out, which leaves 0 / 10. The
    // total of 10 checked next tells this apart from a window that was emptied.
    EXPECT_EQ(sliding_window_ratio_get(ratio, &end), 0.0f);
    EXPECT_EQ(ratio->total.a, 10u);
}

TEST(MediaHelpers, MeasureTheLevelOfAFrame)
{
    // The samples alternate in sign but share one magnitude, so the mean power is that of the
    // sample itself. The frame's size is in bytes, 320 for 160 samples.
    const auto level = [](int16_t sample) {
        std::vector<int16_t> samples(160, sample);
        for (size_t i = 0; i < samples.size(); i += 2)
            samples[i] = static_cast<int16_t>(-sample);
        pjmedia_frame frame;
        frame.buf = samples.data();
        frame.size = samples.size() * sizeof(int16_t);
        return pjmedia_frame_audio_level(&frame);
    };
    EXPECT_EQ(level(0), 127);
    EXPECT_EQ(level(1), 90);
    // The level is in decibels below full scale with the fraction dropped: 3277 is slightly more
    // than a tenth of 32767, about 19.999 dB below it, hence 19. A sample of 1 is about 90.3 dB
    // below, hence 90. Silence has no logarithm and gets 127.
    EXPECT_EQ(level(3277), 19);
    EXPECT_EQ(level(32767), 0);
    const pjmedia_frame empty;
    EXPECT_EQ(pjmedia_frame_audio_level(&empty), 127);
}

TEST(MediaHelpers, CombineTransportTypes)
{
    // The order of the two matters: {2, 0} keeps the first type, while {0, 3} stays 0.
    const struct {
        int first, second, combined;
    } cases[] = {{2, 3, 4}, {2, 0, 2}, {2, 2, 2}, {0, 3, 0}, {5, 5, 0}};
    for (const auto& each : cases) {
        const auto first = static_cast<transport_type>(each.first), second = static_cast<transport_type>(each.second);
        EXPECT_EQ(combine_transport_types(&first, &second), each.combined) << each.first << each.second;
    }
}

TEST(MediaHelpers, MapNetworkTypesToRuleBits)
{
    EXPECT_EQ(network_type_to_rule_bit(1), 2);
    EXPECT_EQ(network_type_to_rule_bit(11), 22);
    // Numbers without a rule bit, above or below the mapped ones, give 0.
    EXPECT_EQ(network_type_to_rule_bit(12), 0);
    EXPECT_EQ(network_type_to_rule_bit(-1), 0);
}

TEST(RealTimeClock, CountsAsNtpDoes)
{
    // Half a second after the start of 1970. NTP counts from 1900, which adds 2208988800 seconds,
    // and its fraction is in units of 2^-32 seconds, so one half is 0x80000000.
    const system_time time = {0, 500'000};
    EXPECT_EQ(ntp_time_from_system(time).seconds, 2'208'988'800u);
    EXPECT_EQ(ntp_time_from_system(time).fraction, 0x80000000u);
    EXPECT_EQ(ntp_milliseconds_from_system(time), 2'208'988'800'500);

    // The microseconds are read first, so the later reading can't be smaller. Milliseconds lose up
    // to 999 microseconds, which the sum gives back: 1234567 becomes 1234, then 1234999.
    const int64_t before = real_time_clock_instance()->microseconds();
    EXPECT_LE(before, real_time_clock_instance()->milliseconds() * 1000 + 999);
}
