/// Hands each message that came in to its handler.

#include "signaling/message_dispatch.h"

#include <cstring>

#include <ko/call_api.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>

#include "records/message_records.h"
#include "records/shown_jid.h"
#include "signaling/answering_device.h"
#include "signaling/app_events.h"
#include "signaling/call_progress.h"
#include "signaling/message_handlers.h"
#include "signaling/reject_maker.h"
#include "state/call_log.h"
#include "state/call_outcome.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/group_info.h"
#include "state/message_buffer.h"
#include "state/pending_call.h"

namespace {

constexpr char SENDER[] = "ko_call_signaling";
/// A group call rings as long, whatever its caller's settings are.
constexpr uint64_t GROUP_OFFER_LIFETIME_MS = 45000;

template <class Message>
const Message& as(const call_message_header* message)
{
    return *static_cast<const Message*>(message);
}

bool is_offer(const call_message_header* message)
{
    return message->type == kCallMessageOffer;
}

bool is_of_current_call(const ko_call_ctx* ctx, const call_message_header* message)
{
    return std::string_view(ctx->identities.call_id) == message->call_id;
}

// ---- the header ----

template <class Message>
constexpr size_t record_length(call_message_arrival arrival)
{
    if constexpr (!std::is_void_v<Message>)
        return arrival == kArrivesNever ? 0 : sizeof(Message);
    return 0;
}

/// 0 for messages that never come in.
size_t expected_message_length(call_message_type type)
{
    using none = void;
    switch (type) {
#define KO_CALL_MESSAGE(value, constant, name, tag, is_sent, arrival, record) \
    case constant:                                                            \
        return record_length<record>(arrival);
#include <ko/call_messages.def>
#undef KO_CALL_MESSAGE
    }
    return 0;
}

bool is_header_valid(const call_message_header* message, size_t length)
{
    if (length < sizeof *message) {
        PJ_LOG(3, SENDER, "check_msg_header: invalid length: %zu", length);
        return false;
    }
    if (!std::memchr(message->call_id, '\0', sizeof message->call_id) ||
        !std::memchr(message->target_jid_text, '\0', sizeof message->target_jid_text)) {
        PJ_LOG(3, SENDER, "check_msg_header: invalid ko_call_common_header_t");
        return false;
    }
    const size_t expected = expected_message_length(message->type);
    if (expected == 0)
        pj_invalid_arg();
    if (length != expected) {
        PJ_LOG(3, SENDER, "check_msg_header: invalid len %zu for %s, expected %zu", length,
               call_message_type_name(message->type), expected);
        return false;
    }
    return true;
}

// ---- call links ----

/// Answers of the service about a link: they come before there is a call.
bool is_call_link_message(const call_message_header* message)
{
    return message->type == kCallMessageLinkCreateAck || message->type == kCallMessageLinkQueryAck ||
           (message->type == kCallMessageLinkJoinAck && as<link_join_ack_message>(message).error_code != 0);
}

bool names_own_link(const ko_call_ctx* ctx, const link_join_ack_message& ack)
{
    return std::string_view(ack.group_info.link_token) == ctx->link.token;
}

/// Until the service has let this side in, a call that is reached through a link has no id of its own.
void take_identity_of_link_call(ko_call_ctx* ctx, const call_message_header* message)
{
    if (message->type != kCallMessageLinkJoinAck || std::string_view(ctx->identities.call_id) != "default" ||
        !names_own_link(ctx, as<link_join_ack_message>(message)))
        return;
    if (copy_call_id_and_creator_jid_to_ctx(ctx, *message) != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "preprocess_incoming_message: failed to fill call_id or creator_jid from link_join ack");
}

// ---- messages that come too early or too late ----

/// The call that the offer invites to is over.
void report_expired_offer(ko_call_ctx* ctx, const offer_message& offer)
{
    PJ_LOG(4, SENDER, "preprocess_incoming_message: Sending call missed event.");
    send_call_missed_event(ctx, offer);
    if (!offer.is_joinable)
        return;
    ko_joinable_log_event event;
    event.kind = 3;
    event.subkind = 1;
    pj_strncpy_status(event.call_id, sizeof event.call_id, offer.call_id);
    event.creator = offer.call_creator;
    event.sender = offer.target_jid;
    event.is_video = offer.video_count > 0;
    event.group = offer.group_jid;
    pj_strncpy_status(event.link_token, sizeof event.link_token, offer.group_info.link_token);
    pj_strncpy_status(event.scheduled_id, sizeof event.scheduled_id, offer.scheduled_id);
    send_update_joinable_call_log_event(ctx, &event, &offer.group_info);
}

void update_call_log(ko_call_ctx* ctx, const call_message_header* message)
{
    send_joinable_call_log_update_for_message(ctx, message);
    if (message->type != kCallMessageLobbyAck)
        return;
    const uint32_t error_code = as<lobby_ack_message>(message).error_code;
    if (error_code != 0)
        ko_call_send_event<KO_EVENT_JOINABLE_POLL_CRITICAL>(ctx, &error_code);
}

/// What the service said last of a group call that ends.
void take_last_update(ko_call_ctx* ctx, const group_update_message& update)
{
    if (update.group_info.participant_count == 0 || update.group_info.transaction_id <= ctx->group_call->transaction_id)
        return;
    const ko_voip_params* params = update.relay_info.transaction_id >= 1 ? update.voip_params : nullptr;
    const pj_status_t status =
        call_update_participants(ctx, update.group_info, kCallMessageGroupUpdate, params, &update.relay_info);
    if (status != PJ_SUCCESS && status != KO_ECALL_NOT_ACTIVE)
        PJ_LOG(1, SENDER, "group_message_buffer: error when process last group update before terminate, status=%d",
               status);
}

/// False when nothing more is to be done with the message now.
bool passes_message_buffer(ko_call_ctx* ctx, const call_message_header* message, size_t length)
{
    ko_message_buffer* buffer = ko_call_engine().message_buffer;
    if (message->type == kCallMessageTerminate)
        message_buffer_flush_before_terminate(buffer, ctx, as<terminate_message>(message), take_last_update);
    const message_buffer_verdict verdict = message_buffer_preprocess_message(buffer, ctx, message, length);
    switch (verdict) {
        case kMessageProcess:
            return true;
        case kMessageExpiredOffer:
            report_expired_offer(ctx, as<offer_message>(message));
            return false;
        case kMessageForCallLog:
            update_call_log(ctx, message);
            return false;
        default:
            PJ_LOG(4, SENDER, "preprocess_incoming_message: MessageBuffer Exiting after preprocessing");
            return false;
    }
}

/// False for an offer whose caller has given up, or that the application has dealt with.
bool is_offer_to_be_handled(ko_call_ctx* ctx, const offer_message& offer)
{
    const uint64_t lifetime_ms = offer.group_info.participant_count > 0
                                     ? GROUP_OFFER_LIFETIME_MS
                                     : uint64_t{offer.voip_params->caller_timeout} * 1000;
    if (offer.elapsed_msec >= lifetime_ms) {
        PJ_LOG(4, SENDER, "preprocess_offer: Sending call missed event. Caller has been timeout already");
        send_call_missed_event(ctx, offer);
        return false;
    }
    const ko_xmpp_offer_extra& extra = offer.extra;
    if (!extra.is_settled)
        return true;
    if (extra.is_offer_missed) {
        PJ_LOG(4, SENDER, "preprocess_offer: Sending call missed event. is_offer_missed");
        send_call_missed_event(ctx, offer);
    }
    if (extra.is_rejected)
        reject_unknown_call(ctx, offer.call_id, offer.group_info.participant_count > 0, offer.target_device_jid,
                            offer.call_creator, extra.reject_reason, {});
    return false;
}

// ---- the sender ----

const char* role_name(const ko_call_ctx* ctx)
{
    return ctx->is_caller ? "handle_incoming_caller_msg" : "handle_incoming_callee_msg";
}

/// Without a call, only an offer can begin one.
bool can_begin_call(const ko_call_ctx* ctx, const call_message_header* message)
{
    if (ctx->is_caller || !is_offer(message)) {
        PJ_LOG(3, SENDER, "%s: no active call, ignore message, call_id: %s, peer_id: %.*s", role_name(ctx),
               message->call_id, SHOWN(message->target_device_jid));
        return false;
    }
    if (can_sender_begin_call(as<offer_message>(message)))
        return true;
    PJ_LOG(3, SENDER, "%s: mismatched peer id and creator id, ignore message, peer_id: %.*s, creator_id: %.*s",
           role_name(ctx), SHOWN(message->target_device_jid), SHOWN(message->call_creator));
    return false;
}

/// While the service is asked to let this side in, only its answer counts.
bool answers_link_join(const ko_call_ctx* ctx, const call_message_header* message)
{
    if (message->type != kCallMessageLinkJoinAck) {
        PJ_LOG(1, SENDER, "%s: no active call link, ignore message, call_id: %s, peer_jid: %.*s", role_name(ctx),
               message->call_id, SHOWN(message->target_device_jid));
        return false;
    }
    if (names_own_link(ctx, as<link_join_ack_message>(message)))
        return true;
    PJ_LOG(3, SENDER, "%s: mismatched link token, ignore link_join ack", role_name(ctx));
    return false;
}

/// The peer's side of a call between two has not decided yet which of its devices takes part.
bool is_callee_open(const ko_call_ctx* ctx)
{
    return ctx->is_caller && !call_is_group(ctx) && !ctx->signaling.is_callee_device_determined;
}

/// The device through which the participant takes part. Until one has answered, each that was called.
bool takes_part_through(const ko_call_ctx* ctx, ko_call_participant* sender, const ko_jid* device)
{
    if (is_callee_open(ctx))
        return find_called_device(sender, device) && find_offer_destination(sender, device);
    return (!call_is_group(ctx) || participant_is_connected(sender)) && ko_jid_equal_typed(device, sender->device.jid);
}

/// Once it is settled through which device somebody takes part, his others have no say. Those of this user may still
/// answer a call that rings here, too.
bool is_device_settled(const ko_call_ctx* ctx, const ko_call_participant* sender)
{
    if (call_is_group(ctx))
        return participant_is_connected(sender);
    if (sender->info.is_self)
        return ctx->state != kCallStateReceivedCall && ctx->state != kCallStateReceivedCallWithoutOffer;
    return !is_callee_open(ctx);
}

/// The service tells who is in a call. In a call between two, which becomes a group by it, the other side may do so
/// too.
bool may_change_participants(const ko_call_ctx* ctx, const call_message_header* message)
{
    if (is_from_service(*message))
        return true;
    if (is_call_ongoing(ctx) && is_of_current_call(ctx, message) && !call_is_group(ctx) && !is_callee_open(ctx)) {
        ko_call_participant* sender = call_find_participant(ctx, message->target_user_jid);
        if (sender && !sender->info.is_self && takes_part_through(ctx, sender, message->target_device_jid))
            return true;
    }
    PJ_LOG(2, SENDER, "ignore group update from a sender who can't make one, call_id: %s, peer_jid: %.*s",
           message->call_id, SHOWN(message->target_device_jid));
    return false;
}

/// It rings here, and the caller has left. With him go his invitations, but for a call that stays open while others
/// talk.
bool is_taken_back(const ko_call_ctx* ctx, const call_message_header* message)
{
    if ((ctx->state != kCallStateReceivedCall && ctx->state != kCallStateReceivedCallWithoutOffer) ||
        !ko_jid_equal(message->target_user_jid, ctx->identities.peer_user))
        return false;
    const ko_call_participant* caller = call_find_participant(ctx, message->target_user_jid);
    return !ctx->group.is_joinable || call_count_connected_peers(ctx) == (participant_is_connected(caller) ? 1U : 0U);
}

/// What changes the call for everybody counts only from those who are in it.
bool may_say(const ko_call_ctx* ctx, ko_call_participant* sender, const call_message_header* message)
{
    if (sender->info.is_self)
        return true;
    switch (message->type) {
        case kCallMessageAccept:
        case kCallMessagePreaccept:
        case kCallMessageReject:
            return !is_callee_open(ctx) || takes_part_through(ctx, sender, message->target_device_jid);
        case kCallMessageCallRelay:
        case kCallMessageScreenShare:
            return takes_part_through(ctx, sender, message->target_device_jid);
        case kCallMessageTerminate:
            if (ctx->group.is_created_on_server)
                return participant_is_connected(sender) || is_taken_back(ctx, message);
            return !is_callee_open(ctx) || takes_part_through(ctx, sender, message->target_device_jid);
        default:
            return true;
    }
}

/// It belongs to group information that is still on the way, which tells whether the sender takes part.
bool is_early_rekey(const ko_call_ctx* ctx, const call_message_header* message)
{
    return message->type == kCallMessageReKey &&
           as<rekey_message>(message).transaction_id > ctx->group_call->transaction_id;
}

/// Who has just come, or has come back with another device, says how he is, perhaps before the service has told that he
/// is there.
bool is_early_report(const ko_call_ctx* ctx, const call_message_header* message)
{
    switch (message->type) {
        case kCallMessageInterruption:
        case kCallMessageMute:
        case kCallMessageMuteV2:
        case kCallMessageVideoState:
            break;
        default:
            return false;
    }
    const ko_jid* user = message->target_user_jid;
    if (is_from_service(*message) || !user)
        return false;
    // What somebody says who was never here is news, whatever his clock tells.
    if (message->sent_msec <= ctx->group_call->update_msec && is_in_call_log(ctx, user))
        return false;
    const ko_call_participant* sender = call_find_participant(ctx, user);
    return !sender || (call_is_group(ctx) && !sender->info.is_self && is_device_settled(ctx, sender) &&
                       !ko_jid_equal_typed(message->target_device_jid, sender->device.jid));
}

/// The call itself, for which the service speaks, or a participant through the device that it takes part with.
bool is_sender_in_call(const ko_call_ctx* ctx, const call_message_header* message)
{
    if (is_from_service(*message))
        return true;
    const ko_jid* device = message->target_device_jid;
    if (!device || !message->target_user_jid)
        return false;
    if (is_early_rekey(ctx, message))
        return true;
    ko_call_participant* sender = call_find_participant(ctx, message->target_user_jid);
    if (!sender) {
        PJ_LOG(3, SENDER, "%s: ignore message from an unknown user, call_id: %s, peer_jid: %.*s", role_name(ctx),
               message->call_id, SHOWN(device));
        return false;
    }
    // Keys have numbers of their own, so a wrong clock keeps none out.
    if (message->type != kCallMessageReKey && was_sent_before(*message, sender->absent_msec)) {
        PJ_LOG(3, SENDER, "%s: ignore %s of somebody who has left since and come back, call_id: %s, peer_jid: %.*s",
               role_name(ctx), call_message_type_name(message->type), message->call_id, SHOWN(device));
        return false;
    }
    if (is_device_settled(ctx, sender) && !ko_jid_equal_typed(device, sender->device.jid)) {
        PJ_LOG(3, SENDER,
               "%s: ignore message from non active device of peer, call_id: %s, peer_jid %.*s, active_device_jid: %.*s",
               role_name(ctx), message->call_id, SHOWN(device), SHOWN(sender->device.jid));
        return false;
    }
    if (!may_say(ctx, sender, message)) {
        PJ_LOG(2, SENDER, "%s: ignore %s from a device that is not in the call, call_id: %s, peer_jid: %.*s",
               role_name(ctx), call_message_type_name(message->type), message->call_id, SHOWN(device));
        return false;
    }
    return true;
}

/// Among several, who hangs up tells the service. Only the last two tell each other, and one of them may not know yet
/// that they are the last: the service's next word on who is in the call ends it then. Whoever has chosen another
/// device of this user stays, and hears from the service that this one is in the call.
bool keep_early_farewell(const ko_call_ctx* ctx, const call_message_header* message)
{
    if (!ctx->group.is_group_call || is_from_service(*message) || is_taken_back(ctx, message))
        return false;
    if (!is_answered_elsewhere(as<terminate_message>(message)))
        call_find_participant(ctx, message->target_user_jid)->has_hung_up = true;
    return true;
}

/// An offer of the call that there is already. True when it is to be handled like a new one.
bool is_awaited_offer(ko_call_ctx* ctx, const offer_message& offer)
{
    if (ctx->state == kCallStateReceivedCallWithoutOffer)
        return true;
    if (!ctx->is_caller && ctx->state == kCallStateRejoining) {
        PJ_LOG(4, SENDER, "%s: received a call offer in rejoining lobby, call_id: %s, peer_jid: %.*s", role_name(ctx),
               offer.call_id, SHOWN(offer.target_device_jid));
        handle_call_offer_in_lobby(ctx, offer);
        return false;
    }
    PJ_LOG(3, SENDER, "%s: Received a duplicated call offer, ignore. call_id: %s, peer_jid: %.*s", role_name(ctx),
           offer.call_id, SHOWN(offer.target_device_jid));
    return false;
}

/// True when the message is for the handlers of the current call. Those of other calls are handled here.
bool is_sender_valid(ko_call_ctx* ctx, const call_message_header* message, size_t length)
{
    if (ctx->state == kCallStateNone)
        return can_begin_call(ctx, message);
    if (ctx->state == kCallStateLink && ctx->link.state == kCallLinkStateJoinSent)
        return answers_link_join(ctx, message);
    if (!is_of_current_call(ctx, message)) {
        if (is_offer(message))
            handle_call_offer_in_active_call(ctx, as<offer_message>(message));
        else
            handle_pending_call_message(ctx, message, length);
        return false;
    }
    if (is_early_report(ctx, message)) {
        message_buffer_keep(ko_call_engine().message_buffer, ctx, message, length);
        return false;
    }
    return is_sender_in_call(ctx, message) && (!is_offer(message) || is_awaited_offer(ctx, as<offer_message>(message)));
}

/// True when the message is to be handled now.
bool preprocess_incoming_message(ko_call_ctx* ctx, const call_message_header* message, size_t length)
{
    if (!is_header_valid(message, length)) {
        PJ_LOG(3, SENDER, "preprocess_incoming_message: invalid message header");
        return false;
    }
    record_incoming_msg(ctx, message);
    if (is_call_link_message(message)) {
        PJ_LOG(3, SENDER, "preprocess_incoming_message, skip message buffer for call link message: %s",
               call_message_type_name(message->type));
        return true;
    }
    take_identity_of_link_call(ctx, message);
    // Before others wait for it, or give way to it.
    if (message->type == kCallMessageGroupUpdate && !may_change_participants(ctx, message))
        return false;
    if (message->type == kCallMessageTerminate && call_is_group(ctx) && is_of_current_call(ctx, message) &&
        (!is_sender_in_call(ctx, message) || keep_early_farewell(ctx, message)))
        return false;
    return passes_message_buffer(ctx, message, length) &&
           (!is_offer(message) || is_offer_to_be_handled(ctx, as<offer_message>(message))) &&
           is_sender_valid(ctx, message, length);
}

// ---- the handlers ----

/// The offer has reached a device of the peer.
pj_status_t handle_offer_receipt(ko_call_ctx* ctx)
{
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        if (ctx->times.offer_receipt.u64 == 0)
            ctx->times.offer_receipt = pj_now();
        if (ctx->outcome.result == kCallResultMissedNoReceipt)
            set_call_result(ctx, kCallResultMissed);
    }
    ko_call_send_event<KO_EVENT_CALL_OFFER_RECEIPT_RECEIVED>(ctx);
    return PJ_SUCCESS;
}

