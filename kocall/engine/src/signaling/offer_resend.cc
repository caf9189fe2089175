/// Sends offers again to devices that could not read them, and follows changes of devices.

#include "signaling/offer_resend.h"

#include <algorithm>
#include <span>

#include <ko/pool_holder.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjlib-util/wipe.h>

#include "records/shown_jid.h"
#include "signaling/call_end.h"
#include "signaling/message_makers.h"
#include "stanzas/outgoing_stanza.h"
#include "state/engine_state.h"
#include "state/group_call.h"

namespace {

// Works on offers already stored in a participant's sent_offer: repeats them and takes devices out
// of them. A device jid is first turned into its user, then into the participant that holds the
// offer. A request for one device may get a copy made for it alone, while resend_pending_offers
// sends the stored offer as it is. When a peer's device changes, an unanswered 1:1 offer only
// loses that device, but in other cases the call may end.
constexpr char SENDER[] = "ko_call_signaling";

bool is_waiting_for_answer(const ko_call_ctx* ctx)
{
    return ctx->state == kCallStateCalling || ctx->state == kCallStatePreacceptReceived;
}

/// The participant that a device belongs to.
pj_status_t find_user_of_device(const ko_call_ctx* ctx, const ko_jid* device, ko_call_participant** out)
{
    const ko_jid* user = nullptr;
    const pj_status_t status = ko_jid_user_from_device(ctx->pool, &user, device);
    // A user who isn't in the call still gives PJ_SUCCESS, with null in out, so callers check
    // both. On failure out is not written.
    if (status == PJ_SUCCESS)
        *out = call_find_participant(ctx, user);
    return status;
}

std::span<offer_destination> destinations_of(offer_message* offer)
{
    return std::span(offer->destinations).first(offer->destination_count);
}

}  // namespace

// Looks only at counted entries, so an offer with an empty list gives null. The result points into
// the offer, which lets forget_destination work out the index and overwrite the entry.
offer_destination* find_destination(offer_message* offer, const ko_jid* device)
{
    const auto destinations = destinations_of(offer);
    const auto found = std::ranges::find_if(
        destinations, [&](const offer_destination& to) { return ko_jid_equal(to.device, device); });
    return found == destinations.end() ? nullptr : &*found;
}

namespace {

/// The same offer, for one of its devices alone.
pj_status_t rebuild_and_send_retry_offer(ko_call_ctx* ctx, offer_message* stored, const ko_jid* device)
{
    const offer_destination* target = find_destination(stored, device);
    if (!target) {
        PJ_LOG(2, SENDER, "Retry target %.*s, not in the list of %zu peer devices.", SHOWN(device),
               stored->destination_count);
        return PJ_ENOTFOUND;
    }

    const ko_pool_holder pool(ko_call_engine().pool_factory, "rebuild_and_send_retry_offer",
                              sizeof(offer_message) + 256, 256);
    if (!pool.get()) {
        PJ_LOG(1, SENDER, "rebuild_and_send_retry_offer: cannot allocate pool for offer");
        return PJ_ENOMEM;
    }
    pj_status_t status = PJ_ENOMEM;
    if (auto* offer = pj_pool_new<offer_message>(pool.get(), *stored)) {
        // The copy takes the form of an offer to a user with one device: an empty list and the key
        // in slot 0. For the device at index 2 of three, entry 2 lands in slot 0 and the count
        // becomes 0. The stored offer keeps its full list.
        offer->destinations[0] = *target;
        offer->destination_count = 0;
        pj_strncpy_status(offer->target_jid_text, sizeof offer->target_jid_text, ko_jid_get_user_jid_text(device)->ptr);
        status = ko_call_send_signaling_message(ctx, *offer);
        // The copy holds keys, so it is wiped whether or not the send worked, while its pool still
        // exists.
        pj_wipe(offer, sizeof *offer);
    }
    return status;
}

}  // namespace

// Unlike resend_pending_offers, this does not call on_offer_sent, so a repeat made here leaves
// outstanding_offers alone and sends no such event.
pj_status_t resend_call_offer_to_device(ko_call_ctx* ctx, const ko_jid* device, const char* call_id)
{
    if (!device)
        return pj_invalid_arg();
    if (!is_waiting_for_answer(ctx)) {
        PJ_LOG(4, SENDER, "Can't resend offer if not calling");
        return PJ_EINVAL;
    }
    if (ctx->signaling.is_callee_device_determined) {
        PJ_LOG(3, SENDER, "Ignore resend offer request if callee is determined");
        return PJ_EIGNORED;
    }
    ko_call_participant* peer = nullptr;
    if (find_user_of_device(ctx, device, &peer) != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "Can't create user jid from %.*s", SHOWN(device));
        return PJ_EINVAL;
    }
    offer_message* offer = peer ? peer->sent_offer : nullptr;
    if (!offer) {
        PJ_LOG(4, SENDER, "No offer sent to %.*s", SHOWN(device));
        return PJ_EINVAL;
    }
    if (std::string_view(offer->call_id) != call_id) {
        PJ_LOG(4, SENDER, "Can't resend call offer: peer jid or call id don't match");
        return PJ_EINVAL;
    }

    PJ_LOG(4, SENDER, "Resending call offer because of peer decryption failure to %.*s", SHOWN(device));
    pj_status_t status = PJ_EIGNORED;
    // An offer with a list is cut down to the asking device. One without a list goes out as
    // stored, but only for the primary device; a companion gets PJ_EIGNORED.
    if (offer->destination_count > 0)
        status = rebuild_and_send_retry_offer(ctx, offer, device);
    else if (ko_jid_device_is_primary(device))
        status = ko_call_send_signaling_message(ctx, *offer);
    else
        PJ_LOG(2, SENDER, "Retry target %.*s is skipped because offer in non-md format.", SHOWN(device));
    PJ_LOG(4, SENDER, "resend call offer status %d", status);
    return status;
}

