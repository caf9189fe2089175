#pragma once

/// How much came within the last moments. The owner serialises its use.

#include <array>
#include <cstdint>
#include <optional>

class bitrate_window {
public:
    static constexpr int64_t MAX_MS = 1000;

    /// `window_ms` is at most MAX_MS. Bytes per millisecond times `scale` are the rate: 8000 gives bits per second.
    explicit bitrate_window(int64_t window_ms = MAX_MS, double scale = 8000) : window_ms_(window_ms), scale_(scale) {}

    /// Bytes that came at this time. Those from before the window don't count.
    void update(uint32_t bytes, int64_t now_ms);
    /// None while there is too little to tell.
    std::optional<uint32_t> rate(int64_t now_ms);
    void reset();

private:
    struct bucket {
        uint32_t bytes = 0;
        uint32_t samples = 0;
    };
    void drop_old(int64_t now_ms);
    bucket& at(int64_t time_ms) { return buckets_[static_cast<size_t>(time_ms % window_ms_)]; }

    int64_t window_ms_;
    double scale_;
    std::array<bucket, MAX_MS> buckets_ = {};  ///< one for each millisecond
    uint64_t bytes_ = 0;
    uint32_t samples_ = 0;
    int64_t oldest_ms_ = -1;  ///< of the window; -1: empty
};
