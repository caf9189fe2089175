#pragma once

/// Losses among received packets. A packet is lost when it is still missing after others that come so much later that
/// it can't be out of order only.

#include <cstdint>

#include <pjmedia/utils/sliding_window.h>

class fast_ramp_rx_loss_window {
public:
    static constexpr uint32_t MAX_DISTANCE = 99;

    /// `distance`: packets may come by so many too late.
    pj_status_t create(pj_pool_t* pool, uint32_t distance, uint32_t ratio_window_ms);
    void on_packet(uint16_t seq, const pj_timestamp& now);
    void reset();

    uint32_t lost_count() const { return lost_count_; }
    /// Within the last moments, from 0 to 1.
    float loss_ratio(const pj_timestamp& now) { return sliding_window_ratio_get(ratio_, &now); }

private:
    static constexpr uint32_t SLOTS = 128;  ///< above MAX_DISTANCE, and a divisor of the numbers' range
    void judge(uint16_t seq, const pj_timestamp& now);
    void forget_packets();

    int32_t distance_ = 0;
    sliding_window_ratio* ratio_ = nullptr;
    int32_t received_[SLOTS] = {};  ///< sequence numbers; -1: none
    bool is_started_ = false;       ///< until the first packet leaves the window, gaps are no losses
    int32_t last_seq_ = -1;
    uint32_t lost_count_ = 0;
};
