#pragma once

/// Relays: binding, measuring and electing them. Unless told otherwise, `relay_api_mutex` is held.

#include "../transport_p2p_state.h"

/// Where the relay is reached over the protocol in use; none when it isn't.
const pj_sockaddr* transport_relay_address(const transport_p2p* transport, int32_t relay);
/// Index of the relay with that address, over any protocol and family, or -1. Any of the first four mutexes is held.
int32_t transport_find_relay(const transport_p2p* transport, const pj_sockaddr& address, int32_t* protocol = nullptr);
/// Index of the peer one of whose streams it is, or -1.
int32_t ko_transport_find_peer_by_ssrc(const transport_p2p* transport, uint32_t ssrc);
/// It is one of the peers' streams of pictures. Needs no lock.
bool transport_is_video_ssrc(const transport_p2p* transport, uint32_t ssrc);

// ---- binding ----

struct relay_bind_options {
    bool force = false;  ///< also when none is due
    bool count = true;   ///< as one of the tries that a relay gets
};
/// PJ_EIGNORED when no bind is due.
pj_status_t transport_bind_relay(transport_p2p* transport, int32_t relay, int32_t protocol, relay_bind_options options);
/// The elected relay, and those on which peers send. `check`: only relays that have fallen silent.
void transport_rebind_used_relays(transport_p2p* transport, bool check, bool force);
pj_status_t transport_bind_used_relays(transport_p2p* transport, relay_bind_options options);
/// At once, unless it was asked within that time: the answer may be on its way.
void transport_bind_again(transport_p2p* transport, int32_t relay, int32_t protocol, uint32_t interval_ms);
/// A callback of the first connection's sockets: TCP leads to that relay now. No mutex is held.
void ko_transport_on_tcp_connected(ko_transport_active_sock* sock, const pj_sockaddr& remote);
/// With other relays or on another network, TCP gets its turn again, and so does the word that no relay answers.
void transport_begin_binding(transport_p2p* transport);
/// Each time the worker's timer runs.
void transport_relay_bind_step(transport_p2p* transport);
void transport_relay_ping_step(transport_p2p* transport);
/// Do relays answer over the other address family?
void transport_ping_other_family(transport_p2p* transport);
void transport_check_binds_failed(transport_p2p* transport);
void transport_relay_failover_step(transport_p2p* transport);
/// Holds nothing.
void transport_check_usable_sockets(transport_p2p* transport);
/// Tells the first connection's success at sending. Takes only `alt_network_mutex`.
void transport_count_send_result(transport_p2p* transport, pj_status_t status);

/// A ping to the relay's address of the other family, unless one was sent within `interval_ms`.
pj_status_t transport_ping_relay(transport_p2p* transport, int32_t relay, uint32_t interval_ms, bool alternate_family);
/// A ping of that size on any connection, answered with the time that it bore.
pj_status_t ko_transport_send_relay_ping(transport_p2p* transport, const pj_sockaddr& relay, size_t connection,
                                         size_t payload_size);

/// Forgets this client's standing with all relays. Under `relay_context_mutex` too.
void reset_relays_info(transport_p2p* transport);
/// The relays forget nothing else than the protocol. With all four mutexes free.
pj_status_t ko_transport_set_protocol(transport_p2p* transport, int32_t protocol);
void set_best_transport_protocol(transport_p2p* transport, int32_t protocol);

// ---- election ----

void update_best_relays(transport_p2p* transport);
/// Which relays the peers send on; after a change of their choices or pauses.
void transport_update_used_relays(transport_p2p* transport);
/// Packets go to the relay from now on.
void transport_activate_relay(transport_p2p* transport, int32_t relay);
/// Media that come from a relay before one was elected make it the elected one.
void transport_elect_from_media(transport_p2p* transport, int32_t relay);

/// What nobody told is worse than everything, what can't be reached is worse than what can.
bool relay_latency_is_better(const relay_latency& latency, const relay_latency& old);
uint32_t ko_relay_latency_encode(const transport_p2p* transport, const relay_latency& latency);

// ---- answers; `rx_mutex` is held, the others are not ----

struct relay_datagram {
    int32_t relay = -1;
    int32_t protocol = kTransportProtocolUDP;
    size_t connection = 0;
    uint8_t* data = nullptr;
    size_t size = 0;
    pj_sockaddr source;
};
void transport_on_allocate_answer(transport_p2p* transport, const relay_datagram& datagram);
void transport_on_ping_answer(transport_p2p* transport, const relay_datagram& datagram);
/// The two bytes "OK".
void transport_on_plain_ping_answer(transport_p2p* transport, int32_t relay);
