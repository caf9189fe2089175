#pragma once

/// The relays of a call, as the service names them and as the transport gets them.

#include <pj/types.h>

constexpr size_t KO_MAX_RELAYS = 8;
constexpr size_t KO_RELAY_TOKEN_SIZE = 512;

enum ko_transport_protocol : int32_t {
    kTransportProtocolUDP = 0,
    kTransportProtocolTCP = 1,
};
constexpr size_t KO_TRANSPORT_PROTOCOLS = 2;

/// Addresses and ports in network order; what is absent is 0.
struct relay_endpoint {
    uint32_t ipv4 = 0;
    uint8_t ipv6[16] = {};
    uint16_t ipv4_port = 0;
    uint16_t ipv6_port = 0;

    bool operator==(const relay_endpoint&) const = default;
};

/// An endpoint as a message names it: with an address of either family, or of both.
struct parsed_endpoint : relay_endpoint {
    bool has_ipv4 = false;
    bool has_ipv6 = false;
};

struct relay_entry {
    uint8_t relay_id = 0;
    uint8_t token_index = 0;  ///< of the token that this client shows to the relay
    relay_endpoint endpoints[KO_TRANSPORT_PROTOCOLS] = {};
    bool recommended = false;  ///< by the service
    bool is_xpop = false;      ///< named by its "xtoken"
};

struct relay_list {
    uint8_t count = 0;
    relay_entry entries[KO_MAX_RELAYS];  ///< in the order in which they were first named
};

/// Adds an endpoint to the relay, which is new or in the list already; of `relay`, the endpoints are not looked at.
/// PJ_EIGNORED when the list has no room for another relay. After any failure it is as it was.
pj_status_t relay_list_add_endpoint(relay_list* list, const relay_entry& relay, int32_t protocol,
                                    const parsed_endpoint& endpoint);

/// True when both name the same relays, in any order. Logs what is new.
bool relay_list_equals(const relay_list& before, const relay_list& after);

/// What a client shows to a relay.
struct relay_token {
    uint8_t data[KO_RELAY_TOKEN_SIZE] = {};
    uint32_t length = 0;
};

/// Relays with what it takes to use them. Tokens and keys are secrets.
struct relay_access {
    relay_list relays;
    uint8_t token_count = 0;
    relay_token tokens[KO_MAX_RELAYS];
    int32_t transaction_id = -1;  ///< a newer list has a higher one; -1: no relays were named
    uint8_t mi_key[24] = {};      ///< protects messages to the relays
    uint32_t mi_key_length = 0;   ///< 0: none
    int32_t trov_mi_tag_len = 0;  ///< of the tags between client and relay; 0: packets carry none
};
