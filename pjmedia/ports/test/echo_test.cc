/// Echo, and how far it falls.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <random>
#include <span>
#include <vector>

#include <pj/status.h>
#include <pjmedia/echo.h>
#include <testing/simulated_sound/room.h>
#include <testing/speech.h>
#include <testing/test_pool.h>

namespace {

// These tests feed an echo canceller with what a loudspeaker plays and what a microphone hears,
// and compare energies before and after in decibels. A frame usually goes through the simulated
// room, then pjmedia_echo_playback, then the room's capture and at last pjmedia_echo_capture,
// which changes the microphone frame in place. The cases cover delays, lost frames, drifting
// clocks, both sides speaking, late echo, gain control, refused settings and odd frame lengths.
// Random sources have fixed seeds, so a run can be repeated.
pjmedia_echo_settings settings_for(uint8_t algorithm)
{
    return {.options = PJMEDIA_ECHO_SUPPORTED, .algorithm = algorithm, .nlp_mode = 2};
}

/// Something like speech: noise without its highest tones, in two syllables a second.
std::vector<int16_t> make_voice(double seconds, uint32_t clock_rate)
{
    // A new generator with the same seed in each call, so equal arguments give equal samples.
    std::mt19937 random(1);
    std::normal_distribution<double> noise(0, 6000);
    std::vector<int16_t> voice(static_cast<size_t>(seconds * clock_rate));
    double smooth = 0;
    for (size_t i = 0; i < voice.size(); i++) {
        // A simple low-pass: each value keeps 70 percent of the last one. It brings the noise from
        // a deviation of 6000 down to about 2500, which leaves room before the clamp.
        smooth = 0.7 * smooth + 0.3 * noise(random);
        // The sine has two periods a second and its negative half is cut to 0, which gives 250 ms
        // of sound followed by 250 ms of silence.
        const double syllable = std::max(0.0, std::sin(4 * std::numbers::pi * static_cast<double>(i) / clock_rate));
        voice[i] = static_cast<int16_t>(std::clamp(smooth * syllable, -32000.0, 32000.0));
    }
    return voice;
}

double energy(std::span<const int16_t> samples)
{
    // The start value 0.0 makes the sum a double. With an int, two samples of -32768 would already
    // overflow it, as each adds 2^30.
    return std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.0);
}

TEST(Echo, IsGoneAfterFourSecondsInEachRoom)
{
    struct {
        pjmedia_echo_algorithm algorithm;
        uint32_t clock_rate;
        uint32_t delay_ms;
        uint32_t later_delay_ms = 0;  ///< after four seconds; six more pass
        size_t lost_period = 1000;    ///< the microphone loses each so manieth frame
    } cases[] = {
        {PJMEDIA_ECHO_CLASSIC, 16000, 20},     {PJMEDIA_ECHO_CLASSIC, 16000, 250},
        {PJMEDIA_ECHO_CLASSIC, 24000, 120},    {PJMEDIA_ECHO_AEC3, 48000, 200},
        {PJMEDIA_ECHO_AEC3, 16000, 60, 0, 40}, {PJMEDIA_ECHO_CLASSIC, 16000, 60, 200},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &c - cases);
        const std::vector<int16_t> voice = spoken_words(c.clock_rate);
        // 20 ms at any of the rates: 320 samples at 16000 Hz, 960 at 48000 Hz.
        const uint32_t frame = c.clock_rate / 50;
        test_pool pool;
        pjmedia_echo_state* echo = nullptr;
        const pjmedia_echo_settings settings = settings_for(c.algorithm);
        ASSERT_EQ(pjmedia_echo_create2(pool, c.clock_rate, 1, frame, 128, &settings, &echo), PJ_SUCCESS);

        simulated_room room(c.clock_rate, c.delay_ms, 0.5);
        double played = 0, left = 0;
        // Frames of 20 ms, the last 150 of which are measured. Of 350 that starts at frame 200,
        // after four seconds. With a changed delay it starts at 500, six seconds after the change
        // at frame 200.
        const size_t frames = c.later_delay_ms ? 650 : 350;
        for (size_t i = 0; i < frames; i++) {
            // Repeats the voice when it ends. The modulus is shortened by one frame so that a full
            // frame always fits behind the start.
            const std::span<const int16_t> said = std::span(voice).subspan(i * frame % (voice.size() - frame), frame);
            if (c.later_delay_ms && i == 200)
                room.set_delay(c.clock_rate, c.later_delay_ms);
            room.play(said);
            EXPECT_EQ(pjmedia_echo_playback(echo, said.data()), PJ_SUCCESS);
            // Begins silent, so nobody speaks on this side and whatever is left after cancelling
            // counts as echo.
            std::vector<int16_t> heard(frame);
            room.capture(heard);
            // The room has already moved on, but the canceller never gets this frame, so its two
            // inputs shift against each other. A period of 40 drops frames 39, 79 and so on; the
            // default of 1000 is longer than either run and drops none.
            if (i % c.lost_period == c.lost_period - 1)
                continue;
            bool flag = false;
            EXPECT_EQ(pjmedia_echo_capture(echo, heard.data(), &flag), PJ_SUCCESS);
            if (i >= frames - 150) {
                played += energy(said);
                left += energy(heard);
            }
        }
        // 35 dB means that less than about 1/3162 of the played energy remains. The lower bound of
        // 1.0 keeps a perfectly silent result from dividing by zero.
        EXPECT_GT(10 * std::log10(played / std::max(left, 1.0)), 35);
        pjmedia_echo_destroy(echo);
    }
}

