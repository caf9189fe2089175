/// The way of a packet out: into the cache, behind a media-control message, and to the relay or straight to the peer.

#include <algorithm>
#include <cstring>

#include <ko/callbacks.h>
#include <ko/system_context.h>
#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/rtcp_kinds.h>
#include <pjmedia/rtp.h>

#include "../address_text.h"
#include "../paths/direct_paths.h"
#include "../paths/network_state.h"
#include "../payload_types.h"
#include "../relays/relays.h"
#include "../shaping/packet_cache.h"
#include "receiving.h"
#include "sending.h"

namespace {

constexpr char SENDER[] = "ko_transport.cc";
constexpr uint32_t LOG_INTERVAL_MS = 5000;
constexpr uint32_t SILENT_PAIR_MS = 5000;
constexpr uint32_t SENDS_PER_ERROR_LOG = 512;

std::atomic<uint32_t> sends_of_process{0};

/// What a packet goes through on its way out.
struct outgoing_packet {
    const uint8_t* data;
    size_t size;
    uint32_t flags;
    bool is_rtcp;
    bool is_video;
};

/// The peer may ask for it again. Packets of error correction are not kept.
void keep_packet(transport_p2p* transport, const outgoing_packet& packet)
{
    const uint8_t payload_type = packet.data[1] & 0x7F;
    if (packet.flags & PJMEDIA_SEND_NO_CACHE)
        return;
    if (is_video_payload(payload_type) && payload_type != KO_VIDEO_FEC_PAYLOAD)
        ko_packet_cache_store(transport->sending.cache, packet.data, packet.size, kMediaTypeVideo,
                              packet.flags & PJMEDIA_SEND_DROPPABLE);
    else if (is_audio_payload(payload_type) && payload_type != KO_AUDIO_FEC_PAYLOAD)
        ko_packet_cache_store(transport->sending.cache, packet.data, packet.size, kMediaTypeAudio, false);
}

// ---- media-control messages around packets ----

/// Each way counts the packets of one kind, or of both.
bool needs_trov_seq(int32_t scheme, const outgoing_packet& packet, const ko_transport_call_state& call)
{
    enum { ON_AUDIO, ON_VIDEO_IF_THERE_IS, ON_ALL };
    if (scheme == ON_AUDIO)
        return !packet.is_video;
    if (scheme == ON_VIDEO_IF_THERE_IS)
        return packet.is_video || !call.is_video_call || !call.is_sending_video;
    return scheme == ON_ALL;
}

/// A peer that misses the packet with which the numbers begin anew could read no more pictures: for a while all tell
/// it.
void add_rollover_counter(transport_p2p* transport, const outgoing_packet& packet, trov_msg* msg)
{
    constexpr uint32_t TELLS_FOR_MS = 4000;
    if (!packet.is_video || (packet.data[1] & 0x7F) == KO_VIDEO_FEC_PAYLOAD || packet.size < PJMEDIA_RTP_HEADER_SIZE)
        return;
    const pjmedia_transport_user user = transport_get_user(transport);
    uint32_t counter = 0;
    if (!user.get_rollover_cb || !user.get_rollover_cb(user.user_data, read_be32(&packet.data[8]), &counter))
        return;
    if (transport->sending.rollover_counter.exchange(counter) != counter)
        transport->sending.rollover_changed.mark();
    if (!transport->sending.rollover_changed.is_within_ms(TELLS_FOR_MS))
        return;
    msg->flags |= TROV_ROLLOVER_COUNTER;
    msg->rollover_counter = counter;
}

trov_msg ko_transport_build_packet_info(transport_p2p* transport, const outgoing_packet& packet,
                                        const transport_send_options& options, const ko_transport_call_state& call)
{
    trov_msg msg;
    msg.timestamp = transport_trov_time(transport);
    const bool has_seq = needs_trov_seq(options.trov_seq_scheme, packet, call);
    if (has_seq) {
        msg.flags |= TROV_SEQ;
        msg.seq = ++transport->sending.trov_seq;
    }
    if (options.sends_rollover_counter)
        add_rollover_counter(transport, packet, &msg);
    ko_trov_mcs* session = transport->trov_mcs;
    if (!session)
        return msg;
    if (const uint16_t bandwidth = ko_trov_mcs_get_bandwidth_report_kbps(session)) {
        msg.flags |= TROV_BANDWIDTH;
        msg.bandwidth = bandwidth;
    }
    if (options.reports_on_audio ? !packet.is_video : has_seq) {
        const bool is_fast = options.fast_report_interval_ms != 0 && ko_trov_mcs_is_in_fast_mode(session);
        ko_trov_mcs_prepare_trov_outgoing_report(
            session, is_fast ? options.fast_report_interval_ms : options.report_interval_ms, &msg);
    }
    return msg;
}

/// Appends what proves to the relay who sent the message.
pj_status_t ko_transport_add_auth_tag(transport_p2p* transport, const transport_route& route, byte_cursor* message)
{
    uint8_t digest[32];
    const foundation_callbacks* host = foundation_get_callbacks();
    pj_status_t status = host->hmac_sha256 ? PJ_SUCCESS : pj_invalid_arg();
    if (status == PJ_SUCCESS)
        status = host->hmac_sha256(message->base, message->position, route.hbh_key, route.hbh_key_length, digest,
                                   host->user_data);
    if (status == PJ_SUCCESS)
        status = byte_cursor_write(message, digest, std::min<size_t>(route.hbh_tag_length, sizeof digest));
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "%s auth tag failure : %d", "transport_send_rtp3", status);
        transport->traffic.tx_tag_failures++;
    }
    return status;
}

