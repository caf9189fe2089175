#pragma once

/// The packets that a stream has built, in a ring: those that wait, and those that may be wanted again.
///
/// Every entry has its own buffer, in which the stream builds the next packet. Whoever calls an operation, or looks
/// into the entries that it returned, holds the cache's lock over all of that.

#include <span>

#include <pj/sync.h>

/// `sent` of an entry that travelled behind a picture.
constexpr uint8_t STREAM_CACHE_PIGGYBACKED = 99;

/// What is known of a packet.
struct stream_cache_packet {
    uint16_t length = 0;  ///< bytes; 0: there is none
    uint32_t seq = 0;     ///< of video the RTP sequence number; of audio the number of the frame
    uint8_t sent = 0;     ///< how often it went out, or STREAM_CACHE_PIGGYBACKED

    // Video

    uint16_t frame_tag = 0;  ///< packets of one frame have the same

    // Audio

    bool is_valid = false;   ///< complete
    pj_timestamp time = {};  ///< of capture
    uint32_t bit_info = 0;   ///< pjmedia_audio_frame_bits
    bool has_voice = false;
    bool is_dtx = false;     ///< sent during silence
    bool after_dtx = false;  ///< the first one after it
};

struct stream_cache_entry : stream_cache_packet {
    uint8_t* buf = nullptr;
    uint16_t capacity = 0;
};

struct ko_stream_cache {
    pj_mutex_t* mutex = nullptr;
    std::span<stream_cache_entry> entries;
    size_t index = 0;  ///< of the oldest entry, into which the next packet goes
};

/// All buffers live in the pool.
pj_status_t ko_stream_cache_create(pj_pool_t* pool, uint32_t count, uint32_t entry_size, ko_stream_cache** out);
void ko_stream_cache_destroy(ko_stream_cache* cache);

class ko_stream_cache_guard : pj_mutex_guard {
public:
    explicit ko_stream_cache_guard(ko_stream_cache* cache) : pj_mutex_guard(cache->mutex) {}
};

/// Empties the entry for the next packet.
stream_cache_entry* ko_stream_cache_get_current(ko_stream_cache* cache);
/// The packet stands in that entry: the next one takes its turn.
void ko_stream_cache_put(ko_stream_cache* cache, const stream_cache_packet& packet);
/// The same for a packet of video that was sent. Returns the next entry.
stream_cache_entry* ko_stream_cache_commit_sent(ko_stream_cache* cache, uint16_t length, uint16_t rtp_seq,
                                                uint16_t frame_tag);
inline void ko_stream_cache_mark_sent(stream_cache_entry* entry, uint8_t sent)
{
    entry->sent = sent;
}

// ---- finding packets; `count` is how many entries `out` received ----

/// Those of the wanted RTP sequence numbers that are not older than the last key frame. PJ_ENOTFOUND when one is
/// missing, PJ_ETOOMANY when there is no room for all.
pj_status_t ko_stream_cache_get_nacked(ko_stream_cache* cache, uint16_t last_key_frame_seq,
                                       std::span<const uint16_t> wanted, std::span<stream_cache_entry*> out,
                                       size_t* count);
/// The packets that wait since `min_age_ms` or longer, oldest first. PJ_ETOOMANY when there are more than `out` holds.
pj_status_t ko_stream_cache_get_unsent(ko_stream_cache* cache, uint32_t min_age_ms, std::span<stream_cache_entry*> out,
                                       size_t* count);
/// Opus packets that can be joined: that with the number `seq`, and those right before it which are of the same kind,
/// oldest first. PJ_ENOTFOUND when it is not there.
pj_status_t ko_stream_cache_acquire_opus_fec_pkts(ko_stream_cache* cache, uint32_t seq,
                                                  std::span<stream_cache_entry*> out, size_t* count);
