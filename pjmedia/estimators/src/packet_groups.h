#pragma once

/// Packets that were sent together are compared as groups: how much later one came than the group before it, against
/// how much later it was sent.

#include <cstdint>
#include <optional>

struct packet_group_deltas {
    uint32_t sent = 0;    ///< ticks
    int64_t arrived = 0;  ///< ms
    int32_t size = 0;     ///< bytes
};

class inter_arrival {
public:
    /// What is sent within `group_ticks` belongs together. With `joins_bursts` so does what comes in a rush after a
    /// hold-up.
    inter_arrival(uint32_t group_ticks, double ms_per_tick, bool joins_bursts)
        : group_ticks_(group_ticks), ms_per_tick_(ms_per_tick), joins_bursts_(joins_bursts)
    {
    }

    /// Gives the deltas of the last two groups when this packet begins a new one. `system_ms` is this computer's clock.
    std::optional<packet_group_deltas> add(uint32_t timestamp, int64_t arrival_ms, int64_t system_ms, uint32_t size);
    void reset();

private:
    struct group {
        uint32_t size = 0;
        uint32_t first_timestamp = 0;
        uint32_t timestamp = 0;    ///< of the newest packet
        int64_t complete_ms = -1;  ///< when the last packet came; -1: there is no group
        int64_t system_ms = -1;
    };
    bool is_burst(uint32_t timestamp, int64_t arrival_ms) const;
    std::optional<packet_group_deltas> compare();

    uint32_t group_ticks_;
    double ms_per_tick_;
    bool joins_bursts_;
    int reordered_count_ = 0;
    group current_, previous_;
};
