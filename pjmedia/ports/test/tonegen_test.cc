/// Tones.

#include <gtest/gtest.h>
#include <pj/status.h>
#include <pjmedia/port.h>
#include <pjmedia/tonegen.h>

#include "testing/test_pool.h"
#include "waves.h"

namespace {

// Plays tones through a generator port and measures the sound that comes out. The fixture makes a
// new port for each test. A test queues tones, draws 20 ms frames with play() until the generator
// has none or the limit is reached, and checks amplitudes and steps with the helpers from waves.h.
// The last test looks up ringback entries by phone number and needs no port.
constexpr uint32_t RATE = 16000;
constexpr uint32_t FRAME = 320;

class Tonegen : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_EQ(pjmedia_tonegen_create(pool, {.clock_rate = RATE, .samples_per_frame = FRAME}, &port), PJ_SUCCESS);
    }
    void TearDown() override { EXPECT_EQ(pjmedia_port_destroy(port), PJ_SUCCESS); }

    /// Frames until the generator has none, at most `limit`.
    std::vector<int16_t> play(size_t limit)
    {
        std::vector<int16_t> heard;
        int16_t samples[FRAME];
        // A looped tone goes on, so there `limit` is what ends the reading.
        for (size_t i = 0; i < limit; i++) {
            pjmedia_frame frame;
            frame.buf = samples;
            frame.capacity = sizeof samples;
            EXPECT_EQ(pjmedia_port_get_frame(port, &frame), PJ_SUCCESS);
            if (frame.type == PJMEDIA_FRAME_NONE)
                break;
            EXPECT_EQ(frame.size, sizeof samples);
            heard.insert(heard.end(), samples, samples + FRAME);
        }
        return heard;
    }

    test_pool pool;
    pjmedia_port* port = nullptr;
};

TEST_F(Tonegen, PlaysItsQueueAndStops)
{
    // 50 + 30 + 100 ms make 2880 samples: the first tone fills 0 to 799, its pause 800 to 1279,
    // the pair of frequencies the rest.
    const pjmedia_tone_desc tones[] = {{400, 0, 50, 30, -8000}, {1000, 2000, 100, 0, 0}};
    ASSERT_EQ(pjmedia_tonegen_play(port, tones, 2, 0), PJ_SUCCESS);
    const std::vector<int16_t> heard = play(100);
    ASSERT_EQ(heard.size(), 9 * FRAME);  // 180 ms

    const std::span sound(heard);
    EXPECT_NEAR(amplitude_of(sound.subspan(80, 640), 400, RATE), 8000, 100);
    EXPECT_EQ(amplitude_of(sound.subspan(800, 480), 400, RATE), 0);
    // A volume of 0 gives the default amplitude of 12288, which the two frequencies share equally.
    EXPECT_NEAR(amplitude_of(sound.subspan(1280, 1600), 1000, RATE), 12288 / 2, 600);
    EXPECT_NEAR(amplitude_of(sound.subspan(1280, 1600), 2000, RATE), 12288 / 2, 600);
    EXPECT_TRUE(play(1).empty());
}

TEST_F(Tonegen, RepeatsASingleToneWithoutAClick)
{
    // 25 ms hold 8.25 periods of 330 Hz, so a repeat that began at phase zero would jump from the
    // peak, near 10000, to 0.
    const pjmedia_tone_desc tone = {330, 0, 25, 0, 10000};
    ASSERT_EQ(pjmedia_tonegen_play(port, &tone, 1, PJMEDIA_TONEGEN_LOOP), PJ_SUCCESS);
    const std::vector<int16_t> heard = play(50);
    ASSERT_EQ(heard.size(), 50 * FRAME);
    EXPECT_LE(largest_step(heard), largest_step(sine_wave(RATE, 330, RATE, 10000)) * 1.01);

    ASSERT_EQ(pjmedia_tonegen_rewind(port), PJ_SUCCESS);
    EXPECT_TRUE(play(1).empty());
}

TEST_F(Tonegen, ModulatesOneFrequencyWithTheOther)
{
    const pjmedia_tone_desc tone = {425, 25, 1000, 0, 16000};
    ASSERT_EQ(pjmedia_tonegen_play(port, &tone, 1, PJMEDIA_TONEGEN_MULTIPLY), PJ_SUCCESS);
    const std::vector<int16_t> heard = play(50);
    // The product of 425 and 25 Hz is a pair at 400 and 450 Hz, each with half its amplitude:
    // 3906.25. Nothing is left at 425 Hz.
    const double sideband = 16000.0 * 16000 / 32768 / 2;
    EXPECT_NEAR(amplitude_of(heard, 400, RATE), sideband, 50);
    EXPECT_NEAR(amplitude_of(heard, 450, RATE), sideband, 50);
    EXPECT_LT(amplitude_of(heard, 425, RATE), 50);
}

TEST_F(Tonegen, QueueHolds32TonesAndNoneWithoutLength)
{
    // Each tone takes 10 + 10 ms, exactly one frame, so 32 tones give 32 frames.
    const std::vector<pjmedia_tone_desc> tones(32, {400, 0, 10, 10, 0});
    ASSERT_EQ(pjmedia_tonegen_play(port, tones.data(), 32, 0), PJ_SUCCESS);
    EXPECT_EQ(pjmedia_tonegen_play(port, tones.data(), 1, 0), PJ_ETOOMANY);
    EXPECT_EQ(play(32).size(), 32 * FRAME);
    ASSERT_EQ(pjmedia_tonegen_play(port, tones.data(), 32, 0), PJ_SUCCESS);
    ASSERT_EQ(pjmedia_tonegen_rewind(port), PJ_SUCCESS);

    // Tones without length are accepted but take no place: even looped they give no frame, and 32
    // real tones still fit afterwards.
    const std::vector<pjmedia_tone_desc> empty(32, {400, 0, 0, -5, 0});
    EXPECT_EQ(pjmedia_tonegen_play(port, empty.data(), 32, PJMEDIA_TONEGEN_LOOP), PJ_SUCCESS);
    EXPECT_TRUE(play(1).empty());
    EXPECT_EQ(pjmedia_tonegen_play(port, tones.data(), 32, 0), PJ_SUCCESS);
}

TEST(Ringback, IsThatOfTheNumbersCountry)
{
    // A prefix without an entry, such as 855, falls back to "1", and so does an empty number.
    const struct {
        std::string_view number;
        std::string_view code;
    } cases[] = {{"12025550123", "1"},   {"442079460123", "44"}, {"85512345678", "1"},
                 {"85612345678", "856"}, {"999", "1"},           {"", "1"}};
    for (const auto& [number, code] : cases)
        EXPECT_EQ(tonegen_ringback_lookup(number).calling_code, code) << number;

    const tonegen_ringback_entry& germany = tonegen_ringback_lookup("4930");
    EXPECT_EQ(germany.duration_count, 6);
    EXPECT_EQ(germany.durations_ms[1], 4000);
    EXPECT_FALSE(germany.is_modulated);
    EXPECT_TRUE(tonegen_ringback_lookup("6591234567").is_modulated);
}

}  // namespace
