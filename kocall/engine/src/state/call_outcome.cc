/// Notes how a call went, and tells the application of events.

#include "state/call_outcome.h"

#include <ko/call_events.h>
#include <pj/log.h>
#include <pj/status.h>

#include "state/engine_state.h"

namespace {

// Keeps ctx->outcome, which says how a call went, and passes events to the application's callback.
// ko_call_raise_event lets an event change the outcome first and then calls the callback. Set-up
// errors, reject reasons and end reasons reach the same outcome, and its result is set through
// set_call_result, which protects that of a connected call. Writes happen under call_info_mutex.
// Functions that hold it call others that lock it again, so the mutex must let its own thread in
// twice.
constexpr char SENDER[] = "ko_call";

// KO_SETUP_ERROR_NONE means that the event is no set-up failure, and apply_event_to_call_result
// then looks at it in its second switch. An event added here no longer reaches that switch.
ko_call_setup_error_type setup_error_of(ko_call_event_id event)
{
    switch (event) {
        case KO_EVENT_CALL_ACCEPT_FAILED:
            return KO_SETUP_ERROR_CALL_ACCEPT_FAILED;
        case KO_EVENT_MEDIA_STREAM_ERROR:
            return KO_SETUP_ERROR_INIT_MEDIA_STREAM_FAILED;
        case KO_EVENT_AUDIO_INIT_ERROR:
            return KO_SETUP_ERROR_AUDIO_INIT_ERROR;
        case KO_EVENT_NO_AUDIO_SAMPLING_RATE:
            return KO_SETUP_ERROR_CANNOT_INITIALIZE_AUDIO_RECORD;
        case KO_EVENT_PROCESSING_OFFER_FAILED:
            return KO_SETUP_ERROR_HANDLE_OFFER_FAILED;
        case KO_EVENT_PROCESSING_PREACCEPT_FAILED:
            return KO_SETUP_ERROR_HANDLE_PREACCEPT_FAILED;
        case KO_EVENT_PROCESSING_ACCEPT_FAILED:
            return KO_SETUP_ERROR_HANDLE_ACCEPT_FAILED;
        case KO_EVENT_SOUND_PORT_CREATE_FAILED:
            return KO_SETUP_ERROR_SOUND_PORT_CREATE_FAILED;
        case KO_EVENT_P2P_TRANSPORT_CREATE_FAILED:
            return KO_SETUP_ERROR_P2P_TRANSPORT_CREATE_FAILED;
        case KO_EVENT_P2P_TRANSPORT_MEDIA_CREATE_FAILED:
            return KO_SETUP_ERROR_P2P_TRANSPORT_MEDIA_CREATE_FAILED;
        case KO_EVENT_P2P_TRANSPORT_START_FAILED:
            return KO_SETUP_ERROR_P2P_TRANSPORT_START_FAILED;
        case KO_EVENT_MEDIA_STREAM_START_ERROR:
            return KO_SETUP_ERROR_START_MEDIA_STREAM_FAILED;
        case KO_EVENT_RELAY_BINDS_FAILED:
            return KO_SETUP_ERROR_RELAY_BIND_FAILED;
        case KO_EVENT_VIDEO_PORT_CREATE_FAILED:
            return KO_SETUP_ERROR_VIDEO_STREAM_SETUP_FAILED;
        default:
            return KO_SETUP_ERROR_NONE;
    }
}

/// What an event says about how the call goes.
void apply_event_to_call_result(ko_call_ctx* ctx, ko_call_event_id event, const void* data)
{
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    ko_call_outcome& outcome = ctx->outcome;

    const ko_call_setup_error_type error = setup_error_of(event);
    if (error != KO_SETUP_ERROR_NONE) {
        // In a connected call the result stays connected, yet the error below is still noted. A
        // video port that fails then leaves both kCallResultConnected and
        // KO_SETUP_ERROR_VIDEO_STREAM_SETUP_FAILED.
        set_call_result(ctx, kCallResultSetupError);
        // The first error is kept, as later ones often follow from it: after a failed transport
        // start, a failed media stream changes nothing here.
        if (outcome.setup_error == KO_SETUP_ERROR_NONE) {
            outcome.setup_error = error;
            if (event == KO_EVENT_AUDIO_INIT_ERROR)
                outcome.end_reason = kCallEndReasonAudioInitError;
        }
        return;
    }

    switch (event) {
        case KO_EVENT_CALL_OFFER_NACK_RECEIVED:
            // A refusal counts only if it stops the offer altogether and the call is not active
            // already.
            if (offer_nack_blocks_sending(outcome.offer_nack_code) && ctx->state != kCallStateCallActive)
                set_call_result(ctx, kCallResultServerNack);
            break;
        case KO_EVENT_CALL_STATE_CHANGED:
            if (const ko_call_state state = ko_call_event_data<KO_EVENT_CALL_STATE_CHANGED>(data)->call_state;
                state == kCallStateCallActive)
                set_call_result(ctx, kCallResultConnected);
            else if (state == kCallStateConnectedLonely)
                set_call_result(ctx, kCallResultLonely);
            break;
        case KO_EVENT_RTCP_BYE_RECEIVED:
            // A goodbye fills in the reason only when none is known, so an earlier timeout or
            // codec error is not overwritten. The three cases below do overwrite.
            if (ctx->state == kCallStateCallActive && outcome.end_reason == kCallEndReasonNone)
                outcome.end_reason = kCallEndReasonPeer;
            break;
        case KO_EVENT_VIDEO_ENCODE_FATAL_ERROR:
            outcome.end_reason = kCallEndReasonVideoEncodeError;
            break;
        case KO_EVENT_VIDEO_DECODE_FATAL_ERROR:
            outcome.end_reason = kCallEndReasonVideoDecodeError;
            break;
        case KO_EVENT_RX_TIMEOUT:
        case KO_EVENT_TX_TIMEOUT:
            outcome.end_reason = kCallEndReasonMediaTimeout;
            break;
        default:
            break;
    }
}

/// The peer's word for it counts more than an error that was noted before.
void set_outcome(ko_call_ctx* ctx, int32_t result, int32_t setup_error)
{
    // Zero in the tables means that there is nothing to set. The result may still be refused by
    // set_call_result, while the set-up error replaces the one before.
    if (result != 0)
        set_call_result(ctx, static_cast<ko_call_result>(result));
    if (setup_error != 0)
        ctx->outcome.setup_error = static_cast<ko_call_setup_error_type>(setup_error);
}

}  // namespace

