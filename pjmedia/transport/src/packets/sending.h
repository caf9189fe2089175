#pragma once

/// How every datagram of the transport leaves: a slot is taken, filled and sent.

#include <pj/ioqueue.h>

#include "../transport_p2p_state.h"

constexpr size_t KO_SEND_SLOT_SIZE = 4096;

/// Room for one datagram while it is built and until the socket has taken it.
struct ko_send_slot {
    pj_ioqueue_op_key_t op_key;
    bool is_taken = false;                           ///< under `send_mutex`, like the next one
    ko_transport_active_sock* pending_on = nullptr;  ///< the socket that still reads it
    uint8_t buffer[KO_SEND_SLOT_SIZE] = {};
};

struct ko_send_slots {
    ko_send_slot slots[KO_SEND_SLOTS];
};

/// None when all are busy, which is counted, or when there is no connection.
ko_send_slot* ko_transport_get_send_slot(transport_p2p* transport);
/// For a slot that will not be sent.
void ko_transport_release_send_slot(transport_p2p* transport, ko_send_slot* slot);

/// Sends the first `length` bytes of the slot, scrambled when the options say so, and gives the slot back as soon as
/// the socket has done with it, whatever comes of it. PJ_ENOTREADY when the connection has no such socket. Takes only
/// `send_mutex`.
pj_status_t ko_transport_send_packet(transport_p2p* transport, size_t connection, int32_t protocol, ko_send_slot* slot,
                                     size_t length, const pj_sockaddr& destination);

/// Whether the way is so slow that pictures would hold up the sound behind them.
bool ko_transport_is_congested(transport_p2p* transport, int32_t protocol, const pj_sockaddr& destination);

/// What IP and UDP put in front of a datagram to that address.
size_t ko_packet_overhead(const pj_sockaddr& destination);
/// Counts a datagram that was sent, with its overhead: here and for the limit of cellular data.
void ko_transport_count_sent(transport_p2p* transport, transport_traffic_kind kind, size_t size,
                             const pj_sockaddr& destination);

/// A copy for one packet.
transport_route transport_get_route(transport_p2p* transport);
/// Changes it under its mutex: transport_update_route(t, [&](transport_route& route) { ... }).
template <class Change>
void transport_update_route(transport_p2p* transport, Change change)
{
    const pj_mutex_guard lock(transport->send_mutex);
    change(transport->sending.route);
}

/// Sends a media-control message that carries no packet to a relay.
struct trov_msg;
pj_status_t transport_send_standalone_trov(transport_p2p* transport, const trov_msg& msg, const pj_sockaddr& relay);

/// Sends a protected RTP or RTCP packet of a stream; see pjmedia_transport_op.
pj_status_t transport_send_rtp3(transport_p2p* transport, const uint8_t* data, size_t size, uint32_t flags);

/// RTCP has packet types where RTP has marker and payload type.
bool ko_transport_is_rtcp(const uint8_t* packet, size_t size);
/// Both for RTP and for RTCP.
bool ko_transport_is_video_packet(transport_p2p* transport, const uint8_t* packet, size_t size);
