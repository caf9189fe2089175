#pragma once

/// The pacer: says when each of the packets that wait may go, at 2.5 times the estimated bit rate.
///
/// It knows the packets by their keys only; their owner keeps them. What has priority 0 goes at the next step, the rest
/// as the budget allows. The rate rises when the queue would need more than two seconds otherwise.
///
/// It has no lock: its owner's guards it. A packet may be added, or the queue cleared, while another one is sent.

#include <pj/types.h>

#include "shaping/bitrate_prober.h"

constexpr size_t PACER_MAX_PACKETS = 68;

struct paced_packet {
    int32_t priority = 0;  ///< lower ones go first
    uint32_t ssrc = 0;
    uint16_t seq = 0;
    int64_t capture_ms = 0;  ///< older ones go first; below 0: now
    size_t size = 0;
    bool is_retransmission = false;  ///< goes before the others of its priority

    // The pacer's own.

    int64_t queued_ms = 0;
    uint64_t order = 0;
};

/// Who sends for the pacer.
struct pacer_packet_sender {
    void* user_data = nullptr;
    /// False when the packet has to stay. `cluster_id` is that of a probe, or -1.
    bool (*send_packet)(void* user_data, const paced_packet& packet, int32_t cluster_id) = nullptr;
    /// Fills a probe up. Returns how many bytes it sent.
    size_t (*send_padding)(void* user_data, size_t bytes, int32_t cluster_id) = nullptr;
};

/// Bytes that may go. What is left over is lost, and what was too much is paid back first.
class pacer_interval_budget {
public:
    void set_target_rate(int64_t kbps);
    void increase(int64_t msec);
    void use(size_t bytes);
    bool is_used_up() const { return bytes_ <= 0; }

private:
    int64_t most_debt() const;

    int64_t kbps_ = 0;
    int64_t bytes_ = 0;
};

class paced_sender {
public:
    explicit paced_sender(const pacer_packet_sender& sender);

    /// Bits per second.
    void set_estimated_bitrate(uint32_t bitrate);

    /// False when the queue has a packet with that SSRC and number already, or no place.
    bool insert_packet(paced_packet packet);
    /// The owner sent a packet by itself: it counts all the same.
    void remove_packet(uint32_t ssrc, uint16_t seq);
    void clear();

    int64_t time_until_next_process();  ///< in ms
    void process();

    /// Only before the first packet.
    void set_probing_enabled(bool on);
    void create_probe_cluster(int32_t bits_per_second, int32_t packets);

    // ---- the queue ----

    size_t queue_size_packets() const { return count_; }
    int64_t oldest_packet_age_ms() const;
    int64_t average_queue_time_ms() const;
    /// How long it needs at the present rate.
    int64_t expected_queue_time_ms() const;

private:
    void push(const paced_packet& packet);
    void refill();
    size_t send_queued(int32_t cluster_id, size_t probe_size);
    bool may_send(const paced_packet& packet, int32_t cluster_id) const;
    void charge(const paced_packet& packet);
    int64_t queued_bytes() const;

    pacer_packet_sender sender_;
    bitrate_prober prober_;
    pacer_interval_budget budget_;
    uint32_t pacing_kbps_ = 0;
    int64_t last_update_us_;
    paced_packet packets_[PACER_MAX_PACKETS];  ///< a heap: the next one to go is the first
    size_t count_ = 0;
    uint64_t inserted_ = 0;  ///< packets so far
};
