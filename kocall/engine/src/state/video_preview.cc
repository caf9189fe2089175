/// Shows the own camera before and during a call.

#include <ko/call_events.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_pictures.h>
#include <pjmedia/media_api.h>
#include <pjmedia/participant_media.h>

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

void note_preview(ko_call_ctx* ctx)
{
    ko_call_video_state& video = ctx->video;
    // The flag keeps the event to one for each time that video is on: opening the preview again
    // sends nothing until set_call_video_enabled(ctx, false) has cleared it.
    if (!video.is_preview_ready) {
        video.is_preview_ready = true;
        ko_call_send_event<KO_EVENT_VIDEO_PREVIEW_READY>(ctx);
    }
    // Somebody asked for the small preview before there was one. minimize_video_preview left the
    // flag set then, and the request is tried again here.
    if (video.is_preview_minimize_pending)
        minimize_video_preview(ctx);
}

}  // namespace

void set_call_video_enabled(ko_call_ctx* ctx, bool enabled)
{
    // The caller must hold the stream mutex. Without it the call returns with nothing changed, and
    // the caller is not told.
    if (!ko_system_context_stream_mutex_is_held())
        return;
    ctx->video.is_enabled = enabled;
    set_streams_for_video_call(&ctx->context, enabled);
    if (!enabled) {
        for (ko_call_participant* participant : ko_participants(ctx->group_call)) {
            if (participant_is_in_call(participant))
                clear_video(participant);
        }
        ctx->video.is_preview_ready = false;
    }
    // This comes last, when the flag, the streams and the participants already agree on the new
    // state.
    tell_transport_about_call(ctx);
}

pj_status_t init_video_codecs_and_devices()
{
    // The devices are touched only after the codecs are up, and the first failure is what the
    // caller gets.
    const pj_status_t status = init_video_codecs();
    return status == PJ_SUCCESS ? init_video_devices() : status;
}

pj_status_t call_setup_video_preview(ko_call_ctx* ctx, void* window, const char* call_id)
{
    if (const pj_status_t status = check_call_for_media_op(ctx))
        return status;
    // Else the camera opens in the middle of a voice call, while a video call waits for its end.
    const bool is_for_waiting_call = pending_call_is_video() && pending_call_matches(call_id);
    if (!ctx->video.is_enabled && !is_for_waiting_call) {
        PJ_LOG(4, SENDER, "call_setup_video_preview: we are not in a video call");
        return KO_ECALL_VIDEO_NOT_ENABLED;
    }
    // PJ_SUCCESS is 0, so the branch is taken for errors only.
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
    if (!call_get_self(ctx))
        return pj_invalid_arg(PJ_EBUG);
    // A failure reaches the application twice, as an event and as the returned status. A caller
    // that passes the status on must not take it for the end of the call.
    const pj_status_t status = open_video_preview(&ctx->context, window, device_id);
    if (status == PJ_SUCCESS)
        note_preview(ctx);
    else  // the call goes on without the own picture
        ko_call_send_event<KO_EVENT_VIDEO_PREVIEW_FAILED>(ctx);
    PJ_LOG(4, SENDER, "setup_video_preview EXIT");
    return status;
}

void minimize_video_preview(ko_call_ctx* ctx)
{
    const ko_stream_mutex_guard lock;
    ko_call_video_state& video = ctx->video;
    // Set before the checks, so that an early return leaves the request standing for note_preview.
    // It is cleared below once a peer's picture is shown; if no peer has one, it stays set as
    // well.
    video.is_preview_minimize_pending = true;
    const ko_call_participant* self = call_get_self(ctx);
    if (!video.is_enabled || !video.is_preview_ready || !self || !self->media->vid_stream_slot[0].capture_port)
        return;
    // The application may end the call while it handles the event. The participants must not be
    // walked after that, so the loop asks the watch after each event.
    const ko_call_watch call(ctx);
    for (ko_call_participant* peer : ko_participants(ctx->group_call)) {
        if (peer == self || !show_peer_pictures(participant_snapshot_of(peer)))
            continue;
        video.is_preview_minimize_pending = false;
        ko_call_send_event<KO_EVENT_VIDEO_PREVIEW_MINIMIZED>(ctx);
        if (call.is_over())
            return;
    }
}
