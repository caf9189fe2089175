/// Starts the network transport, and answers what it reports.

#include "signaling/transport_events.h"

#include <algorithm>
#include <span>

#include <ko/net.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/media_context.h>
#include <pjmedia/transport_splitter.h>

#include "signaling/message_fields.h"
#include "state/call_outcome.h"
#include "state/call_terms.h"
#include "state/group_call.h"
#include "state/network_restart.h"

namespace {

// Creates the peer-to-peer transport of a call and passes on to it what signaling learns later:
// relays, peer devices, options, latencies, candidates and keys. The functions share
// ctx->media.transport, which create_p2p_transport fills in; until then some return quietly and
// others answer with an invalid argument. Peer devices are gathered anew from the participants
// whenever the relay info is updated, so a change among the participants needs another update. A
// switch of the address family runs that same update before it restarts the network.
constexpr char SENDER[] = "ko_call_signaling";
constexpr uint32_t BANDWIDTH_STEP = 8000;  ///< bits per second

/// The devices that media go to and come from, as many as the transport takes.
struct peer_devices {
    static constexpr size_t MOST = 31;
    // Only the first `count` entries are filled, so readers must stop there.
    transport_peer_info infos[MOST];
    // Kept beside `infos` because ko_transport_set_connected_peers takes the texts alone; entry i
    // of both arrays describes the same device.
    const char* jid_texts[MOST] = {};
    size_t count = 0;

    // A device without a jid is dropped, and so is one that comes when the list is full. The
    // caller isn't told, so the order of the calls decides who is kept.
    void add(const device_info& device)
    {
        if (count == MOST || !device.jid)
            return;
        jid_texts[count] = ko_jid_get_user_jid_text(device.jid)->ptr;
        infos[count] = {jid_texts[count], device.pid, device.ssrcs};
        count++;
    }
};

// Adds the participants other than the user who are in the call and whose connected state equals
// `connected`. In a group created on the server each of them counts as one device. Otherwise each
// listed device is added, and `device` is used when the list is empty.
void add_devices(const ko_call_ctx* ctx, bool connected, peer_devices* peers)
{
    const bool is_on_server = ctx->group.is_created_on_server;
    for (const ko_call_participant* participant : ko_participants(ctx->group_call)) {
        if (participant == ctx->group_call->self || !participant_is_in_call(participant) ||
            participant_is_connected(participant) != connected)
            continue;
        if (is_on_server || participant->device_count == 0)
            peers->add(participant->device);
        else
            for (const device_info& device : std::span(participant->devices, participant->device_count))
                peers->add(device);
    }
}

/// Those who can be heard already come first.
peer_devices collect_peer_devices(const ko_call_ctx* ctx)
{
    peer_devices peers;
    add_devices(ctx, true, &peers);
    // The order matters when the list overflows: with 20 connected devices and 15 others, the
    // others get the 11 places left. For a group created on the server, participants who aren't
    // connected are left out altogether.
    if (!ctx->group.is_created_on_server)
        add_devices(ctx, false, &peers);
    return peers;
}

// A port other than 0 is the sign that an endpoint has an address of the family. A family other
// than PJ_AF_INET6 is looked up as IPv4.
bool has_relay_of_family(const relay_list& list, uint16_t family)
{
    return std::ranges::any_of(std::span(list.entries, list.count), [family](const relay_entry& relay) {
        return std::ranges::any_of(relay.endpoints, [family](const relay_endpoint& endpoint) {
            return (family == PJ_AF_INET6 ? endpoint.ipv6_port : endpoint.ipv4_port) != 0;
        });
    });
}

/// The caller doesn't know the user, and may not send anything before the call is accepted.
bool must_discard_early_packets(const ko_call_ctx* ctx)
{
    // Without a received offer nothing is discarded, since the contact flag comes with the offer.
    const offer_message* offer = ctx->signaling.received_offer;
    return !ctx->is_caller && offer && offer->extra.caller_not_in_contacts != 0 &&
           ctx->voip_params.media.tp.discard_peer_packets_for_non_contact;
}

}  // namespace

