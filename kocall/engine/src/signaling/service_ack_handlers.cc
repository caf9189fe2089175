/// What the service answers to this side's wishes: call links, the lobby, heartbeats, removals, a shared screen.

#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/sound_device.h>

#include "records/participant_devices.h"
#include "reports/call_reports.h"
#include "signaling/app_events.h"
#include "signaling/message_handlers.h"
#include "signaling/message_makers.h"
#include "state/call_media.h"
#include "state/call_outcome.h"
#include "state/call_state.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/group_info.h"
#include "state/message_buffer.h"
#include "state/screen_share.h"

namespace {

// Applies the service's answers to the call and passes refusals on to the application as events.
// For links, the state in ctx->link decides whether an answer is still wanted: a query ack moves
// it on, and a join ack is taken only while a join is out and then runs join_call. Steps that may
// end the call are followed by a check of a ko_call_watch; KO_ECALL_NOT_ACTIVE then travels up and
// becomes PJ_SUCCESS in the link join and lobby handlers. A refusal that was dealt with normally
// counts as PJ_SUCCESS too, since the message itself was handled.
constexpr char SENDER[] = "ko_call_signaling";

// Whoever knows the token of a link can join its call: log lines show the first four characters.

void leave_lobby(ko_call_ctx* ctx, ko_lobby_exit exit, uint32_t nack_code)
{
    // Exit and code change under one lock, so a reader that holds call_info_mutex sees the two
    // that belong together. The lock is gone when this function returns, before the callers send
    // their events.
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    ctx->outcome.lobby_exit = exit;
    ctx->outcome.lobby_nack_code = nack_code;
}

ko_server_error_event error_event(const call_message_header& message, uint32_t code)
{
    ko_server_error_event event;
    pj_strncpy_status(event.call_id, sizeof event.call_id, message.call_id);
    event.code = code;
    return event;
}

/// Acknowledgements of a call that is over come too.
bool is_of_current_call(const ko_call_ctx* ctx, const call_message_header& message, const char* handler)
{
    if (!is_call_ongoing(ctx)) {
        PJ_LOG(2, SENDER, "%s no active call", handler);
        return false;
    }
    // The string_view makes this a comparison of text; two plain char pointers would be compared
    // by address.
    if (std::string_view(message.call_id) != ctx->identities.call_id) {
        PJ_LOG(2, SENDER, "%s call id does NOT match with current call", handler);
        return false;
    }
    return true;
}

// ---- joining through a link ----

pj_status_t handle_link_join_nack(ko_call_ctx* ctx, const link_join_ack_message& message)
{
    constexpr uint32_t TRY_AGAIN = 502;
    constexpr uint32_t CALL_IS_FULL = 428;

    // A refusal is matched by the token in the message itself, an acceptance by the one in its
    // group info. A late refusal for another link must not end the present attempt.
    if (std::string_view(message.link_token) != ctx->link.token) {
        PJ_LOG(3, SENDER, "handle_link_join_ack ignore the link join NACK with mismatched token");
        return PJ_EIGNORED;
    }
    PJ_LOG(1, SENDER, "handle_link_join_ack: error code: %u", message.error_code);
    // On 502 the join is sent again and the user stays in the lobby: no exit is recorded and no
    // event is sent. The result is that of the sending.
    if (message.error_code == TRY_AGAIN) {
        const pj_status_t status = make_and_send_link_join(ctx, 1);
        if (status != PJ_SUCCESS)
            PJ_LOG(1, SENDER, "handle_link_join_ack: retry link join failed: %d", status);
        return status;
    }
    // 428 also sets the call result, and does so before the event, so the result is in place when
    // the application is told. Codes other than 502 all go on to the exit and the event.
    if (message.error_code == CALL_IS_FULL)
        set_call_result(ctx, kCallResultCallIsFull);
    leave_lobby(ctx, kLobbyExitLinkJoinNack, message.error_code);
    ko_call_send_event<KO_EVENT_LINK_JOIN_NACK_RECEIVED>(ctx, &message.error_code);
    return PJ_SUCCESS;
}

/// Whoever made the call stands for all who are in it.
pj_status_t take_creator_as_peer(ko_call_ctx* ctx)
{
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    ko_call_identities& who = ctx->identities;
    // Both are needed: the user becomes the peer, and the device gives the text for both text
    // fields. Checking before the first write keeps the old peer whole when one is missing.
    if (!who.creator_device || !who.creator_user)
        return pj_invalid_arg();
    who.peer_user = who.creator_user;
    pj_strncpy_status(who.peer_jid_text, sizeof who.peer_jid_text, who.creator_device->raw_text.ptr);
    pj_strncpy_status(who.peer_device_jid_text, sizeof who.peer_device_jid_text, who.creator_device->raw_text.ptr);
    return PJ_SUCCESS;
}

/// KO_ECALL_NOT_ACTIVE when the call ended.
pj_status_t join_participants(ko_call_ctx* ctx, const link_join_ack_message& message)
{
    ko_call_participant* self = call_get_self(ctx);
    if (!self || std::string_view(message.call_id) != ctx->identities.call_id)
        return pj_invalid_arg();
    // Done before the transaction id is looked at, so self has its ssrcs even when the group info
    // brings nothing new.
    pj_status_t status = call_generate_device_ssrcs_for_participant(self, ctx->identities.call_id);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "handle_link_join_ack: Error generating ssrcs: %d", status);
        return status;
    }
    // Group info that is not newer is left alone, yet the join goes on: with 7 known, 6 or 7
    // returns success at once and 8 updates the participants.
    if (message.group_info.transaction_id <= ctx->group_call->transaction_id)
        return PJ_SUCCESS;
    ctx->group_call->transaction_id = message.group_info.transaction_id;
    status = call_update_participants(ctx, message.group_info, kCallMessageLinkJoinAck, message.voip_params, nullptr);
    if (status == PJ_SUCCESS || status == KO_ECALL_NOT_ACTIVE)
        return status;
    PJ_LOG(1, SENDER, "handle_link_join_ack: failed to call_update_participants, error %d", status);
    // Still stops the join, because join_call goes on only after PJ_SUCCESS.
    return PJ_EIGNORED;
}

