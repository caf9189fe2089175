#pragma once

/// The video jitter buffer: received RTP packets, each in the slot of its sequence number.
///
/// It has no lock: its stream's guards it.

#include <pj/types.h>

enum vid_jbuf_slot_type : int32_t {
    VID_JBUF_MISSING = 0,
    VID_JBUF_NORMAL = 1,
    VID_JBUF_DISCARDED = 1024,
};

struct pjmedia_vid_jbuf {
    // One for each slot. They form a ring.
    vid_jbuf_slot_type* types = nullptr;
    pj_timestamp* arrivals = nullptr;
    uint32_t capacity = 0;  ///< slots

    uint32_t head = 0;  ///< slot of the first packet
    uint32_t size = 0;  ///< slots from there to the last packet
    uint16_t head_seq = 0;

    // Statistics of the decoding side
    uint32_t get_frames = 0;  ///< calls of get_frame that came to their end
    uint32_t decodable_frames = 0;
    uint32_t taken_frames = 0;  ///< by the decoder
};

inline void vid_jbuf_stat_inc_get_frame(pjmedia_vid_jbuf* jbuf)
{
    jbuf->get_frames++;
}
inline void vid_jbuf_stat_add_decodable(pjmedia_vid_jbuf* jbuf, int32_t count)
{
    jbuf->decodable_frames += static_cast<uint32_t>(count);
}
inline void vid_jbuf_stat_inc_frames(pjmedia_vid_jbuf* jbuf)
{
    jbuf->taken_frames++;
}

/// Lists the sequence numbers that are missing from slot `start` on, counted from the head. Packets that are followed
/// by one younger than `min_age_ms` may only be late and don't count. Returns how many are missing, which may be more
/// than the array holds.
size_t vid_jbuf_get_missing_seqs(const pjmedia_vid_jbuf* jbuf, uint16_t* seqs, size_t capacity, uint16_t start,
                                 uint32_t min_age_ms);
