/// Stops the rise of the estimate near what the peer receives, until the link looks free again.

#include <pj/log.h>
#include <pjmedia/congestion_check.h>

#include "tfrc_sender_bwe.h"

namespace {

// Compares a sending rate with a ceiling drawn from what the peer receives or from the report, and
// decides whether the estimate may rise. ramp_up() asks before it raises anything, and finds the
// answer in is_ramp_up_paused_. Depending on the settings, that flag follows the comparison
// directly, or signs of nearing congestion with a hold time after them. In the first case the
// estimate may also fall back to that of an earlier update, and the pause is then frozen for a
// while. The ceiling mode selects which rates are compared.
constexpr char SENDER[] = "tfrc_sender_bwe";
constexpr uint32_t RESERVE = 10'000;  ///< bps, for the voice, and for each further stream of a group call

/// The adjusted ceiling lies somewhat below; the rise stops when `rate` is above it.
ramp_up_ceiling compare(float ceiling, float adjusted, float rate)
{
    ramp_up_ceiling result = {
        .rate = static_cast<int32_t>(ceiling),
        .adjusted = static_cast<int32_t>(adjusted),
    };
    // A rate equal to the adjusted ceiling is not yet close. An adjusted ceiling of 0, as from an
    // empty window, never is, so missing data can't stop the rise.
    result.is_close = result.adjusted > 0 && static_cast<int32_t>(rate) > result.adjusted;
    return result;
}

/// Nobody receives more than is sent: a ceiling below that would end the rise for good. Where (nearly) all of it
/// arrives, the link has shown no limit.
bool arrives(const rc_rtcp_report& report, float share)
{
    if (report.sfu.is_downlink)  // what the others send isn't known here
        return 1 - report.loss >= share;
    // With a share of 0.75 and 400,000 sent, 300,000 received are enough. When nothing was sent, 0
    // >= 0 counts as arriving.
    return static_cast<float>(report.peer_video_rx_rate) >= share * static_cast<float>(report.video_tx_rate);
}

}  // namespace

ramp_up_ceiling tfrc_sender_bwe::find_ceiling(const rc_rtcp_report& report) const
{
    const int32_t mode = params_->cc_bwe_slow_ramp_up_ceiling_mode;
    const float multiplier = params_->cc_bwe_slow_ramp_up_ceiling_multiplier;
    const auto estimate = static_cast<float>(estimate_);
    const auto video = static_cast<float>(report.peer_video_rx_rate);
    const auto audio = static_cast<float>(report.peer_audio_rx_rate);
    const auto video_sent = static_cast<float>(report.video_tx_rate);
    const auto audio_sent = static_cast<float>(report.audio_tx_rate);

    if (report.sfu.is_sfu) {
        if (!report.sfu.is_downlink)
            return {};
        if (mode == 0) {
            // At least one stream, because 0 - 1 would wrap in unsigned arithmetic. Three streams
            // add 2 * 10,000 to the adjusted ceiling.
            const uint32_t streams = std::max(report.sfu.downlink_streams, 1u);
            return compare(video, video * multiplier + static_cast<float>((streams - 1) * RESERVE), estimate);
        }
        if (mode == 8)
            return compare(video + audio, (video + audio) * multiplier, estimate);
        pj_invalid_arg();
        PJ_LOG(1, SENDER, "cc_bwe_slow_ramp_up_ceiling_mode %d has no matching algorithm defined for SFU BWE.", mode);
        return {};
    }

    const float reserve = params_->cc_use_peer_rx_aud_bitrate ? audio : static_cast<float>(RESERVE);
    switch (mode) {
        case 0:
        case 1: {
            const bool uses_peer = params_->cc_bwe_slow_ramp_up_peer_rx_bitrate;
            const float ceiling = uses_peer ? video + reserve : static_cast<float>(report.ceiling);
            // The multiplier applies only to what exceeds the reserve: a ceiling of 510,000 with a
            // reserve of 10,000 and a multiplier of 0.75 gives 10,000 + 375,000 = 385,000. The
            // maximum keeps a ceiling below the reserve from pulling the result under it.
            const float adjusted = reserve + std::max(ceiling - reserve, 0.0f) * multiplier;
            return compare(ceiling, adjusted, mode == 0 ? estimate : video_sent + reserve);
        }
        case 2:
            return compare(video + reserve, (video + reserve) * multiplier, video_sent + audio_sent);
        case 3:
            return compare(video_received_.average(), video_received_.average() * multiplier, video_sent_.average());
        case 4:
            return compare(all_received_.average(), all_received_.average() * multiplier, all_sent_.average());
        case 5:
            // This is the rate of an earlier update, since finish() stores the current one only
            // after the comparison. The same holds for last_tx_rate_ in the next mode.
            return compare(video, video * multiplier, static_cast<float>(last_video_tx_rate_));
        case 6:
            return compare(video + audio, (video + audio) * multiplier, static_cast<float>(last_tx_rate_));
        case 7: {
            // A rate of 0 is never close; the comparison sample by sample below decides instead,
            // and the multiplier has no part in it beyond the test for a positive ceiling.
            ramp_up_ceiling found = compare(video_received_.average(), video_received_.average() * multiplier, 0);
            found.is_close = found.adjusted > 0 &&
                             is_recent_tx_rate_greater(video_sent_, video_received_,
                                                       params_->cc_tx_and_peer_rx_slide_window_entries_to_eval);
            return found;
        }
        default:
            pj_invalid_arg();
            PJ_LOG(1, SENDER, "cc_bwe_slow_ramp_up_ceiling_mode %d has no matching algorithm defined.", mode);
            return {};
    }
}

