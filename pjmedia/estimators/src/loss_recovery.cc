/// The loss helper: packets that were asked for again, the trend of the round-trip time, and rules in force.

#include <pjmedia/loss_recovery.h>

#include <algorithm>
#include <climits>

#include <ko/params/loss_history.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/utils/ema_filter.h>

#include "loss_windows.h"
#include "measures.h"

namespace {

// Works out from timing which arriving packets are answers to requests for resending, and keeps
// the counts that follow from it. Requested ranges go into a small ring; an arriving packet is
// looked up there, its state is updated, it is counted, and then the loss windows see it. Apart
// from that, two averages of the round-trip time show congestion, and the on and off times of a
// switch are added up. All of this state lives in the helper. plrh_set_config has to come first:
// until then the ring has no capacity, so packets and requests are ignored, and the round-trip
// calls are refused.
constexpr char SENDER[] = "ko_pk_loss_recovery_helper";
constexpr int32_t MAX_NACKS = 25;

/// Packets that were asked for together.
struct sent_nack {
    // Both ends belong to the range. They are wider than a sequence number so that the number
    // after 65,535 is 65,536 and not 0, which add_nack needs when it moves past a stored range.
    int32_t first = 0;
    int32_t last = 0;
    pj_timestamp time;
};

/// The last ones; a new one takes the place of the oldest.
struct sent_nacks {
    sent_nack entries[MAX_NACKS];
    // At most MAX_NACKS, and 0 while tracking is off. It is the modulus for `next`, so add_nack
    // must not run while it is 0.
    int32_t capacity = 0;
    int32_t count = 0;
    int32_t next = 0;
    int32_t newest_seq = INT_MIN;
};

struct rtt_trend {
    ema_filter short_term;
    ema_filter long_term;
    // Zero until the first sample. ms_since then gives the largest value, so that sample isn't
    // held back as too early.
    pj_timestamp taken_at;
    pj_timestamp congested_at;
};

struct rc_dyn_times {
    bool is_enabled = false;
    pj_timestamp enabled_at;
    pj_timestamp disabled_at;
};

}  // namespace

struct ko_pkt_loss_recovery_helper {
    ko_plrh_config config;
    rtt_trend rtt;
    rc_dyn_times rc_dyn;
    sent_nacks nacks;
    packet_states packets;
    loss_windows windows;
    plrh_stats stats;
};

