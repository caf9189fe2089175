/// Counts how often and how long pictures stood still.

#include "render_freezes.h"

#include <algorithm>
#include <iterator>

#include <ko/system_context.h>

namespace {

// Adds up freezes as they are noticed, whether a new picture ends one or someone asks while it
// still runs. `counted_until` holds how much of the present gap is already in the figures, so that
// a later call adds just the rest. count_freeze() goes first and returns what it added;
// count_ltr_freeze() works from that result, since the history has moved on by then. `last_render`
// is read here but not written, so it must still name the previous picture when count_freeze()
// runs.
constexpr int64_t FREEZE_CLASSES_MS[] = {500, 1000, 2000, 4000};
constexpr int64_t GAP_CLASSES_MS[] = {5'000, 10'000, 30'000};
constexpr int64_t EARLY_CLASSES_MS[] = {2'000, 4'000, 8'000, 16'000};
constexpr int64_t LONGEST_HEALTHY_GAP_MS = 1000;

/// What a freeze adds to those of at least `shortest` ms, beyond what it added before.
int64_t new_freeze_time(int64_t frozen_since, int64_t counted_until, int64_t now, int64_t shortest)
{
    // Frozen since 0 and counted until 600, a call at 1,200 adds all 1,200 to the class of 1,000
    // ms, which had nothing of this freeze yet. A call at 1,500 then adds 300.
    const int64_t length = now - frozen_since;
    const int64_t counted = counted_until - frozen_since;
    if (length < shortest)
        return 0;
    return counted < shortest ? length : length - counted;
}
int64_t new_freeze_time(const render_history& history, int64_t now, int64_t shortest)
{
    return new_freeze_time(history.last_render, history.counted_until, now, shortest);
}

void count_distance(render_history* history, pjmedia_vid_port_stat* stat, int64_t now)
{
    if (history->last_freeze_end != NEVER) {
        const int64_t distance = now - history->last_freeze_end;
        stat->freeze_gap_sum += static_cast<uint32_t>(distance);
        // A distance of 7,000 ms misses the first class and adds one to each of the other two.
        for (size_t i = 0; i < std::size(GAP_CLASSES_MS); ++i)
            stat->freeze_gaps[i] += distance < GAP_CLASSES_MS[i];
    }
    history->last_freeze_end = now;
}

/// How much of the new freeze time fell into the port's first `limit` ms.
uint32_t early_part(const render_history& history, int64_t now, int64_t limit)
{
    // Counted until 2,500 and now at 4,000, a limit of 3,000 gives 500. Once both moments lie past
    // the limit, the result is 0.
    return static_cast<uint32_t>(std::min(now, limit) - std::min(history.counted_until, limit));
}

bool freezes_too_often(render_history* history, uint32_t freezes, int64_t now, const ko_video_quality_query& query)
{
    if (history->window_start == NEVER) {
        history->window_start = now;
        history->window_freezes = freezes;
        return false;
    }
    const int64_t elapsed = now - history->window_start;
    if (elapsed <= query.window_ms)
        return false;
    // Six freezes in 12,000 ms make 0.5 per second. A new window starts after this, whatever the
    // verdict.
    const float rate = static_cast<float>(freezes - history->window_freezes) * 1000 / static_cast<float>(elapsed);
    history->window_start = now;
    history->window_freezes = freezes;
    return rate > query.max_freezes_per_sec &&
           (history->last_freeze_end == NEVER || now - history->last_freeze_end > query.min_gap_ms);
}

}  // namespace

render_freeze count_freeze(render_history* history, pjmedia_vid_port_stat* stat, int64_t now, bool with_picture)
{
    const int64_t gap = history->last_render == NEVER ? 0 : now - history->last_render;
    if (gap < SHORTEST_FREEZE_MS) {
        if (with_picture)
            history->counted_until = now;
        return {};
    }

    // If the gap was already counted up to 500 ms or more, an earlier call has counted this
    // freeze.
    if (history->counted_until - history->last_render < SHORTEST_FREEZE_MS)
        stat->freezes++;
    if (with_picture)
        count_distance(history, stat, now);
    for (size_t i = 0; i < std::size(FREEZE_CLASSES_MS); ++i)
        stat->freeze_ms[i] += static_cast<uint32_t>(new_freeze_time(*history, now, FREEZE_CLASSES_MS[i]));
    stat->early_freeze_3s += early_part(*history, now, 3'000);
    for (size_t i = 0; i < std::size(EARLY_CLASSES_MS); ++i)
        stat->early_freeze[i] += early_part(*history, now, EARLY_CLASSES_MS[i]);

    const render_freeze freeze = {.gap_ms = gap, .new_ms = now - history->counted_until};
    // Must come last: the sums above need the old value to know what is new.
    history->counted_until = now;
    return freeze;
}

void count_ltr_freeze(pjmedia_vid_port_stat* stat, const render_freeze& freeze, const ltr_window& window, int64_t now)
{
    const int64_t frozen_since = now - freeze.gap_ms;
    if (frozen_since > window.end)
        return;
    // A freeze that began before the window is measured from the window's start. With no freeze
    // the length is 0 or less, which adds nothing.
    for (size_t i = 0; i < std::size(FREEZE_CLASSES_MS); ++i)
        stat->ltr_freeze_ms[i] += static_cast<uint32_t>(
            new_freeze_time(std::max(frozen_since, window.start), now - freeze.new_ms, now, FREEZE_CLASSES_MS[i]));
}

uint32_t total_freeze_time(const render_history& history, const pjmedia_vid_port_stat& stat, int64_t now,
                           uint32_t half_seconds)
{
    if (history.last_render == NEVER)
        return 0;
    for (size_t i = 0; i < std::size(FREEZE_CLASSES_MS); ++i) {
        // 2 half seconds select the class of 1,000 ms; 3 match no class and give 0. The part not
        // yet counted is added to the answer without being stored.
        if (half_seconds * SHORTEST_FREEZE_MS == FREEZE_CLASSES_MS[i])
            return stat.freeze_ms[i] + static_cast<uint32_t>(new_freeze_time(history, now, FREEZE_CLASSES_MS[i]));
    }
    return 0;
}

bool is_rendering_healthy(render_history* history, const pjmedia_vid_port_stat& stat, int64_t now,
                          const ko_video_quality_query& query)
{
    const bool judges_freezes = query.window_ms > 0 && query.min_gap_ms > 0 && query.max_freezes_per_sec > 0;
    // Judging can restart the window, so asking changes the history.
    if (judges_freezes && freezes_too_often(history, stat.freezes, now, query))
        return false;
    return history->last_render == NEVER || now - history->last_render <= LONGEST_HEALTHY_GAP_MS;
}
