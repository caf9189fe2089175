/// The callee answers, or another device of this user does.

#include <algorithm>

#include <ko/stopwatch.h>
#include <ko/voip_params.h>
#include <ko/voip_settings.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/call_network.h>
#include <pjmedia/early_bandwidth.h>
#include <pjmedia/history_hints.h>
#include <pjmedia/media_api.h>
#include <pjmedia/tone_playback.h>

#include "records/participant_devices.h"
#include "records/shown_jid.h"
#include "signaling/answering_device.h"
#include "signaling/app_events.h"
#include "signaling/call_end.h"
#include "signaling/call_progress.h"
#include "signaling/message_handlers.h"
#include "signaling/message_makers.h"
#include "signaling/relays.h"
#include "signaling/transport_setup.h"
#include "state/audio_video_switch.h"
#include "state/call_media.h"
#include "state/call_outcome.h"
#include "state/call_state.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/group_info.h"

namespace {

// Handles the messages by which a call is answered, refused or acknowledged, on the caller's side
// and on the callee's. For the caller, a preaccept brings what the ringing device can do, and an
// accept then settles terms, relays, keys and video before the media starts. For the callee, an
// answer from another device of the same user ends the ringing, and the acknowledgement of its own
// accept brings relays and parameters. Events let the application end the call in the middle of a
// handler, so a ko_call_watch is made beforehand and asked before the context or the message is
// used again. Outcome and times are written under call_info_mutex.
constexpr char SENDER[] = "ko_call_signaling";

// For callers that don't hold call_info_mutex. handle_accept_nack, which has it already, calls
// set_call_result itself.
void set_result(ko_call_ctx* ctx, ko_call_result result)
{
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    set_call_result(ctx, result);
}

/// The user did not refuse the call: something on another device than the main one did not work.
bool is_failure_of_companion(const reject_message& message)
{
    // Takes all three: a named device, one that isn't the primary, and a reason. A refusal without
    // a reason counts as the user's own, whichever device sent it.
    return message.target_device_jid && !ko_jid_device_is_primary(message.target_device_jid) && message.reason[0];
}

// ---- accept ----

/// An answer tells how the call begins. One that comes again would undo what has changed since, and of those who come
/// into a group that talks, the service tells.
bool is_later_accept(const ko_call_ctx* ctx)
{
    // Between two, the flag decides and not the state: the call may be active already because
    // sound came first, and its first answer still has to be taken. In a group the active state
    // decides.
    return call_is_group(ctx) ? ctx->state == kCallStateCallActive : ctx->signaling.is_accept_received;
}

/// Sound came before the answer, and the two have gone over to video since, or one of them asks for it.
bool has_newer_video(const ko_call_ctx* ctx)
{
    // True when video is on although the call began without it, or when it is on while
    // call_has_video still denies it. take_terms and adapt_video then leave the video alone, since
    // the answer knows only the older state.
    return ctx->video.is_enabled && (!ctx->video.was_enabled_at_start || !call_has_video(ctx));
}

/// Who answers, and where it can be reached.
void take_peer(ko_call_ctx* ctx, const accept_message& message)
{
    set_remote_candidates(ctx, message.candidates);
    note_peer_network(&ctx->context, message.target_jid_text, message.network_medium);
    PJ_LOG(4, SENDER, "Received accept, peer_platform: %d, #candidates: %d, audio_caps: %d", message.peer_platform,
           message.candidates.count, message.audio_rates);
    ctx->peer.platform = message.peer_platform;
    // Copies the whole array, so the one in the context must be at least as long.
    std::ranges::copy(message.peer_app_version, ctx->peer.app_version);
    ctx->peer.device_class = message.device_class;
    PJ_LOG(4, SENDER, "peer_device_class in ctx: %d", ctx->peer.device_class);
}

/// The bandwidth that the peer has measured to its relay.
void take_initial_bandwidth(ko_call_ctx* ctx, const accept_message& message)
{
    const relay_latency_entry& measured = message.relay_latency;
    // One measured direction is enough; the entry is dropped when both are zero.
    if (!ctx->voip_params->media.init_bwe.enable_one_side_mode || !ctx->media.transport ||
        (measured.uplink_bandwidth == 0 && measured.downlink_bandwidth == 0))
        return;
    // A list of one, because set_peer_relay_latencies takes the measurements as a report.
    relay_latency_report report;
    report.count = 1;
    report.entries[0] = measured;
    set_peer_relay_latencies(ctx, message.target_jid_text, report);
}

/// What the peer's device is able to do, and with which parameters it takes part.
pj_status_t take_terms(ko_call_ctx* ctx, ko_call_participant* peer, const accept_message& message)
{
    // Without a type the answer brings no parameters, and those known so far stay. Any type but
    // video is stored as audio.
    if (message.voip_params_type != kMediaTypeNone) {
        const bool is_for_video = message.voip_params_type == kMediaTypeVideo;
        const pj_status_t status = store_voip_params_of_peer(ctx->voip_settings, is_for_video, message.voip_params);
        if (status != PJ_SUCCESS)
            return status;
    }
    take_initial_bandwidth(ctx, message);
    if (const pj_status_t status = handle_peer_audio_caps(ctx, message.audio_rates); status != PJ_SUCCESS)
        return status;
    // A device that tells of none, not even when it rang, has the default ones.
    if (message.capability.version >= 0 || !peer->device.capability) {
        // Also reached with a negative version, when the device has no capability yet.
        call_update_participant_device_capabilities(false, &peer->device, message.capability);
        if (const pj_status_t status = handle_peer_voip_settings(ctx); status != PJ_SUCCESS)
            return status;
    }
    maybe_enable_webrtc_compatibility_markers(ctx);
    if (!has_newer_video(ctx)) {
        // The peer's parameters are first noted for the device and then applied to the call.
        // adapt_video looks at the codecs later, so this has to come before it.
        handle_peer_video_params(ctx, &peer->device, message.video);
        apply_peer_video_params(ctx, peer->device);
    }
    return PJ_SUCCESS;
}

/// The service may have chosen others since it acknowledged the offer. Where it hides this side's address, the peer
/// could name his own relay instead, and learn it.
pj_status_t take_relays(ko_call_ctx* ctx, ko_call_participant* peer, const signaling_relay_info& info)
{
    // Nothing is to be done when the answer names no relays, or when some are known and direct
    // connections are disabled.
    if (info.relays.count == 0 || (ctx->relays.relays.count > 0 && is_p2p_disabled(ctx)))
        return PJ_SUCCESS;
    update_pid_for_device_info(&peer->device, info.peer_pid);
    const pj_status_t status = setup_relays_and_start_binds(ctx, info);
    return status == PJ_EIGNORED ? PJ_SUCCESS : status;  // they are known from the offer's acknowledgement
}

/// The call goes on with the video that both sides can have, or without. `before` is the scheme before the answer. The
/// application may end the call when it is told.
pj_status_t adapt_video(ko_call_ctx* ctx, const device_info& peer, ko_video_codec_scheme before)
{
    if (has_newer_video(ctx))
        return PJ_SUCCESS;
    // Made before the event below, whose receiver may end the call.
    const ko_call_watch call(ctx);
    // Video needs both a codec left in the common mask and a decoder that the peer names; lacking
    // either, the call goes on with sound.
    if (ctx->video.is_enabled && (ctx->media.codec_mask == 0 || !peer.vid_dec[0])) {
        PJ_LOG(3, SENDER, "handle_accept no common video codec found, fallback to audio only mode ");
        set_call_video_enabled(ctx, false);
        ko_call_send_event<KO_EVENT_VIDEO_CODEC_MISMATCH>(ctx);
        if (call.is_over())
            return PJ_SUCCESS;
    }
    // Serves a call that had no video and one that has just lost it above.
    if (!ctx->video.is_enabled)
        return disconnect_and_destroy_video_stream(&ctx->context, true);

    // The stream was begun with the scheme from before the answer, so a change from H26X to VPX
    // needs a new start.
    if (before == kVideoCodecSchemeH26X && ctx->media.codec_scheme == kVideoCodecSchemeVPX) {
        PJ_LOG(4, SENDER, "handle_accept: restarting with vpx");
        if (const pj_status_t status = restart_vid_stream_with_vpx(&ctx->context); status != PJ_SUCCESS)
            return status;
    }
    refresh_self_video_orientation(ctx);
    return PJ_SUCCESS;
}

pj_status_t start_media(ko_call_ctx* ctx)
{
    // Starting the transport can end the call. The times and the history are in the context, so
    // the watch is asked before they are touched.
    const ko_call_watch call(ctx);
    ko_stopwatch start = {};
    ko_stopwatch_start(&start);
    const pj_status_t status = start_transport_media_and_stream(ctx);
    // The status may be a success although the call is over; callers ask their own watch as well.
    if (status != PJ_SUCCESS || call.is_over())
        return status;
    {
        // Held just for the write, not while the streams start.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->times.stream_start_ms = static_cast<int32_t>(ko_stopwatch_elapsed_ms(start));
    }
    // The history only helps the first estimate of the bandwidth, so the call goes on when this
    // fails.
    const pj_status_t history = maybe_process_history_based_bwe(&ctx->context);
    if (history != PJ_SUCCESS)
        PJ_LOG(3, SENDER, "maybe_process_history_based_bwe failed, status: %d", history);
    return PJ_SUCCESS;
}

/// The message may be gone with the call when this returns.
pj_status_t begin_conversation(ko_call_ctx* ctx, ko_call_participant* peer, const accept_message& message)
{
    const ko_call_watch call(ctx);
    ko_stopwatch start = {};
    ko_stopwatch_start(&start);
    // Kept before take_terms, which may change the scheme; adapt_video compares the two to see
    // whether the stream must restart.
    const ko_video_codec_scheme codec_scheme = ctx->media.codec_scheme;

    // The terms come first: the relays, the keys and the media below are set up for a peer whose
    // abilities and parameters are known.
    if (const pj_status_t status = take_terms(ctx, peer, message); status != PJ_SUCCESS)
        return status;
    if (const pj_status_t status = take_relays(ctx, peer, message.relay_info); status != PJ_SUCCESS)
        return status;
    if (ctx->voip_params->media.init_bwe.stop_probing_after_accept_received)
        stop_measuring_bandwidth(&ctx->context, false);
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        // Covers the terms and the relays. Starting the media is measured apart, in
        // stream_start_ms.
        ctx->times.accept_ms = static_cast<int32_t>(ko_stopwatch_elapsed_ms(start));
    }
    if (const pj_status_t status = set_transport_p2p_keys(ctx); status != PJ_SUCCESS)
        return status;

