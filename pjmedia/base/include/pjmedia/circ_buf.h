#pragma once

/// A circular buffer of 16-bit samples. It has no lock.

#include <pj/types.h>

struct pjmedia_circ_buf {
    int16_t* buf = nullptr;
    uint32_t capacity = 0;     ///< samples
    int16_t* start = nullptr;  ///< eldest sample
    uint32_t len = 0;          ///< samples held
};

/// A run of samples that lie in a row.
struct pjmedia_circ_buf_region {
    int16_t* samples = nullptr;
    uint32_t count = 0;
};

pj_status_t pjmedia_circ_buf_create(pj_pool_t* pool, uint32_t capacity, pjmedia_circ_buf** out);
void pjmedia_circ_buf_reset(pjmedia_circ_buf* buf);

// PJ_ETOOBIG when there is less room, or less in it, than asked for; nothing changes then.

pj_status_t pjmedia_circ_buf_write(pjmedia_circ_buf* buf, const int16_t* samples, uint32_t count);
pj_status_t pjmedia_circ_buf_read(pjmedia_circ_buf* buf, int16_t* samples, uint32_t count);
/// Copies without taking out.
pj_status_t pjmedia_circ_buf_copy(const pjmedia_circ_buf* buf, uint32_t offset, int16_t* samples, uint32_t count);
/// Drops the eldest; as many as it holds, or more, empties it.
pj_status_t pjmedia_circ_buf_adv_read_ptr(pjmedia_circ_buf* buf, uint32_t count);
/// Moves the samples into one row at the start of the storage. PJ_ETOOBIG when it is full and its samples wrap.
pj_status_t pjmedia_circ_buf_pack_buffer(pjmedia_circ_buf* buf);
/// What it holds, eldest first. The second run is empty unless the samples wrap.
void pjmedia_circ_buf_get_read_regions(const pjmedia_circ_buf* buf, pjmedia_circ_buf_region* first,
                                       pjmedia_circ_buf_region* second);
