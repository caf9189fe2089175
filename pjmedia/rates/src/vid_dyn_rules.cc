/// The dynamic rules of the video rate control.

#include <optional>

#include <ko/params/media.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/congestion_check.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/loss_recovery.h>
#include <pjmedia/stream.h>
#include <pjmedia/vid_stream.h>

#include "vrc_step.h"

namespace {

constexpr char const* SENDER = VRC_SENDER;

/// What the rules ask for, gathered once for all of them.
struct rule_inputs {
    const vrc_step& step;
    const ko_vid_rate_control& control;
    const rc_call_state& call;
    const rc_rtcp_report* report;
    bool is_group_mode = false;
    uint32_t sec_since_start = 0;
    int32_t target = 0;
    int32_t total_target = 0;
    uint32_t rtt_ms = 0;
    int32_t loss_percent = 0;
    int32_t ceiling = 0;
    int32_t audio_loss_average = 0;
    bool audio_in_trouble = false;
    plrh_rtt_stats rtt_stats;
    uint32_t codec = 0;
    int32_t peer_medium = 0;
    uint32_t pip_ms = 0;
    mutable std::optional<int32_t> estimate;  ///< found when the first rule wants it
};

int32_t find_ceiling(const vrc_step& step)
{
    sender_bwe* estimator = step.estimator;
    if (step.is_group_mode()) {
        ko_trov_mcs* session = step.stream ? pjmedia_vid_stream_get_trov_media_control_session(step.stream) : nullptr;
        estimator = session ? ko_trov_mcs_get_estimators(session).uplink : nullptr;
    }
    int32_t ceiling = 0;
    if (estimator)
        sender_bwe_get_estimate_info(estimator, &ceiling, nullptr);
    return ceiling;
}

rule_inputs gather_inputs(const vrc_step& step, int32_t target, uint32_t rtt_ms, int32_t loss_percent)
{
    constexpr int32_t NO_AUDIO_LOSS = -10;
    const ko_vid_rate_control& control = *step.rate_control;
    const rc_rtcp_report* report = step.report;
    rule_inputs in{
        .step = step, .control = control, .call = *step.state, .report = report, .rtt_stats = {}, .estimate = {}};
    const pj_timestamp now = pj_now();
    in.is_group_mode = step.is_group_mode();
    if (report && report->stat_start.u64 && !in.is_group_mode)
        in.sec_since_start = pj_elapsed_msec(&report->stat_start, &now) / 1000;
    in.target = target;
    in.total_target = target + (report ? static_cast<int32_t>(report->audio_target) : 0);
    in.rtt_ms = rtt_ms;
    in.loss_percent = loss_percent;
    in.ceiling = find_ceiling(step);
    const ema_filter& audio_loss = control.audio_issues.loss;
    in.audio_loss_average =
        rtcp_ema_filter_is_valid(audio_loss) ? static_cast<int32_t>(audio_loss.value) : NO_AUDIO_LOSS;
    in.audio_in_trouble = vrc_has_audio_issue(&control);
    in.rtt_stats = plrh_get_rtt_stats(control.losses);
    in.codec = step.stream ? vid_codec_fourcc_to_bit(step.format.id) : 0;
    in.peer_medium = in.is_group_mode ? kNetworkMediumWifi : step.state->peer_network_medium;
    if (step.state->is_in_pip)
        in.pip_ms = pj_elapsed_msec(&step.state->pip_since, &now);
    return in;
}

int32_t estimate_of(const rule_inputs& in)
{
    if (!in.estimate)
        in.estimate =
            in.is_group_mode ? in.target : static_cast<int32_t>(sender_bwe_get_target_bitrate(in.step.estimator));
    return *in.estimate;
}

// ---- conditions; one that isn't set holds ----

bool is_in_set(uint32_t mask, uint32_t bit)
{
    return !dyn_is_set(mask) || (mask & bit);
}

bool rates_hold(const ko_vid_rc_dyn_conditions& conds, const rule_inputs& in, const vid_rc_dyn_rule_state& memory)
{
    const dyn_range estimates(conds.cond_range_bwe);
    const auto ceiling = static_cast<float>(in.ceiling);
    return dyn_range(conds.cond_range_target_bitrate, conds.cond_bitrate_hysteresis, memory).holds(in.target) &&
           dyn_range(conds.cond_range_target_total_bitrate, conds.cond_total_bitrate_hysteresis, memory)
               .holds(in.total_target) &&
           dyn_range(conds.cond_range_avg_target_bitrate).holds(in.control.targets.mean) &&
           (estimates.is_open() || estimates.holds(estimate_of(in))) && dyn_range(conds.cond_range_dl_bwe).is_open() &&
           dyn_range(conds.cond_range_dl_bwe_div_by_ceiling).is_open() &&
           (dyn_range(conds.cond_range_tgt_br_div_by_ceiling).is_open() ||
            (in.ceiling > 0 &&
             dyn_range(conds.cond_range_tgt_br_div_by_ceiling).holds(static_cast<float>(in.total_target) / ceiling)));
}

bool uplink_holds(const ko_vid_rc_dyn_conditions& conds, const rule_inputs& in)
{
    const dyn_range estimates(conds.cond_range_ul_bwe), shares(conds.cond_range_ul_bwe_div_by_ceiling);
    if (estimates.is_open() && shares.is_open())
        return true;
    if (!in.is_group_mode || !in.report)
        return false;
    const uint32_t estimate = in.report->sfu.uplink_estimate;
    return estimates.holds(estimate) &&
           (shares.is_open() ||
            (in.ceiling >= 1 && shares.holds(static_cast<float>(estimate) / static_cast<float>(in.ceiling))));
}

bool remote_estimate_holds(const ko_vid_rc_dyn_conditions& conds, const rule_inputs& in)
{
    const dyn_range above(conds.cond_range_remb_minus_peer_rx_br), ratios(conds.cond_range_remb_div_by_peer_rx_br);
    if (above.is_open() && ratios.is_open())
        return true;
    if (!in.report)
        return false;
    const auto estimate = static_cast<float>(in.report->remote_estimate);
    const auto received = static_cast<float>(in.report->peer_video_rx_rate);
    return above.holds(estimate - received) && ratios.holds(received > 0 ? estimate / received : 0);
}

bool path_holds(const ko_vid_rc_dyn_conditions& conds, const rule_inputs& in, const vid_rc_dyn_rule_state& memory)
{
    return dyn_range(conds.cond_range_packet_loss_pct, conds.cond_packet_loss_hysteresis, memory)
               .holds(in.loss_percent) &&
           dyn_range(conds.cond_range_rtt, conds.cond_rtt_hysteresis, memory).holds_known(in.rtt_ms) &&
           dyn_range(conds.cond_range_short_term_rtt).holds(in.rtt_stats.short_term) &&
           dyn_range(conds.cond_range_long_term_rtt).holds(in.rtt_stats.long_term) &&
           dyn_range(conds.cond_range_ema_rtt).holds(memory.rtt.value) &&
           dyn_range(conds.cond_range_ema_packet_loss_pct).holds(memory.loss.value) &&
           dyn_range(conds.cond_range_aud_plr_ema).holds(in.audio_loss_average) &&
           dyn_equals(conds.cond_net_medium, in.call.network_medium) &&
           dyn_equals(conds.cond_peer_net_medium, in.peer_medium) &&
           dyn_equals(conds.cond_in_congestion, in.rtt_stats.is_congested) &&
           dyn_equals(conds.cond_audio_in_trouble, in.audio_in_trouble) &&
           dyn_equals(conds.cond_plr_type, in.report ? in.report->loss_spread : 0);
}

bool codecs_hold(const ko_vid_rc_dyn_conditions& conds, const rule_inputs& in)
{
    return !dyn_is_set(conds.cond_codec_scheme) &&
           (!dyn_is_set(conds.cond_codecs_contain_only) || !(in.call.codec_mask & ~conds.cond_codecs_contain_only)) &&
           is_in_set(conds.cond_codecs_contain_any, in.call.codec_mask) &&
           dyn_equals(conds.cond_codec_type, in.codec) &&
           dyn_equals(conds.cond_ongoing_all_ltrp, in.call.has_active_ltr);
}

bool peer_platform_holds(int32_t mask, const rule_inputs& in)
{
    if (!dyn_is_set(mask))
        return true;
    return in.report ? static_cast<uint32_t>(mask) & dyn_platform_bit(in.report->peer_platform)
                     : in.step.params->vid_rc.enable_peer_platform_fix == 0;
}

bool has_low_battery(int32_t threshold, const rc_call_state& call)
{
    return call.battery_level > 0 && call.battery_level <= static_cast<float>(threshold);
}

bool loses_battery(int32_t threshold, const rc_call_state& call)
{
    return call.battery_drop_per_min >= static_cast<float>(threshold);
}

bool devices_hold(const ko_vid_rc_dyn_conditions& conds, const rule_inputs& in)
{
    constexpr int32_t MAX_CLASS = 31;
    const int32_t own_class = in.call.device_class;
    const uint32_t class_bit = own_class > 0 && own_class <= MAX_CLASS ? 1U << own_class : 0;
    return dyn_range(conds.cond_range_peer_screen_w).holds(in.call.peer_screen_width) &&
           dyn_range(conds.cond_range_peer_device_class).holds(in.call.peer_device_class) &&
           is_in_set(static_cast<uint32_t>(conds.cond_platform_mask), DYN_OWN_PLATFORM_BIT) &&
           peer_platform_holds(conds.cond_peer_platform_mask, in) &&
           is_in_set(static_cast<uint32_t>(conds.cond_device_class_mask), class_bit) &&
           (!dyn_is_set(conds.cond_battery_low_threshold) ||
            has_low_battery(conds.cond_battery_low_threshold, in.call)) &&
           (!dyn_is_set(conds.cond_battery_drop_threshold) ||
            loses_battery(conds.cond_battery_drop_threshold, in.call));
}

bool call_holds(const ko_vid_rc_dyn_conditions& conds, const rule_inputs& in)
{
    constexpr int32_t BY_QUALITY_MANAGER = 1, BY_GROUP = 2;
    const auto is_low = [&conds](bool wanted, int32_t by) {
        return conds.cond_low_quality_vid_mode == (wanted ? by : 0);
    };
    return dyn_range(conds.cond_range_sec_since_start).holds(in.sec_since_start) &&
           dyn_range(conds.cond_range_gcall_size).holds(in.call.connected_count) &&
           (!dyn_is_set(conds.cond_low_quality_vid_mode) ||
            is_low(in.control.vqm_wants_low_quality, BY_QUALITY_MANAGER) ||
            is_low(in.control.group_wants_low_quality, BY_GROUP)) &&
           dyn_equals(conds.cond_after_simulcast_schedule, in.report && in.report->sfu.after_simulcast_schedule) &&
           dyn_equals(conds.cond_pure_1x1_call, in.call.is_one_to_one) &&
           dyn_equals(conds.cond_encoding_doc_screen_sharing, in.call.shares_document) &&
           dyn_equals(conds.cond_screen_share_receiver, in.call.receives_screen) &&
           dyn_equals(conds.cond_video_quality_mode, 0) &&  // nothing sets one
           (!dyn_is_set(conds.cond_peer_aqs) || (in.report && conds.cond_peer_aqs == in.report->peer_audio_quality)) &&
           (!dyn_is_set(conds.cond_pip_threshold_ms) ||
            (in.call.is_in_pip && in.pip_ms >= conds.cond_pip_threshold_ms));
}

bool congestion_holds(const ko_vid_rc_dyn_conditions& conds, const rule_inputs& in)
{
    if (!dyn_is_set(conds.cond_congestion_signal_mask))
        return true;
    return in.step.stream && !in.call.is_group_of_more_than_two &&
           vrc_check_congestion_signal(&in.control, in.report, in.step.stream, in.rtt_ms,
                                       static_cast<uint32_t>(conds.cond_congestion_signal_mask),
                                       conds.cond_param_for_congestion);
}

bool matches(const ko_vid_rc_dyn_conditions& conds, const rule_inputs& in, const vid_rc_dyn_rule_state& memory)
{
    return call_holds(conds, in) && rates_hold(conds, in, memory) && uplink_holds(conds, in) &&
           remote_estimate_holds(conds, in) && path_holds(conds, in, memory) && codecs_hold(conds, in) &&
           devices_hold(conds, in) && congestion_holds(conds, in);
}

// ---- what becomes of them ----

void update_averages(const ko_vid_rc_dyn_conditions& conds, const rule_inputs& in, vid_rc_dyn_rule_state* memory)
{
    if (!dyn_range(conds.cond_range_ema_rtt).is_open())
        dyn_average(&memory->rtt, conds.cond_rtt_ema_alpha, static_cast<float>(in.rtt_ms));
    if (!dyn_range(conds.cond_range_ema_packet_loss_pct).is_open())
        dyn_average(&memory->loss, conds.cond_packet_loss_pct_ema_alpha, static_cast<float>(in.loss_percent));
}

/// The call's codecs are those for which the rule has a scheme.
bool has_scheme_codecs(const ko_vid_rc_dyn_conditions& conds, uint32_t codecs)
{
    const bool asks_only = dyn_is_set(conds.cond_codecs_contain_only),
               asks_any = dyn_is_set(conds.cond_codecs_contain_any);
    return (!asks_only && !asks_any) || (asks_only && !(codecs & ~conds.cond_codecs_contain_only)) ||
           (asks_any && (codecs & conds.cond_codecs_contain_any));
}

void add_signals(const ko_vid_rc_dyn_conditions& conds, const rule_inputs& in, bool is_kept, vrc_rule_signals* signals)
{
    signals->codec_scheme |=
        dyn_is_set(conds.cond_codec_scheme) && (is_kept || has_scheme_codecs(conds, in.call.codec_mask));
    signals->low_battery |= dyn_is_set(conds.cond_battery_low_threshold) &&
                            (is_kept || has_low_battery(conds.cond_battery_low_threshold, in.call));
    signals->battery_drop |= dyn_is_set(conds.cond_battery_drop_threshold) &&
                             (is_kept || loses_battery(conds.cond_battery_drop_threshold, in.call));
}

void log_situation(const rule_inputs& in)
{
    const rc_call_state& call = in.call;
    const pjmedia_stream* audio = in.step.audio_stream;
    PJ_LOG(3, SENDER,
           "vid_rc_dyn status used: pl: %d, tgt_br: %d, rtt: %u, local_net: %d, peer_net: %d, vcodec: %u, battery "
           "[pct: %g, drop_p_m: %g, chg %d], platform: %d, peer_platform: %d, peer screen: %uw x %uh, group_size: %u, "
           "low_q_vid_mode(vqm/bwa): %d/%d, speaker_status: %d, speaker_level: %d, ongoing_all_ltrp: %d, rtt_ratio: "
           "%d/%d(congestion: %d), bwe: %d, audio_trouble: %d, doc_screen_share: %d, vid_quality_mode: %d, "
           "peer_device_class: %d, time_in_pip_mode: %u",
           in.loss_percent, in.target, in.rtt_ms, call.network_medium, in.peer_medium, in.codec, call.battery_level,
           call.battery_drop_per_min, call.is_charging, DYN_OWN_PLATFORM, in.report ? in.report->peer_platform : 0,
           call.peer_screen_width, call.peer_screen_height, call.connected_count, in.control.vqm_wants_low_quality,
           in.control.group_wants_low_quality, audio ? pjmedia_stream_get_speaker_status(audio) : 0,
           audio ? pjmedia_stream_get_audio_level(audio) : 0, call.has_active_ltr, in.rtt_stats.short_term,
           in.rtt_stats.long_term, in.rtt_stats.is_congested, in.estimate.value_or(-1), in.audio_in_trouble,
           call.shares_document, 0, call.peer_device_class, in.pip_ms);
}

}  // namespace

