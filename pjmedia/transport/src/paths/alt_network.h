#pragma once

/// The device's second network, the limit for cellular data, and the choice between the address families.

#include "../transport_p2p_state.h"

/// Sockets are closed: nothing is tested any more.
pj_status_t ko_transport_alt_network_reset(transport_p2p* transport);
/// With each datagram that is sent or received, headers included. Takes only `alt_network_mutex`.
void ko_transport_check_cellular_data_limit(transport_p2p* transport, size_t bytes);
void ko_transport_count_non_def_cell_bytes(transport_p2p* transport, uint8_t payload_type, size_t bytes);
/// A ping came back on that connection after so long.
void ko_transport_alt_network_on_pong(transport_p2p* transport, size_t connection, uint32_t msec);

/// When relays are about to be bound.
void ko_transport_alt_af_controller_init(transport_p2p* transport);
/// At each answer to a bind; under `relay_api_mutex`.
void ko_transport_alt_af_controller_step(transport_p2p* transport);
/// Whether relays are due for a ping over the other family.
bool ko_transport_alt_af_controller_may_ping(transport_p2p* transport, uint32_t interval_ms);

/// The worker has started.
void ko_transport_alt_network_start_timer(transport_p2p* transport);
void ko_transport_alt_network_stop_timers(transport_p2p* transport);
