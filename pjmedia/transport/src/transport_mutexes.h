#pragma once

/// The mutexes of the network transport, in the order in which they are taken. None is held while a callback of the
/// user runs.

#include <ko/mutex.h>
#include <pj/sync.h>

struct transport_mutexes {
    // These are recursive.

    ko_mutex* rx_mutex = nullptr;             ///< what comes from relays and peers
    ko_mutex* list_mutex = nullptr;           ///< candidates and their pairs, sockets
    ko_mutex* relay_api_mutex = nullptr;      ///< relays, their election, subscriptions, peers
    ko_mutex* relay_context_mutex = nullptr;  ///< standing with the relays, batched latencies, the selected pair
    ko_mutex* alt_network_mutex = nullptr;    ///< the second network, and whether sockets can still send

    pj_mutex_t* stats_mutex = nullptr;  ///< for single values; nothing is taken under it
    /// Taken last by whoever sends: slots, sockets, route, options and the scrambler. Sockets are closed outside it.
    pj_mutex_t* send_mutex = nullptr;
};

/// Holds the four mutexes that guard the state as a whole.
class transport_lock_all {
public:
    explicit transport_lock_all(const transport_mutexes* mutexes)
        : rx_(mutexes->rx_mutex),
          list_(mutexes->list_mutex),
          relay_api_(mutexes->relay_api_mutex),
          relay_context_(mutexes->relay_context_mutex)
    {
    }

private:
    ko_mutex_guard rx_;
    ko_mutex_guard list_;
    ko_mutex_guard relay_api_;
    ko_mutex_guard relay_context_;
};
