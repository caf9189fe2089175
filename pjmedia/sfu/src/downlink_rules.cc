/// The parameters of the downlink's estimator in a group call: those of video, after their rules.

#include <algorithm>

#include <ko/params/media.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/rate_control_state.h>

#include "bitrate_controller.h"
#include "downlink_settings.h"

namespace {

constexpr char SENDER[] = "ko_trov_sfu_bitrate_controller";
constexpr char LABEL[] = "dl_sbwe_rc_dyn";

/// What the rules are tested against.
struct downlink_state {
    rc_call_state call;
    uint32_t target = 0;    ///< bps
    int32_t ceiling = 0;    ///< bps; below 1: not known
    uint32_t estimate = 0;  ///< bps
    int32_t rtt_ms = 0;
    float remote_minus_received = 0;  ///< bps: the other side's estimate and the peers' pictures
    float remote_by_received = 0;
};

/// No range without the ceiling that it is about.
bool holds_share(const float (&bounds)[2], uint32_t bitrate, int32_t ceiling)
{
    // A range left open passes whatever the ceiling is. A bounded one needs a ceiling of at least
    // 1, which also keeps the division away from zero: 300000 bps under a ceiling of 1200000 is
    // tested as 0.25, and with a ceiling of 0 the condition fails.
    const dyn_range range(bounds);
    return range.is_open() || (ceiling >= 1 && range.holds(static_cast<float>(bitrate) / static_cast<float>(ceiling)));
}

/// What can't be told of a downlink: a rule that asks for it is about something else.
bool asks_for_own_video(const ko_vid_rc_dyn_conditions& conds)
{
    // Both helpers fold with ||, so a single field that is set, or a single range that isn't open,
    // makes the whole rule count as one about own video. They are generic because the fields
    // differ in type.
    const auto asks = [](const auto&... fields) { return (dyn_is_set(fields) || ...); };
    const auto limits = [](const auto&... ranges) { return (!dyn_range(ranges).is_open() || ...); };
    return limits(conds.cond_range_sec_since_start, conds.cond_range_packet_loss_pct,
                  conds.cond_range_target_total_bitrate, conds.cond_range_short_term_rtt,
                  conds.cond_range_long_term_rtt, conds.cond_range_avg_target_bitrate,
                  conds.cond_range_ema_packet_loss_pct, conds.cond_range_ema_rtt, conds.cond_range_ul_bwe,
                  conds.cond_range_ul_bwe_div_by_ceiling) ||
           asks(conds.cond_platform_mask, conds.cond_ongoing_all_ltrp, conds.cond_low_quality_vid_mode,
                conds.cond_peer_platform_mask, conds.cond_codec_type, conds.cond_congestion_signal_mask,
                conds.cond_battery_low_threshold, conds.cond_battery_drop_threshold, conds.cond_in_congestion);
}

// The conditions are joined with &&, so the first that fails settles it. Target and RTT are tested
// with a hysteresis, for which they also get what this rule remembers from earlier passes;
// `memory` is just read here and updated afterwards by the caller.
bool holds(const ko_vid_rc_dyn_conditions& conds, const downlink_state& state, const dyn_rule_memory& memory)
{
    // The roles are swapped throughout: cond_net_medium is compared with this constant, while
    // cond_peer_net_medium and cond_range_peer_screen_w are compared with the network and the
    // screen of this client.
    constexpr ko_network_medium server_medium = kNetworkMediumWifi;  // seen from the server, this client is the peer
    return !asks_for_own_video(conds) && dyn_range(conds.cond_range_gcall_size).holds(state.call.connected_count) &&
           dyn_range(conds.cond_range_target_bitrate, conds.cond_bitrate_hysteresis, memory).holds(state.target) &&
           dyn_range(conds.cond_range_rtt, conds.cond_rtt_hysteresis, memory).holds_known(state.rtt_ms) &&
           dyn_range(conds.cond_range_dl_bwe).holds(state.estimate) &&
           holds_share(conds.cond_range_dl_bwe_div_by_ceiling, state.estimate, state.ceiling) &&
           holds_share(conds.cond_range_tgt_br_div_by_ceiling, state.target, state.ceiling) &&
           dyn_range(conds.cond_range_remb_minus_peer_rx_br).holds(state.remote_minus_received) &&
           dyn_range(conds.cond_range_remb_div_by_peer_rx_br).holds(state.remote_by_received) &&
           dyn_range(conds.cond_range_peer_screen_w).holds(ko_system_context_get_screen_size().width) &&
           dyn_equals(conds.cond_net_medium, server_medium) &&
           dyn_equals(conds.cond_peer_net_medium, state.call.network_medium) &&
           dyn_equals(conds.cond_encoding_doc_screen_sharing, state.call.shares_document) &&
           dyn_equals(conds.cond_screen_share_receiver, state.call.receives_screen);
}

// Joins three sources: the state of the call, the link statistics of the session and the report.
// When the first fails, `out` is incomplete and the caller must drop it.
pj_status_t find_state(const sfu_step& step, const rc_rtcp_report& report, downlink_state* out)
{
    if (const pj_status_t status = rc_state_update_from_rr(step.context, &out->call))
        return status;
    ko_trov_mcs_stats links;
    ko_trov_mcs_get_stats(step.session, &links);
    // Target and estimate get the same number here, so conditions on either one test the same
    // rate. The max() comes before the cast because -1 would otherwise turn into 4294967295.
    out->target = out->estimate = static_cast<uint32_t>(std::max(links.downlink.combined.last, 0));
    out->ceiling = ko_trov_mcs_get_ceiling(step.session, false);
    // Integer division drops the rest: a mean of 45900 gives 45, and anything below 1000 gives 0.
    out->rtt_ms = report.rtt.mean / 1000;
    // Floats let the difference go below zero. With 300000 from the other side and 500000
    // received, the difference is -200000 and the quotient 0.6; with nothing received the quotient
    // is set to 0 instead of dividing by zero.
    const auto remote = static_cast<float>(report.remote_estimate);
    const auto received = static_cast<float>(report.peer_video_rx_rate);
    out->remote_minus_received = remote - received;
    out->remote_by_received = received > 0 ? remote / received : 0;
    return PJ_SUCCESS;
}

void log_change(std::span<const vid_rc_dyn_rule> rules, const voip_param_evaluation& evaluation,
                const downlink_state& state)
{
    // local_net is the constant that stands for the server's side, and peer_net is the network of
    // this client, matching the swapped roles in holds().
    PJ_LOG(3, SENDER, "%s status used: tgt_br: %u, rtt: %d, local_net: %d, peer_net: %d, group_size: %u", LABEL,
           state.target, state.rtt_ms, kNetworkMediumWifi, state.call.network_medium, state.call.connected_count);
    vid_rc_dyn_log_applied_rules(rules, evaluation, LABEL);
}

}  // namespace