pj_status_t handle_common_msg(ko_call_ctx* ctx, const call_message_header* message)
{
    switch (message->type) {
        case kCallMessageTerminate:
            return handle_terminate(ctx, as<terminate_message>(message));
        case kCallMessageTransport:
            return handle_transport(ctx, as<transport_message>(message));
        case kCallMessageOfferAck:
            return handle_offer_ack(ctx, as<offer_ack_message>(message));
        case kCallMessageRelayLatency:
            return handle_relay_latency(ctx, as<relay_latency_message>(message));
        case kCallMessageInterruption:
            return handle_interruption(ctx, as<interruption_message>(message));
        case kCallMessageMute:
            return handle_mute(ctx, as<mute_message>(message));
        case kCallMessageVideoState:
            return handle_video_state(ctx, as<video_state_message>(message));
        case kCallMessageNotify:
            return handle_notify(ctx, as<notify_message>(message));
        case kCallMessageGroupUpdate:
            return handle_group_update(ctx, as<group_update_message>(message));
        case kCallMessageReKey:
            return handle_enc_rekey(ctx, as<rekey_message>(message));
        case kCallMessageVideoStateAck:
            return handle_video_state_ack(ctx, as<video_state_ack_message>(message));
        case kCallMessageFlowControl:
            return handle_flow_control(ctx, as<flow_control_message>(message));
        case kCallMessageMuteV2:
            return handle_mute_v2(ctx, as<mute_v2_message>(message));
        case kCallMessageLinkCreateAck:
            return handle_link_create_ack(ctx, as<link_create_ack_message>(message));
        case kCallMessageHeartbeatAck:
            return handle_heartbeat_ack(ctx, as<error_ack_message>(message));
        case kCallMessageLinkQueryAck:
            return handle_link_query_ack(ctx, as<link_query_ack_message>(message));
        case kCallMessageLinkJoinAck:
            return handle_link_join_ack(ctx, as<link_join_ack_message>(message));
        case kCallMessageCallRelay:
            return handle_call_relay(ctx, as<call_relay_message>(message));
        case kCallMessageRemoveUserAck:
            return handle_remove_user_ack(ctx, as<remove_user_ack_message>(message));
        case kCallMessageScreenShare:
            return handle_screen_share(ctx, as<screen_share_message>(message));
        case kCallMessageScreenShareAck:
            return handle_screen_share_ack(ctx, as<error_ack_message>(message));
        default:
            PJ_LOG(1, SENDER, "handle_incoming_common_msg: received unknown message type: %d, ignoring", message->type);
            return KO_ECALL_UNKNOWN;
    }
}

