/// Exponential moving averages.

#include <pjmedia/utils/ema_filter.h>

#include <pj/status.h>

// A filter blends each sample into its running value by a weight above 0 and up to 1, either its
// own or one given for that call. The last two functions keep no state but the caller's value.
pj_status_t rtcp_ema_filter_update(ema_filter* filter, float sample)
{
    if (!filter)
        return pj_invalid_arg();
    return rtcp_ema_filter_update2(filter, sample, filter->weight);
}

pj_status_t rtcp_ema_filter_update2(ema_filter* filter, float sample, float weight)
{
    if (!filter || !(weight > 0 && weight <= 1))
        return pj_invalid_arg();
    // The first sample is taken whole, so the average doesn't start from 0.
    filter->value = filter->count == 0 ? sample : (1 - weight) * filter->value + weight * sample;
    filter->last = sample;
    filter->count++;
    return PJ_SUCCESS;
}

pj_status_t rtcp_ema_filter_set_size(ema_filter* filter, int32_t samples)
{
    // 3 samples give a weight of 2 / 4 = 0.5.
    if (!filter || samples < 1)
        return pj_invalid_arg();
    *filter = {.weight = 2 / (static_cast<float>(samples) + 1)};
    return PJ_SUCCESS;
}

void rtcp_ema_u32(uint32_t* value, uint32_t sample, float weight)
{
    // Without a weight, rises count half and falls a sixth: from 60, a sample of 120 gives 90, and
    // 0 gives 50.
    if (weight > 0)
        *value = static_cast<uint32_t>((1 - weight) * static_cast<float>(*value) + weight * static_cast<float>(sample));
    else if (sample < *value)
        *value = static_cast<uint32_t>((sample + uint64_t{5} * *value) / 6);
    else
        *value = static_cast<uint32_t>((uint64_t{sample} + *value) / 2);
}

void rtcp_ema_float(float* value, float sample, float weight)
{
    if (weight > 0)
        *value = (1 - weight) * *value + weight * sample;
    else
        *value = sample >= *value ? (*value + sample) / 2 : (5 * *value + sample) / 6;
}
