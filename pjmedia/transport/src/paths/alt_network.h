#pragma once

/// The device's second network, and the limit for cellular data.

#include "../transport_p2p_state.h"

/// With each datagram that is sent or received, headers included.
void ko_transport_check_cellular_data_limit(transport_p2p* transport, size_t bytes);
/// With each RTP packet.
void ko_transport_count_non_def_cell_bytes(transport_p2p* transport, uint8_t payload_type, size_t bytes);

/// A ping came back on that connection after so long.
void ko_transport_alt_network_on_pong(transport_p2p* transport, size_t connection, uint32_t msec);
/// Where the call is to go after a test. New sockets are bound there; no family: to the default address.
pj_sockaddr ko_transport_alt_network_get_chosen(transport_p2p* transport);

/// The worker has started.
void ko_transport_alt_network_start_timer(transport_p2p* transport);
void ko_transport_alt_network_stop_timers(transport_p2p* transport);
