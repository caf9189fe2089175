#pragma once

/// The last packets that the transport sent, protected as they went out, so that they can be sent again when a peer
/// misses them.

#include <pj/sync.h>
#include <pjmedia/transport.h>

#include "transport_p2p_state.h"

constexpr size_t KO_CACHED_PACKET_SIZE = 1480;

struct ko_packet_cache_entry {
    uint16_t seq = 0;
    uint32_t ssrc = 0;
    bool never_resend = false;
    uint32_t resend_count = 0;
    pj_timestamp last_resend;  ///< 0: never
    size_t length = 0;
    uint8_t data[KO_CACHED_PACKET_SIZE] = {};
};

struct ko_packet_ring {
    ko_packet_cache_entry* entries = nullptr;
    size_t written = 0;  ///< packets so far; the next one goes to `written` % the cache's capacity
};

struct ko_packet_cache {
    pj_pool_t* pool = nullptr;
    pj_mutex_t* lock = nullptr;               ///< an entry is used under it
    size_t capacity PJ_GUARDED_BY(lock) = 0;  ///< of each ring; 0: nothing is kept
    /// Has its own: one picture may need as many packets as some seconds of voice.
    ko_packet_ring audio PJ_GUARDED_BY(lock);
    ko_packet_ring video PJ_GUARDED_BY(lock);
    bool match_ssrc PJ_GUARDED_BY(lock) = false;
    uint32_t max_audio_resends PJ_GUARDED_BY(lock) = 0;
    uint32_t max_video_resends PJ_GUARDED_BY(lock) = 0;
};

/// Keeps an RTP packet. One that is longer than KO_CACHED_PACKET_SIZE is not kept.
void ko_packet_cache_store(ko_packet_cache* cache, const void* packet, size_t size, ko_media_type kind,
                           bool never_resend);
/// None when the packet isn't there any more. `oldest` gets the number of the eldest packet of that kind, 65535 without
/// any.
ko_packet_cache_entry* ko_packet_cache_lookup(ko_packet_cache* cache, ko_media_type kind, uint16_t seq, uint32_t ssrc,
                                              uint16_t* oldest) PJ_UNDER(cache->lock);

// ---- operations of the transport; pjmedia/transport.h tells what they do ----

pj_status_t transport_resend_rtp(pjmedia_transport* transport, ko_media_type kind, uint16_t seq,
                                 uint32_t min_interval_ms, size_t* sent_size, uint32_t ssrc);
pj_status_t transport_get_pkt_cache(pjmedia_transport* transport, ko_packet_cache** cache);
pj_status_t transport_save_pkt_tx_cache(pjmedia_transport* transport, const void* packet, size_t size);
