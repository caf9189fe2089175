#pragma once

/// Distances between sequence numbers, which wrap.

#include <cstdint>

/// From `a` to `b`. At most 299 numbers back count as back; everything else lies ahead.
constexpr int32_t seq_num_diff(uint32_t a, uint32_t b)
{
    constexpr int32_t MOST_AHEAD = 65236;
    const int32_t ahead = static_cast<uint16_t>(b - a);
    return ahead > MOST_AHEAD ? ahead - 65536 : ahead;
}
