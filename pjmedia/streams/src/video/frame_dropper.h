#pragma once

/// Keeps what an encoder gives near the target by leaving out whole pictures: a bucket that coded pictures fill, and
/// that the target rate empties.
///
/// Its stream guards it.

#include <cstddef>
#include <cstdint>

/// A moving average whose exponent tells for how many steps a sample stands.
struct exp_filter {
    float base = 0.9F;
    float value = -1;    ///< -1: none yet
    float maximum = -1;  ///< -1: none

    void apply(float exponent, float sample);
};

struct vid_frame_dropper {
    vid_frame_dropper() { reset(); }

    /// Forgets everything.
    void reset();
    void set_rates(uint32_t bps, float fps);
    /// A picture comes from the camera, `fps` of them a second.
    void leak(float fps);
    /// Whether it is to be left out.
    bool drop_frame();
    /// A picture was coded.
    void fill(size_t bytes, bool is_key);

    // All in kbit, and per second.

    exp_filter key_frame_ratio;
    exp_filter delta_frame_size;
    exp_filter drop_ratio;
    float large_frame_spread = 0;  ///< pictures over which a large one is spread
    int32_t large_frame_count = 0;
    float large_frame_chunk = 0;
    float accumulator = 0;
    float accumulator_max = 0;
    float target = 0;
    float frame_rate = 0;
    bool drops_next = false;
    int32_t drop_count = 0;  ///< below 0: pictures that were kept
    bool was_below_max = true;
};
