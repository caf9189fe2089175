#pragma once

/// Resamplers: frames of samples from one clock rate to another. Used by one thread at a time.

#include <pj/types.h>

struct pjmedia_resample;

/// `samples_per_frame` goes in with each call, that times rate_out / rate_in (rounded) comes out.
pj_status_t pjmedia_resample_create(pj_pool_t* pool, bool high_quality, bool large_filter, uint32_t channel_count,
                                    uint32_t rate_in, uint32_t rate_out, uint32_t samples_per_frame,
                                    pjmedia_resample** out);
/// With a given library; 2 is the one there is.
pj_status_t pjmedia_resample_create_multi(pj_pool_t* pool, int32_t library, bool high_quality, bool large_filter,
                                          uint32_t channel_count, uint32_t rate_in, uint32_t rate_out,
                                          uint32_t samples_per_frame, pjmedia_resample** out);
void pjmedia_resample_run(pjmedia_resample* resample, const int16_t* input, int16_t* output);
/// Frees what the library holds; none is fine.
void pjmedia_resample_destroy(pjmedia_resample* resample);

/// 0 to 6: whether the quality that callers ask for holds (0 to 2), or one for the whole process. Set before a call's
/// resamplers are made.
void pjmedia_resample_set_default_library(uint32_t number);
