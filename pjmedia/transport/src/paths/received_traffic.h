#pragma once

/// When media came last, and which way: silence is told by it.

#include <atomic>

#include <pj/sockaddr.h>

#include "../moment.h"

/// Any thread reads it. The receive path writes, and whoever begins to listen anew.
struct received_traffic {
    moment last;                                ///< the last datagram that counts as traffic
    moment first_rtp;                           ///< no media have come yet while it isn't set
    std::atomic<uint32_t> first_ssrc{0};        ///< of the first packet of all
    std::atomic<bool> are_peers_paused{false};  ///< as the last peer told: silence says nothing then

    std::atomic<int32_t> over_pair{-1};   ///< the direct path on which the last packet came, or
    std::atomic<int32_t> over_relay{-1};  ///< the relay from which it did
    moment last_from_pair;                ///< from any direct path
    moment last_from_selected_pair;       ///< or when it was selected
    moment pair_selected;

    pj_sockaddr relay_address;  ///< of the last relay that sent media; under `relay_api_mutex`
    pj_sockaddr source;         ///< of the last packet; under `stats_mutex`

    /// Another network may follow.
    void forget_ways()
    {
        last_from_pair.clear();
        last_from_selected_pair.clear();
        over_pair = over_relay = -1;
    }
};
