#pragma once

/// Times and rates as the estimators compare them.

#include <algorithm>
#include <cstdint>
#include <limits>

#include <pj/time.h>

/// Milliseconds from `then` to `now`; for ever when `then` never was.
inline uint32_t ms_since(const pj_timestamp& then, const pj_timestamp& now)
{
    return then.u64 ? pj_elapsed_msec(&then, &now) : std::numeric_limits<uint32_t>::max();
}

/// A computed rate as whole bits per second.
inline uint32_t to_bitrate(float rate)
{
    return static_cast<uint32_t>(std::clamp(rate, 0.0f, 4.29e9f));
}
