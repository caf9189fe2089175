/// Estimates what may be sent as video.

#include "tfrc_sender_bwe.h"

#include <cmath>

#include <pj/log.h>
#include <pj/pool.h>
#include <pjmedia/sender_estimators.h>

namespace {

// Turns each receiver report into a decrease, an increase or a hold of the video estimate, and
// combines that estimate with the remote one into a target. update() first drops reports that tell
// nothing or come too early, then collects signals and loss, picks the action, and finally records
// turning points and clamps the result. The facts of one update travel in a tfrc_update, which the
// early steps fill and the later ones read, so their order matters. What lasts between updates
// lives in the members. Callers reach the methods through one of two operation tables at the end,
// the smaller of them for SFU use.
constexpr char SENDER[] = "tfrc_sender_bwe";
constexpr uint32_t RESERVE = 10'000;  ///< bps, on top of the bounds of the video's target

/// Signals that count as congestion; losses alone are none.
constexpr uint32_t CONGESTION =
    BWE_SIGNAL_RTT | BWE_SIGNAL_EMPTY_RR | BWE_SIGNAL_MISSING_RTCP | BWE_SIGNAL_NO_NEW_DATA | BWE_SIGNAL_FREEZE;

/// A vid_pause_type: nobody is to get this layer of a simulcast now.
constexpr uint32_t PAUSED_BY_SCHEDULING = 4;

/// Without any report for so long, something is wrong.
constexpr uint32_t MISSING_RTCP_MS = 2500;

float percent(int32_t value)
{
    return static_cast<float>(value) / 100;
}

/// The share that got lost of units that need `count` packets each.
float compound_loss(float loss, uint32_t count)
{
    // One lost packet spoils the whole unit: a loss of 0.1 with 2 packets gives 1 - 0.9 * 0.9 =
    // 0.19. The maximum keeps the result from falling below the plain loss.
    return std::max(loss, 1 - std::pow(1 - loss, static_cast<float>(count)));
}

uint32_t weigh(uint32_t own, uint32_t remote, float remote_weight)
{
    // With a remote weight of 0.25, 800,000 of its own and 400,000 remote give 700,000.
    return to_bitrate((1 - remote_weight) * static_cast<float>(own) + remote_weight * static_cast<float>(remote));
}

/// In units of 8,192, away from 0.
int32_t in_8k(float difference)
{
    // Rounding away from 0 keeps small changes visible: 10,000 is 1.22 units and becomes 2,
    // -10,000 becomes -2, and only no change at all gives 0.
    const float units = difference / 8192;
    return static_cast<int32_t>(units > 0 ? std::ceil(units) : std::floor(units));
}

}  // namespace

tfrc_sender_bwe::tfrc_sender_bwe(const sender_bwe_op* table, const ko_vid_rc_params* params, uint32_t bitrate)
    : sender_estimator(table, params, bitrate),
      rtts_(std::min<uint32_t>(params->rtt_slide_window_size, slide_window::MAX)),
      rtt_times_(std::min<uint32_t>(params->rtt_slide_window_size, slide_window::MAX)),
      video_sent_(std::max<uint32_t>(params->cc_tx_and_peer_rx_slide_window_size, 1)),
      video_received_(video_sent_),
      all_sent_(video_sent_),
      all_received_(video_sent_),
      sender_estimates_(std::min<uint32_t>(params->sender_side_bwe_slide_window_size, slide_window::MAX)),
      conservative_(params)
{
    // The windows for sent and received rates are copies of one empty window and so have the same
    // capacity, which their comparison sample by sample relies on.
    conservative_.stop_by_initial_bitrate(bitrate);
    PJ_LOG(3, SENDER, "tfrc_sender_bwe_create init_bwe %d, sender_side_policy %d", bitrate, params->sender_side_policy);
}

// ---- the target ----

bool tfrc_sender_bwe::is_remote_valid() const
{
    // At its floor it tells nothing, unless it fell there.
    if (params_->consider_remote_bwe_min_valid || has_remote_dropped_ || is_inflection_reached_)
        return is_remote_above_min();
    // With a floor of 30,000, a remote estimate of 31,000 is still ignored and 31,001 counts.
    return remote_ > min_remote_ + 1000;
}

