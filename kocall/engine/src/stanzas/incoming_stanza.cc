/// The way of a stanza that comes in, from the application to its record.

#include "incoming_stanza.h"

#include <ko/call_ctx.h>
#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>

#include "element_readers.h"
#include "message_header.h"
#include "received_message.h"
#include "signaling/message_dispatch.h"

namespace {

/// Tags are exact. kCallMessageNone when none of that name arrives in that way.
call_message_type find_message_type(call_message_arrival arrival, std::string_view tag)
{
// The list of messages expands to one test for each entry, and the first match returns. Way and
// tag must both agree, so a tag that is listed only as a message isn't found when it arrives as a
// receipt.
#define KO_CALL_MESSAGE(value, constant, name, own_tag, is_sent, own_arrival, record) \
    if (arrival == own_arrival && tag == own_tag)                                     \
        return constant;
#include <ko/call_messages.def>
#undef KO_CALL_MESSAGE
    return kCallMessageNone;
}

// The last step of all four handlers. They come here only after the record was read in full, so a
// refused stanza leaves no RECV line.
pj_status_t dispatch(ko_call_ctx* ctx, const received_message& message)
{
    log_message("[VOIP STACK] RECV", *message.header(), "from");
    return dispatch_incoming_message(ctx, message.header(), message.length());
}

}  // namespace

pj_status_t handle_incoming_xmpp_offer(ko_call_ctx* ctx, const ko_xmpp_msg_args* args, const ko_xmpp_offer_extra* extra)
{
    // The extra is required here, unlike the other handlers' arguments, because it is copied into
    // the record without a further check.
    if (!ctx || !args || !args->payload || !extra)
        return pj_invalid_arg();

    received_message message("voip_signaling_incoming_offer");
    // The pool is checked before anything is made from it; the record and its JIDs both come from
    // there.
    if (!message.pool()) {
        PJ_LOG(1, SENDER, "handle_incoming_xmpp_offer: cannot allocate pool for offer");
        return PJ_ENOMEM;
    }
    auto* offer = message.make<offer_message>();
    if (!offer) {
        PJ_LOG(1, SENDER, "handle_incoming_xmpp_offer: cannot allocate offer from the pool");
        return PJ_ENOMEM;
    }
    // The true asks for the call's key to be read as well, since this offer is going to be
    // handled.
    if (const pj_status_t status = convert_xmpp_offer_to_msg(message.pool(), args, true, offer); status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "handle_incoming_xmpp_offer failed to parse offer, status=%d", status);
        return status;
    }

    offer->extra = *extra;
    // This has to follow the conversion, which reads the offer's own fields. An offer that is
    // deferred but not joinable, or joinable but not deferred, keeps its elapsed time; one that is
    // both starts from 0.
    if (extra->is_deferred && offer->is_joinable) {
        offer->is_deferred_joinable = true;
        offer->elapsed_msec = 0;
    }
    return dispatch(ctx, message);
}

// The type is looked up before a pool is made, so an unknown tag costs no allocation. The type
// then selects the reader and the record in convert_xmpp_msg_to_msg.
pj_status_t handle_incoming_xmpp_msg(ko_call_ctx* ctx, const ko_xmpp_msg_args* args)
{
    if (!ctx || !args || !args->payload)
        return pj_invalid_arg();

    const char* tag = args->payload->tag.ptr;
    const call_message_type type = find_message_type(kArrivesAsMessage, tag);
    if (type == kCallMessageNone) {
        PJ_LOG(1, SENDER, "handle_incoming_xmpp_msg: msg tag %s not supported", tag);
        return PJ_ENOTSUP;
    }
    received_message message("voip_signaling_incoming_xmpp");
    if (!message.pool()) {
        PJ_LOG(1, SENDER, "handle_incoming_xmpp_msg: cannot allocate pool for %s", tag);
        return PJ_ENOMEM;
    }
    if (const pj_status_t status = convert_xmpp_msg_to_msg(*args, type, &message); status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "handle_incoming_xmpp_msg: convert_xmpp_msg_to_msg returns error %d for tag %s", status, tag);
        return status;
    }
    return dispatch(ctx, message);
}

