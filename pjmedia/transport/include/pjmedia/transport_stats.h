#pragma once

/// What the network transport of a call counted, for its report.

#include <optional>

#include <pj/running_stat.h>
#include <pj/sockaddr.h>

struct transport_p2p;

/// Bits of ko_transport_relay_stats::errors, beside those of ko_transport_anomaly.
enum ko_transport_relay_error : uint32_t {
    KO_RELAY_ERROR_UNKNOWN_ELECTED = 0x1,  ///< the service chose one that isn't known
    KO_RELAY_ERROR_NO_ELECTION = 0x2,      ///< it chose one, but wasn't to
    KO_RELAY_ERROR_RECOMMENDED_UNBOUND = 0x4,
    KO_RELAY_ERROR_NONE_RECOMMENDED = 0x20,
};

/// How long relays were silent when something was done about it, in milliseconds, by who sent through them.
struct ko_relay_silence_stats {
    running_stat own_packets;
    running_stat peers_packets;
    running_stat both;
};

struct ko_transport_relay_stats {
    uint32_t count = 0;
    uint32_t xpop_count = 0;
    uint32_t xpop_errors = 0;
    bool is_bound = false;      ///< one of them has let this client in
    uint32_t bind_retries = 0;  ///< the most that one of these took
    uint32_t pings = 0;
    uint32_t pongs = 0;
    uint32_t errors = 0;           ///< ko_transport_relay_error, ko_transport_anomaly
    uint32_t bind_errors = 0;      ///< a bit for each code with which a relay refused this client
    uint32_t other_elections = 0;  ///< the service elected another relay than it had recommended
    uint32_t failovers = 0;        ///< all relays were bound anew
    uint32_t tcp_sockets = 0;      ///< that were opened: where UDP is silent, or TCP alone is wanted
    uint32_t changes_to_udp = 0;   ///< from TCP, since UDP answers
    uint32_t socket_errors = 0;    ///< a bit for each ko_transport_protocol whose socket could not be opened
    pj_sockaddr elected;           ///< without a family: none

    // Milliseconds since the first bind was sent; none while it hasn't happened

    std::optional<uint32_t> bound_ms;
    std::optional<uint32_t> elected_ms;
    std::optional<uint32_t> recommended_ms;             ///< the service named a relay
    std::optional<uint32_t> recommended_to_elected_ms;  ///< from that to the first election
    std::optional<uint32_t> told_to_elected_ms;         ///< the same, since latencies were told to the peers
    std::optional<uint32_t> first_other_family_answer_ms;

    uint32_t other_family_pings = 0;
    uint32_t subscriptions_sent = 0;

    ko_relay_silence_stats rebinds;
    ko_relay_silence_stats resets;
    pj_timestamp last_rebind;  ///< of a single relay; 0: never
    pj_timestamp last_reset;   ///< of all relays; 0: never
    pj_timestamp last_answer;  ///< to a ping
};

/// Bytes by where they came from.
struct ko_transport_rx_sources {
    uint64_t current_relay = 0;
    uint64_t other_relay = 0;
    uint64_t no_relay = 0;  ///< while none was elected
};

struct ko_transport_traffic_stats {
    uint64_t tx_bytes = 0;
    uint64_t rx_bytes = 0;
    ko_transport_rx_sources rx;
    uint64_t rx_unknown_source = 0;
    uint32_t source_changes = 0;
    uint64_t tx_trov_overhead = 0;  ///< bytes of media-control messages around packets
    uint64_t rx_trov_overhead = 0;
    uint32_t tag_failures = 0;
    uint32_t tx_tag_failures = 0;
    uint32_t stale_hbh_packets = 0;  ///< RTCP from a relay that was no longer in use
    uint64_t tx_bind_bytes = 0;
    uint32_t tx_binds = 0;
    uint64_t rx_bind_bytes = 0;
    uint32_t no_free_slot = 0;  ///< sends that found no room
};

struct ko_transport_path_stats {
    uint32_t p2p_successes = 0;
    uint32_t p2p_failovers = 0;
    uint32_t p2p_failovers_of_peer = 0;  ///< of them: the peer had gone over to the relay before
    pj_timestamp last_p2p_failover;      ///< 0: never
    uint32_t port_gap = 0;               ///< between the ports under which relays see this client
    uint32_t used_ipv4 = 0;              ///< times that the family was chosen
    uint32_t used_ipv6 = 0;
    uint32_t bound_address_mismatches = 0;

    bool is_receiving = false;
    pj_timestamp rx_stopped;  ///< 0 while it is
    uint32_t rx_stopped_ms = 0;
};

/// Of the socket that carries the call.
struct ko_transport_socket_stats {
    bool is_tcp = false;
    uint32_t connect_attempts = 0;  ///< mean
    uint32_t connect_ms = 0;
    int32_t last_connect_status = 0;
    uint32_t writes_dispatched = 0;
    uint32_t writes_queued = 0;
    uint32_t oldest_wait_ms = 0;
    uint32_t total_wait_ms = 0;
    uint64_t os_errors = 0;
};

struct ko_transport_stats {
    ko_transport_relay_stats relays;
    ko_transport_traffic_stats traffic;
    ko_transport_path_stats paths;
    std::optional<ko_transport_socket_stats> socket;
    bool is_scrambled = false;
    bool is_group_call = false;
};
ko_transport_stats ko_transport_get_stats(transport_p2p* transport);
/// Bytes that came from that peer; none when the transport doesn't know it.
std::optional<ko_transport_rx_sources> ko_transport_get_peer_rx_sources(transport_p2p* transport, const char* jid_text);
/// A new segment of statistics begins.
void ko_transport_reset_stats(transport_p2p* transport);
