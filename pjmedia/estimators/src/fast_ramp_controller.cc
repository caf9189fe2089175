/// Raises the bitrate quickly at the beginning of a call.

#include <pjmedia/fast_ramp.h>

#include <algorithm>

#include <ko/params/fast_ramp.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>
#include <pjmedia/event.h>
#include <pjmedia/rtp_extenders.h>
#include <pjmedia/utils/ema_filter.h>

#include "measures.h"
#include "rx_loss_window.h"

namespace {

// Runs a handshake of steps with the peer through an RTP header extension, in which each side
// confirms the other's step before the bitrate may rise further. A received header updates the
// round-trip time, may carry a stop notification and moves the steps; what the call has to know is
// gathered under the mutex and published after its release. Outgoing headers carry both steps, a
// clock and, under congestion, a stop notification. Congestion, losses or a peer without the
// extension stop one or both directions until a restart from the history bitrate. The sender's
// estimator also asks here when its target is reached and whether to go on additively.
constexpr char SENDER[] = "fast_ramp_controller";
// Lies outside the steps 0 to 3, so that whichever step comes first counts as new.
constexpr int32_t NONE = -1;
constexpr uint32_t CLOCK_RANGE_MS = 32'768;  ///< clocks in packets wrap here
constexpr uint32_t BOTH = FAST_RAMP_INCOMING | FAST_RAMP_OUTGOING;
constexpr uint32_t VOICE = 10'000;  ///< bps, on top of what earlier calls sent as video
constexpr uint8_t STOP_NOTIFICATION = 1;

/// Steps count from 0 to 3 and begin again.
uint8_t next_step(uint32_t step)
{
    return (step + 1) & 3;
}

/// What the peer's packet makes the controller tell its call.
struct fast_ramp_news {
    // Set at most once for each step of our own, because own_step moves on at the same moment.
    bool is_step_confirmed = false;
    uint64_t stop_bitrate = 0;  ///< 0: none
};

}  // namespace

struct ko_fast_ramp_controller {
    pj_mutex_t* mutex = nullptr;                ///< "fast_ramp"
    ko_fast_ramp_params params;                 ///< under the mutex, too
    // Bits are only added by stop(); ko_fast_ramp_controller_hbwe_restart() alone clears them, and
    // both at once.
    uint32_t stopped PJ_GUARDED_BY(mutex) = 0;  ///< fast_ramp_dir

    // The silence of the peer is measured from here until its first header comes.
    pj_timestamp first_packet PJ_GUARDED_BY(mutex);
    // A restart sets it too, without a header, to give the peer a fresh delay.
    pj_timestamp last_ext PJ_GUARDED_BY(mutex);

    // The round-trip time, in ms.

    uint32_t peer_clock_ms PJ_GUARDED_BY(mutex) = 0;
    pj_timestamp peer_clock_time PJ_GUARDED_BY(mutex);  ///< when it came; 0: none yet
    ema_filter rtt PJ_GUARDED_BY(mutex);                ///< its last sample is the last round-trip time
    float min_rtt PJ_GUARDED_BY(mutex) = 0;             ///< the least average

    // The handshake.

    uint8_t own_step PJ_GUARDED_BY(mutex) = 0;
    // Goes out as the second state. Being one ahead of the peer's own step is what confirms that
    // step.
    uint8_t expected_peer_step PJ_GUARDED_BY(mutex) = 0;
    int32_t last_peer_step PJ_GUARDED_BY(mutex) = NONE;
    pj_timestamp peer_step_time PJ_GUARDED_BY(mutex);  ///< when it changed
    // Counts the packets of all streams, also those that the loss window leaves out.
    uint32_t bits_since_step PJ_GUARDED_BY(mutex) = 0;
    int32_t last_notification PJ_GUARDED_BY(mutex) = NONE;  ///< of the peer, that the ramp has to stop
    uint32_t sent_notifications PJ_GUARDED_BY(mutex) = 0;
    uint32_t sent_packets PJ_GUARDED_BY(mutex) = 0;