namespace {

// Searches in slot order, not by age. The pointer leads into the ring, so its contents change once
// add_nack reuses the slot.
const sent_nack* find_nack(const sent_nacks& nacks, uint16_t seq)
{
    const sent_nack* const end = nacks.entries + nacks.count;
    const sent_nack* const found =
        std::find_if(nacks.entries, end, [&](const sent_nack& nack) { return nack.first <= seq && seq <= nack.last; });
    return found == end ? nullptr : found;
}

bool is_tracking(const ko_pkt_loss_recovery_helper& helper)
{
    return (helper.config.pl_det_config.enabled_mask & 1) && helper.nacks.capacity > 0;
}

// Stores the part of a range that wasn't asked for before, so that a packet keeps the time of its
// first request. With 10 to 14 stored, a request for 12 to 18 is stored as 15 to 18.
void add_nack(ko_pkt_loss_recovery_helper* helper, int32_t first, int32_t last, const pj_timestamp& time)
{
    sent_nacks& nacks = helper->nacks;
    int32_t begin = first;
    for (int32_t i = 0; i < nacks.count; i++)
        if (nacks.entries[i].first <= begin && begin <= nacks.entries[i].last)
            begin = nacks.entries[i].last + 1;
    // A request that is wholly covered moves `begin` past `last`: 10 to 14 asked for again gives
    // 15, and nothing is stored.
    const bool is_new = begin <= last;
    if (is_new) {
        nacks.entries[nacks.next] = {begin, last, time};
        nacks.newest_seq = last;
        nacks.count = std::min(nacks.count + 1, nacks.capacity);
        nacks.next = (nacks.next + 1) % nacks.capacity;
    }
    if (helper->config.pl_det_config.enable_logs)
        PJ_LOG(3, SENDER, "PLRH NACK %s (%d/%d, %d) next_idx: %d, count: %d", is_new ? "added" : "not added", begin,
               first, last, nacks.next, nacks.count);
}

/// Whether so much time has passed since the packet was asked for that it must be the answer.
bool comes_late_enough(const ko_pkt_loss_recovery_helper& helper, const plrh_packet& packet)
{
    const bool is_logged = helper.config.pl_det_config.enable_logs;
    const sent_nack* const nack = find_nack(helper.nacks, packet.seq);
    if (!nack) {
        if (is_logged)
            PJ_LOG(3, SENDER, "PLRH Seq_num: %d Not in NACK_Range. Largest: %d, is_retx: %d, rtt: %d", packet.seq,
                   helper.nacks.newest_seq, packet.kind, packet.rtt_ms);
        return false;
    }
    // An answer needs about a round trip, so a packet that comes sooner was probably under way
    // already. With a round trip of 100 ms and a ratio of 0.8, one that comes 81 ms after the
    // request counts as an answer, and one after 80 ms doesn't.
    const float limit_ms = static_cast<float>(packet.rtt_ms) * helper.config.pl_det_config.rtt_ratio_rexmt;
    const uint32_t elapsed_ms = pj_elapsed_msec(&nack->time, &packet.arrival);
    const bool is_late = static_cast<float>(elapsed_ms) > limit_ms;
    if (is_logged)
        PJ_LOG(3, SENDER,
               "PLRH RTP Seq: %d, is_retx: %d, retx_det: %d, max_delta_ms: %.0f, match_start: %d, elapsed: %u, rtt: %d",
               packet.seq, packet.kind, is_late, limit_ms, nack->first, elapsed_ms, packet.rtt_ms);
    return is_late;
}

/// The packet's new state. `is_answer`: it came because it was asked for.
void note_packet(ko_pkt_loss_recovery_helper* helper, const plrh_packet& packet, bool is_answer, bool* is_late)
{
    // There is no state for a packet older than both buckets. It is then neither a duplicate nor
    // wasted, and the judgement by timing stands.
    packet_state* const state = helper->packets.find_or_add(packet.seq);
    if (!state)
        return;
    switch (*state) {
        case PACKET_MISSING:
            *state = is_answer ? PACKET_CAME_AGAIN : packet.is_recovered ? PACKET_RECOVERED : PACKET_CAME;
            return;
        case PACKET_CAME:
        case PACKET_CAME_AGAIN:
            // Nobody but a sender who was asked sends a packet twice.
            *is_late |= !packet.is_recovered;
            helper->stats.wasted += !packet.is_recovered;
            break;
        // Once the packet itself comes without having been asked for, it becomes PACKET_CAME, and
        // the loss windows no longer see a loss there. An answer leaves it a loss.
        case PACKET_RECOVERED:
            helper->stats.wasted += !is_answer;
            *state = is_answer ? PACKET_RECOVERED : PACKET_CAME;
            break;
    }
    if (helper->config.pl_det_config.enable_logs)
        PJ_LOG(3, SENDER, "NACK_eff: Seq_num %d re-received. Curr state: %d, fec_rec: %d, num_wasted: %d", packet.seq,
               *state, packet.is_recovered, helper->stats.wasted);
}

// If the sender's marking is known, it decides what was resent, and the judgement by timing is
// merely checked against it. If it is unknown, the timing is all there is, and nothing can be
// checked.
void count_packet(plrh_stats* stats, plrh_packet_kind kind, bool is_late)
{
    const bool was_resent = kind == PLRH_SENT_AGAIN;
    stats->resent += kind == PLRH_UNKNOWN ? is_late : was_resent;
    if (kind == PLRH_UNKNOWN)
        return;
    stats->known_packets++;
    stats->known_resent += was_resent;
    stats->missed_resent += was_resent && !is_late;
    if (is_late == was_resent)
        stats->well_timed_packets++;
    else
        PJ_LOG(3, SENDER, "PLRH Retx detect error (%d, %d)", is_late, kind);
}

// Cuts off the fraction, so 49.9 becomes 49; -1 stands for an average that isn't valid yet.
int32_t whole_ms(const ema_filter& filter)
{
    return rtcp_ema_filter_is_valid(filter) ? static_cast<int32_t>(filter.value) : -1;
}

/// Whether the averages have their sizes yet.
bool check_configured(const ko_pkt_loss_recovery_helper* helper, const char* caller)
{
    if (!helper) {
        pj_invalid_arg();
        return false;
    }
    // plrh_set_config sizes both averages together, so looking at one is enough.
    if (helper->rtt.short_term.weight > 0)
        return true;
    pj_invalid_arg();
    PJ_LOG(1, SENDER, "%s called before calling set_config", caller);
    return false;
}

}  // namespace

