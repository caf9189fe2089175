/// Shows the own camera before and during a call.

#include <ko/call_events.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/errors.h>
#include <pjmedia/media_api.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/stream.h>
#include <pjmedia/vid_port.h>

#include "state/call_media.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/media_checks.h"
#include "state/pending_call.h"

namespace {

constexpr char SENDER[] = "ko_call_media";

void clear_video(ko_call_participant* participant)
{
    ko_call_participant_info& info = participant->info;
    info.video_state = kVideoStateDisabled;
    info.video_render_started = false;
    info.video_decode_started = false;
    info.video_decode_paused = false;
}

/// The call goes on without the own picture.
pj_status_t fail_preview(ko_call_ctx* ctx, const char* what, pj_status_t status)
{
    PJ_LOG(1, SENDER, "%s (capture) failed: %d", what, status);
    ko_call_send_event(ctx, KO_EVENT_VIDEO_PREVIEW_FAILED, nullptr);
    return status;
}

pj_status_t start_capture(ko_call_ctx* ctx, ko_call_participant* self, void* window, int32_t device_id)
{
    pjmedia_vid_port*& port = self->media->vid_stream_slot[0].capture_port;
    if (!port) {
        pj_status_t status = init_vid_capture_port(&ctx->context, window, device_id, 0);
        if (status == PJ_SUCCESS && !port)
            status = pj_invalid_arg(PJ_EBUG);
        if (status != PJ_SUCCESS)
            return fail_preview(ctx, "init_vid_capture_port", status);
    }
    if (participant_snapshot_video_paused_or_stopped(participant_snapshot_of(self)))
        return PJ_SUCCESS;  // a preview may come in mid-call: the camera stays off
    if (const pj_status_t status = pjmedia_vid_port_start(port))
        return fail_preview(ctx, "pjmedia_vid_port_start", status);
    PJ_LOG(4, SENDER, "pjmedia_vid_port_start done at preview time");
    return PJ_SUCCESS;
}

pj_status_t show_preview(ko_call_ctx* ctx, ko_call_participant* self, void* window)
{
    const pj_status_t status = pjmedia_vid_port_set_window(self->media->vid_stream_slot[0].capture_port, window);
    // A camera that shows no preview by itself still gives the application its pictures.
    if (status != PJ_SUCCESS && status != PJMEDIA_EVID_INVCAP) {
        PJ_LOG(1, SENDER, "PJMEDIA_VID_DEV_STREAM_SET_CAP OUTPUT_PREVIEW failed: %d", status);
        ko_call_send_event(ctx, KO_EVENT_VIDEO_PREVIEW_FAILED, nullptr);
        return status;
    }
    ko_call_video_state& video = ctx->video;
    video.preview_window = window;
    if (!video.is_preview_ready) {
        video.is_preview_ready = true;
        ko_call_send_event(ctx, KO_EVENT_VIDEO_PREVIEW_READY, nullptr);
    }
    if (video.is_preview_minimize_pending)
        minimize_video_preview(ctx);
    return PJ_SUCCESS;
}

}  // namespace

void set_call_video_enabled(ko_call_ctx* ctx, bool enabled)
{
    if (!ko_system_context_stream_mutex_is_held())
        return;
    ctx->video.is_enabled = enabled;
    for (ko_call_participant* participant : ko_participants(ctx->group_call)) {
        if (!participant_is_in_call(participant))
            continue;
        if (participant->media->audio_stream)
            pjmedia_stream_piggyback_set_video_enabled(participant->media->audio_stream, enabled);
        if (!enabled)
            clear_video(participant);
    }
    if (!enabled) {
        ctx->video.is_preview_ready = false;
        ctx->media.capture_started = false;
    }
    tell_transport_about_call(ctx);
}

pj_status_t init_video_codecs_and_devices()
{
    const pj_status_t status = init_video_codecs();
    return status == PJ_SUCCESS ? init_video_devices() : status;
}

pj_status_t call_setup_video_preview(ko_call_ctx* ctx, void* window, const char* call_id)
{
    if (const pj_status_t status = check_call_for_media_op(ctx))
        return status;
    if (!ctx->video.is_enabled && !pending_call_is_video()) {
        PJ_LOG(4, SENDER, "call_setup_video_preview: we are not in a video call");
        return KO_ECALL_VIDEO_NOT_ENABLED;
    }
    if (const pj_status_t status = init_video_codecs_and_devices()) {
        PJ_LOG(1, SENDER, "call_setup_video_preview: failed to init_video_codecs, status: %d", status);
        return status;
    }
    return setup_video_preview(ctx, window, ctx->media.capture_dev_id, call_id);
}

pj_status_t setup_video_preview(ko_call_ctx* ctx, void* window, int32_t device_id, const char* call_id)
{
    PJ_LOG(4, SENDER, "setup_video_preview ENTER, call_id: %s", call_id);
    if (ctx->is_ending) {
        PJ_LOG(4, SENDER, "setup_video_preview EXIT when call is ending");
        return KO_ECALL_NOT_ACTIVE;
    }
    ko_call_participant* self = call_get_self(ctx);
    if (!self)
        return pj_invalid_arg(PJ_EBUG);
    pj_status_t status = start_capture(ctx, self, window, device_id);
    if (status == PJ_SUCCESS)
        status = show_preview(ctx, self, window);
    PJ_LOG(4, SENDER, "setup_video_preview EXIT");
    return status;
}

void minimize_video_preview(ko_call_ctx* ctx)
{
    const ko_stream_mutex_guard lock;
    ko_call_video_state& video = ctx->video;
    video.is_preview_minimize_pending = true;
    const ko_call_participant* self = call_get_self(ctx);
    if (!video.is_enabled || !video.is_preview_ready || !self || !self->media->vid_stream_slot[0].capture_port)
        return;
    const ko_call_watch call(ctx);
    for (const ko_call_participant* peer : ko_participants(ctx->group_call)) {
        const participant_media& media = *peer->media;
        if (peer == self || !participant_is_in_call(peer) || !media.vid_stream_slot[0].vid_stream || !media.render_port)
            continue;
        pjmedia_vid_port_set_window(media.render_port, media.render_window);
        video.is_preview_minimize_pending = false;
        ko_call_send_event(ctx, KO_EVENT_VIDEO_PREVIEW_MINIMIZED, nullptr);
        if (call.is_over())
            return;
    }
}
