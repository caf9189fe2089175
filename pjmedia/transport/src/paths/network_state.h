#pragma once

/// What the transport makes of the traffic that comes and of the networks that the device has; and what it counts.

#include "../transport_p2p_state.h"

/// Tells when media stop and start. At each packet that is sent or received; holds nothing but, when receiving,
/// `rx_mutex` or `list_mutex`.
void transport_check_rx_traffic(transport_p2p* transport);

struct received_packet {
    const uint8_t* data = nullptr;
    size_t size = 0;
    pj_sockaddr source;
    bool is_rtcp = false;
    bool is_video = false;
    bool is_from_relay = false;
};
/// For each packet from a relay or a peer, before it is handed on. Includes transport_check_rx_traffic().
void transport_on_packet_received(transport_p2p* transport, const received_packet& packet);

/// A packet went out: RTP or RTCP, unprotected headers.
void update_send_rtp_stat(transport_p2p* transport, const uint8_t* packet, size_t size, bool over_p2p,
                          const pj_sockaddr& destination);

/// The estimators of what is received learn that the path is another one. Under `list_mutex`.
void transport_notify_path_change(transport_p2p* transport);

// Each time the worker's timer runs.

/// Under `relay_api_mutex`, like the next one.
void transport_check_network_health(transport_p2p* transport);
void send_standalone_trov_pr_to_non_elected_relay(transport_p2p* transport);
/// Under no lock.
void transport_send_bwe_configuration(transport_p2p* transport);
void transport_check_bound_address(transport_p2p* transport);