// Not a plain getter: under policies 5 and 6 a call can set the inflection flag, and policy 5 can
// clear it too. That flag in turn affects is_remote_valid(), how ramp_down() heeds the remote
// estimate, and later targets.
uint32_t tfrc_sender_bwe::get_target_bitrate()
{
    if (!is_remote_valid())
        return estimate_;

    const uint32_t smaller = std::min(estimate_, remote_);
    // An estimate that falls has found the limit, even when it never caught up.
    const bool catches_up = estimate_ != 0 && (remote_ >= estimate_ || has_remote_dropped_) && !is_inflection_reached_;
    const auto reach_inflection = [&] {
        is_inflection_reached_ = true;
        PJ_LOG(3, SENDER, "sender side rampup: inflection point");
    };
    switch (params_->video_rc_policy) {
        case 1:
            last_target_ = std::max(estimate_, remote_);
            break;
        case 2:
            // Summed in 64 bits, as two large 32-bit rates could overflow.
            last_target_ = static_cast<uint32_t>((uint64_t{estimate_} + remote_) / 2);
            break;
        case 3:
            last_target_ = estimate_;
            break;
        case 4:
            last_target_ = remote_;
            break;
        case 5:
            // Until the inflection point its own estimate rules alone, so a remote one that is
            // still climbing can't hold it back; afterwards the smaller of the two does.
            if (params_->sbwe_use_remote_est) {
                if (catches_up)
                    reach_inflection();
            } else if (params_->sbwe_reset_inflection_point && is_inflection_reached_) {
                is_inflection_reached_ = false;
                PJ_LOG(3, SENDER, "sender side bwe: use sender bwe only and reset inflection point");
            }
            last_target_ = params_->sbwe_use_remote_est && is_inflection_reached_ ? smaller : estimate_;
            break;
        case 6:
            if (catches_up)
                reach_inflection();
            // The remote estimate gets its weight only after the inflection point; before that it
            // has no influence on the target.
            last_target_ = is_inflection_reached_ ? weigh(estimate_, remote_, params_->remote_est_weight) : estimate_;
            break;
        default:
            last_target_ = smaller;
    }
    return last_target_;
}

void tfrc_sender_bwe::clamp_bitrate(uint32_t min, uint32_t max)
{
    // The old value is needed twice: to see whether the clamp lowered the estimate, and as the
    // rate at which it turned.
    const uint32_t before = estimate_;
    clamp(min, max, SENDER);
    if (estimate_ < before && is_fast_ramp_stopped())
        fast_ramp_controller_leave_additive_mode(fast_ramp_);
    // Without use of the remote estimate an earlier drop of it is forgotten here; otherwise
    // is_remote_valid() would keep taking the drop into account.
    has_remote_dropped_ &= params_->sbwe_use_remote_est;
    // A turn together with the remote estimate is entered as congested, so it reaches the
    // congestion ceilings as well.
    if (turned_with_remote(before))
        update_ceiling_stats(true, before, ENUM_UPDATE_CEILING_STATS_FROM_TURNING_POINT);

    time_series_.log(KO_TS_SBWE_KBPS, static_cast<int32_t>(estimate_ / 1000), pj_now());
}

pj_status_t tfrc_sender_bwe::set_init_bitrate(uint32_t bitrate)
{
    // Equal bounds leave the estimate just one value to take.
    clamp_bitrate(bitrate, bitrate);
    conservative_.stop_by_initial_bitrate(bitrate);
    return PJ_SUCCESS;
}

void tfrc_sender_bwe::take_probed_bitrate(uint32_t probed, uint32_t min, uint32_t max)
{
    // Both bounds are shifted by the reserve: with a maximum of 1,000,000, a probe of 2,000,000
    // gives 1,010,000. The lower bound is applied last and wins if the two conflict.
    const uint32_t bitrate = std::max(min + RESERVE, std::min(probed, max + RESERVE));
    PJ_LOG(3, SENDER,
           "Sender side bwe: taking probed bwe. Current bwe: %dkbps, probed bwe %dkbps, after clamping: %dkbps.",
           estimate_ / 1000, probed / 1000, bitrate / 1000);
    // The remote estimate is replaced too, or an older, lower one would go on limiting the target.
    estimate_ = remote_ = bitrate;
    running_stat_add(&actions_.estimate, static_cast<int32_t>(bitrate / 8192));
    note_estimate(pj_now());
}

// ---- an update ----

