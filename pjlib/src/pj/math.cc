/// Averages of round-trip times, and a counter of local peaks.

#include <pj/math.h>

#include <pj/log.h>
#include <pj/status.h>

namespace {

constexpr char SENDER[] = "math";

/// An average to write and a positive sample.
bool is_usable(const uint32_t* average, const char* average_name, int32_t last_rtt)
{
    // A sample of 0 is refused too: in the averages 0 means that there is none yet.
    if (average && last_rtt > 0)
        return true;
    pj_invalid_arg();
    if (!average)
        PJ_LOG(1, SENDER, "%s is null", average_name);
    else
        PJ_LOG(1, SENDER, "rtt_last is <= 0. Ignoring");
    return false;
}

// A value out of range is reported and replaced, and the update goes on. NaN fails both
// comparisons and ends as 1.0.
float bounded_alpha(float alpha)
{
    if (alpha >= 0 && alpha <= 1)
        return alpha;
    pj_invalid_arg();
    if (alpha < 0) {
        PJ_LOG(1, SENDER, "Parameter alpha: %f is less than 0.0. Using value 0.0", alpha);
        return 0;
    }
    PJ_LOG(1, SENDER, "Parameter alpha: %f is greater than 1.0. Using value 1.0", alpha);
    return 1;
}

}  // namespace

// The first sample becomes the average as it is. After that, 100 with a sample of 200 and an alpha
// of 0.25 gives 125; fractions are dropped.
void update_rtt_ema(uint32_t* average, int32_t last_rtt, float alpha)
{
    if (!is_usable(average, "rtt_ema", last_rtt))
        return;
    const double weight = bounded_alpha(alpha);  // in float, equal samples would lower the average
    *average = *average == 0 ? static_cast<uint32_t>(last_rtt)
                             : static_cast<uint32_t>((1 - weight) * *average + weight * last_rtt);
}

// A lower sample replaces the average at once, while a higher one only pulls it up by its weight:
// from 100, a sample of 80 gives 80.
void update_rtt_min_ema(uint32_t* average, int32_t last_rtt, float alpha)
{
    if (!is_usable(average, "rtt_min_ema", last_rtt))
        return;
    const auto sample = static_cast<uint32_t>(last_rtt);
    if (*average != 0 && sample >= *average)
        update_rtt_ema(average, last_rtt, alpha);
    else
        *average = sample;
}

void peak_counter_init(peak_counter* counter)
{
    *counter = {};
}

bool peak_counter_update(peak_counter* counter, uint32_t value)
{
    if (!counter) {
        pj_invalid_arg();
        return false;
    }
    // Repeats are skipped, so a plateau is one peak: 1, 5, 5, 3 counts once, when the 3 arrives.
    if (value == counter->last)
        return false;
    const bool is_peak = value < counter->last && counter->previous < counter->last;
    counter->count += is_peak;
    counter->previous = counter->last;
    counter->last = value;
    return is_peak;
}
