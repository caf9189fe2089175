#pragma once

/// The sockets of the call and the addresses under which a peer may reach them.

#include "../transport_p2p_state.h"

/// Under `list_mutex`. None when the address is known already or there are too many.
ko_candidate* ko_transport_add_local_candidate(transport_p2p* transport, const pj_sockaddr& address, bool is_host);
/// For one protocol of the first connection. Does nothing when it is there.
pj_status_t ko_transport_create_asock(transport_p2p* transport, int32_t protocol);
/// Nobody sends on it from now on. Its callbacks may run a moment longer.
void transport_close_socket(transport_p2p* transport, size_t connection, int32_t protocol);
/// All of them.
void transport_close_sockets(transport_p2p* transport);
/// PJ_ENOTREADY without a socket.
pj_status_t ko_transport_get_active_sock_addr(transport_p2p* transport, pj_sockaddr* out);
/// Under `list_mutex`.
inline reflexive_ports& transport_reflexive_ports(transport_p2p* transport)
{
    return transport->candidates.seen_ports;
}