    // Only a call between two ends its tones here; in a group they are left as they are.
    if (!call_is_group(ctx)) {
        tone_playback_manager_stop_tone(ctx->media.tones,
                                        kToneTypeOfferSent);  // the peer may never have told that it rings
        tone_playback_manager_stop_tone(ctx->media.tones, kToneTypeRingback);
    }
    // The watch is asked here, because the message is read again below and may be gone with the
    // call.
    if (const pj_status_t status = adapt_video(ctx, peer->device, codec_scheme); status != PJ_SUCCESS || call.is_over())
        return status;
    // Mostly the identity came with the offer's ack.
    if (message.relay_info.ts_log.uuid[0])
        ctx->ts_log = message.relay_info.ts_log;
    create_or_update_ts_logger(ctx, ctx->ts_log, false, false);
    return start_media(ctx);
}

// Logs and reports the failure and hands the status back, so that handle_accept can return it at
// once.
pj_status_t fail_accept(ko_call_ctx* ctx, pj_status_t status)
{
    PJ_LOG(1, SENDER, "Error: handle_accept failed: %d", status);
    report_setup_failure(ctx, KO_SETUP_ERROR_HANDLE_ACCEPT_FAILED, KO_EVENT_PROCESSING_ACCEPT_FAILED);
    return status;
}