pj_status_t tfrc_sender_bwe::update(const rc_rtcp_report* report, sender_bwe_update_source source)
{
    if (!report)
        return PJ_EIGNORED;
    if (report->kind != RC_REPORT_VIDEO)
        return pj_invalid_arg();
    // A pause normally stops all estimation; the one exception is a simulcast layer paused by
    // scheduling, and only if the setting allows it.
    const bool runs_while_paused =
        params_->run_sbwe_on_simulcast_pause_type && report->pause_type == PAUSED_BY_SCHEDULING;
    if (report->is_paused && !runs_while_paused)
        return PJ_EIGNORED;

    const pj_timestamp now = pj_now();
    tfrc_update step = {
        .report = *report,
        .source = source,
        .now = now,
        .segment_ms = report->segment_start.u64 ? ms_since(report->segment_start, now) : 0,
        .since_update_ms = ms_since(last_update_, now),
        .before = estimate_,
    };
    // Runs ahead of the early returns below, so history can supply a ceiling even with a report
    // that changes nothing else.
    history_based_bwe_update_ceiling(step);
    if (min_remote_ == 0 && report->min_remote_estimate != 0) {
        min_remote_ = report->min_remote_estimate;
        PJ_LOG(3, SENDER, "min_remote_bitrate_estimate is %d dir:%s", min_remote_, step.link());
    }
    // The first usable report only provides the starting point. A rise or fall by a factor has no
    // meaning from 0.
    if (estimate_ == 0) {
        estimate_ = report->initial_bitrate;
        last_update_ = now;
        return PJ_SUCCESS;
    }
    // Must come before is_too_early(): it may raise the signal for missing reports, and with a
    // signal set the minimum of packets no longer applies.
    if (tells_nothing(step))
        return PJ_EIGNORED;
    if (is_too_early(step))
        return PJ_SUCCESS;

    // The loss has to be measured before it can be signalled, and may_ramp_down() needs both the
    // loss and the signals.
    collect_signals(step);
    measure_loss(step);
    signal_loss(step);
    const bool may_go_down = may_ramp_down(step);
    // With this setting, signals that come too soon for a decrease end the update here, so it
    // can't turn into an increase or a hold, and finish() isn't reached.
    if (!may_go_down && step.signals != 0 && params_->no_process_ignored_rd) {
        PJ_LOG(4, SENDER, "Ignoring update since not enough time. RD is RR_RTT: %d, ignore: %d",
               (step.signals & BWE_SIGNAL_RTT) != 0, params_->rd_interval_only_plr_rtt);
        return PJ_SUCCESS;
    }
    add_action_time(step.since_update_ms);
    heed_conservative_mode(step);
    // A permitted decrease takes precedence; an increase is considered only without one, and what
    // remains is a hold.
    if (may_go_down && step.signals != 0)
        ramp_down(step);
    else if (may_ramp_up(step))
        ramp_up(step);
    else
        hold(step);
    track_turning_point(step);
    finish(step);
    return PJ_SUCCESS;
}

/// The regular look at the link is of use only when no reports come. Then that is a bad sign.
bool tfrc_sender_bwe::tells_nothing(tfrc_update& step)
{
    if (step.source != UPDATE_BITRATE_FROM_PERIODIC_EVENT || step.is_sfu_downlink())
        return false;
    // Silence can't be longer than the segment itself: in a segment 1,000 ms old, a last report
    // 4,000 ms ago counts as 1,000 ms and raises no alarm.
    const uint32_t silent_ms = std::min(step.segment_ms, ms_since(step.report.last_rtcp_time, step.now));
    if (silent_ms < MISSING_RTCP_MS)
        return true;
    PJ_LOG(3, SENDER, "Video encode sender side, UPDATE_BITRATE_FROM_PERIODIC_EVENT, no RTCP received in %d ms dir:%s",
           silent_ms, step.link());
    step.signals |= BWE_SIGNAL_MISSING_RTCP;
    return false;
}

bool tfrc_sender_bwe::is_too_early(const tfrc_update& step) const
{
    const int32_t min_ms = params_->pkt_loss_threshold_in_milliseconds;
    // The time limit applies to every source and even to updates with a signal, unlike the packet
    // limit below. A setting of 0 or less turns either off.
    if (min_ms > 0 && step.since_update_ms < static_cast<uint32_t>(min_ms)) {
        PJ_LOG(4, SENDER, "Video encode sender side, do not act on the RTCP RR since only elapsed %d ms dir:%s",
               step.since_update_ms, step.link());
        return true;
    }
    const int32_t min_packets = params_->pkt_loss_threshold_in_packets;
    if (min_packets > 0 && step.report.rr_seq != 0 && step.signals == 0 &&
        step.report.peer_packets < static_cast<uint32_t>(min_packets)) {
        PJ_LOG(4, SENDER,
               "Video encode sender side, do not act on the RTCP RR since only %d packets received by peer dir:%s",
               step.report.peer_packets, step.link());
        return true;
    }
    return false;
}

