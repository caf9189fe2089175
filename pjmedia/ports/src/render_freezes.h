#pragma once

/// Accounts for freezes: gaps of half a second and more between two pictures that were shown.
///
/// Moments are milliseconds since the port was made. The figures don't depend on how often someone asks for them.

#include <pjmedia/vid_port.h>

constexpr int64_t NEVER = -1;
constexpr int64_t SHORTEST_FREEZE_MS = 500;

struct render_history {
    int64_t last_render = NEVER;
    int64_t counted_until = NEVER;  ///< of the present gap
    int64_t last_freeze_end = NEVER;

    // The window in which freezes are counted to judge the rendering.

    int64_t window_start = NEVER;
    uint32_t window_freezes = 0;  ///< all that there were before it
};

/// A time in which the peer switches between its streams.
struct ltr_window {
    int64_t start = 0;
    int64_t end = 0;
};

/// What was added to the figures.
struct render_freeze {
    int64_t gap_ms = 0;  ///< since the last picture; 0: no freeze
    int64_t new_ms = 0;  ///< of these not counted before
};

/// A new picture is shown, or someone wants to know.
render_freeze count_freeze(render_history* history, pjmedia_vid_port_stat* stat, int64_t now, bool with_picture);
/// The same for the part of it that lies in a window.
void count_ltr_freeze(pjmedia_vid_port_stat* stat, const render_freeze& freeze, const ltr_window& window, int64_t now);

/// See pjmedia_vid_port_get_freeze_time().
uint32_t total_freeze_time(const render_history& history, const pjmedia_vid_port_stat& stat, int64_t now,
                           uint32_t half_seconds);
bool is_rendering_healthy(render_history* history, const pjmedia_vid_port_stat& stat, int64_t now,
                          const ko_video_quality_query& query);
