#pragma once

/// What the transport makes of the traffic that comes and of the networks that the device has; and what it counts.

#include "../transport_p2p_state.h"

// ---- with each packet ----

struct received_packet {
    const uint8_t* data = nullptr;
    size_t size = 0;
    pj_sockaddr source;
    bool is_rtcp = false;
    bool is_from_relay = false;
};
/// From a relay or a peer, before it is handed on.
void transport_on_packet_received(transport_p2p* transport, const received_packet& packet);

/// One goes out: the worker looks whether any come in.
void transport_check_rx_traffic(transport_p2p* transport);
/// One went out, RTP or RTCP.
void update_send_rtp_stat(transport_p2p* transport, const uint8_t* packet, size_t size, bool over_p2p,
                          const pj_sockaddr& destination);

// ---- each time the worker's timer runs ----

/// Tells when media stop and start, and does something about silence. Under `list_mutex`.
void transport_watch_rx_traffic(transport_p2p* transport);

// Under `relay_api_mutex`.

void transport_check_network_health(transport_p2p* transport);
void send_standalone_trov_pr_to_non_elected_relay(transport_p2p* transport);

// Under no lock.

void transport_send_bwe_configuration(transport_p2p* transport);
/// Does the host still send from where it did?
void transport_check_address(transport_p2p* transport);

// ---- paths ----

/// The address that packets to relays leave the host from now; of the other family when there is no way in this one.
/// Without a family: none leave. Under `list_mutex`.
pj_sockaddr transport_find_way_out(const transport_p2p* transport, uint16_t family);

/// Binds every relay now. PJ_ESOCKETSTOP when none could be. Under `relay_api_mutex`.
pj_status_t transport_bind_all_relays(transport_p2p* transport);
/// The estimators of what is received learn that the path is another one. Under `list_mutex`.
void transport_notify_path_change(transport_p2p* transport);