pj_status_t handle_callee_msg(ko_call_ctx* ctx, const call_message_header* message)
{
    switch (message->type) {
        case kCallMessageOffer:
            return handle_offer(ctx, as<offer_message>(message));
        case kCallMessageOfferReceipt:
            return PJ_SUCCESS;
        case kCallMessageAccept:
            return handle_callee_accept(ctx, as<accept_message>(message));
        case kCallMessageReject:
            return handle_callee_reject(ctx, as<reject_message>(message));
        case kCallMessageAcceptReceipt:
            return handle_accept_receipt(ctx);
        case kCallMessageAcceptAck:
            return handle_accept_ack(ctx, as<accept_ack_message>(message));
        case kCallMessageLobbyAck:
            return handle_lobby_ack(ctx, as<lobby_ack_message>(message));
        default:
            return handle_common_msg(ctx, message);
    }
}

pj_status_t handle_caller_msg(ko_call_ctx* ctx, const call_message_header* message)
{
    switch (message->type) {
        case kCallMessageOfferReceipt:
            return handle_offer_receipt(ctx);
        case kCallMessageAccept:
            return handle_accept(ctx, as<accept_message>(message));
        case kCallMessageReject:
            return handle_reject(ctx, as<reject_message>(message));
        case kCallMessagePreaccept:
            return handle_preaccept(ctx, as<preaccept_message>(message));
        default:
            return handle_common_msg(ctx, message);
    }
}

}  // namespace

pj_status_t dispatch_incoming_message(ko_call_ctx* ctx, const call_message_header* message, size_t length)
{
    if (!ctx || !message)
        return pj_invalid_arg();
    const ko_stream_mutex_guard lock;
    if (ctx->is_ending)
        return KO_ECALL_NOT_ACTIVE;
    if (!preprocess_incoming_message(ctx, message, length))
        return PJ_SUCCESS;
    return ctx->is_caller ? handle_caller_msg(ctx, message) : handle_callee_msg(ctx, message);
}
