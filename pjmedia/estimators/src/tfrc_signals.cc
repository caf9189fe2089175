/// Signs of congestion on a link: what the reports of the peer tell, and its messages that the picture stands.

#include <pj/log.h>

#include "tfrc_sender_bwe.h"

namespace {

// Turns a report of the peer into bits of step.signals that say why the link looks congested, and
// judges whether reported losses are random. An update first feeds the sliding windows, then tests
// the round-trip time and the lack of data, and last looks at freeze messages. The tests compare
// the report with values kept from the one before, so those are replaced only after the tests have
// run. A freeze message comes in by a separate call that just stores its time, and the next update
// turns it into a signal. Round-trip times are in microseconds but thresholds in milliseconds,
// hence the factors of 1000.
constexpr char SENDER[] = "tfrc_sender_bwe";
constexpr char RTT_TEST[] = "rtt_indicates_congestion";

}  // namespace

// Only sets bits in step.signals and clears none, so signals found earlier in the same update
// survive.
void tfrc_sender_bwe::collect_signals(tfrc_update& step)
{
    const rc_rtcp_report& report = step.report;
    // Has to come first, because the window minimum and the slope tested below take in this
    // report's sample.
    feed_windows(step);
    const bool is_about_media = step.source == UPDATE_BITRATE_FROM_RTCP_RR ||
                                step.source == UPDATE_BITRATE_FROM_TRANSPORT_FEEDBACK ||
                                step.source == UPDATE_BITRATE_FROM_FAST_RR;
    // Reports from other sources skip these tests and also leave the kept round-trip times alone,
    // so the next comparison is still with the last report that was tested.
    if (is_about_media || step.is_sfu_downlink()) {
        if (rtt_indicates_congestion(report.rtt, report.min_rtt_average, step.segment_ms))
            step.signals |= BWE_SIGNAL_RTT;
        if (lacks_first_rtt(step))
            step.signals |= BWE_SIGNAL_EMPTY_RR;
        if (lacks_new_data(step))
            step.signals |= BWE_SIGNAL_NO_NEW_DATA;
        // Stored after the tests: done earlier, is_above_usual_rtt would compare the new value
        // with itself and see no step.
        previous_rtt_ = report.rtt.last;
        rtt_average_ = report.rtt_average;
        min_rtt_ = report.rtt.min;
    }
    // Outside the condition, so a waiting freeze message is heeded whatever the source of the
    // update.
    heed_freeze(step);
}

void tfrc_sender_bwe::feed_windows(const tfrc_update& step)
{
    const rc_rtcp_report& report = step.report;
    // With the check enabled a zero sample stays out, since it would become the window's minimum.
    // Both windows are pushed together so that each time keeps its round-trip time for the slope.
    if (!params_->enable_zero_rtt_check_slide_window || report.rtt.last > 0) {
        rtts_.push(report.rtt.last);
        rtt_times_.push(static_cast<int32_t>(step.segment_ms));
    }
    if (report.sfu.is_sfu)
        return;
    video_sent_.push(static_cast<int32_t>(report.video_tx_rate));
    video_received_.push(static_cast<int32_t>(report.peer_video_rx_rate));
    all_sent_.push(static_cast<int32_t>(report.audio_tx_rate + report.video_tx_rate));
    all_received_.push(static_cast<int32_t>(report.peer_audio_rx_rate + report.peer_video_rx_rate));
}

// ---- reports that lack something ----

bool tfrc_sender_bwe::lacks_first_rtt(const tfrc_update& step) const
{
    // The threshold is tested for being positive before the cast, as a negative one would turn
    // into a huge unsigned number. With 2000, a last value of 0 gives the signal from 2000 ms into
    // the segment on.
    const int32_t threshold_ms = params_->initial_rtt_congestion_threshold;
    return !step.is_sfu_downlink() && (!params_->enable_empty_rtt_check || step.report.rtt.count > 0) &&
           step.report.rtt.last == 0 && threshold_ms > 0 && step.segment_ms >= static_cast<uint32_t>(threshold_ms);
}

