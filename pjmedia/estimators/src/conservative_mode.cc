/// Stays below what brought congestion before.

#include "conservative_mode.h"

#include <algorithm>

#include <ko/params/vid_rc.h>
#include <pj/log.h>

#include "measures.h"

namespace {

// Learns from rates that fell a smoothed ceiling, and from it says whether an estimate should be
// held, capped or left to explore. An update calls begin_update, then on_ramp_down if the rate
// falls, then end_update, which stores the state that the next update starts from. The wait
// between explorations grows or shrinks with how each fall compares with the ceiling.
constexpr char SENDER[] = "tfrc_sender_bwe";

/// An estimate that the mode could act on.
bool is_bounded(conservative_state state)
{
    // Relies on the order of the enum: held, capped and exploring must stay the highest values.
    return state >= kConservativeHeld;
}

float share(uint32_t percent, float of)
{
    return static_cast<float>(percent) * of / 100;
}

}  // namespace

// Keeps the pointer, so the parameters must outlive this object. The wait begins at its minimum,
// turned from seconds into milliseconds.
conservative_mode::conservative_mode(const ko_vid_rc_params* params)
    : params_(params), wait_ms_(params->conservative_mode_explore_min_wait_t * 1000)
{
}

void conservative_mode::stop_by_initial_bitrate(uint32_t bitrate)
{
    if (is_stopped_ || !params_->conservative_mode_disable_by_init_bwe)
        return;
    const uint32_t upper = params_->conservative_mode_init_bwe_upper_bound;
    const uint32_t lower = params_->conservative_mode_init_bwe_lower_bound;
    // Rates equal to a bound don't stop the mode. Once set, the flag stays, as the check above
    // returns early.
    is_stopped_ = bitrate > upper || bitrate < lower;
    PJ_LOG(3, SENDER,
           "%s conservative_mode_should_stop: %d, init_bwe: %u, conservative_mode_init_bwe_upper_bound: %u, "
           "conservative_mode_init_bwe_lower_bound: %u.",
           "tfrc_update_conservative_mode_should_stop", is_stopped_, bitrate, upper, lower);
}

const ema_filter& conservative_mode::ceiling() const
{
    return params_->conservative_mode_apply_cong_ceiling ? congestion_ceiling_ : ramp_down_ceiling_;
}

float conservative_mode::cap() const
{
    // With 90 percent and a ceiling of 500,000 the cap is 450,000.
    return share(params_->conservative_mode_ceiling_pct, ceiling().value);
}

bool conservative_mode::is_waiting(const pj_timestamp& now) const
{
    return wait_start_.u64 != 0 && ms_since(wait_start_, now) <= wait_ms_;
}

// The first condition that applies wins, so the cap matters only on a slow link with a known
// ceiling and a running wait.
conservative_state conservative_mode::state(uint32_t estimate, const pj_timestamp& now) const
{
    if (!params_->conservative_mode_enabled || is_stopped_)
        return kConservativeOff;
    // At least one sample is required even if the parameter is 0, as an empty filter has no
    // ceiling to compare with.
    if (ceiling().count < std::max(params_->conservative_mode_ceiling_num_samples, 1u))
        return kConservativeLearning;
    if (ceiling().value > static_cast<float>(params_->conservative_mode_bw_thresh_kbps) * 1000)
        return kConservativeFastLink;
    // Widened to 64 bits so that the conversion from kbps can't overflow.
    if (estimate <= uint64_t{params_->conservative_mode_bw_thresh_kbps_lower_bound} * 1000)
        return kConservativeLowEstimate;
    if (!is_waiting(now))
        return kConservativeExploring;
    // With a cap of 450,000, an estimate of 460,000 is held, while 440,000 may still grow up to
    // the cap.
    return static_cast<float>(estimate) >= cap() ? kConservativeHeld : kConservativeCapped;
}

