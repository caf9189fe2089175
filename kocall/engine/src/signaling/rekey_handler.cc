/// New keys of the participants of a group call.

#include <algorithm>

#include <pj/log.h>
#include <pj/status.h>
#include <pjlib-util/wipe.h>
#include <pjmedia/call_streams.h>

#include "signaling/message_handlers.h"
#include "state/group_call.h"
#include "state/participant_keys.h"

namespace {

// Takes in the keys that participants of a group call send and installs those that fit the current
// group information. The transaction id decides: a key ahead of the group information is kept in
// ctx->key.early, one not newer than the last key is dropped, and the rest is installed. Once the
// group information has moved on, process_early_rekey passes the kept keys through the same
// handler, so they meet the same checks.
constexpr char SENDER[] = "ko_call_signaling";

/// The sender's own, or a free one; none when all are taken. Anybody can send keys: a stranger's makes room for that of
/// somebody in the call.
early_rekey* find_place(ko_call_ctx* ctx, const ko_jid* sender, bool is_stranger)
{
    auto& places = ctx->key.early;
    early_rekey* place =
        std::ranges::find_if(places, [&](const early_rekey& early) { return ko_jid_equal(early.sender, sender); });
    if (place == std::end(places))
        place = std::ranges::find(places, nullptr, &early_rekey::sender);
    // Somebody in the call may push out a stranger's key, never the other way round. Wiping clears
    // the sender, so the caller sees a free place.
    if (place == std::end(places) && !is_stranger) {
        place = std::ranges::find(places, true, &early_rekey::is_from_stranger);
        if (place != std::end(places))
            pj_wipe(place, sizeof *place);
    }
    return place == std::end(places) ? nullptr : place;
}

/// Only the newest of each sender is kept: peers can send as many as they like, and with any number.
pj_status_t keep_early_rekey(ko_call_ctx* ctx, const rekey_message& message)
{
    const bool is_from_stranger = !call_find_participant(ctx, message.target_user_jid);
    early_rekey* kept = find_place(ctx, message.target_device_jid, is_from_stranger);
    // With 7 kept from a sender, 7 and 6 are ignored and 8 replaces it. Being ignored, or finding
    // no place, is still a success.
    if (!kept || (kept->sender && kept->transaction_id >= message.transaction_id)) {
        PJ_LOG(4, SENDER, "handle_enc_rekey: ignore early enc_rekey with transaction id=%d", message.transaction_id);
        return PJ_SUCCESS;
    }
    // The address is cloned once for each place taken, so a sender who keeps sending does not use
    // more of the pool each time.
    if (!kept->sender) {
        if (const pj_status_t status = ko_jid_clone(ctx->pool, &kept->sender, message.target_device_jid))
            return status;
    }
    // Set anew with each key: a stranger who has joined since then can no longer be pushed out.
    kept->is_from_stranger = is_from_stranger;
    kept->transaction_id = message.transaction_id;
    std::ranges::copy(message.e2e_key, kept->key);
    kept->key_length = message.e2e_key_length;
    kept->key_version = message.e2e_key_version;
    PJ_LOG(3, SENDER,
           "handle_enc_rekey: received early enc_rekey with transaction id=%d, cached and will be processed later!",
           message.transaction_id);
    return PJ_SUCCESS;
}

/// The early key that belongs to the group information that holds now, the newest first. None when there is none.
early_rekey* find_due_rekey(ko_call_ctx* ctx)
{
    early_rekey* found = nullptr;
    for (early_rekey& early : ctx->key.early) {
        // With the group information at 9 and keys 7, 8 and 10 kept, 8 is found; 10 stays for
        // later.
        if (early.sender && early.transaction_id <= ctx->group_call->transaction_id &&
            (!found || early.transaction_id > found->transaction_id))
            found = &early;
    }
    return found;
}

// Compares the device that is in the call, so another device of the same user does not count as
// connected.
bool is_connected_device(const ko_call_ctx* ctx, const ko_jid* device)
{
    for (const ko_call_participant* participant : ko_participants(ctx->group_call)) {
        if (participant_is_connected(participant) && ko_jid_equal(participant->device.jid, device))
            return true;
    }
    return false;
}

void log_rekey_delay(ko_call_ctx* ctx)
{
    ko_stopwatch& request = ctx->key.rekey_request;
    if (!ko_stopwatch_is_running(request))
        return;
    // The stopwatch is reset afterwards, so a later key is not measured against the same request.
    ctx->key.rekey_ms = ko_stopwatch_elapsed_ms(request);
    note_rekey_time(&ctx->context, ctx->key.rekey_ms);
    request = {};
}

}  // namespace

