#pragma once

/// Sender-side estimators of bandwidth: how much may this side send on one link? There is one for each video stream and
/// one for the voice of a call between two, and one for each way between a group call's member and the server.
///
/// Whoever uses an estimator goes through the functions below. An estimator that is none is no error: what has no
/// answer returns 0, and what returns a status PJ_EINVALIDOP. An operation that an estimator lacks does the same.
///
/// Rates are in bits per second. An estimator is used under the stream mutex, and lives in the pool it was made from.

#include <pj/running_stat.h>
#include <pj/status.h>
#include <pjmedia/utils/optional_call.h>

struct ko_fast_ramp_controller;
struct ko_traffic_shaper;
struct pjmedia_rtp_header;
struct rc_rtcp_report;

/// What brings an estimator to look at its link again.
enum sender_bwe_update_source : int32_t {
    UPDATE_BITRATE_FROM_RTCP_RR = 0,
    UPDATE_BITRATE_FROM_PERIODIC_EVENT = 1,  ///< once a second, with or without news
    UPDATE_BITRATE_FROM_TRANSPORT_FEEDBACK = 2,
    UPDATE_BITRATE_FROM_FAST_RAMP = 3,
    UPDATE_BITRATE_FROM_FAST_RR = 4,  ///< losses that a packet's header told
};

/// Signs of congestion; any combination.
enum bwe_signal : uint32_t {
    BWE_SIGNAL_RTT = 0x01,
    BWE_SIGNAL_EMPTY_RR = 0x02,      ///< reports without a round-trip time for too long
    BWE_SIGNAL_MISSING_RTCP = 0x04,  ///< no reports
    BWE_SIGNAL_NO_NEW_DATA = 0x08,   ///< reports that tell of no new packet
    BWE_SIGNAL_LOSS = 0x10,
    BWE_SIGNAL_REMOTE_DROP = 0x20,  ///< the peer's estimate fell
    BWE_SIGNAL_FREEZE = 0x40,       ///< the peer's picture stands; not counted
};

/// How often each sign brought the rate down.
struct bwe_event_counter {
    uint32_t counts[6] = {};  ///< by bit of bwe_signal
};

/// What an estimator did with its estimate.
struct sender_bwe_action_stats {
    running_stat estimate;  ///< in units of 8,192 bps, as the change is
    running_stat change;
    uint32_t ramp_ups = 0;
    uint32_t ramp_downs = 0;
    uint32_t holds = 0;
    uint32_t pauses = 0;
    running_stat ramp_up_kbps;  ///< from one turning point to the next
    running_stat ramp_down_kbps;
    running_stat paused_kbps;                 ///< the estimate while it was paused
    int32_t last_downward_turning_rate = -1;  ///< -1: none
    int32_t last_upward_turning_rate = -1;
    uint32_t ramp_up_ms = 0;
    uint32_t ramp_down_ms = 0;
    uint32_t hold_ms = 0;
};

/// Staying below what brought congestion before.
struct sender_bwe_conservative_stats {
    uint32_t held_count = 0;
    uint32_t held_ms = 0;
    uint32_t capped_ms = 0;
    uint32_t exploring_ms = 0;
};

/// How often each test of the round-trip time found congestion.
struct sender_bwe_rtt_counts {
    uint32_t highest = 0;    ///< above the highest so far
    uint32_t above_min = 0;  ///< a multiple of the shortest
    uint32_t above_min_average = 0;
    uint32_t above_window_min = 0;
    uint32_t above_history = 0;  ///< of the shortest in earlier calls
    uint32_t slope = 0;
};

/// Messages of the peer that its picture stands.
struct sender_bwe_freeze_counts {
    uint32_t received = 0;
    uint32_t within_congestion = 0;
    uint32_t ahead_of_congestion = 0;
};

struct sender_bwe_stats {
    running_stat estimate;
    bool is_conservative = false;
    sender_bwe_conservative_stats conservative;
    sender_bwe_action_stats actions;
    uint32_t ceilings_seen = 0;
    running_stat congestion_ceiling;
    bwe_event_counter signals;
    sender_bwe_rtt_counts rtt;
    uint32_t initial_bitrate = 0;
    sender_bwe_freeze_counts freezes;
    bool has_history_min_rtt = false;
    float history_min_rtt_ratio = 0;  ///< to the shortest of this call; 0: not known
};

