/// The video jitter buffer.

#include "video/vid_jbuf.h"

#include <pj/time.h>

size_t vid_jbuf_get_missing_seqs(const pjmedia_vid_jbuf* jbuf, uint16_t* seqs, size_t capacity, uint16_t start,
                                 uint32_t min_age_ms)
{
    pj_timestamp now;
    pj_get_timestamp(&now);

    size_t count = 0;
    size_t before_gap = 0;  // the count without the gap that is open
    for (uint32_t i = start; i < jbuf->size; ++i) {
        const uint32_t slot = (jbuf->head + i) % jbuf->capacity;
        if (jbuf->types[slot] == VID_JBUF_MISSING) {
            if (count < capacity)
                seqs[count] = static_cast<uint16_t>(jbuf->head_seq + i);
            count++;
        } else if (jbuf->types[slot] == VID_JBUF_NORMAL) {
            if (pj_elapsed_msec(&jbuf->arrivals[slot], &now) < min_age_ms)
                count = before_gap;
            before_gap = count;
        }
    }
    return count;
}
