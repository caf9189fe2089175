/// Echo, and how far it falls.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <random>
#include <vector>

#include <pj/status.h>
#include <pjmedia/echo.h>
#include <testing/test_pool.h>

namespace {

pjmedia_echo_settings settings_for(uint8_t algorithm)
{
    return {.options = PJMEDIA_ECHO_SUPPORTED, .algorithm = algorithm, .nlp_mode = 2};
}

/// Something like speech: noise without its highest tones, in two syllables a second.
std::vector<int16_t> make_voice(double seconds, uint32_t clock_rate)
{
    std::mt19937 random(1);
    std::normal_distribution<double> noise(0, 6000);
    std::vector<int16_t> voice(static_cast<size_t>(seconds * clock_rate));
    double smooth = 0;
    for (size_t i = 0; i < voice.size(); i++) {
        smooth = 0.7 * smooth + 0.3 * noise(random);
        const double syllable = std::max(0.0, std::sin(4 * std::numbers::pi * static_cast<double>(i) / clock_rate));
        voice[i] = static_cast<int16_t>(std::clamp(smooth * syllable, -32000.0, 32000.0));
    }
    return voice;
}

double energy(const std::vector<int16_t>& samples)
{
    return std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.0);
}

TEST(Echo, FallsByTwentyDecibelsWithinTwoSeconds)
{
    struct {
        pjmedia_echo_algorithm algorithm;
        uint32_t clock_rate;
    } cases[] = {{PJMEDIA_ECHO_CLASSIC, 16000},
                 {PJMEDIA_ECHO_CLASSIC, 24000},
                 {PJMEDIA_ECHO_AEC3, 16000},
                 {PJMEDIA_ECHO_AEC3, 24000}};
    for (const auto& [algorithm, clock_rate] : cases) {
        SCOPED_TRACE(testing::Message() << "algorithm " << algorithm << " at " << clock_rate << " Hz");
        const std::vector<int16_t> voice = make_voice(4, clock_rate);
        const uint32_t frame = clock_rate / 50;
        test_pool pool;
        pjmedia_echo_state* echo = nullptr;
        const pjmedia_echo_settings settings = settings_for(algorithm);
        ASSERT_EQ(pjmedia_echo_create2(pool, clock_rate, 1, frame, 128, &settings, &echo), PJ_SUCCESS);

        const size_t delay = clock_rate * 80 / 1000;
        double before = 0, after = 0;
        for (size_t start = 0; start + frame <= voice.size(); start += frame) {
            std::vector<int16_t> heard(frame);
            for (size_t i = 0; i < frame; i++) {
                if (start + i >= delay)
                    heard[i] = static_cast<int16_t>(voice[start + i - delay] / 2);
            }
            const bool counts = start >= 2 * clock_rate;
            bool flag = false;
            EXPECT_EQ(pjmedia_echo_playback(echo, &voice[start]), PJ_SUCCESS);
            if (start / frame % 40 == 39)
                continue;  // the microphone loses a frame now and then
            before += counts ? energy(heard) : 0;
            EXPECT_EQ(pjmedia_echo_capture(echo, heard.data(), &flag), PJ_SUCCESS);
            after += counts ? energy(heard) : 0;
        }
        EXPECT_GT(10 * std::log10(before / std::max(after, 1.0)), 20);
        pjmedia_echo_destroy(echo);
    }
}

TEST(Echo, WhatCannotBeCancelledIsRefused)
{
    test_pool pool;
    struct {
        uint8_t options;
        uint8_t algorithm;
        uint32_t clock_rate;
        uint32_t channel_count;
        uint32_t samples_per_frame;
        pj_status_t status;
    } cases[] = {
        {PJMEDIA_ECHO_USE_SW_ECHO, PJMEDIA_ECHO_CLASSIC, 16000, 1, 320, PJ_EINVAL},
        {PJMEDIA_ECHO_SUPPORTED, PJMEDIA_ECHO_CLASSIC, 16000, 2, 640, PJ_ENOTSUP},
        {PJMEDIA_ECHO_SUPPORTED, PJMEDIA_ECHO_AEC3, 16000, 2, 640, PJ_ENOTSUP},
        {PJMEDIA_ECHO_SUPPORTED, PJMEDIA_ECHO_CLASSIC, 96000, 1, 1920, PJ_ENOTSUP},
        {PJMEDIA_ECHO_SUPPORTED, PJMEDIA_ECHO_CLASSIC, 16000, 1, 0, PJ_EINVAL},
        {PJMEDIA_ECHO_SUPPORTED, 9, 48000, 1, 960, PJ_SUCCESS},
    };
    for (const auto& c : cases) {
        const pjmedia_echo_settings settings = {.options = c.options, .algorithm = c.algorithm};
        pjmedia_echo_state* echo = nullptr;
        EXPECT_EQ(pjmedia_echo_create2(pool, c.clock_rate, c.channel_count, c.samples_per_frame, 128, &settings, &echo),
                  c.status)
            << &c - cases;
        if (echo)
            pjmedia_echo_destroy(echo);
    }
}

TEST(Echo, TheEndOfAFrameWithoutWholeBlocksStaysAsItIs)
{
    constexpr size_t ODD_FRAME = 250;  // one block of 10 ms, and a rest
    const std::vector<int16_t> voice = make_voice(2, 16000);
    for (const uint8_t algorithm : {PJMEDIA_ECHO_CLASSIC, PJMEDIA_ECHO_AEC3}) {
        test_pool pool;
        pjmedia_echo_state* echo = nullptr;
        const pjmedia_echo_settings settings = settings_for(algorithm);
        ASSERT_EQ(pjmedia_echo_create2(pool, 16000, 1, ODD_FRAME, 128, &settings, &echo), PJ_SUCCESS);

        bool was_changed = false;
        for (size_t start = 0; start + ODD_FRAME <= voice.size(); start += ODD_FRAME) {
            // Exactly one frame on the heap: the sanitizer sees a step beyond it.
            std::vector<int16_t> frame(voice.begin() + start, voice.begin() + start + ODD_FRAME);
            const std::vector<int16_t> original = frame;
            bool flag = false;
            pjmedia_echo_playback(echo, original.data());
            pjmedia_echo_capture(echo, frame.data(), &flag);
            was_changed = was_changed || frame != original;
            ASSERT_TRUE(std::equal(frame.begin() + 160, frame.end(), original.begin() + 160)) << start;
        }
        EXPECT_TRUE(was_changed) << int{algorithm};
        pjmedia_echo_destroy(echo);
    }
}

}  // namespace
