/// Accepts a call on this device.

#include "signaling/call_accept.h"

#include <ko/call_events.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/early_bandwidth.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_pauses.h>
#include <pjmedia/sound_device.h>

#include "signaling/message_makers.h"
#include "state/call_media.h"
#include "state/call_outcome.h"
#include "state/call_state.h"
#include "state/engine_state.h"
#include "state/group_call.h"

namespace {

// Answers a call that came in or is being rejoined. accept_call holds the API mutex from start to
// end and leaves the work to try_accept, which checks the state, prepares sound and camera, takes
// the stream mutex, checks again and hands over to send_accept. There the media starts first and
// the Accept goes out last. Since the application can end the call whenever it is told something,
// a ko_call_watch is asked before the context is used further. Failures come back as a status and
// are reported in one place, report_accept_failure.
constexpr char SENDER[] = "ko_call";

/// PJ_SUCCESS: the call can be accepted. PJ_EIGNORED: that was done before.
pj_status_t check_accept(const ko_call_ctx* ctx)
{
    // State, ending flag and outcome are read under one lock, so the verdict rests on a single
    // moment. It can be outdated once the lock is gone, which is why try_accept asks twice.
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    if (ctx->state == kCallStateReceivedCall || ctx->state == kCallStateRejoining) {
        if (!ctx->is_ending)
            return PJ_SUCCESS;
        PJ_LOG(1, SENDER, "Failed accept (call ending)");
        return KO_ECALL_NOT_ACTIVE;
    }
    PJ_LOG(4, SENDER, "Accepting on call state: %d", ctx->state);
    // Tested before kCallStateNone, so a call taken or refused on another device counts as done
    // even in that state: accept_call turns PJ_EIGNORED into PJ_SUCCESS and reports no failure.
    if (ctx->state == kCallStateAcceptSent || is_call_connected_state(ctx->state) ||
        ctx->outcome.result == kCallResultAcceptedElsewhere || ctx->outcome.result == kCallResultRejectedElsewhere)
        return PJ_EIGNORED;
    if (ctx->state != kCallStateNone)
        return PJ_EBUG;
    PJ_LOG(1, SENDER, "Failed accept (call not active)");
    return KO_ECALL_NOT_ACTIVE;
}

pj_status_t prepare_devices(ko_call_ctx* ctx)
{
    // Hands the status through unchanged, so the first step that fails is named in the log and its
    // status ends the preparation.
    const auto logged = [](pj_status_t status, const char* what) {
        if (status != PJ_SUCCESS)
            PJ_LOG(1, SENDER, "failed to %s", what);
        return status;
    };
    const auto rate = static_cast<int32_t>(ctx->voip_params->audio_sampling_rate);
    if (const pj_status_t status =
            logged(init_audio_device_sampling_rates(ctx, rate), "init_audio_device_sampling_rates"))
        return status;
    if (const pj_status_t status =
            logged(configure_audio_pipeline_sampling_rates(&ctx->context), "configure_audio_pipeline_sampling_rates"))
        return status;
    return ctx->video.is_enabled ? logged(init_video_devices(), "init_video_devices") : PJ_SUCCESS;
}

/// Under the stream mutex.
pj_status_t send_accept(ko_call_ctx* ctx, ko_video_state video_state)
{
    if (ctx->video.is_enabled) {
        ko_call_participant* self = call_get_self(ctx);
        if (!self) {
            PJ_LOG(3, SENDER, "Cannot access self participant");
            return PJ_EBUG;
        }
        self->info.video_state = video_state;
        if (video_state != kVideoStateEnabled)  // the preview has opened the camera
            pause_video_stream(&ctx->context, KO_VIDEO_PART_SENDING, true, video_state);
    }
    const ko_call_watch call(ctx);
    ctx->signaling.is_accept_sent = true;
    if (!ctx->group.is_lobby_ack_received)
        ctx->group.was_accepted_before_lobby_ack = true;
    // A switched call takes the new state without an event. Otherwise the application is told, and
    // may end the call before the next line runs.
    if (ctx->is_switched)
        change_call_state_no_event(ctx, kCallStateAcceptSent);
    else
        change_call_state(ctx, kCallStateAcceptSent);

    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;  // the application ended it when it was told
    // Media starts before the Accept is sent: if it can't start, the peer gets no Accept and the
    // status leads to the failure report.
    if (const pj_status_t status = start_transport_media_and_stream(ctx)) {
        PJ_LOG(1, SENDER, "Failed to start transport media or streams before sending Accept.");
        return status;
    }
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    {
        // Stamped before the message leaves, because record_incoming_msg ignores group updates
        // until this stopwatch runs.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->times.accept_sent = pj_now();
    }
    const pj_status_t status = make_and_send_accept_msg(ctx);
    if (status == PJ_SUCCESS) {
        set_call_result(ctx, kCallResultAcceptedButNotConnected);
    } else {
        PJ_LOG(1, SENDER, "make_and_send_accept failed: %d", status);
        ko_call_send_event<KO_EVENT_CALL_ACCEPT_SEND_FAILED>(ctx);
    }
    return status;
}

/// Under the API mutex. The devices are asked without the stream mutex: that takes long.
pj_status_t try_accept(ko_call_ctx* ctx, ko_video_state video_state, const pj_timestamp& start)
{
    if (const pj_status_t status = check_accept(ctx))
        return status;
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->times.accept_requested = pj_now();
    }
    if (const pj_status_t status = prepare_devices(ctx))
        return status;

    const ko_stream_mutex_guard stream_lock;
    // The stream mutex was free while the devices were prepared, so the call may have ended or
    // been taken elsewhere meanwhile.
    if (const pj_status_t status = check_accept(ctx))
        return status;
    const ko_call_watch call(ctx);
    if (ctx->voip_params->media.init_bwe.stop_probing_before_accept_send)
        stop_measuring_bandwidth(&ctx->context, false);
    const pj_status_t status = send_accept(ctx, video_state);
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    // After an end the context may belong to another call, whose figures must not be overwritten.
    // A failed Accept is timed too, as long as the call exists.
    if (!call.is_over()) {
        ctx->times.accept_ms = static_cast<int32_t>(pj_msec_since(start));
        ctx->identities.device_class = ko_call_engine().device_class;
    }
    return status;
}

void report_accept_failure(ko_call_ctx* ctx, const ko_call_watch& call)
{
    // try_accept has released the stream mutex by now, so it is taken again before the watch is
    // asked. A call that ended in between gets no report.
    const ko_stream_mutex_guard lock;
    if (!call.is_over())
        report_setup_failure(ctx, KO_SETUP_ERROR_CALL_ACCEPT_FAILED, KO_EVENT_CALL_ACCEPT_FAILED);
}

}  // namespace

pj_status_t accept_call(ko_call_ctx* ctx, ko_video_state video_state)
{
    // Taken before the API mutex, so the wait for it counts: 200 ms of waiting and 300 ms of work
    // give an accept_ms of about 500.
    const pj_timestamp start = pj_now();
    PJ_LOG(3, SENDER, "ko_call_accept begin");
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_call_watch call(ctx);
    const pj_status_t status = try_accept(ctx, video_state, start);
    PJ_LOG(4, SENDER, "ko_call_accept end, elapsed %u ms, status %d", pj_msec_since(start), status);
    if (status == PJ_SUCCESS || status == PJ_EIGNORED)
        return PJ_SUCCESS;
    report_accept_failure(ctx, call);
    return status;
}
