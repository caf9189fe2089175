/// The frames of the audio jitter buffer.

#include "jb_framelist.h"

#include <algorithm>
#include <cstring>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/codec.h>

#include "seq_num_diff.h"

namespace {

/// A frame further ahead can only come from a sender that began anew.
constexpr uint32_t FURTHEST_AHEAD = 3000;

// Gives the head slot this sequence number. From then on a frame's distance from the head is its
// number minus `origin`. Neither the head nor the size changes, so this suits an empty list:
// frames that are already there would get other numbers.
void anchor(jb_framelist* list, int32_t seq)
{
    list->has_origin = true;
    list->origin = list->max_seq = seq;
}

/// Nothing was left to play, and a frame comes that no late one will precede: what was lost in between is concealed
/// only up to a bound.
void anchor_empty_list(pjmedia_jbuf* jbuf, int32_t seq)
{
    jb_framelist& list = jbuf->list;
    const int32_t ahead = seq_num_diff(static_cast<uint32_t>(list.playout_seq), static_cast<uint32_t>(seq));
    // With 100 next to play, frame 110 and a bound of 4, the origin becomes 100 + 10 - 4 = 106:
    // four gaps from 106 to 109 stand before the frame. With a bound of 20 all ten stay.
    if (jbuf->param.max_playout_dist > 0 && list.playout_seq >= list.origin && ahead > 0) {
        list.origin = list.playout_seq + ahead - std::min(ahead, jbuf->param.max_playout_dist);
        return;
    }
    if (list.origin < seq)
        PJ_LOG(4, jbuf->name, "jb_framelist_put_at(): move origin from %d to %d", list.origin, seq);
    anchor(&list, seq);
}

/// Brings the list to where the frame has its place. `distance` is that from the head.
pj_status_t find_place(pjmedia_jbuf* jbuf, const pjmedia_frame& frame, int32_t max_disorder_distance, int32_t* distance)
{
    jb_framelist& list = jbuf->list;
    const auto seq = static_cast<int32_t>(frame.frame_seq);
    // The first frame of all defines where both the list and the playout begin.
    if (!list.has_origin) {
        anchor(&list, seq);
        list.playout_seq = seq;
    }
    // Its place has been played or removed already. Frames whose bit_info is below that of a
    // regular one are dropped without a log line, others are reported.
    if (seq_num_diff(static_cast<uint32_t>(list.origin), frame.frame_seq) < 0) {
        if (frame.bit_info < PJMEDIA_AUDIO_FRAME_REGULAR)
            return PJ_EIGNORED;
        PJ_LOG(3, jbuf->name, "jb_framelist_put_at(): PJ_ETOOSMALL ignore out of order normal frame");
        return PJ_ETOOSMALL;
    }
    list.max_seq = std::max(list.max_seq, seq);
    // The wrapping comparison found the frame to be no older, yet as a plain number it is smaller.
    // Frames in the list are renumbered to stand right before it: with three of them and frame 2,
    // the origin becomes -1 and the distance 3.
    if (seq < list.origin) {  // the numbers began anew
        list.origin = list.playout_seq = seq - list.size;
        list.max_seq = seq;
    }
    // An empty list normally begins anew at the frame. If disorder is expected and the frame is
    // near, the gaps stay, so that late frames find a place: with a distance of 5, up to 10
    // numbers ahead are kept, and 11 are not.
    if (list.size == 0 && (max_disorder_distance < 1 || 2 * max_disorder_distance < list.max_seq - list.origin))
        anchor_empty_list(jbuf, seq);

    // Unsigned, so that it also holds for an origin below zero.
    const uint32_t ahead = static_cast<uint32_t>(seq) - static_cast<uint32_t>(list.origin);
    if (ahead > FURTHEST_AHEAD) {
        jb_framelist_reset(jbuf);
        anchor(&list, seq);
    } else if (ahead >= list.slots.size()) {
        // Frames that still wait are not given up for one that doesn't fit; the caller gets an
        // error. An empty list can simply begin at the new frame. The log line is left out when
        // the list is full.
        if (list.size > 0) {
            if (list.size < list.capacity())
                PJ_LOG(3, jbuf->name, "jb_framelist_put_at(): PJ_ETOOMANY(): because distance is %u, capacity is %d",
                       ahead, list.capacity());
            return PJ_ETOOMANY;
        }
        anchor(&list, seq);
    }
    *distance = seq - list.origin;
    return PJ_SUCCESS;
}

/// Whether a frame may take the place of the one in its slot.
pj_status_t compare(const pjmedia_jbuf* jbuf, const jb_slot& slot, const pjmedia_frame& frame)
{
    const uint32_t old_info = slot.frame.bit_info;
    // Strictly greater, so of two equal frames the first one stays.
    if (frame.bit_info > old_info) {
        PJ_LOG(3, jbuf->name,
               "jb_framelist_put_at(): replacing frame in framelist: old_bit_info = %u, new_bit_info = %u", old_info,
               frame.bit_info);
        return PJ_SUCCESS;
    }
    if (frame.bit_info < PJMEDIA_AUDIO_FRAME_REGULAR)
        return PJ_EIGNORED;
    PJ_LOG(3, jbuf->name,
           "jb_framelist_put_at(): PJ_EEXISTS: frame already exists in framelist, not replacing:old_bit_info = %u, "
           "new_bit_info = %u",
           old_info, frame.bit_info);
    return PJ_EEXISTS;
}

// Every slot has a fixed area of `frame_size` bytes in `content`, and the payload is copied there.
// The frame must not be larger than that, or the room left for an old payload would wrap around;
// jb_framelist_put_at() checks it.
void store(jb_framelist* list, jb_slot* slot, const pjmedia_frame& frame)
{
    uint8_t* area = list->content + static_cast<size_t>(slot - list->slots.data()) * list->frame_size;
    // A payload that is to stay goes behind the new one.
    const bool keeps_old = slot->type == JB_SLOT_NORMAL && slot->frame.bit_info == PJMEDIA_AUDIO_FRAME_JOINED &&
                           !(frame.bit_info & PJMEDIA_AUDIO_FRAME_JOINED);
    // With areas of 1000 bytes, an old payload of 300 and a new one of 800, the first 200 old
    // bytes are kept.
    const size_t kept = keeps_old ? std::min(slot->frame.size, list->frame_size - frame.size) : 0;
    // Before the new payload is copied, which would overwrite the old one. Source and target may
    // overlap, hence memmove.
    if (kept > 0)
        std::memmove(area + frame.size, area, kept);
    if (frame.size > 0)
        std::memcpy(area, frame.buf, frame.size);

    slot->type = JB_SLOT_NORMAL;
    // Also copies the caller's buffer pointer and size, so both are set again right after.
    slot->frame = frame;
    slot->frame.buf = area;
    slot->frame.size = slot->frame.capacity = frame.size + kept;
    if (kept > 0)
        slot->frame.bit_info |= PJMEDIA_AUDIO_FRAME_JOINED;
    // The frame is here, so the slot no longer waits for a repeated packet. A deadline left behind
    // would also stop jb_framelist_discard() at this slot.
    slot->frame.nack_deadline = {};
    slot->frame.fec_fill = false;
    slot->arrival = pj_now();
}

bool holds_only_gaps(const jb_framelist& list)
{
    for (int32_t i = 0; i < list.size; i++) {
        if (list.at(i).type != JB_SLOT_MISSING)
            return false;
    }
    return true;
}

/// The frame before one that carries error correction, unless it came itself.
void fill_previous(pjmedia_jbuf* jbuf, const pjmedia_frame& frame)
{
    jb_framelist& list = jbuf->list;
    bool has_fec = false;
    if (!jbuf->codec || jbuf->codec->op->has_fec(jbuf->codec, &frame, &has_fec) != PJ_SUCCESS || !has_fec)
        return;
    // Below zero the frame is at the head itself, and the one before it has no slot any more.
    const int32_t index = static_cast<int32_t>(frame.frame_seq) - list.origin - 1;
    if (index < 0 || list.at(index).type == JB_SLOT_NORMAL)
        return;
    jb_slot& slot = list.at(index);
    // First, because store() overwrites the type without correcting the number of discarded slots.
    jb_restore_slot(jbuf, &slot);
    store(&list, &slot, frame);
    // Corrects what store() took over from the later frame: number and time go back by one frame,
    // for example 48 * 20 = 960 ticks. With this bit_info, compare() lets a frame with a greater
    // one still take the slot.
    slot.frame.bit_info = PJMEDIA_AUDIO_FRAME_FEC_COPY;
    slot.frame.frame_seq--;
    slot.frame.timestamp.u64 -= uint64_t{jbuf->clock_khz} * jbuf->ptime;
    slot.frame.fec_fill = true;
    slot.frame.late = true;
}

// Needs at least one slot. The type goes back to missing, so slots outside the list count as gaps
// when it grows over them again. Callers bring `playout_seq` up to date themselves.
void clear_head(jb_framelist* list)
{
    jb_slot& slot = list->at(0);
    list->discarded_num -= slot.type == JB_SLOT_DISCARDED;
    slot.type = JB_SLOT_MISSING;
    slot.frame.nack_deadline = {};
    list->head = (list->head + 1) % list->slots.size();
    list->origin++;
    list->size--;
}

// Gaps may go unless a setting forbids it. A joined frame stays whatever it holds; another one
// needs more than two bytes and voice.
bool is_needed(const pjmedia_jbuf* jbuf, const jb_slot& slot)
{
    constexpr size_t LONGEST_SILENCE = 2;
    if (slot.type == JB_SLOT_MISSING)
        return jbuf->param.disable_discard_missing;
    return (slot.frame.bit_info & PJMEDIA_AUDIO_FRAME_JOINED) ||
           (slot.frame.size > LONGEST_SILENCE && jb_has_voice(jbuf, slot.frame));
}

}  // namespace

