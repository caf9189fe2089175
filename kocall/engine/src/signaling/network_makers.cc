/// Makes the messages about relays, transports and the network.

#include <span>

#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_network.h>

#include "records/message_records.h"
#include "signaling/message_fields.h"
#include "signaling/message_makers.h"
#include "stanzas/outgoing_stanza.h"
#include "state/group_call.h"

namespace {

constexpr char SENDER[] = "ko_call_signaling";

/// The network that this side is in, and how it sends.
transport_message describe_network(const ko_call_ctx* ctx)
{
    // No candidates are filled in here. The callers add them, or send the message as it is when
    // only the medium and the protocol are to be told.
    transport_message message;
    message_target_jid(ctx, kCallMessageTransport, &message);
    message.network_medium = get_network_medium_of_interface(ctx);
    // With the parameter off, the protocol keeps the value it was constructed with, and the
    // current one is not looked up.
    if (ctx->voip_params->re.enable_transport_protocol_attribute)
        message.protocol = get_call_network(ctx->media).protocol;
    return message;
}

// A failed send is both reported as an event and returned, so the callers pass the status on
// without reporting it again.
pj_status_t send_transport(ko_call_ctx* ctx, const transport_message& message)
{
    const pj_status_t status = ko_call_send_signaling_message(ctx, message);
    if (status != PJ_SUCCESS)
        ko_call_send_event<KO_EVENT_CANDIDATES_SEND_FAILED>(ctx);
    return status;
}

}  // namespace

pj_status_t make_and_send_transport_msg(ko_call_ctx* ctx)
{
    // A group call has no path between two peers to describe. This counts as success, so callers
    // need not check the kind of call first.
    if (ctx->group.is_group_call)
        return PJ_SUCCESS;

    transport_message message = describe_network(ctx);
    get_local_candidates(ctx, &message.candidates);
    PJ_LOG(4, SENDER, "Sending all local candidates, count: %d", message.candidates.count);
    return send_transport(ctx, message);
}

pj_status_t make_and_send_transport_protocol_msg(ko_call_ctx* ctx)
{
    // The same rule as for the candidates: nothing is sent in a group call, and the caller sees
    // success.
    if (ctx->group.is_group_call)
        return PJ_SUCCESS;

    const transport_message message = describe_network(ctx);
    PJ_LOG(3, SENDER, "Sending peer transport protocol, protocol: %d", message.protocol);
    return send_transport(ctx, message);
}

pj_status_t make_and_send_reflexive_candidate_msg(ko_call_ctx* ctx, const ko_candidate& candidate)
{
    // The order of the two checks shows in the result: a group call with P2P disabled gives
    // success, and one with P2P enabled gives an error.
    if (is_p2p_disabled(ctx))
        return PJ_SUCCESS;
    if (ctx->group.is_group_call)
        return pj_invalid_arg();

    transport_message message = describe_network(ctx);
    // Exactly one candidate is sent, with its own priority. An address, port or priority that is
    // not zero keeps the peer from taking the message for a probe.
    message.candidates.count = 1;
    message.candidates.entries[0] = {signaling_address_of(candidate.address), candidate.priority,
                                     candidate.is_port_predicting};
    // The port is kept in network byte order, so it is swapped for the log only; the message
    // carries it as it is.
    PJ_LOG(3, SENDER, "Sending reflexive transport candidate (0x%x:%d)", message.candidates.entries[0].address.ipv4,
           pj_ntohs(message.candidates.entries[0].address.port));
    return send_transport(ctx, message);
}

// This does not use describe_network, because the probe tells no real medium or protocol. The
// handler on the other side knows it by its single empty entry, answers it and takes over no
// candidate. Unlike the other makers, it doesn't look at the kind of call.
pj_status_t make_and_send_signaling_probe(ko_call_ctx* ctx)
{
    transport_message message;
    message_target_jid(ctx, kCallMessageTransport, &message);
    message.candidates.count = 1;  // an empty one
    message.network_medium = kNetworkMediumNone;
    PJ_LOG(3, SENDER, "Send signaling network probe");
    return send_transport(ctx, message);
}

pj_status_t make_and_send_relay_latency_msg(ko_call_ctx* ctx, int32_t transaction_id,
                                            const transport_relay_latency* relays, size_t count,
                                            ko_relay_latency_reason reason)
{
    // The loop below appends one entry for each relay without a check of its own, so the upper
    // limit has to be kept here. An empty report is refused too.
    if (count == 0 || count > KO_MAX_RELAYS)
        return pj_invalid_arg();

    // Any device of a callee may answer: all of them need to know.
    const ko_call_participant* peer = ctx->group.is_group_call ? nullptr : call_get_peer_participant(ctx);
    // In a group call the peer is null and this is false. Between two it holds while nobody has
    // answered and the peer's device list is known: with a phone and a desktop ringing, both get
    // the report, and once one of them has answered, the message goes to a single target again.
    const bool to_all_devices = !ctx->group.is_created_on_server && !ctx->signaling.is_callee_device_determined &&
                                peer && peer->device_count > 0;
    const message_destinations destinations = to_all_devices ? devices_of(*peer) : message_destinations{};

    relay_latency_message message;
    // When the devices are listed one by one, the message as a whole is addressed to the user;
    // otherwise null leaves the choice of target to message_target_jid.
    message_target_jid(ctx, kCallMessageRelayLatency, &message,
                       to_all_devices ? ko_jid_get_user_jid_text(peer->user_jid)->ptr : nullptr);
    message.destinations = {destinations.count, destinations.devices};
    message.report.transaction_id = transaction_id;
    message.report.reason = reason;
    for (const transport_relay_latency& relay : std::span(relays, count)) {
        message.report.entries[message.report.count++] = {signaling_address_of(relay.address), relay.latency,
                                                          relay.tx_bitrate, relay.rx_bitrate};
        char address[PJ_SOCKADDR_STRLEN];
        // The latency field packs the milliseconds, the round and the reachability into one value.
        // It is sent as it is, and taken apart only for the log.
        const ko_relay_latency latency = ko_relay_latency_decode(relay.latency);
        PJ_LOG(4, SENDER,
               "Sending relay latency info addr=%s latency=%dms round=%d state=%d tx_bitrate=%u rx_bitrate=%u "
               "report_type=%d",
               pj_sockaddr_print(&relay.address, address, sizeof address, PJ_SOCKADDR_PRINT_PORT), latency.latency_ms,
               latency.round, latency.is_reachable, relay.tx_bitrate, relay.rx_bitrate, reason);
    }

    const pj_status_t status = ko_call_send_signaling_message(ctx, message);
    // The report is noted as told only after it was sent. After a failure the note stays as it
    // was, and the application gets an event.
    if (status != PJ_SUCCESS)
        ko_call_send_event<KO_EVENT_RELAY_LATENCY_SEND_FAILED>(ctx);
    else
        note_relay_latencies_told(&ctx->context);
    return status;
}
