#pragma once

/// The video jitter buffer: received RTP packets, each in the slot of its sequence number, until the decoder takes
/// those of a picture.
///
/// It has no lock: its stream's guards it.

#include <pjmedia/frame.h>
#include <pjmedia/vid_stream_stat.h>

enum vid_jbuf_slot_type : int32_t {
    VID_JBUF_MISSING = 0,
    VID_JBUF_NORMAL = 1,
};

constexpr size_t VID_JBUF_PACKET_SIZE = 1480;

struct pjmedia_vid_jbuf {
    const char* name = "";

    // One for each slot. They form a ring.
    vid_jbuf_slot_type* types = nullptr;
    pj_timestamp* arrivals = nullptr;
    pjmedia_frame* frames = nullptr;
    uint8_t* content = nullptr;  ///< VID_JBUF_PACKET_SIZE bytes for each
    uint32_t capacity = 0;       ///< slots

    uint32_t head = 0;  ///< slot of the first packet
    uint32_t size = 0;  ///< slots from there to the last packet
    uint16_t head_seq = 0;
    bool has_head_seq = false;  ///< false until the first packet after a reset

    // Statistics
    uint32_t empty = 0;
    uint32_t discarded = 0;
    uint32_t lost = 0;
    uint32_t gets = 0;
    uint32_t puts = 0;
    uint32_t resets = 0;

    uint32_t slot(uint32_t index) const { return (head + index) % capacity; }
    /// None for a packet that is missing, and behind the last one.
    const pjmedia_frame* peek(uint32_t index) const
    {
        return index < size && types[slot(index)] == VID_JBUF_NORMAL ? &frames[slot(index)] : nullptr;
    }
};

/// The name must outlive it.
pj_status_t pjmedia_vid_jbuf_create(pj_pool_t* pool, const char* name, uint32_t capacity, pjmedia_vid_jbuf** out);
void pjmedia_vid_jbuf_reset(pjmedia_vid_jbuf* jbuf);
void pjmedia_vid_jbuf_log_summary(const pjmedia_vid_jbuf* jbuf);
void pjmedia_vid_jbuf_get_state(const pjmedia_vid_jbuf* jbuf, pjmedia_vid_jbuf_state* out);
void pjmedia_vid_jbuf_reset_stat(pjmedia_vid_jbuf* jbuf);

/// Copies the packet into the slot of its `rtp_seq`. When the buffer is full the oldest ones leave. PJ_EIGNORED or
/// PJ_ETOOSMALL for one that comes too late, PJ_EEXISTS for one that is there.
pj_status_t pjmedia_vid_jbuf_put(pjmedia_vid_jbuf* jbuf, const pjmedia_frame& packet);
/// Takes packets from the head, missing ones among them.
void pjmedia_vid_jbuf_remove(pjmedia_vid_jbuf* jbuf, uint32_t count, bool is_discard);

/// Lists the sequence numbers that are missing from slot `start` on, counted from the head. Packets that are followed
/// by one younger than `min_age_ms` may only be late and don't count. Returns how many are missing, which may be more
/// than the array holds.
size_t vid_jbuf_get_missing_seqs(const pjmedia_vid_jbuf* jbuf, uint16_t* seqs, size_t capacity, uint16_t start,
                                 uint32_t min_age_ms);
