#pragma once

/// Sine waves for tests, and how much of one is in some sound.

#include <cmath>
#include <complex>
#include <cstdint>
#include <numbers>
#include <span>
#include <vector>

inline std::vector<int16_t> sine_wave(size_t count, double frequency, double clock_rate, double amplitude,
                                      size_t first = 0)
{
    std::vector<int16_t> samples(count);
    for (size_t i = 0; i < count; i++)
        samples[i] = static_cast<int16_t>(
            amplitude * std::sin(2 * std::numbers::pi * frequency * static_cast<double>(first + i) / clock_rate));
    return samples;
}

/// Amplitude of one frequency.
inline double amplitude_of(std::span<const int16_t> samples, double frequency, double clock_rate)
{
    std::complex<double> sum;
    for (size_t i = 0; i < samples.size(); i++)
        sum += double(samples[i]) *
               std::polar(1.0, 2 * std::numbers::pi * frequency * static_cast<double>(i) / clock_rate);
    return 2 * std::abs(sum) / static_cast<double>(samples.size());
}

/// The largest step between neighbours: a click is one.
inline int largest_step(std::span<const int16_t> samples)
{
    int largest = 0;
    for (size_t i = 1; i < samples.size(); i++)
        largest = std::max(largest, std::abs(samples[i] - samples[i - 1]));
    return largest;
}
