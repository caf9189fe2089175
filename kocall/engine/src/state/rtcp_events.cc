/// RTCP of a call: what the peers' reports lead to, and how often own ones go out.

#include "state/rtcp_events.h"

#include <algorithm>

#include <ko/participants.h>
#include <pj/log.h>
#include <pj/random.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/media_texts.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/quality_manager.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/sfu_bitrate_controller.h>
#include <pjmedia/stream.h>
#include <pjmedia/vid_stream.h>

#include "state/call_media.h"
#include "state/group_call.h"

namespace {

// Takes apart what an RTCP packet held and passes it to rate control, the log or the server's
// bandwidth allocation, and sets how often own audio reports leave. process_rtcp_event tests one
// group of flags after another, so one packet can lead to several steps. Reports and transport
// feedback both end in update_video_rate for video, and a voip param decides which of the two
// drives it. configure_outgoing_rtcp works apart from that, on the statistics of the own audio
// stream. Log times and loss counters last between calls in ctx->rtcp, the feedback interval in
// ctx->media.
constexpr char SENDER[] = "ko_call_media";
constexpr uint32_t SERVER_SSRC = 1;

// ---- into the log ----

/// At most once in 5 seconds.
bool is_log_due(pj_timestamp* last)
{
    // One less than 5,000 because the test below refuses an age equal to it: 4,999 ms is too
    // early, 5,000 ms is due.
    constexpr uint32_t INTERVAL_MS = 4999;
    const pj_timestamp now = pj_now();
    // A zero time means that nothing was logged yet, so the first call is due at once. A refused
    // call leaves `last` alone, or frequent calls would put off the next log without end.
    if (last->u64 && pj_elapsed_msec(last, &now) <= INTERVAL_MS)
        return false;
    *last = now;
    return true;
}

// ---- rates ----

/// Reports that came twice, or late, drive nothing.
bool video_report_is_new(const ko_call_ctx* ctx)
{
    for (const ko_call_participant* peer : ko_participants(ctx->group_call)) {
        const pjmedia_vid_stream* stream = peer->media->vid_stream_slot[0].vid_stream;
        // The first connected peer with a stream in slot 0 answers for the whole call, and later
        // peers aren't asked. Without such a stream the report counts as new.
        if (participant_is_connected(peer) && peer != call_get_self(ctx) && stream)
            return pjmedia_vid_stream_rr_drives_rate_control(stream);
    }
    return true;
}

void take_reports(ko_call_ctx* ctx, uint32_t ssrc, int32_t stream_id, bool is_video)
{
    if (is_video) {
        if (is_log_due(&ctx->rtcp.video_logged))
            print_all_video_stats(&ctx->context);
        // The statistics above are logged for repeated reports too; only the rate step is held
        // back.
        if (video_report_is_new(ctx))
            update_video_rate(ctx, stream_id, UPDATE_BITRATE_FROM_RTCP_RR);
        return;
    }
    if (is_log_due(&ctx->rtcp.audio_logged))
        print_all_audio_stats(&ctx->context);
    process_audio_rtcp_rr(&ctx->context, ssrc, false);
}

/// Feedback about each packet takes a twentieth of what may be sent.
void update_transport_feedback_interval(ko_call_ctx* ctx)
{
    call_media_state& media = ctx->media;
    // Until feedback has come the target counts as 0. The return below then keeps the former
    // interval and also keeps 0 out of the division.
    const uint32_t target = media.tfb_received ? sender_bwe_get_target_bitrate(media.sender_bwe[0]) : 0;
    if (target == 0)
        return;
    struct {
        double bits;  ///< of feedback, times 1,000
        uint32_t least_ms;
        uint32_t most_ms;
    } const bounds =
        ctx->network.webrtc_payload_types ? decltype(bounds){776'000, 50, 250} : decltype(bounds){1'304'000, 100, 1000};
    // Adding 0.5 makes the later cast round to the nearest millisecond. With WebRTC payload types
    // and a target of 100,000 the result is 776,000 / 5,000 + 0.5 = 155.7, so 155 ms. A target of
    // 1,000,000 gives about 16 ms, which is raised to 50.
    const double interval_ms = bounds.bits / (0.05 * target) + 0.5;
    media.tfb_min_interval_ms = static_cast<uint32_t>(
        std::clamp(interval_ms, static_cast<double>(bounds.least_ms), static_cast<double>(bounds.most_ms)));
}

/// The server of a group call shares out its bandwidth: an allocation, or an estimate for all streams together.
void take_server_allocation(ko_call_ctx* ctx, bool is_estimate, uint32_t ssrc)
{
    const ko_sfu_params& params = ctx->voip_params.media.sfu;
    const char* const name = is_estimate ? "remb" : "sbwa";
    const char* const message = is_estimate ? "remb msg" : "simulcast msg";
    if (!is_estimate && params.brc_params.use_bwa_info_log)
        PJ_LOG(3, SENDER, "process_rtcp_sbwa enter");
    // The SSRC matters for allocations: estimates from any other sender went to process_rtcp_remb
    // before this function was reached.
    if (!params.enable_hbh_srtp || ssrc != SERVER_SSRC || !params.brc_params.use_server_bwa) {
        PJ_LOG(3, SENDER, "Ignoring %s message from ER, enable_hbh_srtp,%d, use_server_bwa,%d, ssrc,0x%x",
               is_estimate ? "REMB" : "SBWA", params.enable_hbh_srtp, params.brc_params.use_server_bwa, ssrc);
        return;
    }
    const uint32_t connected = call_count_connected_participants(ctx);
    // Two connected participants aren't enough; from three on the server's figures are used.
    if (ctx->state != kCallStateCallActive || connected < 3) {
        PJ_LOG(1, SENDER,
               "process_rtcp_%s: failed to process %s from server bwa because call is inactive or because call is not "
               "a group call. Is call state active: %d, Num connected participants: %d",
               name, message, ctx->state == kCallStateCallActive, connected);
        return;
    }
    if (const pj_status_t status = is_estimate ? ko_trov_sfu_process_server_remb(&ctx->context)
                                               : ko_trov_sfu_process_server_sbwa(&ctx->context))
        PJ_LOG(1, SENDER, "process_rtcp_%s: failed to process %s from server bwa, error %d", name, message, status);
}

}  // namespace

// With enable_vqm the quality manager makes the step, otherwise process_rtcp_rr_for_participant
// does, with the same stream and source. A failure is only logged, so callers go on with the rest
// of the packet.
void update_video_rate(ko_call_ctx* ctx, int32_t stream_id, sender_bwe_update_source source)
{
    const pj_status_t status =
        ctx->app_settings.enable_vqm
            ? ko_vid_quality_manager_process_rtcp_remb_for_video(ctx->media.vqm, &ctx->context, stream_id, source)
            : process_rtcp_rr_for_participant(&ctx->context, stream_id, source);
    if (status != PJ_SUCCESS)
        PJ_PERROR(4, SENDER, status, "The rate of the own video stream %d stays", stream_id);
}

void process_rtcp_event(ko_call_ctx* ctx, uint32_t flags, uint32_t ssrc, bool is_video)
{
    constexpr uint32_t REPORTS = PJMEDIA_RTCP_SR | PJMEDIA_RTCP_RR;
    constexpr uint32_t ESTIMATES = PJMEDIA_RTCP_REMB | PJMEDIA_RTCP_REMB_PROBE;
    const int32_t stream_id = get_peer_stream_index_by_ssrc(&ctx->context, ssrc, is_video);
    // A sender that maps to no index from 0 to KO_VIDEO_STREAMS - 1 is ignored, for audio as well.
    // The server passes whatever the lookup gave.
    if (ssrc != SERVER_SSRC && (stream_id < 0 || stream_id >= KO_VIDEO_STREAMS))
        return;

    // When this is set, reports skip take_reports altogether, for audio too, and the transport
    // feedback further down makes the rate step instead. Exactly one of the two sources is in
    // force.
    const bool by_feedback = ctx->voip_params.media.run_rate_control_with_transport_feedback;
    if ((flags & REPORTS) && by_feedback)
        PJ_LOG(3, SENDER, "process_rtcp_event: rate control will be driven by tp fb msgs.");
    else if (flags & REPORTS)
        take_reports(ctx, ssrc, stream_id, is_video);
    // An estimate from a peer is about that peer's stream, one from the server about the call. If
    // a peer's packet holds an estimate, an allocation in the same packet isn't looked at.
    if ((flags & ESTIMATES) && ssrc != SERVER_SSRC)
        process_rtcp_remb(&ctx->context, ssrc, is_video);
    else if (flags & (ESTIMATES | PJMEDIA_RTCP_SERVER_ALLOCATION))
        take_server_allocation(ctx, flags & ESTIMATES, ssrc);
    if ((flags & PJMEDIA_RTCP_STREAM_PAUSE) && ssrc == SERVER_SSRC)
        process_rtcp_stream_pause(&ctx->context);
    if ((flags & PJMEDIA_RTCP_TRANSPORT_FEEDBACK) && by_feedback) {
        PJ_LOG(3, SENDER, "process_rtcp_event: drive rate control with tp fb msgs.");
        update_video_rate(ctx, stream_id, UPDATE_BITRATE_FROM_TRANSPORT_FEEDBACK);
    }
    // Comes after the rate steps, so that the interval is derived from the target they leave
    // behind.
    if (flags & (REPORTS | ESTIMATES | PJMEDIA_RTCP_TRANSPORT_FEEDBACK))
        update_transport_feedback_interval(ctx);
}

// ---- own reports ----

namespace {

/// Of the peers' packets, in percent, since it was asked last.
uint32_t take_recent_loss(ko_call_rtcp_state* state, const pjmedia_rtcp_rx_stat& received)
{
    // Both totals run since the start of the stream, so the difference to the stored ones is what
    // happened since the last call. They are stored even when the result is 0.
    const auto lost = static_cast<int32_t>(received.lost - state->lost);
    const auto came = static_cast<int32_t>(received.packets - state->received);
    state->received = received.packets;
    state->lost = received.lost;
    const int64_t all = int64_t{lost} + came;
    // 5 lost and 95 received give 500 / 100 = 5 percent; fractions are cut off. A loss total that
    // stayed or shrank gives 0, and 64 bits leave room for the multiplication.
    return lost > 0 && all > 0 ? static_cast<uint32_t>(int64_t{lost} * 100 / all) : 0;
}

bool peer_is_silent(const ko_call_ctx* ctx)
{
    const ko_media_params& params = ctx->voip_params.media;
    // Silence counts only between two connected participants without enable_trov_sfu, and only if
    // the param asks for it.
    if (!call_has_two_connected(ctx) || params.sfu.enable_trov_sfu || !params.dtx_disable_aggressive_report)
        return false;
    const pjmedia_stream* peer = call_get_peer_audio_stream(ctx);
    return peer && pjmedia_stream_is_jbuf_in_dtx(peer);
}

}  // namespace

void configure_outgoing_rtcp(ko_call_ctx* ctx)
{
    constexpr uint32_t BEGINNING_MS = 10'000, POOR_LOSS_PERCENT = 10;
    constexpr int32_t POOR_RTT_USEC = 1'000'000;
    pjmedia_stream* stream = call_get_self_audio_stream(ctx);
    if (!stream) {
        PJ_LOG(4, SENDER, "configure_outgoing_rtcp: no tx stream");
        return;
    }
    pjmedia_rtcp_stat stat;
    const bool is_unified = ctx->voip_params.media.media_control_stat.enable_migrated_unified_api;
    if ((is_unified ? ko_media_control_get_combined_aud_stat(stream, &stat)
                    : pjmedia_stream_get_rtcp_stat(stream, &stat)) != PJ_SUCCESS) {
        PJ_LOG(4, SENDER, "configure_outgoing_rtcp: can not obtain stream stats");
        return;
    }
    // Taken only once the statistics are there: after a failed query the stored totals stay, and
    // the next loss covers the longer time.
    const uint32_t loss = take_recent_loss(&ctx->rtcp, stat.rx);
    const bool has_begun =
        ko_stopwatch_is_running(ctx->times.active) && ko_stopwatch_elapsed_ms(ctx->times.active) > BEGINNING_MS;
    // All three must hold. 9 percent loss passes and 10 doesn't, and the first 10 seconds of an
    // active call never count as well. If so, or if the peer is silent, the interval lies between
    // 4,500 and 5,499 ms, otherwise between 950 and 1,049 ms.
    const bool is_well = has_begun && loss < POOR_LOSS_PERCENT && stat.rtt.normalised.total.last < POOR_RTT_USEC;
    // Not all clients of a call report at the same time.
    pjmedia_stream_set_rtcp_interval(stream,
                                     is_well || peer_is_silent(ctx) ? 4500 + pj_rand() % 1000 : 950 + pj_rand() % 100);
}

// ---- what peers ask for ----

void apply_flow_control_to_video_streams(ko_call_ctx* ctx)
{
    for (const ko_call_participant* peer : ko_participants(ctx->group_call)) {
        const participant_media& media = *peer->media;
        // Peers that haven't sent a limit keep their stream's present setting.
        if (participant_is_connected(peer) && media.flow_control.is_received && media.vid_stream_slot[0].vid_stream)
            pjmedia_vid_stream_set_peer_flow_control_params(media.vid_stream_slot[0].vid_stream,
                                                            media.flow_control.limit);
    }
    // Without own video the limits above are still set, but there is no rate to adapt.
    if (!call_get_self_video_stream(ctx))
        return;
    const pj_status_t status = ctx->app_settings.enable_vqm
                                   ? ko_vid_state_manager_process_rtcp_remb_for_video(ctx->media.vqm, &ctx->context, 0)
                                   : process_rtcp_remb_for_participant(&ctx->context, 0);
    if (status != PJ_SUCCESS)
        PJ_PERROR(4, SENDER, status, "The own video doesn't follow what peers ask for");
}
