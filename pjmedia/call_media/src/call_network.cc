/// What a call tells its network transport, and asks it.

#include <pjmedia/call_network.h>

#include <algorithm>

#include <ko/net.h>
#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/media_context.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/transport_options.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/transport_splitter.h>

#include "measured_bandwidth.h"

namespace {

// Passes what the call knows to the network transport kept in its media state, and reads back what
// the transport has learned. create_call_network fills that transport pointer, and the functions
// after it fetch the pointer anew from the context. Many of them treat a missing transport as
// nothing to do or nothing to tell, while a few answer with an error status, so check which one a
// caller relies on. The chosen relay address family lives in the media state beside the transport
// and has to stay in step with it. Relay functions come first, then those about peers, then plain
// questions that change nothing.
constexpr char SENDER[] = "ko_call_signaling";

// An endpoint counts when its port for the family is not 0. Any family other than PJ_AF_INET6 is
// looked up as IPv4. An empty list gives false.
bool has_relay_of_family(const relay_list& list, uint16_t family)
{
    return std::ranges::any_of(std::span(list.entries, list.count), [family](const relay_entry& relay) {
        return std::ranges::any_of(relay.endpoints, [family](const relay_endpoint& endpoint) {
            return (family == PJ_AF_INET6 ? endpoint.ipv6_port : endpoint.ipv4_port) != 0;
        });
    });
}

/// By which the transport tells sound from pictures: one of sound, then three of pictures. 0: the engine's own ones.
uint32_t get_payload_types(const call_media_state& media)
{
    // Fills the top byte, which has no payload type of its own in the remap table.
    constexpr uint32_t VIDEO_WITHOUT_DECODER = 0x62;
    const pjmedia_rtp_remap& types = media.pt_remap;
    // Sound sits in the lowest byte, then H.264, then VP8. With opus 120 (0x78), h264 99 (0x63)
    // and vp8 97 (0x61) the result is 0x62616378. Each type has to fit into 8 bits, or it would
    // spill into its neighbour.
    return types.enabled ? VIDEO_WITHOUT_DECODER << 24 | types.vp8_pt << 16 | types.h264_pt << 8 | types.opus_pt : 0;
}

}  // namespace

// ---- life ----

pj_status_t create_call_network(ko_system_context* context, const call_network_setting& setting)
{
    call_media_state& media = media_of(context);
    // The payload types are only a first reading: tell_network_about_call works them out again and
    // replaces them, so a remap that is settled later still reaches the transport.
    const transport_p2p_setting transport_setting = {
        .endpoint = ko_global_media_context_get_endpt(),
        .callback = setting.callback,
        .callback_user_data = context->call_ctx,
        .initial_bwe_callback = ko_init_bwe_cb,
        .one_side_bwe_callback = ko_one_side_init_bwe_cb2,
        .system_context = context,
        .payload_types = get_payload_types(media),
        .is_caller = setting.is_caller,
        .call_start = setting.call_start,
    };
    // The new transport is written straight into the media state, where the other functions here
    // look for it.
    return ko_transport_p2p_create(transport_setting, &media.transport);
}

bool limit_call_network(ko_system_context* context, const call_network_limits& limits)
{
    const call_media_state& media = media_of(context);
    if (!media.transport)
        return false;
    const ko_voip_params& params = *ko_system_context_get_voip_params(context);
    // Filled by position, so the order here has to match the order of the fields in
    // transport_p2p_options. The values are copies: the two changes to tp below do not reach the
    // parameters of the context.
    transport_p2p_options options = {params.media.tp,
                                     params.re,
                                     params.xor_cipher,
                                     params.media.sfu,
                                     params.media.rc.early_rtt_computation,
                                     params.media.reconnecting_context.max_p2p_failover_attempts};
    // These two come from the limits of this call and overrule what the parameters say, so they
    // have to be set after the copy and before the options are applied.
    options.tp.disable_p2p_transport = limits.has_no_direct_paths;
    options.tp.discard_peer_packets_for_non_contact = limits.discards_early_packets;
    ko_transport_p2p_apply_options(media.transport, options);
    if (media.transport_splitter)
        pjmedia_transport_splitter_update_config(media.transport_splitter, params.media.transport_splitter);
    // The family may have been chosen while there was no transport to tell. Handing it over here
    // brings the two together, and the result of this step is what the caller gets.
    return ko_transport_set_relay_address_family(media.transport, media.relay_address_family);
}

