/// Takes the call further after an answer or new group information.

#include "signaling/call_progress.h"

#include <ko/voip_params.h>
#include <ko/voip_settings.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_network.h>
#include <pjmedia/call_streams.h>
#include <pjmedia/call_transports.h>
#include <pjmedia/tone_playback.h>

#include "signaling/message_handlers.h"
#include "signaling/message_makers.h"
#include "state/call_media.h"
#include "state/call_outcome.h"
#include "state/call_state.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/message_buffer.h"

namespace {

// Moves a call between its states as others ring, join or leave. on_first_preaccept serves the
// caller while nobody has answered; post_process_group_info runs after each group update, lets
// follow_participants start or stop media according to state and number of connected members, then
// tells the application and works off what had to wait. Events and stopping media can end the
// call, so a ko_call_watch is asked before the context is touched again. record_incoming_msg
// stands apart and only takes times.
constexpr char SENDER[] = "ko_call_signaling";

/// Value of the parameter `ringback_mode`: the tone tells when the callee's device rings.
constexpr int32_t RINGBACK_AFTER_PREACCEPT = 2;

}  // namespace

pj_status_t on_first_preaccept(ko_call_ctx* ctx, ko_call_participant* peer, const device_info& device)
{
    // Only the first answer gets through: once the state has become kCallStatePreacceptReceived, a
    // further one is refused here.
    if (ctx->state != kCallStateCalling || !peer)
        return pj_invalid_arg();

    // The settings depend on the device that answered and on whether this is a video call. Without
    // known devices no selection is made, and handle_peer_voip_settings works with what is there.
    if (peer->device_count > 0) {
        peer->device = device;
        const pj_status_t status = voip_settings_store_select(ctx->voip_settings, ctx->video.is_enabled, device.jid);
        if (status != PJ_SUCCESS) {
            PJ_LOG(1, SENDER, "on_first_preaccept: select active raw voip params failed %d", status);
            return status;
        }
    }
    if (const pj_status_t status = handle_peer_voip_settings(ctx); status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "on_first_preaccept: handle_peer_voip_settings failed %d", status);
        return status;
    }

    // Read after the peer's settings were handled. The tones are a courtesy: if one can't be
    // stopped or started, that is logged and the call goes on.
    if (ctx->voip_params->ringback_mode == RINGBACK_AFTER_PREACCEPT && !call_is_group(ctx)) {
        pj_status_t status = tone_playback_manager_stop_tone(ctx->media.tones, kToneTypeOfferSent);
        if (status != PJ_SUCCESS)
            PJ_LOG(2, SENDER, "Error: on_first_preaccept failed to stop OfferSent tone: %d, continue call anyway...",
                   status);
        status = tone_playback_manager_start_tone(ctx->media.tones, kToneTypeRingback);
        if (status != PJ_SUCCESS)
            PJ_LOG(2, SENDER, "Error: on_first_preaccept failed to start ringback: %d, continue call anyway...",
                   status);
    }
    ctx->signaling.is_preaccept_received = true;
    const ko_call_watch call(ctx);
    ko_call_send_event<KO_EVENT_CALL_PREACCEPT_RECEIVED>(ctx);
    // The application may have ended the call in the event, and a change of state would then hit
    // whatever call uses the context next.
    if (!call.is_over())
        change_call_state(ctx, kCallStatePreacceptReceived);
    return PJ_SUCCESS;
}

void mark_accept_received(ko_call_ctx* ctx)
{
    // The time and the flag change under one lock, so a reader that holds it sees both or neither.
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    ko_stopwatch_start(&ctx->times.accept_received);
    ctx->signaling.is_accept_received = true;
}

// ---- after group information ----

namespace {

pj_status_t start_media_after_accept(ko_call_ctx* ctx)
{
    // Unlike the other branches of follow_participants, this one reports a setup failure itself,
    // besides returning the status.
    const pj_status_t status = start_transport_media_and_stream(ctx);
    if (status == PJ_SUCCESS)
        return PJ_SUCCESS;
    PJ_LOG(1, SENDER, "start_transport_media_and_stream error");
    report_setup_failure(ctx, KO_SETUP_ERROR_P2P_TRANSPORT_START_FAILED, KO_EVENT_P2P_TRANSPORT_START_FAILED);
    return status;
}

void wait_for_others(ko_call_ctx* ctx)
{
    const ko_call_watch call(ctx);
    // Streams go before the transport they hang on. Both steps are followed by a look at the
    // watch, and a transport that fails to stop doesn't keep the call from becoming lonely.
    destroy_streams(&ctx->context);  // they are attached to the transport
    if (call.is_over())
        return;
    if (const pj_status_t status = stop_transport_media(&ctx->context); status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "post_process_group_info failed to stop transport media: %d", status);
    if (call.is_over())
        return;  // the mutexes were given up meanwhile
    PJ_LOG(4, SENDER, "post_process_group_info: no peer participant connected, enter lonely state.");
    change_call_state(ctx, kCallStateConnectedLonely);
}

pj_status_t go_on_with_others(ko_call_ctx* ctx)
{
    PJ_LOG(4, SENDER, "post_process_group_info: at least one peer participant connected, exit lonely state.");
    // A caller can get here without having had an answer. The first member to connect then counts
    // as the answer, and later ones leave the time as it is.
    if (ctx->is_caller && !ctx->signaling.is_accept_received)
        mark_accept_received(ctx);
    const pj_status_t status = start_transport_media_and_stream(ctx);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "post_process_group_info: start_transport_media_and_stream error: %d", status);
    return status;
}

