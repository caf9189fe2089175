/// How a sender's estimate goes up and down.

#include "sender_estimator.h"

#include <cmath>
#include <iterator>

#include <pj/log.h>

// Holds a sender's estimate and the steps that move it, for derived estimators that decide when to
// take them. They can ask whether enough time has passed, raise or lower the estimate, bound it,
// and record the action and the value; the recorded times in turn hold back the next step. The
// peer's estimate comes in separately and leaves a flag that a later check for a turning point
// consumes. Round-trip times are in microseconds, while their thresholds in the parameters are in
// milliseconds.
void bwe_event_counter_add(bwe_event_counter* counter, uint32_t signals)
{
    for (size_t i = 0; i < std::size(counter->counts); ++i)
        counter->counts[i] += (signals >> i) & 1;
}

template <class Params>
sender_estimator<Params>::sender_estimator(const sender_bwe_op* table, const Params* params, uint32_t bitrate)
    : sender_bwe{table}, params_(params), estimate_(bitrate), initial_bitrate_(bitrate)
{
}

// ---- both sides' estimates ----

template <class Params>
pj_status_t sender_estimator<Params>::set_remote_bitrate(uint32_t bitrate)
{
    if (bitrate == 0)
        return PJ_SUCCESS;
    // The flag stays set through later rises until turned_with_remote takes it. The first value is
    // compared with 0, so it is no drop.
    has_remote_dropped_ |= bitrate < remote_;
    remote_ = bitrate;
    return PJ_SUCCESS;
}

template <class Params>
void sender_estimator<Params>::clamp(uint32_t min, uint32_t max, const char* sender)
{
    const uint32_t before = estimate_;
    if (max != 0)
        estimate_ = std::min(estimate_, max);
    // The minimum comes last, so it wins when it is above the maximum. A maximum of 0 sets no
    // limit.
    estimate_ = std::max(estimate_, min);
    if (estimate_ != before)
        PJ_LOG(3, sender, "BWE changed and clamped to %d", estimate_);
}

template <class Params>
bool sender_estimator<Params>::turned_with_remote(uint32_t before)
{
    const bool has_dropped = has_remote_dropped_;
    // Cleared whatever the outcome, so one drop of the peer's is weighed only once.
    has_remote_dropped_ = false;
    // With a percentage of 15, an estimate that was 1,000,000 has to end below about 850,000 to
    // turn.
    const float kept = 1 - static_cast<float>(params_->receive_side_congestion_drop_pct) / 100;
    if (!has_dropped || direction_ != BWE_RAMPED_UP || estimate_ >= before ||
        kept * static_cast<float>(before) <= static_cast<float>(estimate_))
        return false;
    bwe_event_counter_add(&signals_, BWE_SIGNAL_REMOTE_DROP);
    // Further drops are no turning points until the direction is up again.
    direction_ = BWE_RAMPED_DOWN;
    return true;
}

// ---- steps ----

template <class Params>
bool sender_estimator<Params>::may_increase(const pj_timestamp& now) const
{
    const uint32_t interval = params_->sender_side_rc_min_adjustment_interval_ms;
    // An interval of 0 turns the wait off.
    return interval == 0 || ms_since(last_increase_, now) > interval;
}

template <class Params>
bool sender_estimator<Params>::may_decrease(const pj_timestamp& now) const
{
    const uint32_t interval = params_->sender_side_rc_min_rd_adjustment_interval_ms;
    return interval == 0 || ms_since(last_decrease_, now) > interval;
}

template <class Params>
void sender_estimator<Params>::decrease(const bwe_decrease& step, bool heeds_remote)
{
    float share = step.factor * step.loss;
    if (step.is_congested) {
        const float min_share = static_cast<float>(params_->min_decrease_factor_on_congestion) / 100;
        // With a loss of 0.1, a high loss of 0.2, a factor of 0.5 and a minimum of 15 percent, the
        // share is max(0.1, 0.15), so 1,000,000 falls to about 850,000. Without congestion it is
        // 0.05, which gives about 950,000.
        share = std::max(std::max(step.loss, step.high_loss) * step.factor, min_share);
    }
    estimate_ = to_bitrate((1 - share) * static_cast<float>(estimate_));
    // A remote estimate of 0 would pull this one down to 0, so callers may ask for this only once
    // the peer's is known.
    if (heeds_remote)
        estimate_ = std::min(estimate_, remote_);
}