void tfrc_sender_bwe::measure_loss(tfrc_update& step)
{
    // These two bounds make three ranges: at the low one or less the estimate may rise, at the
    // high one or more loss is signalled, and in between loss permits no increase and gives no
    // loss signal.
    int32_t low = params_->sender_side_rc_low_pkt_loss;
    int32_t high = params_->sender_side_rc_high_pkt_loss;
    if (params_->enable_separate_congestion_thresholds) {
        const bool is_down = step.is_sfu_downlink();
        low = is_down ? params_->sender_side_rc_low_pkt_loss_dl : params_->sender_side_rc_low_pkt_loss_ul;
        high = is_down ? params_->sender_side_rc_high_pkt_loss_dl : params_->sender_side_rc_high_pkt_loss_ul;
    }
    step.low_loss = percent(low);

    float loss = params_->use_plr_ema ? step.report.loss_average : step.report.loss;
    const uint32_t count = step.report.packets_per_frame;
    // A frame of several packets suffers more often than a single packet. For 4 packets and a loss
    // of 0.1, policy 1 reckons with 2 packets and gets 0.19, policy 2 with all 4 and gets about
    // 0.34. Downlink loss from an SFU is taken as it is.
    if (!step.is_sfu_downlink() && count > 1 && loss > 0) {
        if (params_->sender_side_policy == 1)
            loss = compound_loss(loss, count / 2);
        else if (params_->sender_side_policy == 2)
            loss = compound_loss(loss, count);
    }
    // Updates from fast RRs have a decrease factor of their own.
    const bool is_fast_rr = step.source == UPDATE_BITRATE_FROM_FAST_RR;
    step.decrease = {
        .loss = loss,
        .high_loss = percent(high),
        .factor = percent(is_fast_rr ? static_cast<int32_t>(params_->sbwe_cong_decr_factor_fast_rr)
                                     : params_->sender_side_rate_decrease_factor),
    };
}

void tfrc_sender_bwe::signal_loss(tfrc_update& step)
{
    if (step.decrease.loss >= step.decrease.high_loss) {
        // Packet headers tell of the same losses again and again.
        const bool is_repeated = step.source == UPDATE_BITRATE_FROM_FAST_RR &&
                                 ms_since(fast_rr_loss_time_, step.now) < params_->sbwe_min_fast_rr_plr_interval_ms;
        if (!is_repeated) {
            step.signals |= BWE_SIGNAL_LOSS;
            // Only fast RRs move this time, so regular reports neither start nor prolong the
            // interval in which repeats are ignored.
            fast_rr_loss_time_ = step.source == UPDATE_BITRATE_FROM_FAST_RR ? step.now : fast_rr_loss_time_;
        }
    }
    if (params_->sbwe_use_plr_classifier)
        classify_loss(step);

    // Set after the classifier has run, so that it covers whatever signals are left by then. Loss
    // alone leaves it false.
    step.decrease.is_congested = step.signals & CONGESTION;
    // Loss does renew the time of the last congestion. A freeze by itself doesn't, although it
    // counts as congestion for the decrease.
    if (step.signals & ~BWE_SIGNAL_FREEZE) {
        last_congestion_ = step.now;
        correlate_freeze(step.now);
    }
}

bool tfrc_sender_bwe::may_ramp_down(const tfrc_update& step) const
{
    // These are the reasons that must keep the regular interval between decreases. With
    // rd_interval_only_plr_rtt set, others such as a freeze may act at once; without it, all of
    // them wait.
    const bool is_urgent = step.decrease.loss >= step.decrease.high_loss || (step.signals & BWE_SIGNAL_RTT);
    return may_decrease(step.now) || (params_->rd_interval_only_plr_rtt && !is_urgent);
}

void tfrc_sender_bwe::heed_conservative_mode(tfrc_update& step)
{
    if (params_->disable_conservative_mode_in_group_segment && !step.report.is_one_to_one)
        conservative_.stop();
    // The mode is brought up to date before its state is read. may_ramp_up() and raise_estimate()
    // then work with this one state throughout the update.
    conservative_.begin_update(estimate_, step.since_update_ms, step.now);
    step.conservative = conservative_.state(estimate_, step.now);
}

