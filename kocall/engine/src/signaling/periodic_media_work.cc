/// Does what running media need again and again.

#include "signaling/periodic_media_work.h"

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_network.h>
#include <pjmedia/conference.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/sfu_bitrate_controller.h>
#include <pjmedia/sound_device.h>
#include <pjmedia/stream.h>
#include <pjmedia/tone_playback.h>
#include <pjmedia/transport_feedback_util.h>
#include <pjmedia/vid_stream.h>

#include "signaling/message_makers.h"
#include "signaling/sfu_bandwidth.h"
#include "state/call_media.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/media_health.h"
#include "state/rtcp_events.h"

namespace {

constexpr char SENDER[] = "ko_call_signaling";

// ---- rates ----

void update_own_streams(ko_call_ctx* ctx)
{
    configure_outgoing_rtcp(ctx);
    for (int32_t id = 0; id < static_cast<int32_t>(KO_VIDEO_STREAMS); id++) {
        if (pjmedia_vid_stream* stream = call_get_self_video_stream(ctx, id)) {
            update_video_rate(ctx, id, UPDATE_BITRATE_FROM_PERIODIC_EVENT);
            pjmedia_vid_stream_on_second(stream);
        }
    }
    if (ctx->voip_params.enable_periodical_aud_rr_processing) {
        process_audio_rtcp_rr(&ctx->context, 0, true);
    }
}

// ---- sounds ----

/// The user hears that the call is being connected when that takes long.
void maybe_play_connecting_tone(ko_call_ctx* ctx)
{
    const uint32_t delay_ms = ctx->voip_params.initial_connecting_sound_delay;
    if (delay_ms == 0 || ctx->rx.has_started || tone_playback_manager_is_playing(ctx->media.tones, kToneTypeConnecting))
        return;
    const ko_stopwatch& accepted = ctx->is_caller ? ctx->times.accept_received : ctx->times.accept_sent;
    if (!ko_stopwatch_is_running(accepted) || ko_stopwatch_elapsed_ms(accepted) <= delay_ms)
        return;
    call_disconnect_port_from_participants(&ctx->context, KO_PORTS_PEERS, PJMEDIA_CONF_SOUND_SLOT);
    ctx->rx.is_off_speaker = true;
    tone_playback_manager_start_tone(ctx->media.tones, kToneTypeConnecting);
    PJ_LOG(4, SENDER, "play connecting sound at call start");
}

// ---- transport-wide feedback ----

/// Nothing is sent: the peers' packets are only counted.
pj_status_t count_losses(ko_call_ctx* ctx, pjmedia_stream* audio, pjmedia_vid_stream* video)
{
    size_t length = 0;
    float loss_ratio = 0;
    if (const pj_status_t status = tfb_build_rtcp(ctx->media.tfb_received, {}, {}, &length, &loss_ratio))
        return status;
    if (audio)
        pjmedia_stream_set_rtcp_tfb_stat(audio, loss_ratio);
    if (video)
        pjmedia_vid_stream_set_rtcp_tfb_stat(video, loss_ratio);
    return PJ_SUCCESS;
}

pj_status_t send_or_count_feedback(ko_call_ctx* ctx)
{
    pjmedia_stream* audio = call_get_self_audio_stream(ctx);
    pjmedia_vid_stream* video = ctx->video.is_enabled ? call_get_self_video_stream(ctx) : nullptr;
    if (ctx->voip_params.media.use_transport_feedback_for_stats_only)
        return count_losses(ctx, audio, video);
    if (video)
        return pjmedia_vid_stream_send_rtcp_tf(video);
    return audio ? pjmedia_stream_send_rtcp_tf(audio) : PJ_EIGNORED;
}

bool is_feedback_due(const ko_call_ctx* ctx)
{
    const call_media_state& media = ctx->media;
    if (!ctx->voip_params.media.enable_transport_feedback || !media.tfb_received)
        return false;
    if (!ko_stopwatch_is_running(media.tfb_last_sent))
        return true;
    const uint32_t elapsed_ms = ko_stopwatch_elapsed_ms(media.tfb_last_sent);
    return elapsed_ms > ctx->voip_params.send_transport_feedback_interval_ms && elapsed_ms > media.tfb_min_interval_ms;
}

}  // namespace

pj_status_t do_periodic_media_work(ko_call_ctx* ctx)
{
    const ko_call_watch call(ctx);
    send_batched_relay_latencies(ctx, false);
    const pj_status_t checked = get_and_check_stream_stats(ctx);
    if (call.is_over())
        return PJ_SUCCESS;
    if (checked != PJ_SUCCESS && checked != KO_ECALL_NOT_ACTIVE)
        PJ_LOG(4, SENDER, "transport_p2p_cb: failed to get stream statistics: %d", checked);

    tell_transport_about_call(ctx);
    if (ctx->state == kCallStateCallActive) {
        tone_playback_manager_check_expired(ctx->media.tones);
        update_own_streams(ctx);
        if (const pj_status_t status = share_sfu_bandwidth(ctx))
            return status;
    }
    maybe_play_connecting_tone(ctx);
    return PJ_SUCCESS;
}

pj_status_t send_transport_feedback(ko_call_ctx* ctx)
{
    if (!is_feedback_due(ctx))
        return PJ_SUCCESS;
    const pj_status_t status = send_or_count_feedback(ctx);
    if (status != PJ_SUCCESS && status != PJ_EIGNORED)
        PJ_LOG(2, SENDER, "Failed to send an rtcp TF message.");
    ctx->media.tfb_last_sent = pj_now();
    return PJ_SUCCESS;
}

void send_batched_relay_latencies(ko_call_ctx* ctx, bool force)
{
    transport_latency_batch batch;
    if (!take_relay_latencies(&ctx->context, force, &batch))
        return;
    PJ_LOG(3, SENDER, "Sending %zu batched relay latencies (transaction-id=%d)", batch.count, batch.transaction_id);
    send_flow_control_msg(ctx);
    make_and_send_relay_latency_msg(ctx, batch.transaction_id, batch.entries, batch.count,
                                    static_cast<ko_relay_latency_reason>(batch.report_type));
}
