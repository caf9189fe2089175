/// Tells whether the media of the call can be changed now.

#include "state/media_checks.h"

#include <pj/log.h>
#include <pj/status.h>

#include "state/engine_state.h"
#include "state/group_call.h"

namespace {

// Three layers of checks, each built on the one before: the basic state of the call, then the
// rules for switching between audio and video, then a log line that says why an operation was
// refused. Nothing here changes the call. The first check that fails decides the status, so the
// order of the checks settles which reason the caller gets.
constexpr char SENDER[] = "ko_call";

bool can_switch(const ko_call_participant* participant)
{
    return participant->info.is_audio_video_switch_enabled && participant->info.is_audio_video_switch_supported;
}

}  // namespace

pj_status_t check_call_for_media_op(const ko_call_ctx* ctx)
{
    if (!ctx)
        return pj_invalid_arg();
    // Comes before any field of the call is read, as other threads may change them without the
    // mutex.
    if (!ko_system_context_stream_mutex_is_held())
        return PJ_EBUG;
    if (!is_call_ongoing(ctx))
        return KO_ECALL_NOT_ACTIVE;
    return call_get_self(ctx) ? PJ_SUCCESS : PJ_ENOTFOUND;
}

pj_status_t check_audio_video_switch(const ko_call_ctx* ctx, const ko_call_participant* target, bool one_to_one_only)
{
    if (const pj_status_t status = check_call_for_media_op(ctx))
        return status;
    if (!is_call_connected_state(ctx->state))
        return KO_ECALL_NOT_ACTIVE;

    // A call with a link token counts as a group here, even while only two are connected.
    const bool is_one_to_one = call_is_1_to_1_connected(ctx) && !ctx->link.token[0];
    if (one_to_one_only && !is_one_to_one)
        return KO_ECALL_NO_GROUP_VIDEO_UPGRADE;
    if (one_to_one_only && call_any_active_participant_interrupted(ctx))
        return KO_ECALL_UPGRADE_ON_HOLD;
    // Self can't be null here: check_call_for_media_op() has already looked it up under the same
    // mutex.
    if (!can_switch(call_get_self(ctx)))
        return PJ_EINVALIDOP;
    // With nobody else connected, this side's own flags are enough, and even a given target isn't
    // looked at.
    if (ctx->state == kCallStateConnectedLonely)
        return PJ_SUCCESS;

    if (!target) {
        // In a group without a target, the other participants' flags don't matter.
        if (!is_one_to_one)
            return PJ_SUCCESS;
        target = call_get_peer_participant(ctx);
        if (!target)
            return PJ_ENOTFOUND;
    }
    return can_switch(target) ? PJ_SUCCESS : PJ_EINVALIDOP;
}

pj_status_t check_audio_video_switch_and_log(const ko_call_ctx* ctx, const ko_call_participant* target,
                                             bool one_to_one_only, const char* operation)
{
    const pj_status_t status = check_audio_video_switch(ctx, target, one_to_one_only);
    switch (status) {
        case PJ_SUCCESS:
            break;
        case PJ_ENOTFOUND:
            PJ_LOG(3, SENDER, "%s failed, can not find peer", operation);
            break;
        case PJ_EINVALIDOP:
            PJ_LOG(3, SENDER, "%s failed, audio/video switch is not enabled by voip settings", operation);
            break;
        case KO_ECALL_NOT_ACTIVE:
            PJ_LOG(3, SENDER, "%s failed, wrong call state.", operation);
            break;
        case KO_ECALL_NO_GROUP_VIDEO_UPGRADE:
            PJ_LOG(3, SENDER, "%s failed, group call does not support audio video switch", operation);
            break;
        case KO_ECALL_UPGRADE_ON_HOLD:
            PJ_LOG(3, SENDER, "%s failed, call is interrupted", operation);
            break;
        // A null context or a mutex that isn't held ends up here, and so is logged by number only.
        default:
            PJ_LOG(3, SENDER, "%s failed with unexpected status %d", operation, status);
    }
    return status;
}