template <class Params>
float sender_estimator<Params>::lower_bound(bool is_congested, uint32_t peer_rx_rate, uint32_t age_ms) const
{
    const auto estimate = static_cast<float>(estimate_);
    const int32_t max_age_ms = params_->sbwe_ramp_down_target_lower_recent_thr_msec;
    if (!params_->use_sbwe_ramp_down_target_lower || max_age_ms <= 0 || age_ms >= static_cast<uint32_t>(max_age_ms))
        return estimate;
    float multiplier = params_->sbwe_ramp_down_target_lower_multiplier;
    if (!is_congested && params_->sbwe_ramp_down_target_lower_multiplier_pl > 0)
        multiplier = params_->sbwe_ramp_down_target_lower_multiplier_pl;
    // An estimate of 700,000 with a received rate of 1,000,000 and a multiplier of 0.9 gives
    // 900,000. Only the bound is returned; the estimate itself stays.
    return std::max(estimate, static_cast<float>(peer_rx_rate) * multiplier);
}

template <class Params>
void sender_estimator<Params>::increase(bool is_additive, float factor)
{
    is_additive_ = is_additive;
    // A negative step counts as 0, as the cast would turn it into a huge increase.
    if (is_additive)
        estimate_ += static_cast<uint32_t>(std::max(params_->additive_sender_bwe_inc_near_max, 0));
    else
        estimate_ = to_bitrate(static_cast<float>(estimate_ + 1000) * (1 + factor));
}

/// The bounds of the parameters, each raised by the reserve.
template <class Params>
void sender_estimator<Params>::clamp_to_target(uint32_t reserve)
{
    estimate_ = std::max(estimate_, static_cast<uint32_t>(params_->min_target_bitrate) + reserve);
    // Here the maximum wins over a minimum above it, the reverse of clamp.
    estimate_ = std::min(estimate_, static_cast<uint32_t>(params_->max_target_bitrate) + reserve);
}

template <class Params>
void sender_estimator<Params>::note_action(bwe_action action, const pj_timestamp& now)
{
    last_action_ = action;
    if (action == BWE_RAMPED_UP) {
        last_increase_ = now;
        actions_.ramp_ups++;
    } else if (action == BWE_RAMPED_DOWN) {
        last_decrease_ = now;
        actions_.ramp_downs++;
    } else if (action == BWE_HELD) {
        actions_.holds++;
    } else {
        actions_.pauses++;
    }
}

template <class Params>
void sender_estimator<Params>::add_action_time(uint32_t ms)
{
    // Relies on last_action_, so time has to be added before note_action stores the next action.
    // Pauses get no time.
    if (last_action_ == BWE_RAMPED_UP)
        actions_.ramp_up_ms += ms;
    else if (last_action_ == BWE_RAMPED_DOWN)
        actions_.ramp_down_ms += ms;
    else if (last_action_ == BWE_HELD)
        actions_.hold_ms += ms;
}

template <class Params>
void sender_estimator<Params>::note_estimate(const pj_timestamp& now)
{
    running_stat_add(&estimates_, static_cast<int32_t>(estimate_));
    running_stat_add(&interval_estimates_, static_cast<int32_t>(estimate_));
    last_update_ = now;
}

// ---- tests of the round-trip time ----

template <class Params>
void sender_estimator<Params>::count_rtt(int32_t rtt)
{
    if (rtt <= 0)
        return;
    rtt_count_++;
    if (highest_rtt_ == 0)
        highest_rtt_ = rtt;
}

template <class Params>
bool sender_estimator<Params>::is_above_highest_rtt(int32_t rtt)
{
    const int32_t step_ms = params_->rtt_congestion_step_highest;
    // With a step of 100 ms and a highest of 50,000, the test passes from 150,000 on. That value
    // becomes the new highest, so staying there doesn't pass again.
    if (step_ms <= 0 || rtt < int64_t{step_ms} * 1000 + highest_rtt_)
        return false;
    highest_rtt_ = rtt;
    highest_rtt_count_++;
    return true;
}

template <class Params>
bool sender_estimator<Params>::is_multiple_of_rtt(int32_t rtt, int32_t base) const
{
    const int32_t threshold_ms = params_->double_rtt_congestion_threshold;
    const float multiplier = params_->double_rtt_multiplier;
    return threshold_ms > 0 && multiplier > 0 && rtt / 1000 >= threshold_ms &&
           static_cast<float>(rtt) >= std::trunc(static_cast<float>(base) * multiplier);
}

template <class Params>
bool sender_estimator<Params>::is_long_rtt(int32_t rtt) const
{
    const int32_t threshold_ms = params_->abs_rtt_congestion_threshold;
    return threshold_ms > 0 && rtt / 1000 >= threshold_ms;
}

template <class Params>
bool sender_estimator<Params>::lacks_rtt(int32_t rtt, uint32_t segment_ms) const
{
    const int32_t threshold_ms = params_->no_initial_rtt_threshold;
    return threshold_ms > 0 && rtt == 0 && segment_ms >= static_cast<uint32_t>(threshold_ms);
}

// The definitions are in this file only, so another type of parameters needs its own line here and
// in the header.
template class sender_estimator<ko_vid_rc_params>;
template class sender_estimator<ko_sender_bwe_params>;
