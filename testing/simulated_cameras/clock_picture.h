#pragma once

/// What a camera sees that stands in front of a clock.

#include <cstdint>
#include <span>

/// An NV12 picture with something that moves, a clock that people can read, and one for programs: across the middle, a
/// twelfth of the height, 32 squares show the lowest bits of `time_ms` (ms since 1970), the highest first, bright
/// for 1. What is cut off above and below on the way does no harm. With leaves that the wind moves, the pictures take
/// all the bitrate that there is.
void draw_clock_picture(std::span<uint8_t> picture, int width, int height, int64_t time_ms, bool has_leaves = false);
