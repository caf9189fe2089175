/// The dynamic rules of the own voice: which apply, and what they make of its parameters.

#include <algorithm>

#include <ko/participant_list.h>
#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/time.h>
#include <pjmedia/congestion_check.h>
#include <pjmedia/jbuf_terms.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/rate_control_state.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/vid_rate_control.h>

#include "audio_control_state.h"

namespace {

// Holds every configured rule against the state of the call and writes the values of those that
// apply into the voice parameters. The figures are gathered once, before the loop, so the rules
// compare the same numbers; only the congestion check goes back to the context. Each rule keeps
// its own averages and match state in the rate control, found by the rule's index. For each rule
// the averages move first, then the conditions are tested, then the outcome is settled, and only
// after that are values applied.
constexpr char SENDER[] = "ko_rate_control";

/// Milliseconds; the longest of all peers' sound.
struct jitter_delays {
    int32_t average = 0;
    int32_t last = 0;
};

// Both figures stay 0 when no peer has a readable audio stream, so the delay conditions then see 0
// and not a special mark for "unknown".
jitter_delays get_combined_jbuf_rc_stats(ko_group_call* group)
{
    jitter_delays longest;
    for (const ko_participant_snapshot& peer : ko_participants_of(group)) {
        // The order matters: the media of a peer is followed only once it is known to be connected
        // and not the own side.
        if (peer.is_self || !peer.is_connected || !peer.media->audio_stream)
            continue;
        pjmedia_jbuf_state state;
        // One peer without statistics is left out and the others still count.
        if (pjmedia_stream_get_jbuf_state(peer.media->audio_stream, &state) != PJ_SUCCESS) {
            PJ_LOG(3, SENDER, "get_combined_jbuf_rc_stats: can not obtain jbuf stats for '%s'", peer.log_text);
            continue;
        }
        // The two maxima are independent and may come from different peers: delays of 40 average,
        // 90 last and 60 average, 50 last give 60 and 90.
        longest.average = std::max(longest.average, state.delay.mean);
        longest.last = std::max(longest.last, state.delay.last);
    }
    return longest;
}

/// What the conditions are compared with.
struct audio_situation {
    // Held by reference, so the situation must not outlive the statistics and the control it was
    // built from.
    const rc_combined_stats& stats;
    const ko_rate_control& control;
    rc_call_state call = {};
    jitter_delays delays = {};
    uint32_t tx_loss = 0;  ///< percent
    uint32_t rtt_ms = 0;
    uint32_t total_target = 0;
    uint32_t estimate = 0;
    uint32_t age_sec = 0;
    uint32_t pip_ms = 0;
};

uint32_t ms_since(const pj_timestamp& start)
{
    // A start of 0 means that nothing has begun. Without this test the result would be the time
    // since the clock's zero.
    return start.u64 ? pj_msec_since(start) : 0;
}

audio_situation look_around(ko_system_context* context, const ko_rate_control& control, uint32_t total_target,
                            const rc_combined_stats& stats)
{
    const call_media_state& media = *ko_system_context_get_call_media(context);
    audio_situation now = {.stats = stats, .control = control};
    // Has to come before the picture-in-picture time is worked out below, which reads the call
    // state filled in here.
    rc_state_update_from_rr(context, &now.call);
    now.delays = get_combined_jbuf_rc_stats(ko_system_context_get_group_call(context));
    const bool is_smoothed = ko_system_context_get_voip_params(context)->media.use_ema_plr_for_rc_dyn;
    // The choice affects every rule's condition on sent loss, and also the samples that feed each
    // rule's own average of it.
    now.tx_loss = is_smoothed ? control.smoothed_loss : stats.loss_percent;
    // A negative value is raised to 0 first, since the unsigned cast would turn it into a huge
    // time. The division drops the rest: 45900 gives 45, and anything below 1000 gives 0.
    now.rtt_ms = static_cast<uint32_t>(std::max(stats.rtt.last, 0)) / 1000;
    now.total_target = total_target;
    now.estimate = sender_bwe_get_last_target(media.sender_bwe[KO_SENDER_BWE_AUDIO]);
    now.age_sec = ms_since(stats.stat_start) / 1000;
    now.pip_ms = now.call.is_in_pip ? ms_since(now.call.pip_since) : 0;
    return now;
}

/// As the reports about the first own video stream tell it; a set condition fails where there is none.
bool check_congestion(ko_system_context* context, const ko_rc_dyn_conditions& conds, const audio_situation& now)
{
    // A rule that doesn't ask about congestion passes here, before any stream is looked at or a
    // report collected.
    if (!dyn_is_set(conds.cond_congestion_signal_mask))
        return true;
    ko_group_call* group = ko_system_context_get_group_call(context);
    const participant_media* self = group_call_self_media(group);
    const ko_call_info_view call = call_info_of(context);
    // The check is meant for a direct call between two: a group call or SFU mode fails the
    // condition just as a missing video stream does.
    if (!self || !self->vid_stream_slot[0].vid_stream || !self->vid_stream_slot[0].rate_control || call.is_group_call ||
        ko_system_context_get_call_media(context)->sfu_mode)
        return false;
    rc_rtcp_report report;
    // Failing to collect a report doesn't fail the condition. The check then gets a null report
    // and still has the round-trip time to go by.
    const bool has_report =
        rc_collect_stream_stats(context, group_call_snapshot_peer(group), &report, nullptr) == PJ_SUCCESS;
    return rc_rtt_congestion_check(
               vrc_get_config(self->vid_stream_slot[0].rate_control), has_report ? &report : nullptr, now.rtt_ms,
               static_cast<uint32_t>(conds.cond_congestion_signal_mask), &conds.cond_param_for_congestion)
        .is_congested;
}

// Runs at each evaluation, whether or not the rule goes on to match, so the averages miss no
// sample when a later test fails early. Both loss averages are always fed; those of round-trip
// time and last delay move only if the rule bounds them, and otherwise keep their old value.
void update_averages(const ko_rc_dyn_conditions& conds, const audio_situation& now, rc_dyn_rule_state* state)
{
    const auto is_asked_for = [](const int32_t(&bounds)[2]) { return !dyn_range(bounds).is_open(); };
    dyn_average(&state->tx_loss, conds.cond_packet_loss_pct_ema_alpha, static_cast<float>(now.tx_loss));
    dyn_average(&state->rx_loss, conds.cond_packet_rx_loss_pct_ema_alpha,
                static_cast<float>(now.stats.local_loss_percent));
    if (is_asked_for(conds.cond_range_ema_rtt))
        dyn_average(&state->rtt, conds.cond_rtt_ema_alpha, static_cast<float>(now.rtt_ms));
    if (is_asked_for(conds.cond_range_ema_jb_last_delay))
        dyn_average(&state->last_delay, conds.cond_jb_last_delay_ema_alpha, static_cast<float>(now.delays.last));
}

// One loss step serves both directions, and one delay step both the average and the last delay.
// The ranges that get a step also get the rule's state, so their outcome can depend on whether the
// rule held before. The loss run and the averages are compared without a step.
bool network_matches(const ko_rc_dyn_conditions& conds, const audio_situation& now, const rc_dyn_rule_state& state)
{
    const int32_t loss_step = conds.cond_packet_loss_hysteresis;
    const int32_t delay_step = conds.cond_jb_delay_hysteresis;
    return dyn_range(conds.cond_range_packet_loss_pct, loss_step, state).holds(now.tx_loss) &&
           dyn_range(conds.cond_range_rx_packet_loss_pct, loss_step, state).holds(now.stats.local_loss_percent) &&
           dyn_range(conds.cond_range_rtt, conds.cond_rtt_hysteresis, state).holds_known(now.rtt_ms) &&
           dyn_range(conds.cond_range_jb_avg_delay, delay_step, state).holds(now.delays.average) &&
           dyn_range(conds.cond_range_jb_last_delay, delay_step, state).holds(now.delays.last) &&
           dyn_range(conds.cond_range_avg_loss_count).holds(now.control.average_loss_run) &&
           dyn_range(conds.cond_range_ema_packet_loss_pct).holds(state.tx_loss.value) &&
           dyn_range(conds.cond_range_ema_rx_packet_loss_pct).holds(state.rx_loss.value) &&
           dyn_range(conds.cond_range_ema_rtt).holds_known(state.rtt.value) &&
           dyn_range(conds.cond_range_ema_jb_last_delay).holds(state.last_delay.value);
}

bool rates_match(const ko_rc_dyn_conditions& conds, const audio_situation& now, const rc_dyn_rule_state& state)
{
    // Two estimates are tested: the sender's current one, without a step, and the one that the
    // rate control kept, with hysteresis.
    return dyn_range(conds.cond_range_target_total_bitrate, conds.cond_total_bitrate_hysteresis, state)
               .holds(now.total_target) &&
           dyn_range(conds.cond_range_bwe).holds(now.estimate) &&
           dyn_range(conds.cond_range_tx_bwe, conds.cond_tx_bwe_hysteresis, state).holds(now.control.last_estimate);
}

bool call_matches(const ko_rc_dyn_conditions& conds, const audio_situation& now)
{
    // An unset mask accepts any platform. A set one needs the bit: mask 6 accepts bit 4 (6 & 4 =
    // 4) but not bit 1 (6 & 1 = 0).
    const auto has_bit = [](int32_t mask, uint32_t bit) {
        return !dyn_is_set(mask) || (static_cast<uint32_t>(mask) & bit) != 0;
    };
    // Conditions about the call itself need no state and have no hysteresis. The
    // picture-in-picture test asks for the mode as well as the time, because the time reads 0
    // outside the mode too.
    return dyn_range(conds.cond_range_sec_since_start).holds(now.age_sec) &&
           dyn_range(conds.cond_range_gcall_size).holds(now.call.connected_count) &&
           dyn_equals(conds.cond_net_medium, now.call.network_medium) &&
           dyn_equals(conds.cond_peer_net_medium, now.call.peer_network_medium) &&
           has_bit(conds.cond_platform_mask, DYN_OWN_PLATFORM_BIT) &&
           has_bit(conds.cond_peer_platform_mask, dyn_platform_bit(now.call.peer_platform)) &&
           (!dyn_is_set(conds.cond_pip_threshold_ms) ||
            (now.call.is_in_pip && now.pip_ms >= conds.cond_pip_threshold_ms));
}

void log_situation(const audio_situation& now)
{
    PJ_LOG(3, SENDER,
           "rc_dyn status used: packet_loss [tx: %d, rx: %d], target_total_bitrate: %d, rtt: %d, jb_delay [avg: %d, "
           "last: %d], local_net_medium: %d, peer_net_medium: %d, platform_id: %d, peer_platform_id: %d, "
           "gcall_size: %d, curr_bwe: %d",
           now.tx_loss, now.stats.local_loss_percent, now.total_target, now.rtt_ms, now.delays.average, now.delays.last,
           now.call.network_medium, now.call.peer_network_medium, DYN_OWN_PLATFORM, now.call.peer_platform,
           now.call.connected_count, now.estimate);
}

}  // namespace