bool tfrc_sender_bwe::may_ramp_up(const tfrc_update& step) const
{
    // The fast ramp keeps its own pace, so it skips the interval and the count of round trips, but
    // not the checks below for loss, hold, conservative mode and undershoot.
    const bool is_time = step.source == UPDATE_BITRATE_FROM_FAST_RAMP ||
                         (may_increase(step.now) && rtt_count_ >= params_->sbwe_nonzero_rtt_count_thr);
    return is_time && step.decrease.loss <= step.low_loss && !is_on_hold(step.report.rtt.last) &&
           step.conservative != kConservativeHeld && !is_media_undershooting(step);
}

/// An estimate says nothing as long as much less is sent.
bool tfrc_sender_bwe::is_media_undershooting(const tfrc_update& step) const
{
    if (!params_->stop_ramp_up_when_media_undershoots || step.before == 0)
        return false;
    // Summed and multiplied in 64 bits, since a rate times 100 soon exceeds 32. With 20,000 of
    // audio and 380,000 of video against an estimate of 800,000 the share is 50.
    const uint64_t sent = uint64_t{step.report.audio_tx_rate} + step.report.video_tx_rate;
    const auto share = static_cast<uint32_t>(sent * 100 / step.before);
    const bool undershoots = share < static_cast<uint32_t>(params_->stop_ramp_up_when_media_undershoots_threshold);
    PJ_LOG(4, SENDER, "actual_vs_target_bitrate_percentage: %u, media_undershoot: %d", share, undershoots);
    return undershoots;
}

// ---- down ----

void tfrc_sender_bwe::ramp_down(const tfrc_update& step)
{
    // Called before the decrease, because the conservative mode is to learn the rate at which
    // things went wrong, not the lowered one.
    conservative_.on_ramp_down(estimate_, step.decrease.is_congested, step.now);
    // Only in these cases is the target the smaller of both estimates, so only there does the
    // remote one matter for how far to fall.
    const bool heeds_remote =
        params_->sbwe_use_remote_est && params_->min_sender_estimate_on_drop && is_remote_valid() &&
        (params_->video_rc_policy == 0 || (params_->video_rc_policy == 5 && is_inflection_reached_));
    decrease(step.decrease, heeds_remote);
    bound_decrease(step);

    end_fast_ramp(step);
    note_action(BWE_RAMPED_DOWN, step.now);
    PJ_LOG(3, SENDER,
           "In update_sender_bwe, ramping down, congestion? %d, plr high? %d (%g%%), sender bwe %d, src %d dir:%s",
           step.decrease.is_congested, (step.signals & BWE_SIGNAL_LOSS) != 0, step.decrease.loss * 100, estimate_,
           step.source, step.link());
}

/// The estimate needn't fall below what the peer receives, but the conservative mode may want it to.
void tfrc_sender_bwe::bound_decrease(const tfrc_update& step)
{
    const uint32_t received = step.report.peer_video_rx_rate;
    const float bound =
        lower_bound(step.decrease.is_congested, received, ms_since(step.report.peer_video_rx_time, step.now));
    if (bound > static_cast<float>(estimate_))
        PJ_LOG(4, SENDER,
               "In update_sender_bwe, congested, ramping down lower bound capped to %g (peer rx bitrate %d * "
               "multiplier %g dir:%s)",
               bound, received, bound / static_cast<float>(received), step.link());

    // Asked anew, not read from the step, since on_ramp_down() and the decrease came in between.
    const conservative_state state = conservative_.state(estimate_, step.now);
    const float cap = conservative_.cap();
    const bool is_capped = params_->conservative_mode_override_rd_target_lower_bound && cap < bound &&
                           (state == kConservativeHeld || state == kConservativeCapped);
    if (!is_capped) {
        // Stored without a comparison, so the bound must already allow for the decreased estimate.
        estimate_ = to_bitrate(bound);
    } else if (static_cast<float>(estimate_) > cap) {
        // The cap lowers but never raises here: with a cap of 400,000 an estimate of 450,000 falls
        // to it, while one of 300,000 stays, even if the bound were 500,000.
        estimate_ = to_bitrate(cap);
        PJ_LOG(4, SENDER,
               "In update_sender_bwe, ramping down upper bound capped to %g in conservative mode (conservative ceiling "
               "ema %g * thresh %g)",
               cap, cap * 100 / static_cast<float>(params_->conservative_mode_ceiling_pct),
               static_cast<float>(params_->conservative_mode_ceiling_pct) / 100);
    }
}

