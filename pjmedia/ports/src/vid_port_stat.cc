/// Video ports: statistics, pauses, and how long the pictures stood still.

#include "vid_port_state.h"

#include <cmath>

#include <ko/stopwatch.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>

namespace {

// Keeps the figures of a video port: rendered pictures, freezes, pauses and the delay after a
// resume. Times are counted in milliseconds since the port was created, and the shared figures are
// guarded by figures.lock. The renderer calls dec_clock_cb for each new picture, and
// pjmedia_vid_port_get_stat calls it without one, so a freeze is noticed even while nothing
// arrives. Pausing and resuming set flags that keep the gap around a pause out of the freezes.
constexpr char SENDER[] = "vid_port.c";
constexpr int64_t LONGEST_START_MS = 3000;

int64_t moment_now(const pjmedia_vid_port* port)
{
    return vid_port_moment(port, pj_now());
}

/// Tells the stream whose pictures the port shows, and counts what the peer's switch between its streams did.
void tell_client(pjmedia_vid_port* port, pj_timestamp now, const render_freeze& freeze, bool is_over)
{
    // To be called without figures.lock: the stream's callback runs unlocked, and the lock is
    // taken below for the result.
    pjmedia_port* client = port->client;
    if (!client || !client->on_freeze)
        return;
    pj_timestamp start = now;
    pj_timestamp_sub_msec(&start, static_cast<uint32_t>(freeze.gap_ms));
    // If all of the gap was counted just now, this is the first report of the freeze. A gap of 800
    // ms with 300 new ones was reported before.
    const pjmedia_switch_window window = client->on_freeze(
        client, {.start = start, .now = now, .is_new = freeze.new_ms == freeze.gap_ms, .is_over = is_over});
    // A window that lacks its start or end means there was no switch to count.
    if (!window.start.u64 || !window.end.u64)
        return;
    const std::lock_guard lock(port->figures.lock);
    count_ltr_freeze(&port->figures.stat, freeze,
                     {.start = vid_port_moment(port, window.start), .end = vid_port_moment(port, window.end)},
                     vid_port_moment(port, now));
}

/// The gap around a pause is no freeze: true while it lasts, and for the picture that ends it.
bool is_pause(vid_port_figures& figures, int64_t now, bool with_picture) PJ_UNDER(figures.lock)
{
    if (!figures.tracks_resume || !figures.is_resume_pending)
        return false;
    // A picture that still arrives during the pause doesn't end it; only one after the resume
    // does.
    if (with_picture && !figures.is_paused) {
        figures.is_resume_pending = false;
        if (figures.is_resume_latency_wanted && ko_stopwatch_is_running(figures.active_since))
            running_stat_add(&figures.stat.resume_latency,
                             static_cast<int32_t>(ko_stopwatch_elapsed_ms(figures.active_since)));
        figures.is_resume_latency_wanted = false;
    }
    // Moves the mark up to which time is accounted for, so that the pause isn't charged to the
    // next freeze.
    figures.history.counted_until = now;
    return true;
}

render_freeze count_gap(vid_port_figures& figures, int64_t now, bool with_picture) PJ_UNDER(figures.lock)
{
    render_freeze freeze;
    // Before the first picture is_pause isn't asked, so a pause then neither hides the gap nor
    // loses its pending flag.
    if (figures.history.last_render == NEVER || !is_pause(figures, now, with_picture))
        freeze = count_freeze(&figures.history, &figures.stat, now, with_picture);
    if (with_picture) {
        figures.stat.rendered++;
        // Only after the gap was counted, which is measured from the picture before.
        figures.history.last_render = now;
    }
    return freeze;
}

}  // namespace

int64_t vid_port_moment(const pjmedia_vid_port* port, const pj_timestamp& time)
{
    // Windows of the stream may have begun before there was a port.
    return time.u64 >= port->created.u64 ? static_cast<int64_t>(pj_elapsed_msec64(&port->created, &time))
                                         : -static_cast<int64_t>(pj_elapsed_msec64(&time, &port->created));
}

void dec_clock_cb(pjmedia_vid_port* port, bool with_picture)
{
    const pj_timestamp now = pj_now();
    const int64_t moment = vid_port_moment(port, now);
    render_freeze freeze;
    uint32_t freezes = 0;
    {
        // Held for the counting only. Logging and the stream's callback come after it, and
        // tell_client takes the same lock again.
        const std::lock_guard lock(port->figures.lock);
        freeze = count_gap(port->figures, moment, with_picture);
        freezes = port->figures.stat.freezes;
    }
    if (freeze.gap_ms == 0)
        return;
    if (with_picture)
        PJ_LOG(3, SENDER, "dec_clock_cb: render frozen for %d ms", static_cast<int>(freeze.gap_ms));
    PJ_LOG(3, SENDER, "Video render freeze: %u time(s)", freezes);
    tell_client(port, now, freeze, with_picture);
}

