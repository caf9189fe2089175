/// Decides when a picture is shown, by the sound of its peer.

#include "av_sync.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr int64_t LONGEST_GAP_MS = 250;    // between two pictures, for leaving out more
constexpr int64_t MOST_APART_MS = 10'000;  // beyond, the peer's sound and pictures have no clock in common
constexpr int64_t LONGEST_WAIT_MS = 900;   // streams keep pictures for a second, and then go on with newer ones

int64_t round_up_beyond(int64_t value, int64_t step)
{
    const int64_t down = value >= 0 ? value / step : -((-value + step - 1) / step);
    return (down + 1) * step;
}

int64_t offset_of(const av_sync& sync, int64_t ahead_ms)
{
    if (sync.delay_ms < 0)
        return ahead_ms;
    return round_up_beyond((sync.delay_ms + ahead_ms) * 1000, sync.frame_usec) / 1000;
}

/// Spreads the pending frames over two seconds.
uint32_t share_of(uint32_t pending, uint32_t frame_usec, bool round_up)
{
    const uint32_t frames = 2'000'000 / frame_usec;
    return frames == 0 ? pending : (pending + (round_up ? frames - 1 : 0)) / frames;
}

av_sync_step catch_up(av_sync* sync, uint32_t frames, int64_t since_render_ms)
{
    const uint32_t share = share_of(sync->pending, sync->frame_usec, true);
    if (since_render_ms > LONGEST_GAP_MS)
        return {.action = av_sync_action::play_late};
    if (share < frames)
        return {.action = av_sync_action::discard, .discard = share};
    sync->pending = 0;
    return {.action = av_sync_action::discard, .discard = frames};
}

av_sync_step hold_back(av_sync* sync)
{
    const uint32_t step = share_of(sync->pending, sync->frame_usec, false);
    const bool is_turn = ++sync->skipped % (step + 2) == 0;
    return {.action = is_turn ? av_sync_action::play_early : av_sync_action::wait};
}

}  // namespace

av_sync_step av_sync_next(av_sync* sync, int32_t ahead_ms, int64_t since_render_ms)
{
    const int64_t offset = offset_of(*sync, ahead_ms);
    if (std::abs(offset) <= sync->threshold_ms || offset > sync->threshold_ms + LONGEST_WAIT_MS ||
        offset < -MOST_APART_MS)
        return {};

    const auto frames =
        static_cast<uint32_t>(std::min<int64_t>(std::abs(offset) * 1000 / sync->frame_usec, UINT16_MAX));
    if (frames == 0) {
        sync->pending = 0;
        return {};
    }
    if (frames > sync->pending) {
        sync->pending = frames;
        sync->skipped = 0;
    }
    av_sync_step step = offset < 0 ? catch_up(sync, frames, since_render_ms) : hold_back(sync);
    step.offset_ms = static_cast<int32_t>(std::clamp<int64_t>(offset, INT32_MIN, INT32_MAX));
    return step;
}