void evaluate_aud_rc_dyn_rules(ko_system_context* context, uint32_t total_target, const rc_combined_stats& stats,
                               ko_rc_params* out)
{
    const ko_media_params& params = ko_system_context_get_voip_params(context)->media;
    // The count is cut to the capacity of the array, so a larger configured number can't make the
    // span run past its end.
    const std::span<const rc_dyn_rule> rules(params.rc_dyn,
                                             std::min<size_t>(params.rc_dyn_count, std::size(params.rc_dyn)));
    ko_rate_control* control = aud_rc_of(context);
    // Without a rate control there is nowhere to keep rule state, so the output stays as the
    // caller passed it.
    if (!control)
        return;
    // Changes made to the parameters before this call are still logged when there are no rules.
    if (rules.empty()) {
        rc_dyn_log_param_changes(control->params, *out);
        return;
    }

    const audio_situation now = look_around(context, *control, total_target, stats);
    voip_param_evaluation evaluation;
    for (size_t i = 0; i < rules.size(); i++) {
        const ko_rc_dyn_conditions& conds = rules[i].conds;
        // State belongs to the index, not to the rule's content: reordering the rules while a
        // control lives would hand one rule the averages and match state of another.
        rc_dyn_rule_state* state = &control->rules[i];
        // This only warns; the rule is still evaluated like the others.
        if (dyn_has_no_conditions(&conds, get_voip_param_registry()->rc_conditions))
            PJ_LOG(2, SENDER, "No condition(s) defined in audio rule %zu", i);
        update_averages(conds, now, state);
        // Evaluation stops at the first group that fails. The congestion check stands last because
        // it may have to collect stream statistics.
        const bool matches = network_matches(conds, now, *state) && rates_match(conds, now, *state) &&
                             call_matches(conds, now) && check_congestion(context, conds, now);
        // Called for a failed match too, as the state must learn of both outcomes. Its result, not
        // the raw match, decides whether the values are applied.
        if (dyn_settle(state, matches, conds.cond_permanent_if_matched))
            rc_dyn_apply_rule_values(rules, i, out, &evaluation);
    }
    // The situation and the applied rules are logged only if the parameters changed, which keeps
    // steady evaluations quiet.
    if (rc_dyn_log_param_changes(control->params, *out)) {
        log_situation(now);
        rc_dyn_log_applied_rules(rules, evaluation, "rc_dyn");
    }
}