/// Puts the packet into the slot behind a media-control message, unless the network takes no packet so large.
pj_status_t write_piggyback(transport_p2p* transport, const outgoing_packet& packet,
                            const transport_send_options& options, const transport_route& route, ko_send_slot* slot,
                            size_t* length)
{
    const trov_msg info = ko_transport_build_packet_info(transport, packet, options, route.call);
    byte_cursor cursor;
    byte_cursor_init(&cursor, slot->buffer, sizeof slot->buffer);
    if (const pj_status_t status = ko_trov_msg_write_piggyback(&cursor, info, packet.data, packet.size)) {
        PJ_LOG(1, SENDER, "failed to build trov msg with rtp packet. status: %u", status);
        if (transport->trov_mcs)
            ko_trov_mcs_inc_tx_error_count(transport->trov_mcs);
        return status;
    }
    const size_t room = route.mtu - ko_packet_overhead(route.relay_address);
    if (!options.reserves_trov && route.mtu > 0 && cursor.position + route.hbh_tag_length > room) {
        std::memcpy(slot->buffer, packet.data, packet.size);
        *length = packet.size;
        return PJ_SUCCESS;
    }
    transport->traffic.tx_trov_overhead += cursor.position - packet.size;
    if (route.hbh_tag_length > 0)
        if (const pj_status_t status = ko_transport_add_auth_tag(transport, route, &cursor))
            return status;
    *length = cursor.position;
    return PJ_SUCCESS;
}

// ---- to the relay ----

bool is_log_due(transport_p2p* transport)
{
    if (transport->sending.last_log.is_within_ms(LOG_INTERVAL_MS))
        return false;
    transport->sending.last_log.mark();
    return true;
}

void remember_destination(transport_p2p* transport, const pj_sockaddr& destination)
{
    const pj_mutex_guard lock(transport->stats_mutex);
    transport->sending.last_destination = destination;
}

pj_status_t fill_slot_for_relay(transport_p2p* transport, const outgoing_packet& packet,
                                const transport_send_options& options, const transport_route& route, ko_send_slot* slot,
                                size_t* length)
{
    if (options.has_trov && !packet.is_rtcp)
        return write_piggyback(transport, packet, options, route, slot, length);
    std::memcpy(slot->buffer, packet.data, packet.size);
    *length = packet.size;
    if (options.checks_rtcp_length && packet.is_rtcp && (read_be16(&packet.data[2]) + 1u) * 4 > packet.size) {
        PJ_LOG(2, SENDER, "RTCP payload length overflow %zu", packet.size);
        return pj_invalid_arg();
    }
    return PJ_SUCCESS;
}

pj_status_t send_to_relay(transport_p2p* transport, const outgoing_packet& packet,
                          const transport_send_options& options, const transport_route& route)
{
    // A relay that new information no longer names carries the packets until another one is elected.
    if (!route.is_relay_active || route.relay_address.family == PJ_AF_UNSPEC) {
        if (options.fails_without_relay)
            return PJ_EUNKNOWN;
        update_send_rtp_stat(transport, packet.data, packet.size, false, route.relay_address);
        return PJ_SUCCESS;
    }
    if (transport->connection_count == 0) {
        PJ_LOG(1, SENDER, "num_conns == 0 while sending packets over relay");
        return PJ_EBUG;
    }
    if (packet.is_video && !packet.is_rtcp && ko_transport_is_congested(transport, route.protocol, route.relay_address))
        return PJ_EBUSY;
    ko_send_slot* slot = ko_transport_get_send_slot(transport);
    if (!slot)
        return PJ_EBUSY;
    size_t length = 0;
    if (const pj_status_t status = fill_slot_for_relay(transport, packet, options, route, slot, &length)) {
        ko_transport_release_send_slot(transport, slot);
        return status;
    }
    const pj_status_t status =
        ko_transport_send_packet(transport, 0, route.protocol, slot, length, route.relay_address);
    transport_count_send_result(transport, status);
    if (status != PJ_SUCCESS) {
        if (sends_of_process % SENDS_PER_ERROR_LOG == 0)
            PJ_LOG(1, SENDER, "send_rtp: sendto returns: %d", status);
        return status;
    }
    remember_destination(transport, route.relay_address);
    if (is_log_due(transport))
        PJ_LOG(3, SENDER, "Data Tx to %s relay: %s(relay %d), packet size %zu, last Rx from %s, size %zu",
               route.protocol == kTransportProtocolTCP ? "TCP" : "UDP", address_text(route.relay_address).text,
               route.relay, length, address_text(ko_transport_get_last_rx_addr(transport)).text, packet.size);
    update_send_rtp_stat(transport, packet.data, packet.size, false, route.relay_address);
    return PJ_SUCCESS;
}

