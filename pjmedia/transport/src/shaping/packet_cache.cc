/// A ring of sent packets.

#include "shaping/packet_cache.h"

#include <algorithm>
#include <utility>

#include <ko/params/tp.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/rtp.h>
#include <pjmedia/traffic_shaper.h>

#include "packets/sending.h"

namespace {

constexpr char SENDER[] = "ko_transport.cc";

ko_packet_ring& ring_of(ko_packet_cache* cache, ko_media_type kind)
{
    return kind == kMediaTypeVideo ? cache->video : cache->audio;
}

/// Success when the packet may go out again now.
pj_status_t check_resend(const ko_packet_cache& cache, ko_media_type kind, const ko_packet_cache_entry& entry,
                         uint32_t min_interval_ms, const pj_timestamp& now)
{
    const uint32_t limit = kind == kMediaTypeVideo ? cache.max_video_resends : cache.max_audio_resends;
    if (entry.resend_count >= limit) {
        PJ_LOG(3, SENDER, "transport_resend_rtp: seq pt %d %u too many retries (%u)", kind, entry.seq,
               entry.resend_count);
        return PJ_ETOOMANY;
    }
    if (entry.never_resend) {
        PJ_LOG(3, SENDER, "transport_resend_rtp: ignored pt %d seq %u", kind, entry.seq);
        return PJ_EIGNORED;
    }
    const bool is_too_soon =
        entry.last_resend.u64 != 0 && pj_elapsed_msec64(&entry.last_resend, &now) <= min_interval_ms;
    return is_too_soon ? PJ_EIGNORED : PJ_SUCCESS;
}

/// Copies the packet that is asked for, so that nobody waits for the cache while it is sent.
pj_status_t take_for_resend(ko_packet_cache* cache, ko_media_type kind, uint16_t seq, uint32_t min_interval_ms,
                            uint32_t ssrc, uint8_t (&packet)[KO_CACHED_PACKET_SIZE], size_t* size)
{
    const pj_mutex_guard lock(cache->lock);
    uint16_t oldest;
    ko_packet_cache_entry* entry = ko_packet_cache_lookup(cache, kind, seq, ssrc, &oldest);
    if (!entry) {
        PJ_LOG(3, SENDER, "transport_resend_rtp: can not find pt %d seq %u, oldest seq %u", kind, seq, oldest);
        return PJ_ENOTFOUND;
    }
    const pj_timestamp now = pj_now();
    if (const pj_status_t status = check_resend(*cache, kind, *entry, min_interval_ms, now))
        return status;
    ++entry->resend_count;
    entry->last_resend = now;
    *size = entry->length;
    std::copy_n(entry->data, entry->length, packet);
    return PJ_SUCCESS;
}

}  // namespace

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
    if (cache->capacity || params.tx_cache_size_pkts == 0)
        return;
    for (ko_packet_ring* ring : {&cache->audio, &cache->video}) {
        ring->entries = static_cast<ko_packet_cache_entry*>(
            pj_pool_calloc(cache->pool, params.tx_cache_size_pkts, sizeof(ko_packet_cache_entry)));
        if (!ring->entries)
            return;
    }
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
    ko_packet_ring& ring = ring_of(cache, kind);
    ko_packet_cache_entry& entry = ring.entries[ring.written++ % cache->capacity];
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
    const ko_packet_ring& ring = ring_of(cache, kind);
    const size_t first = ring.written - std::min(ring.written, cache->capacity);
    *oldest = first < ring.written ? ring.entries[first % cache->capacity].seq : UINT16_MAX;
    for (size_t i = first; i < ring.written; ++i) {
        ko_packet_cache_entry& entry = ring.entries[i % cache->capacity];
        if (entry.seq == seq && (!cache->match_ssrc || entry.ssrc == ssrc))
            return &entry;
    }
    return nullptr;
}

// ---- operations ----

pj_status_t transport_resend_rtp(pjmedia_transport* base, ko_media_type kind, uint16_t seq, uint32_t min_interval_ms,
                                 size_t* sent_size, uint32_t ssrc)
{
    auto* transport = static_cast<transport_p2p*>(base);
    const transport_route route = transport_get_route(transport);
    const pj_sockaddr& destination = route.pair < 0 ? route.relay_address : route.peer_address;
    if (destination.family == PJ_AF_UNSPEC || (route.pair < 0 && !route.is_relay_active))
        return PJ_EBUG;
    uint8_t packet[KO_CACHED_PACKET_SIZE];
    size_t size = 0;
    if (const pj_status_t status =
            take_for_resend(transport->sending.cache, kind, seq, min_interval_ms, ssrc, packet, &size))
        return status;

    if (ko_traffic_shaper* shaper = transport->sending.shaper)
        ko_traffic_shaper_charge_resend(shaper, size);
    const pj_status_t status =
        pjmedia_transport_call(transport, &pjmedia_transport_op::send_rtp2, packet, size, PJMEDIA_SEND_NO_CACHE, 0);
    if (status != PJ_SUCCESS) {
        PJ_LOG(3, SENDER, "transport_resend_rtp: pt %d seq %u failed to resend with status %d", kind, seq, status);
        return status;
    }
    size += ko_packet_overhead(destination);
    transport_traffic_count& resends = transport->traffic.tx[kTrafficResend];
    ++resends.packets;
    resends.bytes += size;
    if (sent_size)
        *sent_size = size;
    return PJ_SUCCESS;
}

pj_status_t transport_get_pkt_cache(pjmedia_transport* base, ko_packet_cache** cache)
{
    *cache = static_cast<transport_p2p*>(base)->sending.cache;
    return PJ_SUCCESS;
}

pj_status_t transport_save_pkt_tx_cache(pjmedia_transport* base, const void* packet, size_t size)
{
    if (size < PJMEDIA_RTP_HEADER_SIZE)
        return pj_invalid_arg();
    const uint8_t payload_type = pjmedia_rtp_payload_type(static_cast<const pjmedia_rtp_header*>(packet));
    if (payload_type < 120 || payload_type > 123)
        return pj_invalid_arg(PJ_EBUG);
    ko_packet_cache_store(static_cast<transport_p2p*>(base)->sending.cache, packet, size, kMediaTypeAudio, false);
    return PJ_SUCCESS;
}