void jb_framelist_reset(pjmedia_jbuf* jbuf)
{
    jb_framelist& list = jbuf->list;
    for (jb_slot& slot : list.slots)
        slot = {};
    // Keeps the storage and sets everything else to its default, so the next frame defines the
    // origin again.
    list = {.slots = list.slots, .content = list.content, .frame_size = list.frame_size};
    // Multiplied before dividing, to lose less: a capacity of 9 gives 36 / 5 = 7.
    jbuf->target = list.capacity() * 4 / 5;
    jb_disorder_reset(&jbuf->disorder);
    jb_hist_clear(&jbuf->put_hist);
}

// Finds the place, settles whether the frame may have it, then stores it. A failure leaves the
// payloads in the list as they were, except that find_place() may have moved the origin.
pj_status_t jb_framelist_put_at(pjmedia_jbuf* jbuf, const pjmedia_frame& frame, int32_t max_disorder_distance)
{
    jb_framelist& list = jbuf->list;
    if (frame.size > list.frame_size)
        return pj_invalid_arg();
    int32_t distance = 0;
    if (const pj_status_t status = find_place(jbuf, frame, max_disorder_distance, &distance))
        return status;
    jb_slot& slot = list.at(distance);
    // A discarded slot becomes a gap again, so the frame takes it without a comparison.
    jb_restore_slot(jbuf, &slot);
    if (slot.type == JB_SLOT_NORMAL) {
        if (const pj_status_t status = compare(jbuf, slot, frame))
            return status;
    }
    const auto seq = static_cast<int32_t>(frame.frame_seq);
    if (max_disorder_distance > 0)
        jb_disorder_add(jbuf, seq, max_disorder_distance);
    jb_stat_add(jbuf, JB_STAT_DISORDER_TARGET, jb_disorder_target(jbuf));

    // Silence need not wait behind gaps. With gaps from 50 to 52 and frame 53, the head moves to
    // the frame's slot, the origin to 53 and the size to 1. This must come before store(), after
    // which the list no longer has only gaps.
    if (frame.dtx_marked && holds_only_gaps(list)) {
        list.head = static_cast<size_t>(&slot - list.slots.data());
        list.origin = seq;
        list.size = 1;
    }
    // Grows up to the frame: origin 100 and frame 104 make 5, with gaps for what hasn't come. A
    // late frame within the list changes nothing.
    list.size = std::max(list.size, seq - list.origin + 1);
    store(&list, &slot, frame);
    if (jbuf->param.fill_from_fec)
        fill_previous(jbuf, frame);
    return PJ_SUCCESS;
}