// ---- events ----

const char* ko_call_event_name(uint32_t event)
{
    switch (event) {
// The cases are made from the table in call_events.def, so an event added there gets its name
// without a change here.
#define KO_CALL_EVENT(id, constant, text, record) \
    case id:                                      \
        return text;
#include <ko/call_events.def>
#undef KO_CALL_EVENT
        default:
            return "UNKNOWN EVENT";
    }
}

int ko_call_raise_event(ko_call_ctx* ctx, ko_call_event_id event, const void* data)
{
    // Comes before the callback, so the application finds the outcome with this event already in
    // it. An event without a call skips this and is still delivered.
    if (ctx)
        apply_event_to_call_result(ctx, event, data);

    const ko_call_callbacks& callbacks = ko_call_engine().callbacks;
    // The outcome has been noted by now, even if there is nobody to tell.
    if (!callbacks.event) {
        PJ_LOG(1, SENDER, "Error: event type: %d, no event callback", event);
        return 0;
    }
    if (ko_mutex_is_held(ko_call_engine().stream_mutex)) {
        // Who asks when the event arrives finds the call at least as it is now.
        ko_call_info info;
        ko_call_engine().tell_call(&info);
    }
    return callbacks.event(event, callbacks.event_user_data, data);
}

void send_call_fatal_event(ko_call_ctx* ctx, ko_call_fatal_reason reason)
{
    // The lock ends with this block, so that it is not held by this function while the application
    // handles the event.
    if (reason == kCallFatalTxTimeout || reason == kCallFatalRxTimeout) {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->outcome.end_reason = kCallEndReasonMediaTimeout;
    }
    ko_call_send_event<KO_EVENT_CALL_FATAL>(ctx, &reason);
}

void send_call_setup_error(ko_call_ctx* ctx, ko_call_setup_error_type type)
{
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        set_call_result(ctx, kCallResultSetupError);
        // As with events, an error noted earlier stays, though the log line below names the new
        // one.
        if (ctx->outcome.setup_error == KO_SETUP_ERROR_NONE)
            ctx->outcome.setup_error = type;
    }
    PJ_LOG(1, SENDER, "Call Setup Error: %s", setup_error_type_name(type));
    send_call_fatal_event(ctx, kCallFatalSetupError);
}

// The application's setting chooses one of two ways, never both: the fatal event with `error`
// noted, or the plain `event`. On the second way `error` is not used, and setup_error_of finds the
// error from the event, so the two arguments must match.
void report_setup_failure(ko_call_ctx* ctx, ko_call_setup_error_type error, ko_call_event_id event)
{
    if (ctx->app_settings.report_setup_errors)
        send_call_setup_error(ctx, error);
    else
        ko_call_raise_event(ctx, event, nullptr);
}

