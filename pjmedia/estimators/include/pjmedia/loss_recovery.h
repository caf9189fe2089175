#pragma once

/// The loss helper. Each stream that receives pictures has one, which finds out which packets came only because they
/// were asked for again, and whether losses are random or come in bursts. Each video rate control has one for its
/// rules: it tells whether the round-trip time rises, and counts for how long rules were in force.
///
/// Its owner guards it.

#include <pj/types.h>

struct ko_pkt_loss_recovery_helper;
struct ko_plrh_config;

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

/// Milliseconds; -1: too few samples yet.
struct plrh_rtt_stats {
    int32_t short_term = -1;
    int32_t long_term = -1;
    bool is_congested = false;  ///< a little while ago the first was far above the second
};

void plrh_process_rtt(ko_pkt_loss_recovery_helper* helper, uint32_t rtt_ms);
plrh_rtt_stats plrh_get_rtt_stats(const ko_pkt_loss_recovery_helper* helper);
/// Whether a rule reports itself in force (`report_vid_rc_dyn_fs`).
void plrh_set_rc_dyn(ko_pkt_loss_recovery_helper* helper, bool is_enabled, const pj_timestamp& time);

/// For the call's report. Arrays are indexed with plrh_loss_class.
struct plrh_stats {
    bool is_tracking = false;         ///< false: there are no counts of packets
    uint32_t known_packets = 0;       ///< of these the kind was known,
    uint32_t well_timed_packets = 0;  ///< and could have been told from the time
    uint32_t known_resent = 0;
    uint32_t missed_resent = 0;  ///< of the former, by the time alone
    uint32_t resent = 0;
    uint32_t wasted = 0;  ///< came again without need

    bool is_classifying = false;  ///< false: the rest about losses is 0
    uint32_t class_entries[3] = {};
    uint32_t class_ms[3] = {};
    uint32_t class_changes[3][3] = {};  ///< from, to

    uint32_t rc_dyn_count = 0;
    uint32_t rc_dyn_ms = 0;     ///< in force, up to now
    uint32_t no_rc_dyn_ms = 0;  ///< between two such times
};
plrh_stats plrh_get_stats(const ko_pkt_loss_recovery_helper* helper, const pj_timestamp& now);
/// Counts anew. What is in force then is counted from then on.
void plrh_reset_stats(ko_pkt_loss_recovery_helper* helper, const pj_timestamp& now);