void resend_pending_offers(ko_call_ctx* ctx, pj_timestamp now)
{
    // The application may call the engine when it hears of an offer.
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    // Taken after api_mutex, and needed by on_offer_sent, which expects it to be held.
    const ko_stream_mutex_guard lock;
    const ko_call_watch call(ctx);
    for (ko_call_participant* invitee : ko_participants(ctx->group_call)) {
        if (!participant_is_outgoing_with_offer(invitee) || invitee->offer_resend_time.u64 > now.u64)
            continue;
        if (ko_call_send_signaling_message(ctx, *invitee->sent_offer) == PJ_SUCCESS)
            on_offer_sent(ctx, invitee);
        // on_offer_sent sends an event, and the call may be over once the application has answered
        // it. The check comes before the loop reads the next participant.
        if (call.is_over())
            return;
    }
}

// ---- devices that change ----

namespace {

/// The device no longer gets the offer that this side sent.
pj_status_t forget_destination(offer_message* offer, const ko_jid* device)
{
    offer_destination* gone = find_destination(offer, device);
    if (!gone)
        return PJ_SUCCESS;
    if (ko_jid_device_is_primary(device)) {
        if (gone != offer->destinations) {
            PJ_LOG(1, SENDER,
                   "notify_device_identity_change: primary device should be placed at beginning, found at index %td",
                   gone - offer->destinations);
            return pj_invalid_arg(PJ_EBUG);
        }
        PJ_LOG(4, SENDER, "notify_device_identity_change: remove all companion devices");
        // This empties the whole list, so resend_call_offer_to_device then turns companions away.
        offer->destination_count = 0;
        return PJ_SUCCESS;
    }
    // The last entry fills the gap, so companions may change order while the primary stays first:
    // P, A, B, C without A becomes P, C, B.
    PJ_LOG(4, SENDER, "notify_device_identity_change: remove companion device at index=%td",
           gone - offer->destinations);
    *gone = destinations_of(offer).back();
    offer->destination_count--;
    return PJ_SUCCESS;
}

/// The call goes through a device that is no longer what it was.
void end_call_on_invalid_peer_device(ko_call_ctx* ctx, const ko_call_participant* peer, const ko_jid* device)
{
    // Two cases end the call: the changed device is the active one and a companion, or it is the
    // primary while another device is active. A change of an active primary, or of a companion not
    // in use, leaves the call alone.
    const bool is_active = ko_jid_equal(peer->device.jid, device);
    if (is_active == ko_jid_device_is_primary(device))
        return;
    PJ_LOG(4, SENDER, "detects peer device %.*s becomes invalid, ending current call", SHOWN(device));
    make_and_send_terminate_msg(ctx, "");
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->outcome.end_reason = kCallEndReasonPeerDeviceInvalid;
    }
    end_current_call(ctx);
}

}  // namespace

pj_status_t notify_device_identity_change(ko_call_ctx* ctx, const ko_jid* device)
{
    if (!device)
        return pj_invalid_arg();
    ko_call_participant* peer = nullptr;
    if (const pj_status_t status = find_user_of_device(ctx, device, &peer); status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "notify_device_identity_change: failed to create user jid, error %d", status);
        return PJ_EINVAL;
    }
    if (!peer || peer->info.is_self) {
        PJ_LOG(4, SENDER, "notify_device_identity_change: target is not a peer, skip");
        return PJ_SUCCESS;
    }

    // In a group only a connected peer matters; offers still pending are left as they are.
    if (call_is_group(ctx)) {
        if (participant_is_connected(peer))
            end_call_on_invalid_peer_device(ctx, peer, device);
        return PJ_SUCCESS;
    }
    PJ_LOG(3, SENDER, "notify_device_identity_change: detect peer identity changed in 1:1 call, current call state %s",
           call_state_name(ctx->state));
    // Only a caller still waiting, with no callee device determined, can just shorten its offer.
    // Without a stored offer there is nothing to change, and the result is PJ_SUCCESS.
    if (!ctx->is_caller || ctx->signaling.is_callee_device_determined || !is_waiting_for_answer(ctx))
        end_call_on_invalid_peer_device(ctx, peer, device);
    else if (peer->sent_offer)
        return forget_destination(peer->sent_offer, device);
    return PJ_SUCCESS;
}
