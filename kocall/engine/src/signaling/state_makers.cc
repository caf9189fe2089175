/// Makes the messages about the user's state: muted, in the lobby, interrupted, still there.

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>

#include "records/message_records.h"
#include "signaling/message_makers.h"
#include "stanzas/outgoing_stanza.h"
#include "state/group_call.h"

namespace {

// Builds small state messages and sends them at once; no state of the call is changed here. Each
// maker has message_target_jid address the message by its type before
// ko_call_send_signaling_message takes it, and the status of the sending goes back to the caller.
// Only the heartbeat and lobby makers log a failed sending themselves.
constexpr char SENDER[] = "ko_call_signaling";

}  // namespace

pj_status_t make_and_send_mute_v2_msg(ko_call_ctx* ctx, bool muted, const ko_call_participant* target)
{
    // A null target is allowed and means that no particular device is named; only self is refused.
    if (target && target->info.is_self) {
        PJ_LOG(1, SENDER, "make_and_send_mute_v2_msg cannot send mute message to self, ignore");
        return PJ_EIGNORED;
    }

    mute_v2_message message;
    if (ctx->is_caller && !call_is_group(ctx)) {
        const ko_call_participant* peer = call_get_peer_participant(ctx);
        if (!peer)
            return pj_invalid_arg(PJ_EBUG);
        // True only while the callee's device is still open and the peer has several: 3 devices
        // give true, 1 gives false, and so does any number once the device is determined. For
        // callees and group calls the field keeps its initial value.
        message.is_for_own_devices = !ctx->signaling.is_callee_device_determined && peer->device_count > 1;
    }
    message_target_jid(ctx, kCallMessageMuteV2, &message, target ? target->info.device_raw_jid : nullptr);
    message.mute_state = muted;
    return ko_call_send_signaling_message(ctx, message);
}

pj_status_t make_and_send_heartbeat(ko_call_ctx* ctx)
{
    // The header is the whole message; a heartbeat has no fields of its own.
    call_message_header message;
    message_target_jid(ctx, kCallMessageHeartbeat, &message);
    const pj_status_t status = ko_call_send_signaling_message(ctx, message);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "make_and_send_heartbeat failed: %d", status);
    return status;
}

pj_status_t make_and_send_lobby_msg(ko_call_ctx* ctx)
{
    lobby_message message;
    message_target_jid(ctx, kCallMessageLobby, &message);
    const pj_status_t status = ko_call_send_signaling_message(ctx, message);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "make_and_send_lobby_msg failed: %d", status);
    return status;
}

pj_status_t make_and_send_interruption_msg(ko_call_ctx* ctx, bool has_begun, int32_t interruption_type)
{
    interruption_message message;
    message_target_jid(ctx, kCallMessageInterruption, &message);
    message.has_begun = has_begun;
    message.interruption_type = interruption_type;
    return ko_call_send_signaling_message(ctx, message);
}

pj_status_t make_and_send_notify_msg(ko_call_ctx* ctx)
{
    notify_message message;
    message_target_jid(ctx, kCallMessageNotify, &message);
    // A constant: no battery level is read here.
    message.battery_state = 1;
    return ko_call_send_signaling_message(ctx, message);
}

pj_status_t make_and_send_peer_state_msg(ko_call_ctx* ctx, const ko_jid* user, ko_participant_state state)
{
    if (!user)
        return pj_invalid_arg();

    peer_state_message message;
    message_target_jid(ctx, kCallMessagePeerState, &message);
    message.user_jid = user;
    message.state = state;
    pj_time_val now;
    pj_gettimeofday(&now);
    // Widened to 64 bits before the multiplication, since milliseconds do not fit into 32: sec
    // 2000000000 and msec 250 give 2000000000250.
    message.epoch_msec = int64_t{now.sec} * 1000 + now.msec;
    const std::string_view shown = ko_jid_get_redacted(user);
    PJ_LOG(3, SENDER, "make_and_send MESSAGE PeerState call_id: %s (peer_jid: %.*s, peer_state: %s)", message.call_id,
           static_cast<int>(shown.size()), shown.data(), participant_state_name(state));
    return ko_call_send_signaling_message(ctx, message);
}
