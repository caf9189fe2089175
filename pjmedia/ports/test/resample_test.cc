/// Sound at another rate.

#include <pjmedia/resample.h>

#include <gtest/gtest.h>
#include <pj/status.h>

#include "testing/test_pool.h"
#include "waves.h"

namespace {

// Runs tones and constant levels through resamplers of different rates and qualities and judges
// what comes out. The helper resampled feeds one resampler a continuous sine, frame by frame, and
// also destroys it, so a resampler handed to it must not be used again. The default library is a
// setting of the whole process that outlasts a single resampler, which makes the order of calls
// matter in the test that changes it.
constexpr uint32_t FRAMES = 50;

std::vector<int16_t> resampled(pjmedia_resample* resample, uint32_t rate_in, uint32_t frame_in, uint32_t frame_out)
{
    std::vector<int16_t> heard;
    for (uint32_t i = 0; i < FRAMES; i++) {
        std::vector<int16_t> out(frame_out);  // the address sanitizer sees what is written behind it
        // The offset i * frame_in lets each frame go on where the last one ended; without it the
        // input itself would jump at the borders. The temporary wave lives until the call returns.
        pjmedia_resample_run(resample, sine_wave(frame_in, 500, rate_in, 8000, i * frame_in).data(), out.data());
        heard.insert(heard.end(), out.begin(), out.end());
    }
    pjmedia_resample_destroy(resample);
    return heard;
}

TEST(Resample, KeepsTheToneWhateverTheRates)
{
    const struct {
        uint32_t rate_in, rate_out, frame_in, frame_out;
    } cases[] = {{48000, 16000, 480, 160}, {16000, 48000, 160, 480}, {44100, 16000, 441, 160}, {8000, 44100, 160, 882}};
    test_pool pool;
    for (const auto& c : cases) {
        for (const bool is_good : {true, false}) {
            for (const bool has_large_filter : {true, false}) {
                pjmedia_resample* resample = nullptr;
                ASSERT_EQ(pjmedia_resample_create(pool, is_good, has_large_filter, 1, c.rate_in, c.rate_out, c.frame_in,
                                                  &resample),
                          PJ_SUCCESS);
                const std::vector<int16_t> heard = resampled(resample, c.rate_in, c.frame_in, c.frame_out);
                // The first half is left out, since the filter starts from silence there and the
                // tone has not reached its full level.
                const auto settled = std::span(heard).last(heard.size() / 2);
                EXPECT_NEAR(amplitude_of(settled, 500, c.rate_out), 8000, 200) << c.rate_in << " to " << c.rate_out;
                // A click between two frames hardly changes the amplitude but shows as a steep
                // step. At 16 kHz this sine rises by at most about 1'570 from one sample to the
                // next, so about 2'040 are allowed.
                EXPECT_LE(largest_step(settled), largest_step(sine_wave(1000, 500, c.rate_out, 8000)) * 1.3)
                    << c.rate_in << " to " << c.rate_out;
            }
        }
    }
}

TEST(Resample, KeepsChannelsApart)
{
    test_pool pool;
    pjmedia_resample* resample = nullptr;
    // The frame size counts the samples of both channels: 320 are 160 pairs or 10 ms, which become
    // 480 pairs, hence the 960 in the output.
    ASSERT_EQ(pjmedia_resample_create(pool, false, false, 2, 16000, 48000, 320, &resample), PJ_SUCCESS);
    std::vector<int16_t> in(320), out(960);
    for (size_t i = 0; i < in.size(); i++)
        in[i] = i % 2 ? 1000 : -2000;
    // Each run overwrites the output, so only the third frame is compared, when the filter no
    // longer remembers the silence before the first.
    for (int i = 0; i < 3; i++)
        pjmedia_resample_run(resample, in.data(), out.data());
    for (size_t i = 0; i < out.size(); i++)
        ASSERT_NEAR(out[i], i % 2 ? 1000 : -2000, 1) << i;
    pjmedia_resample_destroy(resample);
}

TEST(Resample, OneQualityForTheWholeProcess)
{
    test_pool pool;
    const auto sound = [&](bool is_good, bool has_large_filter) {
        pjmedia_resample* resample = nullptr;
        EXPECT_EQ(pjmedia_resample_create(pool, is_good, has_large_filter, 1, 48000, 16000, 480, &resample),
                  PJ_SUCCESS);
        return resampled(resample, 48000, 480, 160);
    };
    // Both references must be made before the default library is set, as they have to follow the
    // flags alone.
    const std::vector<int16_t> best = sound(true, true);
    const std::vector<int16_t> linear = sound(false, false);
    // If the two sounded the same, the comparisons below would pass whatever the setting did.
    ASSERT_NE(best, linear);
    pjmedia_resample_set_default_library(6);
    EXPECT_EQ(sound(true, true), linear);
    pjmedia_resample_set_default_library(3);
    EXPECT_EQ(sound(false, false), best);
    pjmedia_resample_set_default_library(9);
    EXPECT_EQ(sound(false, false), linear);
}

TEST(Resample, RefusesWhatItCannotDo)
{
    test_pool pool;
    pjmedia_resample* resample = nullptr;
    EXPECT_EQ(pjmedia_resample_create_multi(pool, 1, true, true, 1, 48000, 16000, 480, &resample), PJ_EBUG);
    EXPECT_EQ(pjmedia_resample_create(pool, true, true, 1, 48000, 0, 480, &resample), PJ_EINVAL);
    // At this ratio 480 samples would become 1.92 million million, far more than 32 bits can
    // count.
    EXPECT_NE(pjmedia_resample_create(pool, true, true, 1, 1, 4'000'000'000, 480, &resample), PJ_SUCCESS);
    EXPECT_EQ(resample, nullptr);
}

}  // namespace
