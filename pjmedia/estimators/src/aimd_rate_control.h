#pragma once

/// Raises the estimate while the path takes more, and lowers it when it doesn't. Bit rates are in bits per second.

#include <cstdint>
#include <optional>

#include "delay_filters.h"

struct aimd_input {
    bwe_usage usage = kBweNormal;
    std::optional<uint32_t> incoming_bitrate;
    double noise_variance = 1;
};

class aimd_rate_control {
public:
    void update(const aimd_input& input, int64_t now_ms);
    /// Acts on the last input.
    uint32_t update_estimate(int64_t now_ms);
    bool is_valid() const { return is_initialised_; }
    uint32_t latest() const { return current_; }

    void set_estimate(uint32_t bitrate, int64_t now_ms);
    void set_rtt(int64_t rtt_ms) { rtt_ms_ = rtt_ms; }
    /// False, and nothing changes, when they are the wrong way round.
    bool set_min_max(uint32_t min, uint32_t max);
    void set_min(uint32_t min);
    /// But for the limits.
    void reset();

    bool is_time_to_reduce_further(int64_t now_ms, uint32_t incoming_bitrate) const;
    int64_t feedback_interval_ms() const;

private:
    enum class step { HOLD, INCREASE, DECREASE };
    /// The estimate `from` which it goes on, after a step.
    uint32_t change(uint32_t from, uint32_t incoming, int64_t now_ms);
    double increase(uint32_t from, int64_t now_ms, double incoming_kbps);
    double decrease(uint32_t from, uint32_t incoming);
    double near_max_rate() const;
    double deviation() const;
    void update_max(double incoming_kbps);

    uint32_t min_ = 10'000;
    uint32_t max_ = 30'000'000;
    uint32_t current_ = 30'000'000;
    double average_max_kbps_ = -1;  ///< of what came when it was too much; -1: not known
    double max_variance_ = 0.4;
    step step_ = step::HOLD;
    bool is_near_max_ = false;  ///< the estimate is about what the path ever gave
    int64_t last_change_ms_ = -1;
    aimd_input input_;
    bool is_updated_ = false;
    int64_t first_incoming_ms_ = -1;
    bool is_initialised_ = false;
    int64_t rtt_ms_ = 200;
};
