/*
 * Joins eight recordings from the ALSA sound directory into one stretch of speech, converts it to
 * the wanted sample rate with libsamplerate and gives it back as 16-bit samples.
 */
#pragma once

/// Spoken words, as 16-bit samples of one channel. They come with Debian's alsa-utils.

#include <cstdint>
#include <fstream>
#include <iterator>
#include <vector>

#include <samplerate.h>

/// About eleven seconds: eight short sentences of a woman's voice.
inline std::vector<int16_t> spoken_words(uint32_t clock_rate)
{
    constexpr uint32_t RECORDED_AT = 48000;
    constexpr int HEADER_SIZE = 44;
    std::vector<float> recorded;
    for (const char* name : {"Front_Center", "Front_Left", "Front_Right", "Rear_Center", "Rear_Left", "Rear_Right",
                             "Side_Left", "Side_Right"}) {
        std::ifstream file(std::string("/usr/share/sounds/alsa/") + name + ".wav", std::ios::binary);
        file.seekg(HEADER_SIZE);
        const std::vector<char> bytes(std::istreambuf_iterator<char>(file), {});
        // Low byte first: 0x34 and then 0x12 give 0x1234. An odd byte at the end is left out.
        for (size_t i = 0; i + 1 < bytes.size(); i += 2)
            recorded.push_back(static_cast<float>(
                static_cast<int16_t>(static_cast<uint8_t>(bytes[i]) | static_cast<uint8_t>(bytes[i + 1]) << 8)));
    }
    // Multiplies before it divides, as 16000 / 48000 alone would be 0: 96000 samples become 32000
    // at 16000 Hz.
    std::vector<float> resampled(recorded.size() * clock_rate / RECORDED_AT);
    SRC_DATA data = {};
    data.data_in = recorded.data();
    data.data_out = resampled.data();
    data.input_frames = static_cast<long>(recorded.size());
    data.output_frames = static_cast<long>(resampled.size());
    data.src_ratio = static_cast<double>(clock_rate) / RECORDED_AT;
    src_simple(&data, SRC_SINC_FASTEST, 1);
    std::vector<int16_t> samples(resampled.size());
    // src_float_to_short_array() takes floats from -1 to 1 and scales them up itself, so 16384 has
    // to become 0.5 first.
    for (float& sample : resampled)
        sample /= 32768;
    src_float_to_short_array(resampled.data(), samples.data(), static_cast<int>(samples.size()));
    return samples;
}
