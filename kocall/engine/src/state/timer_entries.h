#pragma once

/// Setting the call's timers and taking them back. call_timers.cc has what they do.

#include <atomic>
#include <source_location>

#include <ko/call_ctx.h>

/// One for each call. Its record is in a pool of its own, which the thread that ends it releases.
struct ko_call_timer_worker {
    pj_pool_t* pool = nullptr;
    pj_thread_t* thread = nullptr;
    pj_sem_t* wake = nullptr;
    std::atomic<bool> is_stopped{false};
    bool releases_itself = false;  ///< only the thread itself looks at it
};

// Entries keep the place of their caller.

/// PJ_EIGNORED when it is scheduled already.
pj_status_t schedule_call_timer_entry(ko_call_ctx* ctx, pj_timer_entry* entry, uint32_t delay_ms,
                                      const std::source_location& starter = std::source_location::current());
/// PJ_EIGNORED when it is not scheduled.
pj_status_t cancel_call_timer_entry(pj_timer_entry* entry);
pj_status_t reschedule_call_timer_entry(ko_call_ctx* ctx, pj_timer_entry* entry, uint32_t delay_ms,
                                        const std::source_location& starter = std::source_location::current());

pj_status_t schedule_group_call_timer(ko_call_ctx* ctx, uint32_t delay_ms);
/// As long as the application lets a caller wait in the lobby.
pj_status_t schedule_lobby_timer(ko_call_ctx* ctx);
