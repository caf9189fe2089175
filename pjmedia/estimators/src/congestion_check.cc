/// Whether a path is congested, by the signs that the caller chooses.

#include <pjmedia/congestion_check.h>

#include <algorithm>
#include <cmath>

#include <ko/params/dyn_rules.h>
#include <ko/params/vid_rc.h>
#include <pj/log.h>
#include <pjmedia/rc_rtcp_report.h>

#include "measures.h"

namespace {

// Compares a path's measures with thresholds and gathers the verdicts in one rc_congestion. The
// bits in `signals` select the checks; the round-trip check can run without a report, the others
// need one. The checks only set flags and never clear them, so their order doesn't matter, and the
// entry function finally makes the three levels agree.
constexpr char SENDER[] = "rc_congestion_check";
constexpr uint32_t INITIAL_RTT_END_MS = 30'000;  ///< a round-trip time that is missing then won't come

// Only -1 leaves the choice to the parameter. A 0 from the caller is kept, and the checks then
// take it as no threshold.
int32_t choose(int32_t threshold, int32_t parameter)
{
    return threshold != -1 ? threshold : parameter;
}

void check_rtt(const ko_vid_rc_params& params, int32_t threshold, uint32_t rtt_ms, rc_congestion* found)
{
    if (threshold <= 0) {
        PJ_LOG(1, SENDER, "No RTT congestion threshold for cc is set");
        return;
    }
    // Reaching the limit is enough. With a threshold of 400 and multipliers of 1.5 and 0.5, the
    // limits are 600, 400 and 200, so 450 ms is congested and approaching but not heavy.
    const auto is_above = [&](float multiplier, const char* mark, bool* verdict) {
        const auto limit = static_cast<uint32_t>(static_cast<float>(threshold) * multiplier);
        if (rtt_ms < limit)
            return;
        *verdict = true;
        PJ_LOG(4, SENDER, "cong triggered %s: rtt %d >= %d", mark, rtt_ms, limit);
    };
    is_above(params.cc_rtt_heavily_congestion_multiplier, "(h)", &found->is_heavy);
    is_above(1, "   ", &found->is_congested);
    is_above(params.cc_rtt_approaching_congestion_multiplier, "(a)", &found->is_approaching);
}

void check_loss(const ko_vid_rc_params& params, const char* side, float loss, rc_congestion* found)
{
    // Loss is a fraction, the threshold a percentage: 10 with a multiplier of 0.5 gives 0.05. Loss
    // must exceed the limit, so no loss at all passes even a threshold of 0.
    const auto is_above = [&](float multiplier, const char* mark, bool* verdict) {
        const float limit = static_cast<float>(params.cc_packet_loss_percentage_threshold) * multiplier / 100;
        if (loss <= limit)
            return;
        *verdict = true;
        PJ_LOG(4, SENDER, "cong triggered %s: %s plr %.3f > %.3f", mark, side, loss, limit);
    };
    is_above(params.cc_packet_loss_percentage_heavy_multiplier, "(h)", &found->is_heavy);
    is_above(1, "   ", &found->is_congested);
    is_above(params.cc_packet_loss_percentage_approaching_multiplier, "(a)", &found->is_approaching);
}

/// `silent_ms`: for how long there was nothing.
void check_silence(const char* what, uint32_t silent_ms, int32_t threshold_ms, rc_congestion* found)
{
    // Callers pass only thresholds of 1 or more, which the cast relies on; a negative one would
    // turn into a huge limit.
    if (silent_ms < static_cast<uint32_t>(threshold_ms))
        return;
    found->is_congested = true;
    PJ_LOG(4, SENDER, "cong triggered: %s timeout %d ms >= %d ms", what, silent_ms, threshold_ms);
}

const char* link_of(const rc_sfu_report& sfu)
{
    return !sfu.is_sfu ? "E2E" : sfu.is_downlink ? "DL" : "UL";
}

void check_report(const ko_vid_rc_params& params, const rc_rtcp_report& report, uint32_t rtt_ms, uint32_t signals,
                  const ko_congestion_thresholds& thresholds, rc_congestion* found)
{
    const pj_timestamp now = pj_now();
    // Caps the silences below, so that time before these statistics began isn't held against the
    // path.
    const uint32_t age_ms = ms_since(report.stat_start, now);
    if (signals & RC_CONGESTION_REMOTE_LOSS)
        check_loss(params, "remote", report.loss, found);
    if (signals & RC_CONGESTION_LOCAL_LOSS)
        check_loss(params, "local", report.local_loss, found);
    if (signals & RC_CONGESTION_NO_RTCP) {
        const int32_t limit_ms = choose(thresholds.cond_congestion_no_rtcp_thr, params.cc_no_rtcp_received_threshold);
        if (limit_ms < 1)
            PJ_LOG(1, SENDER, "No threshold of \"no RTCP\" for cc is set");
        else
            check_silence("no_rtcp_received", std::min(age_ms, ms_since(report.last_rtcp_time, now)), limit_ms, found);
    }
    // A paused peer is expected to send no media, so its silence is no sign.
    if ((signals & RC_CONGESTION_NO_DATA) && !report.is_peer_paused) {
        const int32_t limit_ms = choose(thresholds.cond_congestion_no_data_thr, params.cc_no_data_received_threshold);
        if (limit_ms > 0)
            check_silence("no_data_received", std::min(age_ms, ms_since(report.last_media_time, now)), limit_ms, found);
    }
    if (signals & RC_CONGESTION_NO_INITIAL_RTT) {
        const int32_t limit_ms = choose(thresholds.cond_congestion_no_init_rtt_thr, params.cc_no_initial_rtt_threshold);
        // Fires only in a stretch of time: with a limit of 5,000 ms, from 5,000 up to 29,999 ms of
        // age. A limit of 30,000 or more never fires.
        if (limit_ms < 1)
            PJ_LOG(1, SENDER, "No threshold of \"no initial rtt\" for cc is set sfu_enabled:%d dir:%s",
                   report.sfu.is_sfu, link_of(report.sfu));
        else if (rtt_ms == 0 && age_ms < INITIAL_RTT_END_MS)
            check_silence("no_initial_rtt", age_ms, limit_ms, found);
    }
}

}  // namespace

rc_congestion rc_rtt_congestion_check(const ko_vid_rc_params& params, const rc_rtcp_report* report, uint32_t rtt_ms,
                                      uint32_t signals, const ko_congestion_thresholds* thresholds)
{
    // Without thresholds from the caller, the parameters decide throughout.
    const ko_congestion_thresholds chosen = thresholds ? *thresholds : ko_congestion_thresholds{-1, -1, -1, -1};
    rc_congestion found;
    // The report has microseconds, so 1,500 becomes 1 ms, and anything below 1,000 stays 0, which
    // counts as missing. Negative values are raised to 0.
    if (rtt_ms == 0 && report)
        rtt_ms = static_cast<uint32_t>(std::max(report->rtt.last, 0) / 1000);
    if (signals & RC_CONGESTION_RTT)
        check_rtt(params, choose(chosen.cond_congestion_abs_rtt_thr, params.cc_abs_rtt_congestion_threshold), rtt_ms,
                  &found);
    if (report)
        check_report(params, *report, rtt_ms, signals, chosen, &found);

    // Heavy implies congested, and congested implies approaching. In the reverse order a heavy
    // verdict alone wouldn't reach is_approaching.
    found.is_congested |= found.is_heavy;
    found.is_approaching |= found.is_congested;
    return found;
}