// Has to run after the rules, since it overwrites what they may have set in these fields.
void set_downlink_limits(const ko_media_control_params& params, bool has_peers, ko_vid_rc_params* out)
{
    // Without enough peers both bounds stay as the video parameters and their rules left them; the
    // three fields below are replaced in either case.
    if (has_peers) {
        out->max_target_bitrate = static_cast<int32_t>(params.downlink_max_target_bitrate);
        out->min_target_bitrate = static_cast<int32_t>(params.downlink_min_target_bitrate);
    }
    out->video_rc_policy = params.dl_bwe_combine_policy;
    out->cc_bwe_slow_ramp_up_ceiling_mode = params.cc_bwe_slow_ramp_up_ceiling_mode_dl;
    out->receive_side_congestion_drop_pct = params.receive_side_congestion_drop_pct_dl;
}

// One pass over the rules. A failure to find the state returns before anything is stored, so the
// estimator goes on with the parameters of the former pass.
pj_status_t evaluate_downlink_rules(const sfu_step& step, const rc_rtcp_report& report)
{
    downlink_state state;
    if (const pj_status_t status = find_state(step, report, &state))
        return status;

    // Each pass starts from a copy of the configured values, not from the former result, so a rule
    // that is no longer applied leaves no trace in the parameters.
    ko_vid_rc_params params = step.params.vid_rc;
    const std::span rules(step.params.vid_rc_dyn, step.params.vid_rc_dyn_count);
    voip_param_evaluation evaluation;
    for (size_t i = 0; i < rules.size(); i++) {
        const ko_vid_rc_dyn_conditions& conds = rules[i].conds;
        // Memory belongs to a rule by its index, so the order of the rules must stay the same
        // between passes and their count within KO_MAX_VID_RC_DYN_RULES.
        dyn_rule_memory& memory = step.controller.downlink->rules[i];
        // holds() is evaluated before dyn_settle() runs, so it sees the memory as the former pass
        // left it.
        if (dyn_settle(&memory, holds(conds, state, memory), conds.cond_permanent_if_matched))
            vid_rc_dyn_apply_rule_values(rules, i, &params, &evaluation);
    }
    // With 3 connected the bounds of the downlink apply, with 2 they don't.
    set_downlink_limits(step.sfu.mcs_params, group_call_connected_count(step.group) > 2, &params);
    // Compares with the former parameters and so must come before they are overwritten below.
    if (vid_rc_dyn_log_param_changes(step.controller.downlink->params, params))
        log_change(rules, evaluation, state);
    // Assigned in place: the estimator was given the address of this object when it was created,
    // and would miss a replacement elsewhere.
    step.controller.downlink->params = params;
    return PJ_SUCCESS;
}

// Sets no encoder rate itself: it gathers a fresh report on the downlink and lets the rules turn
// it into parameters for the estimator. Without a step to work on it gives PJ_EBUG, and a failed
// report leaves the parameters untouched.
pj_status_t ko_trov_sfu_vid_rate_control_update_audio_video_encode_bitrate(ko_system_context* context)
{
    const std::optional step = begin_sfu_step(context);
    if (!step)
        return PJ_EBUG;
    rc_rtcp_report report;
    if (const pj_status_t status =
            ko_trov_sfu_get_update_rc_data_for_group_call_downlink_sender_bwe(context, &report)) {
        PJ_LOG(1, SENDER, "%s error: %d", __func__, status);
        return status;
    }
    return evaluate_downlink_rules(*step, report);
}
