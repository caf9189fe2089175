/// The frame dropper.

#include "video/frame_dropper.h"

#include <algorithm>
#include <cmath>

namespace {

// Models a bucket that coded pictures fill and the target rate drains, and derives from its level
// which camera pictures to skip. For a picture from the camera, leak() drains the bucket and moves
// the drop ratio, then drop_frame() turns that ratio into a regular pattern; fill() follows if the
// picture was coded. A large picture doesn't enter at once: fill() sets it aside in equal parts,
// and the next leaks drain less by one part each.
constexpr float DEFAULT_TARGET = 300;
constexpr float DEFAULT_FRAME_RATE = 30;
constexpr float LARGE_FRAME = 3;   ///< times the usual size
constexpr float CAP = 3;           ///< seconds of the target rate
constexpr float LONGEST_DROP = 4;  ///< seconds
constexpr float TINY = 1e-5F;

// Adds a half and cuts off, which rounds rightly only for values that aren't negative.
int32_t rounded(float value)
{
    return static_cast<int32_t>(value + 0.5F);
}

}  // namespace

void exp_filter::apply(float exponent, float sample)
{
    // The first sample is taken whole, whatever its exponent. reset() relies on that to start the
    // drop ratio at 0.
    if (value == -1) {
        value = sample;
    } else {
        // An exponent of 2 with base 0.9 leaves the old value a weight of 0.81, as two steps
        // would.
        const float alpha = exponent == 1 ? base : std::pow(base, exponent);
        value = alpha * value + (1 - alpha) * sample;
    }
    if (maximum != -1)
        value = std::min(value, maximum);
}

void vid_frame_dropper::reset()
{
    key_frame_ratio = {.base = 0.99F};
    key_frame_ratio.apply(1, 1 / 300.0F);
    delta_frame_size = {.base = 0.9F};
    drop_ratio = {.base = 0.9F, .maximum = 0.96F};
    drop_ratio.apply(0, 0);
    large_frame_spread = DEFAULT_FRAME_RATE / 2;
    large_frame_count = 0;
    large_frame_chunk = 0;
    accumulator = 0;
    accumulator_max = DEFAULT_TARGET / 2;
    target = DEFAULT_TARGET;
    frame_rate = DEFAULT_FRAME_RATE;
    drops_next = false;
    drop_count = 0;
    was_below_max = true;
}

void vid_frame_dropper::set_rates(uint32_t bps, float fps)
{
    const float kbps = static_cast<float>(bps) / 1000;
    accumulator_max = kbps / 2;
    // Keeps the time that the bucket needs to drain: 240 kbit at 600 kbit/s become 120 at 300,
    // both 0.4 seconds. It needs the old target, so that is replaced only afterwards.
    if (target > 0 && kbps < target && accumulator > accumulator_max)
        accumulator = accumulator * kbps / target;
    target = kbps;
    accumulator = std::min(accumulator, CAP * target);
    frame_rate = fps;
}

void vid_frame_dropper::fill(size_t bytes, bool is_key)
{
    float kbit = 8 * static_cast<float>(bytes) / 1000;
    // Clearing `kbit` keeps the picture out of the sum at the end of fill(). 120 kbit over 15
    // pictures make parts of 8.
    const auto spread_over = [&](int32_t frames) {
        large_frame_count = std::max(frames, 1);
        large_frame_chunk = kbit / static_cast<float>(large_frame_count);
        kbit = 0;
    };
    // The inverse of the ratio is the usual distance between key frames. Where that is shorter
    // than the usual spread, the parts end by the next key frame. Only one picture can be spread
    // at a time; a key frame that comes meanwhile goes in whole.
    if (is_key) {
        key_frame_ratio.apply(1, 1);
        const float ratio = key_frame_ratio.value;
        if (large_frame_count == 0)
            spread_over(ratio > TINY && 1 / ratio < large_frame_spread ? rounded(1 / ratio)
                                                                       : rounded(large_frame_spread));
    } else {
        const float usual = delta_frame_size.value;
        // A picture that is spread stays out of the average, so that a rare large one doesn't
        // raise what counts as usual.
        if (usual != -1 && kbit > LARGE_FRAME * usual && large_frame_count == 0)
            spread_over(rounded(large_frame_spread));
        else
            delta_frame_size.apply(1, kbit);
        key_frame_ratio.apply(1, 0);
    }
    accumulator = std::min(accumulator + kbit, CAP * target);
}

void vid_frame_dropper::leak(float fps)
{
    if (fps < 1 || target < 0)
        return;
    large_frame_spread = std::max(5.0F, fps / 2);
    float expected = target / fps;
    if (large_frame_count > 0) {
        // This can go below 0, and then the level rises: at 300 kbit/s and 30 fps, 10 kbit would
        // leave, but a part of 12 adds 2.
        expected -= large_frame_chunk;
        large_frame_count--;
    }
    accumulator = std::max(accumulator - expected, 0.0F);

    // Far above the limit the ratio climbs faster: from 0, one step leads to 0.2 instead of 0.1.
    drop_ratio.base = accumulator > 1.3F * accumulator_max ? 0.8F : 0.9F;
    if (accumulator > accumulator_max) {
        // Only the step across the limit asks for a drop at once; while the level stays above, the
        // ratio alone decides.
        drops_next |= was_below_max;
        drop_ratio.apply(1, 1);
        drop_ratio.base = 0.9F;
    } else {
        drop_ratio.apply(1, 0);
    }
    was_below_max = accumulator < accumulator_max;
}

bool vid_frame_dropper::drop_frame()
{
    if (drops_next) {
        drops_next = false;
        drop_count = 0;
    }
    const float ratio = drop_ratio.value;
    // A ratio of 0.75 gives a limit of 3: three pictures are dropped while the count goes from 0
    // to 3, then one is kept and it returns to 0. The limit never exceeds four seconds of
    // pictures.
    if (ratio >= 0.5F) {
        // So many are dropped for each that is kept.
        const int32_t limit =
            std::min(rounded(1 / std::max(1 - ratio, TINY) - 1), static_cast<int32_t>(frame_rate * LONGEST_DROP));
        drop_count = std::abs(drop_count);
        const bool drops = drop_count < limit;
        drop_count = drops ? drop_count + 1 : 0;
        return drops;
    }
    // The count runs below 0 here. A ratio of 0.25 gives a limit of -3: the picture at 0 is
    // dropped, those at -1, -2 and -3 are kept, and the last of them sets it back to 0.
    if (ratio > 0) {
        // So many are kept for each that is dropped.
        const int32_t limit = -rounded(1 / std::max(ratio, TINY) - 1);
        drop_count = -std::abs(drop_count);
        if (drop_count <= limit) {
            drop_count = 0;
            return false;
        }
        return drop_count-- == 0;
    }
    drop_count = 0;
    return false;
}
