#pragma once

/// Copies of the pictures that serve VP8 as long-term references (LTR).
///
/// A ring keeps the newest ones by their index. What a peer was told to rely on moves to a short list, so that the ring
/// can go on without losing it. All memory is taken at creation.
///
/// The pool has no lock: the codec holds that of its encoder or decoder. It goes with the pool that it was made in.

#include <pj/types.h>

struct ko_ltr_frame_pool;

/// Room for a picture of 640x480 with a border of 32 pixels around it.
constexpr size_t KO_LTR_FRAME_BUFFER_SIZE = 704 * 544 * 3 / 2;

/// A picture, or the room for one. Who asked for the slot fills `frame_buf`, the size and `rtp_seq`.
struct ltr_frame {
    uint32_t ltr_index = 0;
    uint8_t* frame_buf = nullptr;  ///< of KO_LTR_FRAME_BUFFER_SIZE bytes; none while there is no picture
    uint32_t width = 0;            ///< pixels of the picture as the codec keeps it
    uint32_t height = 0;
    pj_timestamp filled_at;  ///< when the slot was handed out
    uint16_t rtp_seq = 0;    ///< sequence number of the packet that brought the picture: the reference's id
};

/// `hold_size` may be 0. With `verbose` the pool logs what it holds.
pj_status_t ko_ltr_frame_pool_create(pj_pool_t* pool, uint32_t ring_size, uint32_t hold_size, bool verbose,
                                     ko_ltr_frame_pool** out);
/// The ring's slot for an index, ready to be filled. What it held is overwritten.
pj_status_t ko_ltr_frame_pool_get_slot(ko_ltr_frame_pool* frames, uint32_t ltr_index, ltr_frame** out);
/// PJ_ENOTFOUND when the picture is neither in the ring nor held.
pj_status_t ko_ltr_frame_pool_find(ko_ltr_frame_pool* frames, uint32_t ltr_index, ltr_frame** out);
/// Moves the picture from the ring to those that are held, or finds it there. `max_age_ms` 0: of any age; PJ_ETIMEDOUT
/// when it is older.
pj_status_t ko_ltr_frame_pool_hold(ko_ltr_frame_pool* frames, uint32_t ltr_index, uint32_t max_age_ms, uint32_t* width,
                                   uint16_t* rtp_seq);
