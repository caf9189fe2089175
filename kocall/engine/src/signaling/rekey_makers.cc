/// Makes the messages that bring new keys.

#include <algorithm>

#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjlib-util/wipe.h>

#include "records/message_records.h"
#include "signaling/message_fields.h"
#include "signaling/message_makers.h"
#include "stanzas/outgoing_stanza.h"
#include "state/group_call.h"
#include "state/participant_keys.h"

namespace {

// Makes a new key for a group call, installs it on this side and sends it to the connected peers
// under the given transaction id. Depending on the call's parameters it goes out as messages with
// many destinations or as one for each peer; the latter can also send the current key again to a
// single peer. Messages are filled from ctx->key, so the key and its id must be in place before
// any is made.
constexpr char SENDER[] = "ko_call_signaling";

// A retry count of 5 is still sent, 6 is ignored.
constexpr uint8_t MAX_RETRIES = 5;

void fill_key(const ko_call_ctx* ctx, rekey_message* message)
{
    message->e2e_key_length = ctx->key.length;
    message->e2e_key_version = ctx->key.version;
    message->transaction_id = ctx->key.transaction_id;
    std::ranges::copy(ctx->key.key, message->e2e_key);
}

// Wipes the message's copy of the key whether or not the sending worked.
pj_status_t send_and_wipe(ko_call_ctx* ctx, rekey_message* message)
{
    const pj_status_t status = ko_call_send_signaling_message(ctx, *message);
    pj_wipe(message->e2e_key, sizeof message->e2e_key);
    return status;
}

/// One message for all, or several when they are more than a record holds.
pj_status_t make_and_send_rekey_fanout_msg(ko_call_ctx* ctx)
{
    const ko_jid* devices[KO_MAX_PARTICIPANTS];
    size_t count = 0;
    for (const ko_call_participant* peer : ko_participants(ctx->group_call)) {
        if (participant_is_connected(peer) && !peer->info.is_self)
            devices[count++] = peer->device.jid;
    }

    pj_status_t result = PJ_SUCCESS;
    // If a record held 4 destinations, 10 peers would take three messages with 4, 4 and 2. A
    // failed message does not hold back the next ones; the last failure is returned. Without peers
    // nothing is sent, and that is a success.
    for (size_t first = 0; first < count;) {
        rekey_message message;
        message_target_jid(ctx, kCallMessageReKey, &message);
        fill_key(ctx, &message);
        message.destination_count = std::min(count - first, std::size(message.destinations));
        std::copy_n(devices + first, message.destination_count, message.destinations);
        first += message.destination_count;
        PJ_LOG(3, SENDER, "make_and_send_rekey_fanout_msg to %zu peers, transaction id: %d, ver: %d, len: %zu",
               message.destination_count, message.transaction_id, message.e2e_key_version, message.e2e_key_length);
        if (const pj_status_t status = send_and_wipe(ctx, &message); status != PJ_SUCCESS)
            result = status;
    }
    return result;
}

}  // namespace

pj_status_t make_and_send_rekey_msg(ko_call_ctx* ctx, int32_t transaction_id)
{
    ko_system_context_stream_mutex_is_held();
    if (transaction_id < 0 || call_count_connected_participants(ctx) < 2 ||
        !participant_is_connected(call_get_self(ctx)))
        return pj_invalid_arg(PJ_EBUG);

    uint8_t key[KO_E2E_KEY_SIZE];
    pj_status_t status = generate_raw_e2e_keys(key);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "make_and_send_rekey_msg: Failed to generate raw E2E keys, error %d", status);
        return status;
    }
    // Installed here before anybody is told: if this fails, no peer gets a key that this side does
    // not use, and the old transaction id stays.
    status = call_update_participant_keys(ctx, key, sizeof key, KO_E2E_KEY_VERSION);
    pj_wipe(key, sizeof key);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "make_and_send_rekey_msg: Failed to call_update_participant_keys, error %d", status);
        return status;
    }
    // Has to precede the sending, as fill_key copies the id from here.
    ctx->key.transaction_id = transaction_id;
    if (ctx->voip_params->rekey_fanout_format)
        return make_and_send_rekey_fanout_msg(ctx);

    for (const ko_call_participant* participant : ko_participants(ctx->group_call)) {
        status = make_and_send_rekey_msg_to_peer(ctx, participant, 0);
        // This user and unconnected participants come back as PJ_EIGNORED, which is expected.
        // Other failures are only logged, so one peer cannot keep the key from the rest.
        if (status != PJ_SUCCESS && status != PJ_EIGNORED)
            PJ_LOG(3, SENDER, "make_and_send_rekey_msg: Failed sending rekey message to %s", participant->log_text);
    }
    return PJ_SUCCESS;
}

pj_status_t make_and_send_rekey_msg_to_peer(ko_call_ctx* ctx, const ko_call_participant* peer, uint8_t retry_count)
{
    // A key length of 0 means that there is no key to send yet.
    if (!participant_is_connected(peer) || peer->info.is_self || retry_count > MAX_RETRIES || ctx->key.length == 0)
        return PJ_EIGNORED;

    rekey_message message;
    message_target_jid(ctx, kCallMessageReKey, &message, peer->info.device_raw_jid);
    fill_key(ctx, &message);
    message.retry_count = retry_count;
    PJ_LOG(4, SENDER, "make_and_send_rekey_msg to %s, transaction id: %d, retry: %d, ver: %d, len: %zu", peer->log_text,
           message.transaction_id, retry_count, message.e2e_key_version, message.e2e_key_length);
    return send_and_wipe(ctx, &message);
}