// Settles the device rates, then those of the pipeline, and opens the device last; a failure stops
// the steps after it. How a failure becomes known differs: device rates are reported as a media
// failure, pipeline rates show up only in the log and the returned status, and the device sends an
// event that carries the status.
pj_status_t open_sound(ko_call_ctx* ctx, const ko_voip_params& params)
{
    pj_status_t status = init_audio_device_sampling_rates(ctx, static_cast<int32_t>(params.audio_sampling_rate));
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "handle_link_join_ack: failed to init_audio_device_sampling_rates, error: %d", status);
        report_media_failure(ctx, kCallFatalAudioRatesFailed, KO_EVENT_NO_AUDIO_SAMPLING_RATE);
        return status;
    }
    status = configure_audio_pipeline_sampling_rates(&ctx->context);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "handle_link_join_ack: failed to configure_audio_pipeline_sampling_rates, error: %d", status);
        return status;
    }
    // The call can end while the device is being opened, so the watch is made before and asked
    // after. Its answer goes before the status: a call that is over gets no audio error event.
    const ko_call_watch call(ctx);
    status = setup_audio_device(&ctx->context);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "handle_link_join_ack: failed to create_conf_bridge_and_sound_port, error: %d", status);
        ko_call_send_event<KO_EVENT_AUDIO_INIT_ERROR>(ctx, &status);
    }
    return status;
}

