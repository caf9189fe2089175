#pragma once

/// Pictures that come before the streams are set up. Without them the first key frame would be lost, and the next one
/// may be seconds away. Sound isn't kept: it would be late for the rest of the call.

#include <optional>

#include "../transport_p2p_state.h"

/// Under the transport's `stats_mutex`. While they are handed over, the packets belong to who does that.
struct ko_early_pictures {
    enum progress { NONE, WAITING, OVER };
    std::atomic<progress> state{NONE};  ///< also read without the mutex
    moment first;
    uint8_t* packets = nullptr;  ///< each behind an `early_picture` that describes it
    size_t size = 0;

    std::atomic<uint32_t> wait_ms{0};  ///< for which pictures may wait; 0: they don't
    std::atomic<bool> are_streams_ready{false};
};

pj_status_t ko_early_pictures_create(transport_p2p* transport);
/// What waited in vain is forgotten, and later pictures may wait anew.
void ko_early_pictures_restart(transport_p2p* transport);

/// False when nobody needs to wait for the streams, or has done so for too long.
bool keep_early_picture(transport_p2p* transport, const uint8_t* packet, size_t size,
                        std::optional<uint32_t> rollover_counter);
/// Once the streams are there: the worker that brings the next datagram takes those that waited along.
void hand_over_early_pictures(transport_p2p* transport);