    sliding_window_meter received PJ_GUARDED_BY(mutex);  ///< bits
    fast_ramp_rx_loss_window losses PJ_GUARDED_BY(mutex);
    uint32_t tracked_ssrc PJ_GUARDED_BY(mutex) = 0;
    bool has_tracked_ssrc PJ_GUARDED_BY(mutex) = false;  ///< until then no packet counts for the losses

    /// How the estimator ramps up: 0 normally, 1 additively near the ceiling. The controller switches between them.
    int32_t ramp_up_mode PJ_GUARDED_BY(mutex) = 0;
    bool is_additive PJ_GUARDED_BY(mutex) = false;
};

namespace {

// Leaves the steps, the round-trip times and the stopped directions alone. With both last values
// at NONE, the next matching step starts its time and bits anew and the next notification is news.
void reset(ko_fast_ramp_controller* controller) PJ_UNDER(controller->mutex)
{
    controller->last_peer_step = NONE;
    controller->last_notification = NONE;
    sliding_window_meter_reset(&controller->received);
    controller->losses.reset();
    PJ_LOG(3, SENDER, "Fast Ramp: reset");
}

void take_params(ko_fast_ramp_controller* controller, const ko_fast_ramp_params& params) PJ_UNDER(controller->mutex)
{
    controller->params = params;
    // Overrides a mode that ko_fast_ramp_controller_has_reached_max_target_bitrate() chose from
    // the history; its next call chooses again.
    controller->ramp_up_mode = params.fr_sbwe_mode_after_stop;
}

bool is_stopped(const ko_fast_ramp_controller* controller, uint32_t dirs) PJ_UNDER(controller->mutex)
{
    // All the given directions must be stopped: with BOTH, one that still runs makes this false.
    return (controller->stopped & dirs) == dirs;
}

void stop(ko_fast_ramp_controller* controller, uint32_t dirs) PJ_UNDER(controller->mutex)
{
    // Only directions that still ran are logged, so repeated calls stay quiet.
    const uint32_t stopping = dirs & ~controller->stopped;
    if (stopping & FAST_RAMP_INCOMING)
        PJ_LOG(3, SENDER, "fast ramp stopped (incoming)");
    if (stopping & FAST_RAMP_OUTGOING)
        PJ_LOG(3, SENDER, "fast ramp stopped (outgoing)");
    controller->stopped |= dirs;
}

// ---- signs that it has to end ----

bool is_congested(const ko_fast_ramp_controller* controller) PJ_UNDER(controller->mutex)
{
    // A threshold of 0 turns the check off. With a least average of 40 ms and a threshold of 100,
    // an average of 140 is already congestion.
    const uint32_t threshold = controller->params.fr_rtt_msec_above_min_thr;
    if (threshold == 0 || controller->rtt.value < controller->min_rtt + static_cast<float>(threshold))
        return false;
    if (!is_stopped(controller, BOTH))
        PJ_LOG(4, SENDER, "fast ramp: congestion - RTT ema %g, min %g, above min thr %u", controller->rtt.value,
               controller->min_rtt, threshold);
    return true;
}

bool has_losses(ko_fast_ramp_controller* controller, const pj_timestamp& now) PJ_UNDER(controller->mutex)
{
    const ko_fast_ramp_params& params = controller->params;
    // Either sign is enough: the number of lost packets, or their share in percent, so that a
    // ratio of 0.05 meets a threshold of 5.
    return params.fr_use_packet_loss &&
           (controller->losses.lost_count() >= params.fr_pl_total_thr ||
            controller->losses.loss_ratio(now) * 100 >= static_cast<float>(params.fr_plr_perc_thr));
}

bool owes_notification(const ko_fast_ramp_controller* controller) PJ_UNDER(controller->mutex)
{
    // The limit bounds how many packets carry the notification, as each one sent counts in
    // fast_ramp_controller_fill_ext().
    const ko_fast_ramp_params& params = controller->params;
    return params.enable_fr_bwe_clamp && is_congested(controller) &&
           controller->sent_notifications < params.fr_max_action_notification_count;
}

/// Whether the peer's step is to be confirmed. Bad signs end the ramp.
bool may_peer_ramp_up(ko_fast_ramp_controller* controller, const pj_timestamp& now) PJ_UNDER(controller->mutex)
{
    const ko_fast_ramp_params& params = controller->params;
    if (is_congested(controller)) {
        // Our own sending ends only if the params ask for it; the peer's ramp ends in any case.
        // The expected step then stays where it is, so the peer gets no confirmation.
        if (params.fr_use_in_cong_signal_for_out_ramp) {
            PJ_LOG(3, SENDER, "fast ramp: stop outbound due to inbound congestion");
            stop(controller, FAST_RAMP_OUTGOING);
        }
        PJ_LOG(3, SENDER, "fast ramp: stop inbound due to inbound congestion");
        stop(controller, FAST_RAMP_INCOMING);
        return false;
    }
    if (has_losses(controller, now)) {
        if (params.fr_use_in_pl_signal_for_out_ramp) {
            PJ_LOG(3, SENDER, "fast ramp: stop outbound due to inbound packet loss");
            stop(controller, FAST_RAMP_OUTGOING);
        }
        PJ_LOG(3, SENDER, "fast ramp: stop inbound due to inbound packet loss");
        stop(controller, FAST_RAMP_INCOMING);
        return false;
    }
    // The peer has to hold its step for some round trips plus a fixed time: at 80 ms, a
    // coefficient of 1.5 and 50 ms on top, 170 ms.
    const auto min_ms = static_cast<uint32_t>(controller->rtt.value * params.fr_msec_thr_coeff_of_rtt_for_peer_ramp_up +
                                              static_cast<float>(params.fr_msec_thr_for_peer_ramp_up));
    // Time alone isn't enough, since a step at which little was sent proves nothing about the
    // link. The current packet isn't in the sum yet.
    return controller->bits_since_step >= params.fr_bits_thr_for_peer_ramp_up &&
           ms_since(controller->peer_step_time, now) >= min_ms;
}

// ---- what the peer's header says ----

void take_time(ko_fast_ramp_controller* controller, const pjmedia_rtp_ext_info& info, const pj_timestamp& now)
    PJ_UNDER(controller->mutex)
{
    // A header carries one time of two kinds: the peer's clock, kept here to be echoed later, or
    // our own clock coming back, from which the round trip follows.
    if (info.ramp_has_clock) {
        controller->peer_clock_ms = info.ramp_time_ms;
        controller->peer_clock_time = now;
        return;
    }
    const pj_timestamp zero;
    // The remainder bridges the wrap: at 65,546 ms an echo of 32,760 gives 32,786, and so 18 ms.
    uint32_t rtt_ms = (pj_elapsed_msec64(&zero, &now) - info.ramp_time_ms) % CLOCK_RANGE_MS;
    // An echo 1 ms ahead comes out as 32,767. Anything in the upper half of the range is taken for
    // that.
    if (rtt_ms > CLOCK_RANGE_MS / 2)
        rtt_ms = 0;  // clocks in packets are rounded, so that this one is a little ahead
    // The least average starts at 0 and would stay there, so the first sample replaces it instead
    // of being compared.
    if (rtcp_ema_filter_update2(&controller->rtt, static_cast<float>(rtt_ms), controller->params.fr_rtt_ema_alpha) ==
        PJ_SUCCESS)
        controller->min_rtt =
            controller->rtt.count == 1 ? controller->rtt.value : std::min(controller->min_rtt, controller->rtt.value);
}

void take_notification(ko_fast_ramp_controller* controller, const pjmedia_rtp_ext_info& info, fast_ramp_news* news)
    PJ_UNDER(controller->mutex)
{
    // A header without a notification ends the current one, so that a later one counts again even
    // at the same step.
    if (info.ramp_stop != STOP_NOTIFICATION || info.ramp_rate == 0) {
        controller->last_notification = NONE;
        return;
    }
    // The peer repeats its notification in several packets. Its expected step tells them apart,
    // and each is passed on once.
    if (info.ramp_state_b == controller->last_notification)
        return;
    controller->last_notification = info.ramp_state_b;
    PJ_LOG(3, SENDER, "fast ramp: action %d, kbitrate %d", info.ramp_stop, info.ramp_rate);
    // The rate travels in units of 1024 bps: 500 with a multiplier of 0.8 becomes 409,600 bps.
    news->stop_bitrate =
        to_bitrate(static_cast<float>(info.ramp_rate * 1024) * controller->params.fr_bwe_clamp_rx_bitrate_multiplier);
}

void take_steps(ko_fast_ramp_controller* controller, const pjmedia_rtp_ext_info& info, const pj_timestamp& now,
                fast_ramp_news* news) PJ_UNDER(controller->mutex)
{
    // The peer expects the step after ours, which confirms ours: at step 3 that is 0. Later
    // headers with the same state no longer match, so each step is reported once.
    if (!is_stopped(controller, FAST_RAMP_OUTGOING) && info.ramp_state_b == next_step(controller->own_step)) {
        controller->own_step = next_step(controller->own_step);
        news->is_step_confirmed = true;
    }
    // A step other than the expected one, such as the last one still being repeated, is ignored.
    if (is_stopped(controller, FAST_RAMP_INCOMING) || info.ramp_state_a != controller->expected_peer_step)
        return;
    // The first header with this step starts its clock and its bits. The following ones only ask
    // again whether it has lasted.
    if (info.ramp_state_a != controller->last_peer_step) {
        controller->last_peer_step = info.ramp_state_a;
        controller->peer_step_time = now;
        controller->bits_since_step = 0;
    }
    // The new expectation goes out with the next header. Until the peer shows that step, its
    // headers end at the check above.
    if (may_peer_ramp_up(controller, now))
        controller->expected_peer_step = next_step(controller->expected_peer_step);
}

/// A peer that doesn't speak the extension has no part in it.
void stop_without_ext(ko_fast_ramp_controller* controller, const pj_timestamp& now) PJ_UNDER(controller->mutex)
{
    const uint32_t threshold_ms = controller->params.fr_no_fr_header_threshold_ms;
    // Before any header came, the first packet is the start. It must be set before this call, or
    // the silence would be measured from time 0.
    const pj_timestamp& since = controller->last_ext.u64 ? controller->last_ext : controller->first_packet;
    const uint32_t silent_ms = ms_since(since, now);
    // This runs only when a packet comes without the extension, so a pause in which nothing
    // arrives doesn't end the ramp by itself.
    if (is_stopped(controller, BOTH) || silent_ms <= threshold_ms)
        return;
    PJ_LOG(3, SENDER,
           "Stop fast ramp up locally since the fast ramp RTP extension header has not been received for %u ms > "
           "threshold %u ms.",
           silent_ms, threshold_ms);
    stop(controller, BOTH);
}

void count_packet(ko_fast_ramp_controller* controller, const rbwe_packet_info& packet, const pj_timestamp& now)
    PJ_UNDER(controller->mutex)
{
    sliding_window_meter_add(&controller->received, packet.size * 8, &now);
    controller->bits_since_step += packet.size * 8;
    // Sequence numbers count within one SSRC; those of other streams would look like gaps.
    if (controller->has_tracked_ssrc && packet.ssrc == controller->tracked_ssrc)
        controller->losses.on_packet(packet.seq, now);
}

// Must be called without the mutex, so that whoever handles the events doesn't run under it. The
// stop goes out before the step if one packet brought both.
void publish(ko_fast_ramp_controller* controller, const fast_ramp_news& news, const pj_timestamp& now)
{
    pjmedia_event event;
    if (news.stop_bitrate != 0) {
        pjmedia_event_init(&event, PJMEDIA_EVENT_FAST_RAMP_STOP, &now, controller);
        pjmedia_event_set_data<PJMEDIA_EVENT_FAST_RAMP_STOP>(&event, news.stop_bitrate);
        pjmedia_event_publish(nullptr, controller, &event, 0);
    }
    if (news.is_step_confirmed) {
        pjmedia_event_init(&event, PJMEDIA_EVENT_FAST_RAMP_STEP, &now, controller);
        pjmedia_event_publish(nullptr, controller, &event, 0);
    }
}

}  // namespace