void wait_for_others(ko_call_ctx* ctx)
{
    PJ_LOG(4, SENDER, "handle_link_join_ack: no peer participant connected, enter lonely state.");
    ctx->group.joined_alone = true;
    // Hands the stored nack code back in, so only the exit changes and an earlier code is kept.
    leave_lobby(ctx, kLobbyExitJoinedAlone, ctx->outcome.lobby_nack_code);
    // The call can end during the state change. Then neither report nor tone follows, and
    // join_call learns of the end from its own watch.
    const ko_call_watch call(ctx);
    change_call_state(ctx, kCallStateConnectedLonely);
    if (call.is_over())
        return;
    prepare_ko_joinable_call_fieldstats(ctx, kJoinableReportEntered);
    const int32_t tone = 0;
    ko_call_send_event<KO_EVENT_PLAY_CALL_TONE>(ctx, &tone);
}

// Later steps build on earlier ones: first the peer and the participants, then the link state,
// then sound, and only then the question whether anyone else is there. An error from a step ends
// the join at that point, without undoing what was done. message.voip_params must be set, as it is
// dereferenced for the sampling rate.
pj_status_t join_call(ko_call_ctx* ctx, const link_join_ack_message& message)
{
    const ko_call_watch call(ctx);
    ctx->signaling.fieldstat = message.fieldstat;
    if (const pj_status_t status = take_creator_as_peer(ctx); status != PJ_SUCCESS)
        return status;
    if (const pj_status_t status = join_participants(ctx, message); status != PJ_SUCCESS)
        return status;
    change_call_link_state_and_notify(ctx, kCallLinkStateJoinAcked);
    // The notification before this can end the call, and a call that is over must not be marked as
    // joinable.
    if (!call.is_over())
        set_call_joinable(ctx, true, false, &message.group_info);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    if (const pj_status_t status = open_sound(ctx, *message.voip_params); status != PJ_SUCCESS)
        return status;
    if (call_count_connected_peers(ctx) == 0)
        wait_for_others(ctx);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    // Comes last so that buffered messages of this call meet its participants and an opened sound
    // device. A call that ended on the way does not get here.
    if (message_buffer_is_enabled(ko_call_engine().message_buffer))
        message_buffer_process_buffered_messages(ko_call_engine().message_buffer, ctx, message.call_id,
                                                 ko_call_engine().message_handler);
    return PJ_SUCCESS;
}

}  // namespace

// ---- call links ----

pj_status_t handle_link_create_ack(ko_call_ctx* ctx, const link_create_ack_message& message)
{
    PJ_LOG(4, SENDER, "Handle MESSAGE LinkCreateAck token: %.4s", message.link_token);
    // Any code but 0 is a refusal. Both outcomes return PJ_SUCCESS; it is the event that tells the
    // application which of them it was.
    if (message.error_code != 0) {
        PJ_LOG(1, SENDER, "handle_link_create_ack: error code: %u", message.error_code);
        ko_call_send_event<KO_EVENT_LINK_CREATE_NACK_RECEIVED>(ctx, &message.error_code);
        return PJ_SUCCESS;
    }
    ko_link_created_event event;
    pj_strncpy_status(event.token, sizeof event.token, message.link_token);
    event.is_video = message.media_type == kMediaTypeVideo;
    ko_call_send_event<KO_EVENT_LINK_CREATE_ACK_RECEIVED>(ctx, &event);
    return PJ_SUCCESS;
}

