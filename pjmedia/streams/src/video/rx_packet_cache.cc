/// The cache of received packets.

#include "video/rx_packet_cache.h"

#include <cstring>
#include <utility>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>

#include "seq_num_diff.h"

namespace {

// Holds packets in a ring of fixed size, in the order they came, and gives them back by sequence
// number. Adding appends behind the last entry and gives up the one at the front when there is no
// room; popping searches the entries in use for the earliest. Each entry owns one piece of a
// common block of memory, and that ownership moves along when entries trade places.
constexpr char SENDER[] = "rx_packet_cache";

// Counts from the front of the ring, so an index equal to `count` is the first free entry as long
// as the cache isn't full.
rx_cached_packet& at(ko_rx_packet_cache* cache, size_t index)
{
    return cache->entries[(cache->first + index) % cache->entries.size()];
}

}  // namespace

pj_status_t ko_rx_packet_cache_create(pj_pool_t* pool, const char* name, uint32_t capacity, ko_rx_packet_cache** out)
{
    auto* cache = pj_pool_new<ko_rx_packet_cache>(pool);
    auto* entries = static_cast<rx_cached_packet*>(pj_pool_calloc(pool, capacity, sizeof(rx_cached_packet)));
    auto* buffers = static_cast<uint8_t*>(pj_pool_calloc(pool, capacity, rx_cached_packet::CAPACITY));
    if (!cache || !entries || !buffers)
        return PJ_ENOMEM;
    for (size_t i = 0; i < capacity; i++)
        entries[i].buf = buffers + i * rx_cached_packet::CAPACITY;
    cache->name = name;
    cache->entries = {entries, capacity};
    PJ_LOG(4, SENDER, "Create rx_packet_cache %s", name);
    *out = cache;
    return PJ_SUCCESS;
}

pj_status_t ko_rx_packet_cache_add(ko_rx_packet_cache* cache, const rx_cached_packet& packet, const uint8_t* data)
{
    if (packet.size > rx_cached_packet::CAPACITY)
        return pj_invalid_arg();
    // Has to come before the entry is chosen: in a full ring there is no free one, and the count
    // would outgrow it.
    if (cache->count == cache->entries.size()) {
        PJ_LOG(4, SENDER, "ko_rx_packet_cache_add: rx_packet_cache name %s is full, buffer at idx %zu is discarded.",
               cache->name, cache->first);
        cache->first = (cache->first + 1) % cache->entries.size();
        cache->count--;
    }
    rx_cached_packet& entry = at(cache, cache->count++);
    // The assignment below overwrites the pointer with the caller's, so the entry's own buffer is
    // saved first.
    uint8_t* buffer = entry.buf;
    entry = packet;
    entry.buf = static_cast<uint8_t*>(std::memcpy(buffer, data, packet.size));
    return PJ_SUCCESS;
}

rx_cached_packet* ko_rx_packet_cache_pop(ko_rx_packet_cache* cache)
{
    if (cache->count == 0)
        return nullptr;
    size_t least = 0;
    for (size_t i = 1; i < cache->count; i++) {
        // Below 0, packet i comes before the best so far. Of equal numbers the one nearer to the
        // front wins.
        if (seq_num_diff(at(cache, least).seq, at(cache, i).seq) < 0)
            least = i;
    }
    rx_cached_packet& front = at(cache, 0);
    // Brings the packet to the front, where the ring can let go of it without a hole. From 12, 10,
    // 11 the 10 leaves, and 12, 11 remain. Their buffers are swapped with them.
    std::swap(front, at(cache, least));
    cache->first = (cache->first + 1) % cache->entries.size();
    cache->count--;
    return &front;
}