/// What an estimator took from earlier calls with the same peer.
struct history_based_bwe_state {
    uint32_t avg_video_tx_bitrate = 0;
    bool is_ceiling_updated = false;
    bool is_instant_ramp_up_done = false;
    bool is_ceiling_forced = false;
};

struct sender_bwe_op;

/// The start of every estimator's record.
struct sender_bwe {
    const sender_bwe_op* op = nullptr;
};

/// The functions below tell what each does.
struct sender_bwe_op {
    void (*clamp_bitrate)(sender_bwe* bwe, uint32_t min, uint32_t max) = nullptr;
    uint32_t (*get_target_bitrate)(sender_bwe* bwe) = nullptr;
    pj_status_t (*update)(sender_bwe* bwe, const rc_rtcp_report* report, sender_bwe_update_source source) = nullptr;
    pj_status_t (*set_remote_bitrate)(sender_bwe* bwe, uint32_t bitrate) = nullptr;
    uint32_t (*get_remote_bitrate)(sender_bwe* bwe) = nullptr;
    uint32_t (*get_sender_bitrate)(sender_bwe* bwe) = nullptr;
    uint32_t (*get_last_target)(sender_bwe* bwe) = nullptr;
    bool (*get_inflection_reached)(sender_bwe* bwe) = nullptr;
    float (*get_loss_ratio)(sender_bwe* bwe) = nullptr;
    void (*get_stats)(sender_bwe* bwe, sender_bwe_stats* stats) = nullptr;
    int32_t (*on_packet_sent)(sender_bwe* bwe, const void* packet, size_t size) = nullptr;
    int32_t (*on_packet_received)(sender_bwe* bwe, const pjmedia_rtp_header* packet) = nullptr;
    int32_t (*set_traffic_shaper)(sender_bwe* bwe, ko_traffic_shaper* shaper) = nullptr;
    void (*take_probed_bitrate)(sender_bwe* bwe, uint32_t probed, uint32_t min, uint32_t max) = nullptr;
    void (*reset_stats)(sender_bwe* bwe) = nullptr;
    pj_status_t (*get_estimate_info)(sender_bwe* bwe, int32_t* ceiling, int32_t* congestion_ceiling) = nullptr;
    pj_status_t (*set_fast_ramp_controller)(sender_bwe* bwe, ko_fast_ramp_controller* controller) = nullptr;
    ko_fast_ramp_controller* (*get_fast_ramp_controller)(sender_bwe* bwe) = nullptr;
    bool (*has_ramped_down)(sender_bwe* bwe) = nullptr;
    pj_status_t (*set_init_bitrate)(sender_bwe* bwe, uint32_t bitrate) = nullptr;
    pj_status_t (*on_freeze_msg)(sender_bwe* bwe, bool is_frozen) = nullptr;
    pj_status_t (*set_history_bitrate)(sender_bwe* bwe, uint32_t bitrate) = nullptr;
    pj_status_t (*get_hbwe_state)(sender_bwe* bwe, history_based_bwe_state* state) = nullptr;
};

// ---- the estimate ----

/// Brings the estimate within bounds; 0 is none.
inline void sender_bwe_clamp_bitrate(sender_bwe* bwe, uint32_t min, uint32_t max)
{
    pj_tell(bwe, &sender_bwe_op::clamp_bitrate, min, max);
}
/// What may be sent, from both sides' estimates. Remembered as the last target.
inline uint32_t sender_bwe_get_target_bitrate(sender_bwe* bwe)
{
    return pj_ask(bwe, &sender_bwe_op::get_target_bitrate, 0);
}
inline uint32_t sender_bwe_get_last_target(sender_bwe* bwe)
{
    return pj_ask(bwe, &sender_bwe_op::get_last_target, 0);
}
/// Looks at the link again. PJ_EIGNORED when the report says nothing about it.
inline pj_status_t sender_bwe_update(sender_bwe* bwe, const rc_rtcp_report* report, sender_bwe_update_source source)
{
    return pj_ask(bwe, &sender_bwe_op::update, PJ_EINVALIDOP, report, source);
}
/// The receiver's estimate; 0 changes nothing.
inline pj_status_t sender_bwe_set_remote_bitrate(sender_bwe* bwe, uint32_t bitrate)
{
    return pj_ask(bwe, &sender_bwe_op::set_remote_bitrate, PJ_EINVALIDOP, bitrate);
}
inline uint32_t sender_bwe_get_remote_bitrate(sender_bwe* bwe)
{
    return pj_ask(bwe, &sender_bwe_op::get_remote_bitrate, 0);
}
/// The sender's own estimate.
inline uint32_t sender_bwe_get_sender_bitrate(sender_bwe* bwe)
{
    return pj_ask(bwe, &sender_bwe_op::get_sender_bitrate, 0);
}
inline pj_status_t sender_bwe_set_init_bitrate(sender_bwe* bwe, uint32_t bitrate)
{
    return pj_ask(bwe, &sender_bwe_op::set_init_bitrate, PJ_EINVALIDOP, bitrate);
}
/// Takes over what a probe measured, within the bounds plus 10,000 bps.
inline void sender_bwe_take_probed_bitrate(sender_bwe* bwe, uint32_t probed, uint32_t min, uint32_t max)
{
    pj_tell(bwe, &sender_bwe_op::take_probed_bitrate, probed, min, max);
}

