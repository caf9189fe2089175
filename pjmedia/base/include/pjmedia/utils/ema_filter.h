#pragma once

/// Exponential moving averages.

#include <pj/types.h>

/// Part of its owner's record. All zero but for the weight: no sample yet.
struct ema_filter {
    float value = 0;
    float weight = 0;  ///< of a new sample: above 0, at most 1
    float last = 0;
    uint32_t count = 0;
};

/// PJ_EINVAL for a weight outside its range; nothing changes then.
pj_status_t rtcp_ema_filter_update(ema_filter* filter, float sample);
pj_status_t rtcp_ema_filter_update2(ema_filter* filter, float sample, float weight);

/// Whether it has seen enough samples for its weight.
inline bool rtcp_ema_filter_is_valid(const ema_filter& filter)
{
    return filter.weight >= 2 / (static_cast<float>(filter.count) + 1);
}

/// Forgets all samples; new ones weigh so much that about `samples` of them count. PJ_EINVAL for less than 1: nothing
/// changes then.
pj_status_t rtcp_ema_filter_set_size(ema_filter* filter, int32_t samples);

/// Without a weight the value rises fast and falls slowly.
void rtcp_ema_u32(uint32_t* value, uint32_t sample, float weight);
void rtcp_ema_float(float* value, float sample, float weight);