void conservative_mode::begin_update(uint32_t estimate, uint32_t since_update_ms, const pj_timestamp& now)
{
    // The time that passed belongs to the state that was in force, not to the one about to be
    // computed.
    if (last_state_ == kConservativeHeld)
        stats_.held_ms += since_update_ms;
    else if (last_state_ == kConservativeCapped)
        stats_.capped_ms += since_update_ms;
    else if (last_state_ == kConservativeExploring)
        stats_.exploring_ms += since_update_ms;

    // Ceilings from before the mode was off may no longer fit the link, so learning starts afresh.
    if (last_state_ == kConservativeOff && state(estimate, now) != kConservativeOff && ceiling().count > 0) {
        ramp_down_ceiling_ = congestion_ceiling_ = {};
        PJ_LOG(3, SENDER, "Reset ceiling ema data as conservative mode is re-enabled");
    }
}

void conservative_mode::on_ramp_down(uint32_t estimate, bool is_congested, const pj_timestamp& now)
{
    if (!params_->conservative_mode_enabled)
        return;
    // Read before the filters take the new rate, which would otherwise be compared with a ceiling
    // it had already pulled down.
    const float ceiling_before = ceiling().value;
    const float weight = params_->conservative_mode_ceiling_ema_alpha;
    rtcp_ema_filter_update2(&ramp_down_ceiling_, static_cast<float>(estimate), weight);
    // A fall without congestion feeds only the ramp-down ceiling. If the congestion ceiling is in
    // use, the wait stays as it is too.
    if (is_congested)
        rtcp_ema_filter_update2(&congestion_ceiling_, static_cast<float>(estimate), weight);
    else if (params_->conservative_mode_apply_cong_ceiling)
        return;

    const bool restarts = adapt_wait(estimate, ceiling_before, state(estimate, now));
    // A fall while exploring starts a new wait in any case; other falls do so only if
    // conservative_mode_explore_stateful is off.
    if (last_state_ == kConservativeExploring || (restarts && !params_->conservative_mode_explore_stateful))
        wait_start_ = now;
    PJ_LOG(4, SENDER,
           "In update_conservative_mode_data_for_ramp_down, adding last_sender_side_bwe %d to %s ema %d, wait %d",
           estimate, params_->conservative_mode_apply_cong_ceiling ? "congestion ceiling" : "ceiling",
           static_cast<int>(ceiling().value), wait_ms_);
}

bool conservative_mode::adapt_wait(uint32_t estimate, float ceiling_before, conservative_state state_now)
{
    const auto rate = static_cast<float>(estimate);
    // Failing near or above the old ceiling means the link still gives about as much, so the wait
    // drops to its minimum.
    if (rate >= share(params_->conservative_mode_explore_thresh_pct, ceiling_before)) {
        wait_ms_ = params_->conservative_mode_explore_min_wait_t * 1000;
        return true;
    }
    // Failing well below it doubles the wait up to the maximum: 10 s becomes 20 s, then 40 s. Both
    // states must be bounded, so falls during learning don't count.
    if (rate <= share(params_->conservative_mode_explore_backoff_thresh_pct, ceiling_before) &&
        is_bounded(last_state_) && is_bounded(state_now)) {
        wait_ms_ = std::min(wait_ms_ * 2, params_->conservative_mode_explore_max_wait_t * 1000);
        return true;
    }
    // In between, the length stays, and the wait begins anew only on entering a bounded state from
    // one other than the low estimate.
    return last_state_ != kConservativeLowEstimate && !is_bounded(last_state_) && is_bounded(state_now);
}

void conservative_mode::end_update(uint32_t estimate, const pj_timestamp& now)
{
    // Uses the finished estimate, as this state decides how the next update books its time and
    // judges a fall.
    const conservative_state current = state(estimate, now);
    if (current != last_state_)
        PJ_LOG(3, SENDER, "Conservative mode state changes from %d to %d", last_state_, current);
    if (current == kConservativeHeld)
        stats_.held_count++;
    last_state_ = current;
}