// ---- its life ----

pj_status_t fast_ramp_controller_create(pj_pool_t* pool, const ko_fast_ramp_params* params,
                                        ko_fast_ramp_controller** out) PJ_UNCHECKED
{
    if (!pool || !params || !out)
        return pj_invalid_arg();
    auto* controller = pj_pool_new<ko_fast_ramp_controller>(pool);
    if (!controller)
        return PJ_ENOMEM;
    // The copy comes first, but the windows below are sized from the caller's params once and for
    // all.
    take_params(controller, *params);
    sliding_window_meter_init(&controller->received, params->fr_bitrate_win_msec);
    if (const pj_status_t status = controller->losses.create(pool, params->fr_pl_max_out_of_order_distance,
                                                             params->fr_pl_ratio_window_size_ms))
        return status;
    // The mutex comes last: if an earlier part fails, there is none to destroy. The caller's
    // pointer is written only on success.
    if (const pj_status_t status = pj_mutex_create_recursive(pool, "fast_ramp", &controller->mutex))
        return status;
    reset(controller);
    PJ_LOG(3, SENDER, "Fast Ramp: created");
    *out = controller;
    return PJ_SUCCESS;
}

void fast_ramp_controller_destroy(ko_fast_ramp_controller* controller)
{
    if (!controller)
        return;
    // The memory belongs to the pool. No other thread may be inside a call, since the mutex goes
    // away here.
    pj_mutex_destroy(controller->mutex);
    PJ_LOG(3, SENDER, "Fast Ramp: destroyed");
}

