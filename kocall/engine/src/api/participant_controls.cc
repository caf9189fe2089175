/// The application's operations on those who take part: inviting more of them, their keys, and what their other calls
/// do to this one.

#include <utility>

#include <ko/call_api.h>
#include <ko/call_events.h>
#include <ko/pool_holder.h>
#include <pj/log.h>
#include <pj/status.h>

#include "records/shown_jid.h"
#include "signaling/message_makers.h"
#include "signaling/offer_resend.h"
#include "state/audio_video_switch.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/group_housekeeping.h"
#include "state/participant_life.h"
#include "state/peer_interruption.h"

namespace {

// Lets the application invite people to the call, ask their devices for keys and report what
// happens to them elsewhere. An operation enters the API, takes the API mutex and then the stream
// mutex, and only under both reads the engine's ctx. An invitation is checked first, then recorded
// in ctx as participant, counter and group flag, and only then sent as an offer; if sending fails,
// the records are put back. Steps that can end the call are followed by a question to
// ko_call_watch before ctx is used again. Raw texts are parsed in a short-lived pool before the
// mutexes are taken.
constexpr char SENDER[] = "ko_call";

// ---- invitations ----

void log_refused_invitation(const ko_call_ctx* ctx, const ko_jid* user, pj_status_t status)
{
    // Only logs; the caller returns the status as it is. Cases that read ctx->group_call belong to
    // a call that exists, so the one for a missing call must not read it.
    switch (status) {
        case KO_ECALL_INVALID_STATE:
            PJ_LOG(1, SENDER, "ko_call_invite_to_group_call failed, call not active/calling");
            break;
        case KO_ECALL_USER_IN_CALL:
            PJ_LOG(3, SENDER, "ko_call_invite_to_group_call failed because %.*s is already in the group call",
                   SHOWN(user));
            break;
        case KO_ECALL_CALL_FULL:
            PJ_LOG(3, SENDER, "ko_call_invite_to_group_call group has %d members, exceeds maximum limit",
                   ctx->group_call->participant_count);
            break;
        case KO_ECALL_NO_GROUP_CODEC:
            PJ_LOG(3, SENDER, "ko_call_invite_to_group_call failed because vp8 is not supported on this device");
            break;
        case KO_ECALL_GROUP_CALL_NOT_ENABLED:
            PJ_LOG(1, SENDER, "ko_call_invite_to_group_call failed, group calling is not enabled on this device");
            break;
        case KO_ECALL_SWITCHING_TO_VIDEO:
            PJ_LOG(3, SENDER,
                   "ko_call_invite_to_group_call failed, can not start group call while upgrading to video call");
            break;
        case KO_ECALL_INVITE_ON_HOLD:
            PJ_LOG(3, SENDER, "ko_call_invite_to_group_call failed, cannot add participant while call on hold");
            break;
        case KO_ECALL_NO_PEER_CODEC:
            PJ_LOG(3, SENDER, "ko_call_invite_to_group_call failed because vp8 is not supported on %s",
                   ctx->identities.peer_user ? ko_jid_get_redacted(ctx->identities.peer_user).data() : "the peer");
            break;
        case KO_ECALL_USER_NOT_INVITED:
            PJ_LOG(3, SENDER,
                   "ko_call_invite_to_group_call %.*s is already in the group call and not in the invited state",
                   SHOWN(user));
            break;
        default:
            PJ_LOG(3, SENDER, "ko_call_invite_to_group_call add participant check failed with unexpected status %d",
                   status);
    }
}

/// The invitation did not go out.
void take_invitation_back(ko_call_ctx* ctx, ko_call_participant* participant, bool was_invited)
{
    // A participant made just for this invitation goes away altogether. The count falls only if
    // the removal worked, so it still includes a participant who stayed.
    if (!was_invited) {
        if (ko_call_group_destroy_participant(ctx, participant, false) == PJ_SUCCESS)
            ctx->group_call->invitee_count--;
        return;
    }
    // Somebody else's invitation still stands, so the participant stays in the call and goes back
    // from outgoing to invited. The count lowered here is the one that invite() raised for
    // `was_invited`.
    participant->info.state = kParticipantStateInvited;
    participant->info.is_rering_pending = false;
    participant->info.is_invited_by_self = false;
    ctx->group_call->reinvitation_count--;
}

/// `was_invited`: by somebody else, and has not come yet.
pj_status_t invite(ko_call_ctx* ctx, const ko_call_participant_jid* jid, bool was_invited)
{
    // Made before the first step that can end the call. Once is_over() is true, ctx must not be
    // touched, as it may be emptied for the next call.
    const ko_call_watch call(ctx);
    cancel_or_reject_video_upgrade(ctx);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    // Cloned into the call's pool, so that the participant and the offer don't depend on memory of
    // the application.
    ko_call_participant_jid* own_jid = nullptr;
    if (const pj_status_t status = ko_call_participant_jid_clone(ctx->pool, &own_jid, jid)) {
        PJ_LOG(3, SENDER, "ko_call_invite_to_group_call failed to create participant jid");
        return status;
    }
    // Of an older invitation, also one that was turned down.
    if (ko_call_participant* old = call_find_participant(ctx, jid->user))
        if (const pj_status_t status = ko_call_group_destroy_participant(ctx, old, false))
            return status;
    // Created after the older entry is destroyed, or the user would be in the group twice. The
    // first device stands for the user until another one is known to be active.
    ko_call_participant* participant =
        ko_call_group_create_participant(ctx, own_jid->devices[0], own_jid, kParticipantStateOutgoing);
    if (!participant)
        return pj_invalid_arg(PJ_EUNKNOWN);

    // Set before the event and the offer, so that both already see a group call. The old value is
    // kept because the call may have been a group call before, and then a failure must leave it
    // one.
    const bool was_group_call = std::exchange(ctx->group.is_group_call, true);
    participant->info.is_rering_pending = was_invited;
    participant->info.is_invited_by_self = true;
    participant->invited_after = ctx->group_call->transaction_id;
    (was_invited ? ctx->group_call->reinvitation_count : ctx->group_call->invitee_count)++;
    // The application hears of the new participant before the offer goes out. What it does in
    // response can end the call, hence the question after it.
    ko_call_send_event<KO_EVENT_GROUP_INFO_CHANGED>(ctx);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;

    // The array holds just the new participant, so nobody else gets this offer.
    const pj_status_t status = make_and_send_offer(ctx, &own_jid, 1, kSilenceReasonNone);
    // If the call ended while sending, there is nothing left to put back, but the caller still
    // gets the status.
    if (status != PJ_SUCCESS && !call.is_over()) {
        // Messages of a group call go to the service, which doesn't know of this one.
        ctx->group.is_group_call = was_group_call;
        take_invitation_back(ctx, participant, was_invited);
    }
    return status;
}

}  // namespace