pj_status_t handle_link_query_ack(ko_call_ctx* ctx, const link_query_ack_message& message)
{
    // Only the answer to an open query counts. Once the link state has moved on, a repeated answer
    // is dropped here.
    if (ctx->state != kCallStateLink || ctx->link.state != kCallLinkStateQuerySent) {
        PJ_LOG(3, SENDER, "handle_link_query_ack ignore the link query under call state: %s, link state: %s",
               call_state_name(ctx->state), call_link_state_name(ctx->link.state));
        return PJ_EIGNORED;
    }
    PJ_LOG(3, SENDER, "Handle MESSAGE LinkQueryAck token: %.4s", message.link_token);
    if (std::string_view(message.link_token) != ctx->link.token) {
        PJ_LOG(4, SENDER, "handle_link_query_ack: token does not match, ignore");
        return PJ_EIGNORED;
    }
    if (message.error_code == 0) {
        {
            // The inner block ends the lock before the state change below, so whoever is notified
            // by it does not run under call_info_mutex.
            const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
            ko_jid_copy_from(&ctx->link.creator, message.link_creator);
        }
        change_call_link_state_and_notify(ctx, kCallLinkStateQueryAcked);
        return PJ_SUCCESS;
    }

    PJ_LOG(1, SENDER, "handle_link_query_ack: error code: %u", message.error_code);
    // Recorded before the event, so the exit and its code are in place when the application
    // reacts.
    leave_lobby(ctx, kLobbyExitLinkQueryNack, message.error_code);
    ko_call_send_event<KO_EVENT_LINK_QUERY_NACK_RECEIVED>(ctx, &message.error_code);
    return PJ_SUCCESS;
}

pj_status_t handle_link_join_ack(ko_call_ctx* ctx, const link_join_ack_message& message)
{
    if (ctx->state != kCallStateLink || ctx->link.state != kCallLinkStateJoinSent) {
        PJ_LOG(3, SENDER, "handle_link_join_ack ignore the link join under call state: %s, link state: %s",
               call_state_name(ctx->state), call_link_state_name(ctx->link.state));
        return PJ_EIGNORED;
    }
    if (message.error_code != 0)
        return handle_link_join_nack(ctx, message);
    if (std::string_view(message.group_info.link_token) != ctx->link.token) {
        PJ_LOG(3, SENDER, "handle_link_join_ack ignore the link join ACK with mismatched token");
        return PJ_EIGNORED;
    }
    PJ_LOG(3, SENDER, "Handle kMessageTypeLinkJoinAck with %u participants, transaction-id %d",
           message.group_info.participant_count, message.group_info.transaction_id);
    PJ_LOG(3, SENDER,
           "client_options from link_join ack, self_bad_asn: %d, user_rating_interval: %d, upload_fieldstat: %d",
           message.fieldstat.self_bad_asn, message.fieldstat.user_rating_interval, message.fieldstat.upload_fieldstat);
    // Set before join_call, so it already holds while that updates participants and sends
    // notifications.
    ctx->group.is_link_join = true;
    const pj_status_t status = join_call(ctx, message);
    // A call that ended during the join is no failure of this message; other errors go to the
    // caller unchanged.
    return status == KO_ECALL_NOT_ACTIVE ? PJ_SUCCESS : status;
}

// ---- group calls ----

pj_status_t handle_lobby_ack(ko_call_ctx* ctx, const lobby_ack_message& message)
{
    constexpr uint32_t LOBBY_IS_FULL = 462;

    PJ_LOG(3, SENDER, "Handle MESSAGE LobbyAck call_id: %s", message.call_id);
    // Set for refusals too: it says that an answer came, not that it was a good one.
    ctx->group.is_lobby_ack_received = true;
    if (message.error_code != 0) {
        PJ_LOG(1, SENDER, "handle_lobby_ack: error code: %u", message.error_code);
        // With 462 the user goes on waiting: no exit is recorded, the call stays as joinable as it
        // was, and no event is sent. Other codes lead to all three steps below.
        if (message.error_code == LOBBY_IS_FULL)
            return PJ_SUCCESS;
        leave_lobby(ctx, kLobbyExitLobbyNack, message.error_code);
        set_call_joinable(ctx, false, false, nullptr);
        const ko_server_error_event event = error_event(message, message.error_code);
        ko_call_send_event<KO_EVENT_LOBBY_NACK_RECEIVED>(ctx, &event);
        return PJ_SUCCESS;
    }

    const call_group_info& group = message.group_info;
    PJ_LOG(3, SENDER, "Received kMessageTypeLobbyAck with %u participants, transaction-id %d", group.participant_count,
           group.transaction_id);
    // The participants are taken only while rejoining, and only from newer group info: with 4
    // known, 4 is ignored and 5 is applied.
    if (ctx->state != kCallStateRejoining || group.transaction_id <= ctx->group_call->transaction_id)
        return PJ_EIGNORED;
    const pj_status_t status = call_update_participants(ctx, group, kCallMessageLobbyAck, nullptr, nullptr);
    // Leaves before the event below, as there is no call left whose group could have changed.
    if (status == KO_ECALL_NOT_ACTIVE)
        return PJ_SUCCESS;
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "handle_lobby_ack: failed to call_update_participants, error %d", status);
        return PJ_EIGNORED;
    }
    ko_call_send_event<KO_EVENT_GROUP_INFO_CHANGED>(ctx);
    return PJ_SUCCESS;
}

