#pragma once

/// The call's timers, and the thread that polls them.
///
/// Their callbacks run on that thread without any mutex. One of them may end the call: then the thread leaves when the
/// callback has returned. Its record is not in the call's pool, and nothing waits for it there.

#include <ko/call_ctx.h>

/// Prepares the entries and starts the thread.
pj_status_t init_call_timers(ko_call_ctx* ctx);
/// Cancels all timers, and waits for the thread unless it is the caller. Meanwhile it gives up the engine mutexes that
/// the caller holds: a timer's callback may want them.
void destroy_call_timer_worker(ko_call_ctx* ctx);
