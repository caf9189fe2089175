#pragma once

/// A room in which a microphone hears the loudspeaker.

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

/// Speaker and microphone run in step, at one rate. While only one of them runs, the room forgets.
class simulated_room {
public:
    /// Of what is played, `loudness` comes back after that time, and fades away within a tenth of a second.
    simulated_room(uint32_t clock_rate, uint32_t delay_ms, double loudness)
        : delay_(size_t{clock_rate} * delay_ms / 1000), loudness_(loudness), wall_(clock_rate / 70), second_(clock_rate)
    {
    }

    void set_delay(uint32_t clock_rate, uint32_t delay_ms) { delay_ = size_t{clock_rate} * delay_ms / 1000; }

    void play(std::span<const int16_t> samples)
    {
        forget();
        for (const int16_t sample : samples) {
            // A sound that runs between two walls.
            const double before = sound_.size() < wall_ ? 0 : sound_[sound_.size() - wall_];
            sound_.push_back(static_cast<float>(sample * loudness_ - 0.4 * before));
        }
    }

    /// Adds the echo to what else the microphone hears.
    void capture(std::span<int16_t> samples)
    {
        forget();
        for (int16_t& sample : samples) {
            const size_t now = captured_++;
            if (now >= delay_ && now - delay_ < sound_.size())
                sample = static_cast<int16_t>(std::clamp(sample + sound_[now - delay_], -32768.0F, 32767.0F));
        }
    }

private:
    void forget()
    {
        if (std::max(sound_.size(), captured_) - std::min(sound_.size(), captured_) > second_ / 5) {
            sound_.clear();
            captured_ = 0;
        } else if (captured_ > 3 * second_) {
            sound_.erase(sound_.begin(), sound_.begin() + static_cast<ptrdiff_t>(second_));
            captured_ -= second_;
        }
    }

    size_t delay_;  ///< at most a second
    const double loudness_;
    const size_t wall_;  ///< samples until the next echo of an echo
    const size_t second_;
    std::vector<float> sound_;  ///< what was played in the last seconds, as it sounds near the microphone
    size_t captured_ = 0;
};