TEST(Echo, StaysAwayWhenSpeakerAndMicrophoneHaveClocksOfTheirOwn)
{
    constexpr uint32_t CLOCK_RATE = 16000, FRAME = 320, SECONDS = 180;
    // Over 9000 microphone frames the speaker plays nine more, so the echo drifts by 180 ms in the
    // three minutes.
    constexpr double SPEAKER_FRAMES = 1.001;  // while the microphone has one
    constexpr size_t DELAY = CLOCK_RATE * 80 / 1000;
    const std::vector<int16_t> voice = spoken_words(CLOCK_RATE);
    test_pool pool;
    pjmedia_echo_state* echo = nullptr;
    const pjmedia_echo_settings settings = settings_for(PJMEDIA_ECHO_CLASSIC);
    ASSERT_EQ(pjmedia_echo_create2(pool, CLOCK_RATE, 1, FRAME, 128, &settings, &echo), PJ_SUCCESS);
    std::minstd_rand random(1);
    std::uniform_real_distribution<double> lateness(0, 1);  // frames
    double heard = 0, left = 0;
    for (size_t i = 0, played = 0; i < SECONDS * 50; i++) {
        // The moment of the capture is moved by up to one frame, so the number of playback calls
        // between two captures varies, as it does with real devices.
        const double now = static_cast<double>(i) + lateness(random);
        for (; static_cast<double>(played) < now * SPEAKER_FRAMES; played++)
            EXPECT_EQ(pjmedia_echo_playback(echo, &voice[played * FRAME % (voice.size() - FRAME)]), PJ_SUCCESS);
        std::vector<int16_t> frame(FRAME);
        // The first four frames stay silent: DELAY is 1280 samples, and before that the unsigned
        // subtraction below would wrap around.
        for (size_t k = 0; k < FRAME && i * FRAME >= DELAY; k++) {
            // Converts the microphone's time into the speaker's. The fraction is cut off, so about
            // once in a thousand samples one sample of the voice is skipped.
            const auto position = static_cast<size_t>(static_cast<double>(i * FRAME + k - DELAY) * SPEAKER_FRAMES);
            // Must pick the start of the frame in the same way as the playback call above, or the
            // echo would hold other words than were played once the voice repeats.
            const size_t start = position / FRAME * FRAME % (voice.size() - FRAME);
            frame[k] = static_cast<int16_t>(voice[start + position % FRAME] / 2);
        }
        // Taken before the capture call, which overwrites the frame.
        const double before = energy(frame);
        bool flag = false;
        EXPECT_EQ(pjmedia_echo_capture(echo, frame.data(), &flag), PJ_SUCCESS);
        // Only the last 20 seconds count, when the drift has had 160 seconds to add up.
        if (i >= (SECONDS - 20) * 50) {
            heard += before;
            left += energy(frame);
        }
    }
    // 25 dB: less than about 1/316 of the echo itself may remain.
    EXPECT_GT(10 * std::log10(heard / std::max(left, 1.0)), 25);
    pjmedia_echo_destroy(echo);
}

