/// Columns about the bandwidth: what was found before media flowed, and how the estimators of the sender went on.

#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/afb_module.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/vid_stream.h>

#include "reports/columns.h"

using enum fs_column;

namespace {

// Reports what is known of the bandwidth, from the first probing to the estimates made while media
// flows. The initial figures come from one of two probes, and the one-sided probe has precedence
// if it was used. Later figures come from the sender's estimators or from the estimates exchanged
// with the peer, depending on the call's parameters. Further columns set freezes and jitter buffer
// losses against the level of the peer's bandwidth; reading those resets their module, so a report
// is not free of side effects. Estimators that don't exist are skipped, and their columns stay
// out.
constexpr char SENDER[] = "ko_bwe_field_stats";

void add_if_measured(const media_report& report, fs_column column, int32_t msec)
{
    // Zero and negative times count as not measured and leave the column out.
    if (msec > 0)
        report.add(column, msec);
}

/// With the peer's help.
void fill_oibwe_field_stats(const media_report& report, const pj_initial_bwe_stats& stats)
{
    report.add(initial_estimated_tx_bitrate, stats.estimate);
    report.add(finished_overall_bwe, stats.is_finished);
    report.add(clamped_bwe, stats.is_clamped);
    // Reports the delay above the lowest one seen: a mean of 48 ms and a minimum of 40 give 8. One
    // sample is its own mean and minimum and would always give 0, hence at least two.
    if (stats.relay_tx_ms.count > 1)
        report.add(call_avg_rott_tx, stats.relay_tx_ms.mean - stats.relay_tx_ms.min);
    if (stats.relay_rx_ms.count > 1)
        report.add(call_avg_rott_rx, stats.relay_rx_ms.mean - stats.relay_rx_ms.min);
    report.add(used_init_tx_bitrate, stats.used_bitrate);
    report.add(his_based_initial_tx_bitrate, stats.history_bitrate);
    // The duration of a probe that didn't finish is left out, even if it is above zero.
    if (stats.is_finished)
        add_if_measured(report, oibwe_e2e_probing_time, stats.probing_ms);
}

/// With the relay alone.
void fill_one_side_bwe_field_stats(const media_report& report, const ko_one_side_bwe_stats& stats)
{
    // The bitrate goes to three places: this column shared with the two-sided probe, its own
    // column, and finished_ul_bwe, which takes any bitrate other than zero as a finished uplink.
    report.add(initial_estimated_tx_bitrate, stats.tx_bitrate);
    report.add(used_init_tx_bitrate, stats.used_bitrate);
    report.add(finished_ul_bwe, stats.tx_bitrate != 0);
    report.add(one_side_init_tx_bitrate, stats.tx_bitrate);
    report.add(one_side_init_rx_bitrate, stats.rx_bitrate);
    report.add(one_side_rcvd_peer_rx_bitrate, stats.is_peer_known);
    report.add(one_side_min_peer_init_rx_bitrate, stats.lowest_peer_rx_bitrate);
    // There is no flag to copy as in the two-sided case, so a measured probing time stands for a
    // finished probe.
    report.add(finished_overall_bwe, stats.probing_ms > 0);
    report.add(clamped_bwe, stats.is_clamped);
    report.add(history_based_bwe_enabled, stats.history_bitrate != 0);
    report.add_unless_zero(history_based_bwe_video_tx_bitrate, stats.history_bitrate);
    report.add_unless_zero(oibwe_not_finished_when_call_active, stats.is_history_used);
    add_if_measured(report, oibwe_oible_probing_time, stats.probing_ms);
    add_if_measured(report, oibwe_dl_probing_time, stats.downlink_ms);
    add_if_measured(report, oibwe_ul_probing_time, stats.uplink_ms);
}

/// How often the own side wanted how much, and how often the peers.
struct estimate_average {
    // Starts as zero with a count of zero, so a mean without any estimates can be told apart by
    // its count.
    double mean = 0;
    int32_t count = 0;
};

estimate_average average_of(const running_stat& estimates)
{
    // Takes float_mean and not the mean that other columns use.
    return {.mean = estimates.float_mean, .count = estimates.count};
}

void fill_tx_bwe_field_stats(const media_report& report, const estimate_average& estimates)
{
    report.add(call_tx_avg_bwe, estimates.mean);
    report.add(call_tx_bwe_cnt, estimates.count);
}

void fill_rx_bwe_field_stats(const media_report& report, const estimate_average& estimates)
{
    report.add(call_rx_avg_bwe, estimates.mean);
    report.add(call_rx_bwe_cnt, estimates.count);
}

// ---- the peer's bandwidth, and what came of it ----

/// Levels of the peer's bandwidth.
enum : size_t { LOW, BETWEEN, HIGH, LEVELS };

void fill_event(const media_report& report, const afb_event_snapshot& event)
{
    const afb_event_desc& desc = event.desc;
    const double(&times)[AFB_MAX_BUCKETS] = event.times_ms;
    // Only event 0 has columns in this function; another one is logged and skipped, and
    // fill_events goes on with the next.
    if (desc.event_id != 0) {
        PJ_LOG(3, "ko_media_field_stats", "Event not defined %d", desc.event_id);
        return;
    }
    // The levels are used as indices and counter 0 is read, so an event needs exactly LEVELS
    // buckets and at least one counter.
    if (desc.bucket_count != LEVELS || desc.counter_count == 0)
        return;
    // Just the first counter is used; its kind decides which columns are filled.
    const double(&growth)[AFB_MAX_BUCKETS] = event.averages[0];
    if (desc.kinds[0] == AFB_FREEZE_TIME) {
        // The average growth times the time at that level gives the total back: 0.02 over 5000 ms
        // is 100 ms of freezes. The level in between has a duration column but none for freezes.
        if (times[LOW] > 0)
            report.add(render_freeze_low_peer_bwe_t, growth[LOW] * times[LOW]);
        if (times[HIGH] > 0)
            report.add(render_freeze_high_peer_bwe_t, growth[HIGH] * times[HIGH]);
        report.add(low_peer_bwe_t, times[LOW]);
        report.add(low_to_high_peer_bwe_t, times[BETWEEN]);
        report.add(high_peer_bwe_t, times[HIGH]);
        return;
    }
    // Any first counter that isn't AFB_FREEZE_TIME ends up here. The order has to match LOW,
    // BETWEEN, HIGH, because the level is the index.
    constexpr fs_column COLUMNS[] = {jb_lost_empty_low_peer_bwe_per_sec, jb_lost_empty_low_to_high_peer_bwe_per_sec,
                                     jb_lost_empty_high_peer_bwe_per_sec};
    constexpr double SCALE = 10'000;
    // A level that the peer never had is left out. The rate is scaled, so 0.003 becomes 30, and
    // the time at the level is handed over along with it.
    for (size_t level = 0; level < LEVELS; level++)
        if (times[level] > 0)
            report.add(COLUMNS[level], growth[level] * SCALE, times[level]);
}

void fill_events(const media_report& report, ko_afb_module* module)
{
    if (!module)
        return;
    afb_event_snapshot event;
    // The index runs until the module has no further event, and one snapshot is reused for each.
    for (size_t i = 0; afb_snapshot_counters(module, i, &event); i++)
        fill_event(report, event);
    // Must stay behind the loop, because the counters are needed until the last event is read. A
    // second caller would find the module already reset.
    ko_afb_module_reset(module);
}

}  // namespace

