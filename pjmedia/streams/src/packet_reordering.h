#pragma once

/// How late packets come that others have overtaken: a gap that is younger than that may still be filled.
///
/// Its stream guards it.

#include <pj/types.h>

struct rtp_seq_status;

struct packet_reorder_buffer {
    static constexpr uint32_t BINS = 10;
    static constexpr uint32_t BIN_MS = 10;

    const char* name = "";  ///< sender of its log lines
    /// The share of packets that must come within the target delay, in 1/2^30. 0: nothing is learnt. Negative: packets
    /// that were lost first teach nothing.
    int32_t threshold = 0;
    uint32_t bins[BINS] = {};  ///< shares of packets by their delay, in 1/2^30; the last bin has no end
    uint32_t memory = 31785;   ///< weight of what was learnt before, in 1/2^15
    uint32_t target_delay_ms = BIN_MS;

    uint16_t newest_seq = 0;
    uint64_t arrived = UINT64_MAX;  ///< bit k: the packet k numbers before the newest
    pj_timestamp newest_time;
};

/// `percentage` is the threshold, -100 to 100. The name must outlive it.
pj_status_t packet_reorder_buffer_create(pj_pool_t* pool, const char* name, float percentage,
                                         packet_reorder_buffer** out);
/// Learns from a received packet. `status` is its place in the order, as its RTP session found. PJ_EIGNORED when it
/// tells nothing, PJ_ENOTSUP when nothing is learnt.
pj_status_t packet_reorder_buffer_put(packet_reorder_buffer* buffer, uint16_t seq, const rtp_seq_status& status,
                                      bool is_recovered);
/// Milliseconds; 10 without an estimator.
uint32_t packet_reorder_buffer_get_target_delay(const packet_reorder_buffer* buffer);
