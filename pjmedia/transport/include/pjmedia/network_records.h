#pragma once

/// What a call and its network transport tell each other: addresses, latencies, peers.

#include <ko/participant_snapshot.h>
#include <pj/sockaddr.h>
#include <pjmedia/relay_list.h>

struct transport_peer_info {
    const char* jid_text = "";
    uint16_t pid = KO_NO_PID;
    ko_device_ssrcs ssrcs;
};

// ---- direct paths ----

struct ko_candidate {
    pj_sockaddr address;
    uint8_t priority = 0;
    bool is_port_predicting = false;  ///< the peer should also try the ports behind this one
    bool is_host = false;             ///< local ones: the address of a socket, not one that a relay told
    bool is_learnt = false;           ///< the peer's: a check came from there, and he hasn't told it
};
constexpr size_t KO_MAX_CANDIDATES = 20;

// ---- relays ----

/// A relay with how long packets take to it.
struct transport_relay_latency {
    pj_sockaddr address;
    uint32_t latency = 0;  ///< packed: see ko_relay_latency_decode()
    uint32_t tx_bitrate = 0;
    uint32_t rx_bitrate = 0;
};
/// Data of kSendRelayLatencyInfo.
struct transport_relay_latency_info {
    int32_t transaction_id = -1;
    transport_relay_latency relay;
};
struct transport_latency_batch {
    int32_t transaction_id = -1;
    transport_relay_latency entries[KO_MAX_RELAYS];
    size_t count = 0;
    int32_t report_type = 0;
};
struct ko_relay_latency {
    int32_t latency_ms = 0;
    uint8_t round = 0;
    bool is_reachable = false;
    bool is_absolute = false;  ///< there and back; else the clocks of both ends were compared
};
ko_relay_latency ko_relay_latency_decode(uint32_t packed);