pj_status_t ko_pkt_loss_recovery_helper_create(pj_pool_t* pool, ko_pkt_loss_recovery_helper** out)
{
    if (!pool || !out)
        return pj_invalid_arg();
    *out = pj_pool_new<ko_pkt_loss_recovery_helper>(pool);
    if (!*out) {
        PJ_LOG(1, SENDER, "ko_pkt_loss_recovery_helper_create failed due to no memory");
        return PJ_ENOMEM;
    }
    PJ_LOG(3, SENDER, "ko_pkt_loss_recovery_helper_create success");
    return PJ_SUCCESS;
}

void plrh_set_config(ko_pkt_loss_recovery_helper* helper, const ko_plrh_config& config)
{
    if (!helper) {
        pj_invalid_arg();
        return;
    }
    helper->config = config;
    rtcp_ema_filter_set_size(&helper->rtt.short_term, config.rtt_config.short_term_ema_size);
    rtcp_ema_filter_set_size(&helper->rtt.long_term, config.rtt_config.long_term_ema_size);
    helper->packets.is_started = false;
    helper->windows.is_started = false;
    // A negative setting becomes 0, which turns tracking off; a large one is cut to the size of
    // the array.
    const int32_t capacity = std::clamp(config.pl_det_config.max_nack_info, 0, MAX_NACKS);
    // The slots and `next` fit the old capacity alone: a `next` of 20 would lie outside a ring of
    // 10. With an unchanged capacity the requests survive a new configuration.
    if (capacity != helper->nacks.capacity)
        helper->nacks = {};
    helper->nacks.capacity = capacity;
}

plrh_loss_class plrh_take_packet(ko_pkt_loss_recovery_helper* helper, const plrh_packet& packet)
{
    if (!helper) {
        pj_invalid_arg();
        return PLRH_LOSS_UNKNOWN;
    }
    if (!is_tracking(*helper))
        return PLRH_LOSS_UNKNOWN;
    // The order matters: note_packet needs to know whether this is an answer, and may still set
    // `is_late`, which count_packet then reads.
    bool is_late = comes_late_enough(*helper, packet);
    const bool is_answer = packet.kind == PLRH_UNKNOWN ? is_late : packet.kind == PLRH_SENT_AGAIN;
    note_packet(helper, packet, is_answer, &is_late);
    count_packet(&helper->stats, packet.kind, is_late);

    const ko_random_loss_config& config = helper->config.pl_det_config.rand_loss_det_config;
    // Without a window size the packets are still noted and counted, but the losses aren't
    // classified.
    if (config.win_size <= 0)
        return PLRH_LOSS_UNKNOWN;
    return plrh_detect_random_loss(&helper->windows, helper->packets, config, packet.seq, packet.arrival,
                                   &helper->stats);
}

void plrh_add_nacks(ko_pkt_loss_recovery_helper* helper, uint16_t first, uint16_t last, const pj_timestamp& time)
{
    if (!helper) {
        pj_invalid_arg();
        return;
    }
    if (!is_tracking(*helper))
        return;
    // The range runs over the end of the numbers and is stored in two parts: 65,534 to 2 becomes
    // 65,534 to 65,535 and 0 to 2.
    if (last < first) {
        add_nack(helper, first, UINT16_MAX, time);
        first = 0;
    }
    add_nack(helper, first, last, time);
}

// A zero time means that no remembered range holds the number.
pj_timestamp plrh_get_nack_time(const ko_pkt_loss_recovery_helper* helper, uint16_t seq)
{
    const sent_nack* const nack = find_nack(helper->nacks, seq);
    return nack ? nack->time : pj_timestamp{};
}

