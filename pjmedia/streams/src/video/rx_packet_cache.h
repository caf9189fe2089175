#pragma once

/// Packets of the peer's stream that isn't decoded now. When the receiver goes over to that stream, it begins with
/// them.
///
/// Its stream guards it.

#include <span>

#include <pj/types.h>

struct rx_cached_packet {
    static constexpr size_t CAPACITY = 1480;
    uint8_t pt = 0;
    uint16_t seq = 0;
    uint32_t rtp_ts = 0;
    uint32_t ssrc = 0;
    size_t size = 0;
    uint8_t* buf = nullptr;  ///< the whole packet
};

struct ko_rx_packet_cache {
    const char* name = "";
    std::span<rx_cached_packet> entries;  ///< a ring
    size_t first = 0;                     ///< the oldest
    size_t count = 0;
};

/// The name must outlive it. PJ_ENOMEM also for a capacity of 0.
pj_status_t ko_rx_packet_cache_create(pj_pool_t* pool, const char* name, uint32_t capacity, ko_rx_packet_cache** out);
/// Copies `size` bytes of `data`. The oldest packet leaves a full cache. PJ_EINVAL for one that is too long.
pj_status_t ko_rx_packet_cache_add(ko_rx_packet_cache* cache, const rx_cached_packet& packet, const uint8_t* data);
/// Takes the packet that comes first in its stream; it stays valid until the next one is added. None when the cache is
/// empty.
rx_cached_packet* ko_rx_packet_cache_pop(ko_rx_packet_cache* cache);
