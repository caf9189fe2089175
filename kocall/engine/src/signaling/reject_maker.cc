/// Makes the message that turns a call down.

#include "signaling/reject_maker.h"

#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>

#include "records/message_records.h"
#include "signaling/app_events.h"
#include "stanzas/outgoing_stanza.h"
#include "state/call_outcome.h"
#include "state/engine_state.h"
#include "state/message_buffer.h"

namespace {

// Builds Reject messages in two ways: for the current call or an offer at hand, with its effects
// on the engine's state, and for a call known only by its ids, where nothing but the message is
// sent. In both, a group call is addressed by an address made from the call id, and any other by
// the text of the peer's address.
constexpr char SENDER[] = "ko_call_signaling";

}  // namespace

// An offer counts as a group call when it lists participants, whereas the current call goes by
// whether the server created its group. The target only points into the offer, which must outlive
// it.
reject_target reject_target_of(const offer_message& offer)
{
    return {.jid_text = offer.target_jid_text,
            .call_creator = offer.call_creator,
            .call_id = offer.call_id,
            .is_group = offer.group_info.participant_count > 0,
            .offer = &offer};
}

reject_target reject_target_of_current_call(const ko_call_ctx* ctx)
{
    return {.jid_text = ctx->identities.peer_jid_text,
            .call_creator = ctx->identities.creator_device,
            .call_id = ctx->identities.call_id,
            .is_group = ctx->group.is_created_on_server,
            .offer = ctx->signaling.received_offer};
}

pj_status_t make_and_send_reject_msg(ko_call_ctx* ctx, const char* reason, const reject_target& target)
{
    // Both comparisons are made before anything is sent, because ending the call below may change
    // the identities they read.
    const bool is_current_call = std::string_view(target.call_id) == ctx->identities.call_id;
    const ko_jid* group = target.offer ? target.offer->group_jid : nullptr;
    const bool is_same_group = group && ctx->identities.group && ko_jid_equal(group, ctx->identities.group);

    reject_message reject;
    reject.type = kCallMessageReject;
    pj_strncpy_status(reject.call_id, sizeof reject.call_id, target.call_id);
    if (target.is_group)
        call_id_make(target.call_id, reject.target_jid_text);
    else
        pj_strncpy_status(reject.target_jid_text, sizeof reject.target_jid_text, target.jid_text);
    reject.call_creator = target.call_creator;
    pj_strncpy_status(reject.reason, sizeof reject.reason, reason);

    // The buffer learns of the refusal before the sending and whatever its result, so a failed
    // send does not leave the call open there.
    message_buffer_refuse_call(ko_call_engine().message_buffer, target.is_group, target.call_id);
    const pj_status_t status = ko_call_send_signaling_message(ctx, reject);
    // Only the current call has an outcome to record; turning away another call must not touch it.
    if (is_current_call)
        call_result_from_reject_reason(ctx, reason);
    // Last: when the application ends its call now, the target may be gone.
    if (!is_current_call && !is_same_group && target.offer) {
        PJ_LOG(4, SENDER, "make_and_send_reject_msg: Sending call missed event. call_id: %s, ctx->call_id: %s",
               target.call_id, ctx->identities.call_id);
        send_call_missed_event(ctx, *target.offer);
    }
    return status;
}

pj_status_t reject_unknown_call(ko_call_ctx* ctx, const char* call_id, bool is_group, const ko_jid* peer_device,
                                const ko_jid* creator, const char* reason, const ko_offer_retry& retry)
{
    if (!peer_device)
        return pj_invalid_arg();
    if (!creator)
        PJ_LOG(4, SENDER, "ko_call_reject_without_call_ctx call_creator_device_raw_jid is NULL");

    reject_message reject;
    reject.type = kCallMessageReject;
    pj_strncpy_status(reject.call_id, sizeof reject.call_id, call_id);
    if (is_group)
        call_id_make(call_id, reject.target_jid_text);
    else
        pj_strncpy_status(reject.target_jid_text, sizeof reject.target_jid_text, peer_device->raw_text.ptr);
    // Without a known creator the peer's device stands in, so the field is never empty.
    reject.call_creator = creator ? creator : peer_device;
    pj_strncpy_status(reject.reason, sizeof reject.reason, reason);
    if (std::string_view(reason) == "enc") {
        reject.count = retry.count;
        // Writes the number with its highest byte first: 0x01020304 becomes 1, 2, 3, 4, by shifts
        // of 24, 16, 8 and 0.
        for (size_t i = 0; i < sizeof reject.registration; i++)
            reject.registration[i] = static_cast<uint8_t>(retry.registration >> (24 - 8 * i));
    }
    return ko_call_send_signaling_message(ctx, reject);
}
