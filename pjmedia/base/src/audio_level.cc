/// Measures how loud a frame is.

#include <pjmedia/utils/audio_level.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>

#include <pjmedia/frame.h>

int pjmedia_frame_audio_level(const pjmedia_frame* frame)
{
    constexpr int SILENCE = 127;
    const auto* samples = static_cast<const int16_t*>(frame->buf);
    const size_t count = frame->size / sizeof *samples;
    if (!samples || count == 0)
        return SILENCE;

    double square_sum = 0;
    for (size_t i = 0; i < count; ++i) {
        const double sample = samples[i] / 32767.0;
        square_sum += sample * sample;
    }
    const double rms = std::sqrt(square_sum / static_cast<double>(count));
    if (!(rms > 0))
        return SILENCE;
    return static_cast<int>(std::clamp(-20 * std::log10(rms), 0.0, double{SILENCE}));
}

uint32_t pjmedia_average_amplitude(std::span<const int16_t> samples)
{
    uint64_t sum = 0;
    for (const int16_t sample : samples)
        sum += static_cast<uint32_t>(std::abs(int32_t{sample}));
    return samples.empty() ? 0 : static_cast<uint32_t>(sum / samples.size());
}
