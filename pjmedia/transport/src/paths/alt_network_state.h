#pragma once

/// What is known of the device's other networks.

#include <pj/timer.h>

#include "alt_network.h"

struct ko_alt_network {
    // Under `alt_network_mutex`.

    ko_alt_network_state state = kAltNetworkIdle;
    uint32_t pongs[KO_MAX_CONNECTIONS] = {};
    uint32_t round = 0;
    pj_sockaddr chosen;       ///< the interface that did best; no family: none
    bool is_allowed = false;  ///< by the user

    // What went over a cellular network that the user may not know to be in use.

    std::atomic<uint64_t> cell_bytes{0};
    std::atomic<uint64_t> audio_cell_bytes{0};
    std::atomic<uint64_t> video_cell_bytes{0};
    std::atomic<bool> is_over_limit{false};

    pj_timer_entry ping_timer;
    pj_timer_entry evaluation_timer;
    pj_timer_entry switch_timer;
};