// ---- pauses ----

void pjmedia_vid_port_pause(pjmedia_vid_port* port)
{
    if (!port) {
        pj_invalid_arg();
        return;
    }
    const std::lock_guard lock(port->figures.lock);
    // A repeated pause keeps the first start, so no paused time is lost.
    if (!port->figures.is_paused) {
        ko_stopwatch_start(&port->figures.paused_since);
        if (ko_stopwatch_is_running(port->figures.active_since))
            ko_stopwatch_stop_add(&port->figures.active_since, &port->figures.stat.active_ms);
    }
    // A new pause cancels the measurement of the delay, so pjmedia_vid_port_mark_resume_pending
    // has to be called after it.
    port->figures.is_resume_latency_wanted = false;
    port->figures.is_paused = true;
    port->figures.is_resume_pending = true;
}

void pjmedia_vid_port_resume(pjmedia_vid_port* port)
{
    if (!port) {
        pj_invalid_arg();
        return;
    }
    const std::lock_guard lock(port->figures.lock);
    if (!port->figures.is_paused)
        return;
    ko_stopwatch_stop_add(&port->figures.paused_since, &port->figures.stat.paused_ms);
    ko_stopwatch_start(&port->figures.active_since);
    // is_resume_pending stays set on purpose: the first picture clears it, and until then the gap
    // still belongs to the pause.
    port->figures.is_paused = false;
}

void pjmedia_vid_port_mark_resume_pending(pjmedia_vid_port* port)
{
    if (!port) {
        pj_invalid_arg();
        return;
    }
    const std::lock_guard lock(port->figures.lock);
    port->figures.is_resume_latency_wanted = true;
}

// ---- asking ----

pj_status_t pjmedia_vid_port_get_stat(pjmedia_vid_port* port, pjmedia_vid_port_stat* out)
{
    if (!port || !out)
        return pj_invalid_arg();
    // Brings the freezes up to date first, and outside the lock, which dec_clock_cb takes itself.
    dec_clock_cb(port, false);
    {
        const std::lock_guard lock(port->figures.lock);
        *out = port->figures.stat;
        const int64_t now = moment_now(port);
        const int64_t last = port->figures.history.last_render;
        // Without a picture so far, the port counts as frozen from 3000 ms after its creation;
        // later the time since the last picture decides.
        out->is_frozen = last == NEVER ? now >= LONGEST_START_MS : now - last >= SHORTEST_FREEZE_MS;
        // Added to the copy only, as the resume will add the whole pause to the port's own figure.
        if (ko_stopwatch_is_running(port->figures.paused_since))
            out->paused_ms += static_cast<int32_t>(ko_stopwatch_elapsed_ms(port->figures.paused_since));
    }
    pjmedia_vid_dev_cap_value value;
    // If the device can't tell, device_fps stays as copied and the call still succeeds.
    if (pjmedia_vid_dev_stream_get_cap(port->device, PJMEDIA_VID_DEV_CAP_AVG_FPS, &value) == PJ_SUCCESS)
        pjmedia_vid_dev_cap_value_get_int(&value, &out->device_fps);
    return PJ_SUCCESS;
}

void pjmedia_vid_port_reset_stats(pjmedia_vid_port* port, bool all)
{
    if (!port) {
        pj_invalid_arg();
        return;
    }
    const std::lock_guard lock(port->figures.lock);
    // Cleared by each reset, while av_offset goes on until everything is reset.
    port->figures.stat.av_offset_now = {};
    if (!all)
        return;
    port->figures.stat = {};
    port->figures.history.window_freezes = 0;
    if (ko_stopwatch_is_running(port->figures.paused_since))
        port->figures.paused_since = pj_now();  // the time before has been told
}

uint32_t pjmedia_vid_port_get_freeze_time(pjmedia_vid_port* port, uint32_t half_seconds)
{
    if (!port) {
        pj_invalid_arg();
        return 0;
    }
    const std::lock_guard lock(port->figures.lock);
    const bool is_in_pause = port->figures.tracks_resume && port->figures.is_resume_pending;
    // During a pause the time ends at the last picture instead of now, so that waiting for the
    // resume doesn't count as frozen.
    return total_freeze_time(port->figures.history, port->figures.stat,
                             is_in_pause ? port->figures.history.last_render : moment_now(port), half_seconds);
}

int32_t pjmedia_vid_port_check_render_health(pjmedia_vid_port* port, const ko_video_quality_query& query)
{
    constexpr int32_t UNHEALTHY = 3;
    // No port gives 0, the same answer as a healthy one.
    if (!port)
        return 0;
    const std::lock_guard lock(port->figures.lock);
    return is_rendering_healthy(&port->figures.history, port->figures.stat, moment_now(port), query) ? 0 : UNHEALTHY;
}