// ---- preaccept ----

pj_status_t take_preaccept(ko_call_ctx* ctx, ko_call_participant* peer, const preaccept_message& message)
{
    if (const pj_status_t status = handle_peer_audio_caps(ctx, message.audio_rates); status != PJ_SUCCESS)
        return status;
    // The callee may have been called on several devices, so the one that rings is looked for
    // among them. An unknown one makes the preaccept fail.
    device_info* device = find_called_device(peer, message.target_device_jid);
    if (!device) {
        PJ_LOG(1, SENDER, "handle_preaccept: cannot find device info");
        return PJ_ENOTFOUND;
    }
    call_update_participant_device_capabilities(false, device, message.capability);
    handle_peer_video_params(ctx, device, message.video);
    // The first device that rings moves the call on. Later ones only leave their abilities and
    // video parameters.
    return ctx->state == kCallStateCalling ? on_first_preaccept(ctx, peer, *device) : PJ_SUCCESS;
}

/// The answer has overtaken it, and told all but what the device is able to do.
pj_status_t take_late_preaccept(ko_call_ctx* ctx, ko_call_participant* peer, const preaccept_message& message)
{
    device_info& device = peer->device;
    // Three cases need nothing: the message is from another device than the peer's current one, it
    // tells no capability, or the capability is known already.
    if (!ko_jid_equal(device.jid, message.target_device_jid) || message.capability.version < 0 ||
        device.raw_capability.version >= 0)
        return PJ_SUCCESS;
    call_update_participant_device_capabilities(false, &device, message.capability);
    return handle_peer_voip_settings(ctx);
}