// Gives the signal when nothing new has come for the threshold time. Not const, because on the
// path by packets it also moves last_new_data_ forward.
bool tfrc_sender_bwe::lacks_new_data(const tfrc_update& step)
{
    const rc_rtcp_report& report = step.report;
    const int32_t threshold_ms = params_->no_data_received_threshold;
    if ((report.sfu.is_sfu && !report.sfu.is_downlink) || report.is_peer_paused || threshold_ms <= 0)
        return false;

    // The maximum keeps the time from going back when the report carries an older one. On the
    // other path, a changed sequence number or a fast report is itself the news, so the wait isn't
    // even measured.
    if (goes_by_packets(step))
        last_new_data_.u64 = std::max(last_new_data_.u64, report.sfu.downlink_rx_time.u64);
    else if (report.rr_seq != last_rr_seq_ || step.source == UPDATE_BITRATE_FROM_FAST_RR)
        return false;
    // The wait can't be longer than the segment has lasted, so silence from before it doesn't
    // count. With a threshold of 5000, data last seen 8000 ms ago and a segment of 3000 ms, the
    // result is 3000 and gives no signal.
    return std::min(step.segment_ms, ms_since(last_new_data_, step.now)) >= static_cast<uint32_t>(threshold_ms);
}

/// Whether the time without new packets shows in the packets themselves, and not in reports.
bool tfrc_sender_bwe::goes_by_packets(const tfrc_update& step) const
{
    return step.is_sfu_downlink() && params_->enable_sfu_downlink_seq_timestamp_update;
}

// ---- the round-trip time, in microseconds ----

bool tfrc_sender_bwe::rtt_indicates_congestion(const running_stat& rtt, uint32_t min_average, uint32_t segment_ms)
{
    // The order of the tests matters. The first sample has nothing to be compared with, so it is
    // judged by its own threshold alone if there is one. Later, a sample that equals the minimum
    // is taken as no congestion unless skip_rtt_min_cmp is set.
    if (rtt.count == 0 && params_->enable_empty_rtt_check)
        return false;
    count_rtt(rtt.last);
    const int32_t first_threshold_ms = params_->initial_rtt_congestion_threshold;
    if (rtt.count == 1 && first_threshold_ms > 0)
        return rtt.last > int64_t{first_threshold_ms} * 1000;
    if (!params_->skip_rtt_min_cmp && rtt.min == rtt.last)
        return false;
    // Evaluation stops at the first test that holds, so the statistics counted inside the later
    // ones grow only when the earlier ones found nothing.
    return is_above_usual_rtt(rtt.last) || is_above_history_rtt(rtt) || is_above_min_rtt(rtt, min_average) ||
           is_rtt_too_long(rtt.last, segment_ms) || is_rtt_rising();
}

bool tfrc_sender_bwe::is_above_usual_rtt(int32_t rtt)
{
    // A base of 0 means there is nothing to compare with yet, and a step of 0 turns the test off.
    // With a base of 100000 and a step of 50 ms, 150000 is already above. The sum is made in 64
    // bits so that a large step can't overflow.
    const auto is_step_above = [&](int64_t base, int32_t step_ms) {
        return base > 0 && step_ms > 0 && rtt >= base + int64_t{step_ms} * 1000;
    };
    // Read before the test, so that the log shows the value the sample was compared with even if
    // the test changes it.
    const int32_t highest = highest_rtt_;
    if (is_above_highest_rtt(rtt)) {
        PJ_LOG(3, SENDER, "%s: video encode sender side, rtt %d is greater than HIGHEST rtt %d", RTT_TEST, rtt,
               highest);
        return true;
    }
    if (is_step_above(previous_rtt_, params_->rtt_congestion_step_previous)) {
        PJ_LOG(3, SENDER, "%s: video encode sender side, rtt %d is greater than PREVIOUS rtt %d", RTT_TEST, rtt,
               previous_rtt_);
        return true;
    }
    if (is_step_above(rtt_average_, params_->rtt_congestion_step_ema)) {
        PJ_LOG(3, SENDER, "video encode sender side: rtt %d is greater than EMA rtt %d", rtt, rtt_average_);
        return true;
    }
    return false;
}