// ---- up ----

void tfrc_sender_bwe::ramp_up(const tfrc_update& step)
{
    // Must come first, as it sets the pause flag tested below. It may also lower the estimate by a
    // fallback, so what follows can't assume that it still equals step.before.
    const ramp_up_ceiling ceiling_now = handle_pause_and_resume_ramp_up(step);
    const bool skips_pause =
        step.source == UPDATE_BITRATE_FROM_FAST_RAMP && params_->strm_param.fr.fr_skip_ramp_up_pause;
    if (params_->enable_cc_bwe_slow_ramp_up && is_ramp_up_paused_ && !skips_pause) {
        running_stat_add(&actions_.paused_kbps, static_cast<int32_t>(estimate_ / 1000));
        note_action(BWE_PAUSED, step.now);
        PJ_LOG(3, SENDER, "In update_sender_bwe, Bwe ramp up is being paused, src %d dir:%s", step.source, step.link());
        return;
    }
    raise_estimate(step);
    note_action(BWE_RAMPED_UP, step.now);
    PJ_LOG(4, SENDER,
           "In update_sender_bwe, ramping up, close_to_ceiling? %d, sender bwe %d, ceiling_est %d, additive? %d by %d, "
           "ceiling by cc %d, src %d dir:%s",
           ceiling_now.is_close, estimate_, ceiling(), is_additive_, params_->additive_sender_bwe_inc_near_max,
           ceiling_now.rate, step.source, step.link());

    // Works on the estimate after the regular increase; the test for the maximum comes after it,
    // so that a jump by history can end the fast ramp in the same update.
    rise_by_history(step);
    end_fast_ramp_at_max(step);
    // Closeness was judged before this increase, which is still granted; the pause takes effect
    // from the next update. pause_time_ starts the hold time that pause_by_signals() waits for.
    if (params_->enable_cc_bwe_slow_ramp_up && !params_->cc_bwe_slow_ramp_up_peer_rx_bitrate && ceiling_now.is_close) {
        PJ_LOG(3, SENDER, "Pause sender bwe ramp up");
        is_ramp_up_paused_ = true;
        pause_time_ = step.now;
    }
}

void tfrc_sender_bwe::raise_estimate(const tfrc_update& step)
{
    const bool is_fast_ramp = step.source == UPDATE_BITRATE_FROM_FAST_RAMP;
    float factor = percent(is_fast_ramp ? params_->sender_side_rate_increase_factor_fr
                                        : params_->sender_side_rate_increase_factor);
    const int32_t policy = params_->video_rc_policy;
    // Without a valid remote estimate to check against, these policies climb at half the pace: 8%
    // becomes 4%.
    if (!is_remote_valid() && (policy == 2 || policy == 5 || policy == 6))
        factor /= 2;
    increase(is_additive_step(step), factor);
    // The cap comes after the increase, since that could carry the estimate past it.
    if (step.conservative == kConservativeCapped)
        estimate_ = std::min(estimate_, to_bitrate(conservative_.cap()));
}

void tfrc_sender_bwe::hold(const tfrc_update& step)
{
    note_action(BWE_HELD, step.now);
    PJ_LOG(4, SENDER, "In update_sender_bwe, Bwe ramp up holds, src %d dir:%s", step.source, step.link());
}

// ---- the fast ramp ----

bool tfrc_sender_bwe::is_fast_ramp_stopped() const
{
    // False without a controller too, so it doesn't mean that a ramp is running; end_fast_ramp()
    // therefore tests the pointer first.
    return fast_ramp_ && fast_ramp_controller_is_stopped(fast_ramp_, FAST_RAMP_OUTGOING);
}

/// The estimate went down.
void tfrc_sender_bwe::end_fast_ramp(const tfrc_update& step)
{
    if (!fast_ramp_)
        return;
    if (!is_fast_ramp_stopped()) {
        PJ_LOG(3, SENDER, "fast ramp: stop due to bwe ramp down dir:%s", step.link());
        fast_ramp_controller_stop(fast_ramp_, FAST_RAMP_OUTGOING);
    }
    // Done for a ramp that had stopped earlier as well, because the additive mode can outlast it
    // and would keep is_additive_step() true.
    fast_ramp_controller_leave_additive_mode(fast_ramp_);
}

