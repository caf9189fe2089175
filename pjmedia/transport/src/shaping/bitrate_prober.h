#pragma once

/// Makes probes of a path's bit rate out of the packets that a pacer sends anyway. A cluster is some packets in a row
/// at a rate of its own.

#include <cstddef>
#include <cstdint>

class bitrate_prober {
public:
    bitrate_prober() { set_enabled(true); }

    void set_enabled(bool on);
    /// The next packet that is large enough starts the clusters.
    void create_probe_cluster(int32_t bits_per_second, int32_t packets);
    bool is_probing() const { return state_ == state::ACTIVE; }

    void on_incoming_packet(size_t bytes);
    void probe_sent(int64_t now_ms, size_t bytes);

    /// Milliseconds; -1 while no probe is due.
    int64_t time_until_next_probe(int64_t now_ms);

    // Of the cluster that goes out, while it is probing.

    int32_t current_cluster_id() const { return clusters_[0].id; }
    /// Bytes that go out together.
    size_t min_probe_size() const { return static_cast<size_t>(clusters_[0].bits_per_second) * 2 / 8000; }

private:
    enum class state { DISABLED, INACTIVE, ACTIVE, SUSPENDED };
    struct cluster {
        int32_t packets = 0;
        int32_t sent = 0;
        int32_t bits_per_second = 0;
        int32_t id = 0;
    };
    static constexpr size_t MAX_CLUSTERS = 8;

    void restart_clusters();

    state state_ = state::DISABLED;
    cluster clusters_[MAX_CLUSTERS];  ///< in the order in which they go out
    size_t cluster_count_ = 0;
    int32_t next_id_ = 0;
    size_t last_size_ = 0;       ///< of the last probe
    int64_t last_sent_ms_ = -1;  ///< -1: none yet
};