// ---- to the peer ----

/// Nothing comes back on the direct path: it may be dead, while the relay is there.
void watch_pair(transport_p2p* transport, const transport_send_options& options, int32_t pair)
{
    const moment& last =
        options.is_half_duplex ? transport->received.last_from_pair : transport->received.last_from_selected_pair;
    if (!last.is_set() || last.is_within_ms(SILENT_PAIR_MS))
        return;
    PJ_LOG(1, SENDER,
           "Candidate pair %d not receiving responses, failing cand pair, req-resp:%ums, fallback to relay "
           "and restart P2P.\n",
           pair, last.age_ms());
    const ko_mutex_guard lock(transport->list_mutex);
    if (transport->selected_pair == pair)
        transport_fall_back_to_relay(transport);
}

pj_status_t send_to_peer(transport_p2p* transport, const outgoing_packet& packet, const transport_send_options& options,
                         const transport_route& route)
{
    ko_send_slot* slot = ko_transport_get_send_slot(transport);
    if (!slot)
        return PJ_EBUSY;
    std::memcpy(slot->buffer, packet.data, packet.size);
    const pj_status_t status =
        ko_transport_send_packet(transport, 0, kTransportProtocolUDP, slot, packet.size, route.peer_address);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "send_rtp: send error: %d, failing cand pair, dst_addr %s, send_size %zu", status,
               address_text(route.peer_address).text, packet.size);
        const ko_mutex_guard lock(transport->list_mutex);
        if (transport->selected_pair == route.pair)
            ko_p2p_fail_pair(transport, route.pair);
        return status;
    }
    remember_destination(transport, route.peer_address);
    if (is_log_due(transport))
        PJ_LOG(3, SENDER, "Data Tx to peer: %s (p2p candidate pair %d), last Rx from %s, size %zu",
               address_text(route.peer_address).text, route.pair,
               address_text(ko_transport_get_last_rx_addr(transport)).text, packet.size);
    watch_pair(transport, options, route.pair);
    update_send_rtp_stat(transport, packet.data, packet.size, true, route.peer_address);
    return PJ_SUCCESS;
}

}  // namespace

// ---- operations ----

pj_status_t transport_send_rtp3(transport_p2p* transport, const uint8_t* data, size_t size, uint32_t flags)
{
    if (!data || size < RTCP_HEADER_SIZE || size > KO_SEND_SLOT_SIZE)
        return pj_invalid_arg();
    sends_of_process++;
    transport_route route;
    transport_send_options options;
    {
        const pj_mutex_guard lock(transport->send_mutex);
        route = transport->sending.route;
        options = transport->sending.options;
    }
    if (!route.is_started) {
        PJ_LOG(3, SENDER, "transport_send_rtp3 try to send rtp packet when transport is not started");
        return PJ_EINVALIDOP;
    }
    transport_check_rx_traffic(transport);

    const outgoing_packet packet = {data, size, flags, ko_transport_is_rtcp(data, size),
                                    ko_transport_is_video_packet(transport, data, size)};
    keep_packet(transport, packet);
    if (flags & PJMEDIA_SEND_CACHE_ONLY)
        return PJ_SUCCESS;
    return route.pair < 0 ? send_to_relay(transport, packet, options, route)
                          : send_to_peer(transport, packet, options, route);
}

pj_status_t transport_send_standalone_trov(transport_p2p* transport, const trov_msg& content, const pj_sockaddr& relay)
{
    const transport_route route = transport_get_route(transport);
    if (!route.is_started || route.pair >= 0)
        return PJ_EINVALIDOP;
    if (!route.is_relay_active || transport->connection_count == 0)
        return PJ_EBUG;
    ko_send_slot* slot = ko_transport_get_send_slot(transport);
    if (!slot)
        return PJ_EBUSY;

    trov_msg msg = content;
    msg.timestamp = transport_trov_time(transport);
    byte_cursor cursor;
    byte_cursor_init(&cursor, slot->buffer, sizeof slot->buffer);
    pj_status_t status = ko_trov_msg_write_standalone(&cursor, msg);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "failed to build standalone trov msg.");
        if (transport->trov_mcs)
            ko_trov_mcs_inc_tx_error_count(transport->trov_mcs);
    } else if (route.hbh_tag_length > 0)
        status = ko_transport_add_auth_tag(transport, route, &cursor);
    if (status != PJ_SUCCESS) {
        ko_transport_release_send_slot(transport, slot);
        return status;
    }
    transport->traffic.tx_trov_overhead += cursor.position;
    return ko_transport_send_packet(transport, 0, route.protocol, slot, cursor.position, relay);
}