vrc_rule_signals evaluate_vid_rc_dyn_rules(const vrc_step& step, int32_t target, uint32_t rtt_ms, int32_t loss_percent,
                                           ko_vid_rc_params* config)
{
    ko_vid_rate_control& control = *step.rate_control;
    running_stat_add(&control.targets, target);
    const rule_inputs in = gather_inputs(step, target, rtt_ms, loss_percent);
    const std::span<const vid_rc_dyn_rule> rules(
        step.params->vid_rc_dyn, std::min<size_t>(step.params->vid_rc_dyn_count, KO_MAX_VID_RC_DYN_RULES));
    const auto fields = get_voip_param_registry()->vid_rc_conditions;
    vrc_rule_signals signals;
    voip_param_evaluation evaluation;
    for (size_t i = 0; i < rules.size(); i++) {
        const ko_vid_rc_dyn_conditions& conds = rules[i].conds;
        vid_rc_dyn_rule_state& memory = control.rule_states[i];
        if (dyn_has_no_conditions(&conds, fields))
            PJ_LOG(2, SENDER, "No condition(s) defined in video rule %zu", i);
        update_averages(conds, in, &memory);
        const bool applies = dyn_settle(&memory, matches(conds, in, memory), conds.cond_permanent_if_matched);
        add_signals(conds, in, dyn_is_kept(memory, conds.cond_permanent_if_matched), &signals);
        if (applies)
            vid_rc_dyn_apply_rule_values(rules, i, config, &evaluation);
    }
    if (vid_rc_dyn_log_param_changes(control.config, *config)) {
        log_situation(in);
        vid_rc_dyn_log_applied_rules(rules, evaluation, "vid_rc_dyn");
    }
    return signals;
}

bool vrc_check_congestion_signal(const ko_vid_rate_control* rate_control, const rc_rtcp_report* report,
                                 const pjmedia_vid_stream* stream, uint32_t rtt_ms, uint32_t signals,
                                 const ko_congestion_thresholds& thresholds)
{
    if (!rate_control || !stream || !dyn_is_set(signals)) {
        pj_invalid_arg();
        return false;
    }
    return rc_rtt_congestion_check(rate_control->config, report, rtt_ms, signals, &thresholds).is_congested;
}
