#pragma once

/// Voices that can be told apart, also when all speak at once.
///
/// Each has a pitch of its own, and speaks in syllables: a steady tone would be taken for noise.

#include <cmath>
#include <cstdint>
#include <numbers>
#include <span>
#include <vector>

constexpr int VOICES = 32;

class voice {
public:
    explicit voice(int number) : number_(number) {}

    static double pitch(int number) { return 300 + 60 * number; }

    /// Goes on speaking.
    void speak(std::span<int16_t> samples, uint32_t clock_rate)
    {
        constexpr double LOUDNESS = 1000;  // so that all fit into one speaker
        constexpr double SYLLABLES = 4;    // a second
        for (int16_t& sample : samples) {
            const double time = static_cast<double>(position_++) / clock_rate;
            const double envelope = 0.5 + 0.5 * std::sin(2 * std::numbers::pi * (SYLLABLES * time + number_ / 7.0));
            sample = static_cast<int16_t>(LOUDNESS * envelope * std::sin(2 * std::numbers::pi * pitch(number_) * time));
        }
    }

private:
    const int number_;
    uint64_t position_ = 0;
};

/// Hears who speaks.
class listener {
public:
    /// The voices of the last half second, once it is over; else nothing.
    bool hear(std::span<const int16_t> samples, uint32_t clock_rate, std::vector<int>* voices)
    {
        heard_.insert(heard_.end(), samples.begin(), samples.end());
        if (heard_.size() < clock_rate / 2)
            return false;
        voices->clear();
        for (int number = 0; number < VOICES; number++)
            if (loudness(voice::pitch(number) / clock_rate) > 100)
                voices->push_back(number);
        heard_.clear();
        return true;
    }

private:
    /// Of one pitch, in waves per sample.
    double loudness(double pitch) const
    {
        double real = 0, imaginary = 0;
        for (size_t i = 0; i < heard_.size(); i++) {
            const double angle = 2 * std::numbers::pi * pitch * static_cast<double>(i);
            real += heard_[i] * std::cos(angle);
            imaginary += heard_[i] * std::sin(angle);
        }
        return 2 * std::hypot(real, imaginary) / static_cast<double>(heard_.size());
    }

    std::vector<int16_t> heard_;
};