pj_status_t ko_call_invite_to_group_call(const ko_call_participant_jid* participant)
{
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    // invite() creates the participant from devices[0], so a user without a first device is
    // refused here.
    if (!participant || !participant->user || participant->device_count == 0 || !participant->devices[0])
        return pj_invalid_arg();
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_stream_mutex_guard stream_lock;
    ko_call_ctx* ctx = ko_call_engine().ctx;
    // Stays null when there is no call, and also when the user is not in it. The check below
    // refuses the first case by the state of the call.
    ko_call_participant* known = is_call_ongoing(ctx) ? call_find_participant_in_call(ctx, participant->user) : nullptr;
    const pj_status_t status = call_check_can_invite_participant(ctx, known);
    // A known participant passes the check only when still in the invited state, so `known` being
    // set is what `was_invited` means.
    if (status == PJ_SUCCESS)
        return invite(ctx, participant, known != nullptr);
    log_refused_invitation(ctx, participant->user, status);
    return status;
}

pj_status_t ko_call_peer_call_interrupted(const char* peer_raw_jid, bool interrupted, int32_t interruption_type)
{
    if (!peer_raw_jid)
        return pj_invalid_arg();
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    const ko_pool_holder pool(ko_call_engine().pool_factory, "peer_jid", 1000, 1000);
    const ko_jid* device = nullptr;
    const ko_jid* user = nullptr;
    if (const pj_status_t status = ko_jid_create_device_from_raw(pool.get(), &device, peer_raw_jid))
        return status;
    // The interruption is kept by user, so a text that names device 2 of user 123 counts for 123
    // as a whole.
    if (const pj_status_t status = ko_jid_user_from_device(pool.get(), &user, device))
        return status;
    // The API mutex comes before the stream mutex, here as in the other operations; the opposite
    // order in one place could deadlock.
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_stream_mutex_guard stream_lock;
    return set_peer_interrupted(ko_call_engine().ctx, user, interrupted, interruption_type);
}

