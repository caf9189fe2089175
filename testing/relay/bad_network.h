#pragma once

/// One direction of a network that loses, delays and narrows.

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <random>
#include <string_view>
#include <vector>

using sim_time = std::chrono::microseconds;

struct network_conditions {
    double loss = 0;       ///< share of the datagrams
    double burst = 1;      ///< so many are lost in a row, on average
    double reordered = 0;  ///< share of those that others overtake
    double doubled = 0;
    double delay_ms = 0;
    double jitter_ms = 0;    ///< up to so much is added to the delay
    double rate = 0;         ///< bits per second; 0: no limit
    double queue_ms = 1000;  ///< so long a datagram waits for its turn at most; else it is dropped

    /// False when there is no such condition.
    bool set(std::string_view name, double value);
};

class bad_network {
public:
    /// When a datagram that leaves now arrives: never, once or twice. A stream loses nothing and keeps its order.
    std::vector<sim_time> carry(sim_time now, size_t size, bool is_stream, const network_conditions& conditions,
                                std::mt19937& random);
    /// So long a datagram that comes now waits for its turn.
    sim_time queue(sim_time now) const { return std::max(free_at_ - now, sim_time(0)); }
    uint32_t lost() const { return lost_; }
    uint32_t overflowed() const { return overflowed_; }  ///< found the queue full

private:
    bool is_lost(const network_conditions& conditions, std::mt19937& random);

    sim_time free_at_{0};  ///< when the last datagram has left the queue
    sim_time last_arrival_{0};
    bool is_in_burst_ = false;
    uint32_t lost_ = 0;
    uint32_t overflowed_ = 0;
};