// ---- reject ----

/// The device could not read the offer's key: the application decides whether it gets the offer once more.
/// PJ_EIGNORED when that is out of the question.
pj_status_t handle_reject_decryption_failure(ko_call_ctx* ctx, const reject_message& message)
{
    constexpr uint32_t MAX_RETRIES = 4;

    // PJ_EINVAL, here and below, makes handle_reject go on and treat the message as an ordinary
    // refusal, while PJ_EIGNORED ends its handling.
    if (message.count < 1 || message.count > MAX_RETRIES) {
        PJ_LOG(2, SENDER, "Invalid retry count %u", message.count);
        return PJ_EINVAL;
    }
    // With the answering device settled, the offer isn't needed by another one.
    if (ctx->signaling.is_callee_device_determined) {
        PJ_LOG(3, SENDER, "Ignore retry request if callee is determined");
        return PJ_EIGNORED;
    }
    if (ctx->state != kCallStateCalling && ctx->state != kCallStatePreacceptReceived) {
        PJ_LOG(2, SENDER, "Receive retry request in invalid call state");
        return PJ_EINVAL;
    }
    // A participant that was sent no offer can't ask for it again.
    ko_call_participant* peer = call_find_participant(ctx, message.target_user_jid);
    if (!peer || !peer->sent_offer) {
        PJ_LOG(2, SENDER, "Receive retry request from unknown peer %.*s", SHOWN(message.target_user_jid));
        return PJ_EINVAL;
    }
    // Compares the characters: the offer sent to this participant must be of the same call.
    if (std::string_view(peer->sent_offer->call_id) != message.call_id) {
        PJ_LOG(2, SENDER, "Invalid retry request, peer jid or call id don't match");
        return PJ_EINVAL;
    }
    offer_destination* destination = find_offer_destination(peer, message.target_device_jid);
    if (!destination) {
        PJ_LOG(2, SENDER, "Retry target %.*s, not in the list of %zu peer devices.", SHOWN(message.target_device_jid),
               peer->sent_offer->destination_count);
        return PJ_EIGNORED;
    }
    // A message that comes twice doesn't lead to two offers. After a count of 2, another 2 or a
    // late 1 is ignored, and 3 goes through.
    if (message.count <= destination->retry_count) {
        PJ_LOG(4, SENDER, "Ignoring resend attempt: retry count in reject message %u <= last retry count %u",
               message.count, destination->retry_count);
        return PJ_EIGNORED;
    }
    // Noted before the event, so the count already stands when the application reacts to it.
    destination->retry_count = message.count;
    PJ_LOG(4, SENDER, "handle_reject_decryption_failure, retry_count: %u", message.count);

    // The event carries copies of the texts and the device, and the application can act on it
    // without the message.
    ko_offer_retry_event event;
    pj_strncpy_status(event.call_id, sizeof event.call_id, message.call_id);
    pj_strncpy_status(event.peer_raw_jid, sizeof event.peer_raw_jid, message.target_jid_text);
    event.peer_device = message.target_device_jid;
    std::ranges::copy(message.registration, event.registration);
    event.retry_count = message.count;
    ko_call_send_event<KO_EVENT_CALL_REJECTED_DECRYPTION_FAILURE>(ctx, &event);
    return PJ_SUCCESS;
}

