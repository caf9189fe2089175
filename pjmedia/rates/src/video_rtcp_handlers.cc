/// Steps of a video rate control: what is reported about an own stream changes what it sends.

#include "video_rtcp_handlers.h"

#include <algorithm>

#include <ko/participant_list.h>
#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/audio_rate_control.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/fast_ramp.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/quality_manager.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/vid_port.h>
#include <pjmedia/vid_rate_control.h>
#include <pjmedia/vid_stream.h>

namespace {

constexpr char SENDER[] = "ko_rate_control";

// True while at most two participants are connected and the call is not in sfu_mode. It is asked
// anew wherever it matters: it picks the source of the report in collect_report() and decides
// whether the steps that need one single peer run at all.
bool is_between_two(ko_system_context* context)
{
    return !media_of(context).sfu_mode && group_call_connected_count(ko_system_context_get_group_call(context)) <= 2;
}

// ---- short reports in the peer's packets ----

enum fast_rr_parts { FAST_RR_TIMES = 1, FAST_RR_LOSS = 2 };

/// What they hold, by "fast_rr_pt".
int32_t fast_rr_parts_of(int32_t mode)
{
    // The mode is the index. Mode 1 gives times only, 2 and 3 give both, 5 gives loss only; 0, 4
    // and whatever lies outside the table give 0, so that nothing in the report is replaced.
    constexpr int32_t PARTS[] = {0, FAST_RR_TIMES, FAST_RR_TIMES | FAST_RR_LOSS, FAST_RR_TIMES | FAST_RR_LOSS,
                                 0, FAST_RR_LOSS};
    return mode >= 0 && mode < static_cast<int32_t>(std::size(PARTS)) ? PARTS[mode] : 0;
}

/// Whether the rate control goes by them, or by whole reports.
bool rc_accept_rr_source(ko_system_context* context, const ko_vid_rc_params& params, sender_bwe_update_source source)
{
    enum { WHOLE_REPORTS = 0, FAST_REPORTS = 1 };
    const ko_participant_snapshot peer = group_call_snapshot_peer(ko_system_context_get_group_call(context));
    // A peer that sends no pictures sends no short reports either.
    if (!params.enable_fast_rr ||
        (ko_system_context_is_video_call(context) && participant_snapshot_video_paused_or_stopped(peer)))
        return true;
    // Policy 1 turns whole reports away and policy 0 the short ones, so that one kind drives the
    // estimator. Other sources, such as the periodic event or the fast ramp, pass under either
    // policy.
    return !(params.fast_rr_handling_policy == FAST_REPORTS && source == UPDATE_BITRATE_FROM_RTCP_RR) &&
           !(params.fast_rr_handling_policy == WHOLE_REPORTS && source == UPDATE_BITRATE_FROM_FAST_RR);
}

// Overwrites only the figures that the short reports carry; the rest of the report stays as
// collected. If the statistics can't be read, the report is left as it was.
void rc_apply_fast_rr_stats(ko_system_context* context, const participant_media& peer, rc_rtcp_report* report)
{
    const ko_media_params& params = params_of(context);
    pjmedia_rtcp_stat stat;
    if (pjmedia_vid_stream_get_rtcp_stat_no_accumulate(peer.vid_stream_slot[0].vid_stream, 0, &stat) != PJ_SUCCESS)
        return;
    const int32_t parts = fast_rr_parts_of(params.bwe.fast_rr_params.payload_type);
    if (parts & FAST_RR_TIMES) {
        report->rtt = stat.tx.fast_rr_rtt.normalised.total;
        // The assignment above copies this pointer too. The report is a value of one step, to
        // which rc_set_rtt_from_relay() may still add samples.
        report->rtt.sample_file = nullptr;
        report->rtt_average = stat.tx.fast_rr_rtt.average;
        report->min_rtt_average = stat.tx.fast_rr_rtt.min_average;
    }
    if (parts & FAST_RR_LOSS) {
        // The loss is counted in 1/256: 64 becomes 0.25. The cast comes before the division, since
        // an integer division would turn every value below 256 into 0.
        report->loss = static_cast<float>(stat.tx.fast_rr_loss) / 256;
        report->loss_average = static_cast<float>(stat.tx.fast_rr_loss_average) / 256;
    }
}

// ---- a step ----

/// `summaries` as in rc_run_video_step().
pj_status_t collect_report(ko_system_context* context, int32_t stream_id, std::span<rc_peer_rr_summary> summaries,
                           rc_rtcp_report* out)
{
    if (!is_between_two(context))
        return process_video_rtcp_rr(context, stream_id, out, summaries);
    ko_group_call* group = ko_system_context_get_group_call(context);
    const ko_participant_snapshot peer = group_call_snapshot_peer(group);
    const participant_media* self = group_call_self_media(group);
    // Between two, only stream 0 has a report. `peer.valid` is tested before `peer.media` is
    // followed, and rc_run_video_step() relies on these checks when it uses the peer later.
    if (stream_id != 0 || !peer.valid || !peer.media->vid_stream_slot[0].vid_stream || !self ||
        !self->vid_stream_slot[0].vid_stream) {
        PJ_LOG(4, SENDER, "process_video_rtcp_rr: self or peer video stream doesn't exist");
        return PJ_ENOTFOUND;
    }
    // Only the pointer is handed on, without a size, so a span that isn't empty must have the full
    // room for RC_MAX_PEERS.
    return rc_collect_stream_stats(context, peer, out, summaries.empty() ? nullptr : summaries.data());
}

/// What peers may send. They are told when it changes.
pj_status_t rc_send_flow_control(ko_system_context* context, uint32_t bitrate)
{
    participant_media* self = group_call_self_media(ko_system_context_get_group_call(context));
    const pjmedia_flow_control& cap = media_of(context).flow_control_cap;
    pjmedia_flow_control limit = cap;
    // 0 means no limit on either side. With a cap of 500000, a bitrate of 300000 is taken, while
    // 800000 or 0 leaves the cap; with a cap of 0, 800000 is taken.
    if (bitrate && (cap.bitrate == 0 || bitrate < cap.bitrate))
        limit.bitrate = bitrate;

    participant_flow_control& flow_control = self->flow_control;
    // A reference to the stored limit, not a copy: the comparison has to come before the new limit
    // is stored.
    const pjmedia_flow_control& before = flow_control.limit;
    if (limit.bitrate != before.bitrate || limit.max_width != before.max_width ||
        limit.frame_rate != before.frame_rate) {
        set_and_send_flow_control_params(self->vid_stream_slot[0].vid_stream, limit);
        flow_control.limit = limit;
        // A change needs an id above the one sent last. With 7 sent and 7 current it becomes 8; a
        // further change while 7 is still the last one sent keeps 8, so that changes not yet sent
        // share one id.
        if (flow_control.sent_transaction_id >= flow_control.transaction_id)
            flow_control.transaction_id = flow_control.sent_transaction_id + 1;
    }
    return ko_system_context_send_flow_control(context);
}

// The common end of both kinds of step. The own media and the stream's slot are used unchecked, so
// the caller must have made sure that they exist.
pj_status_t run_rate_control(ko_system_context* context, int32_t stream_id, const rc_rtcp_report& report)
{
    rc_call_state state;
    if (const pj_status_t status = rc_state_update_from_rr(context, &state))
        return status;
    const participant_media& self = *group_call_self_media(ko_system_context_get_group_call(context));
    const participant_vid_stream_slot& slot = self.vid_stream_slot[stream_id];
    vrc_step_result result;
    ko_vid_rate_control_update(slot.rate_control, slot.vid_stream, self.audio_stream, context, &report, state, &result);
    aud_rc_set_video_reserve(media_of(context), result.audio_reserve);
    // A negative bitrate would become a huge limit in the cast. As 0 it leaves the configured cap
    // in force.
    rc_send_flow_control(context, static_cast<uint32_t>(std::max(result.peer_bitrate, 0)));
    return PJ_SUCCESS;
}

/// For a report without a round-trip time yet: what the relays or the fast ramp measured.
void rc_set_rtt_from_relay(ko_system_context* context, sender_bwe_update_source source, rc_rtcp_report* report)
{
    const call_media_state& media = media_of(context);
    const ko_media_params& params = params_of(context);
    if (params.use_relay_rtt_as_init_rtt && report->rtt.count == 0 && media.transport) {
        if (const int32_t rtt_ms = ko_transport_get_relay_rtt(media.transport); rtt_ms > 0) {
            // The report counts round trips in microseconds, the relay in milliseconds.
            running_stat_add(&report->rtt, rtt_ms * 1000);
            PJ_LOG(4, SENDER, "Setting RTT %.3fs from relay data", rtt_ms / 1000.0);
        }
    }
    int32_t rtt_ms = 0;
    if (source == UPDATE_BITRATE_FROM_FAST_RAMP && media.fast_ramp &&
        fast_ramp_controller_get_rtt(media.fast_ramp, &rtt_ms) == PJ_SUCCESS)
        running_stat_add(&report->rtt, rtt_ms * 1000);
}

/// Packets that are sent again come later than their pictures are due, unless the pictures wait a little.
void rc_set_av_sync_delay(const ko_vid_rc_params& params, const participant_media& peer, const rc_rtcp_report& report)
{
    const int32_t threshold_ms = params.strm_param.nack_rtt_ultra_low_threshold;
    int32_t delay_ms = 0;
    if (threshold_ms >= 0) {
        // Dividing microseconds by 800 gives 1.25 times the round trip in milliseconds. The delay
        // rises up to the threshold and falls back to 0 at twice that. With a threshold of 100, 60
        // ms gives 75, 120 ms gives 150 and thus 50, and from 160 ms on it is 0. A negative
        // threshold turns the delay off.
        delay_ms = std::min(std::max(report.rtt.last, 0) / 800, 2 * threshold_ms);
        if (delay_ms > threshold_ms)
            delay_ms = 2 * threshold_ms - delay_ms;
    }
    // A delay of 0 is set as well, so that an earlier one doesn't linger.
    if (peer.render_port)
        pjmedia_vid_port_set_av_sync_param(peer.render_port, PJMEDIA_AV_SYNC_DELAY, delay_ms);
}

// `stream_id` is used as an index here, so its range must be checked before the call.
bool has_own_stream(ko_system_context* context, int32_t stream_id)
{
    const participant_media* self = group_call_self_media(ko_system_context_get_group_call(context));
    return self && self->vid_stream_slot[stream_id].vid_stream;
}

// Goes by a parameter, whereas is_between_two() goes by the state of the call; the two can differ.
bool is_group_mode(ko_system_context* context)
{
    return params_of(context).sfu.enable_trov_sfu;
}

}  // namespace

