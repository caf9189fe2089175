#pragma once

/// The loss helper: finds out which packets came only because they were asked for again, and whether losses are random
/// or come in bursts. Each stream that receives pictures has one, and so has each video rate control.
///
/// Its owner guards it.

#include <ko/voip_params.h>

struct ko_pkt_loss_recovery_helper;
using ko_plrh_config = decltype(ko_vid_rc_params::plrh_config);

enum plrh_packet_kind : int32_t {
    PLRH_UNKNOWN = 0,
    PLRH_ORIGINAL = 1,
    PLRH_SENT_AGAIN = 2,
};

/// As in pjmedia_rtcp_rx_stat::receiver_state.
enum plrh_loss_class : uint32_t {
    PLRH_LOSS_UNKNOWN = 0,
    PLRH_LOSS_RANDOM = 1,
    PLRH_LOSS_BURSTY = 2,
};

struct plrh_packet {
    uint16_t seq = 0;
    bool is_recovered = false;  ///< by error correction
    plrh_packet_kind kind = PLRH_UNKNOWN;
    uint32_t rtt_ms = 0;
    pj_timestamp arrival = {};
};

pj_status_t ko_pkt_loss_recovery_helper_create(pj_pool_t* pool, ko_pkt_loss_recovery_helper** out);
void plrh_set_config(ko_pkt_loss_recovery_helper* helper, const ko_plrh_config& config);
plrh_loss_class plrh_take_packet(ko_pkt_loss_recovery_helper* helper, const plrh_packet& packet);
/// The packets from `first` to `last` were asked for.
void plrh_add_nacks(ko_pkt_loss_recovery_helper* helper, uint16_t first, uint16_t last, const pj_timestamp& time);
/// When that packet was asked for; 0: it wasn't.
pj_timestamp plrh_get_nack_time(const ko_pkt_loss_recovery_helper* helper, uint16_t seq);