pj_status_t fast_ramp_controller_update_params(ko_fast_ramp_controller* controller, const ko_fast_ramp_params* params)
{
    if (!controller || !params)
        return pj_invalid_arg();
    const pj_mutex_guard lock(controller->mutex);
    // Thresholds apply from the next packet on. The lengths of the bitrate and loss windows stay
    // as they were at creation.
    take_params(controller, *params);
    return PJ_SUCCESS;
}

pj_status_t fast_ramp_controller_set_ssrc(ko_fast_ramp_controller* controller, uint32_t ssrc)
{
    if (!controller)
        return pj_invalid_arg();
    const pj_mutex_guard lock(controller->mutex);
    controller->tracked_ssrc = ssrc;
    // A flag of its own is needed because 0 is a possible SSRC.
    controller->has_tracked_ssrc = true;
    return PJ_SUCCESS;
}

// ---- packets ----

pj_status_t fast_ramp_controller_on_rx_ext(ko_fast_ramp_controller* controller, const rbwe_packet_info& packet,
                                           const pjmedia_rtp_ext_info& info)
{
    if (!controller)
        return pj_invalid_arg();
    const pj_timestamp now = pj_now();
    // Lives outside the locked block, to carry the result past the release of the mutex.
    fast_ramp_news news;
    {
        const pj_mutex_guard lock(controller->mutex);
        // Leaves before anything is counted, so that the peer's silence isn't measured while the
        // ramp is off.
        if (!controller->params.enable_fr_basic)
            return PJ_EIGNORED;
        if (controller->first_packet.u64 == 0)
            controller->first_packet = now;
        // Both are required; a header without the probing part counts as no header.
        if (info.accept_fast_ramp && (info.flags & PJMEDIA_RTP_HAS_PROBING)) {
            controller->last_ext = now;
            take_time(controller, info, now);
            take_notification(controller, info, &news);
            take_steps(controller, info, now, &news);
        } else {
            stop_without_ext(controller, now);
        }
        // Comes after the steps: a header that starts a new step clears the bits, and its own
        // packet is then the first to count for it.
        count_packet(controller, packet, now);
    }
    publish(controller, news, now);
    return PJ_SUCCESS;
}