// Collects a report, refines it, and lets first the estimator and then the rate control work on
// it. A step that fails returns at once, and what comes after it is left undone.
pj_status_t rc_run_video_step(ko_system_context* context, int32_t stream_id, sender_bwe_update_source source,
                              std::span<rc_peer_rr_summary> summaries)
{
    if (const pj_status_t status = ensure_video_sender_bwe(context, stream_id))
        return status;
    rc_rtcp_report report;
    if (const pj_status_t status = collect_report(context, stream_id, summaries, &report))
        return status;

    ko_group_call* group = ko_system_context_get_group_call(context);
    const participant_vid_stream_slot& own = group_call_self_media(group)->vid_stream_slot[stream_id];
    // Null in larger calls, which skips every refinement that needs one single peer.
    const participant_media* peer = is_between_two(context) ? group_call_snapshot_peer(group).media : nullptr;
    // Has to come first, since everything below reads the round trip from the report.
    if (source == UPDATE_BITRATE_FROM_FAST_RR && peer)
        rc_apply_fast_rr_stats(context, *peer, &report);
    // Done before the relay's or the fast ramp's value is mixed in, so the rate control is fed
    // only what reports gave, in milliseconds.
    if (source == UPDATE_BITRATE_FROM_RTCP_RR || source == UPDATE_BITRATE_FROM_FAST_RR)
        vrc_feed_rtt(own.rate_control, static_cast<uint32_t>(std::max(report.rtt.last, 0) / 1000));
    if (peer)
        rc_set_rtt_from_relay(context, source, &report);

    sender_bwe* estimator = media_of(context).sender_bwe[stream_id];
    if (const pj_status_t status = sender_bwe_update(estimator, &report, source))
        return status;
    if (const pj_status_t status = run_rate_control(context, stream_id, report))
        return status;
    // Reached only when the estimator and the rate control have both succeeded; after an early
    // return the counters run on into the next step.
    pjmedia_vid_stream_reset_rc_counters(own.vid_stream);
    if (peer)
        rc_set_av_sync_delay(vrc_get_config(own.rate_control), *peer, report);
    return PJ_SUCCESS;
}

