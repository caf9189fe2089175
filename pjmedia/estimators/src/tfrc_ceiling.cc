/// Where the capacity of a link lies: where the estimate turned down before, and what earlier calls with the peer sent.

#include <cmath>

#include <pj/log.h>

#include "tfrc_sender_bwe.h"

namespace {

// Keeps running statistics of the rates at which the link seemed full, and derives from them a
// ceiling near which the estimate grows in even steps. Samples come from turning points of the
// estimate and from the bitrate of earlier calls. Both pass through update_ceiling_stats(), and
// is_additive_step() reads the result. The history bitrate can also lift the estimate after an
// increase, by a jump or by a restart of the fast ramp. It has no effect until it is set, and then
// only outside SFU calls and early in a call segment.
constexpr char SENDER[] = "tfrc_sender_bwe";
constexpr uint32_t HISTORY_MS = 10'000;  ///< earlier calls count at the beginning only

}  // namespace

void tfrc_sender_bwe::update_ceiling_stats(bool is_congested, uint32_t rate, ceiling_source source)
{
    const auto sample = static_cast<int32_t>(rate);
    // Congested samples enter these statistics before the skip below, so it drops none of them.
    // The interval one is cleared by reset_stats(), while the other runs on and serves
    // get_estimate_info().
    if (is_congested) {
        running_stat_add(&congestion_ceilings_, sample);
        running_stat_add(&interval_congestion_ceilings_, sample);
        time_series_.log(KO_TS_SBWE_TURNING_POINT, sample / 1000, pj_now());
    }
    // Skipped samples are counted as well: with a setting of 2, the first and second end here and
    // the third is the first to reach ceilings_. A negative setting must become 0 before the cast,
    // or it would turn into a huge unsigned number and nearly everything would be skipped.
    const int32_t skipped = params_->additive_sender_bwe_inc_skip_first_n;
    if (++ceilings_seen_ <= static_cast<uint32_t>(std::max(skipped, 0)))
        return;

    running_stat_add(&ceilings_, sample);
    // The first tracked sample seeds the average, which would otherwise have to climb from its
    // initial value. With a weight of 0.25, 800,000 followed by 400,000 gives 0.75 * 800,000 +
    // 0.25 * 400,000 = 700,000.
    const float weight = params_->additive_sender_bwe_inc_ema_weight;
    if (weight > 0)
        ceiling_average_ = ceilings_.count == 1 ? static_cast<float>(rate)
                                                : (1 - weight) * ceiling_average_ + weight * static_cast<float>(rate);
    if (source == ENUM_UPDATE_CEILING_STATS_FROM_HBWE)
        PJ_LOG(3, SENDER,
               "%s, source: ENUM_UPDATE_CEILING_STATS_FROM_HBWE: %dKbps, total seen %d, tracked %d, forced? %d",
               "update_ceiling_stats", rate / 1000, ceilings_seen_, ceilings_.count,
               params_->history_based_bwe_update_ceiling_forced);
    else
        PJ_LOG(3, SENDER,
               "%s, source: ENUM_UPDATE_CEILING_STATS_FROM_TURNING_POINT: Sender side bwe, found a turning point: "
               "%dKbps, total seen %d, tracked %d",
               "update_ceiling_stats", rate / 1000, ceilings_seen_, ceilings_.count);
}

int32_t tfrc_sender_bwe::ceiling() const
{
    // A negative weight selects the statistics' mean in place of the weighted average.
    return params_->additive_sender_bwe_inc_ema_weight < 0 ? ceilings_.mean : static_cast<int32_t>(ceiling_average_);
}

pj_status_t tfrc_sender_bwe::get_estimate_info(int32_t* ceiling_out, int32_t* congestion_ceiling)
{
    // Either pointer may be null when that value isn't wanted; just both at once are an error.
    if (!ceiling_out && !congestion_ceiling)
        return pj_invalid_arg();
    if (ceiling_out)
        *ceiling_out = ceiling();
    if (congestion_ceiling)
        *congestion_ceiling = congestion_ceilings_.mean;
    return PJ_SUCCESS;
}

/// Near the ceiling the estimate rises in small steps of the same size.
bool tfrc_sender_bwe::is_additive_step(const tfrc_update& step) const
{
    // Stands before the test of additive_sender_bwe_inc_near_max, so a stopped fast ramp in its
    // additive mode decides the matter whatever that setting is.
    if (is_fast_ramp_stopped() && params_->strm_param.fr.fr_sbwe_mode_after_stop == 1 &&
        fast_ramp_controller_additive_enabled(fast_ramp_))
        return true;
    if (params_->additive_sender_bwe_inc_near_max <= 0)
        return false;
    if (params_->force_additive_sender_bwe_inc)
        return true;

    const bool uses_report = params_->additive_sender_bwe_inc_use_ceiling_from_cc;
    const int32_t top = uses_report ? static_cast<int32_t>(step.report.ceiling) : ceiling();
    // A ceiling from the report has to be positive. The estimator's own needs two tracked samples,
    // and until then the estimate keeps rising by its factor.
    if (uses_report ? top <= 0 : ceilings_.count < 2)
        return false;
    // With a ceiling of 1,000,000 and a multiplier of 0.75, steps are additive from an estimate of
    // 750,000 on.
    return static_cast<float>(estimate_) >=
           std::trunc(static_cast<float>(top) * params_->additive_sender_bwe_inc_ceiling_multiplier);
}

// ---- earlier calls with the peer ----

