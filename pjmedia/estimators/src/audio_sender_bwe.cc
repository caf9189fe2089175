/// Estimates what may be sent in a call without pictures: by losses, round-trip times and reports that stay away.

#include <pj/log.h>
#include <pj/pool.h>
#include <pjmedia/sender_estimators.h>

#include "sender_estimator.h"

namespace {

// Moves an audio call's send estimate up or down with the reports that come in. The first accepted
// report only supplies the starting bit rate. Later ones go through collect_signals, measure_loss,
// change_bitrate and finish, which hand one audio_update along, so the order of these steps
// matters. get_target_bitrate then joins the estimate with the remote side's by combine_policy.
// What must last between updates, such as the estimate, the last direction and the last receiver
// report number, stays in the object.
constexpr char SENDER[] = "audio_sender_bwe";

using audio_params = ko_sender_bwe_params;

// Lives for one call of update, since it refers to the caller's report and doesn't copy it.
struct audio_update {
    const rc_rtcp_report& report;
    sender_bwe_update_source source;
    pj_timestamp now;
    uint32_t segment_ms;  ///< age of the call's current part
    // BWE_SIGNAL_ bits; several may be set at once, and any of them asks for a decrease.
    uint32_t signals = 0;
    bwe_decrease decrease = {};
};

class audio_sender_bwe : public sender_estimator<audio_params> {
public:
    audio_sender_bwe(const audio_params* params, uint32_t bitrate);

    void clamp_bitrate(uint32_t min, uint32_t max);
    uint32_t get_target_bitrate();
    pj_status_t update(const rc_rtcp_report* report, sender_bwe_update_source source);
    void get_stats(sender_bwe_stats* stats);
    void reset_stats();

private:
    pj_status_t collect_signals(audio_update& step);
    void measure_loss(audio_update& step);
    bool rtt_indicates_congestion(const running_stat& rtt, uint32_t segment_ms);
    bwe_action change_bitrate(const audio_update& step);
    void ramp_down(const audio_update& step);
    void update_audio_ceiling_stats(uint32_t rate);
    void finish(const audio_update& step, uint32_t before);

