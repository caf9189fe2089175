/// The last samples of something, and what they tell.

#include "slide_window.h"

// Keeps the newest samples in a ring with a running sum, and compares two such rings sample by
// sample. When the ring is full, the oldest value leaves the sum before it is overwritten. The two
// windows compared must be filled in step, as samples are paired by their age.
void slide_window::push(int32_t value)
{
    if (capacity_ == 0)
        return;
    if (count_ < capacity_)
        count_++;
    else
        sum_ -= values_[next_];
    sum_ += value;
    values_[next_] = value;
    next_ = (next_ + 1) % capacity_;
}

std::optional<float> rtt_slope(const slide_window& times, const slide_window& values, uint32_t count)
{
    if (times.count() != values.count() || times.count() < count || count < 2)
        return std::nullopt;

    // From the newest sample on, so that the numbers stay small.
    __int128 x_sum = 0, y_sum = 0, xx_sum = 0, xy_sum = 0;
    for (uint32_t i = 0; i < count; ++i) {
        const int64_t x = int64_t{times.at(i)} - times.at(0);
        const int64_t y = int64_t{values.at(i)} - values.at(0);
        x_sum += x;
        y_sum += y;
        xx_sum += __int128{x} * x;
        xy_sum += __int128{x} * y;
    }
    // Least squares: times 0, 10, 20 with values 100, 105, 110 give 300 / 600 = 0.5. The spread is
    // 0 when all times are equal.
    const __int128 spread = count * xx_sum - x_sum * x_sum;
    if (spread == 0)
        return std::nullopt;
    return static_cast<float>(count * xy_sum - x_sum * y_sum) / static_cast<float>(spread);
}

bool is_recent_tx_rate_greater(const slide_window& sent, const slide_window& received, uint32_t count)
{
    if (sent.count() != received.count() || count == 0 || count > sent.count()) {
        pj_invalid_arg();
        return false;
    }
    for (uint32_t i = 0; i < count; ++i) {
        // Equal rates pass; one lower sample is enough to fail.
        if (sent.at(i) < received.at(i))
            return false;
    }
    return true;
}