// Unlike rc_run_video_step(), it neither updates the estimator nor resets the stream's counters,
// so the next full step still finds them.
pj_status_t rc_run_remb_step(ko_system_context* context, int32_t stream_id)
{
    if (const pj_status_t status = ensure_video_sender_bwe(context, stream_id))
        return status;
    rc_rtcp_report report;
    if (const pj_status_t status = collect_report(context, stream_id, {}, &report))
        return status;
    return run_rate_control(context, stream_id, report);
}

// ---- calls without a quality manager of the application's ----

pj_status_t process_rtcp_rr_for_participant(ko_system_context* context, int32_t stream_id,
                                            sender_bwe_update_source source)
{
    if (!context || stream_id < 0 || stream_id >= KO_VIDEO_STREAMS)
        return pj_invalid_arg();
    ko_vid_quality_manager* manager = media_of(context).vqm;
    // has_own_stream() also guards the lines below, which follow the own media without a check.
    if (is_group_mode(context) || !has_own_stream(context, stream_id) ||
        !vid_disable_unpause(manager, stream_id, source == UPDATE_BITRATE_FROM_PERIODIC_EVENT))
        return PJ_SUCCESS;
    const participant_media& self = *group_call_self_media(ko_system_context_get_group_call(context));
    if (is_between_two(context) &&
        !rc_accept_rr_source(context, vrc_get_config(self.vid_stream_slot[stream_id].rate_control), source))
        return PJ_SUCCESS;

    // Summaries are asked for only if the quality manager will read them; otherwise the span is
    // empty.
    const bool is_watched = manager && params_of(context).enable_ul_vid_pause_standalone;
    rc_peer_rr_summary summaries[RC_MAX_PEERS];
    // Any status but success, PJ_EIGNORED included, returns before the manager is given summaries
    // that may not have been filled.
    if (const pj_status_t status = rc_run_video_step(
            context, stream_id, source, is_watched ? std::span(summaries) : std::span<rc_peer_rr_summary>()))
        return status;
    if (is_watched)
        vqm_process_video_rr_summaries(manager, stream_id, summaries);
    return PJ_SUCCESS;
}

pj_status_t process_rtcp_remb_for_participant(ko_system_context* context, int32_t stream_id)
{
    if (!context || stream_id < 0 || stream_id >= KO_VIDEO_STREAMS)
        return pj_invalid_arg();
    ko_vid_quality_manager* manager = media_of(context).vqm;
    if (is_group_mode(context) || !has_own_stream(context, stream_id) ||
        !vid_disable_unpause(manager, stream_id, false))
        return PJ_SUCCESS;
    // The policy on short and whole reports isn't asked here, as it only chooses between those
    // two.
    return rc_run_remb_step(context, stream_id);
}
