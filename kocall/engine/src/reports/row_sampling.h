#pragma once

#include <cstdint>

/// Whether a row goes out when about one in `rate` is wanted (0: all of them). The random number is not negative.
inline bool row_is_in_sample(int32_t rate, uint32_t random)
{
    if (rate <= 0)
        return rate == 0;
    return static_cast<int32_t>(random % 100) <= 100 / rate;
}