// The probes share columns such as initial_estimated_tx_bitrate, so at most one of them may be
// reported.
void fill_initial_bwe_field_stats(const media_report& report)
{
    transport_p2p* const transport = report.media().transport;
    if (ko_one_side_bwe* const one_side = ko_transport_get_one_side_bwe(transport)) {
        const ko_one_side_bwe_stats stats = ko_one_side_bwe_get_stats(one_side);
        // Existing isn't enough: a one-sided probe that wasn't used falls through to the two-sided
        // one, which in turn must be enabled.
        if (stats.is_used)
            return fill_one_side_bwe_field_stats(report, stats);
    }
    if (pj_initial_bwe* const both_sides = ko_transport_get_initial_bwe(transport)) {
        const pj_initial_bwe_stats stats = pj_initial_bwe_get_stats(both_sides);
        if (stats.is_enabled)
            fill_oibwe_field_stats(report, stats);
    }
}

void fill_sbwe_field_stats(const media_report& report, sender_bwe* estimator)
{
    if (!estimator)
        return;
    sender_bwe_stats stats;
    sender_bwe_get_stats(estimator, &stats);
    // The position in this array decides the column: 0 to 5 are read in the order of the lines
    // below, so a signal inserted in the middle would shift all that follow.
    const auto& signals = stats.signals.counts;
    report.add(sbwe_ceiling_count, stats.ceilings_seen);
    report.add_unless_zero(sbwe_ceiling_congestion_count, stats.congestion_ceiling.count);
    report.add(sbwe_ceiling_rtt_congestion_count, signals[0]);
    report.add(sbwe_ceiling_zero_rtt_congestion_count, signals[1]);
    report.add(sbwe_ceiling_missing_rtcp_congestion_count, signals[2]);
    report.add(sbwe_ceiling_no_new_data_received_congestion_count, signals[3]);
    report.add(sbwe_ceiling_pkt_loss_count, signals[4]);
    report.add(sbwe_ceiling_receive_side_count, signals[5]);
    report.add(sbwe_highest_rtt_congestion_count, stats.rtt.highest);
    report.add(sbwe_global_min_rtt_congestion_count, stats.rtt.above_min);
    report.add(sbwe_min_rtt_ema_congestion_count, stats.rtt.above_min_average);
    report.add(sbwe_min_rtt_slide_window_count, stats.rtt.above_window_min);
    report.add(history_based_min_rtt_available, stats.has_history_min_rtt);
    report.add(history_based_min_rtt_congestion_count, stats.rtt.above_history);
    report.add(history_based_min_rtt_divided_by_runtime_min_rtt, stats.history_min_rtt_ratio);

    const sender_bwe_action_stats& actions = stats.actions;
    report.add(sbwe_ramp_up_count, actions.ramp_ups);
    report.add(sbwe_ramp_down_count, actions.ramp_downs);
    report.add(sbwe_hold_count, actions.holds);
    report.add_unless_zero(sbwe_ramp_up_pause_count, actions.pauses);
    // The means are in kbps and the columns take a thousand times that, so 1.5 is reported as
    // 1500. Without a single ramp there is no mean to report.
    if (actions.ramp_up_kbps.count > 0)
        report.add(sbwe_avg_uptrend, 1000.0 * actions.ramp_up_kbps.mean);
    if (actions.ramp_down_kbps.count > 0)
        report.add(sbwe_avg_downtrend, 1000.0 * actions.ramp_down_kbps.mean);
    report.add(sender_bwe_init_bitrate, stats.initial_bitrate);
    report.add(sbwe_ramp_up_duration, actions.ramp_up_ms);
    report.add(sbwe_ramp_down_duration, actions.ramp_down_ms);
    report.add(sbwe_hold_duration, actions.hold_ms);
}

