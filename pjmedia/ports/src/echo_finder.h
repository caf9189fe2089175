#pragma once

/// Finds the echo of what the speaker plays in what the microphone hears: whether there is one, and how late it comes.

#include <complex>
#include <optional>
#include <span>
#include <vector>

/// Takes both in step, in blocks of 10 ms at any rate. It needs about a second of the other side's voice, also when
/// both sides speak.
class echo_finder {
public:
    echo_finder();

    /// True when it has looked for the echo again, as it does four times a second while something is played.
    bool add(std::span<const float> played, std::span<const float> captured);
    /// How much later the echo is added than what was played; none when there is no echo.
    std::optional<int> delay_ms() const { return delay_ms_; }
    /// So many times in a row it looked while the other side spoke, and saw no trace of an echo.
    int looks_without_trace() const { return looks_without_trace_; }

private:
    bool take_sounds();
    void compare();
    std::optional<int> find_delay();
    void judge(std::optional<int> delay_ms);

    std::vector<float> played_;  ///< the newest samples come last, at a low rate
    std::vector<float> captured_;
    int new_blocks_ = 0;  ///< since the last look

    using spectrum = std::vector<std::complex<float>>;
    spectrum values_;          ///< a place to work in
    spectrum lately_;          ///< how alike both sounds were at each frequency
    spectrum for_long_;        ///< the same, over a longer time
    const spectrum roots_;     ///< of unity
    std::optional<int> seen_;  ///< the delay at the last look
    int times_seen_ = 0;       ///< in a row
    int looks_in_vain_ = 0;
    bool is_voice_played_ = false;
    int looks_without_trace_ = 0;
    std::optional<int> delay_ms_;
};