void plrh_process_rtt(ko_pkt_loss_recovery_helper* helper, uint32_t rtt_ms)
{
    if (!check_configured(helper, "process_rtt"))
        return;
    const auto& config = helper->config.rtt_config;
    rtt_trend& rtt = helper->rtt;
    const pj_timestamp now = pj_now();
    // Samples that follow too closely are dropped, so that a rush of them can't pull the averages.
    if (ms_since(rtt.taken_at, now) < config.min_rtt_update_time_ms)
        return;
    rtt.taken_at = now;
    rtcp_ema_filter_update(&rtt.short_term, static_cast<float>(rtt_ms));
    rtcp_ema_filter_update(&rtt.long_term, static_cast<float>(rtt_ms));
    const int32_t long_ms = whole_ms(rtt.long_term);
    // The check on the long average keeps out both -1, not valid yet, and 0, by which nothing can
    // be divided.
    if (long_ms > 0 && static_cast<float>(whole_ms(rtt.short_term) / long_ms) > config.congestion_rtt_ratio)
        rtt.congested_at = now;
}

// Congestion isn't stored as a flag: it holds until congestion_hold_ms have passed since
// process_rtt last saw it.
plrh_rtt_stats plrh_get_rtt_stats(const ko_pkt_loss_recovery_helper* helper)
{
    if (!check_configured(helper, "get_rtt_stats"))
        return {};
    const pj_timestamp now = pj_now();
    return {.short_term = whole_ms(helper->rtt.short_term),
            .long_term = whole_ms(helper->rtt.long_term),
            .is_congested = ms_since(helper->rtt.congested_at, now) < helper->config.rtt_config.congestion_hold_ms};
}

void plrh_set_rc_dyn(ko_pkt_loss_recovery_helper* helper, bool is_enabled, const pj_timestamp& time)
{
    if (!helper) {
        pj_invalid_arg();
        return;
    }
    rc_dyn_times& times = helper->rc_dyn;
    // Repeating the present state must not move the start of the running period, or its time so
    // far would be lost.
    if (times.is_enabled == is_enabled)
        return;
    times.is_enabled = is_enabled;
    if (is_enabled) {
        // Before the first switching off there is no start to measure from, and ms_since would add
        // its largest value.
        helper->stats.no_rc_dyn_ms += times.disabled_at.u64 ? ms_since(times.disabled_at, time) : 0;
        helper->stats.rc_dyn_count++;
        times.enabled_at = time;
        PJ_LOG(4, SENDER, "RC_DYN (isVideo: 1): Disabled to Enabled");
    } else {
        helper->stats.rc_dyn_ms += ms_since(times.enabled_at, time);
        times.disabled_at = time;
        PJ_LOG(4, SENDER, "RC_DYN (isVideo: 1): Enabled to Disabled");
    }
}

plrh_stats plrh_get_stats(const ko_pkt_loss_recovery_helper* helper, const pj_timestamp& now)
{
    if (!helper) {
        pj_invalid_arg();
        return {};
    }
    plrh_stats stats = helper->stats;
    stats.is_tracking = helper->config.pl_det_config.enabled_mask != 0;
    stats.is_classifying = helper->config.pl_det_config.rand_loss_det_config.win_size > 0;
    // The running period is added to the copy alone. In the helper it is added on switching off,
    // so repeated reading doesn't count it twice.
    if (helper->rc_dyn.is_enabled)
        stats.rc_dyn_ms += ms_since(helper->rc_dyn.enabled_at, now);
    return stats;
}

void plrh_reset_stats(ko_pkt_loss_recovery_helper* helper, const pj_timestamp& now)
{
    helper->stats = {};
    // A period that is still running counts as the first of the new statistics, and its time
    // starts again from `now`.
    helper->stats.rc_dyn_count = helper->rc_dyn.is_enabled;
    helper->rc_dyn.enabled_at = now;
    helper->windows.verdict = PLRH_LOSS_UNKNOWN;
    // With no time of judgement, the next window judged merely starts the clock for the time per
    // class. Requests, packet states and the current window stay.
    helper->windows.judged_at = {};
}