void fill_bwe_peer_field_stats(const media_report& report, const pjmedia_rtcp_stat& audio, pjmedia_vid_stream* video)
{
    const ko_media_params& params = report.params().media;
    const bool asks_session = params.media_control_stat.enable_bitrate_stat_for_field_stat;
    // Having a video stream isn't enough; one of the two fast feedback modes must be on as well,
    // else the audio statistics are used.
    const bool uses_video = video && (params.vid_rc.enable_fast_remb || params.vid_rc.enable_fast_rr);
    if (uses_video)
        PJ_LOG(4, SENDER, "Populating BWE stats from video stream: %d, enable_bitrate_stat: %d", 1, asks_session);
    // Starts as a copy of the audio statistics, which the video stream's replace if it is used. If
    // those can't be read the function ends, rather than reporting audio figures as video ones.
    pjmedia_rtcp_stat stat = audio;
    if (uses_video && pjmedia_vid_stream_get_rtcp_stat(video, &stat) != PJ_SUCCESS)
        return;
    // The server of a group call doesn't tell the peers' estimates.
    const bool is_known = !asks_session || !params.sfu.enable_trov_sfu;
    sender_bwe* const estimator = report.media().sender_bwe[KO_SENDER_BWE_AUDIO];
    // The own audio estimator comes first for the sending side, even when stat holds video
    // figures. Only without it does the peer's feedback count, and if that isn't known either, the
    // sending columns are left out.
    if (params.bwe.enable_audio_sender_bwe && estimator) {
        sender_bwe_stats own;
        sender_bwe_get_stats(estimator, &own);
        fill_tx_bwe_field_stats(report, average_of(own.estimate));
    } else if (is_known) {
        fill_tx_bwe_field_stats(report, average_of(stat.tx.remb.interval));
    }
    // The receiving side has no estimator to fall back on, so it depends on is_known alone.
    if (is_known)
        fill_rx_bwe_field_stats(report, average_of(stat.rtcp.remb_sent_value.interval));
}

