#pragma once

/// A room in which a microphone hears the loudspeaker.

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

/// Speaker and microphone run in step, at one rate.
class simulated_room {
public:
    /// Of what is played, `loudness` comes back after that time, and fades away within a tenth of a second.
    simulated_room(uint32_t clock_rate, uint32_t delay_ms, double loudness)
        : delay_(size_t{clock_rate} * delay_ms / 1000), loudness_(loudness), wall_(clock_rate / 70)
    {
    }

    void set_delay(uint32_t clock_rate, uint32_t delay_ms) { delay_ = size_t{clock_rate} * delay_ms / 1000; }

    void play(std::span<const int16_t> samples)
    {
        for (const int16_t sample : samples) {
            // A sound that runs between two walls.
            const double before = sound_.size() < wall_ ? 0 : sound_[sound_.size() - wall_];
            sound_.push_back(static_cast<float>(sample * loudness_ - 0.4 * before));
        }
    }

    /// Adds the echo to what else the microphone hears.
    void capture(std::span<int16_t> samples)
    {
        for (int16_t& sample : samples) {
            const size_t now = captured_++;
            if (now >= delay_ && now - delay_ < sound_.size())
                sample = static_cast<int16_t>(std::clamp(sample + sound_[now - delay_], -32768.0F, 32767.0F));
        }
    }

private:
    size_t delay_;
    const double loudness_;
    const size_t wall_;         ///< samples until the next echo of an echo
    std::vector<float> sound_;  ///< all that was played, as it sounds near the microphone
    size_t captured_ = 0;
};
