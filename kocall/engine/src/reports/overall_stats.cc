/// Describes a running video call in a few lines, for people.

#include <ko/call_info.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/media_texts.h>

#include "state/engine_state.h"

// Writes a readable description of the running video call into the caller's buffer, which is an
// empty string when the engine can't be entered or is busy.
pj_status_t ko_call_get_overall_stats(char* buffer, size_t size)
{
    if (!buffer || size == 0)
        return pj_invalid_arg();
    buffer[0] = '\0';
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    // Tries the lock instead of waiting, so the caller may get PJ_EBUSY and ask again.
    if (!ko_system_context_try_lock_stream_mutex())
        return PJ_EBUSY;
    std::string text;
    ko_call_ctx* const ctx = ko_call_engine().ctx;
    const pj_status_t status = describe_video_call(&ctx->context, ctx->video.is_front_camera, &text);
    ko_system_context_unlock_stream_mutex();
    pj_strncpy_status(buffer, size, text.c_str());
    return status;
}
