/// Grades the links of the peers.

#include "link_quality.h"

#include <algorithm>

#include <ko/params/vid_rc.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>

namespace {

// Grades each new report of a peer as good, poor or unknown, and lets the last few grades decide
// the peer's standing, which is then counted over all valid peers. lqm_update hands each summary
// to take_summary, which has it classified, stores the grade in a ring and combines the ring
// again. The average rate is measured apart from this, over windows of the peer's byte counter.
// All state stays in the manager by index, so a peer's summary must keep its place between calls.
constexpr char SENDER[] = "ko_vid_link_quality_manager";
constexpr uint32_t STALLED_MS = 4000;  ///< reports that tell of nothing new for so long

// ---- what a peer receives ----

void begin_window(lqm_bps* bps, const rc_peer_rr_summary& summary)
{
    bps->window_start = summary.last_rtcp_time;
    // Both counters start equal, so the next report has a base for noticing a drop.
    bps->start_bytes = bps->last_bytes = summary.received_bytes;
}

void end_window(lqm_bps* bps, const ko_link_quality_bounds& bounds, uint32_t bytes, uint32_t elapsed_ms)
{
    // Bytes per millisecond times 8000 is bits per second: 250000 bytes in 2000 ms give 1000000.
    // The caller makes sure that the time is at least 1 and that the counter isn't below its
    // start, as the unsigned difference would wrap.
    const double rate = (bytes - bps->start_bytes) * 8000.0 / elapsed_ms;
    rtcp_ema_filter_update(&bps->average, static_cast<float>(rate));
    PJ_LOG(3, SENDER,
           "LQM_BPS ema update: new_bps %.2f, Start bytes: %u, End bytes: %u, elapsed: %ums, curr_ema= %.2f, "
           "ema_has_enough: %d, thresh: %d",
           rate, bps->start_bytes, bytes, elapsed_ms, bps->average.value, rtcp_ema_filter_is_valid(bps->average),
           bounds.min_ave_bps);
    // The next report opens a new window from its own count, so bytes that arrive between the two
    // reports belong to no window.
    bps->window_start = {};
}

void update_bps(const ko_uplink_quality_params& params, const rc_peer_rr_summary& summary, lqm_bps* bps)
{
    const ko_link_quality_bounds& bounds = params.poor_lqm;
    const uint32_t bytes = summary.received_bytes;
    // A weight of 0 means the filter has no size yet. If sizing fails, nothing is measured from
    // this report.
    if (bps->average.weight == 0) {
        PJ_LOG(3, SENDER, "LQM_BPS: reiniting BPS EMA");
        if (rtcp_ema_filter_set_size(&bps->average, bounds.bps_ema_size) != PJ_SUCCESS)
            return;
        bps->is_restarting = true;
    }
    if (bps->window_start.u64 == 0) {
        begin_window(bps, summary);
        PJ_LOG(3, SENDER, "LQM_BPS: Start new window");
        return;
    }
    // At least 1, since the time is used as a divisor later.
    const uint32_t elapsed_ms = std::max(pj_elapsed_msec(&bps->window_start, &summary.last_rtcp_time), 1u);
    if (bps->is_restarting) {
        // After a restart the first window only waits. Once the ignored time has passed, a fresh
        // window begins at the current report, and nothing received before it enters the average.
        if (elapsed_ms < bounds.bps_ignore_time_after_restart_ms)
            return;
        begin_window(bps, summary);
        bps->is_restarting = false;
        PJ_LOG(3, SENDER, "LQM_BPS: Real start new window");
        return;
    }
    // Compares with the previous report, not the window's start, and so catches a drop that stays
    // above the start: start 1000, last 5000, now 3000. The test at the window's end would let
    // that through.
    if (params.enable_br_drop_fix && bps->last_bytes > bytes) {
        PJ_LOG(2, SENDER, "LQM_BPS: Resetting current window due to wraparound, Start bytes: %u, End: %u, last: %u",
               bps->start_bytes, bytes, bps->last_bytes);
        bps->window_start = {};
        return;
    }
    bps->last_bytes = bytes;
    // Until the window is long enough only the last count moves on; the start stays fixed, so the
    // rate covers the whole window.
    if (elapsed_ms < bounds.bps_ave_time_ms)
        return;
    if (bps->start_bytes > bytes) {
        PJ_LOG(2, SENDER, "LQM_BPS: Ignoring current window due to wraparound, Start bytes: %u, End: %u",
               bps->start_bytes, bytes);
        bps->window_start = {};
        return;
    }
    end_window(bps, bounds, bytes, elapsed_ms);
}

// ---- the grade ----

/// What the bounds are held against. A rate below 0 is not known.
struct link_figures {
    float loss;
    float rtt_ms;
    float rate;
    float average_rate;
};

bool is_any_bound_set(const ko_link_quality_bounds& bounds)
{
    return bounds.max_plr_ema > 0 || bounds.max_rtt_ema_ms > 0 || bounds.min_bps > 0 || bounds.min_ave_bps > 0;
}

bool is_poor(const link_figures& link, const ko_link_quality_bounds& bounds)
{
    // A bound of 0 or less is not set, and a negative rate is unknown, so neither can make a link
    // poor.
    const auto is_below = [](float rate, int32_t min) {
        return min > 0 && rate >= 0 && rate < static_cast<float>(min);
    };
    // One broken bound is enough. Loss and round-trip time are already poor when they equal their
    // bound, while a rate has to be below its minimum.
    return (bounds.max_plr_ema > 0 && link.loss >= bounds.max_plr_ema) ||
           (bounds.max_rtt_ema_ms > 0 && link.rtt_ms >= static_cast<float>(bounds.max_rtt_ema_ms)) ||
           is_below(link.rate, bounds.min_bps) || is_below(link.average_rate, bounds.min_ave_bps);
}

bool is_good(const link_figures& link, const ko_link_quality_bounds& bounds)
{
    // Here all set bounds must hold, and an unknown rate fails a set minimum. Without the first
    // test, a configuration with no bounds would call every link good.
    return is_any_bound_set(bounds) && (bounds.max_plr_ema <= 0 || link.loss < bounds.max_plr_ema) &&
           (bounds.max_rtt_ema_ms <= 0 || link.rtt_ms < static_cast<float>(bounds.max_rtt_ema_ms)) &&
           (bounds.min_bps <= 0 || link.rate > static_cast<float>(bounds.min_bps)) &&
           (bounds.min_ave_bps <= 0 || link.average_rate > static_cast<float>(bounds.min_ave_bps));
}

lqm_grade lqm_classify(const ko_uplink_quality_params& params, const rc_peer_rr_summary& summary, lqm_bps* bps)
{
    // One average serves both grades, so it is kept up if either needs it. The window and filter
    // settings come from the poor bounds in both cases.
    if (params.poor_lqm.min_ave_bps > 0 || params.good_lqm.min_ave_bps > 0)
        update_bps(params, summary, bps);
    const bool has_average = bps->average.count > 0 && rtcp_ema_filter_is_valid(bps->average);
    const link_figures link = {.loss = summary.loss_average,
                               .rtt_ms = static_cast<float>(summary.rtt_average) / 1000,
                               .rate = static_cast<float>(summary.rx_rate),
                               .average_rate = has_average ? bps->average.value : -1};
    // Poor is tested first and wins if the bounds overlap. A link that is neither poor nor good
    // stays unknown.
    if (is_poor(link, params.poor_lqm))
        return LQM_POOR;
    return is_good(link, params.good_lqm) ? LQM_GOOD : LQM_UNKNOWN;
}

/// What most of the last reports say.
lqm_grade combine(const lqm_peer_state& peer, const ko_uplink_quality_params& params)
{
    // A longer history than the ring holds would count some slots twice, so no grade is given.
    if (params.lqm_sample_history_size > lqm_peer_state::HISTORY) {
        pj_invalid_arg();
        return LQM_UNKNOWN;
    }
    int32_t counts[3] = {};
    // Walks back from the newest entry. With next at 0, age 1 gives (0 - 1 + 10) % 10 = 9, and
    // adding the size keeps the index from going negative. Slots not yet filled count as unknown.
    for (int32_t age = 1; age <= params.lqm_sample_history_size; age++)
        counts[peer.recent[(peer.next - age + lqm_peer_state::HISTORY) % lqm_peer_state::HISTORY]]++;
    // Poor wins a tie: three poor and three good with a minimum of 3 give poor.
    if (counts[LQM_POOR] >= params.min_lqm_samples)
        return LQM_POOR;
    return counts[LQM_GOOD] >= params.min_lqm_samples ? LQM_GOOD : LQM_UNKNOWN;
}

void take_summary(lqm_peer_state* peer, const ko_uplink_quality_params& params, const rc_peer_rr_summary& summary)
{
    // For the first report the elapsed time runs from 0 and means nothing, so it must not count as
    // a stall.
    const bool is_first = peer->last_rtcp_time.u64 == 0;
    const uint32_t elapsed_ms = pj_elapsed_msec(&peer->last_rtcp_time, &summary.last_rtcp_time);
    // The same report seen again would otherwise fill the ring with copies of one grade.
    if (summary.last_rtcp_time.u64 == 0 || elapsed_ms == 0)
        return;
    // The time has moved on but the sequence number hasn't. Such a report is poor whatever its
    // figures say, and it doesn't touch the byte window.
    const bool is_stalled = !is_first && elapsed_ms >= STALLED_MS && summary.rr_seq == peer->last_rr_seq;
    const lqm_grade grade = is_stalled ? LQM_POOR : lqm_classify(params, summary, &peer->bps);
    if (params.enable_lqm_calc_logs)
        PJ_LOG(3, SENDER,
               "LQM dbg: Last LQM %u (PLR %.2f, PLR_ema: %.2f, RTT: %u, RTT_ema: %u, Seq: %u, BR: %d, BPS_ema: %.1f)",
               grade, summary.loss, summary.loss_average, summary.rtt.last, summary.rtt_average, summary.rr_seq,
               summary.rx_rate, peer->bps.average.value);
    // The ring has to be advanced before combining, which takes the slot before next as the
    // newest.
    peer->recent[peer->next] = grade;
    peer->next = (peer->next + 1) % lqm_peer_state::HISTORY;
    peer->last_rr_seq = summary.rr_seq;
    peer->last_rtcp_time = summary.last_rtcp_time;
    peer->grade = combine(*peer, params);
}

}  // namespace

lqm_counts lqm_update(ko_vid_lqm* manager, const ko_uplink_quality_params& params,
                      std::span<const rc_peer_rr_summary> summaries)
{
    lqm_counts counts;
    // Summaries beyond the number of peer slots are ignored.
    for (size_t i = 0; i < std::min(summaries.size(), RC_MAX_PEERS); i++) {
        // An invalid summary leaves the peer out of the counts but keeps its history for later.
        if (!summaries[i].valid)
            continue;
        lqm_peer_state& peer = manager->peers[i];
        take_summary(&peer, params, summaries[i]);
        counts.peers++;
        // If the report wasn't new, the peer still counts with the grade from before.
        counts.good += peer.grade == LQM_GOOD;
        counts.poor += peer.grade == LQM_POOR;
        if (params.enable_lqm_calc_logs)
            PJ_LOG(3, SENDER, "LQM dbg: After conn peer %u, Num Good: %u, Num Poor= %u", counts.peers, counts.good,
                   counts.poor);
    }
    return counts;
}