void tell_network_about_call(ko_system_context* context, const call_network_state& state)
{
    const call_media_state& media = media_of(context);
    if (!media.transport)
        return;
    // The estimate comes from the estimator that matches the kind of call: entry 0 for video,
    // KO_SENDER_BWE_AUDIO for sound alone.
    const ko_transport_call_state told = {
        .is_video_call = state.is_video_call,
        .is_sending_video = state.is_sending_video,
        .connected_at = state.connected_at,
        .send_estimate = sender_bwe_get_last_target(media.sender_bwe[state.is_video_call ? 0 : KO_SENDER_BWE_AUDIO]),
    };
    ko_transport_set_call_state(media.transport, told);
    ko_transport_set_payload_types(media.transport, get_payload_types(media));
}

void release_early_pictures(ko_system_context* context)
{
    // Tells the transport that the media pipeline is ready. Without a transport the call is lost,
    // not kept for later.
    if (transport_p2p* transport = media_of(context).transport)
        ko_transport_set_media_pipeline_ready(transport);
}

// ---- relays ----

pj_status_t use_relays(ko_system_context* context, const relay_access& access,
                       std::span<const transport_peer_info> peers, bool are_connected)
{
    const call_media_state& media = media_of(context);
    const ko_hbh_keys& hbh = media.hbh_keys;
    // Holds pointers to the caller's access and peers, not copies. A key or salt of length 0 is
    // passed as null, so that the transport does not take an unfilled buffer for key material.
    const transport_relay_info info = {
        .access = &access,
        .peers = peers.data(),
        .peer_count = peers.size(),
        .hbh_master_key = hbh.master_key_len > 0 ? hbh.master_key : nullptr,
        .hbh_master_salt = hbh.master_salt_len > 0 ? hbh.master_salt : nullptr,
    };
    const pj_status_t status = ko_transport_set_relay_info(media.transport, info);
    // Peers are marked one at a time, with a count of 1, because each name lies inside its own
    // transport_peer_info and not in an array of names. This happens whatever the status above
    // was, and that status is still the one returned.
    if (media.transport && are_connected)
        for (const transport_peer_info& peer : peers)
            ko_transport_set_connected_peers(media.transport, &peer.jid_text, 1, false);
    return status;
}

pj_status_t find_own_addresses(ko_system_context* context, bool has_other_family)
{
    transport_p2p* transport = media_of(context).transport;
    // Old candidates go only if the address family changed and the parameters ask for it. Clearing
    // has to come before the gathering below, which would otherwise add the new addresses to those
    // of the old network.
    if (transport && has_other_family && params_of(context).tp.clear_host_cand_on_ip_switch) {
        PJ_LOG(3, SENDER, "Clear local host candidates before gathering new addr due to ip version change");
        ko_transport_p2p_clear_local_candidates(transport);
    }
    return ko_transport_p2p_gather_local_candidates(transport);
}

pj_status_t start_relay_binds(ko_system_context* context)
{
    transport_p2p* transport = media_of(context).transport;
    // A missing transport counts as success here, unlike in use_elected_relay, which reports
    // PJ_EINVALIDOP.
    return transport ? ko_transport_p2p_start_relay_binds(transport) : PJ_SUCCESS;
}

void note_relay_connection(ko_system_context* context, pj_timestamp time, uint32_t elapsed_ms)
{
    call_media_state& media = media_of(context);
    // Set before the transport is looked at, so the media state knows of the connection even if
    // there is no transport to log the event.
    media.is_relay_connected = true;
    if (media.transport)
        ko_transport_log_ts_event(media.transport, KO_TS_RELAY_ELECTION, time, static_cast<int32_t>(elapsed_ms));
}

pj_status_t use_elected_relay(ko_system_context* context, const pj_sockaddr& relay, int32_t transaction_id,
                              int32_t expected_transaction_id)
{
    transport_p2p* transport = media_of(context).transport;
    if (!transport)
        return PJ_EINVALIDOP;
    if (expected_transaction_id < 1) {
        PJ_LOG(1, SENDER, "ko_transport_p2p_handle_server_elected_relay: received call_relay while not in group call");
        ko_transport_add_anomaly(transport, KO_ANOMALY_RELAY_WITHOUT_GROUP);
    } else if (transaction_id != expected_transaction_id) {
        // An election that belongs to another update of the group is refused before it reaches the
        // transport: with 5 expected, a message with 4 adds an anomaly and ends in PJ_EIGNORED,
        // and the relay in use stays.
        PJ_LOG(1, SENDER,
               "ko_transport_p2p_handle_server_elected_relay: rejecting msg with transaction_id %d != %d (expected)",
               transaction_id, expected_transaction_id);
        ko_transport_add_anomaly(transport, KO_ANOMALY_RELAY_OF_OTHER_UPDATE);
        return PJ_EIGNORED;
    }
    const pj_status_t status = ko_transport_p2p_handle_server_elected_relay(transport, relay);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "handle_call_relay failed with error: %d", status);
    return status;
}