pj_status_t handle_heartbeat_ack(ko_call_ctx* ctx, const error_ack_message& message)
{
    if (message.error_code == 0)
        return pj_invalid_arg();  // the service answers only those that fail
    PJ_LOG(3, SENDER, "Handle MESSAGE HeartbeatAck call_id: %s, error: %u", message.call_id, message.error_code);
    if (!is_of_current_call(ctx, message, "handle_heartbeat_ack"))
        return PJ_EIGNORED;
    // Withdraws the offer to join and tells the application; the call itself is not ended by this
    // handler.
    set_call_joinable(ctx, false, false, nullptr);
    const ko_server_error_event event = error_event(message, message.error_code);
    ko_call_send_event<KO_EVENT_HEARTBEAT_NACK_RECEIVED>(ctx, &event);
    return PJ_SUCCESS;
}

pj_status_t handle_remove_user_ack(ko_call_ctx* ctx, const remove_user_ack_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE RemoveUserAck");
    if (!is_of_current_call(ctx, message, "handle_remove_user_ack"))
        return PJ_EIGNORED;
    if (message.error_code == 0)
        return PJ_SUCCESS;

    // A string_view need not end in a zero byte, so the log lines pass its length along for %.*s,
    // cast to the int that this format expects.
    const std::string_view name = ko_jid_get_redacted(message.user_jid);
    PJ_LOG(1, SENDER, "handle_remove_user_ack: failed to remove %.*s: %u", static_cast<int>(name.size()), name.data(),
           message.error_code);
    ctx->group.refused_removals++;
    // The request has been answered, so its mark is taken off the participant. That one may have
    // left in the meantime; the application hears of the refusal in either case.
    if (ko_call_participant* participant = call_find_participant_in_call(ctx, message.user_jid))
        participant->info.is_removal_requested = false;
    else
        PJ_LOG(2, SENDER, "handle_remove_user_ack: %.*s is not in the call", static_cast<int>(name.size()),
               name.data());
    send_remove_user_failed_event(ctx, message.call_id, message.error_code, message.user_jid);
    return PJ_SUCCESS;
}

pj_status_t handle_screen_share_ack(ko_call_ctx* ctx, const error_ack_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE ScreenShareAck");
    // A late answer gives KO_ECALL_NOT_ACTIVE here, while the handlers for heartbeats and removals
    // give PJ_EIGNORED.
    if (!is_call_connected_state(ctx->state)) {
        PJ_LOG(2, SENDER, "handle_screen_share_ack not in connected call state");
        return KO_ECALL_NOT_ACTIVE;
    }
    // A refusal stops the user's own screen share. It still counts as handled, so the handler
    // returns PJ_SUCCESS on both paths.
    if (message.error_code != 0) {
        PJ_LOG(1, SENDER, "handle_screen_share_ack: failed : %u", message.error_code);
        stop_self_screen_share_and_notify(ctx, 0, true);
    }
    PJ_LOG(3, SENDER, "handle_screen_share_ack done");
    return PJ_SUCCESS;
}
