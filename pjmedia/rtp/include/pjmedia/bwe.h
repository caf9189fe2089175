#pragma once

/// Estimators of bandwidth.

#include <pj/types.h>

struct pjmedia_rtp_ext_info;
struct pjmedia_rtp_header;

/// What an estimator learns of each packet: one that was received, or one that the other side told to have received.
struct rbwe_packet_info {
    uint32_t ssrc = 0;
    uint16_t seq = 0;
    uint32_t size = 0;            ///< bytes that count
    int64_t send_time_ms = 0;     ///< on the sender's clock
    int64_t arrival_time_ms = 0;  ///< on the receiver's clock; below 1: now
};

/// Tells of a received packet, with `clock_rate` the one of its timestamps.
void pjmedia_rtp_fill_rx_pkt_info(const pjmedia_rtp_header* header, const pjmedia_rtp_ext_info* ext_info,
                                  uint32_t clock_rate, uint32_t size, int64_t arrival_us, rbwe_packet_info* out);