// ---- this side is called ----

/// Another device of this user has answered: this one stops ringing.
pj_status_t end_call_answered_elsewhere(ko_call_ctx* ctx, const call_message_header& answer, ko_call_result result)
{
    // Matters only while this device still rings, and only when the answer is from this same user.
    // Anything else is passed over as a success.
    if (ctx->state != kCallStateReceivedCall || !ko_jid_equal(answer.target_user_jid, ctx->identities.self_user))
        return PJ_SUCCESS;
    PJ_LOG(4, SENDER, "handle_accept_reject_for_callee: receive accept/reject from self other device, end call");
    // Set before the event goes out, so the outcome is in place when the application hears of the
    // end.
    set_result(ctx, result);
    const ko_call_watch call(ctx);
    ko_call_send_event<KO_EVENT_CALL_TERMINATE_RECEIVED>(ctx);
    // The application may have ended the call in answer to the event; if not, it is ended here.
    return call.is_over() ? PJ_SUCCESS : end_current_call(ctx);
}

/// The service refuses to let this side into the call.
void handle_accept_nack(ko_call_ctx* ctx, const accept_ack_message& message)
{
    constexpr uint32_t CALL_IS_FULL = 434;
    {
        // Exit, code and result change under one lock, so a reader such as the joinable report,
        // which copies the outcome under it, gets them together.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->outcome.lobby_exit = kLobbyExitAcceptNack;
        ctx->outcome.lobby_nack_code = message.error_code;
        if (message.error_code == CALL_IS_FULL)
            set_call_result(ctx, kCallResultCallIsFull);
    }
    ko_accept_nack_event event;
    event.code = message.error_code;
    // Without a user in the device's address the field stays as the event was made.
    if (const pj_str_t* user = ko_jid_get_user_jid_text(message.error_device))
        pj_strncpy_status(event.user, sizeof event.user, user->ptr);
    // Sent after the lock is released, so the application isn't called with call_info_mutex held
    // by this function.
    ko_call_send_event<KO_EVENT_HANDLE_ACCEPT_ACK_FAILED>(ctx, &event);
}

void settle_offered_video(ko_call_ctx* ctx)
{
    // Without an offer, or with one that has no video, the call is one of sound. A failed update
    // of the video is logged and doesn't fail the acknowledgement.
    const offer_message* offer = ctx->signaling.received_offer;
    if (!offer || offer->video_count == 0)
        set_call_video_enabled(ctx, false);
    else if (update_video_info(ctx) != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "handle_accept_ack: update_video_info failed");
}

/// The call's relays and parameters come with the acknowledgement.
pj_status_t take_accept_ack(ko_call_ctx* ctx, const accept_ack_message& message)
{
    // Others have been called in since the answer, and may have left again: a group's relays come with its updates.
    if (ctx->group.is_created_on_server &&
        (ctx->group.is_group_call || message.relay_info.transaction_id < ctx->relays.transaction_id))
        return PJ_EIGNORED;
    ko_call_participant* peer = call_find_participant(ctx, ctx->identities.peer_user);
    if (!peer)
        return pj_invalid_arg(PJ_EBUG);
    // The acknowledgement must bring both relays and parameters; one without the other is refused.
    if (message.relay_info.relays.count == 0 || message.voip_params_type == kMediaTypeNone)
        return pj_invalid_arg();

    // The call may have gained or lost its video since the answer.
    const bool is_for_video = message.voip_params_type == kMediaTypeVideo;
    // The parameters are stored for their kind in any case, but applied only when the call is
    // still of that kind. Those for video would not fit a call that has since gone over to sound.
    pj_status_t status = store_raw_voip_params_for_role(ctx->voip_settings, is_for_video, message.voip_params, true);
    if (status == PJ_SUCCESS && is_for_video == call_has_video(ctx))
        status = apply_voip_settings(ctx, is_for_video, true);
    if (status != PJ_SUCCESS)
        return status;
    // In a later state the video has been settled, and the offer no longer decides about it.
    if (ctx->state == kCallStateAcceptSent)
        settle_offered_video(ctx);

    update_pid_for_device_info(&peer->device, message.relay_info.peer_pid);
    // The transport message follows only when the relays were set up. Another status goes back as
    // it is, and handle_accept_ack takes PJ_EIGNORED for no failure.
    status = setup_relays_and_start_binds(ctx, message.relay_info);
    return status == PJ_SUCCESS ? make_and_send_transport_msg(ctx) : status;
}

}  // namespace