TEST(Echo, WordsStayWholeWhileBothSpeak)
{
    constexpr uint32_t CLOCK_RATE = 16000, FRAME = 320;
    const std::vector<int16_t> voice = spoken_words(CLOCK_RATE);
    // Read below at the same start as voice, without a wrap of its own, so it must not be shorter
    // than voice.
    const std::vector<int16_t> own_voice = make_voice(12, CLOCK_RATE);
    struct {
        const char* device;
        double echo;
        double most_lost;  ///< share of the words
    } cases[] = {{"headset", 0, 0.02}, {"loudspeakers", 0.3, 0.1}};
    for (const auto& c : cases) {
        test_pool pool;
        pjmedia_echo_state* echo = nullptr;
        const pjmedia_echo_settings settings = settings_for(PJMEDIA_ECHO_CLASSIC);
        ASSERT_EQ(pjmedia_echo_create2(pool, CLOCK_RATE, 1, FRAME, 128, &settings, &echo), PJ_SUCCESS);
        simulated_room room(CLOCK_RATE, 60, c.echo);
        constexpr size_t PIECE = 5;  // frames: what is heard comes a little later than it was said
        int spoken = 0, lost = 0;
        double before = 0, after = 0;
        for (size_t i = 0; i < 1000; i++) {
            const size_t start = i * FRAME % (voice.size() - FRAME);
            std::vector<int16_t> own(own_voice.begin() + start, own_voice.begin() + start + FRAME);
            // Measured before the room adds its echo, so that it holds the speaker's own words
            // alone.
            before += energy(own);
            bool flag = false;
            room.play(std::span(voice).subspan(start, FRAME));
            EXPECT_EQ(pjmedia_echo_playback(echo, &voice[start]), PJ_SUCCESS);
            room.capture(own);
            EXPECT_EQ(pjmedia_echo_capture(echo, own.data(), &flag), PJ_SUCCESS);
            after += energy(own);
            if (i % PIECE != PIECE - 1)
                continue;
            // Counting begins after four seconds, and only for pieces that hold speech: the
            // threshold is a mean amplitude of 500 over 1600 samples. Pauses between syllables
            // would otherwise count as words.
            if (i >= 200 && before > PIECE * FRAME * 500.0 * 500) {
                spoken++;
                // A piece is lost when less than a tenth of its energy is left, a fall of more
                // than 10 dB.
                lost += after < before / 10;
            }
            // Also reached by pieces that don't count, so that none carries its energy into the
            // next.
            before = after = 0;
        }
        // Strictly less, so a run in which no piece counted as speech fails too, with 0 against 0.
        // Of 100 pieces the headset may lose one and the loudspeakers nine.
        EXPECT_LT(lost, c.most_lost * spoken) << "of " << spoken << " with " << c.device;
        pjmedia_echo_destroy(echo);
    }
}

/// A canceller that was idle must notice at once when it is needed.
TEST(Echo, IsHardlyHeardWhenItComesLate)
{
    constexpr uint32_t CLOCK_RATE = 16000, FRAME = 320;
    constexpr size_t LATE = 15 * 50;  // frames
    const std::vector<int16_t> voice = spoken_words(CLOCK_RATE);
    // Its 15 seconds are exactly the LATE frames; it is not read after them.
    const std::vector<int16_t> own_voice = make_voice(15, CLOCK_RATE);
    struct {
        const char* before;
        bool has_headset;
        double loudness;
        // Frames in which the echo may still be heard once it begins: 45 are 900 ms, 20 are 400
        // ms. The measurement covers the rest of the 100 frames after LATE.
        size_t heard_frames;
    } cases[] = {{"the other side spoke into a headset", true, 0.5, 45},
                 {"only this side spoke, and the other one's room hummed", false, 0.1, 20}};
    for (const auto& c : cases) {
        test_pool pool;
        pjmedia_echo_state* echo = nullptr;
        const pjmedia_echo_settings settings = settings_for(PJMEDIA_ECHO_CLASSIC);
        ASSERT_EQ(pjmedia_echo_create2(pool, CLOCK_RATE, 1, FRAME, 128, &settings, &echo), PJ_SUCCESS);
        simulated_room room(CLOCK_RATE, 60, c.loudness);
        std::minstd_rand random(1);
        std::normal_distribution<double> noise(0, 100);
        double played = 0, left = 0;
        for (size_t i = 0; i < LATE + 100; i++) {
            std::vector<int16_t> said(FRAME), heard(FRAME);
            const std::span<const int16_t> words = std::span(voice).subspan(i * FRAME % (voice.size() - FRAME), FRAME);
            // With the headset the other side speaks all the time. In the second case it has only
            // noise to send until LATE, while this side speaks into the microphone.
            if (c.has_headset || i >= LATE)
                std::ranges::copy(words, said.begin());
            else
                std::copy_n(own_voice.begin() + static_cast<ptrdiff_t>(i * FRAME), FRAME, heard.begin());
            for (size_t k = 0; k < FRAME; k++) {
                // The noise is added before the frame is played, so the room and the canceller get
                // the same signal. The clamp is needed because converting a double outside the
                // range of int16_t is undefined.
                said[k] = static_cast<int16_t>(std::clamp(said[k] + noise(random), -32768.0, 32767.0));
                heard[k] = static_cast<int16_t>(std::clamp(heard[k] + noise(random), -32768.0, 32767.0));
            }
            // Up to LATE the headset keeps the voice out of the room, which is given silence, yet
            // the canceller is still told about the words. Then the same voice suddenly comes back
            // as echo.
            room.play(c.has_headset && i < LATE ? std::vector<int16_t>(FRAME) : said);
            EXPECT_EQ(pjmedia_echo_playback(echo, said.data()), PJ_SUCCESS);
            room.capture(heard);
            bool flag = false;
            EXPECT_EQ(pjmedia_echo_capture(echo, heard.data(), &flag), PJ_SUCCESS);
            if (i >= LATE + c.heard_frames) {
                played += energy(said);
                left += energy(heard);
            }
        }
        // 30 dB: less than a thousandth of the played energy may remain.
        EXPECT_GT(10 * std::log10(played / std::max(left, 1.0)), 30) << c.before;
        pjmedia_echo_destroy(echo);
    }
}

