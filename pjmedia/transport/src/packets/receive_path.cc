/// The way of a datagram in: from a relay or a peer to delivery.h.
///
/// Datagrams come on the media endpoint's workers. What a relay sends is looked at under `rx_mutex`, what a peer sends
/// under `list_mutex`.

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include <ko/callbacks.h>
#include <ko/net.h>
#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/rtcp_kinds.h>
#include <pjmedia/rtp.h>
#include <pjmedia/transport_options.h>
#include <pjmedia/transport_srtp.h>

#include "../address_text.h"
#include "../paths/active_sock.h"
#include "../paths/alt_network.h"
#include "../paths/checklist.h"
#include "../paths/network_state.h"
#include "../probing/probing.h"
#include "../relays/relays.h"
#include "../transport_worker.h"
#include "delivery.h"
#include "ko_xor_cipher.h"
#include "receiving.h"
#include "relay_messages.h"
#include "sending.h"

namespace {

constexpr char SENDER[] = "ko_transport.cc";
constexpr size_t MAX_DATAGRAM_SIZE = 2000;
constexpr uint32_t RECENT_PAIR_MS = 5000;

struct incoming {
    uint8_t* data;
    size_t size;
    pj_sockaddr source;

    std::span<const uint8_t> bytes() const { return {data, size}; }
};

/// 0 for what is too short to have one.
uint32_t ssrc_of(const uint8_t* packet, size_t size)
{
    if (ko_transport_is_rtcp(packet, size))
        return read_be32(&packet[4]);
    return size >= PJMEDIA_RTP_HEADER_SIZE ? read_be32(&packet[8]) : 0;
}

// ---- media from relays ----

/// What a relay put in front of a packet and behind it.
struct trov_envelope {
    bool is_there = false;
    trov_msg msg;
    uint8_t* packet = nullptr;
    size_t size = 0;
};

bool is_same_tag(uint8_t* expected, uint8_t* found, size_t length)
{
    const pj_str_t a = {reinterpret_cast<char*>(expected), static_cast<ptrdiff_t>(length)};
    const pj_str_t b = {reinterpret_cast<char*>(found), static_cast<ptrdiff_t>(length)};
    return pj_strcmp_constant_time(&a, &b) == 0;
}

bool has_valid_tag(transport_p2p* transport, const incoming& datagram, const transport_route& route)
{
    const size_t tag_length = route.hbh_tag_length;
    if (tag_length == 0)
        return true;
    uint8_t digest[32];
    const foundation_callbacks* host = foundation_get_callbacks();
    const bool is_valid = datagram.size > tag_length && host->hmac_sha256 &&
                          host->hmac_sha256(datagram.data, datagram.size - tag_length, route.hbh_key,
                                            route.hbh_key_length, digest, host->user_data) == PJ_SUCCESS &&
                          is_same_tag(digest, datagram.data + datagram.size - tag_length, tag_length);
    if (!is_valid) {
        PJ_LOG(1, SENDER, "Integrity check failure: authentication tag mismatch");
        transport->traffic.tag_failures++;
    }
    return is_valid;
}

/// PJ_EIGNORED when there is no envelope.
pj_status_t open_envelope(transport_p2p* transport, const incoming& datagram, trov_envelope* out)
{
    byte_cursor cursor;
    byte_cursor_init(&cursor, datagram.data, datagram.size);
    const pj_status_t status = ko_trov_msg_read(&cursor, &out->msg);
    if (status == PJ_EIGNORED)
        return status;
    const transport_route route = transport_get_route(transport);
    if (status != PJ_SUCCESS || byte_cursor_remaining(&cursor) < route.hbh_tag_length) {
        PJ_LOG(1, SENDER, "failed to deserialize an incoming trov message");
        if (transport->trov_mcs)
            ko_trov_mcs_inc_rx_error_count(transport->trov_mcs);
        return PJ_EINVAL;
    }
    if (!has_valid_tag(transport, datagram, route) && !transport->options->sfu.ignore_trov_mi_failures) {
        PJ_LOG(1, SENDER, "TROV MI check failed packet len %zu", datagram.size);
        return PJ_EINVAL;
    }
    out->is_there = true;
    out->packet = byte_cursor_ptr(&cursor);
    out->size = byte_cursor_remaining(&cursor) - route.hbh_tag_length;
    transport->traffic.rx_trov_overhead += datagram.size - out->size;
    return PJ_SUCCESS;
}

void take_standalone_message(transport_p2p* transport, const trov_msg& msg)
{
    if (msg.flags & TROV_PARTICIPANT_REPORT)
        return;  // relays send none without a packet
    const pj_status_t status = ko_trov_on_uplink_msg_received(transport->trov_mcs, msg, transport_trov_time(transport));
    if (status != PJ_SUCCESS && status != PJ_EIGNORED) {
        PJ_LOG(1, SENDER, "failed to update uplink trov message");
        ko_trov_mcs_inc_rx_error_count(transport->trov_mcs);
        return;
    }
    ko_transport_post_event<kTrovUplinkReport>(transport, msg.flags);
}

/// Servers number packets so that losses on the way from them can be told.
bool lacks_seq(transport_p2p* transport, const trov_envelope& envelope, bool is_video)
{
    enum { ON_AUDIO, ON_VIDEO, ON_ALL };
    const ko_sfu_params& sfu = transport->options->sfu;
    const bool needs_seq =
        sfu.trov_seq_num_scheme == ON_ALL || sfu.trov_seq_num_scheme == (is_video ? ON_VIDEO : ON_AUDIO);
    if (envelope.msg.flags & TROV_SEQ || !needs_seq)
        return false;
    const pj_timestamp connected_at = transport_get_route(transport).call.connected_at;
    return sfu.trov_seq_num_check_delay_ms == 0 ||
           (connected_at.u64 != 0 && pj_msec_since(connected_at) > sfu.trov_seq_num_check_delay_ms);
}

/// The size of the media behind the header; none for a packet that is broken.
std::optional<size_t> get_media_size(const uint8_t* packet, size_t size)
{
    if (size < PJMEDIA_RTP_HEADER_SIZE)
        return std::nullopt;
    size_t offset = PJMEDIA_RTP_HEADER_SIZE + 4u * (packet[0] & 0x0F);
    if (packet[0] & PJMEDIA_RTP_EXTENSION_BIT) {
        if (size < offset + 4)
            return std::nullopt;
        offset += 4 + 4u * read_be16(&packet[offset + 2]);
    }
    if (size < offset)
        return std::nullopt;
    const size_t media = size - offset;
    const size_t padding = packet[0] & PJMEDIA_RTP_PADDING_BIT ? packet[size - 1] : 0;
    return padding <= media ? media - padding : media;
}

/// The session learns how packets come. False for one that ends here.
bool take_packet_info(transport_p2p* transport, const trov_envelope& envelope, const pj_sockaddr& relay)
{
    if (ko_transport_is_rtcp(envelope.packet, envelope.size))
        return true;
    ko_trov_mcs* session = transport->trov_mcs;
    const bool is_video = ko_transport_is_video_packet(transport, envelope.packet, envelope.size);
    const std::optional<size_t> media_size = get_media_size(envelope.packet, envelope.size);
    if (!media_size || lacks_seq(transport, envelope, is_video)) {
        PJ_LOG(1, SENDER,
               media_size ? "(Trov + RTP) packet did not include a sequence number for %s packet"
                          : "Failed to decode Trov RTP header of %s packet",
               is_video ? "video" : "audio");
        ko_trov_mcs_inc_rx_error_count(session);
        return false;
    }
    const trov_msg& msg = envelope.msg;
    const bool has_seq = msg.flags & TROV_SEQ;
    const trov_rx_packet packet = {
        .ssrc = read_be32(&envelope.packet[8]),
        .seq = has_seq ? msg.seq : read_be16(&envelope.packet[2]),
        .has_trov_seq = has_seq,
        .relay = relay,
    };
    const bool has_report = msg.flags & TROV_PARTICIPANT_REPORT;
    const pj_status_t status =
        ko_trov_on_rtp_packet_received(session, packet, has_report ? &msg.participant_report : nullptr);
    if (status != PJ_SUCCESS && status != PJ_EIGNORED) {
        PJ_LOG(1, SENDER, "(Trov + RTP) packet failed to handle: %d", status);
        ko_trov_mcs_inc_rx_error_count(session);
        return false;
    }
    if (status == PJ_SUCCESS && *media_size > 0)
        ko_trov_mcs_record_rx_packet(session, packet, *media_size, msg.timestamp, pj_gettimeofday_usec() / 1000,
                                     is_video);
    if (has_report)
        ko_transport_post_event<kTrovUplinkReport>(transport, msg.flags);
    return *media_size > 0;
}

// ---- which way packets come ----

/// Only the relay in use sends lost packets again.
void tell_peer_path(transport_p2p* transport, transport_peer* peer, uint32_t ssrc, bool is_through_relay)
{
    if (peer->is_elsewhere == !is_through_relay)
        return;
    peer->is_elsewhere = !is_through_relay;
    ko_transport_post_event<kPeerPathChanged>(transport, {ssrc, is_through_relay});
}

void count_by_relay(transport_p2p* transport, uint32_t ssrc, const incoming& datagram)
{
    const ko_mutex_guard lock(transport->relay_api_mutex);
    const pj_sockaddr& current = transport->hbh_channel.relay;
    const int32_t index = ko_transport_find_peer_by_ssrc(transport, ssrc);
    transport_peer* peer = index < 0 ? nullptr : &transport->peers[index];
    transport_traffic& traffic = transport->traffic;
    const auto count = [&](std::atomic<uint64_t>& all, uint64_t transport_peer::*of_peer) {
        all += datagram.size;
        if (peer)
            peer->*of_peer += datagram.size;
    };
    const bool is_current = pj_sockaddr_cmp(&current, &datagram.source) == 0;
    if (peer && current.family != PJ_AF_UNSPEC)
        tell_peer_path(transport, peer, ssrc, is_current);
    if (current.family == PJ_AF_UNSPEC)
        count(traffic.rx_without_relay, &transport_peer::rx_without_relay);
    else if (is_current)
        count(traffic.rx_from_current_relay, &transport_peer::rx_from_current_relay);
    else
        count(traffic.rx_from_other_relay, &transport_peer::rx_from_other_relay);
    if (pj_sockaddr_cmp(&transport->received.relay_address, &datagram.source) != 0) {
        traffic.source_changes += transport->received.relay_address.family != PJ_AF_UNSPEC;
        transport->received.relay_address = datagram.source;
    }
}

/// A peer whose packets come through the relay again has left the direct path.
void follow_peer_to_relay(transport_p2p* transport)
{
    // The peer may find the direct path a little later than this client.
    if (transport->selected_pair < 0 || transport->received.pair_selected.is_within_ms(RECENT_PAIR_MS))
        return;
    PJ_LOG(3, SENDER, "Switch tx traffic from P2P to relay, since the new rx data is from relay.");
    const ko_mutex_guard lock(transport->list_mutex);
    transport->direct_paths->followed_peer++;
    transport_fall_back_to_relay(transport);
}

void note_relay_traffic(transport_p2p* transport, const relay_datagram& datagram, bool is_rtcp)
{
    transport_relay& relay = transport->relays[datagram.relay];
    const bool counts = transport->options->tp.enable_rtcp_reset_cer || !is_rtcp;
    const bool is_bound = relay.binds[datagram.protocol].is_bound;
    // One that is asked anew may answer nothing, and still pass on what the peers say.
    const bool was_heard = transport->received.last.is_set();
    if (counts && (is_bound || was_heard || transport->options->tp.enable_unbound_relay_reset_cer))
        transport->received.last.mark();
    if (!is_bound) {
        PJ_LOG(3, SENDER, "Unexpectedly received a packet size=%zu from the relay %d (bind=0)", datagram.size,
               datagram.relay);
        // The network is back, or after a long sleep the packets that had gathered left no room for the answer.
        const ko_mutex_guard lock(transport->relay_api_mutex);
        transport_bind_again(transport, datagram.relay, datagram.protocol,
                             transport->options->re.relay_bind_params[datagram.protocol].bind_timeout_in_msec);
        return;
    }
    if (!transport->is_relay_active) {
        const ko_mutex_guard lock(transport->relay_api_mutex);
        transport_elect_from_media(transport, datagram.relay);
    }
    relay.last_rx.mark();
    follow_peer_to_relay(transport);
    transport->received.over_pair = -1;
    transport->received.over_relay = datagram.relay;
}

/// RTCP between this client and its relay has keys for the relay in use. False for packets of an earlier one.
bool may_pass_hbh_rtcp(transport_p2p* transport, const pj_sockaddr& source)
{
    if (!transport->options->sfu.enable_hbh_srtp)
        return true;
    const ko_mutex_guard lock(transport->relay_api_mutex);
    transport_hbh_channel& channel = transport->hbh_channel;
    if (std::exchange(channel.needs_keys, false))
        ko_transport_post_event<kRelayKeysOutdated>(transport);
    if (pj_sockaddr_cmp(&channel.relay, &source) == 0)
        return true;
    PJ_LOG(2, SENDER, "discarding HBH RTCP packets from old relay:%s, new relay is:%s", address_text(source).text,
           address_text(channel.relay).text);
    transport->traffic.stale_hbh_packets++;
    return false;
}

/// `rx_mutex` is held, and given up for the delivery.
void take_relay_media(transport_p2p* transport, const relay_datagram& datagram, const trov_envelope& envelope)
{
    uint8_t* packet = envelope.packet;
    const size_t size = envelope.size;
    if (size < RTCP_HEADER_SIZE)
        return;
    const bool is_rtcp = ko_transport_is_rtcp(packet, size);
    const uint32_t ssrc = ssrc_of(packet, size);
    if (uint32_t none = 0; ssrc != 0 && transport->received.first_ssrc.compare_exchange_strong(none, ssrc))
        PJ_LOG(3, SENDER, "Receive first packet from ssrc %u", ssrc);
    note_relay_traffic(transport, datagram, is_rtcp);
    count_by_relay(transport, ssrc, {packet, size, datagram.source});
    if (is_rtcp && ssrc == PJMEDIA_HBH_SSRC && !may_pass_hbh_rtcp(transport, datagram.source))
        return;
    transport_on_packet_received(transport, {packet, size, datagram.source, is_rtcp, true});

    // Streams and SRTP count on packets that begin at a multiple of 4.
    alignas(8) uint8_t aligned[MAX_DATAGRAM_SIZE];
    if (reinterpret_cast<uintptr_t>(packet) % 4 != 0) {
        std::memcpy(aligned, packet, size);
        packet = aligned;
    }
    std::optional<uint32_t> rollover_counter;
    if (envelope.msg.flags & TROV_ROLLOVER_COUNTER && transport->options->sfu.enable_trov_roc_attr)
        rollover_counter = envelope.msg.rollover_counter;
    ko_mutex_unlock(transport->rx_mutex);
    handle_incoming_traffic(transport, packet, size, rollover_counter);
    ko_mutex_lock(transport->rx_mutex);
}

// ---- what relays send ----

/// False for one that nobody may look at.
bool check_relay_message(const transport_p2p* transport, const relay_datagram& datagram)
{
    ko_stun_type type;
    ko_transaction_id id;
    const std::span<const uint8_t> message(datagram.data, datagram.size);
    if (!ko_stun_read_header(message, &type, &id))
        return false;
    if (type != KO_STUN_ALLOCATE_SUCCESS && type != KO_STUN_SIZED_PING_RESPONSE)
        return true;  // refusals and plain pings bear no proof
    if (!ko_stun_check_message_integrity(message, transport->requests.mi_key())) {
        PJ_LOG(1, SENDER, "Error: Dropping incoming relay message (integrity check failed).");
        return false;
    }
    return true;
}

/// Returns false for what is no answer to this client's requests.
bool take_relay_answer(transport_p2p* transport, relay_datagram datagram)
{
    const std::span<const uint8_t> message(datagram.data, datagram.size);
    if (ko_is_health_answer(message)) {
        transport_on_plain_ping_answer(transport, datagram.relay);
        return true;
    }
    if (!ko_is_relay_message(message))
        return false;
    if (transport->requests.key_length > 0 && !check_relay_message(transport, datagram))
        return true;
    if (ko_is_allocate_response(message)) {
        transport_on_allocate_answer(transport, datagram);
        return true;
    }
    if (ko_one_side_bwe_handle_dl_ping_resp_s(transport->one_side_bwe, transport, datagram.relay, datagram.data,
                                              datagram.size, false) == PJ_EIGNORED &&
        ko_is_ping_response(message))
        transport_on_ping_answer(transport, datagram);
    return true;
}

/// `rx_mutex` is held.
void ko_transport_on_rx_relay(transport_p2p* transport, const relay_datagram& datagram)
{
    if (take_relay_answer(transport, datagram))
        return;
    if (pj_initial_bwe_is_probe_packet(datagram.data, datagram.size)) {
        pj_initial_bwe_handle_probe(transport->initial_bwe, transport, datagram.relay, datagram.data, datagram.size);
        return;
    }
    trov_envelope envelope = {false, {}, datagram.data, datagram.size};
    const pj_status_t status = open_envelope(transport, {datagram.data, datagram.size, datagram.source}, &envelope);
    if (status != PJ_SUCCESS && status != PJ_EIGNORED)
        return;
    if (envelope.is_there && transport->options->sfu.enable_trov_sfu && transport->trov_mcs) {
        if (envelope.size == 0)
            return take_standalone_message(transport, envelope.msg);
        if (!take_packet_info(transport, envelope, datagram.source))
            return;
    }
    take_relay_media(transport, datagram, envelope);
}

// ---- what peers send ----

/// The list of pairs is locked.
void note_peer_traffic(transport_p2p* transport, const incoming& datagram, int32_t pair)
{
    transport->received.over_pair = pair;
    transport->received.over_relay = -1;
    transport->received.last_from_pair.mark();
    if (pair == transport->selected_pair)
        transport->received.last_from_selected_pair.mark();
    const bool is_rtcp = ko_transport_is_rtcp(datagram.data, datagram.size);
    if (transport->options->tp.enable_rtcp_reset_cer || !is_rtcp)
        transport->received.last.mark();
    transport_on_packet_received(transport, {datagram.data, datagram.size, datagram.source, is_rtcp, false});
}

void ko_transport_on_p2p_media(transport_p2p* transport, const incoming& datagram)
{
    {
        const ko_mutex_guard lock(transport->list_mutex);
        if (is_peer_msg(datagram.bytes())) {
            ko_p2p_on_peer_msg(transport, datagram.bytes(), datagram.source);
            return;
        }
        if (const int32_t pair = ko_p2p_find_pair(transport, datagram.source); pair >= 0) {
            note_peer_traffic(transport, datagram, pair);
        } else {
            // Anybody may send here. SRTP will tell whose it is, but it must not hide that the peer has fallen silent.
            transport->traffic.rx_unknown_source += datagram.size;
            if (transport->options->tp.enable_drop_packet_from_unknown_cand_pair)
                return;
        }
    }
    if (datagram.size >= RTCP_HEADER_SIZE)
        handle_incoming_traffic(transport, datagram.data, datagram.size, std::nullopt);
}

/// The caller is a stranger: until the user has taken the call, only relays are heard.
bool must_discard(transport_p2p* transport, const incoming& datagram, int32_t relay)
{
    if (!transport->options->tp.discard_peer_packets_for_non_contact || transport_get_route(transport).is_started ||
        (relay >= 0 && ko_is_relay_answer(datagram.bytes())))
        return false;
    PJ_LOG(3, SENDER, "Discard incoming packet of length %zu on callee side before call is accepted", datagram.size);
    return true;
}

void receive(transport_p2p* transport, incoming datagram, int32_t protocol)
{
    {
        const ko_mutex_guard lock(transport->rx_mutex);
        if (transport->options->xor_cipher.enabled)
            ko_transport_xor_decrypt_rx(transport->options->xor_cipher, &datagram.data, &datagram.size);
        transport->traffic.rx_bytes += datagram.size + ko_packet_overhead(datagram.source);
        ko_transport_check_cellular_data_limit(transport, datagram.size + ko_packet_overhead(datagram.source));
        const int32_t relay = transport_find_relay(transport, datagram.source, nullptr);
        if (must_discard(transport, datagram, relay))
            return;
        if (relay >= 0)
            return ko_transport_on_rx_relay(transport,
                                            {relay, protocol, 0, datagram.data, datagram.size, datagram.source});
    }
    ko_transport_on_p2p_media(transport, datagram);
}

/// Of the first connection, 0; or of the device's other networks, which are only tested.
size_t ko_transport_find_connection(transport_p2p* transport, const ko_transport_active_sock* sock)
{
    const pj_mutex_guard lock(transport->send_mutex);
    for (size_t i = 0; i < KO_MAX_CONNECTIONS; i++)
        if (std::ranges::find(transport->connections[i].sockets, sock) != std::end(transport->connections[i].sockets))
            return i;
    return KO_MAX_CONNECTIONS;
}

void receive_on_other_network(transport_p2p* transport, size_t connection, incoming datagram)
{
    const ko_mutex_guard lock(transport->rx_mutex);
    if (transport->options->xor_cipher.enabled)
        ko_transport_xor_decrypt_rx(transport->options->xor_cipher, &datagram.data, &datagram.size);
    const int32_t relay = transport_find_relay(transport, datagram.source, nullptr);
    if (relay >= 0 && ko_is_ping_response(datagram.bytes()))
        transport_on_ping_answer(
            transport, {relay, kTransportProtocolUDP, connection, datagram.data, datagram.size, datagram.source});
}

}  // namespace

void ko_transport_on_data(ko_transport_active_sock* sock, uint8_t* data, size_t size, const pj_sockaddr& source)
{
    auto* transport = static_cast<transport_p2p*>(ko_transport_active_sock_get_user_data(sock));
    if (transport->is_destroying || size == 0)
        return;
    if (size > MAX_DATAGRAM_SIZE) {
        PJ_LOG(2, SENDER, "Dropped a datagram of %zu bytes", size);
        return;
    }
    incoming datagram = {data, size, source};
    if (ko_sockaddr_is_v4mapped(&source))
        ko_sockaddr_v4mapped_to_v4(&datagram.source, &source);
    const size_t connection = ko_transport_find_connection(transport, sock);
    if (connection == 0)
        receive(transport, datagram, ko_transport_active_sock_get_protocol(sock));
    else if (connection < KO_MAX_CONNECTIONS)
        receive_on_other_network(transport, connection, datagram);
}