pj_status_t handle_incoming_xmpp_receipt(ko_call_ctx* ctx, const ko_xmpp_msg_args* args)
{
    if (!ctx || !args || !args->payload)
        return pj_invalid_arg();

    const char* tag = args->payload->tag.ptr;
    const call_message_type type = find_message_type(kArrivesAsReceipt, tag);
    // An unknown receipt succeeds without being dispatched, whereas an unknown message gives
    // PJ_ENOTSUP.
    if (type == kCallMessageNone)
        return PJ_SUCCESS;

    received_message message("voip_signaling_incoming_receipt");
    if (!message.pool()) {
        PJ_LOG(1, SENDER, "handle_incoming_xmpp_receipt: cannot allocate pool for %s", tag);
        return PJ_ENOMEM;
    }
    if (const pj_status_t status = convert_xmpp_receipt_to_msg(*args, type, &message); status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "handle_incoming_xmpp_receipt: returns error %d for %s", status, tag);
        return status;
    }
    return dispatch(ctx, message);
}

pj_status_t handle_incoming_xmpp_ack(ko_call_ctx* ctx, const ko_xmpp_ack_args* args)
{
    // A text that takes up its whole field has no terminator. The type needs one, as it is
    // compared and logged as a C string below. The JID's text is checked only when there is no
    // peer_jid, since it is read only then.
    if (!ctx || !args || !args->ack || field_text(args->type).size() == sizeof args->type ||
        (!args->peer_jid && field_text(args->peer_jid_text).size() == sizeof args->peer_jid_text))
        return pj_invalid_arg();

    ko_system_context_lock_call_info_mutex();
    // The time is noted before the type is looked up, so even an ack that nobody acts on counts as
    // a sign from the server. The lock covers just this write and is released before the ack is
    // read.
    ctx->times.last_ack = pj_now();
    ko_system_context_unlock_call_info_mutex();

    const call_message_type type = find_message_type(kArrivesAsAck, args->type);
    if (type == kCallMessageNone)
        return PJ_SUCCESS;

    received_message message("voip_signaling_incoming_ack");
    if (!message.pool()) {
        PJ_LOG(1, SENDER, "handle_incoming_xmpp_ack: cannot allocate pool for %s", args->type);
        return PJ_ENOMEM;
    }
    const pj_status_t status = convert_xmpp_ack_to_msg(*args, type, &message);
    // The conversion may decide that an ack needs no action. That is a success for the caller, but
    // nothing is dispatched.
    if (status == PJ_EIGNORED) {
        PJ_LOG(3, SENDER, "handle_incoming_xmpp_ack: %s is ignored", args->type);
        return PJ_SUCCESS;
    }
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "handle_incoming_xmpp_ack: returns error %d for %s", status, args->type);
        return status;
    }
    return dispatch(ctx, message);
}

// A receipt is read into a bare header, because only its type, call, sender and creator are taken
// from it.
pj_status_t convert_xmpp_receipt_to_msg(const ko_xmpp_msg_args& args, call_message_type type, received_message* out)
{
    const xmpp_node stanza = args.payload;
    const std::string_view call_id = stanza.text("call-id");
    // The call-id is required, and checking it first means that no record is made for a receipt
    // that can't be matched to a call.
    if (call_id.empty()) {
        refuse("handle_incoming_xmpp_receipt: empty call-id");
        return PJ_EINVAL;
    }
    auto* message = out->make<call_message_header>();
    if (!message)
        return PJ_ENOMEM;
    if (!call_message_header_init_from_jid(out->pool(), message, type, call_id, field_text(args.peer_jid_text),
                                           args.peer_jid, stanza.text("call-creator"))) {
        // The result of refuse is dropped here, as it is there for the log line; the status tells
        // the caller.
        refuse("handle_incoming_xmpp_receipt: failed to fill common header");
        return PJ_EINVAL;
    }
    return PJ_SUCCESS;
}
