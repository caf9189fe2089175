#pragma once

/// The delay buffer: between one who gives and one who takes frames of samples, each by his own clock. It drops the
/// eldest sound when it is full, and gives silence when it is empty. Any thread.

#include <pj/types.h>

struct pjmedia_delay_buf;

/// `name` may be none.
pj_status_t pjmedia_delay_buf_create(pj_pool_t* pool, const char* name, uint32_t clock_rate, uint32_t samples_per_frame,
                                     uint32_t channel_count, uint32_t max_delay_ms, pjmedia_delay_buf** out);
pj_status_t pjmedia_delay_buf_put(pjmedia_delay_buf* buf, const int16_t* frame);
/// Always a whole frame.
pj_status_t pjmedia_delay_buf_get(pjmedia_delay_buf* buf, int16_t* frame);
pj_status_t pjmedia_delay_buf_reset(pjmedia_delay_buf* buf);
/// How often it was empty or full, per second.
pj_status_t pjmedia_delay_buf_get_stats(pjmedia_delay_buf* buf, uint32_t* underflows, uint32_t* overflows);
pj_status_t pjmedia_delay_buf_destroy(pjmedia_delay_buf* buf);
