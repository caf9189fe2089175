/// The way of a message that goes out, from its record to the application.

#include "outgoing_stanza.h"

#include <utility>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>

#include "element_readers.h"
#include "message_header.h"
#include "state/call_outcome.h"
#include "state/engine_state.h"

namespace {

/// A stanza in a pool of its own. At the end of the scope both go, and with them the keys of the message, unless the
/// pool was handed over.
struct outgoing_stanza {
    pj_pool_t* pool = nullptr;
    ko_xmpp_element* root = nullptr;

    outgoing_stanza() { pool = pj_pool_create(ko_call_engine().pool_factory, "voip_signaling_outgoing_xml", 512, 512); }
    // The wipe must come before the release, as the elements lie in the pool. After a handover the
    // pool is null, so both steps are skipped and the stanza belongs to the callback's side.
    ~outgoing_stanza()
    {
        if (pool && root)
            ko_xmpp_element_wipe_data(root);
        pj_pool_safe_release(&pool);
    }
    outgoing_stanza(const outgoing_stanza&) = delete;
    outgoing_stanza& operator=(const outgoing_stanza&) = delete;
};

}  // namespace

pj_status_t send_signaling_message(const ko_call_callbacks& callbacks, const call_message_header* message,
                                   size_t length)
{
    // The length must cover at least the header, because type, call id and target are read here
    // through the header alone.
    if (!message || length < sizeof *message || !callbacks.signaling)
        return pj_invalid_arg(PJ_EBUG);

    const char* name = call_message_type_name(message->type);
    outgoing_stanza stanza;
    if (!stanza.pool) {
        PJ_LOG(1, SENDER, "send_signaling_message: failed to create mempool for type %s", name);
        return PJ_ENOMEM;
    }
    pj_status_t status = build_message_stanza(stanza.pool, message, length, &stanza.root);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "send_signaling_message: failed to create xml %s with error code %d", name, status);
        return status;
    }

    const ko_jid* target = nullptr;
    // The target is made in the stanza's pool, so it lives as long as the stanza, also when the
    // pool is handed over.
    status = ko_jid_create_from_raw(stanza.pool, &target, field_text(message->target_jid_text));
    if (status == PJ_SUCCESS) {
        // Ownership moves before the call, so the pool is not released here even if the callback
        // fails. Without a handover the callback gets a null pool, and stanza and target are gone
        // once this function returns.
        pj_pool_t* handed_over = callbacks.signaling_takes_pool ? std::exchange(stanza.pool, nullptr) : nullptr;
        status = callbacks.signaling(handed_over, message->call_id, target, stanza.root, callbacks.signaling_user_data);
    }
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "send_signaling_message: failed to send xml %s with error code %d", name, status);
        // The callback's own code shows up just in the log. Errors from building the stanza are
        // returned unchanged above.
        return PJ_EUNKNOWN;
    }
    log_message("[VOIP STACK] SEND", *message, "to");
    return PJ_SUCCESS;
}

pj_status_t ko_call_send_signaling_message(ko_call_ctx* ctx, const call_message_header* message, size_t length)
{
    if (!ctx || !message || length == 0)
        return pj_invalid_arg(PJ_EBUG);
    // Stays 0 when the message belongs to another call than the one in the context, so a refusal
    // of this call doesn't hold back an answer to that one.
    uint32_t nack_code = 0;
    {
        // Other calls are still answered.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        if (std::string_view(message->call_id) == ctx->identities.call_id)
            nack_code = ctx->outcome.offer_nack_code;
    }
    // The lock is released by now, so the signaling callback is not run under the lock taken here.
    if (offer_nack_blocks_sending(nack_code) && message->type != kCallMessageTerminate) {
        PJ_LOG(1, SENDER,
               "do not send any call stanza (except terminate) after complete call offer nack is received with error "
               "code %u",
               nack_code);
        return PJ_SUCCESS;
    }
    return send_signaling_message(ko_call_engine().callbacks, message, length);
}