// ---- the call that this side made ----

pj_status_t handle_preaccept(ko_call_ctx* ctx, const preaccept_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE Preaccept call_id: %s (audio_caps: %d)", message.call_id, message.audio_rates);
    // Ringing of single devices has no part in a group call, so the message ends here.
    if (ctx->group.is_group_call)
        return PJ_SUCCESS;
    ko_call_participant* peer = call_find_participant(ctx, message.target_user_jid);
    if (!peer)
        return pj_invalid_arg(PJ_EBUG);
    // In any other state the call has moved past ringing, and only a missing capability is still
    // taken.
    if (ctx->state != kCallStateCalling && ctx->state != kCallStatePreacceptReceived)
        return take_late_preaccept(ctx, peer, message);

    const ko_call_watch call(ctx);
    const pj_status_t status = take_preaccept(ctx, peer, message);
    // With the call gone, a failure has nothing left to be reported about, so even an error
    // becomes a success.
    if (call.is_over())
        return PJ_SUCCESS;
    if (status != PJ_SUCCESS) {
        report_setup_failure(ctx, KO_SETUP_ERROR_HANDLE_PREACCEPT_FAILED, KO_EVENT_PROCESSING_PREACCEPT_FAILED);
        return status;
    }
    PJ_LOG(4, SENDER, "handle_preaccept end");
    return PJ_SUCCESS;
}

pj_status_t handle_accept(ko_call_ctx* ctx, const accept_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE Accept call_id: %s (peer_platform: %d) peer abtest bucket: %s", message.call_id,
           message.peer_platform, message.metadata.test_bucket);
    if (is_later_accept(ctx)) {
        PJ_LOG(3, SENDER, "handle_accept: ignore later accept");
        ctx->signaling.is_accept_received = true;  // the first one, when sound came before it and then a third
        return PJ_SUCCESS;
    }
    // Settles which of the callee's devices the call belongs to. PJ_EIGNORED isn't an error here,
    // and the answer is taken further.
    const pj_status_t determined =
        caller_determine_callee_device_jid(ctx, message.target_device_jid, kCallMessageAccept);
    PJ_LOG(4, SENDER, "handle_accept: determine callee device from accept stanza, status=%d", determined);
    // An error while no device is settled is just returned, and the call is left as it is. Once
    // one is settled, the setup as a whole has failed.
    if (determined != PJ_SUCCESS && determined != PJ_EIGNORED)
        return ctx->signaling.is_callee_device_determined ? fail_accept(ctx, determined) : determined;
    ko_call_participant* peer = call_find_participant(ctx, message.target_user_jid);
    if (!peer)
        return pj_invalid_arg(PJ_EBUG);

    // Made before the event and the change of state, after either of which the call may be over.
    const ko_call_watch call(ctx);
    mark_accept_received(ctx);
    ko_call_send_event<KO_EVENT_CALL_ACCEPT_RECEIVED>(ctx);
    // When sound came first the call is active already. Setting the result and the state here
    // would take it back to a call that isn't connected.
    if (!call.is_over() && ctx->state != kCallStateCallActive) {
        set_result(ctx, kCallResultAcceptedButNotConnected);
        change_call_state(ctx, kCallStateAcceptReceived);
    }
    // From here on the message and the peer are used again, so the call must still be there.
    if (call.is_over())
        return PJ_SUCCESS;

    take_peer(ctx, message);
    peer->device.platform = message.peer_platform;
    participant_set_test_bucket(peer, message.metadata.test_bucket);

    const pj_status_t status = begin_conversation(ctx, peer, message);
    // Asked before the status is looked at: fail_accept would use a context that may be gone.
    if (call.is_over())
        return PJ_SUCCESS;
    return status == PJ_SUCCESS ? status : fail_accept(ctx, status);
}

