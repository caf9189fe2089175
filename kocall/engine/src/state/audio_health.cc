/// Lets the sound device start anew when it doesn't work, and tells the application.

#include <ko/call_api.h>
#include <ko/call_events.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/audiodev.h>
#include <pjmedia/sound_health.h>

#include "state/call_times.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/media_health.h"

namespace {

// Stops, starts and restarts the sound device, either because a health check asks for it or
// because the application does, and keeps account of how long the call was without sound. Both
// ways share the stopwatch audio_stopped: it runs from the stop to the next successful start,
// which adds the time to the totals. The application's calls take the API mutex and then the
// stream mutex; the times are guarded by the call info mutex.
constexpr char SENDER[] = "ko_call";

void account_audio_stream_restart(ko_call_ctx* ctx)
{
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    ko_call_times& times = ctx->times;
    // Later health checks measure from this moment, even when no stop was being timed.
    times.audio_restarted = pj_now();
    if (ko_stopwatch_is_running(times.audio_stopped)) {
        // Read before the stopwatch is stopped: after 300 ms without sound the segment's total
        // grows by 300.
        times.segment_audio_stopped_ms += static_cast<int32_t>(ko_stopwatch_elapsed_ms(times.audio_stopped));
        ko_stopwatch_stop_add(&times.audio_stopped, &times.audio_stopped_ms);
    }
}

void restart_device(ko_call_ctx* ctx, const ko_sound_restart& restart)
{
    const ko_call_watch call(ctx);
    const ko_audio_restart_event event = {restart.reason, restart.number};
    ko_call_send_event<KO_EVENT_AUDIO_DRIVER_RESTART>(ctx, &event);
    // The application may end the call while it handles the event; then the context must not be
    // used further.
    if (call.is_over())
        return;
    {
        // Held only for the stopwatch, as account_audio_stream_restart takes the mutex itself once
        // the device is back.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ko_stopwatch_start(&ctx->times.audio_stopped);
    }
    PJ_LOG(3, SENDER, "Audio stream restarting");
    // On failure the stopwatch runs on, so the silence counts until a later start succeeds.
    if (const pj_status_t status = restart_sound_device(&ctx->context, restart))
        ko_call_send_event<KO_EVENT_AUDIO_INIT_ERROR>(ctx, &status);
    else
        account_audio_stream_restart(ctx);
}

// ---- the application's own wishes ----

pj_status_t stop_device(ko_call_ctx* ctx, bool closes_device)
{
    if (const pj_status_t status = stop_sound(&ctx->context, closes_device))
        return status;
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    // A second stop must not begin the measurement again: stops at 0 and 2 seconds and a start at
    // 5 count as 5 seconds.
    if (!ko_stopwatch_is_running(ctx->times.audio_stopped))
        ko_stopwatch_start(&ctx->times.audio_stopped);
    return PJ_SUCCESS;
}

pj_status_t start_device(ko_call_ctx* ctx, bool opens_device)
{
    const pj_status_t status = start_sound(&ctx->context, opens_device);
    if (status == PJ_SUCCESS)
        account_audio_stream_restart(ctx);
    return status;
}

/// `operation` works on the device of the call that there is.
template <class Operation>
pj_status_t use_device(const char* name, const Operation& operation)
{
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_stream_mutex_guard stream_lock;
    // The context is read only under both locks, and they are held until the operation returns.
    ko_call_ctx* ctx = ko_call_engine().ctx;
    if (is_call_ongoing(ctx))
        return operation(ctx);
    PJ_LOG(3, SENDER, "%s should only be called after voip call is started", name);
    return KO_ECALL_NOT_ACTIVE;
}

}  // namespace

void check_audio_callback_health(ko_call_ctx* ctx)
{
    const ko_call_participant* self = call_get_self(ctx);
    if (ctx->state != kCallStateCallActive || !self || self->info.is_interrupted)
        return;
    const uint32_t active_ms = get_call_active_elapsed_ms(ctx);
    const ko_stopwatch& restarted = ctx->times.audio_restarted;
    // Without a restart so far, the active time stands in: 60000 ms active gives 60000 twice, but
    // with a restart 5000 ms ago it gives 60000 and 5000.
    const uint32_t since_restart_ms =
        ko_stopwatch_is_running(restarted) ? ko_stopwatch_elapsed_ms(restarted) : active_ms;
    if (const auto restart = check_sound_device(&ctx->context, active_ms, since_restart_ms))
        restart_device(ctx, *restart);
}

pj_status_t ko_call_aud_dev_refresh()
{
    PJ_LOG(4, SENDER, "pjmedia_aud_dev_refresh Enter");
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_stream_mutex_guard stream_lock;
    // Needs no ongoing call, unlike the three functions below, and leaves the stopwatch alone.
    const pj_status_t status = pjmedia_aud_dev_refresh();
    PJ_LOG(4, SENDER, "pjmedia_aud_dev_refresh Exit");
    return status;
}

pj_status_t ko_call_aud_stream_stop(bool closes_device)
{
    return use_device(__func__, [&](ko_call_ctx* ctx) { return stop_device(ctx, closes_device); });
}

pj_status_t ko_call_aud_stream_start(bool opens_device)
{
    return use_device(__func__, [&](ko_call_ctx* ctx) { return start_device(ctx, opens_device); });
}

pj_status_t ko_call_aud_stream_restart()
{
    return use_device(__func__, [](ko_call_ctx* ctx) {
        PJ_LOG(3, SENDER, "Audio stream restarting");
        const pj_status_t status = stop_device(ctx, true);
        // After a failed stop its status is returned and no start is tried.
        return status ? status : start_device(ctx, true);
    });
}
