#pragma once

/// Chooses between IPv4 and IPv6 while relays are bound: when they answer only over the other family, the call changes
/// over. Unless told otherwise, `relay_api_mutex` is held.

#include <atomic>

#include <pj/sockaddr.h>
#include <pjmedia/transport_p2p.h>

#include "../moment.h"

struct transport_address_families {
    uint16_t in_use = PJ_AF_INET;             ///< in which relays are reached
    std::atomic<bool> are_both_asked{false};  ///< relays are asked over both, and the sockets serve both

    moment binds_started;
    uint16_t decided = PJ_AF_UNSPEC;  ///< what has come of it; no family: nothing yet
    moment last_ping;                 ///< over the other family
};

/// When sockets are made: whether relays are to be asked over both families. No other mutex is held.
void ko_transport_decide_parallel_af_check(transport_p2p* transport);
/// Relays are about to be bound.
void ko_transport_alt_af_controller_init(transport_address_families* families);
/// At each answer to a bind, and each time the worker's timer runs.
void ko_transport_alt_af_controller_step(transport_p2p* transport);
/// Whether relays are to be pinged over the other family. Not more often than each `interval_ms`.
bool ko_transport_alt_af_controller_may_ping(transport_address_families* families, uint32_t interval_ms);