void tfrc_sender_bwe::end_fast_ramp_at_max(const tfrc_update& step)
{
    if (!fast_ramp_ || is_fast_ramp_stopped() ||
        !ko_fast_ramp_controller_has_reached_max_target_bitrate(fast_ramp_, estimate_, params_->max_target_bitrate,
                                                                history_.avg_video_tx_bitrate))
        return;
    PJ_LOG(3, SENDER, "fast ramp: stop due to reaching max bitrate dir:%s", step.link());
    fast_ramp_controller_stop(fast_ramp_, FAST_RAMP_OUTGOING);
    // The additive mode begins only after the stop, and is_additive_step() requires both.
    fast_ramp_controller_enter_additive_mode(fast_ramp_);
}

// ---- the end of an update ----

void tfrc_sender_bwe::track_turning_point(const tfrc_update& step)
{
    if (params_->additive_sender_bwe_inc_near_max <= 0 && !params_->enable_bwe_ceiling_calc_by_turning_pt)
        return;
    const auto rate = static_cast<int32_t>(step.before);
    // direction_ keeps the last real movement, so a hold or a pause in between doesn't hide a
    // turn: up, hold, down is still a peak. The rate before this update is then the peak, or the
    // low point in the opposite case.
    if (direction_ == BWE_RAMPED_UP && last_action_ == BWE_RAMPED_DOWN) {
        bwe_event_counter_add(&signals_, step.signals);
        update_ceiling_stats(step.decrease.is_congested, step.before, ENUM_UPDATE_CEILING_STATS_FROM_TURNING_POINT);
        // Measures the climb from the last low point: 300,000 to a peak of 900,000 adds 600. A
        // negative value means that no such point is known yet.
        if (actions_.last_upward_turning_rate >= 0)
            running_stat_add(&actions_.ramp_up_kbps, (rate - actions_.last_upward_turning_rate) / 1000);
        actions_.last_downward_turning_rate = rate;
    } else if (direction_ == BWE_RAMPED_DOWN && last_action_ == BWE_RAMPED_UP) {
        if (actions_.last_downward_turning_rate >= 0)
            running_stat_add(&actions_.ramp_down_kbps, (actions_.last_downward_turning_rate - rate) / 1000);
        actions_.last_upward_turning_rate = rate;
    }
    if (last_action_ == BWE_RAMPED_UP || last_action_ == BWE_RAMPED_DOWN)
        direction_ = last_action_;
}

void tfrc_sender_bwe::finish(const tfrc_update& step)
{
    const rc_rtcp_report& report = step.report;
    // Comes first, so that the history, the statistics, the conservative mode and the logs all get
    // the clamped estimate.
    clamp_to_target(RESERVE);
    note_estimate(step.now);
    // fall_back() takes its earlier estimates from this window.
    sender_estimates_.push(static_cast<int32_t>(estimate_));
    running_stat_add(&actions_.estimate, static_cast<int32_t>(estimate_ / 8192));
    running_stat_add(&actions_.change, in_8k(static_cast<float>(estimate_) - static_cast<float>(step.before)));
    loss_ = step.decrease.loss;
    if (report.rr_seq != last_rr_seq_) {
        last_rr_seq_ = report.rr_seq;
        if (!goes_by_packets(step))
            last_new_data_ = step.now;
    }
    conservative_.end_update(estimate_, step.now);
    // Kept for the ceiling modes that compare what the peer received with what was sent an update
    // earlier; the SFU modes make no use of it.
    if (!report.sfu.is_sfu) {
        last_video_tx_rate_ = report.video_tx_rate;
        last_tx_rate_ = report.video_tx_rate + report.audio_tx_rate;
    }
    log_summary(step);
    time_series_.log(KO_TS_SBWE_KBPS, static_cast<int32_t>(estimate_ / 1000), step.now);
    if (params_->tfrc_sender_report_ml_metrics)
        log_ml_features(step);
}

// ---- as others use it ----