pj_status_t handle_reject(ko_call_ctx* ctx, const reject_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE Reject call_id: %s (reason: %s)", message.call_id, message.reason);
    const std::string_view reason = message.reason;
    if (reason == "enc") {
        const pj_status_t status = handle_reject_decryption_failure(ctx, message);
        // Either the application was told or the request was out of the question; neither is a
        // refusal of the call. Other errors fall through to the ordinary handling below.
        if (status == PJ_SUCCESS || status == PJ_EIGNORED)
            return status;
    }
    if (is_failure_of_companion(message)) {
        PJ_LOG(2, SENDER, "handle_reject: ignoring non user reject from companion device");
        return PJ_SUCCESS;
    }

    // The status isn't used, because the refusal counts whether or not the device could be
    // settled.
    caller_determine_callee_device_jid(ctx, message.target_device_jid, kCallMessageReject);
    ctx->signaling.is_reject_received = true;
    // The application may end the call when it hears of the refusal, and the tones and the result
    // below need it.
    const ko_call_watch call(ctx);
    send_call_reject_received_event(ctx, message.target_jid, message.call_id, message.reason);
    if (call.is_over() || ctx->group.is_group_call)
        return PJ_SUCCESS;  // a group goes on, and nobody would stop the tone
    if (reason == "busy")
        tone_playback_manager_start_tone(ctx->media.tones, kToneTypeBusy);
    call_result_from_reject_reason(ctx, reason);
    return PJ_SUCCESS;
}

// ---- the call that came in ----

pj_status_t handle_callee_accept(ko_call_ctx* ctx, const accept_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE Accept on callee side: call_id: %s", message.call_id);
    return end_call_answered_elsewhere(ctx, message, kCallResultAcceptedElsewhere);
}

pj_status_t handle_callee_reject(ko_call_ctx* ctx, const reject_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE Reject on callee side: call_id: %s (reason: %s)", message.call_id,
           message.reason);
    // The other device asks for its key again, or doesn't speak for the user.
    const bool is_retry = std::string_view(message.reason) == "enc" && message.count >= 1 && message.count <= 4;
    // Follows the limits of handle_reject_decryption_failure. A count of 5 is no request, so with
    // "enc" from the primary device it ends the ringing as a refusal.
    if (is_retry || is_failure_of_companion(message))
        return PJ_SUCCESS;
    return end_call_answered_elsewhere(ctx, message, kCallResultRejectedElsewhere);
}

pj_status_t handle_accept_receipt(ko_call_ctx* ctx)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE AcceptReceipt call_id: %s", ctx->identities.call_id);
    // The report copies the times under the same mutex, so it doesn't see one half written.
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    ctx->times.accept_receipt = pj_now();
    return PJ_SUCCESS;
}

pj_status_t handle_accept_ack(ko_call_ctx* ctx, const accept_ack_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE AcceptAck call_id: %s (error_code: %u)", message.call_id, message.error_code);
    // The caller sends no accept of this kind, so the message is ignored before its error code is
    // read.
    if (ctx->is_caller) {
        PJ_LOG(3, SENDER, "handle_accept_ack: accept ack is received on caller side, ignoring");
        return PJ_EIGNORED;
    }
    // The refusal is handled in full by telling the application and noting the outcome, so the
    // message itself counts as a success.
    if (message.error_code != 0) {
        handle_accept_nack(ctx, message);
        return PJ_SUCCESS;
    }
    const ko_call_watch call(ctx);
    const pj_status_t status = take_accept_ack(ctx, message);
    // PJ_EIGNORED is handed back without an event: the acknowledgement was out of date, or its
    // relays were known. An ended call gets no event either.
    if (status == PJ_SUCCESS || status == PJ_EIGNORED || call.is_over())
        return status;
    PJ_LOG(1, SENDER, "handle_accept_ack: error %d", status);
    // No details go with this event, unlike the one for a refusal by the service, which carries a
    // code: the error arose on this side.
    ko_call_send_event<KO_EVENT_HANDLE_ACCEPT_ACK_FAILED>(ctx, nullptr);
    return status;
}
