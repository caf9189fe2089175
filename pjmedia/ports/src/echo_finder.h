#pragma once

/// Finds the echo of what the speaker plays in what the microphone hears: whether there is one, and how late it comes.

#include <complex>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

/// Takes blocks of 10 ms at any rate, from one thread that plays and one that captures. It needs about a second of the
/// other side's voice, also when both sides speak.
class echo_finder {
public:
    echo_finder();

    void add_played(std::span<const float> block);
    /// True when it has looked for the echo again, as it does four times a second while something is played. The next
    /// two tell what it found; they belong to the thread that captures.
    bool add_captured(std::span<const float> block);
    /// From the moment in which sound is added here as played until its echo is added as captured.
    std::optional<int> delay_ms() const { return delay_ms_; }
    /// The other side has spoken for long enough to be sure.
    bool is_there_none() const;

private:
    bool take_sounds();
    void compare();
    std::optional<int> find_delay();
    void judge(std::optional<int> delay_ms);

    std::mutex mutex_;           ///< guards the next two
    std::vector<float> played_;  ///< the newest samples come last, at a low rate
    int lead_ = 0;               ///< blocks played, less those captured
    std::vector<float> captured_;
    float usual_lead_ = 0;  ///< devices come in bursts
    int new_blocks_ = 0;    ///< captured since the last look

    using spectrum = std::vector<std::complex<float>>;
    spectrum values_;          ///< a place to work in
    spectrum lately_;          ///< how alike both sounds were at each frequency
    spectrum for_long_;        ///< the same, over a longer time
    const spectrum roots_;     ///< of unity
    std::optional<int> seen_;  ///< the delay at the last look
    int times_seen_ = 0;       ///< in a row
    int looks_in_vain_ = 0;
    std::optional<int> delay_ms_;
};
