#pragma once

/// The delay buffer: between one who gives and one who takes frames of samples, each by his own clock. It keeps as much
/// sound as their unevenness needs, and shortens or stretches what it holds. Any thread.

#include <pj/types.h>

struct pjmedia_delay_buf;

/// Drops and fills with silence instead.
constexpr uint32_t PJMEDIA_DELAY_BUF_SIMPLE_FIFO = 1;

/// `name` may be none.
pj_status_t pjmedia_delay_buf_create(pj_pool_t* pool, const char* name, uint32_t clock_rate, uint32_t samples_per_frame,
                                     uint32_t channel_count, uint32_t max_delay_ms, uint32_t options,
                                     pjmedia_delay_buf** out);
/// The frame may be changed.
pj_status_t pjmedia_delay_buf_put(pjmedia_delay_buf* buf, int16_t* frame);
/// Always a whole frame.
pj_status_t pjmedia_delay_buf_get(pjmedia_delay_buf* buf, int16_t* frame);
pj_status_t pjmedia_delay_buf_reset(pjmedia_delay_buf* buf);
/// How often it was empty or full, per second.
pj_status_t pjmedia_delay_buf_get_stats(pjmedia_delay_buf* buf, uint32_t* underflows, uint32_t* overflows);
pj_status_t pjmedia_delay_buf_destroy(pjmedia_delay_buf* buf);
