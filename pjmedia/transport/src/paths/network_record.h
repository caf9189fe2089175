#pragma once

/// What the files about traffic and networks keep.

#include <ko/stopwatch.h>
#include <pjmedia/utils/sliding_window.h>

#include "network_state.h"

struct rbwe;

constexpr size_t KO_MAX_RX_ESTIMATORS = 31;

/// As the user would call it; a worse one has a lower number.
enum network_health : int32_t {
    kNetworkHealthMeasuring = 0,
    kNetworkHealthNoNetwork = 1,
    kNetworkHealthVeryPoor = 2,
    kNetworkHealthPoor = 3,
    kNetworkHealthAverage = 4,
    kNetworkHealthGood = 5,
    kNetworkHealthVeryGood = 6,
};

struct ko_network_state {
    std::atomic<bool> has_traffic{false};  ///< packets were sent or received since the worker looked
    moment last_packet_rx;                 ///< of any kind, unlike the last one in received_traffic
    std::atomic<ko_network_medium> medium{kNetworkMediumNone};
    std::atomic<bool> is_on_default{true};  ///< the first connection has the host's default address

    // ---- under `list_mutex` ----

    // Whether media come in.

    bool is_receiving = false;
    ko_stopwatch rx_stopped;  ///< running while they stopped
    int32_t total_rx_stopped_ms = 0;
    bool was_start_skipped = false;  ///< packets went out before any came in
    moment last_signaling_probe;     ///< asked for since media stopped
    bool was_silence_handled = false;
    moment last_peer_probe;  ///< the peer's own signaling probe

    bool may_check_families = true;  ///< relays may be asked over both at the next gathering
    /// The address that packets left from when the sockets were made. Without a family: there was no way out.
    pj_sockaddr way_out;
    moment last_address_check;
    uint32_t bound_mismatches = 0;  ///< checks that found no interface with the socket's address

    rbwe* rx_estimators[KO_MAX_RX_ESTIMATORS] = {};
    size_t rx_estimator_count = 0;

    // ---- under `relay_api_mutex` ----

    network_health health = kNetworkHealthMeasuring;
    moment health_computed;

    // ---- under `stats_mutex` ----

    sliding_window_meter tx_audio;
    sliding_window_meter tx_video;
    sliding_window_meter tx_total;
    moment last_bitrate_log;
};