pj_status_t fast_ramp_controller_build_ext(ko_fast_ramp_controller* controller, pjmedia_rtp_extender* extender)
{
    if (!controller || !extender)
        return pj_invalid_arg();
    const pj_mutex_guard lock(controller->mutex);
    // The extension stays on while either direction still runs, because the steps of both travel
    // in the same header.
    const bool is_on = controller->params.enable_fr_basic && !is_stopped(controller, BOTH);
    fast_ramp_extender_set_mode(extender, is_on, is_on && owes_notification(controller));
    return PJ_SUCCESS;
}

pj_status_t fast_ramp_controller_fill_ext(ko_fast_ramp_controller* controller, pjmedia_rtp_extender* extender)
{
    if (!controller || !extender)
        return pj_invalid_arg();
    const pj_mutex_guard lock(controller->mutex);
    if (!controller->params.enable_fr_basic)
        return PJ_EIGNORED;

    // Odd packets echo the peer's clock and even ones bring ours, so that both sides can measure.
    // The counter is raised before the test, so the turns alternate even while there is nothing to
    // echo.
    const bool is_echo = ++controller->sent_packets % 2 == 1 && controller->peer_clock_time.u64 != 0;
    // The time when the peer's clock came goes along with it, because the echo may leave much
    // later.
    fast_ramp_extender_set_timing(extender, !is_echo, controller->peer_clock_ms, &controller->peer_clock_time);
    fast_ramp_extender_set_state(extender, controller->own_step, controller->expected_peer_step);

    if (!owes_notification(controller)) {
        // Zeros tell the peer that there is no notification, which also clears its memory of the
        // last one.
        fast_ramp_extender_set_rate(extender, 0, 0);
        return PJ_SUCCESS;
    }
    const pj_timestamp now = pj_now();
    // The field has 16 bits in units of 1024 bps: 2,048,000 bps becomes 2000, and higher rates
    // stop at 65,535 instead of wrapping.
    const auto rate = static_cast<uint16_t>(
        std::min<uint32_t>(sliding_window_meter_get_rate(&controller->received, &now) / 1024, UINT16_MAX));
    fast_ramp_extender_set_rate(extender, STOP_NOTIFICATION, rate);
    controller->sent_notifications++;
    PJ_LOG(4, SENDER, "send stop notification, rx_kbitrate %d", rate);
    return PJ_SUCCESS;
}

