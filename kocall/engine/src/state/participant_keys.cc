/// Derives the SRTP keys of participants, and gives them to the transport.

#include "state/participant_keys.h"

#include <algorithm>
#include <string>

#include <ko/callbacks.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_streams.h>
#include <pjmedia/media_api.h>

#include "state/group_call.h"
#include "state/timer_entries.h"

namespace {

// Turns the call's one key into SRTP keys for its participants, using a function that the host
// supplies. A new key is first stored in the call context; then the participants' keys are derived
// from it and handed to the transport. In a group call the own renewal may be held back by a
// timer, and call_apply_delayed_self_srtp_tx_update makes up for it later. As derivation reads the
// stored key, that late step uses whichever key is current by then.
constexpr char SENDER[] = "ko_call";

/// Packets to and from the participant are protected with keys made from the call's present one.
pj_status_t renew_keys(ko_call_ctx* ctx, ko_call_participant* participant)
{
    if (const pj_status_t status = call_generate_keys(ctx, participant); status != PJ_SUCCESS)
        return status;
    const pj_status_t status =
        call_create_or_update_srtp_context_for_participant(&ctx->context, participant_snapshot_of(participant));
    // From now on there is an older key to go on with, which is what delay_own_key asks for.
    if (status == PJ_SUCCESS && participant->info.is_self)
        ctx->key.is_sending = true;
    return status;
}

/// In a group call the own packets keep the old key for a moment, until the peers have the new one.
bool delay_own_key(ko_call_ctx* ctx)
{
    constexpr uint32_t MAX_DELAY_MS = 2999;
    const uint32_t delay = ctx->voip_params->media.transport_srtp.update_srtp_tx_delay;
    // Only 1 to 2999 ms count as a delay; with 0 or 3000 the own key is renewed at once. So is the
    // first key, since no older one protects the own packets yet.
    if (delay == 0 || delay > MAX_DELAY_MS || !ctx->group.is_created_on_server || !ctx->key.is_sending)
        return false;
    const pj_status_t status = schedule_call_timer_entry(ctx, &ctx->timers.srtp_delay, delay);
    PJ_LOG(4, SENDER, "call_update_participant_keys: delay srtp_tx crypto update for self, status=%d", status);
    // Either status leaves the renewal to the timer. After another one the caller renews at once,
    // or the own packets would stay on the old key.
    if (status == PJ_SUCCESS || status == PJ_EIGNORED)
        return true;
    PJ_LOG(1, SENDER, "Failed to schedule_timer_entry error: %d", status);
    return false;
}

}  // namespace

pj_status_t call_update_participant_keys(ko_call_ctx* ctx, const uint8_t* key, size_t length, int32_t version)
{
    if (!ctx || !key || length == 0)
        return pj_invalid_arg(PJ_EBUG);
    if (length > KO_E2E_KEY_SIZE)
        return pj_invalid_arg(PJ_ETOOSMALL);
    ko_system_context_stream_mutex_is_held();
    if (version != KO_E2E_KEY_VERSION) {
        PJ_LOG(1, SENDER, "Unsupported keygen ver %d", version);
        return PJ_EINVAL;
    }
    if (ctx->is_ending)
        return PJ_SUCCESS;

    PJ_LOG(4, SENDER, "call_update_participant_keys for %d participants, raw_e2e_len %zu, e2e_keygen_ver %d",
           ctx->group_call->participant_count, length, version);
    // Cleared first, so that a shorter key leaves no bytes of a longer one behind it.
    std::ranges::fill(ctx->key.key, uint8_t{0});
    std::copy_n(key, length, ctx->key.key);
    ctx->key.length = static_cast<uint32_t>(length);
    ctx->key.version = version;
    release_old_keys(&ctx->context);

    pj_status_t status = PJ_SUCCESS;
    for (ko_call_participant* participant : ko_participants(ctx->group_call)) {
        // Who isn't connected to a group call is passed over; the key stays in the context, so
        // theirs can be derived later.
        if (ctx->group.is_created_on_server && !participant_is_connected(participant))
            continue;
        if (participant->info.is_self && delay_own_key(ctx))
            continue;
        status = renew_keys(ctx, participant);
        if (status != PJ_SUCCESS)
            break;
    }
    ctx->key.last_update = pj_now();
    return status;
}

void call_apply_delayed_self_srtp_tx_update(ko_call_ctx* ctx)
{
    ko_system_context_stream_mutex_is_held();
    if (ko_call_participant* self = call_get_self(ctx); participant_is_connected(self))
        renew_keys(ctx, self);
}

pj_status_t call_generate_keys(ko_call_ctx* ctx, ko_call_participant* participant)
{
    const foundation_callbacks* host = foundation_get_callbacks();
    if (!ctx || !participant || ctx->key.length == 0 || ctx->key.version != KO_E2E_KEY_VERSION ||
        !host->derive_srtp_keys)
        return pj_invalid_arg(PJ_EBUG);

    // Derived into a local, so that a failure leaves the participant's present keys as they are.
    // The label is the raw text of the device JID, which ties the keys to that device.
    foundation_srtp_keys keys;
    const std::string label(pj_str_view(participant->device.jid->raw_text));
    const pj_status_t status = host->derive_srtp_keys(ctx->key.key, static_cast<int32_t>(ctx->key.length), &keys,
                                                      host->user_data, label.c_str());
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "generate_keys_for_participant failed: failed get_e2e_keys_from_random_bytes_v2 %d", status);
        return PJ_EBUG;
    }
    participant->keys = keys;
    return PJ_SUCCESS;
}
