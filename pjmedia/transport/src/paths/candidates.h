#pragma once

/// The addresses under which both sides may be reached. Under `list_mutex`.

#include <algorithm>

#include <pjmedia/transport_p2p.h>

#include "../bounded_list.h"
#include "../moment.h"

constexpr size_t KO_P2P_KEY_SIZE = 16;

/// Ports under which relays saw this client.
struct reflexive_ports {
    pj_sockaddr first;  ///< the first address that one told; the ports are those at it
    uint16_t lowest = 0;
    uint16_t highest = 0;
    moment last_allocate;  ///< cleared by who has looked at the ports
};

struct transport_candidates {
    bounded_list<ko_candidate, KO_MAX_CANDIDATES> local;
    bounded_list<ko_candidate, KO_MAX_CANDIDATES> remote;
    reflexive_ports seen_ports;
    int32_t generation = 0;   ///< rises when the transport is reset: newer candidates come first
    pj_sockaddr rte_address;  ///< this client's, as the service sees it
};

/// They sign the checks between both.
struct direct_path_keys {
    uint8_t of_peer[KO_P2P_KEY_SIZE] = {};  ///< for what is sent to him
    uint8_t own[KO_P2P_KEY_SIZE] = {};      ///< for what he sends
};