// Gaps and discarded slots count like frames here. The result is smaller than `count` when the
// list is shorter.
int32_t jb_framelist_remove_head(jb_framelist* list, int32_t count)
{
    count = std::min(count, list->size);
    for (int32_t i = 0; i < count; i++)
        clear_head(list);
    list->playout_seq = list->origin;
    return count;
}

// May return a gap, so the caller has to look at the type. Null means empty, or nothing but
// discarded slots.
const jb_slot* jb_framelist_peek(const jb_framelist& list)
{
    for (int32_t i = 0; i < list.size; i++) {
        if (list.at(i).type != JB_SLOT_DISCARDED)
            return &list.at(i);
    }
    return nullptr;
}

bool jb_framelist_get(jb_framelist* list, pjmedia_frame* out, jb_slot_type* type, pj_timestamp* arrival)
{
    // Discarded slots are passed over silently and take no turn in the playout.
    while (list->size > 0 && list->at(0).type == JB_SLOT_DISCARDED)
        clear_head(list);
    if (list->size == 0)
        return false;

    const jb_slot& slot = list->at(0);
    *type = slot.type;
    *arrival = slot.arrival;
    // For a gap the result is true as well, but `out` is left alone: only `type` tells the two
    // apart.
    if (slot.type == JB_SLOT_NORMAL) {
        // The assignment below would replace the caller's buffer by the list's own, so pointer and
        // capacity are put back. A payload of 200 bytes is cut to 160 if there is no more room.
        void* buffer = out->buf;
        const size_t capacity = out->capacity;
        *out = slot.frame;
        out->buf = buffer;
        out->capacity = capacity;
        out->size = std::min(slot.frame.size, capacity);
        if (out->size > 0)
            std::memcpy(buffer, slot.frame.buf, out->size);
    }
    clear_head(list);
    list->playout_seq = list->origin;
    return true;
}