pj_status_t tfrc_sender_bwe::set_history_bitrate(uint32_t bitrate)
{
    if (bitrate == 0) {
        PJ_LOG(2, SENDER, "%s: setting a zero valued history_based_avg_video_tx_bitrate, ignored.",
               "tfrc_set_history_based_avg_video_tx_bitrate");
        return PJ_EIGNORED;
    }
    // The first value stays: a later one is refused, unlike in set_history_min_rtt(), where the
    // newer value replaces the older.
    if (history_.avg_video_tx_bitrate != 0) {
        PJ_LOG(3, SENDER,
               "%s: sbwe->history_based_bwe_state.history_based_avg_video_tx_bitrate is already set, ignored.",
               "tfrc_set_history_based_avg_video_tx_bitrate");
        return PJ_EIGNORED;
    }
    history_.avg_video_tx_bitrate = bitrate;
    return PJ_SUCCESS;
}

pj_status_t tfrc_sender_bwe::get_hbwe_state(history_based_bwe_state* state)
{
    if (!state)
        return pj_invalid_arg();
    *state = history_;
    return PJ_SUCCESS;
}

pj_status_t tfrc_sender_bwe::set_history_min_rtt(uint32_t rtt_ms)
{
    if (rtt_ms == 0) {
        PJ_LOG(2, SENDER, "%s: setting a zero valued history_based_min_rtt, ignored.",
               "tfrc_set_history_based_min_rtt");
        return PJ_EIGNORED;
    }
    if (history_min_rtt_ms_ != 0)
        PJ_LOG(3, SENDER, "%s: sbwe->history_based_min_rtt is already set as %u, but will be updated to %u.",
               "tfrc_set_history_based_min_rtt", history_min_rtt_ms_, rtt_ms);
    history_min_rtt_ms_ = rtt_ms;
    return PJ_SUCCESS;
}

bool tfrc_sender_bwe::heeds_history(const tfrc_update& step) const
{
    // A report without a start time has a segment_ms of 0 and so counts as the beginning.
    return !step.report.sfu.is_sfu && step.segment_ms < HISTORY_MS && history_.avg_video_tx_bitrate != 0;
}

void tfrc_sender_bwe::history_based_bwe_update_ceiling(const tfrc_update& step)
{
    const uint32_t bitrate = history_.avg_video_tx_bitrate;
    const bool is_forced = params_->history_based_bwe_update_ceiling_forced;
    // Unless forced, history counts only while it lies above the estimate. is_ceiling_updated
    // keeps the same bitrate from being entered again with each report.
    if (!heeds_history(step) || !params_->history_based_bwe_update_ceiling || history_.is_ceiling_updated ||
        (!is_forced && bitrate <= estimate_))
        return;
    // Entered as not congested, so the congestion statistics and the turning point series stay
    // untouched.
    update_ceiling_stats(false, bitrate + params_->history_based_bwe_update_ceiling_audio_reserve,
                         ENUM_UPDATE_CEILING_STATS_FROM_HBWE);
    history_.is_ceiling_updated = true;
    if (bitrate <= estimate_) {
        history_.is_ceiling_forced = true;
        PJ_LOG(3, SENDER, "%s, HBWE update ceiling forced", "history_based_bwe_update_ceiling");
    }
}

/// After an increase: the estimate may rise faster to what earlier calls sent.
void tfrc_sender_bwe::rise_by_history(const tfrc_update& step)
{
    // While the instant ramp-up is enabled and not yet done, the restart isn't tried; the two
    // never happen in the same update.
    if (params_->history_based_bwe_instant_ramp_up && !history_.is_instant_ramp_up_done)
        history_based_bwe_instant_ramp_up(step);
    else if (params_->history_based_fast_ramp_up_restart && !is_fast_ramp_restarted_)
        restart_fast_ramp(step);
}

void tfrc_sender_bwe::history_based_bwe_instant_ramp_up(const tfrc_update& step)
{
    const uint32_t bitrate = history_.avg_video_tx_bitrate;
    const uint32_t threshold = params_->history_based_bwe_instant_ramp_up_threshold;
    // The last condition also keeps the unsigned difference below from wrapping.
    if (!heeds_history(step) || bitrate <= threshold || bitrate <= estimate_)
        return;
    const uint32_t before = estimate_;
    const float ratio = params_->history_based_bwe_instant_ramp_up_ratio;
    // Goes part of the way: from 300,000 towards 900,000 with a ratio of 0.5 gives 600,000.
    estimate_ = to_bitrate(static_cast<float>(before) + static_cast<float>(bitrate - before) * ratio);
    history_.is_instant_ramp_up_done = true;
    PJ_LOG(3, SENDER,
           "In update_sender_bwe, history_based_bwe_instant_ramp_up activated, hbwe: %u bps, threshold: %u bps, ratio: "
           "%.4f, old sender bwe: %u bps, new sender bwe: %u bps",
           bitrate, threshold, ratio, before, estimate_);
}

void tfrc_sender_bwe::restart_fast_ramp(const tfrc_update& step)
{
    const uint32_t bitrate = history_.avg_video_tx_bitrate;
    // PJ_EINVAL stands for a ramp still running, or none at all, and for history that doesn't
    // count. The flag then stays false, so a later increase tries again; after a success
    // rise_by_history() no longer comes here.
    const pj_status_t status = is_fast_ramp_stopped() && heeds_history(step)
                                   ? ko_fast_ramp_controller_hbwe_restart(fast_ramp_, bitrate, estimate_)
                                   : PJ_EINVAL;
    is_fast_ramp_restarted_ = status == PJ_SUCCESS;
    if (is_fast_ramp_restarted_)
        PJ_LOG(3, SENDER, "%s: fast ramp-up restart, status: %d, hbwe_tx_bitrate: %d", "update_sender_bwe", status,
               bitrate);
    else
        PJ_LOG(4, SENDER, "%s: fast ramp-up restart failed, status: %d, hbwe_tx_bitrate: %d", "update_sender_bwe",
               status, bitrate);
}
