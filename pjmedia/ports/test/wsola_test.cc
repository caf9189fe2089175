/// Sound without some periods of its wave.

#include <pjmedia/wsola.h>

#include <gtest/gtest.h>
#include <pj/status.h>

#include "testing/test_pool.h"
#include "waves.h"

namespace {

// Cuts at least 32 samples out of 60 ms of a sine at three pitches and checks that no step between
// neighbours grows by more than a tenth, then that a block of 100 samples is left as it is.
TEST(Wsola, ShortensWithoutClicks)
{
    constexpr uint32_t RATE = 16000;
    constexpr uint32_t LONGEST_PERIOD = 240;
    constexpr uint32_t WANTED = 32;
    test_pool pool;
    pjmedia_wsola* wsola = nullptr;
    ASSERT_EQ(pjmedia_wsola_create(pool, RATE, LONGEST_PERIOD, &wsola), PJ_SUCCESS);
    for (const double frequency : {90, 230, 1000}) {
        std::vector<int16_t> sound = sine_wave(960, frequency, RATE, 8000);
        const int usual = largest_step(sound);
        const uint32_t gone = pjmedia_wsola_shorten(wsola, sound.data(), 960, WANTED);
        EXPECT_GE(gone, WANTED) << frequency;
        EXPECT_LE(gone, WANTED + LONGEST_PERIOD) << frequency;
        sound.resize(960 - gone);
        EXPECT_LE(largest_step(sound), usual * 1.1) << frequency;
        // The first 320 samples are 20 ms; even the longest cut, 32 + 240, leaves 688 to take them
        // from.
        EXPECT_NEAR(amplitude_of(std::span(sound).first(RATE / 100 * 2), frequency, RATE), 8000, 1500) << frequency;
    }
    int16_t little[100] = {};
    EXPECT_EQ(pjmedia_wsola_shorten(wsola, little, 100, WANTED), 0U);
}

}  // namespace