// ---- keys and identities ----

pj_status_t ko_call_send_rekey_request(const ko_jid* device, uint32_t retry_count)
{
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    if (!device)
        return pj_invalid_arg();
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_stream_mutex_guard stream_lock;
    ko_call_ctx* ctx = ko_call_engine().ctx;
    if (!is_call_ongoing(ctx)) {
        PJ_LOG(3, SENDER, "ko_call_send_rekey_request failed, call not active");
        return KO_ECALL_INVALID_STATE;
    }
    const ko_jid* user = nullptr;
    if (ko_jid_user_from_device(ctx->pool, &user, device) != PJ_SUCCESS) {
        PJ_LOG(3, SENDER, "ko_call_send_rekey_request: failed to create user jid from %.*s", SHOWN(device));
        return PJ_EINVAL;
    }
    const ko_call_participant* peer = call_find_participant_in_call(ctx, user);
    // Keys belong to a device, so the user being in the call isn't enough. If the user is now
    // active on device 2, a request for device 0 ends with PJ_ENOTFOUND.
    if (!peer || !ko_jid_equal(peer->device.jid, device)) {
        PJ_LOG(3, SENDER, "ko_call_send_rekey_request %.*s is not %s the group call any more", SHOWN(device),
               peer ? "the active device in" : "in");
        return PJ_ENOTFOUND;
    }
    // The count has eight bits here, so larger values stop at 255. The cast alone would turn 300
    // into 44.
    const pj_status_t status =
        make_and_send_rekey_msg_to_peer(ctx, peer, static_cast<uint8_t>(std::min(retry_count, 255U)));
    if (status != PJ_SUCCESS)
        PJ_LOG(3, SENDER, "ko_call_send_rekey_request failed to send rekey to %.*s with error %d ", SHOWN(device),
               status);
    return status;
}

pj_status_t ko_call_send_rekey_request_from_raw_jid(const char* device_raw_jid, uint32_t retry_count)
{
    if (!device_raw_jid)
        return pj_invalid_arg();
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    // Holds the parsed JID until the request below has returned.
    const ko_pool_holder pool(ko_call_engine().pool_factory, "peer_device_jid", 1000, 1000);
    const ko_jid* device = nullptr;
    if (const pj_status_t status = ko_jid_create_device_from_raw(pool.get(), &device, device_raw_jid)) {
        PJ_LOG(1, SENDER, "Failed to create peer device jid from peer device raw jid: %d", status);
        return status;
    }
    // The mutexes are taken in there, not here.
    return ko_call_send_rekey_request(device, retry_count);
}

pj_status_t ko_call_notify_device_identity_changed(const ko_jid* device)
{
    if (!device)
        return pj_invalid_arg();
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_stream_mutex_guard stream_lock;
    ko_call_ctx* ctx = ko_call_engine().ctx;
    // Without a call this gives KO_ECALL_NOT_ACTIVE, where ko_call_send_rekey_request() gives
    // KO_ECALL_INVALID_STATE.
    return is_call_ongoing(ctx) ? notify_device_identity_change(ctx, device) : KO_ECALL_NOT_ACTIVE;
}