// Marks up to `count` slots from the head on, skipping those that are needed. They keep their
// places, so the numbering stays intact until the head passes them. A slot with a NACK deadline
// ends the search, and nothing behind it is touched.
int32_t jb_framelist_discard(pjmedia_jbuf* jbuf, int32_t count)
{
    int32_t discarded = 0;
    for (int32_t i = 0; i < jbuf->list.size && discarded < count; i++) {
        jb_slot& slot = jbuf->list.at(i);
        if (slot.frame.nack_deadline.u64)
            break;
        if (slot.type == JB_SLOT_DISCARDED || is_needed(jbuf, slot))
            continue;
        jb_discard_slot(jbuf, &slot);
        discarded++;
    }
    return discarded;
}

// The slot must not be discarded already, or it would be counted twice.
void jb_discard_slot(pjmedia_jbuf* jbuf, jb_slot* slot)
{
    slot->type = JB_SLOT_DISCARDED;
    jbuf->list.discarded_num++;
    jbuf->counters.shrink_discard++;
}

void jb_restore_slot(pjmedia_jbuf* jbuf, jb_slot* slot)
{
    if (slot->type != JB_SLOT_DISCARDED)
        return;
    slot->type = JB_SLOT_MISSING;
    jbuf->list.discarded_num--;
    // Keeps the counter from falling below zero.
    if (jbuf->counters.shrink_discard > 0)
        jbuf->counters.shrink_discard--;
}

// Without a codec, or when it fails, the answer is no voice, and is_needed() then lets such a
// frame go unless it is joined.
bool jb_has_voice(const pjmedia_jbuf* jbuf, const pjmedia_frame& frame)
{
    bool has_voice = false;
    return jbuf->codec && jbuf->codec->op->has_voice(jbuf->codec, &frame, &has_voice) == PJ_SUCCESS && has_voice;
}
