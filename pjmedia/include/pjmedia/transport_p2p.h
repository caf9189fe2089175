#pragma once

/// The network transport of a call: its relays, its paths to the peers, and the estimates that it makes before media
/// flow.

#include <ko/voip_params.h>

struct transport_p2p;

/// A relay has let this client in, or packets go to a peer directly.
bool ko_transport_has_network_activity(transport_p2p* transport);

/// This client's address as the service sees it. One without a family is none.
void ko_transport_set_rte_address(transport_p2p* transport, const pj_sockaddr& address);
void ko_transport_enable_rx_subscription(transport_p2p* transport, bool on);
/// The user's permission to use the second network of the device.
void ko_transport_allow_alt_network(transport_p2p* transport, bool allowed);

/// Which calls measure the bandwidth that they start with.
struct ko_initial_bwe_switches {
    bool enabled = false;         ///< measurements are made and answered
    bool for_video_call = false;  ///< this call is one that makes them
};

/// Both take their other settings from the parameters: the estimator that works with the peer, and the one that needs
/// only the relay.
void ko_transport_configure_initial_bwe(transport_p2p* transport, const ko_media_params& params,
                                        const ko_initial_bwe_switches& switches);
void ko_transport_configure_one_side_bwe(transport_p2p* transport, const ko_media_params& params,
                                         const ko_initial_bwe_switches& switches);

// ---- address families ----

/// Values of `ip_config`. Others are IPv4.
enum ko_ip_version : int32_t {
    kIPv6Preferred = 2,
    kIPVersionOfAddress = 3,  ///< that of this client's address
};

/// The family that a call is to use. When the host has no interface for it, the other one.
uint16_t ko_addr_family_for_ip_version(int32_t ip_version, const pj_sockaddr& own_address);

constexpr const char* ko_addr_family_name(int family)
{
    return family == PJ_AF_INET ? "IPv4" : family == PJ_AF_INET6 ? "IPv6" : "unknown";
}
