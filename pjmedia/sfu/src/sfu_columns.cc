/// Columns about calls through the server of a group call: the ways between it and this client, and how their bandwidth
/// was shared out.

#include <pjmedia/sfu_report.h>

#include <ko/params/sfu.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/media_report.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/transport_p2p.h>

#include "sfu_bitrate_controller.h"

using enum fs_column;

namespace {

// Null when the call has no transport, so both callers test the result before they ask the session
// for anything.
ko_trov_mcs* session_of(const media_report& report)
{
    transport_p2p* const transport = report.media().transport;
    return transport ? ko_transport_get_trov_mcs(transport) : nullptr;
}

// ---- the links ----

/// The same figure of the way up, and of that down.
struct link_columns {
    // One set of names for both ways, so that fill_link and fill_estimator are written once and
    // get UPLINK or DOWNLINK as the table that says where a figure goes.
    fs_column sender, remote, combined, initial;
    fs_column ceilings, congestions, signals[5];  ///< the last by bit of bwe_signal
    fs_column ramp_ups, ramp_downs, holds, uptrend, downtrend, deviation, change_deviation;
};
// The five signals stand in the order of the bits that fill_estimator uses as index into the
// counts. Two swapped entries would still compile and put each count into the other's column. The
// table for the downlink and SIGNALS in fill_both_estimators have to keep the same order.
constexpr link_columns UPLINK = {
    .sender = sfu_uplink_avg_sender_bwe,
    .remote = sfu_uplink_avg_remote_bwe,
    .combined = sfu_uplink_avg_combined_bwe,
    .initial = sfu_uplink_init_combined_bwe_3s,
    .ceilings = sfu_uplink_sbwe_ceiling_count,
    .congestions = sfu_uplink_sbwe_ceiling_congestion_count,
    .signals = {sfu_uplink_sbwe_ceiling_rtt_congestion_count, sfu_uplink_sbwe_ceiling_zero_rtt_congestion_count,
                sfu_uplink_sbwe_ceiling_missing_rtcp_congestion_count,
                sfu_uplink_sbwe_ceiling_no_new_data_received_congestion_count, sfu_uplink_sbwe_ceiling_pkt_loss_count},
    .ramp_ups = sfu_uplink_sbwe_ramp_up_count,
    .ramp_downs = sfu_uplink_sbwe_ramp_down_count,
    .holds = sfu_uplink_sbwe_hold_count,
    .uptrend = sfu_uplink_sbwe_avg_uptrend,
    .downtrend = sfu_uplink_sbwe_avg_downtrend,
    .deviation = sfu_uplink_sender_bwe_stddev,
    .change_deviation = sfu_uplink_sender_bwe_diff_stddev,
};
// Mirrors UPLINK entry by entry. A member left out here would be value-initialized and so name
// whichever column has the value zero, which is why a new member of link_columns needs an entry in
// both tables.
constexpr link_columns DOWNLINK = {
    .sender = sfu_downlink_avg_sender_bwe,
    .remote = sfu_downlink_avg_remote_bwe,
    .combined = sfu_downlink_avg_combined_bwe,
    .initial = sfu_downlink_init_combined_bwe_3s,
    .ceilings = sfu_downlink_sbwe_ceiling_count,
    .congestions = sfu_downlink_sbwe_ceiling_congestion_count,
    .signals = {sfu_downlink_sbwe_ceiling_rtt_congestion_count, sfu_downlink_sbwe_ceiling_zero_rtt_congestion_count,
                sfu_downlink_sbwe_ceiling_missing_rtcp_congestion_count,
                sfu_downlink_sbwe_ceiling_no_new_data_received_congestion_count,
                sfu_downlink_sbwe_ceiling_pkt_loss_count},
    .ramp_ups = sfu_downlink_sbwe_ramp_up_count,
    .ramp_downs = sfu_downlink_sbwe_ramp_down_count,
    .holds = sfu_downlink_sbwe_hold_count,
    .uptrend = sfu_downlink_sbwe_avg_uptrend,
    .downtrend = sfu_downlink_sbwe_avg_downtrend,
    .deviation = sfu_downlink_sender_bwe_stddev,
    .change_deviation = sfu_downlink_sender_bwe_diff_stddev,
};

// Works on one way only; the caller has to pair the link with the table of the same way. The three
// averages are added in any case, the early one only under a condition.
void fill_link(const media_report& report, const trov_link_stats& link, const link_columns& columns)
{
    report.add(columns.sender, link.sender.mean);
    report.add(columns.remote, link.remote.mean);
    report.add(columns.combined, link.combined.mean);
    // The early estimate has its own sample count, which can still be zero when a call is short.
    // The column is then left out instead of showing a mean of no samples.
    if (link.initial_combined.count > 0)
        report.add(columns.initial, link.initial_combined.mean);
}

void fill_sfu_link_bwe_field_stats(const media_report& report, const ko_trov_mcs_stats& stats)
{
    fill_link(report, stats.uplink, UPLINK);
    fill_link(report, stats.downlink, DOWNLINK);
}

// Covers more than the way up: losses of both ways, round trip times, errors, skipped cycles and
// how many reports came from the server and when the first did.
void fill_sfu_uplink_field_stats(const media_report& report, const ko_trov_mcs_stats& stats)
{
    add_loss(report, sfu_uplink_avg_pkt_loss_pct, stats.uplink.losses);
    add_loss(report, sfu_uplink_init_pkt_loss_pct_3s, stats.uplink.initial_losses);
    // Duplicates can make more packets arrive than were expected. The difference would then be
    // negative, or wrap around if the counters are unsigned, so the column is left out. With 1000
    // expected and 980 received, 20 out of 1000 are reported.
    if (stats.expected_packets >= stats.received_packets)
        report.add_percent(sfu_downlink_avg_pkt_loss_pct, stats.expected_packets - stats.received_packets,
                           stats.expected_packets);
    add_loss(report, sfu_downlink_init_pkt_loss_pct_3s, stats.downlink.initial_losses);
    // A maximum above zero serves as the sign that something was measured. The three figures are
    // added together or not at all, so a minimum of zero from an empty statistic does not pass for
    // a very fast link.
    if (const running_stat& rtt = stats.rtt.segment; rtt.max > 0) {
        report.add(sfu_uplink_min_rtt, rtt.min);
        report.add(sfu_uplink_avg_rtt, rtt.mean);
        report.add(sfu_uplink_max_rtt, rtt.max);
    }
    report.add(trov_tx_pkt_error_count, stats.tx_errors);
    report.add(trov_rx_pkt_error_count, stats.rx_errors);
    report.add(skipped_bwe_cycles, stats.skipped_bwe_updates);
    report.add(skipped_bwa_cycles, stats.skipped_allocations);
    report.add(sfu_rx_uplink_report_count, stats.uplink_report_count);
    report.add(sfu_rx_bandwidth_report_count, stats.bandwidth_report_count);
    report.add(trov_relay_change_detect_count, stats.relay_changes);
    report.add(sfu_first_rx_uplink_report_time, stats.first_uplink_report_ms);
    report.add(sfu_first_rx_bandwidth_report_time, stats.first_bandwidth_report_ms);
    // The same test as above, but on a statistic of its own: either group of round trip times can
    // be there without the other.
    if (const running_stat& rtt = stats.combined_rtt; rtt.max > 0) {
        report.add(combined_e2e_min_rtt, rtt.min);
        report.add(combined_e2e_avg_rtt, rtt.mean);
        report.add(combined_e2e_max_rtt, rtt.max);
    }
}

// Called once for each way, with the table of that way. Counts are added even when zero, since
// zero is a result for them; averages of the steps need at least one step.
void fill_estimator(const media_report& report, const sender_bwe_stats& stats, const link_columns& columns)
{
    const sender_bwe_action_stats& actions = stats.actions;
    report.add(columns.ceilings, stats.ceilings_seen);
    report.add(columns.congestions, stats.congestion_ceiling.count);
    // The number of columns sets the bound, so the array of counts must have at least as many
    // entries. A sixth signal needs a larger array in link_columns and an entry in both tables.
    for (size_t i = 0; i < std::size(columns.signals); i++)
        report.add(columns.signals[i], stats.signals.counts[i]);
    report.add(columns.ramp_ups, actions.ramp_ups);
    report.add(columns.ramp_downs, actions.ramp_downs);
    report.add(columns.holds, actions.holds);
    // The steps are kept in kilobits per second and reported in bits per second: a mean of 12.5
    // becomes 12500. Without a step up there is no mean to report, and the step down is tested
    // separately.
    if (actions.ramp_up_kbps.count > 0)
        report.add(columns.uptrend, 1000.0 * actions.ramp_up_kbps.mean);
    if (actions.ramp_down_kbps.count > 0)
        report.add(columns.downtrend, 1000.0 * actions.ramp_down_kbps.mean);
    // The first deviation is that of the estimate itself, the second that of its changes from one
    // value to the next.
    add_estimate_deviation(report, columns.deviation, actions.estimate);
    add_estimate_deviation(report, columns.change_deviation, actions.change);
}

/// In the columns that calls without the server have, too.
void fill_both_estimators(const media_report& report, const sender_bwe_stats& up, const sender_bwe_stats& down)
{
    // The factor of type double comes first, so the left figure is converted before the addition
    // and the sum is made in floating point. Two counters of 32 bits with 3,000,000,000 and
    // 2,000,000,000 give 5,000,000,000 here, where an integer sum would wrap.
    const auto add = [&](fs_column column, auto figure_of) {
        report.add(column, double{1} * figure_of(up) + figure_of(down));
    };
    // In the same order as the signals of link_columns, because the loop below uses the position
    // as the index into the counts of both estimators.
    constexpr fs_column SIGNALS[] = {sbwe_ceiling_rtt_congestion_count, sbwe_ceiling_zero_rtt_congestion_count,
                                     sbwe_ceiling_missing_rtcp_congestion_count,
                                     sbwe_ceiling_no_new_data_received_congestion_count, sbwe_ceiling_pkt_loss_count};
    add(sbwe_ceiling_count, [](const sender_bwe_stats& stats) { return stats.ceilings_seen; });
    add(sbwe_ceiling_congestion_count, [](const sender_bwe_stats& stats) { return stats.congestion_ceiling.count; });
    for (size_t i = 0; i < std::size(SIGNALS); i++)
        add(SIGNALS[i], [i](const sender_bwe_stats& stats) { return stats.signals.counts[i]; });
    add(sbwe_highest_rtt_congestion_count, [](const sender_bwe_stats& stats) { return stats.rtt.highest; });
    add(sbwe_global_min_rtt_congestion_count, [](const sender_bwe_stats& stats) { return stats.rtt.above_min; });
    add(sbwe_min_rtt_ema_congestion_count, [](const sender_bwe_stats& stats) { return stats.rtt.above_min_average; });
    add(sbwe_min_rtt_slide_window_count, [](const sender_bwe_stats& stats) { return stats.rtt.above_window_min; });
    add(sbwe_ramp_up_count, [](const sender_bwe_stats& stats) { return stats.actions.ramp_ups; });
    add(sbwe_ramp_down_count, [](const sender_bwe_stats& stats) { return stats.actions.ramp_downs; });
    add(sbwe_hold_count, [](const sender_bwe_stats& stats) { return stats.actions.holds; });
    add(sbwe_ramp_up_pause_count, [](const sender_bwe_stats& stats) { return stats.actions.pauses; });
}

// ---- on which side losses and delays arise ----

struct imbalance_columns {
    fs_column self_count, peer_count;
    fs_column self_at_self, peer_at_self, self_at_peer, peer_at_peer, self_at_balance, peer_at_balance;
};

// Samples fall into three groups: mostly on the own side, mostly on that of the peer, or balanced.
// For each group there is a mean of both sides, which makes six averages, while only the two
// lopsided groups have their counts reported. Each mean is divided by the unit.
void fill_imbalance(const media_report& report, const trov_imbalance_stats& stats, const imbalance_columns& columns,
                    double unit)
{
    report.add(columns.self_count, stats.mostly_self.count);
    report.add(columns.peer_count, stats.mostly_peer.count);
    // A group without samples adds no column. A zero there would read as a link without loss or
    // delay.
    const auto add = [&](fs_column column, const running_stat& stat) {
        if (stat.count > 0)
            report.add(column, stat.mean / unit);
    };
    add(columns.self_at_self, stats.mostly_self.self);
    add(columns.peer_at_self, stats.mostly_self.peer);
    add(columns.self_at_peer, stats.mostly_peer.self);
    add(columns.peer_at_peer, stats.mostly_peer.peer);
    add(columns.self_at_balance, stats.balanced.self);
    add(columns.peer_at_balance, stats.balanced.peer);
}

void fill_imbalances(const media_report& report, ko_trov_mcs* session)
{
    // Losses are kept in parts per million and reported as a fraction: a mean of 25,000 becomes
    // 0.025.
    constexpr double PER_MILLION = 1'000'000;
    ko_trov_mcs_stats stats;
    ko_trov_mcs_get_stats(session, &stats);
    // Without this mark neither the losses nor the round trip times are reported, not even their
    // counts.
    if (!stats.has_imbalance)
        return;
    // The columns for losses speak of uplink and downlink where the statistics speak of self and
    // peer: self goes to the columns with ul, peer to those with dl.
    fill_imbalance(report, stats.loss_imbalance,
                   {.self_count = sfu_high_ul_pkt_loss_at_congestion,
                    .peer_count = sfu_high_dl_pkt_loss_at_congestion,
                    .self_at_self = sfu_avg_ul_plr_at_high_ul_congestion,
                    .peer_at_self = sfu_avg_dl_plr_at_high_ul_congestion,
                    .self_at_peer = sfu_avg_ul_plr_at_high_dl_congestion,
                    .peer_at_peer = sfu_avg_dl_plr_at_high_dl_congestion,
                    .self_at_balance = sfu_avg_ul_plr_at_balanced_congestion,
                    .peer_at_balance = sfu_avg_dl_plr_at_balanced_congestion},
                   PER_MILLION);
    // Round trip times are reported in the unit they are kept in, hence the divisor of one.
    fill_imbalance(report, stats.rtt_imbalance,
                   {.self_count = sfu_high_ul_rtt_at_congestion,
                    .peer_count = sfu_high_dl_rtt_at_congestion,
                    .self_at_self = sfu_avg_self_rtt_at_high_self_congestion,
                    .peer_at_self = sfu_avg_peer_rtt_at_high_self_congestion,
                    .self_at_peer = sfu_avg_self_rtt_at_high_peer_congestion,
                    .peer_at_peer = sfu_avg_peer_rtt_at_high_peer_congestion,
                    .self_at_balance = sfu_avg_self_rtt_at_balanced_congestion,
                    .peer_at_balance = sfu_avg_peer_rtt_at_balanced_congestion},
                   1);
}

void fill_sfu_sbwe_field_stats(const media_report& report, ko_trov_mcs* session)
{
    const ko_trov_estimators estimators = ko_trov_mcs_get_estimators(session);
    // The shared columns are sums over both estimators, so one alone would give figures that look
    // complete but are not. If either is absent, the imbalances are left out as well.
    if (!estimators.uplink || !estimators.downlink)
        return;
    sender_bwe_stats up, down;
    // The flag chooses the way: true for up, false for down. It must agree with the tables passed
    // below, or the figures of the two ways change places.
    ko_trov_mcs_get_sender_bwe_stats(session, true, &up);
    ko_trov_mcs_get_sender_bwe_stats(session, false, &down);
    fill_estimator(report, up, UPLINK);
    fill_estimator(report, down, DOWNLINK);
    fill_both_estimators(report, up, down);
    fill_imbalances(report, session);
}

// ---- sharing the bandwidth out ----

constexpr double KBPS = 1000;

// The controller keeps its targets in kilobits per second and the columns hold bits per second, so
// 850 is reported as 850000.
void fill_sfu_target_bitrate_field_stats(const media_report& report, const ko_bitrate_controller_stats& stats)
{
    report.add(sfu_min_target_bitrate, KBPS * stats.target_kbps.min);
    report.add(sfu_avg_target_bitrate, KBPS * stats.target_kbps.mean);
    report.add(sfu_max_target_bitrate, KBPS * stats.target_kbps.max);
    report.add(sfu_peer_downlink_stddev_all_combined_bwe, KBPS * stats.peer_downlink_deviation_kbps.mean);
}

void fill_sfu_simulcast_enc_field_stats(const media_report& report, const ko_bitrate_controller_stats& stats)
{
    // These columns concern several streams of one picture, so they are added only in group calls
    // and only when the parameters allow such streams.
    if (!sfu_params_of(report.context).enable_trov_sfu_simulcast || !report.call.is_group_call)
        return;
    const simulcast_enc_update_stats& updates = report.media().simulcast_stats;
    report.add(sfu_simulcast_enc_sched_event_error_count, updates.failures);
    report.add(sfu_simulcast_enc_sched_event_success_update_count, updates.successes);
    // Each bit marks a kind of failure, so zero means there was none and the column is left out.
    report.add_unless_zero(sfu_simulcast_enc_error_bitmap, updates.failure_bits);
    report.add(sfu_simulcast_avg_enc_sched_event_update_time, updates.interval_ms.mean);
    // Only the time of the lower stream is added here. That of the higher one comes from
    // fill_sfu_hq_target_bitrate_field_stats, which also requires the second video slot to be in
    // use.
    report.add(sfu_bwa_vid_enc_lq_stream_scheduled_t, stats.lq_scheduled_ms);
    report.add(sfu_bwa_change_num_stream_count, stats.stream_count_changes);
}

void fill_sfu_bwa_field_stats(const media_report& report, const ko_bitrate_controller_stats& stats)
{
    // These five figures describe the allocation that this client works out itself. When the
    // parameters leave that to the server they are left out, and fill_sfu_server_bwa_field_stats
    // adds its own set instead, so a report has one set or the other.
    if (!sfu_params_of(report.context).brc_params.use_server_bwa) {
        report.add(sfu_bwa_self_dl_bw_used_pct, stats.used_downlink_percent.mean);
        report.add(sfu_bwa_simulcast_disabled_cnt_reason_battery, stats.battery_count);
        report.add(sfu_simulcast_bwa_candidate_cnt, stats.two_streams_count);
        report.add(sfu_simulcast_bwa_downlink_bottleneck_count, stats.downlink_bottleneck_count);
        report.add(sfu_simulcast_bwa_uplink_bottleneck_count, stats.uplink_bottleneck_count);
    }
    // The use of the own uplink is reported whoever shares the bandwidth out.
    report.add(sfu_bwa_self_ul_bw_used_pct, stats.used_uplink_percent.mean);
    if (stats.hq_lq_difference_kbps.count > 0)
        report.add(sfu_avg_lq_hq_target_bitrate_diff, stats.hq_lq_difference_kbps.mean);
}

// The counterpart of the condition in fill_sfu_bwa_field_stats: both read the same parameter, and
// a change to one test has to be made in the other.
void fill_sfu_server_bwa_field_stats(const media_report& report, const ko_bitrate_controller_stats& stats)
{
    if (!sfu_params_of(report.context).brc_params.use_server_bwa)
        return;
    report.add(sfu_server_bwa_invalid_simulcast_result, stats.invalid_results);
    report.add(sfu_server_bwa_br_capped_by_uplink, stats.capped_by_uplink);
    report.add(sfu_server_bwa_br_adjusted_for_participant_change, stats.adjusted_for_participants);
    report.add(sfu_server_bwa_local_bwa_run, stats.fallback_runs);
    report.add(sfu_server_bwa_local_bwa_transition, stats.fallback_episodes);
    report.add(sfu_server_bwa_longest_sbwa_missing_ms, stats.longest_server_silence_ms);
}

/// For how long only some of the links lost packets.
void fill_spread_of_losses(const media_report& report)
{
    // Unlike the other figures of the controller, these are also wanted in calls without video.
    // The caller does not test for the controller first, so that happens here.
    if (!report.media().sfu_controller)
        return;
    ko_bitrate_controller_stats stats;
    ko_trov_sfu_bitrate_controller_get_stats(report.media().sfu_controller, &stats);
    // This time is the divisor of all three figures below.
    if (stats.loss_checked_ms == 0)
        return;
    // As a double, so that the divisions keep their fraction: 3000 ms out of 12000 ms give 0.25,
    // where integers would give 0.
    const double all = stats.loss_checked_ms;
    report.add(imbalanced_dl_plr_t_pct, stats.mixed_downlinks_ms / all);
    report.add(dl_only_high_plr_pct, stats.only_downlinks_bad_ms / all);
    report.add(ul_only_high_plr_pct, stats.only_uplink_bad_ms / all);
}

void fill_sfu_hq_target_bitrate_field_stats(const media_report& report)
{
    // The caller has tested only the kind of call and the second video slot. The controller may
    // still be absent, and its statistics are read right below.
    if (!sfu_params_of(report.context).enable_trov_sfu_simulcast || !report.call.is_group_call ||
        !report.media().sfu_controller)
        return;
    ko_bitrate_controller_stats stats;
    ko_trov_sfu_bitrate_controller_get_stats(report.media().sfu_controller, &stats);
    // Added before the test for samples, so that a higher stream which was never scheduled shows
    // up as zero time while its bitrates are left out.
    report.add(sfu_bwa_vid_enc_hq_stream_scheduled_t, stats.hq_scheduled_ms);
    if (stats.hq_target_kbps.count == 0)
        return;
    report.add(sfu_avg_target_bitrate_hq, KBPS * stats.hq_target_kbps.mean);
    report.add(sfu_max_target_bitrate_hq, KBPS * stats.hq_target_kbps.max);
}

void fill_sfu_bandwidth_field_stats(const media_report& report)
{
    // The controller and the session are looked up separately: either may be absent, and the
    // columns of the other are still filled.
    if (const ko_trov_sfu_bitrate_controller* controller = report.media().sfu_controller) {
        ko_bitrate_controller_stats stats;
        ko_trov_sfu_bitrate_controller_get_stats(controller, &stats);
        fill_sfu_target_bitrate_field_stats(report, stats);
        fill_sfu_simulcast_enc_field_stats(report, stats);
        fill_sfu_bwa_field_stats(report, stats);
        fill_sfu_server_bwa_field_stats(report, stats);
    }
    if (ko_trov_mcs* const session = session_of(report))
        fill_sfu_sbwe_field_stats(report, session);
}

/// The ways between the server and this client.
void fill_sfu_link_columns(const media_report& report)
{
    // The session is asked for only when the parameters turn the server's links on; otherwise a
    // session that the transport may have adds nothing to the report.
    ko_trov_mcs* const session = sfu_params_of(report.context).enable_trov_sfu ? session_of(report) : nullptr;
    if (!session)
        return;
    ko_trov_mcs_stats stats;
    ko_trov_mcs_get_stats(session, &stats);
    fill_sfu_link_bwe_field_stats(report, stats);
    fill_sfu_uplink_field_stats(report, stats);
}

/// How the bandwidth was shared out, and what the estimators of both ways did.
void fill_sfu_bandwidth_columns(const media_report& report)
{
    // The first slot decides about the general columns, the second about those of the higher
    // stream. The spread of the losses depends on neither, so it stays outside both conditions and
    // reaches voice calls too.
    const auto& slots = report.self.media->vid_stream_slot;
    if (sfu_params_of(report.context).enable_trov_sfu && report.is_video_call && slots[0].vid_stream)
        fill_sfu_bandwidth_field_stats(report);
    fill_spread_of_losses(report);
    if (report.is_video_call && slots[1].vid_stream)
        fill_sfu_hq_target_bitrate_field_stats(report);
}

}  // namespace

// The setup columns are filled for calls that failed to connect as well; the links to the server
// are added only after a connection.
void fill_own_setup_columns(const media_report& report)
{
    fill_media_setup_columns(report);
    if (report.is_connected)
        fill_sfu_link_columns(report);
}

// PJ_SUCCESS is zero, so any other status ends the work here and is handed to the caller, with the
// bandwidth columns not yet filled.
pj_status_t fill_own_media_columns(const media_report& report)
{
    if (const pj_status_t status = fill_self_media_columns(report))
        return status;
    fill_sfu_bandwidth_columns(report);
    return PJ_SUCCESS;
}

// Statistics of the call, of the controller and of the encoder updates start afresh together, so
// that the columns of one segment cover the same stretch of time.
void begin_media_segment(ko_system_context* context)
{
    reset_call_media_stats_for_new_segment(context);
    call_media_state& media = media_of(context);
    if (media.sfu_controller)
        ko_trov_sfu_bitrate_controller_reset(media.sfu_controller);
    // Everything is set back except the time of the last update. The assignment reads the old
    // value before it overwrites the structure, and members that are not named get their defaults.
    simulcast_enc_update_stats& updates = media.simulcast_stats;
    updates = {.last_update = updates.last_update, .interval_ms = {}};
}