pj_status_t follow_participants(ko_call_ctx* ctx)
{
    const uint32_t peers = call_count_connected_peers(ctx);
    switch (ctx->state) {
        case kCallStateCalling:
        case kCallStatePreacceptReceived:
            // With a count of 1 the call goes on ringing; with 2 it counts as answered and media
            // starts.
            if (call_count_connected_participants(ctx) <= 1)
                return PJ_SUCCESS;
            PJ_LOG(4, SENDER, "post_process_group_info: at least one participant accepted, start transport and media.");
            mark_accept_received(ctx);
            return start_transport_media_and_stream(ctx);
        case kCallStateAcceptSent:
        case kCallStateAcceptReceived:
            return start_media_after_accept(ctx);
        case kCallStateCallActive:
            // With no peer left, the call becomes lonely only if the application's settings allow
            // it. Otherwise it stays active and its media runs on.
            if (peers == 0 && app_settings_group_lonely_wait_enabled(ctx->app_settings))
                wait_for_others(ctx);
            return PJ_SUCCESS;
        case kCallStateLink:
        case kCallStateConnectedLonely:
            return peers > 0 ? go_on_with_others(ctx) : PJ_SUCCESS;
        default:
            return PJ_SUCCESS;
    }
}

}  // namespace

pj_status_t post_process_group_info(ko_call_ctx* ctx)
{
    const ko_call_watch call(ctx);
    // A failure stops everything below: no event is sent and buffered messages stay where they
    // are.
    if (const pj_status_t status = follow_participants(ctx); status != PJ_SUCCESS)
        return status;
    // A group call that has shrunk to two sides can use a direct path again. The paths are renewed
    // first, so that the message sent next describes the new ones; a failure to send is only
    // logged.
    if (!call_is_group(ctx) && ctx->state == kCallStateCallActive &&
        ctx->voip_params->media.tp.restart_p2p_negotiation_upon_group_call_downgrade) {
        renew_direct_paths(&ctx->context);
        if (make_and_send_transport_msg(ctx) != PJ_SUCCESS)
            PJ_LOG(2, SENDER, "send_local_transport_candidates error");
    }
    if (call.is_over())
        return PJ_SUCCESS;
    ko_call_send_event<KO_EVENT_GROUP_INFO_CHANGED>(ctx);
    if (call.is_over())
        return PJ_SUCCESS;
    // The early rekey comes before the buffered messages, and they are processed even if it fails.
    // Its status is still what the caller gets.
    const pj_status_t status = process_early_rekey(ctx);
    if (!call.is_over())
        message_buffer_process_buffered_messages(ko_call_engine().message_buffer, ctx, ctx->identities.call_id,
                                                 ko_call_engine().message_handler);
    return status;
}

// ---- for statistics ----

void record_incoming_msg(ko_call_ctx* ctx, const call_message_header* message)
{
    if (!is_call_ongoing(ctx)) {
        PJ_LOG(2, SENDER, "record_incoming_msg: no active call");
        return;
    }
    // The type is tested before the cast, which is valid for a group update only. Critical means
    // that the update brings relays.
    const bool is_critical = message->type == kCallMessageGroupUpdate &&
                             static_cast<const group_update_message*>(message)->relay_info.relays.count > 0;
    // Only the callee's first critical update after its Accept counts. If updates with 0, 3 and 2
    // relays arrive then, the second is recorded: the first isn't critical, and the flag stops the
    // third.
    if (ctx->is_caller || !is_critical || ctx->signaling.is_critical_group_update_received ||
        std::string_view(message->call_id) != ctx->identities.call_id)
        return;

    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    // An update that comes before the Accept leaves the flag unset, so a later one can still be
    // recorded.
    if (!ko_stopwatch_is_running(ctx->times.accept_sent))
        return;
    ctx->times.critical_group_update = pj_now();
    ctx->signaling.is_critical_group_update_received = true;
}
