/// The application's operations on video: wishes for it, the camera, and the windows that show it.

#include <ko/call_api.h>

#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_pictures.h>
#include <pjmedia/media_pauses.h>

#include "state/audio_video_switch.h"
#include "state/call_media.h"
#include "state/engine_state.h"
#include "state/group_call.h"

namespace {

// Hands the application's video operations to the functions that carry them out, with entry to the
// API, locking and logging done in two wrappers. run() holds both mutexes and passes ctx to a
// function or lambda; pause_or_resume() holds the API mutex alone. The public functions check
// pointers where needed, pack their arguments and pass __func__, so the log shows the public name.
// Status codes come back unchanged, except where turning the camera off fails after an accepted
// upgrade.
constexpr char SENDER[] = "ko_call";

/// Runs the operation under the API and the stream mutex.
template <class Operation>
pj_status_t run(const char* name, Operation operation)
{
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_stream_mutex_guard stream_lock;
    // Runs to its end before the mutexes are released, so lambdas may capture the application's
    // pointers as they are.
    const pj_status_t status = operation(ko_call_engine().ctx);
    PJ_LOG(3, SENDER, "%s Exit", name);
    return status;
}

/// These wait for the capture device, so they run without the stream mutex.
pj_status_t pause_or_resume(const char* name, decltype(pause_video_stream)* operation, uint32_t parts,
                            bool stops_camera)
{
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    // kVideoStatePaused goes along for resuming too; the direction lies in the operation alone.
    const pj_status_t status = operation(&ko_call_engine().ctx->context, parts, stops_camera, kVideoStatePaused);
    PJ_LOG(3, SENDER, "%s EXIT with status %d", name, status);
    return status;
}

}  // namespace

// ---- wishes ----

pj_status_t ko_call_video_request_upgrade()
{
    return run(__func__, call_video_request_upgrade);
}

pj_status_t ko_call_video_cancel_upgrade(int32_t reason)
{
    return run(__func__, [=](ko_call_ctx* ctx) { return call_video_cancel_upgrade(ctx, reason); });
}

pj_status_t ko_call_video_reject_upgrade(int32_t reason)
{
    return run(__func__, [=](ko_call_ctx* ctx) { return call_video_reject_upgrade(ctx, reason); });
}

pj_status_t ko_call_video_upgrade_asymmetric(bool camera_on)
{
    // Both steps run under one hold of the mutexes, so no other operation of the API comes between
    // accepting and turning the camera off.
    return run(__func__, [=](ko_call_ctx* ctx) {
        if (const pj_status_t status = call_video_accept_upgrade(ctx)) {
            PJ_LOG(1, SENDER, "call_video_accept_upgrade failed with status %d.", status);
            return status;
        }
        const pj_status_t status = camera_on ? PJ_SUCCESS : call_video_turn_camera_off(ctx);
        if (status != PJ_SUCCESS)
            PJ_LOG(1, SENDER, "call_video_turn_camera_off failed with status %d.", status);
        // The upgrade is accepted by now, so a camera that stays on is only logged. The type is
        // spelled out because all returns of the lambda must deduce the same one.
        return pj_status_t{PJ_SUCCESS};
    });
}

// ---- the camera ----

pj_status_t ko_call_video_turn_camera_off()
{
    return run(__func__, call_video_turn_camera_off);
}

pj_status_t ko_call_video_turn_camera_on()
{
    return run(__func__, call_video_turn_camera_on);
}

pj_status_t ko_call_video_stream_pause(uint32_t parts, bool stops_camera)
{
    return pause_or_resume(__func__, pause_video_stream, parts, stops_camera);
}

pj_status_t ko_call_video_stream_resume(uint32_t parts, bool starts_camera)
{
    // `starts_camera` travels in the parameter called stops_camera; call_resume_video() gives it
    // its meaning.
    return pause_or_resume(__func__, call_resume_video, parts, starts_camera);
}

// ---- windows ----

pj_status_t ko_call_video_set_render_hwnd_md(const ko_jid* user, void* window)
{
    if (!user)
        return pj_invalid_arg();
    // The return type is stated because the returns below need not have the same type by
    // themselves.
    return run(__func__, [=](ko_call_ctx* ctx) -> pj_status_t {
        if (!is_call_ongoing(ctx))
            return KO_ECALL_NOT_ACTIVE;
        ko_call_participant* participant = call_find_participant_in_call(ctx, user);
        if (!participant) {
            PJ_LOG(3, SENDER, "participant can not be null in ko_call_video_set_render_hwnd_md");
            return PJ_ENOTFOUND;
        }
        return set_peer_window(participant_snapshot_of(participant), window);
    });
}

pj_status_t ko_call_setup_video_preview(void* window)
{
    // The call's own id is read inside the lambda, and so under the mutexes.
    return run(__func__,
               [=](ko_call_ctx* ctx) { return call_setup_video_preview(ctx, window, ctx->identities.call_id); });
}

pj_status_t ko_call_setup_video_preview_for_call(void* window, const char* call_id)
{
    if (!call_id)
        return pj_invalid_arg();
    return run(__func__, [=](ko_call_ctx* ctx) { return call_setup_video_preview(ctx, window, call_id); });
}
