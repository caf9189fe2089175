/// Measures how long a call and its parts took.

#include "state/call_times.h"

#include <pj/status.h>
#include <pj/time.h>

#include "state/engine_state.h"

namespace {

/// Milliseconds; 0 when one of the times never came.
uint32_t elapsed_between(const pj_timestamp& start, const pj_timestamp& stop)
{
    // A timestamp of 0 marks a moment that was never recorded; measured as it stands, it would
    // give a meaningless length.
    return start.u64 != 0 && stop.u64 != 0 ? pj_elapsed_msec(&start, &stop) : 0;
}

pj_status_t enter_duration_query()
{
    // Checked here first, so that a failure of ko_call_enter_api below can only mean that the
    // thread couldn't be registered.
    if (!ko_call_engine().is_initialised)
        return KO_ECALL_NOT_INITIALIZED;
    return ko_call_enter_api() == PJ_SUCCESS ? PJ_SUCCESS : KO_ECALL_THREAD_REGISTER;
}

/// Asks a connected call, under the call-info mutex.
template <class Question>
pj_status_t ask_connected_call(uint32_t* msec, Question question)
{
    if (!msec)
        return pj_invalid_arg();
    if (const pj_status_t status = enter_duration_query())
        return status;
    const ko_call_ctx* ctx = ko_call_engine().ctx;
    // State and times are read under one lock, so the answer belongs to the state that was
    // checked. On failure the caller's value stays unwritten.
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    if (!is_call_connected_state(ctx->state))
        return KO_ECALL_NOT_ACTIVE;
    *msec = question(ctx);
    return PJ_SUCCESS;
}

}  // namespace

uint32_t get_call_active_elapsed_ms(const ko_call_ctx* ctx)
{
    return ctx->state == kCallStateCallActive ? ko_stopwatch_elapsed_ms(ctx->times.active) : 0;
}

uint32_t get_connected_lonely_elapsed_ms(const ko_call_ctx* ctx)
{
    return ctx->state == kCallStateConnectedLonely ? ko_stopwatch_elapsed_ms(ctx->times.lonely) : 0;
}

uint32_t get_total_active_call_duration_ms(const ko_call_ctx* ctx)
{
    // The stored sum lacks the period still running: 60,000 ms stored and 5,000 running give
    // 65,000.
    return static_cast<uint32_t>(ctx->times.active_ms) + get_call_active_elapsed_ms(ctx);
}

uint32_t get_total_connected_lonely_duration_ms(const ko_call_ctx* ctx)
{
    return static_cast<uint32_t>(ctx->times.lonely_ms) + get_connected_lonely_elapsed_ms(ctx);
}

uint32_t get_call_duration_ms(const ko_call_ctx* ctx)
{
    // The mask keeps 28 bits, about 74.5 hours: 268,435,455 ms is the longest result and one more
    // gives 0.
    return (get_total_active_call_duration_ms(ctx) + get_total_connected_lonely_duration_ms(ctx)) & KO_LONGEST_DURATION;
}

void reset_call_timestamps(ko_call_ctx* ctx)
{
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    // ko_call_get_connected_elapsed_ms counts from this moment, so after a reset it tells the
    // length of the segment, not of the whole call.
    ctx->times.last_active_start = pj_now();
    ctx->times.segment_audio_stopped_ms = 0;
    ctx->network.medium_changed = {};
    ctx->media.first_render_time = {};
    // A camera that is off stays so: the rest of its pause counts in the new segment.
    if (ko_stopwatch& paused = ctx->media.capture_paused; ko_stopwatch_is_running(paused))
        paused = pj_now();
    ctx->media.capture_paused_ms = 0;
}

// ---- what the application asks ----

pj_status_t ko_call_get_call_duration(uint32_t* msec)
{
    return ask_connected_call(msec, get_call_duration_ms);
}

pj_status_t ko_call_get_connected_elapsed_ms(uint32_t* msec)
{
    return ask_connected_call(msec, [](const ko_call_ctx* ctx) {
        const pj_timestamp& start = ctx->times.last_active_start;
        return start.u64 != 0 ? ko_stopwatch_elapsed_ms(start) : 0;
    });
}

pj_status_t ko_call_get_setup_duration_ms(uint32_t* msec)
{
    return ask_connected_call(msec, [](const ko_call_ctx* ctx) {
        const ko_call_times& times = ctx->times;
        // The time until the other side accepts is left out. Offer sent after 300 ms, accept at
        // 8,000 and connection at 8,900 give 900 + 300 = 1200.
        if (ctx->is_caller)
            return elapsed_between(times.accept_received, times.first_connect) +
                   elapsed_between(times.call_start, times.offer_sent);
        const uint32_t connecting = elapsed_between(times.accept_requested, times.first_connect);
        // A call joined by link has no part for handling an offer, so only the time from accepting
        // to connecting counts.
        const bool is_link_call = ctx->link.token[0] != '\0';
        return is_link_call ? connecting : connecting + elapsed_between(times.call_start, times.offer_handled);
    });
}

int32_t ko_call_get_elapsed_since_start_ms()
{
    // Errors come back negated, because the result itself carries the milliseconds.
    if (const pj_status_t status = enter_duration_query())
        return -status;
    const ko_call_ctx* ctx = ko_call_engine().ctx;
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    // Grows until the first connection and then stays fixed. Unlike the queries above, this one
    // needs no connected state.
    pj_timestamp end = ctx->times.first_connect;
    if (end.u64 == 0)
        end = pj_now();
    return static_cast<int32_t>(elapsed_between(ctx->times.call_start, end));
}