pj_status_t create_p2p_transport(ko_call_ctx* ctx)
{
    PJ_LOG(4, SENDER, "create_p2p_transport start");
    auto* context = pj_pool_new<ko_system_context>(ctx->pool, ctx);
    if (!context)
        return PJ_ENOMEM;

    // `ctx` comes back to transport_p2p_cb as its user data, so it has to outlive the transport.
    const transport_p2p_setting setting = {
        .endpoint = ko_global_media_context_get_endpt(),
        .callback = transport_p2p_cb,
        .callback_user_data = ctx,
        .initial_bwe_callback = ko_init_bwe_cb,
        .one_side_bwe_callback = ko_one_side_init_bwe_cb2,
        .system_context = context,
        .payload_types = ctx->network.webrtc_payload_types,
        .is_caller = ctx->is_caller,
        .call_start = ctx->times.call_start,
    };
    const pj_status_t status = ko_transport_p2p_create(setting, &ctx->media.transport);
    if (status == PJ_SUCCESS) {
        PJ_LOG(4, SENDER, "create_p2p_transport success");
        return status;
    }
    PJ_LOG(1, SENDER, "ko_transport_p2p_create error: %d", status);
    report_setup_failure(ctx, KO_SETUP_ERROR_P2P_TRANSPORT_CREATE_FAILED, KO_EVENT_P2P_TRANSPORT_CREATE_FAILED);
    return status;
}

// Passes ctx->media.transport on without a check, so the transport has to exist;
// switch_call_ip_version looks for it before it calls this.
pj_status_t update_transport_relay_info(ko_call_ctx* ctx)
{
    PJ_LOG(4, SENDER, "update_transport_relay_info");
    const peer_devices peers = collect_peer_devices(ctx);
    const ko_hbh_keys& hbh = ctx->media.hbh_keys;
    // A key or salt of length 0 is passed as null, so that an unset buffer isn't taken for key
    // material.
    const transport_relay_info info = {
        .access = &ctx->relays,
        .peers = peers.infos,
        .peer_count = peers.count,
        .hbh_master_key = hbh.master_key_len > 0 ? hbh.master_key : nullptr,
        .hbh_master_salt = hbh.master_salt_len > 0 ? hbh.master_salt : nullptr,
    };
    const pj_status_t status = ko_transport_set_relay_info(ctx->media.transport, info);

    // Which of the callee's devices answers is not known yet.
    const bool is_callee_open = ctx->is_caller && !call_is_group(ctx) && ctx->relays.transaction_id < 1;
    // For a caller in a one-to-one call with transaction id 0, the peers go out with the relay
    // info but are not named as connected; from 1 on they are. A callee names them at once.
    if (!is_callee_open)
        ko_transport_set_connected_peers(ctx->media.transport, peers.jid_texts, peers.count, false);
    return status;
}

// Has no effect before the transport exists, so it has to be called again after
// create_p2p_transport.
void apply_transport_options(ko_call_ctx* ctx)
{
    if (!ctx->media.transport)
        return;
    const ko_voip_params& params = ctx->voip_params;
    transport_p2p_options options = {params.media.tp,
                                     params.re,
                                     params.xor_cipher,
                                     params.media.sfu,
                                     params.media.rc.early_rtt_computation,
                                     params.media.reconnecting_context.max_p2p_failover_attempts};
    // These two depend on the call as well as on the parameters, so they replace the copied
    // values. The changes stay in `options`; ctx->voip_params keeps what it had.
    options.tp.disable_p2p_transport = is_p2p_disabled(ctx);
    options.tp.discard_peer_packets_for_non_contact = must_discard_early_packets(ctx);
    ko_transport_p2p_apply_options(ctx->media.transport, options);
    if (ctx->media.transport_splitter)
        pjmedia_transport_splitter_update_config(ctx->media.transport_splitter, params.media.transport_splitter);
}

pj_status_t switch_call_ip_version(ko_call_ctx* ctx, bool restart)
{
    const uint16_t family = ko_other_addr_family(ctx->media.relay_address_family);
    // The host and at least one relay must both have the other family. Nothing has been changed at
    // this point, so a refused switch leaves the call on its present family.
    if (!ko_addr_family_is_available(family) || !has_relay_of_family(ctx->relays.relays, family)) {
        PJ_LOG(4, SENDER, "cannot switch to %s: not available", ko_addr_family_name(family));
        return PJ_ENOTFOUND;
    }
    PJ_LOG(4, SENDER, "Switching to using %s", ko_addr_family_name(family));
    ctx->media.relay_address_family = family;
    // Without a transport only the choice above is stored. With one, the family is set first, so
    // the relay info that follows arrives under the new one.
    if (ctx->media.transport) {
        ko_transport_set_relay_address_family(ctx->media.transport, family);
        update_transport_relay_info(ctx);
    }
    if (restart)
        ko_call_restart_network(ctx);
    return PJ_SUCCESS;
}