/// Earlier calls with this peer had a shorter one.
bool tfrc_sender_bwe::is_above_history_rtt(const running_stat& rtt)
{
    if (history_min_rtt_ms_ == 0)
        return false;
    const int32_t constant = params_->hmrtt_congestion_threshold_margin_constant;
    const int32_t ratio = params_->hmrtt_congestion_threshold_margin_ratio;
    // Whichever minimum is shorter counts, and the margin is the larger of a constant and a
    // percentage. With 80 ms from history, a current minimum of 100 ms, a constant of 30 and a
    // ratio of 50, the margin is 40 and the threshold 120 ms. Division drops fractions, so 120999
    // microseconds still passes and 121000 is congestion.
    const int64_t min_ms = std::min<int64_t>(history_min_rtt_ms_, rtt.min / 1000);
    const int64_t threshold_ms = min_ms + std::max<int64_t>(constant, min_ms * ratio / 100);
    if (rtt.last / 1000 <= threshold_ms)
        return false;
    rtt_counts_.above_history++;
    PJ_LOG(3, SENDER,
           "HMRTT: history_based_min_rtt_congestion detected, history_based_min_rtt: %d ms, min_rtt: %d ms, rtt->last: "
           "%d ms, hmrtt_congestion_threshold: %d (hmrtt_congestion_threshold_margin_constant: %d, "
           "hmrtt_congestion_threshold_margin_ratio: %d %%), history_based_min_rtt_congestion_count: %d.",
           history_min_rtt_ms_, rtt.min / 1000, rtt.last / 1000, static_cast<int32_t>(threshold_ms), constant, ratio,
           rtt_counts_.above_history);
    return true;
}

/// Three minimums are compared, for the statistics; the parameters choose the one that decides.
bool tfrc_sender_bwe::is_above_min_rtt(const running_stat& rtt, uint32_t min_average)
{
    struct comparison {
        const char* name;
        int32_t base;
        uint32_t* count;
    };
    const comparison comparisons[] = {
        {"MIN rtt", rtt.min, &rtt_counts_.above_min},
        {"MIN EMA rtt", static_cast<int32_t>(min_average), &rtt_counts_.above_min_average},
        {"Slide Window MIN rtt", rtts_.min(), &rtt_counts_.above_window_min},
    };
    // All three are counted whichever one decides, so their statistics can be compared with each
    // other.
    for (const comparison& c : comparisons)
        *c.count += is_multiple_of_rtt(rtt.last, c.base);

    // The window minimum takes precedence over the averaged one. The flag enable_rtt_min_ema
    // serves as the index itself, so it must be 0 or 1.
    const comparison& deciding = comparisons[params_->enable_slide_window_min_rtt ? 2 : params_->enable_rtt_min_ema];
    if (!is_multiple_of_rtt(rtt.last, deciding.base))
        return false;
    PJ_LOG(3, SENDER,
           "%s: video encode sender side, rtt %d is greater than %.4f times of %s %d, min_rtt_congestion detected.",
           RTT_TEST, rtt.last, params_->double_rtt_multiplier, deciding.name, deciding.base);
    return true;
}

bool tfrc_sender_bwe::is_rtt_too_long(int32_t rtt, uint32_t segment_ms) const
{
    if (is_long_rtt(rtt)) {
        PJ_LOG(3, SENDER, "%s: video encode sender side, rtt %d is greater than abs rtt %d", RTT_TEST, rtt,
               params_->abs_rtt_congestion_threshold);
        return true;
    }
    if (lacks_rtt(rtt, segment_ms)) {
        PJ_LOG(3, SENDER, "%s: video encode sender side, no valid rtt since start for %d ms, greater than %d", RTT_TEST,
               segment_ms, params_->no_initial_rtt_threshold);
        return true;
    }
    // Kilobits per second times milliseconds gives bits in flight: 1000 kbps at 300 ms is 300000.
    // The product is 64 bits wide because large factors would overflow 32, and a negative time is
    // taken as 0 before the cast. A maximum of 0 turns the test off.
    const uint32_t max_product = params_->sbwe_bw_delay_product;
    const uint64_t product = uint64_t{estimate_ / 1000} * static_cast<uint32_t>(std::max(rtt, 0) / 1000);
    if (max_product != 0 && product > max_product) {
        PJ_LOG(
            3, SENDER,
            "%s: video encode sender side, sender_side_bwe %d kbps, RTT %d ms, sender side bw delay prod %d, greater "
            "than %d",
            RTT_TEST, estimate_ / 1000, rtt / 1000, static_cast<uint32_t>(product), max_product);
        return true;
    }
    return false;
}

