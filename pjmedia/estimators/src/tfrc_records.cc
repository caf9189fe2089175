/// What the video's estimator tells about itself: log lines, statistics, time series and a file of its estimates.

#include <pj/log.h>
#include <pjmedia/sample_file.h>

#include "tfrc_sender_bwe.h"

namespace {

// Reports the estimator's state without changing the estimate. At the end of an update finish()
// calls log_summary() and, if enabled, log_ml_features(), so both see the estimate after clamping.
// Statistics are gathered during updates, copied out by get_stats() and cleared by reset_stats()
// to begin a new interval. The time series and the file of estimates are attached or opened from
// outside, and flush_ts_events() ends the file as well.
constexpr char SENDER[] = "tfrc_sender_bwe";

}  // namespace

void tfrc_sender_bwe::log_summary(const tfrc_update& step) const
{
    const running_stat& rtt = step.report.rtt;
    const auto has = [&](bwe_signal signal) { return (step.signals & signal) != 0; };
    // The arguments must keep the order of the format string. Bitrates are divided into thousands
    // and round trips from microseconds into milliseconds, but history_min_rtt_ms_ is in
    // milliseconds already.
    PJ_LOG(
        3, SENDER,
        "Video encode sender side bwe: %dK (previous %dK, remote: %dK, average pause: %dK), dir:%s, packet loss: "
        "%d%%, rr last seq: %d, congestion:[rtt %d, empty_rr %d, missing_rtcp %d, no_new_data %d, freeze %d], "
        "RTT:[last:%d, ema:%d, min:%d, max:%d, min_ema:%d, windowed avg: %d], call segment duration: %d sec, ramp_up "
        "time: %d sec, ramp_down time: %d sec, hold time: %d sec, ceiling: %dK, ramp_down_ceiling_ema: %dK, "
        "congestion_ceiling_ema: %dK, conservative_mode_state: %d, cur_tx_bitrate: %u bps, ramp up paused: %d, "
        "min/max tgt bitrate: %dk/%dk, history_based_min_rtt: %u ms",
        estimate_ / 1000, step.before / 1000, remote_ / 1000, actions_.paused_kbps.mean, step.link(),
        static_cast<int>(loss_ * 100), last_rr_seq_, has(BWE_SIGNAL_RTT), has(BWE_SIGNAL_EMPTY_RR),
        has(BWE_SIGNAL_MISSING_RTCP), has(BWE_SIGNAL_NO_NEW_DATA), has(BWE_SIGNAL_FREEZE), rtt.last / 1000,
        step.report.rtt_average / 1000, rtt.min / 1000, rtt.max / 1000, step.report.min_rtt_average / 1000,
        static_cast<int>(rtts_.average() / 1000), step.segment_ms / 1000, actions_.ramp_up_ms / 1000,
        actions_.ramp_down_ms / 1000, actions_.hold_ms / 1000, ceiling() / 1000,
        static_cast<int>(conservative_.ramp_down_ceiling().value / 1000),
        static_cast<int>(conservative_.congestion_ceiling().value / 1000), conservative_.state(estimate_, step.now),
        step.report.video_tx_rate, is_ramp_up_paused_, params_->min_target_bitrate / 1000,
        params_->max_target_bitrate / 1000, history_min_rtt_ms_);
}

/// What tells random losses from those by congestion, for later study.
void tfrc_sender_bwe::log_ml_features(const tfrc_update& step)
{
    const rc_rtcp_report& report = step.report;
    // Takes the loss as reported, not the one measure_loss() may have compounded. It becomes whole
    // percent by truncation, so 0.057 is logged as 5, while the text line below keeps the fraction
    // and the microseconds.
    const std::pair<ko_ts_event, int32_t> features[] = {
        {KO_TS_SBWE_ML_PLR, static_cast<int32_t>(report.loss * 100)},
        {KO_TS_SBWE_ML_RTT, report.rtt.last / 1000},
        {KO_TS_SBWE_ML_REMB_KBPS, static_cast<int32_t>(remote_ / 1000)},
        {KO_TS_SBWE_ML_KBPS, static_cast<int32_t>(estimate_ / 1000)},
        {KO_TS_SBWE_ML_PLR_TYPE, report.loss_spread},
        {KO_TS_SBWE_ML_AUDIO_RTT, report.audio_rtt.last / 1000},
        {KO_TS_SBWE_ML_VIDEO_JITTER, report.video_jitter.last / 1000},
        {KO_TS_SBWE_ML_AUDIO_JITTER, report.audio_jitter.last / 1000},
    };
    // One timestamp for the whole set, so that the values of an update can be matched later.
    for (const auto& [event, value] : features)
        time_series_.log(event, value, step.now);
    PJ_LOG(
        4, SENDER,
        "Log ML features for packet loss classification. Packet loss rate: %.2f, video rtt (us): %d, audio rtt (us): "
        "%d, video jitter (us): %d, audio jitter (us): %d, sender BWE (kbps): %d, REMB (kbps): %d.",
        report.loss, report.rtt.last, report.audio_rtt.last, report.video_jitter.last, report.audio_jitter.last,
        estimate_ / 1000, remote_ / 1000);
}

// ---- statistics ----

void tfrc_sender_bwe::get_stats(sender_bwe_stats* stats)
{
    *stats = {
        .estimate = interval_estimates_,
        .is_conservative = params_->conservative_mode_enabled,
        .conservative = conservative_.stats(),
        .actions = actions_,
        .ceilings_seen = ceilings_seen_,
        .congestion_ceiling = interval_congestion_ceilings_,
        .signals = signals_,
        .rtt = rtt_counts_,
        .initial_bitrate = initial_bitrate_,
        .freezes = freezes_,
        .has_history_min_rtt = history_min_rtt_ms_ != 0,
    };
    // The highest count is kept apart from rtt_counts_ and has to be filled in after the copy,
    // which would overwrite it.
    stats->rtt.highest = highest_rtt_count_;
    // Below 1,000 us the division to milliseconds would give a divisor of 0, so the ratio keeps
    // its default. A history of 60 ms against a minimum of 40,500 us gives 60 / 40 = 1.5.
    if (min_rtt_ >= 1000)
        stats->history_min_rtt_ratio = static_cast<float>(history_min_rtt_ms_) / static_cast<float>(min_rtt_ / 1000);
}

void tfrc_sender_bwe::reset_stats()
{
    // Only figures of the interval go. ceilings_, congestion_ceilings_ and ceilings_seen_ must
    // survive, because is_additive_step() and later samples still build on them.
    interval_estimates_ = {};
    interval_congestion_ceilings_ = {};
    actions_ = {};
    conservative_.reset_stats();
    freezes_ = {};
    rtt_counts_ = {};
    highest_rtt_count_ = 0;
    signals_ = {};
}

// ---- its records ----

void tfrc_sender_bwe::set_ts_logger(ko_ts_logger* logger, int32_t participant_id)
{
    // A null logger is refused before attach(), so it can't be used to detach the present one.
    if (!logger)
        return void(pj_invalid_arg());
    time_series_.attach(logger, participant_id);
}

pj_status_t tfrc_sender_bwe::open_log_file(const char* directory)
{
    // Closes a file from an earlier call first, as estimates_ holds a single one.
    close_log_file();
    return sample_file_open(&estimates_, directory, kSamplesOfSenderEstimate);
}

void tfrc_sender_bwe::close_log_file()
{
    sample_file_close(&estimates_);
}

void tfrc_sender_bwe::flush_ts_events()
{
    // The series is flushed and the file of estimates closed too, so after a flush in the middle
    // of a call the file has to be opened again.
    time_series_.flush();
    close_log_file();
}
