/// Packets that were sent together are compared as groups.

#include "packet_groups.h"

#include <algorithm>

namespace {

/// By which arrival times may run ahead of this computer's clock, and packets may be late.
constexpr int64_t LONGEST_JUMP_MS = 3000;
constexpr int MAX_REORDERED = 3;
constexpr int64_t BURST_MS = 5;

/// Timestamps wrap.
bool is_older(uint32_t timestamp, uint32_t than)
{
    return timestamp - than >= 1u << 31;
}

}  // namespace

void inter_arrival::reset()
{
    reordered_count_ = 0;
    current_ = previous_ = {};
}

bool inter_arrival::is_burst(uint32_t timestamp, int64_t arrival_ms) const
{
    if (!joins_bursts_)
        return false;
    const int64_t arrived = arrival_ms - current_.complete_ms;
    const auto ticks = static_cast<int32_t>(timestamp - current_.timestamp);
    const auto sent = static_cast<int64_t>(ms_per_tick_ * ticks + 0.5);
    return sent == 0 || (arrived - sent < 0 && arrived <= BURST_MS);
}

/// The groups as they are now. None, and perhaps a new beginning, when their times make no sense.
std::optional<packet_group_deltas> inter_arrival::compare()
{
    packet_group_deltas deltas;
    deltas.sent = current_.timestamp - previous_.timestamp;
    deltas.arrived = current_.complete_ms - previous_.complete_ms;
    deltas.size = static_cast<int32_t>(current_.size - previous_.size);
    if (deltas.arrived - (current_.system_ms - previous_.system_ms) >= LONGEST_JUMP_MS) {
        reset();
        return {};
    }
    if (deltas.arrived < 0) {
        if (++reordered_count_ >= MAX_REORDERED)
            reset();
        return {};
    }
    reordered_count_ = 0;
    return deltas;
}

std::optional<packet_group_deltas> inter_arrival::add(uint32_t timestamp, int64_t arrival_ms, int64_t system_ms,
                                                      uint32_t size)
{
    std::optional<packet_group_deltas> deltas;
    if (current_.complete_ms >= 0 && is_older(timestamp, current_.first_timestamp)) {
        if (system_ms - current_.system_ms < LONGEST_JUMP_MS)
            return {};
        reset();  // nothing is so late: the peer's timestamps have begun anew
    }
    if (current_.complete_ms < 0) {
        current_.first_timestamp = current_.timestamp = timestamp;
    } else if (!is_burst(timestamp, arrival_ms) && timestamp - current_.first_timestamp > group_ticks_ &&
               !is_older(timestamp, current_.timestamp)) {  // a late packet begins no group in the past
        if (previous_.complete_ms >= 0 && !(deltas = compare()))
            return {};
        previous_ = current_;
        current_ = {};
        current_.first_timestamp = current_.timestamp = timestamp;
    } else if (!is_older(timestamp, current_.timestamp)) {
        current_.timestamp = timestamp;
    }
    current_.size += size;
    current_.complete_ms = arrival_ms;
    current_.system_ms = system_ms;
    return deltas;
}