// ---- its state ----

pj_status_t fast_ramp_controller_stop(ko_fast_ramp_controller* controller, uint32_t dirs)
{
    if (!controller)
        return pj_invalid_arg();
    const pj_mutex_guard lock(controller->mutex);
    stop(controller, dirs);
    return PJ_SUCCESS;
}

bool fast_ramp_controller_is_stopped(ko_fast_ramp_controller* controller, uint32_t dirs)
{
    if (!controller) {
        pj_invalid_arg();
        // Without a controller there is no ramp, so callers see it as stopped.
        return true;
    }
    const pj_mutex_guard lock(controller->mutex);
    return is_stopped(controller, dirs);
}

pj_status_t fast_ramp_controller_get_rtt(ko_fast_ramp_controller* controller, int32_t* rtt_ms)
{
    if (!controller || !rtt_ms)
        return pj_invalid_arg();
    const pj_mutex_guard lock(controller->mutex);
    // Gives the last sample, not the average. A sample of 0 ms counts as none yet.
    if (controller->rtt.last <= 0)
        return PJ_ENOTREADY;
    *rtt_ms = static_cast<int32_t>(controller->rtt.last);
    PJ_LOG(4, SENDER, "fast ramp: get rtt %d", *rtt_ms);
    return PJ_SUCCESS;
}

// ---- for the sender's estimator ----

namespace {

/// What earlier calls sent, with the voice; as a float, because it is only compared.
float history_target(const ko_fast_ramp_params& params, uint32_t history_bitrate)
{
    const float multiplier = params.fr_hbwe_target_bitrate_multiplier;
    // The sum is made in 64 bits so that it can't wrap. 490,000 bps with a multiplier of 1.5 gives
    // 750,000; a multiplier of 0 or less counts as 1.
    return static_cast<float>(uint64_t{history_bitrate} + VOICE) * (multiplier > 0 ? multiplier : 1);
}

}  // namespace

bool fast_ramp_controller_additive_enabled(ko_fast_ramp_controller* controller)
{
    if (!controller)
        return false;
    const pj_mutex_guard lock(controller->mutex);
    return controller->is_additive;
}