namespace {

// Slots not named here, such as those for probing, the fast ramp and history, keep their defaults.
constexpr sender_bwe_op SFU_SENDER_BWE_OP = {
    .clamp_bitrate = sender_bwe_slot<&tfrc_sender_bwe::clamp_bitrate>::call,
    .get_target_bitrate = sender_bwe_slot<&tfrc_sender_bwe::get_target_bitrate>::call,
    .update = sender_bwe_slot<&tfrc_sender_bwe::update>::call,
    .set_remote_bitrate = sender_bwe_slot<&tfrc_sender_bwe::set_remote_bitrate>::call,
    .get_remote_bitrate = sender_bwe_slot<&tfrc_sender_bwe::get_remote_bitrate>::call,
    .get_sender_bitrate = sender_bwe_slot<&tfrc_sender_bwe::get_sender_bitrate>::call,
    .get_last_target = sender_bwe_slot<&tfrc_sender_bwe::get_last_target>::call,
    .get_inflection_reached = sender_bwe_slot<&tfrc_sender_bwe::get_inflection_reached>::call,
    .get_loss_ratio = sender_bwe_slot<&tfrc_sender_bwe::get_loss_ratio>::call,
    .get_stats = sender_bwe_slot<&tfrc_sender_bwe::get_stats>::call,
    .reset_stats = sender_bwe_slot<&tfrc_sender_bwe::reset_stats>::call,
    .get_estimate_info = sender_bwe_slot<&tfrc_sender_bwe::get_estimate_info>::call,
    .has_ramped_down = sender_bwe_slot<&tfrc_sender_bwe::has_ramped_down>::call,
};

// Starts from a copy of the SFU table and adds to it, so an operation common to both needs to be
// entered only above.
constexpr sender_bwe_op TFRC_SENDER_BWE_OP = [] {
    sender_bwe_op op = SFU_SENDER_BWE_OP;
    op.take_probed_bitrate = sender_bwe_slot<&tfrc_sender_bwe::take_probed_bitrate>::call;
    op.set_fast_ramp_controller = sender_bwe_slot<&tfrc_sender_bwe::set_fast_ramp_controller>::call;
    op.get_fast_ramp_controller = sender_bwe_slot<&tfrc_sender_bwe::get_fast_ramp_controller>::call;
    op.set_init_bitrate = sender_bwe_slot<&tfrc_sender_bwe::set_init_bitrate>::call;
    op.on_freeze_msg = sender_bwe_slot<&tfrc_sender_bwe::on_freeze_msg>::call;
    op.set_history_bitrate = sender_bwe_slot<&tfrc_sender_bwe::set_history_bitrate>::call;
    op.get_hbwe_state = sender_bwe_slot<&tfrc_sender_bwe::get_hbwe_state>::call;
    return op;
}();

}  // namespace

pj_status_t tfrc_sender_bwe_create(pj_pool_t* pool, const ko_vid_rc_params* params, uint32_t bitrate, sender_bwe** out)
{
    *out = pj_pool_new<tfrc_sender_bwe>(pool, &TFRC_SENDER_BWE_OP, params, bitrate);
    // The pool's result goes to the caller even on failure, so `out` itself must not be null and
    // holds null with PJ_ENOMEM.
    return *out ? PJ_SUCCESS : PJ_ENOMEM;
}

// Creates the same class with the same behaviour; the only differences are the smaller table and
// the log line.
pj_status_t ko_trov_sfu_sender_bwe_create(pj_pool_t* pool, const ko_vid_rc_params* params, uint32_t bitrate,
                                          sender_bwe** out)
{
    *out = pj_pool_new<tfrc_sender_bwe>(pool, &SFU_SENDER_BWE_OP, params, bitrate);
    PJ_LOG(3, SENDER, "ko_trov_sfu_sender_bwe_create init_bwe %d", bitrate);
    return *out ? PJ_SUCCESS : PJ_ENOMEM;
}

pj_status_t tfrc_set_history_based_min_rtt(sender_bwe* bwe, uint32_t rtt_ms)
{
    // These functions bypass the tables and call the class directly, so `bwe` must come from one
    // of the two creators above. Null is reported as an invalid argument.
    return bwe ? sender_bwe_slot<&tfrc_sender_bwe::set_history_min_rtt>::call(bwe, rtt_ms) : pj_invalid_arg();
}

void tfrc_sender_bwe_set_ts_logger(sender_bwe* bwe, ko_ts_logger* logger, int32_t participant_id)
{
    // Without a status to return, null is passed over silently, as in the flush below.
    if (bwe)
        sender_bwe_slot<&tfrc_sender_bwe::set_ts_logger>::call(bwe, logger, participant_id);
}

void tfrc_flush_ts_events(sender_bwe* bwe)
{
    if (bwe)
        sender_bwe_slot<&tfrc_sender_bwe::flush_ts_events>::call(bwe);
}

pj_status_t tfrc_open_log_file(sender_bwe* bwe, const char* directory)
{
    return bwe ? sender_bwe_slot<&tfrc_sender_bwe::open_log_file>::call(bwe, directory) : pj_invalid_arg();
}