TEST(Echo, GainControlMakesQuietVoicesLouder)
{
    constexpr uint32_t CLOCK_RATE = 16000, FRAME = 320;
    for (const uint8_t algorithm : {PJMEDIA_ECHO_CLASSIC, PJMEDIA_ECHO_AEC3}) {
        test_pool pool;
        pjmedia_echo_state* echo = nullptr;
        pjmedia_echo_settings settings = settings_for(algorithm);
        settings.gain_control = true;
        ASSERT_EQ(pjmedia_echo_create2(pool, CLOCK_RATE, 1, FRAME, 128, &settings, &echo), PJ_SUCCESS);
        std::vector<int16_t> voice = spoken_words(CLOCK_RATE);
        // A thirtieth of the amplitude is about 30 dB quieter.
        std::ranges::transform(voice, voice.begin(), [](int16_t sample) { return static_cast<int16_t>(sample / 30); });
        // Must be taken here, since the loop below changes the voice in place.
        const double before = energy(voice);
        for (size_t start = 0; start + FRAME <= voice.size(); start += FRAME) {
            bool flag = false;
            EXPECT_EQ(pjmedia_echo_capture(echo, &voice[start], &flag), PJ_SUCCESS);
        }
        // More than 6 dB is about four times the energy, over the whole recording and with the
        // time the control needs to adapt. The algorithm is printed as an int because a uint8_t
        // would come out as a character.
        EXPECT_GT(10 * std::log10(energy(voice) / before), 6) << int{algorithm};
        pjmedia_echo_destroy(echo);
    }
}

TEST(Echo, WhatCannotBeCancelledIsRefused)
{
    test_pool pool;
    // The refused rows cover an option without PJMEDIA_ECHO_SUPPORTED, two channels with either
    // algorithm, a rate of 96000 Hz and an empty frame. The last row shows that an unknown
    // algorithm number is no error.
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
        // A refusal leaves the pointer null, and then there is nothing to destroy.
        if (echo)
            pjmedia_echo_destroy(echo);
    }
}

TEST(Echo, TheEndOfAFrameWithoutWholeBlocksStaysAsItIs)
{
    // At 16000 Hz 10 ms are 160 samples, so 90 remain that fill no block.
    constexpr size_t ODD_FRAME = 250;  // one block of 10 ms, and a rest
    const std::vector<int16_t> voice = make_voice(2, 16000);
    for (const uint8_t algorithm : {PJMEDIA_ECHO_CLASSIC, PJMEDIA_ECHO_AEC3}) {
        test_pool pool;
        pjmedia_echo_state* echo = nullptr;
        const pjmedia_echo_settings settings = settings_for(algorithm);
        ASSERT_EQ(pjmedia_echo_create2(pool, 16000, 1, ODD_FRAME, 128, &settings, &echo), PJ_SUCCESS);

        // Guards against an empty success: a canceller that never changed anything would also
        // leave the rest alone. One changed frame in the whole run is enough.
        bool was_changed = false;
        for (size_t start = 0; start + ODD_FRAME <= voice.size(); start += ODD_FRAME) {
            // Exactly one frame on the heap: the sanitizer sees a step beyond it.
            std::vector<int16_t> frame(voice.begin() + start, voice.begin() + start + ODD_FRAME);
            const std::vector<int16_t> original = frame;
            bool flag = false;
            // The same samples are played and heard, an echo without delay, which gives the
            // canceller something to remove.
            pjmedia_echo_playback(echo, original.data());
            pjmedia_echo_capture(echo, frame.data(), &flag);
            was_changed = was_changed || frame != original;
            // The first 160 samples may change; the 90 after them must come back exactly as they
            // went in.
            ASSERT_TRUE(std::equal(frame.begin() + 160, frame.end(), original.begin() + 160)) << start;
        }
        EXPECT_TRUE(was_changed) << int{algorithm};
        pjmedia_echo_destroy(echo);
    }
}

}  // namespace
