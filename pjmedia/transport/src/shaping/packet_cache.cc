/// A ring of sent packets.

#include "shaping/packet_cache.h"

#include <algorithm>
#include <utility>

#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/rtp.h>

pj_status_t ko_packet_cache_create(pj_pool_t* pool, ko_packet_cache** out)
{
    if (!pool || !out)
        return pj_invalid_arg();
    pj_pool_t* own_pool = pj_pool_create(pool->factory, "vid_pkt_cache", 1000, 1000);
    if (!own_pool)
        return PJ_ENOMEM;
    auto* cache = pj_pool_new<ko_packet_cache>(own_pool);
    const pj_status_t status = cache ? pj_mutex_create_simple(own_pool, "vid_pkt_cache", &cache->lock) : PJ_ENOMEM;
    if (status != PJ_SUCCESS) {
        pj_pool_release(own_pool);
        return status;
    }
    cache->pool = own_pool;
    *out = cache;
    return PJ_SUCCESS;
}

void ko_packet_cache_destroy(ko_packet_cache* cache)
{
    if (!cache)
        return;
    pj_mutex_destroy(cache->lock);
    pj_pool_release(cache->pool);
}

void ko_packet_cache_configure(ko_packet_cache* cache, const ko_transport_params& params)
{
    const pj_mutex_guard lock(cache->lock);
    cache->match_ssrc = params.enable_tx_packet_cache_ssrc;
    cache->max_audio_resends = params.max_rtp_audio_packet_resends;
    cache->max_video_resends = params.max_rtp_video_packet_resends;
    if (cache->entries || params.tx_cache_size_pkts == 0)
        return;
    cache->entries = static_cast<ko_packet_cache_entry*>(
        pj_pool_calloc(cache->pool, params.tx_cache_size_pkts, sizeof(ko_packet_cache_entry)));
    if (cache->entries)
        cache->capacity = params.tx_cache_size_pkts;
}

void ko_packet_cache_store(ko_packet_cache* cache, const void* packet, size_t size, ko_media_type kind,
                           bool never_resend)
{
    if (size < PJMEDIA_RTP_HEADER_SIZE || size > KO_CACHED_PACKET_SIZE) {
        pj_invalid_arg();
        return;
    }
    const pj_mutex_guard lock(cache->lock);
    if (cache->capacity == 0)
        return;
    const auto* header = static_cast<const pjmedia_rtp_header*>(packet);
    ko_packet_cache_entry& entry = cache->entries[cache->written++ % cache->capacity];
    entry.kind = kind;
    entry.seq = pjmedia_rtp_seq(header);
    entry.ssrc = pjmedia_rtp_ssrc(header);
    entry.never_resend = never_resend;
    entry.resend_count = 0;
    entry.last_resend = {};
    entry.length = size;
    std::copy_n(static_cast<const uint8_t*>(packet), size, entry.data);
}

ko_packet_cache_entry* ko_packet_cache_lookup(ko_packet_cache* cache, ko_media_type kind, uint16_t seq, uint32_t ssrc,
                                              uint16_t* oldest)
{
    *oldest = UINT16_MAX;
    bool is_first = true;
    const size_t count = std::min(cache->written, cache->capacity);
    for (size_t i = cache->written - count; i < cache->written; ++i) {
        ko_packet_cache_entry& entry = cache->entries[i % cache->capacity];
        if (entry.kind != kind)
            continue;
        if (std::exchange(is_first, false))
            *oldest = entry.seq;
        if (entry.seq == seq && (!cache->match_ssrc || entry.ssrc == ssrc))
            return &entry;
    }
    return nullptr;
}