    // Latched by get_target_bitrate, and nothing in this class clears it, so the target stays the
    // smaller of the two estimates under policy 2.
    bool is_sender_inflection_reached_ = false;
    bool is_receiver_inflection_reached_ = false;
    // Counts only those round trips that reach the test against the minimum; the tests before it
    // in rtt_indicates_congestion return first.
    uint32_t double_rtt_count_ = 0;
    running_stat ceilings_;  ///< estimates at turning points
};

// Each slot wraps a member function so that it can be called through the plain operations table.
const sender_bwe_op AUDIO_SENDER_BWE_OP = {
    .clamp_bitrate = sender_bwe_slot<&audio_sender_bwe::clamp_bitrate>::call,
    .get_target_bitrate = sender_bwe_slot<&audio_sender_bwe::get_target_bitrate>::call,
    .update = sender_bwe_slot<&audio_sender_bwe::update>::call,
    .set_remote_bitrate = sender_bwe_slot<&audio_sender_bwe::set_remote_bitrate>::call,
    .get_remote_bitrate = sender_bwe_slot<&audio_sender_bwe::get_remote_bitrate>::call,
    .get_sender_bitrate = sender_bwe_slot<&audio_sender_bwe::get_sender_bitrate>::call,
    .get_last_target = sender_bwe_slot<&audio_sender_bwe::get_last_target>::call,
    .get_stats = sender_bwe_slot<&audio_sender_bwe::get_stats>::call,
    .reset_stats = sender_bwe_slot<&audio_sender_bwe::reset_stats>::call,
};

audio_sender_bwe::audio_sender_bwe(const audio_params* params, uint32_t bitrate)
    : sender_estimator(&AUDIO_SENDER_BWE_OP, params, bitrate)
{
    PJ_LOG(3, SENDER, "audio_sender_bwe_create init_bwe %d, combine_policy %d", bitrate, params->combine_policy);
}

// ---- the target ----

uint32_t audio_sender_bwe::get_target_bitrate()
{
    // The remote estimate has no say yet, and last_target_ keeps its old value on this path.
    if (!is_remote_above_min())
        return estimate_;
    const uint32_t smaller = std::min(estimate_, remote_);
    // Policy 0 takes the smaller estimate from the start. Policies 2 and 3 follow one side alone
    // until the two estimates first meet, and the smaller one from then on. Other values follow
    // the remote side.
    switch (params_->combine_policy) {
        case 0:
            last_target_ = smaller;
            break;
        case 2:
            // With an estimate of 300,000 and a remote of 200,000 the target is 300,000. Once the
            // remote reaches 300,000 the flag is set, and a later remote of 200,000 does bring the
            // target down to 200,000.
            if (estimate_ != 0 && remote_ >= estimate_ && !is_sender_inflection_reached_) {
                is_sender_inflection_reached_ = true;
                PJ_LOG(3, SENDER, "sender side rampup: inflection point");
            }
            last_target_ = is_sender_inflection_reached_ ? smaller : estimate_;
            break;
        case 3:
            // The mirror of policy 2: the remote side leads until it is no longer above the local
            // estimate.
            if (estimate_ != 0 && remote_ <= estimate_ && !is_receiver_inflection_reached_) {
                is_receiver_inflection_reached_ = true;
                PJ_LOG(3, SENDER, "receive side rampup: inflection point");
            }
            last_target_ = is_receiver_inflection_reached_ ? smaller : remote_;
            break;
        default:
            last_target_ = remote_;
    }
    return last_target_;
}

void audio_sender_bwe::clamp_bitrate(uint32_t min, uint32_t max)
{
    // Read before the clamp, because a turning point is recorded with the rate that held until
    // then.
    const uint32_t before = estimate_;
    clamp(min, max, SENDER);
    if (turned_with_remote(before))
        update_audio_ceiling_stats(before);
}

void audio_sender_bwe::update_audio_ceiling_stats(uint32_t rate)
{
    running_stat_add(&ceilings_, static_cast<int32_t>(rate));
    PJ_LOG(3, SENDER, "%s, audio_sender_bwe, found a turning point: %dKbps, total seen %d",
           "update_audio_ceiling_stats", rate / 1000, ceilings_.count);
}

// ---- an update ----

pj_status_t audio_sender_bwe::update(const rc_rtcp_report* report, sender_bwe_update_source source)
{
    // Other kinds of report are refused before any state changes.
    if (!report || report->kind != RC_REPORT_AUDIO)
        return pj_invalid_arg();
    const pj_timestamp now = pj_now();
    // Zero means not started. This report's losses and delays are not looked at, and an initial
    // bit rate of 0 leaves the next report to try again.
    if (estimate_ == 0) {
        estimate_ = report->initial_bitrate;
        last_update_ = now;
        return PJ_SUCCESS;
    }
    // A segment that hasn't started counts as 0 ms old, so none of the time limits tested by
    // has_lasted can be met.
    audio_update step = {
        .report = *report,
        .source = source,
        .now = now,
        .segment_ms = report->segment_start.u64 ? ms_since(report->segment_start, now) : 0,
    };
    // Taken from the first report that has one; later reports don't replace it.
    if (min_remote_ == 0 && report->min_remote_estimate != 0) {
        min_remote_ = report->min_remote_estimate;
        PJ_LOG(3, SENDER, "min_remote_bitrate_estimate is %d", min_remote_);
    }
    // Leaves before the estimate, the last action or the report number are touched, so a quiet
    // periodic look has no effect on them.
    if (const pj_status_t status = collect_signals(step)) {
        PJ_LOG(2, SENDER, "%s: Cannot update non loss congestion flag with status %d", "update_audio_sender_bwe",
               status);
        return status;
    }
    measure_loss(step);

    add_action_time(ms_since(last_update_, now));
    // Needed below, when change_bitrate has already overwritten the estimate.
    const uint32_t before = estimate_;
    note_action(change_bitrate(step), now);
    // direction_ skips over holds, so up, held, down still counts as one turn, with the rate
    // before the fall as its ceiling. A second decrease in a row adds neither a ceiling nor signal
    // counts.
    if (direction_ == BWE_RAMPED_UP && last_action_ == BWE_RAMPED_DOWN) {
        bwe_event_counter_add(&signals_, step.signals);
        update_audio_ceiling_stats(before);
    }
    if (last_action_ != BWE_HELD)
        direction_ = last_action_;
    finish(step, before);
    return PJ_SUCCESS;
}

/// PJ_EIGNORED when the regular look at the link finds that reports come, and so has nothing to tell.
pj_status_t audio_sender_bwe::collect_signals(audio_update& step)
{
    const running_stat& rtt = step.report.rtt;
    // A threshold of 0 or less turns its test off; compared directly, 0 would be met by any
    // duration.
    const auto has_lasted = [](uint32_t ms, int32_t threshold_ms) {
        return threshold_ms > 0 && ms >= static_cast<uint32_t>(threshold_ms);
    };
    if (step.source == UPDATE_BITRATE_FROM_PERIODIC_EVENT) {
        // Silence can't be longer than the segment. If the last RTCP came 9,000 ms ago but the
        // segment is 2,000 ms old, 2,000 ms count.
        const uint32_t silent_ms = std::min(step.segment_ms, ms_since(step.report.last_rtcp_time, step.now));
        if (!has_lasted(silent_ms, params_->no_rtcp_received_threshold))
            return PJ_EIGNORED;
        PJ_LOG(3, SENDER, "Audio sender bwe, UPDATE_BITRATE_FROM_PERIODIC_EVENT, no RTCP received in %d ms", silent_ms);
        step.signals |= BWE_SIGNAL_MISSING_RTCP;
    } else if (step.source == UPDATE_BITRATE_FROM_RTCP_RR) {
        // last_new_data_ moves in finish, when the report number changes, so repeated reports let
        // this grow.
        const uint32_t stale_ms = std::min(step.segment_ms, ms_since(last_new_data_, step.now));
        // Has to run once per receiver report, as it also counts round trips, which change_bitrate
        // needs before it allows an increase.
        if (rtt_indicates_congestion(rtt, step.segment_ms))
            step.signals |= BWE_SIGNAL_RTT;
        if (rtt.last == 0 && has_lasted(step.segment_ms, params_->initial_rtt_congestion_threshold))
            step.signals |= BWE_SIGNAL_EMPTY_RR;
        // finish stores the number only later, so this still compares with the previous update's.
        if (step.report.rr_seq == last_rr_seq_ && has_lasted(stale_ms, params_->no_data_received_threshold))
            step.signals |= BWE_SIGNAL_NO_NEW_DATA;
    }
    // Other sources get here with no signals, and then only loss can bring the rate down.
    return PJ_SUCCESS;
}

void audio_sender_bwe::measure_loss(audio_update& step)
{
    // Loss is a fraction and the parameters are percentages: a high loss of 10 becomes 0.1.
    step.decrease = {
        .loss = params_->use_plr_ema ? step.report.loss_average : step.report.loss,
        .high_loss = static_cast<float>(params_->sender_side_rc_high_pkt_loss) / 100,
        .factor = static_cast<float>(params_->sender_side_rate_decrease_factor) / 100,
    };
    // Must be set before the loss bit is added, so that it tells congestion seen by other signs
    // from mere loss.
    step.decrease.is_congested = step.signals != 0;
    if (step.decrease.loss >= step.decrease.high_loss)
        step.signals |= BWE_SIGNAL_LOSS;
}

// Round-trip times are in microseconds and most thresholds in milliseconds. The first test that
// matches decides, and without a sample nothing is counted.
bool audio_sender_bwe::rtt_indicates_congestion(const running_stat& rtt, uint32_t segment_ms)
{
    if (rtt.count == 0)
        return false;
    count_rtt(rtt.last);
    const int32_t first_threshold_ms = params_->initial_rtt_congestion_threshold;
    // Widened before the multiplication, as a threshold above 2,147,483 ms would overflow 32 bits
    // in microseconds. A threshold of 3,000 is compared as 3,000,000.
    if (rtt.count == 1 && first_threshold_ms > 0 && rtt.last > int64_t{first_threshold_ms} * 1000) {
        PJ_LOG(3, SENDER, "audio sender bwe: first rtt %d is greater than congestion threshold %d", rtt.last,
               first_threshold_ms);
        return true;
    }
    // Kept for the log, in case the check below moves the highest value.
    const int32_t highest = highest_rtt_;
    if (is_above_highest_rtt(rtt.last)) {
        PJ_LOG(3, SENDER, "audio sender bwe: rtt %d is greater than HIGHEST rtt %d", rtt.last, highest);
        return true;
    }
    if (is_multiple_of_rtt(rtt.last, rtt.min)) {
        double_rtt_count_++;
        PJ_LOG(3, SENDER, "audio sender bwe: rtt %d is greater than %d and %.4f times min rtt %d", rtt.last,
               params_->double_rtt_congestion_threshold, params_->double_rtt_multiplier, rtt.min);
        return true;
    }
    if (is_long_rtt(rtt.last)) {
        PJ_LOG(3, SENDER, "audio sender bwe: rtt %d is greater than abs rtt %d", rtt.last,
               params_->abs_rtt_congestion_threshold);
        return true;
    }
    if (lacks_rtt(rtt.last, segment_ms)) {
        PJ_LOG(3, SENDER, "audio sender bwe: no valid rtt since start for %d ms, greater than %d", segment_ms,
               params_->no_initial_rtt_threshold);
        return true;
    }
    return false;
}

bwe_action audio_sender_bwe::change_bitrate(const audio_update& step)
{
    // A decrease goes first; an increase is considered only without signals or when it is too
    // early to decrease.
    if (step.signals != 0 && may_decrease(step.now)) {
        ramp_down(step);
        return BWE_RAMPED_DOWN;
    }
    // Loss between the two limits holds the rate: with a low limit of 2 and a high one of 10, 5%
    // loss neither raises nor, by itself, lowers it.
    if (!may_increase(step.now) || rtt_count_ < params_->sbwe_nonzero_rtt_count_thr ||
        step.decrease.loss > static_cast<float>(params_->sender_side_rc_low_pkt_loss) / 100) {
        PJ_LOG(4, SENDER, "In audio_sender_bwe %s, bwe ramp up holds, src %d", "change_bitrate", step.source);
        return BWE_HELD;
    }
    float factor = static_cast<float>(params_->sender_side_rate_increase_factor) / 100;
    // Without a usable remote estimate the growth is halved, so an increase factor of 8 gives 0.04
    // and not 0.08.
    if (!is_remote_above_min())
        factor /= 2;
    increase(params_->force_additive_sender_bwe_inc, factor);
    PJ_LOG(4, SENDER, "In audio_sender_bwe %s, ramping up, sender bwe %d, additive? %d by %d, src %d", "change_bitrate",
           estimate_, is_additive_, params_->additive_sender_bwe_inc_near_max, step.source);
    return BWE_RAMPED_UP;
}

void audio_sender_bwe::ramp_down(const audio_update& step)
{
    // Matches get_target_bitrate: the remote estimate counts in the decrease only where it also
    // limits the target.
    const int32_t policy = params_->combine_policy;
    const bool is_combined = policy == 0 || (policy == 2 && is_sender_inflection_reached_) ||
                             (policy == 3 && is_receiver_inflection_reached_);
    decrease(step.decrease, is_combined && is_remote_above_min());

    const uint32_t received = step.report.peer_audio_rx_rate;
    const float bound =
        lower_bound(step.decrease.is_congested, received, ms_since(step.report.last_rtcp_time, step.now));
    // The bound follows what the peer reports to receive. If the decrease gave 20,000 and the
    // bound is 24,000, the estimate ends at 24,000.
    if (bound > static_cast<float>(estimate_)) {
        estimate_ = to_bitrate(bound);
        PJ_LOG(4, SENDER,
               "In audio_sender_bwe %s, congested, ramping down lower bound capped to %g (peer rx bitrate %d * "
               "multiplier %g)",
               "change_bitrate", bound, received, bound / static_cast<float>(received));
    }
    PJ_LOG(3, SENDER,
           "In audio_sender_bwe %s, ramping down, congestion? %d, plr high? %d (%g%%), sender bwe %d, src %d",
           "change_bitrate", step.decrease.is_congested, (step.signals & BWE_SIGNAL_LOSS) != 0,
           step.decrease.loss * 100, estimate_, step.source);
}

void audio_sender_bwe::finish(const audio_update& step, uint32_t before)
{
    const rc_rtcp_report& report = step.report;
    clamp_to_target(0);
    note_estimate(step.now);
    loss_ = step.decrease.loss;
    // A repeated number leaves last_new_data_ alone, and this is how collect_signals later notices
    // that nothing new arrives.
    if (report.rr_seq != last_rr_seq_) {
        last_rr_seq_ = report.rr_seq;
        last_new_data_ = step.now;
    }
    const auto has = [&](bwe_signal signal) { return (step.signals & signal) != 0; };
    PJ_LOG(3, SENDER,
           "Audio sender bwe: %dK (previous %dK, remote: %dK), packet loss: %d%%, rr last seq: %d, congestion:[rtt %d, "
           "empty_rr %d, missing_rtcp %d, no_new_data %d], RTT:[last:%d, min:%d, max:%d], call segment duration: %d "
           "sec, ceiling: %dK, cur_tx_bitrate: %u kbps, min/max tgt bitrate: %dk/%dk",
           estimate_ / 1000, before / 1000, remote_ / 1000, static_cast<int>(loss_ * 100), last_rr_seq_,
           has(BWE_SIGNAL_RTT), has(BWE_SIGNAL_EMPTY_RR), has(BWE_SIGNAL_MISSING_RTCP), has(BWE_SIGNAL_NO_NEW_DATA),
           report.rtt.last / 1000, report.rtt.min / 1000, report.rtt.max / 1000, step.segment_ms / 1000,
           ceilings_.mean / 1000, report.audio_tx_rate / 1000, params_->min_target_bitrate / 1000,
           params_->max_target_bitrate / 1000);
}

// ---- statistics ----

void audio_sender_bwe::get_stats(sender_bwe_stats* stats)
{
    stats->estimate = interval_estimates_;
    stats->actions = actions_;
    // Counts since creation, as reset_stats leaves ceilings_ alone.
    stats->ceilings_seen = static_cast<uint32_t>(ceilings_.count);
    stats->signals = signals_;
    stats->rtt.highest = highest_rtt_count_;
    stats->rtt.above_min = double_rtt_count_;
    stats->initial_bitrate = initial_bitrate_;
}

// Clears only the counters of the interval; the estimate, the direction and the latched inflection
// flags go on as they were.
void audio_sender_bwe::reset_stats()
{
    interval_estimates_ = {};
    actions_ = {};
    signals_ = {};
    highest_rtt_count_ = 0;
    double_rtt_count_ = 0;
}

}  // namespace

// The object comes from the pool. When that fails, *out is null and PJ_ENOMEM is returned.
pj_status_t audio_sender_bwe_create(pj_pool_t* pool, const ko_sender_bwe_params* params, uint32_t bitrate,
                                    sender_bwe** out)
{
    *out = pj_pool_new<audio_sender_bwe>(pool, params, bitrate);
    return *out ? PJ_SUCCESS : PJ_ENOMEM;
}