// A report goes one of two ways: as the peer's initial bandwidth, or as latencies of the relays.
// One that goes the first way doesn't reach set_remote_relay_latencies.
pj_status_t set_peer_relay_latencies(ko_call_ctx* ctx, const char* sender_jid_text, const relay_latency_report& report)
{
    transport_p2p* transport = ctx->media.transport;
    // The limit on the count protects `relays` below, which has KO_MAX_RELAYS places.
    if (!transport || report.count > KO_MAX_RELAYS)
        return pj_invalid_arg(PJ_EBUG);

    const std::span entries(report.entries, report.count);
    // The first entry with a bandwidth in either direction is used, and later ones are not looked
    // at. An empty report finds none and goes on as a latency report without entries.
    const auto measured = std::ranges::find_if(entries, [](const relay_latency_entry& entry) {
        return entry.uplink_bandwidth != 0 || entry.downlink_bandwidth != 0;
    });
    if (measured != entries.end() && ctx->voip_params.media.init_bwe.enable_one_side_mode && !call_is_group(ctx)) {
        // A caller compares the sender with the peer device it knows, while a callee takes the
        // sender as active without a comparison. On the caller's side sender_jid_text must not be
        // null, because string_view reads it.
        const bool is_active_device =
            !ctx->is_caller || std::string_view(sender_jid_text) == ctx->identities.peer_device_jid_text;
        // Bandwidths are passed on in whole steps and the remainder is dropped: 1200000 becomes
        // 150, and 7999 becomes 0.
        return ko_one_side_bwe_set_peer_initial_bandwidth(
            ko_transport_get_one_side_bwe(transport), ctx->media.sender_bwe[0], sender_jid_text,
            measured->uplink_bandwidth / BANDWIDTH_STEP, measured->downlink_bandwidth / BANDWIDTH_STEP,
            is_active_device);
    }

    transport_relay_latency relays[KO_MAX_RELAYS];
    std::ranges::transform(entries, relays, [](const relay_latency_entry& entry) {
        return transport_relay_latency{sockaddr_of(entry.address), entry.latency, entry.uplink_bandwidth,
                                       entry.downlink_bandwidth};
    });
    return set_remote_relay_latencies(transport, sender_jid_text, report.transaction_id, relays, report.count);
}

pj_status_t set_remote_candidates(ko_call_ctx* ctx, const signaling_candidate_list& list)
{
    PJ_LOG(3, SENDER, "set_remote_candidates count: %d", list.count);
    // Comes before the check of the transport, so an empty list succeeds even when there is none.
    if (list.count == 0)
        return PJ_SUCCESS;
    if (!ctx->media.transport)
        return pj_invalid_arg(PJ_EBUG);

    // `count` runs apart from the position in the list, so skipped candidates leave no gaps: if
    // the second of three is skipped, the first and third land in places 0 and 1. Entries beyond
    // KO_MAX_CANDIDATES are ignored.
    ko_candidate candidates[KO_MAX_CANDIDATES];
    size_t count = 0;
    for (const signaling_candidate& candidate :
         std::span(list.entries).first(std::min<size_t>(list.count, KO_MAX_CANDIDATES))) {
        const pj_sockaddr address = sockaddr_of(candidate.address);
        // One that could not be read, or by which the peer would have this machine's own programs asked
        if (!pj_sockaddr_has_addr(&address) || ko_sockaddr_is_loopback(&address))
            continue;
        if (candidate.is_port_predicting) {
            char text[PJ_SOCKADDR_STRLEN];
            PJ_LOG(3, SENDER, "PORT PREDICTING: port predicting enabled for cand %s",
                   pj_sockaddr_print(&address, text, sizeof text, PJ_SOCKADDR_PRINT_PORT));
        }
        candidates[count++] = {address, candidate.priority, candidate.is_port_predicting};
    }
    return ko_transport_p2p_add_remote_candidates(ctx->media.transport, candidates, count);
}

void take_peer_network_medium(ko_call_ctx* ctx, const char* jid_text, ko_network_medium medium)
{
    // The global context is touched only when the transport takes the event; a report that it
    // turns down isn't counted as a change of network.
    if (!ctx->media.transport || !ko_transport_handle_peer_network_medium_event(ctx->media.transport, jid_text, medium))
        return;
    ko_global_media_context_set_peer_network_medium(medium);
    ko_global_media_context_inc_peer_network_changes();
}

pj_status_t set_transport_p2p_keys(ko_call_ctx* ctx)
{
    transport_p2p* transport = ctx->media.transport;
    if (call_is_group(ctx) || !transport)
        return PJ_SUCCESS;
    const ko_call_participant* self = call_get_self(ctx);
    const ko_call_participant* peer = call_get_peer_participant(ctx);
    // A one-to-one call that lacks either participant is an error, unlike the cases above, and it
    // is found before either key is set.
    if (!self || !peer)
        return pj_invalid_arg(PJ_EBUG);
    ko_transport_set_p2p_peer_key(transport, self->keys.p2p_key, static_cast<size_t>(self->keys.p2p_key_length));
    ko_transport_set_p2p_key(transport, peer->keys.p2p_key, static_cast<size_t>(peer->keys.p2p_key_length));
    return PJ_SUCCESS;
}