bool has_address_family(const call_media_state& media)
{
    return ko_addr_family_is_available(media.relay_address_family);
}

pj_status_t use_other_address_family(ko_system_context* context, const relay_list& relays)
{
    call_media_state& media = media_of(context);
    const uint16_t family = ko_other_addr_family(media.relay_address_family);
    // Both sides have to allow the change: this device needs the family, and at least one relay
    // needs a port for it. On refusal nothing has been changed yet, so the call goes on with its
    // present family.
    if (!ko_addr_family_is_available(family) || !has_relay_of_family(relays, family)) {
        PJ_LOG(4, SENDER, "cannot switch to %s: not available", ko_addr_family_name(family));
        return PJ_ENOTFOUND;
    }
    PJ_LOG(4, SENDER, "Switching to using %s", ko_addr_family_name(family));
    // Stored even without a transport. limit_call_network passes it on once there is one.
    media.relay_address_family = family;
    if (media.transport)
        ko_transport_set_relay_address_family(media.transport, family);
    return PJ_SUCCESS;
}

bool take_relay_latencies(ko_system_context* context, bool force, transport_latency_batch* out)
{
    transport_p2p* transport = media_of(context).transport;
    // The order matters: a batch is taken only after the transport has prepared one. Use the
    // output only when this returns true, since false can also mean that the taking itself failed.
    return transport && ko_transport_prepare_batched_relay_latencies(transport, force) &&
           ko_transport_take_batched_relay_latencies(transport, out) == PJ_SUCCESS;
}

void note_relay_latencies_told(ko_system_context* context)
{
    if (transport_p2p* transport = media_of(context).transport)
        ko_transport_note_latencies_told(transport);
}

bool ignores_peer_latencies(ko_system_context* context)
{
    transport_p2p* transport = media_of(context).transport;
    if (!transport)
        return true;
    // Asked before the xpop relay, so a client that has both adds no anomaly and logs only this
    // reason.
    if (ko_transport_has_server_relay_election(transport)) {
        PJ_LOG(3, SENDER,
               "handle_relay_latency: ignoring relay latency info from peer because this client has enabled server "
               "relay election");
        return true;
    }
    // The one way to false, in which case the peer's latencies count: a transport exists, the
    // server does not elect the relay, and no xpop relay is used.
    if (!ko_transport_uses_xpop_relay(transport))
        return false;
    ko_transport_add_anomaly(transport, KO_ANOMALY_LATENCY_WITH_XPOP);
    PJ_LOG(3, SENDER,
           "handle_relay_latency: ignoring relay latency info from peer because this client is using xpop relay");
    return true;
}

pj_status_t take_peer_latencies(ko_system_context* context, const char* jid_text, int32_t transaction_id,
                                std::span<const transport_relay_latency> relays)
{
    transport_p2p* transport = media_of(context).transport;
    return transport ? set_remote_relay_latencies(transport, jid_text, transaction_id, relays.data(), relays.size())
                     : PJ_EINVALIDOP;
}

// ---- peers ----

size_t get_own_candidates(const call_media_state& media, std::span<ko_candidate> out)
{
    if (!media.transport)
        return 0;
    // Whatever count the transport reports, the result never exceeds the room in the buffer, so a
    // caller can read that many entries without a further check.
    return std::min(ko_transport_p2p_get_local_candidates(media.transport, out.data(), out.size()), out.size());
}

pj_status_t add_peer_candidates(ko_system_context* context, std::span<const ko_candidate> candidates)
{
    transport_p2p* transport = media_of(context).transport;
    if (!transport)
        return pj_invalid_arg(PJ_EBUG);
    ko_candidate usable[KO_MAX_CANDIDATES];
    size_t count = 0;
    // The limit applies to what comes in, before the filter. This keeps the array below from
    // overflowing, but also means that a usable candidate beyond the limit is not looked at, even
    // if earlier ones were skipped.
    for (const ko_candidate& candidate : candidates.first(std::min(candidates.size(), KO_MAX_CANDIDATES))) {
        // One that could not be read, or by which the peer would have this machine's own programs asked
        if (!pj_sockaddr_has_addr(&candidate.address) || ko_sockaddr_is_loopback(&candidate.address))
            continue;
        if (candidate.is_port_predicting) {
            char text[PJ_SOCKADDR_STRLEN];
            PJ_LOG(3, SENDER, "PORT PREDICTING: port predicting enabled for cand %s",
                   pj_sockaddr_print(&candidate.address, text, sizeof text, PJ_SOCKADDR_PRINT_PORT));
        }
        usable[count++] = candidate;
    }
    // Also called when the filter has left nothing, then with a count of 0. The accepted
    // candidates keep the order in which the peer gave them.
    return ko_transport_p2p_add_remote_candidates(transport, usable, count);
}

