/// Copies of the pictures that serve as long-term references.

#include "ltr_frame_pool.h"

#include <memory>
#include <span>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>

#include "fixed_block_pool.h"

// Keeps pictures in a fixed set of blocks that move between two lists of slots. A writer takes a
// ring slot with get_slot and fills it, hold later hands that slot's block to the held list, and
// find looks in both. A block belongs to one slot at a time, so hold passes the pointer on and
// clears the old one. A slot without a buffer counts as empty, whatever its other fields say.
struct ko_ltr_frame_pool {
    fixed_block_pool* blocks = nullptr;
    std::span<ltr_frame> ring;  ///< an index lies at its remainder
    std::span<ltr_frame> held;
    size_t hold_next = 0;  ///< the held picture that goes next
    bool verbose = false;

    ltr_frame& ring_slot(uint32_t ltr_index) { return ring[ltr_index % ring.size()]; }
};

namespace {

constexpr char SENDER[] = "ltr_frame_pool";

// The whole index is compared because several share a slot: in a ring of 8, indexes 3 and 11 both
// lie at 3.
bool holds(const ltr_frame& frame, uint32_t ltr_index)
{
    return frame.frame_buf && frame.ltr_index == ltr_index;
}

ltr_frame* find_held(ko_ltr_frame_pool* frames, uint32_t ltr_index)
{
    for (ltr_frame& frame : frames->held)
        if (holds(frame, ltr_index))
            return &frame;
    return nullptr;
}

void drop(ko_ltr_frame_pool* frames, ltr_frame& frame)
{
    if (frame.frame_buf)
        fixed_block_pool_free(frames->blocks, frame.frame_buf);
    frame.frame_buf = nullptr;
}

bool is_too_old(const ltr_frame& frame, uint32_t max_age_ms)
{
    // An age equal to the limit still passes: with 5000, a picture of 5000 ms is taken and one of
    // 5001 ms is not.
    const pj_timestamp now = pj_now();
    if (max_age_ms == 0 || pj_elapsed_msec64(&frame.filled_at, &now) <= max_age_ms)
        return false;
    PJ_LOG(3, SENDER, "Declaring LTR with index %u invalid since it is too old", frame.ltr_index % 256);
    return true;
}

pj_status_t make_slots(pj_pool_t* pool, uint32_t count, const char* what, std::span<ltr_frame>* out)
{
    auto* slots = static_cast<ltr_frame*>(pj_pool_calloc(pool, count, sizeof(ltr_frame)));
    if (!slots) {
        PJ_LOG(2, SENDER, "LTR pool creation(%s) failed due to no memory", what);
        return pj_invalid_arg(PJ_ENOMEM);
    }
    *out = {slots, count};
    // The slots need their default member values before use; the zeroed memory alone doesn't begin
    // the life of an ltr_frame.
    std::uninitialized_value_construct(out->begin(), out->end());
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t ko_ltr_frame_pool_create(pj_pool_t* pool, uint32_t ring_size, uint32_t hold_size, bool verbose,
                                     ko_ltr_frame_pool** out)
{
    if (!pool || !out || ring_size == 0)
        return pj_invalid_arg();
    auto* frames = pj_pool_new<ko_ltr_frame_pool>(pool);
    if (!frames) {
        PJ_LOG(2, SENDER, "LTR pool creation failed due to no memory");
        return pj_invalid_arg(PJ_ENOMEM);
    }
    frames->verbose = verbose;
    if (const pj_status_t status = make_slots(pool, ring_size, "ring", &frames->ring))
        return status;
    if (hold_size > 0)
        if (const pj_status_t status = make_slots(pool, hold_size, "hold", &frames->held))
            return status;
    // One block for each slot of both lists. As no slot keeps more than one, a ring slot that gave
    // its block to the held list can get another.
    if (const pj_status_t status =
            fixed_block_pool_create(pool, ring_size + hold_size, KO_LTR_FRAME_BUFFER_SIZE, &frames->blocks)) {
        PJ_LOG(2, SENDER, "LTR pool creation failed due to error %d", status);
        return status;
    }
    *out = frames;
    return PJ_SUCCESS;
}

pj_status_t ko_ltr_frame_pool_get_slot(ko_ltr_frame_pool* frames, uint32_t ltr_index, ltr_frame** out)
{
    if (!frames || !out)
        return pj_invalid_arg();
    ltr_frame& slot = frames->ring_slot(ltr_index);
    // A slot that still has its block reuses it, so the new picture replaces the old one in place.
    // A pointer from an earlier find then shows the new picture.
    if (!slot.frame_buf) {
        void* block = nullptr;
        if (const pj_status_t status = fixed_block_pool_alloc(frames->blocks, &block))
            return status;
        slot.frame_buf = static_cast<uint8_t*>(block);
    }
    // From here on find and hold accept this index, although the caller has yet to fill the
    // buffer.
    slot.ltr_index = ltr_index;
    slot.filled_at = pj_now();
    *out = &slot;
    return PJ_SUCCESS;
}

pj_status_t ko_ltr_frame_pool_find(ko_ltr_frame_pool* frames, uint32_t ltr_index, ltr_frame** out)
{
    if (!frames || !out)
        return pj_invalid_arg();
    ltr_frame& slot = frames->ring_slot(ltr_index);
    // The ring goes first: if an index was held and then filled again, the ring has the newer
    // picture.
    ltr_frame* found = holds(slot, ltr_index) ? &slot : find_held(frames, ltr_index);
    if (!found)
        return PJ_ENOTFOUND;
    *out = found;
    return PJ_SUCCESS;
}

pj_status_t ko_ltr_frame_pool_hold(ko_ltr_frame_pool* frames, uint32_t ltr_index, uint32_t max_age_ms, uint32_t* width,
                                   uint16_t* rtp_seq)
{
    // Without a held list there is no place to move to, and the remainder by its size below would
    // divide by zero.
    if (!frames || !width || !rtp_seq || frames->held.empty())
        return pj_invalid_arg();

    ltr_frame& slot = frames->ring_slot(ltr_index);
    ltr_frame* held = find_held(frames, ltr_index);
    if (!holds(slot, ltr_index)) {
        if (!held) {
            PJ_LOG(2, SENDER, "LTR frame with index %u not in Ring nor Hold", ltr_index);
            return PJ_ENOTFOUND;
        }
        *width = held->width;
        if (frames->verbose)
            PJ_LOG(3, SENDER, "Already holding to LTR index %u/RTP Seq Id %u and not in Ring", ltr_index,
                   held->rtp_seq);
        if (is_too_old(*held, max_age_ms))
            return PJ_ETIMEDOUT;
        *rtp_seq = held->rtp_seq;
        return PJ_SUCCESS;
    }

    if (held)
        drop(frames, *held);  // the ring has a newer one
    if (is_too_old(slot, max_age_ms))
        return PJ_ETIMEDOUT;

    // Places are taken in turn, so the picture held longest makes way. Its block must go back
    // first, or the copy below would lose the pointer to it.
    ltr_frame& entry = frames->held[frames->hold_next];
    drop(frames, entry);
    entry = slot;
    // The held entry owns the block now. If the slot kept the pointer, the next get_slot would
    // overwrite the held picture.
    slot.frame_buf = nullptr;
    if (frames->verbose)
        PJ_LOG(3, SENDER, "Holding LTR frame with index %u/RTP seq Id %u at location %zu", ltr_index, entry.rtp_seq,
               frames->hold_next);
    frames->hold_next = (frames->hold_next + 1) % frames->held.size();
    *width = entry.width;
    *rtp_seq = entry.rtp_seq;
    return PJ_SUCCESS;
}
