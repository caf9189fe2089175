#pragma once

/// Compares what the streams send with what the estimator allows, window by window.

#include <pjmedia/transport_splitter.h>

class send_statistics {
public:
    explicit send_statistics(uint32_t interval_ms) : interval_ms_(interval_ms) {}

    /// Bytes that went out just now, while the target was so many bits per second.
    void add(size_t bytes, uint32_t target_bitrate, const pj_timestamp& now);
    void end_streak();
    void reset_streaks();
    const splitter_send_stats& counts() const { return counts_; }

private:
    void judge_window(const pj_timestamp& now);
    void count_overshoot(const pj_timestamp& now);

    splitter_send_stats counts_;
    uint32_t interval_ms_;

    struct window {
        pj_timestamp start;  ///< 0: nothing was sent yet
        uint64_t bytes = 0;
        uint64_t target_sum = 0;
        uint32_t samples = 0;
    } window_;

    pj_timestamp last_overshoot_;  ///< end of that window; before the first one, the start of all
    bool is_in_streak_ = false;
    bool had_streak_ = false;
    uint32_t streak_ms_ = 0;
};