void use_direct_path_keys(ko_system_context* context, std::span<const uint8_t> own, std::span<const uint8_t> peer)
{
    if (transport_p2p* transport = media_of(context).transport) {
        ko_transport_set_p2p_peer_key(transport, own.data(), own.size());
        ko_transport_set_p2p_key(transport, peer.data(), peer.size());
    }
}

void renew_direct_paths(ko_system_context* context)
{
    if (transport_p2p* transport = media_of(context).transport)
        ko_transport_reset_p2p(transport);
}

void connect_to_device(ko_system_context* context, const char* jid_text)
{
    // The address of the parameter serves as an array of one name. The last argument is true here,
    // but false where use_relays marks its peers.
    if (transport_p2p* transport = media_of(context).transport)
        ko_transport_set_connected_peers(transport, &jid_text, 1, true);
}

void note_peer_network(ko_system_context* context, const char* jid_text, ko_network_medium medium, int32_t protocol)
{
    transport_p2p* transport = media_of(context).transport;
    if (!transport)
        return;
    // The shared media context learns of the medium, and counts a change, only if the transport
    // says that the event was one to act on. The protocol below is passed on in either case.
    if (ko_transport_handle_peer_network_medium_event(transport, jid_text, medium)) {
        ko_global_media_context_set_peer_network_medium(medium);
        ko_global_media_context_inc_peer_network_changes();
    }
    ko_transport_handle_peer_transport_protocol_event(transport, jid_text, protocol);
}

void answer_peer_probe(ko_system_context* context)
{
    if (transport_p2p* transport = media_of(context).transport)
        ko_transport_handle_network_change(transport);
}

void note_stream_pause(ko_system_context* context, const char* jid_text, bool is_paused)
{
    if (transport_p2p* transport = media_of(context).transport)
        ko_transport_handle_stream_pause_event(transport, jid_text, is_paused);
}

void forget_received_traffic(ko_system_context* context)
{
    if (transport_p2p* transport = media_of(context).transport)
        ko_transport_reset_rx_traffic_state(transport);
}

// ---- questions ----

call_network_view get_call_network(const call_media_state& media)
{
    transport_p2p* const transport = media.transport;
    if (!transport)
        return {};
    return {
        .sent_bytes = ko_transport_get_tx_total_bytes(transport),
        .received_bytes = ko_transport_get_rx_total_bytes(transport),
        .protocol = ko_transport_get_protocol(transport),
        .has_direct_path = ko_transport_has_selected_pair(transport),
        .is_other_network = ko_transport_is_on_alt_network(transport),
        .first_rx_ssrc = ko_transport_get_first_rx_ssrc(transport),
    };
}

bool has_relay_answered(const call_media_state& media)
{
    return media.transport && ko_transport_has_relay_answered(media.transport);
}

packet_route get_packet_route(const call_media_state& media, packet_way way, bool legacy)
{
    // The legacy flag affects only how the transport type is reported; the address is the same
    // with or without it. Any way other than SENT is answered as received.
    transport_p2p* const transport = media.transport;
    if (!transport)
        return {};
    if (way == packet_way::SENT)
        return {ko_transport_get_tx_transport_type(transport, legacy), ko_transport_get_last_tx_addr(transport)};
    return {ko_transport_get_rx_transport_type(transport, legacy), ko_transport_get_last_rx_addr(transport)};
}

pj_status_t get_public_address(const call_media_state& media, call_side side, pj_sockaddr* out)
{
    // The call record depends on this status: it gives up when either side's address cannot be
    // had.
    if (!media.transport)
        return PJ_ENOTFOUND;
    return side == call_side::OWN ? ko_transport_get_self_public_addr(media.transport, out)
                                  : ko_transport_get_peer_public_addr(media.transport, out);
}

ko_trov_mcs* get_control_session(const call_media_state& media)
{
    return media.transport ? ko_transport_get_trov_mcs(media.transport) : nullptr;
}

ko_trov_mcs* find_media_control(ko_system_context* context)
{
    // Stricter than get_control_session: with the parameter off the result is null, even if the
    // transport has a session.
    return params_of(context).sfu.enable_trov_sfu ? get_control_session(media_of(context)) : nullptr;
}