pj_status_t fast_ramp_controller_enter_additive_mode(ko_fast_ramp_controller* controller)
{
    if (!controller)
        return pj_invalid_arg();
    const pj_mutex_guard lock(controller->mutex);
    // The mode comes from the params or from the last check of the target, so that check has to
    // come first. Mode 0 succeeds without touching is_additive, and an unknown mode changes
    // nothing.
    switch (controller->ramp_up_mode) {
        case 0:
            PJ_LOG(3, SENDER, "fast ramp: bwe in normal ramp up mode");
            return PJ_SUCCESS;
        case 1:
            PJ_LOG(3, SENDER, "fast ramp: enable additive ramp up mode for bwe");
            controller->is_additive = true;
            return PJ_SUCCESS;
        default:
            PJ_LOG(3, SENDER, "fast ramp: unsupported bwe ramp up mode");
            return PJ_EINVAL;
    }
}

void fast_ramp_controller_leave_additive_mode(ko_fast_ramp_controller* controller)
{
    if (!controller)
        return;
    const pj_mutex_guard lock(controller->mutex);
    if (controller->is_additive)
        PJ_LOG(3, SENDER, "fast ramp: disable additive ramp up mode for bwe");
    // Clears only the switch; ramp_up_mode stays, so the additive mode can be entered again.
    controller->is_additive = false;
}

bool ko_fast_ramp_controller_has_reached_max_target_bitrate(ko_fast_ramp_controller* controller, uint32_t estimate,
                                                            uint32_t max_target, uint32_t history_bitrate)
{
    if (!controller)
        return false;
    const pj_mutex_guard lock(controller->mutex);
    const ko_fast_ramp_params& params = controller->params;
    const float multiplier = params.fr_max_target_bitrate_multiplier;
    uint32_t limit = to_bitrate(static_cast<float>(max_target) * (multiplier > 0 ? multiplier : 1));
    // Chosen anew on each call, so that a mode from an earlier history doesn't linger.
    controller->ramp_up_mode = params.fr_sbwe_mode_after_stop;
    if (params.fr_use_hbwe_target_bitrate && history_bitrate != 0) {
        const uint32_t history_limit = to_bitrate(history_target(params, history_bitrate));
        // Only a history below the usual limit changes the mode. With a maximum of 1,000,000, a
        // history of 490,000 and multipliers of 1, the limit is 500,000 and the mode for a reached
        // history applies.
        if (history_limit < limit)
            controller->ramp_up_mode = params.fr_sbwe_mode_reach_hbwe_target_bitrate;
        limit = history_limit;
    }
    // An estimate equal to the limit has reached it. The mode was set above in either case.
    if (estimate < limit)
        return false;
    PJ_LOG(3, SENDER, "%s: sender side bwe %d exceeds fast ramp max target bitrate %d",
           "ko_fast_ramp_controller_has_reached_max_target_bitrate", estimate, limit);
    return true;
}

pj_status_t ko_fast_ramp_controller_hbwe_restart(ko_fast_ramp_controller* controller, uint32_t history_bitrate,
                                                 uint32_t estimate)
{
    if (!controller)
        return pj_invalid_arg();
    const pj_mutex_guard lock(controller->mutex);
    const ko_fast_ramp_params& params = controller->params;
    // A restart is worth it only if the history with the voice exceeds the initial threshold and
    // the estimate is still below what the history promises.
    const bool restarts = params.enable_fr_basic && params.fr_hbwe_init_bitrate_bps < history_bitrate + VOICE &&
                          static_cast<float>(estimate) < history_target(params, history_bitrate);
    if (restarts) {
        reset(controller);
        controller->stopped = 0;
        // Without this, an old time could make the next packet without the extension stop both
        // directions again.
        controller->last_ext = pj_now();  // the peer, too, has to begin once more
    }
    PJ_LOG(4, SENDER, "%s: fast ramp-up controller %s. init_threshold: %u, hbwe_bitrate: %u, sender_bwe: %u",
           "ko_fast_ramp_controller_hbwe_restart", restarts ? "restarted" : "restart failed",
           params.fr_hbwe_init_bitrate_bps, history_bitrate, estimate);
    // PJ_EIGNORED means that nothing was changed, not that the call failed.
    return restarts ? PJ_SUCCESS : PJ_EIGNORED;
}
