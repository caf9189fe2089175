/// What peers and the service tell about the network path, and the end that a peer makes.

#include <algorithm>

#include <ko/call_events.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_network.h>
#include <pjmedia/history_hints.h>

#include "signaling/app_events.h"
#include "signaling/call_end.h"
#include "signaling/message_handlers.h"
#include "signaling/transport_setup.h"
#include "state/call_outcome.h"

namespace {

constexpr char SENDER[] = "ko_call_signaling";

// The precision of "%.*s" is read as an int, so the size is narrowed here before it goes through
// the variable arguments of the log call.
int shown_length(std::string_view text)
{
    return static_cast<int>(text.size());
}

/// One empty candidate: the peer only shows that it is there.
bool is_probe(const signaling_candidate_list& candidates)
{
    const signaling_candidate& first = candidates.entries[0];
    // This recognises what make_and_send_signaling_probe sends: a count of 1 with an entry that
    // was left empty. A list with count 0 is no probe, and neither is a single entry that carries
    // just a port or a priority; both go on as ordinary candidates.
    return candidates.count == 1 && first.address.ipv4 == 0 && first.address.port == 0 && first.priority == 0 &&
           !first.is_port_predicting && std::ranges::all_of(first.address.ipv6, [](uint8_t byte) { return byte == 0; });
}

// The family comes from the call and not from the message, because the message has an IPv4 and an
// IPv6 field but one port for both. Only the field of the chosen family is filled, and the port is
// copied as it came, without a change of byte order.
pj_sockaddr relay_address_of(const signaling_address& address, uint16_t family)
{
    pj_sockaddr out;
    out.family = family;
    out.port = address.port;
    if (family == PJ_AF_INET)
        out.ipv4 = address.ipv4;
    else
        std::ranges::copy(address.ipv6, out.ipv6);
    return out;
}

}  // namespace

pj_status_t handle_terminate(ko_call_ctx* ctx, const terminate_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE Terminate call_id: %s (reason: %s)", message.call_id, message.reason);
    // Either sign is enough: the call is active, or the device that speaks for the callee is
    // already known.
    const bool has_answered = ctx->state == kCallStateCallActive || ctx->signaling.is_callee_device_determined;
    if (ctx->is_caller && !has_answered && message.target_device_jid) {
        // Until somebody has answered, a companion device speaks for itself alone. When a desktop
        // declines while the phone still rings, the call goes on, and the message counts as
        // handled.
        if (!ko_jid_device_is_primary(message.target_device_jid)) {
            PJ_LOG(3, SENDER, "handle_terminate: ignoring terminate from companion device");
            return PJ_SUCCESS;
        }
        // The primary device speaks for the callee, so it is settled as the callee's device before
        // the end is worked out.
        caller_determine_callee_device_jid(ctx, message.target_device_jid, kCallMessageTerminate);
    }
    // Whoever is rejoining a call that can still be joined must not be thrown out by the end of
    // the earlier stay. A terminate that is not joinable goes on and ends the call in this state
    // too.
    if (message.is_joinable && ctx->state == kCallStateRejoining) {
        PJ_LOG(3, SENDER, "handle_terminate: ignoring joinable terminate in rejoining state");
        return PJ_EIGNORED;
    }

    // The reason goes in before the event is sent and before the end reason is compared below, so
    // both see the outcome of this message.
    terminate_reason_apply(ctx, message.reason);
    // The call stays joinable only if it was so before and the message agrees; a terminate can't
    // make a call joinable that was not.
    set_call_joinable(ctx, ctx->group.is_joinable && message.is_joinable, false, nullptr);
    // The application may end the call while it handles the event. The watch is set up before
    // that, so that nothing below ends the call a second time or works on another one.
    const ko_call_watch call(ctx);
    ko_call_send_event<KO_EVENT_CALL_TERMINATE_RECEIVED>(ctx);
    if (call.is_over())
        return PJ_SUCCESS;

    // Somebody took this user out of the call: the application decides what follows.
    if (ctx->link.token[0] && ctx->app_settings.enable_removal &&
        ctx->outcome.end_reason == kCallEndReasonUserRemoved) {
        if (!ctx->identities.self_user)
            return pj_invalid_arg(PJ_EBUG);
        if (!message.target_jid)
            return pj_invalid_arg();
        const std::string_view self = ko_jid_get_redacted(ctx->identities.self_user);
        const std::string_view remover = ko_jid_get_redacted(message.target_jid);
        PJ_LOG(4, SENDER, "handle_terminate: %.*s has been removed by %.*s", shown_length(self), self.data(),
               shown_length(remover), remover.data());
        send_call_user_removed_event(ctx, ctx->identities.self_user, message.target_jid);
        return PJ_SUCCESS;
    }
    // Reached by an ordinary end, and also by a removal when the call has no link token or the
    // setting is off.
    end_current_call(ctx);
    return PJ_SUCCESS;
}

pj_status_t handle_transport(ko_call_ctx* ctx, const transport_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE Transport call_id: %s", message.call_id);
    if (!ctx->media.transport) {
        PJ_LOG(1, SENDER, "handle_transport: received remote candidate, but no P2P transport\n");
        return KO_ECALL_ADDR_TOO_EARLY;
    }
    // The probe has to be caught before set_remote_candidates, or its empty address would be taken
    // over as a candidate of the peer.
    if (is_probe(message.candidates)) {
        PJ_LOG(3, SENDER, "handle_transport: ignoring signaling probe stanza");
        answer_peer_probe(&ctx->context);
        return PJ_SUCCESS;
    }

    PJ_LOG(4, SENDER, "handle_transport: more remote candidates, count: %d", message.candidates.count);
    set_remote_candidates(ctx, message.candidates);
    note_peer_network(&ctx->context, message.target_jid_text, message.network_medium, message.protocol);
    // The candidates are in place by now, so a failure here is logged and the message still counts
    // as handled.
    const pj_status_t status = maybe_process_history_based_bwe(&ctx->context);
    if (status != PJ_SUCCESS)
        PJ_LOG(3, SENDER, "maybe_process_history_based_bwe failed, status: %d", status);
    return PJ_SUCCESS;
}

pj_status_t handle_relay_latency(ko_call_ctx* ctx, const relay_latency_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE RelayLatency call_id: %s", message.call_id);
    if (!ctx->media.transport) {
        PJ_LOG(1, SENDER, "handle_relay_latency: received relay latency info, but no P2P transport\n");
        return KO_ECALL_ADDR_TOO_EARLY;
    }
    // Latencies that are not wanted are dropped with success: the message was in order and the
    // sender gets no error.
    if (ignores_peer_latencies(&ctx->context))
        return PJ_SUCCESS;
    PJ_LOG(4, SENDER, "handle_relay_latency: relay latency info from peer, is caller: %d, count: %d", ctx->is_caller,
           message.report.count);
    set_peer_relay_latencies(ctx, message.target_jid_text, message.report);
    return PJ_SUCCESS;
}

pj_status_t handle_call_relay(ko_call_ctx* ctx, const call_relay_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE CallRelay call_id: %s", message.call_id);
    if (!ctx->media.transport) {
        PJ_LOG(1, SENDER, "handle_call_relay: received call relay info, but haven't set up transport");
        return KO_ECALL_ADDR_TOO_EARLY;
    }
    // The id in the message and the id of the relays that the call holds are handed over together,
    // so that the election can be compared with the relay list it refers to.
    return use_elected_relay(&ctx->context, relay_address_of(message.address, ctx->media.relay_address_family),
                             message.transaction_id, ctx->relays.transaction_id);
}