bool tfrc_sender_bwe::is_rtt_rising()
{
    const float threshold = params_->rtt_congestion_slope_threshold;
    const int32_t count = params_->rtt_congestion_slope_window_size;
    if (threshold == 0 || count <= 0)
        return false;
    // The window may not yield a slope, and that counts as no congestion rather than as an error.
    const std::optional<float> slope = rtt_slope(rtt_times_, rtts_, static_cast<uint32_t>(count));
    if (!slope) {
        PJ_LOG(4, SENDER, "%s: video encode sender side, failed to calculate slope, status: %d, slope_threshold: %.2f",
               RTT_TEST, PJ_EIGNORED, threshold);
        return false;
    }
    PJ_LOG(4, SENDER, "%s: video encode sender side, slope: %.2f, slope_threshold: %.2f", RTT_TEST, *slope, threshold);
    rtt_counts_.slope += *slope > threshold;
    return *slope > threshold;
}

/// Even without congestion, nothing rises while packets take so long.
bool tfrc_sender_bwe::is_on_hold(int32_t rtt) const
{
    const int32_t threshold_ms = params_->abs_rtt_on_hold_threshold;
    // The threshold itself already holds: with 300, a time of 299999 microseconds becomes 299 and
    // passes, while 300000 doesn't.
    if (threshold_ms <= 0 || rtt / 1000 < threshold_ms)
        return false;
    PJ_LOG(4, SENDER, "video encode sender side (on hold): rtt %d is greater than abs rtt %d", rtt, threshold_ms);
    return true;
}

// ---- the kind of losses ----

/// Losses at random, as radio links have them, needn't be congestion. Those of a full queue come in bursts, and with
/// longer round-trip times.
void tfrc_sender_bwe::classify_loss(tfrc_update& step)
{
    // Expects the loss signal and step.decrease to be filled in already, since it only weakens
    // what they say.
    const rc_loss_spread spread = step.report.loss_spread;
    const int32_t rtt_ms = step.report.rtt.last / 1000;
    const int32_t random_below_ms = params_->sbwe_random_plr_rtt_upperbound;
    const int32_t bursty_above_ms = params_->sbwe_bursty_plr_rtt_lowerbound;
    // An unknown spread is open to being decided by the round-trip time only if the parameter
    // allows it. Otherwise it is random or not by sbwe_plr_cong_unknown_as_rnd alone.
    const bool is_open = spread == RC_LOSS_UNKNOWN && params_->sbwe_unknown_plr_enforced_by_rtt;

    bool is_random = spread == RC_LOSS_RANDOM || (spread == RC_LOSS_UNKNOWN && params_->sbwe_plr_cong_unknown_as_rnd);
    if (random_below_ms > 0 && (spread == RC_LOSS_BURSTY || is_open) && rtt_ms < random_below_ms) {
        is_random = true;
        PJ_LOG(4, SENDER, "PLR type %d is enforced to be random due to low rtt", spread);
    }
    // Both tests look at the reported spread and not at the result so far, so this one wins where
    // the ranges overlap. With random below 200 and bursty above 100, an open spread at 150 ms
    // ends up bursty. Between bounds that don't overlap, the first judgement stays.
    if (bursty_above_ms > 0 && (spread == RC_LOSS_RANDOM || is_open) && rtt_ms > bursty_above_ms) {
        is_random = false;
        PJ_LOG(4, SENDER, "PLR type %d is enforced to be bursty due to high rtt", spread);
    }
    if (is_random && (step.signals & BWE_SIGNAL_LOSS)) {
        // Ignoring goes before softening. It removes only the loss bit, so signs such as a long
        // round-trip time remain. The factor is given in percent: 85 becomes 0.85.
        if (params_->sbwe_ignore_rnd_plr_cong) {
            step.signals &= ~BWE_SIGNAL_LOSS;
            PJ_LOG(4, SENDER, "In update_sender_bwe, ignoring plr_congestion as plr is Random");
        } else if (params_->sbwe_use_decr_factor_for_plr_cong) {
            step.decrease.factor = static_cast<float>(params_->sbwe_plr_cong_decr_factor) / 100;
            PJ_LOG(4, SENDER, "In update_sender_bwe, using decrease factor of %f", step.decrease.factor);
        }
    }
    if (step.decrease.loss > 0)
        PJ_LOG(4, SENDER, "In update_sender_bwe, plr value is %f, plr classification is: %d, plr congestion is: %d",
               step.decrease.loss, spread, (step.signals & BWE_SIGNAL_LOSS) != 0);
}

