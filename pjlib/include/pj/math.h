#pragma once

/// Averages of round-trip times, and a counter of local peaks.

#include <pj/types.h>

/// Folds a sample (above 0) into an exponential moving average: (1 - alpha) * average + alpha * sample.
/// An average of 0 has no sample yet and takes the first one as it is. `alpha` is kept between 0 and 1.
void update_rtt_ema(uint32_t* average, int32_t last_rtt, float alpha);

/// Follows the low envelope: a lower sample is taken at once, others are folded in.
void update_rtt_min_ema(uint32_t* average, int32_t last_rtt, float alpha);

/// Counts the local maxima of a series. Repeated values count as one.
struct peak_counter {
    uint32_t count = 0;
    uint32_t previous = 0;  ///< the value before `last`
    uint32_t last = 0;
};

void peak_counter_init(peak_counter* counter);
/// True when the value completes a peak, by falling after a rise.
bool peak_counter_update(peak_counter* counter, uint32_t value);
