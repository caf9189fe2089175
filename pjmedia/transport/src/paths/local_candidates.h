#pragma once

/// The sockets of the call and the addresses under which a peer may reach them.

#include "../transport_p2p_state.h"

/// Under `list_mutex`. None when the address is known already or there are too many.
ko_candidate* ko_transport_add_local_candidate(transport_p2p* transport, const pj_sockaddr& address, bool is_host);
/// For one protocol of the first connection. Does nothing when it is there.
pj_status_t ko_transport_create_asock(transport_p2p* transport, int32_t protocol);
/// Nobody sends on it from now on. It is freed when the transport has waited for the media workers.
void transport_close_socket(transport_p2p* transport, size_t connection, int32_t protocol);
/// PJ_ENOTREADY without a socket.
pj_status_t ko_transport_get_active_sock_addr(transport_p2p* transport, pj_sockaddr* out);
/// Lowest and highest port under which relays saw this client, at the first address that they told; under `list_mutex`.
struct reflexive_ports {
    pj_sockaddr first;
    uint16_t lowest = 0;
    uint16_t highest = 0;
    moment last_allocate;  ///< cleared by who has looked at the ports
};
reflexive_ports& transport_reflexive_ports(transport_p2p* transport);