// ---- what else it knows ----

/// True once the receiver's estimate counts too.
inline bool sender_bwe_get_inflection_reached(sender_bwe* bwe)
{
    return pj_ask(bwe, &sender_bwe_op::get_inflection_reached, false);
}
/// From 0 to 1, as the last update took it.
inline float sender_bwe_get_loss_ratio(sender_bwe* bwe)
{
    return pj_ask(bwe, &sender_bwe_op::get_loss_ratio, 0);
}
/// True once the estimate was brought down.
inline bool sender_bwe_has_ramped_down(sender_bwe* bwe)
{
    return pj_ask(bwe, &sender_bwe_op::has_ramped_down, false);
}
/// Where the link's capacity seems to lie, from all turning points and from those with congestion. One of both may be
/// none. An estimator that can't tell leaves them alone.
inline pj_status_t sender_bwe_get_estimate_info(sender_bwe* bwe, int32_t* ceiling, int32_t* congestion_ceiling)
{
    return pj_ask(bwe, &sender_bwe_op::get_estimate_info, PJ_SUCCESS, ceiling, congestion_ceiling);
}
inline void sender_bwe_get_stats(sender_bwe* bwe, sender_bwe_stats* stats)
{
    pj_tell(bwe, &sender_bwe_op::get_stats, stats);
}
/// A new interval of statistics begins.
inline void sender_bwe_reset_stats(sender_bwe* bwe)
{
    pj_tell(bwe, &sender_bwe_op::reset_stats);
}

// ---- what helps it ----

inline pj_status_t sender_bwe_set_fast_ramp_controller(sender_bwe* bwe, ko_fast_ramp_controller* controller)
{
    return pj_ask(bwe, &sender_bwe_op::set_fast_ramp_controller, PJ_SUCCESS, controller);
}
inline ko_fast_ramp_controller* sender_bwe_get_fast_ramp_controller(sender_bwe* bwe)
{
    return pj_ask(bwe, &sender_bwe_op::get_fast_ramp_controller, nullptr);
}
/// The peer's picture stands. May be called without the stream mutex.
inline pj_status_t sender_bwe_on_freeze_msg(sender_bwe* bwe, bool is_frozen)
{
    return pj_ask(bwe, &sender_bwe_op::on_freeze_msg, PJ_EINVALIDOP, is_frozen);
}
/// What earlier calls with this peer sent on average. Only the first value counts: PJ_EIGNORED for others and for 0.
inline pj_status_t sender_bwe_set_history_bitrate(sender_bwe* bwe, uint32_t bitrate)
{
    return pj_ask(bwe, &sender_bwe_op::set_history_bitrate, PJ_EINVALIDOP, bitrate);
}
inline pj_status_t sender_bwe_get_hbwe_state(sender_bwe* bwe, history_based_bwe_state* state)
{
    return pj_ask(bwe, &sender_bwe_op::get_hbwe_state, PJ_EINVALIDOP, state);
}

// For estimators that go by single packets.

inline int32_t sender_bwe_on_packet_sent(sender_bwe* bwe, const void* packet, size_t size)
{
    return pj_ask(bwe, &sender_bwe_op::on_packet_sent, 0, packet, size);
}
inline int32_t sender_bwe_on_packet_received(sender_bwe* bwe, const pjmedia_rtp_header* packet)
{
    return pj_ask(bwe, &sender_bwe_op::on_packet_received, 0, packet);
}
inline int32_t sender_bwe_set_traffic_shaper(sender_bwe* bwe, ko_traffic_shaper* shaper)
{
    return pj_ask(bwe, &sender_bwe_op::set_traffic_shaper, 0, shaper);
}
