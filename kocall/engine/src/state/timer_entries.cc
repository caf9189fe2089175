/// Sets the call's timers and takes them back.

#include "state/timer_entries.h"

#include <ko/thread.h>
#include <pj/log.h>
#include <pj/status.h>

#include "state/engine_state.h"

namespace {

constexpr char SENDER[] = "ko_call";

}  // namespace

pj_status_t schedule_call_timer_entry(ko_call_ctx* ctx, pj_timer_entry* entry, uint32_t delay_ms,
                                      const std::source_location& starter)
{
    if (!ctx || !entry)
        return pj_invalid_arg();
    if (pj_timer_entry_running(entry)) {
        PJ_LOG(2, SENDER, "schedule_call_timer_entry: skip scheduled timer entry");
        return PJ_EIGNORED;
    }
    // pj_time_val holds seconds and the remaining milliseconds, so 1500 becomes {1, 500}. The
    // largest delay gives 4294967 seconds, which still fits int32_t.
    const pj_time_val delay = {static_cast<int32_t>(delay_ms / 1000), static_cast<int32_t>(delay_ms % 1000)};
    // The entry goes in before the worker is woken below. The other way round the worker could
    // look at the heap too early and miss it.
    const pj_status_t status = pj_timer_heap_schedule(ko_call_engine().call_timer_heap, entry, &delay, starter);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "pj_timer_heap_schedule error: %d", status);
        return status;
    }
    // The worker finds out for itself whether this is the next one.
    if (ctx->timers.worker)
        ko_sem_post(ctx->timers.worker->wake);
    return PJ_SUCCESS;
}

pj_status_t cancel_call_timer_entry(pj_timer_entry* entry)
{
    if (!pj_timer_entry_running(entry))
        return PJ_EIGNORED;
    // The heap returns how many entries it took out. 0 means that this one left the heap after the
    // check above, for instance because it fired.
    return pj_timer_heap_cancel(ko_call_engine().call_timer_heap, entry) == 1 ? PJ_SUCCESS : PJ_EINVAL;
}

pj_status_t reschedule_call_timer_entry(ko_call_ctx* ctx, pj_timer_entry* entry, uint32_t delay_ms,
                                        const std::source_location& starter)
{
    if (!ctx || !entry)
        return pj_invalid_arg();
    // The result may be dropped: an entry that was not running is no error here, and one that
    // still runs makes the next call return PJ_EIGNORED.
    cancel_call_timer_entry(entry);
    return schedule_call_timer_entry(ctx, entry, delay_ms, starter);
}

pj_status_t schedule_group_call_timer(ko_call_ctx* ctx, uint32_t delay_ms)
{
    if (ctx && pj_timer_entry_running(&ctx->timers.group_call_buffer)) {
        PJ_LOG(2, SENDER, "schedule_group_call_timer: group call timer already scheduled!");
        return PJ_EIGNORED;
    }
    return schedule_call_timer_entry(ctx, ctx ? &ctx->timers.group_call_buffer : nullptr, delay_ms);
}

pj_status_t schedule_lobby_timer(ko_call_ctx* ctx)
{
    const int32_t timeout_min = ctx->app_settings.lobby_timeout_min;
    if (timeout_min <= 0) {
        PJ_LOG(2, SENDER, "schedule_lobby_timer: lobby timer skipped");
        return PJ_EIGNORED;
    }
    if (pj_timer_entry_running(&ctx->timers.lobby))
        return pj_invalid_arg();
    PJ_LOG(4, SENDER, "schedule lobby timer: %d min", timeout_min);
    // Minutes become milliseconds: 5 gives 300000. The cast comes first so that the product is
    // unsigned; as int32_t it would overflow from 35792 minutes on.
    return schedule_call_timer_entry(ctx, &ctx->timers.lobby, static_cast<uint32_t>(timeout_min) * 60000);
}
