/// The video jitter buffer.

#include "video/vid_jbuf.h"

#include <algorithm>
#include <cstring>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>

#include "seq_num_diff.h"

namespace {

// Sorts packets by their distance from a head that has both a slot and a sequence number, and the
// two move on together. A put finds the distance, makes room if it lies beyond the ring and copies
// the packet; removal frees slots from the head on. The slot types alone tell what is there, since
// frames and contents of freed slots stay behind. Gaps between packets count in the size, and from
// them the missing numbers are listed.
constexpr char SENDER[] = "vid_jbuf.c";
/// With an empty buffer, a packet that is so far ahead has nothing to wait for.
constexpr int32_t LONGEST_HOLE_AT_START = 34;
/// The peer began anew.
constexpr uint32_t RESTART_DISTANCE = 3001;

// Gives the head a number but doesn't move it. The buffer must be empty, or the packets in it
// would change their numbers.
void begin_at(pjmedia_vid_jbuf* jbuf, uint16_t seq)
{
    jbuf->head_seq = seq;
    jbuf->has_head_seq = true;
}

/// Makes room for a packet that is `distance` slots behind the head, and tells its distance then.
uint32_t make_room(pjmedia_vid_jbuf* jbuf, uint16_t seq, uint32_t distance)
{
    if (distance < jbuf->capacity)
        return distance;
    // The reset also forgets the head's number, so the new one is set after it.
    if (distance >= RESTART_DISTANCE) {
        pjmedia_vid_jbuf_reset(jbuf);
        begin_at(jbuf, seq);
        return 0;
    }
    // With 100 slots and 90 in use, a distance of 120 is 21 too many. The 21 oldest slots go, and
    // the packet then lies at 99, the last slot.
    const uint32_t excess = distance - jbuf->capacity + 1;
    if (excess >= jbuf->size) {
        // Nothing would be left, so the head goes straight to the new packet. Removal moves the
        // head's number on, so it has to come first.
        pjmedia_vid_jbuf_remove(jbuf, jbuf->size, true);
        begin_at(jbuf, seq);
        return 0;
    }
    pjmedia_vid_jbuf_remove(jbuf, excess, true);
    return distance - excess;
}

void store(pjmedia_vid_jbuf* jbuf, uint32_t slot, const pjmedia_frame& packet)
{
    pjmedia_frame& frame = jbuf->frames[slot];
    // Copies the caller's pointer too; the next lines turn the frame to the slot's own memory.
    frame = packet;
    frame.buf = std::memcpy(jbuf->content + slot * VID_JBUF_PACKET_SIZE, packet.buf, packet.size);
    frame.capacity = VID_JBUF_PACKET_SIZE;
    jbuf->types[slot] = VID_JBUF_NORMAL;
    jbuf->arrivals[slot] = pj_now();
}

pj_status_t put(pjmedia_vid_jbuf* jbuf, const pjmedia_frame& packet)
{
    if (packet.size > VID_JBUF_PACKET_SIZE)
        return pj_invalid_arg(PJ_ETOOBIG);
    const uint16_t seq = packet.rtp_seq;
    if (!jbuf->has_head_seq)
        begin_at(jbuf, seq);
    const int32_t ahead = seq_num_diff(jbuf->head_seq, seq);
    // The head has already passed this number. The two results differ in the statistics:
    // pjmedia_vid_jbuf_put() counts PJ_ETOOSMALL, for key frames and last packets, as discarded,
    // but not PJ_EIGNORED.
    if (ahead < 0)
        return packet.bit_info & (PJMEDIA_VIDEO_FRAME_KEY | PJMEDIA_VIDEO_FRAME_LAST_PACKET) ? PJ_ETOOSMALL
                                                                                             : PJ_EIGNORED;
    auto distance = static_cast<uint32_t>(ahead);
    // Moving the head leaves no gap behind, so the numbers between are never listed as missing. A
    // packet only 5 ahead keeps its gap, and those before it still have their slots.
    if (jbuf->size == 0 && ahead > LONGEST_HOLE_AT_START) {
        PJ_LOG(4, SENDER, "jb_framelist_put_at(): move origin from %d to %d", jbuf->head_seq, seq);
        begin_at(jbuf, seq);
        distance = 0;
    }
    distance = make_room(jbuf, seq, distance);
    // Only now, as making room may have moved the head.
    const uint32_t slot = jbuf->slot(distance);
    if (jbuf->types[slot] != VID_JBUF_MISSING)
        return PJ_EEXISTS;
    store(jbuf, slot, packet);
    // With a size of 3, a packet at distance 5 makes it 6, and slots 3 and 4 are a gap. One that
    // fills a gap leaves the size alone.
    jbuf->size = std::max(jbuf->size, distance + 1);
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t pjmedia_vid_jbuf_create(pj_pool_t* pool, const char* name, uint32_t capacity, pjmedia_vid_jbuf** out)
{
    auto* jbuf = pj_pool_new<pjmedia_vid_jbuf>(pool);
    // The slots are found by a remainder of the capacity, which therefore can't be 0.
    if (!jbuf || capacity == 0)
        return pj_invalid_arg(PJ_ENOMEM);
    jbuf->name = name;
    jbuf->capacity = capacity;
    // Zeroed memory matters here: 0 is VID_JBUF_MISSING, so every slot starts out free.
    jbuf->types = static_cast<vid_jbuf_slot_type*>(pj_pool_calloc(pool, capacity, sizeof *jbuf->types));
    // The rest is only read where a packet lies. Most of it never is touched, and so takes no memory.
    jbuf->arrivals = static_cast<pj_timestamp*>(pj_pool_alloc(pool, capacity * sizeof *jbuf->arrivals));
    jbuf->frames = static_cast<pjmedia_frame*>(pj_pool_alloc(pool, capacity * sizeof *jbuf->frames));
    jbuf->content = static_cast<uint8_t*>(pj_pool_alloc(pool, capacity * VID_JBUF_PACKET_SIZE));
    if (!jbuf->types || !jbuf->arrivals || !jbuf->frames || !jbuf->content)
        return PJ_ENOMEM;
    PJ_LOG(4, SENDER, "pjmedia_vid_jbuf_create frame size %zu, max_count %u", VID_JBUF_PACKET_SIZE, capacity);
    *out = jbuf;
    return PJ_SUCCESS;
}

void pjmedia_vid_jbuf_reset(pjmedia_vid_jbuf* jbuf)
{
    PJ_LOG(4, SENDER, "pjmedia_vid_jbuf_reset");
    // What still lay in the buffer counts as discarded. The statistics themselves go on.
    pjmedia_vid_jbuf_remove(jbuf, jbuf->size, true);
    jbuf->has_head_seq = false;
    jbuf->resets++;
}

void pjmedia_vid_jbuf_log_summary(const pjmedia_vid_jbuf* jbuf)
{
    PJ_LOG(3, SENDER,
           "%s VID JB summary (PJMedia): Config: max_frames=%u size=%u lost=%u discard=%u empty=%u gets=%u puts=%u "
           "reset=%u",
           jbuf->name, jbuf->capacity, jbuf->size, jbuf->lost, jbuf->discarded, jbuf->empty, jbuf->gets, jbuf->puts,
           jbuf->resets);
}

void pjmedia_vid_jbuf_get_state(const pjmedia_vid_jbuf* jbuf, pjmedia_vid_jbuf_state* out)
{
    *out = {.size = jbuf->size,
            .empty = jbuf->empty,
            .discarded = jbuf->discarded,
            .lost = jbuf->lost,
            .gets = jbuf->gets,
            .puts = jbuf->puts,
            .resets = jbuf->resets};
}

void pjmedia_vid_jbuf_reset_stat(pjmedia_vid_jbuf* jbuf)
{
    jbuf->empty = jbuf->discarded = jbuf->lost = jbuf->gets = jbuf->puts = jbuf->resets = 0;
}

pj_status_t pjmedia_vid_jbuf_put(pjmedia_vid_jbuf* jbuf, const pjmedia_frame& packet)
{
    const pj_status_t status = put(jbuf, packet);
    jbuf->discarded += status != PJ_SUCCESS && status != PJ_EIGNORED;
    jbuf->puts++;
    return status;
}

void pjmedia_vid_jbuf_remove(pjmedia_vid_jbuf* jbuf, uint32_t count, bool is_discard)
{
    count = std::min(count, jbuf->size);
    // Frees the slots while the head is still in its old place, as slot() counts from there. Slots
    // outside the size are thus free, which put() needs to store a packet in them.
    for (uint32_t i = 0; i < count; i++)
        jbuf->types[jbuf->slot(i)] = VID_JBUF_MISSING;
    jbuf->head = jbuf->slot(count);
    jbuf->size -= count;
    // Wraps like the sequence numbers do: 65534 and 3 more give 1.
    jbuf->head_seq = static_cast<uint16_t>(jbuf->head_seq + count);
    if (is_discard)
        jbuf->discarded += count;
}

// Walks from `start` to the end and settles each gap at the packet behind it. The last slot in the
// size holds a packet, so no gap stays open.
size_t vid_jbuf_get_missing_seqs(const pjmedia_vid_jbuf* jbuf, uint16_t* seqs, size_t capacity, uint16_t start,
                                 uint32_t min_age_ms)
{
    const pj_timestamp now = pj_now();

    size_t count = 0;
    size_t before_gap = 0;  // the count without the gap that is open
    for (uint32_t i = start; i < jbuf->size; ++i) {
        const uint32_t slot = jbuf->slot(i);
        if (jbuf->types[slot] == VID_JBUF_MISSING) {
            // The count goes on past the array, so the caller can see that it was too small.
            if (count < capacity)
                seqs[count] = static_cast<uint16_t>(jbuf->head_seq + i);
            count++;
        } else {
            // Takes back the gap just before a young packet. If 101 and 103 are missing, 102 is
            // old and 104 is young, the count goes 1, 2 and back to 1, which leaves 101. The array
            // may still hold 103 behind the returned count.
            if (pj_elapsed_msec(&jbuf->arrivals[slot], &now) < min_age_ms)
                count = before_gap;
            before_gap = count;
        }
    }
    return count;
}