void fill_video_sender_bwe_field_stats(const media_report& report, sender_bwe* estimator)
{
    if (!estimator)
        return;
    sender_bwe_stats stats;
    sender_bwe_get_stats(estimator, &stats);
    report.add(video_last_sender_bwe, sender_bwe_get_sender_bitrate(estimator));
    // Both shares are percentages of the freezes received: 3 of 12 give 25. The number of freezes
    // goes along as the third argument, and without freezes nothing is divided.
    if (const sender_bwe_freeze_counts& freezes = stats.freezes; freezes.received != 0) {
        const double percent = 100.0 / freezes.received;
        report.add(freeze_bwe_congestion_corr_pct, freezes.within_congestion * percent, freezes.received);
        report.add(freeze_ahead_bwe_congestion_corr_pct, freezes.ahead_of_congestion * percent, freezes.received);
    }
    // The holding, capped and exploring times are reported only for an estimator in conservative
    // mode, so their absence differs from a zero.
    if (stats.is_conservative) {
        report.add(conservative_ramp_up_held_count, stats.conservative.held_count);
        report.add(conservative_ramp_up_holding_t, stats.conservative.held_ms);
        report.add(conservative_ramp_up_ramping_up_t, stats.conservative.capped_ms);
        report.add(conservative_ramp_up_exploring_t, stats.conservative.exploring_ms);
    }
    report.add(video_avg_sender_bwe, stats.estimate.mean);
    add_estimate_deviation(report, video_sender_bwe_stddev, stats.actions.estimate);
    add_estimate_deviation(report, video_sender_bwe_diff_stddev, stats.actions.change);
    report.add(video_rx_bwe_hit_tx_bwe, sender_bwe_get_inflection_reached(estimator));
}

// Writes a log line and no columns.
void log_hbwe_stats(const media_report& report)
{
    history_based_bwe_state state;
    sender_bwe* const estimator = report.media().sender_bwe[0];
    // Logs only while the call is ending. The estimator is tested before its state is asked for,
    // and state is read only after that succeeded.
    if (!ko_system_context_is_call_ending(report.context) || !estimator ||
        sender_bwe_get_hbwe_state(estimator, &state) != PJ_SUCCESS)
        return;
    PJ_LOG(4, SENDER,
           "ko_voip_hbwe stats: hbwe_history_based_avg_video_tx_bitrate %u "
           "hbwe_history_based_bwe_instant_ramp_up_done %d hbwe_history_based_bwe_update_ceiling_done %d "
           "hbwe_history_based_bwe_update_ceiling_forced %d ",
           state.avg_video_tx_bitrate, state.is_instant_ramp_up_done, state.is_ceiling_updated,
           state.is_ceiling_forced);
}

void fill_bwa_disabling_field_stats(const media_report& report, const participant_media& media)
{
    // Adds the stretch still running to the finished ones: 4000 ms in total and 1500 ms since the
    // last start give 5500. The factor of double{1} makes the sum floating, so two large 32-bit
    // numbers can't wrap around.
    const auto duration = [](const participant_weak_link& link) {
        const uint32_t running_ms = ko_stopwatch_is_running(link.since) ? ko_stopwatch_elapsed_ms(link.since) : 0;
        return double{1} * link.total_ms + running_ms;
    };
    report.add(bwa_vid_disabling_tx_candidate_duration, duration(media.weak_uplink));
    report.add(bwa_vid_disabling_rx_candidate_duration, duration(media.weak_downlink));
}

// Audio and video each have a module of their own, and both are reset by this call. The audio
// stream is asked in any case, the video stream only if there is one.
void fill_afb_peer_bwe_field_stats(const media_report& report, pjmedia_vid_stream* video)
{
    fill_events(report, pjmedia_stream_get_afb_module(report.peer.media->audio_stream));
    if (video)
        fill_events(report, pjmedia_vid_stream_get_afb_module(video));
}