// ---- messages that the peer's picture stands ----

uint32_t tfrc_sender_bwe::max_freeze_distance_ms() const
{
    // A value of 0 turns off both the freeze signal and the matching of freezes with congestion.
    return params_->strm_param.freeze_msg_settings.freeze_and_cong_signal_max_diff_ms;
}

// Only notes the time; the estimate isn't touched here. Two copies are kept because they end
// differently: new_freeze_ is used up by the next update that heeds it, while last_freeze_ waits
// for congestion to match.
pj_status_t tfrc_sender_bwe::on_freeze_msg(bool is_frozen)
{
    if (!is_frozen)
        return pj_invalid_arg();
    last_freeze_ = pj_now();
    new_freeze_ = last_freeze_;
    freezes_.received++;
    return PJ_SUCCESS;
}

void tfrc_sender_bwe::heed_freeze(tfrc_update& step)
{
    if (new_freeze_.u64 == 0 || max_freeze_distance_ms() == 0)
        return;
    correlate_freeze(step.now);
    if (ms_since(new_freeze_, step.now) <= max_freeze_distance_ms()) {
        step.signals |= BWE_SIGNAL_FREEZE;
        PJ_LOG(3, SENDER, "Congestion signaled due to peer freeze");
    }
    // Cleared even when the message was too old to signal, so one message gives at most one
    // signal.
    new_freeze_ = {};
}

/// Counts the last freeze when there was congestion at about the same time.
void tfrc_sender_bwe::correlate_freeze(const pj_timestamp& now)
{
    const uint32_t max_ms = max_freeze_distance_ms();
    if (max_ms == 0 || last_freeze_.u64 == 0 || last_congestion_.u64 == 0)
        return;
    // The earlier time has to go first in ms_since, so the order is settled before the distance. A
    // freeze at 10.0 s and congestion at 10.6 s are 600 ms apart, and the freeze is counted as
    // ahead; equal times count as ahead too.
    const bool is_ahead = last_freeze_.u64 <= last_congestion_.u64;
    const uint32_t distance_ms =
        is_ahead ? ms_since(last_freeze_, last_congestion_) : ms_since(last_congestion_, last_freeze_);
    if (distance_ms <= max_ms) {
        freezes_.within_congestion++;
        freezes_.ahead_of_congestion += is_ahead;
        PJ_LOG(3, SENDER, "total freeze msgs %d, freeze msgs when in congestion %d, freeze msg ahead of congestion %d",
               freezes_.received, freezes_.within_congestion, freezes_.ahead_of_congestion);
    }
    // Forgotten once counted, so that it isn't counted twice, or once it is so old that new
    // congestion would be too far from it. Until then it is kept: with a maximum of 1000, a freeze
    // 500 ms ago can still match congestion that comes later.
    if (distance_ms <= max_ms || ms_since(last_freeze_, now) > max_ms)
        last_freeze_ = {};
}