ramp_up_ceiling tfrc_sender_bwe::handle_pause_and_resume_ramp_up(const tfrc_update& step)
{
    const rc_rtcp_report& report = step.report;
    if (!params_->enable_cc_bwe_slow_ramp_up || (report.sfu.is_sfu && !report.sfu.slow_ramp))
        return {};
    ramp_up_ceiling found = find_ceiling(report);
    // Soon after a fallback the pause holds without a new look, so one report can't lift it and
    // the next cause another fallback.
    if (params_->cc_bwe_slow_ramp_up_fallback_to_previous_n_sbwe > 0 && is_ramp_up_paused_ &&
        ms_since(last_fallback_, step.now) < params_->cc_bwe_slow_ramp_up_freeze_duration_after_fallback) {
        PJ_LOG(4, SENDER, "slow ramp is paused because it has not been long enough since last fallback.");
        found.is_close = true;
        return found;
    }
    PJ_LOG(4, SENDER,
           "In handle_pause_and_resume_ramp_up, close_to_ceiling? %d, sender bwe %d, sender_bw_ceiling %d, "
           "sender_bw_ceiling_adjusted %d, vid_cur_tx_bitrate %u, last_vid_rx %d, last_aud_rx %d, dir:%s",
           found.is_close, estimate_, found.rate, found.adjusted, report.video_tx_rate, report.peer_video_rx_rate,
           report.peer_audio_rx_rate, step.link());

    if (params_->cc_bwe_slow_ramp_up_peer_rx_bitrate) {
        const float multiplier = params_->cc_bwe_slow_ramp_up_ceiling_multiplier;
        // With a multiplier up to 1, being close doesn't count if at least that share arrives, as
        // the link then isn't what limits the rate.
        found.is_close &= multiplier > 1 || !arrives(report, multiplier);
        if (found.is_close) {
            fall_back(step.now);
            PJ_LOG(3, SENDER, "Pause sender bwe ramp up, close to peer rx bitrate, adj thr %d dir:%s", found.adjusted,
                   step.link());
        }
        // There is no hold time in this branch: the first look that isn't close ends the pause,
        // once the freeze is over.
        is_ramp_up_paused_ = found.is_close;
    } else if (params_->cc_bwe_slow_ramp_up_only_near_ceiling && !found.is_close) {
        is_ramp_up_paused_ = false;
    } else {
        pause_by_signals(step);
    }
    return found;
}

/// Goes back to an earlier, lower estimate.
void tfrc_sender_bwe::fall_back(const pj_timestamp& now)
{
    const uint32_t count = params_->cc_bwe_slow_ramp_up_fallback_to_previous_n_sbwe;
    if (count == 0)
        return;
    // Set even if the history is too short or the earlier estimate isn't lower, so the freeze
    // starts in those cases too.
    last_fallback_ = now;
    if (count > sender_estimates_.count())
        return;
    // Ages start at 0, so a count of 3 reads the sample of age 2. finish() adds one sample per
    // completed update, and the current update isn't among them yet.
    const auto earlier = static_cast<uint32_t>(sender_estimates_.at(count - 1));
    if (earlier < estimate_) {
        estimate_ = earlier;
        PJ_LOG(3, SENDER, "Slow ramp up close to ceiling, fall back sender bwe to %u", estimate_);
    }
}

/// Pauses while congestion comes near, and for a while after that.
void tfrc_sender_bwe::pause_by_signals(const tfrc_update& step)
{
    const auto signals = static_cast<uint32_t>(params_->cc_signal_mask_to_pause_sender_bwe_ramp_up);
    const bool is_approaching = rc_rtt_congestion_check(*params_, &step.report, 0, signals, nullptr).is_approaching;
    PJ_LOG(4, SENDER, "In handle_pause_and_resume_ramp_up, approaching_congestion? %d dir:%s", is_approaching,
           step.link());
    if (is_approaching) {
        if (!is_ramp_up_paused_)
            PJ_LOG(3, SENDER, "Pause sender bwe ramp up dir:%s", step.link());
        is_ramp_up_paused_ = true;
        // Renewed with each sign of congestion, so the hold time runs from the last one and not
        // from the start of the pause.
        pause_time_ = step.now;
        return;
    }
    // The round trip is in microseconds: a hold of 2 s and 150,000 us make 2,150 ms. Widening
    // comes before the multiplication so that a large setting can't overflow 32 bits.
    const int64_t hold_ms =
        int64_t{params_->cc_bwe_slow_ramp_up_hold_on_period_in_sec} * 1000 + step.report.rtt.last / 1000;
    if (is_ramp_up_paused_ && ms_since(pause_time_, step.now) > hold_ms) {
        PJ_LOG(3, SENDER, "Resume sender bwe ramp up dir:%s", step.link());
        is_ramp_up_paused_ = false;
    }
}