// Unlike report_setup_failure, the first way notes no set-up error here. On the second, an event
// such as KO_EVENT_VIDEO_PORT_CREATE_FAILED does so through setup_error_of.
void report_media_failure(ko_call_ctx* ctx, ko_call_fatal_reason reason, ko_call_event_id event)
{
    if (ctx->app_settings.report_setup_errors)
        send_call_fatal_event(ctx, reason);
    else
        ko_call_raise_event(ctx, event, nullptr);
}

void forget_media_timeout(ko_call_ctx* ctx)
{
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    // Only a timeout is taken back; a reason such as the peer's leaving stays.
    if (ctx->outcome.end_reason == kCallEndReasonMediaTimeout)
        ctx->outcome.end_reason = kCallEndReasonNone;
}

void send_screen_share_event(ko_call_ctx* ctx, const ko_screen_share_event& event)
{
    ko_call_send_event<KO_EVENT_SCREEN_SHARE>(ctx, &event);
    PJ_LOG(3, SENDER, "send_screen_share_event state=%d, reason=%d", event.state, event.reason);
}

void send_critical_error_event(ko_call_ctx* ctx, const pj_error_counter_record* record)
{
    if (ctx && record)
        ko_call_send_event<KO_EVENT_CRITICAL_ERROR>(ctx, record);
}

// ---- the result ----

pj_status_t set_call_result(ko_call_ctx* ctx, ko_call_result result)
{
    if (!ctx)
        return pj_invalid_arg();
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    // These three results come from the other side or another device and may replace even a
    // connected result. A set-up error noted after the call was connected is ignored, but
    // kCallResultAcceptedElsewhere is written.
    const bool may_replace_connected = result == kCallResultPeerSetupError || result == kCallResultAcceptedElsewhere ||
                                       result == kCallResultRejectedElsewhere;
    if (ctx->outcome.result == kCallResultConnected && !may_replace_connected) {
        PJ_LOG(4, SENDER, "set_call_result skip setting result to %s (current result %s)", call_result_name(result),
               call_result_name(ctx->outcome.result));
        // Tells the caller that the old result stands; the callers in this file go on regardless.
        return PJ_EIGNORED;
    }
    ctx->outcome.result = result;
    PJ_LOG(4, SENDER, "set_call_result setting result to %s", call_result_name(result));
    return PJ_SUCCESS;
}

void call_result_from_reject_reason(ko_call_ctx* ctx, std::string_view reason)
{
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
// Each row of the table becomes an if of its own, comparing the whole text. A reason that no row
// has changes neither result nor set-up error.
#define KO_REJECT_REASON(text, result, setup_error) \
    if (reason == text)                             \
        set_outcome(ctx, result, setup_error);
#include <ko/reject_reasons.def>
#undef KO_REJECT_REASON
    if (reason.empty())
        ctx->outcome.lobby_exit = kLobbyExitRejected;
}

void terminate_reason_apply(ko_call_ctx* ctx, std::string_view reason)
{
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    // The peer reached no relay. The set-up failed only for a caller, and for a callee whose accept is sent.
    const bool keeps_result = reason == "relay_bind_failed" && !ctx->is_caller && ctx->state != kCallStateAcceptSent;
// The end reason is set even when the result is kept. A callee who has not sent his accept and
// hears "relay_bind_failed" gets that row's end reason, but his result and set-up error stay as
// they were.
#define KO_CALL_END_REASON(value, constant, text, result, setup_error) \
    if (!reason.empty() && reason == text) {                           \
        if (!keeps_result)                                             \
            set_outcome(ctx, result, setup_error);                     \
        ctx->outcome.end_reason = constant;                            \
    }
#include <ko/call_end_reasons.def>
#undef KO_CALL_END_REASON
    // Must follow the table: an active call whose reason is unknown to it, and which has no
    // earlier one, counts as ended by the peer.
    if (ctx->state == kCallStateCallActive && ctx->outcome.end_reason == kCallEndReasonNone)
        ctx->outcome.end_reason = kCallEndReasonPeer;
}

// Code 0 means no refusal, and 207 that only some devices failed, so the offer still reached
// others. Neither blocks: 0 and 207 give false, 400 gives true.
bool offer_nack_blocks_sending(uint32_t code)
{
    constexpr uint32_t SOME_DEVICES_FAILED = 207;
    return code != 0 && code != SOME_DEVICES_FAILED;
}