pj_status_t handle_enc_rekey(ko_call_ctx* ctx, const rekey_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE EncRekey call_id: %s (transaction_id: %d)", message.call_id,
           message.transaction_id);
    if (ctx->state == kCallStateReceivedCall || ctx->state == kCallStateRejoining) {
        PJ_LOG(2, SENDER, "handle_enc_rekey: ignore rekey msg before call is accepted");
        return PJ_EIGNORED;
    }
    // Stands before the checks of group and sender, since the sender may become a participant only
    // with the coming group information. With the group at 5 and the last key at 3, key 6 is kept,
    // 4 and 5 go on to the checks, and 3 is ignored.
    if (message.transaction_id > ctx->group_call->transaction_id)
        return keep_early_rekey(ctx, message);
    if (message.transaction_id <= ctx->key.transaction_id) {
        PJ_LOG(3, SENDER,
               "handle_enc_rekey: ignore old rekey msg with transaction id %d, current e2e rekey transaction id %d",
               message.transaction_id, ctx->key.transaction_id);
        return PJ_EIGNORED;
    }
    if (!ctx->group.is_created_on_server) {
        PJ_LOG(2, SENDER, "handle_enc_rekey: ignore rekey msg in one to one call");
        return PJ_EIGNORED;
    }
    if (!is_connected_device(ctx, message.target_device_jid)) {
        PJ_LOG(2, SENDER, "handle_enc_rekey: ignore rekey msg from unconnected participant");
        return PJ_EIGNORED;
    }
    ctx->key.is_rekey_pending = false;
    // Set only after all checks have passed; a refused key must not block a proper one with the
    // same id.
    ctx->key.transaction_id = message.transaction_id;
    log_rekey_delay(ctx);
    return call_update_participant_keys(ctx, message.e2e_key, message.e2e_key_length, message.e2e_key_version);
}

pj_status_t process_early_rekey(ko_call_ctx* ctx)
{
    // Ends because each round wipes the place it found, and a key that is due is not kept again.
    // Going from the newest down, 7 is dropped as old once 8 is installed, but gets its turn if 8
    // was ignored.
    while (early_rekey* early = find_due_rekey(ctx)) {
        rekey_message message;
        message.type = kCallMessageReKey;
        std::ranges::copy(ctx->identities.call_id, message.call_id);
        message.target_device_jid = early->sender;
        message.transaction_id = early->transaction_id;
        std::ranges::copy(early->key, message.e2e_key);
        message.e2e_key_length = early->key_length;
        message.e2e_key_version = early->key_version;
        // Everything needed has been copied by now. The sender's address lies in the pool, so the
        // message may still point to it.
        pj_wipe(early, sizeof *early);

        PJ_LOG(3, SENDER,
               "post_process_group_info: process cached enc_rekey after new group_update, current transaction id=%d, "
               "cached rekey transaction id=%d.",
               ctx->group_call->transaction_id, message.transaction_id);
        const pj_status_t status = handle_enc_rekey(ctx, message);
        pj_wipe(&message, sizeof message);
        // An ignored key does not stop the others. Any other error does, and the keys not yet
        // reached stay kept.
        if (status != PJ_SUCCESS && status != PJ_EIGNORED) {
            PJ_LOG(2, SENDER, "post_process_group_info: handle cached rekey failed, error=%d", status);
            return status;
        }
    }
    return PJ_SUCCESS;
}
