#pragma once

/// All peers of a group call seen as one: the losses and times that the rate controls go by.

#include <span>

#include <pj/running_stat.h>

struct ko_media_control_params;
struct ko_trov_mcs;

/// Losses are shares from 0 to 1.
struct sfu_peer_stats {
    float tx_loss = 0;  ///< from here to the peer who loses most
    float tx_loss_average = 0;
    float combined_loss = 0;      ///< of this downlink, and of that peer's
    uint32_t bandwidth_kbps = 0;  ///< the least on the way
    running_stat rtt;             ///< microseconds; without its sum
    uint32_t rtt_average = 0;
    uint32_t min_rtt_average = 0;
    float loss = 0;  ///< what counts, by the parameters
    float loss_average = 0;
};

/// The last result of a scheme that is too slow for each step. Each who asks has his own.
struct sfu_loss_memory {
    pj_timestamp since;
    float loss = 0;
    float loss_average = 0;
};

/// Only these peers count; none: all.
void ko_trov_sfu_aggregate_peer_loss(ko_trov_mcs* session, const ko_media_control_params& params,
                                     std::span<const uint16_t> pids, sfu_loss_memory* memory, sfu_peer_stats* out);
