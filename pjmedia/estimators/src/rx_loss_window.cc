/// Tells lost packets from late ones.

#include "rx_loss_window.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

#include <pj/status.h>

namespace {

// Slides a window of sequence numbers behind the newest one and settles a packet's fate only when
// its number leaves the window, so that late packets still count as received. Each verdict goes
// into the total and into the ratio over time. create has to come first, as it makes the ratio
// that the rest uses.
constexpr int32_t RESTART_DISTANCE = 500;  ///< a sender that jumps so far has begun anew

}  // namespace

pj_status_t fast_ramp_rx_loss_window::create(pj_pool_t* pool, uint32_t distance, uint32_t ratio_window_ms)
{
    if (distance > MAX_DISTANCE)
        pj_invalid_arg();
    distance_ = static_cast<int32_t>(std::min(distance, MAX_DISTANCE));
    forget_packets();
    return sliding_window_ratio_create(pool, ratio_window_ms, &ratio_);
}

void fast_ramp_rx_loss_window::forget_packets()
{
    std::fill(std::begin(received_), std::end(received_), -1);
    is_started_ = false;
}

void fast_ramp_rx_loss_window::reset()
{
    forget_packets();
    last_seq_ = -1;
    lost_count_ = 0;
    sliding_window_ratio_reset(ratio_);
}

void fast_ramp_rx_loss_window::on_packet(uint16_t seq, const pj_timestamp& now)
{
    if (last_seq_ < 0 || std::abs(static_cast<int16_t>(seq - last_seq_)) > RESTART_DISTANCE) {
        forget_packets();
        last_seq_ = seq;
    }
    // The cast takes care of the wrap: from 65534 to 2 the step is 4.
    const int32_t step = static_cast<int16_t>(seq - last_seq_);
    if (step < -distance_)
        return;
    for (int32_t i = 0; i < step; ++i) {
        // With a distance of 10, going from 100 to 103 judges 90, 91 and 92. Numbers skipped by a
        // jump longer than the distance were cleared in earlier rounds, so they count as missing.
        judge(static_cast<uint16_t>(last_seq_ - distance_ + i), now);
        received_[static_cast<uint16_t>(last_seq_ + 1 + i) % SLOTS] = -1;
    }
    if (step > 0)
        last_seq_ = seq;
    received_[seq % SLOTS] = seq;
}

/// The packet leaves the window.
void fast_ramp_rx_loss_window::judge(uint16_t seq, const pj_timestamp& now)
{
    const bool is_lost = received_[seq % SLOTS] != seq;
    if (is_lost && !is_started_)
        return;
    is_started_ = true;
    lost_count_ += is_lost;
    sliding_window_ratio_update(ratio_, 1, is_lost, &now);
}
