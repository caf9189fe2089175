/// What the application asks about the call that there is.

#include <ko/call_info.h>

#include <pj/status.h>
#include <pj/string.h>

#include "state/call_summary.h"
#include "state/engine_state.h"

// Answers questions about the current call by copying into the caller's memory. The full summary
// comes from tell_call_info, while the link, id and state are read directly under the call info
// mutex. Only the state query has no status, so it reports failures as None.
pj_status_t ko_call_get_call_info(ko_call_info* info)
{
    return tell_call_info(info);
}

pj_status_t ko_call_get_call_info_at_once(ko_call_info* info)
{
    if (!info)
        return pj_invalid_arg();
    *info = {};
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    // Never waits for the stream mutex: if it's taken, the summary told earlier is returned
    // instead.
    if (ko_system_context_try_lock_stream_mutex()) {
        const pj_status_t status = tell_call_info(info);
        ko_system_context_unlock_stream_mutex();
        return status;
    }
    return get_told_call_info(info);
}

pj_status_t ko_call_get_call_link_info(ko_call_link_info* info)
{
    if (!info)
        return pj_invalid_arg();
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    const ko_call_link_info& link = ko_call_engine().ctx->link;
    // An empty token means the call has no link; `info` is left untouched.
    if (link.token[0] == '\0')
        return PJ_EIGNORED;
    *info = link;
    return PJ_SUCCESS;
}

pj_status_t ko_call_get_call_id(char* buffer, size_t size)
{
    if (!buffer)
        return pj_invalid_arg();
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    const ko_call_ctx* ctx = ko_call_engine().ctx;
    if (ctx->state == kCallStateNone)
        return KO_ECALL_NOT_ACTIVE;
    const std::string_view call_id = ctx->identities.call_id;
    // The closing null needs room too: an id of 32 characters fits into 33 bytes, not 32.
    if (call_id.size() >= size)
        return PJ_ETOOSMALL;
    return pj_strncpy_status(buffer, size, ctx->identities.call_id);
}

ko_call_state ko_call_get_call_state()
{
    if (voip_init() != PJ_SUCCESS || ko_call_enter_api() != PJ_SUCCESS)
        return kCallStateNone;
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    return ko_call_engine().ctx->state;
}
