/// Video ports: their life, their connection to a stream, and their settings.

#include "vid_port_state.h"

#include <algorithm>
#include <cstring>

#include <ko/ids.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/errors.h>

namespace {

// Builds a video port, joins it to a client, runs its device and clock, and takes its settings.
// Creation goes in stages, and a stage that fails hands the half-built port to the same function
// that destroys a finished one. Once a client is connected, the clock's callback or the device's
// callback moves pictures, so the client pointer changes only under client_lock. Starting runs the
// device before the clock, and stopping goes the other way round. The setters mostly store one
// value that the callbacks read later.
constexpr char SENDER[] = "vid_port.c";

// Refuses what later steps could not work with. The direction must be exactly capture or render,
// not both, because the rest of the port chooses between two cases. The frame rate needs both
// parts above zero, since frame_usec divides by the numerator.
bool is_valid(const pjmedia_vid_port_param* param)
{
    if (!param)
        return false;
    const pjmedia_vid_dev_param& device = param->device;
    return (device.dir == PJMEDIA_DIR_CAPTURE || device.dir == PJMEDIA_DIR_RENDER) && device.clock_rate > 0 &&
           device.fmt.type == PJMEDIA_TYPE_VIDEO && device.fmt.vid.fps.num > 0 && device.fmt.vid.fps.den > 0;
}

// Needs port->dir and port->name to be set already. A capture port with camera 2 and stream 7
// becomes "vid_cap_2_7_" and the short name. A negative camera id is written as 0, and just the
// low 16 bits of a large one are kept, so 65537 is written as 1.
void set_label(pjmedia_vid_port* port, const pjmedia_vid_port_param& param)
{
    const char* name = ko_jid_short_for_log(port->name);
    if (port->dir == PJMEDIA_DIR_CAPTURE)
        pj_ansi_snprintf(port->label, sizeof port->label, "vid_cap_%d_%d_%s", std::max(param.device.cap_id, 0) & 0xFFFF,
                         param.stream_id, name);
    else
        pj_ansi_snprintf(port->label, sizeof port->label, "vid_rdr_%d_%s", param.stream_id, name);
}

// Copies the caller's wishes into the port before anything that can fail is built, so later stages
// read them from the port alone.
void take_settings(pjmedia_vid_port* port, const char* name, const pjmedia_vid_port_param& param)
{
    port->created = pj_now();
    port->dir = param.device.dir;
    if (name)
        pj_strncpy_status(port->name, sizeof port->name, name);
    // Must follow the direction and the name, which both go into the label. The label in turn
    // names the pool made next.
    set_label(port, param);
    port->clock_rate = param.device.clock_rate;
    port->conversion.filter_mode = param.filter_mode;
    // A render port gets 0, the value that turns the marking of pictures off.
    port->capture.frame_interval = port->dir == PJMEDIA_DIR_CAPTURE ? param.frame_interval : 0;
    // Exactly 1 gives one picture; 0, 2, 5 or a negative count all give two.
    port->rendering.pulled_size = param.render_buffer_count == 1 ? 1 : 2;
    port->rendering.checks_size = param.enable_size_check;
    port->rendering.checks_dtx = param.enable_dtx_check;
    port->rendering.checks_dtx_paused = param.enable_dtx_check_paused;
    port->figures.tracks_resume = param.track_resume_latency;
    port->starts_clock_on_connect = param.start_clock_on_connect;
}

// The converter has a pool of its own because that pool is reset whenever a converter is rebuilt,
// while the port's pool must last as long as the port. Both are tried before the check; if one
// fails, the other stays in the port for pjmedia_vid_port_destroy to release.
pj_status_t create_pools(pjmedia_vid_port* port, pj_pool_factory* factory) PJ_UNCHECKED
{
    port->pool = pj_pool_create(factory, port->label, 500, 500);
    port->conversion.pool = pj_pool_create(factory, "video port converter", 500, 500);
    return port->pool && port->conversion.pool ? PJ_SUCCESS : PJ_ENOMEM;
}

// The clock ticks once per picture of the client, whatever the device's rate: 30/1 fps gives an
// interval of 33333 microseconds. The direction settles for good which callback the ticks reach.
pj_status_t create_clock(pjmedia_vid_port* port, const pjmedia_format& client)
{
    port->rendering.sync.frame_usec = frame_usec(client);
    const pjmedia_clock_param param = {.usec_interval = port->rendering.sync.frame_usec,
                                       .clock_rate = port->clock_rate};
    return pjmedia_clock_create2(port->pool, param, PJMEDIA_CLOCK_NO_HIGHEST_PRIO,
                                 port->dir == PJMEDIA_DIR_CAPTURE ? enc_clock_cb : vid_port_render_clock_cb, port,
                                 &port->clock);
}

// Each stage leans on the ones before it, so the order matters. On failure it returns at once and
// cleans up nothing; the caller destroys the port.
pj_status_t build_port(pjmedia_vid_port* port, pj_pool_factory* factory, pjmedia_vid_dev_param* device)
{
    if (const pj_status_t status = create_pools(port, factory))
        return status;
    // Has to be copied before the device is opened, because opening writes the format chosen for
    // the device over device->fmt. From here on the two may differ, and the converter bridges
    // them.
    const pjmedia_format client = device->fmt;
    if (const pj_status_t status = vid_port_open_device(port, device))
        return status;
    // Needs is_pulled, which is known only after the device is open. A pulled device may deliver
    // several pictures within one tick, so two can wait there instead of one.
    port->capture.waiting.set_size(port->is_pulled ? 2 : 1);
    if (const pj_status_t status = vid_port_set_formats(port, {.client = client, .device = device->fmt}, ""))
        return status;
    if (const pj_status_t status = create_clock(port, client))
        return status;
    // Subscriptions come last: the handlers use the device, the formats and the clock, which must
    // all exist before the first event.
    if (const pj_status_t status =
            vid_port_subscribe(port, &port->device_events, vid_port_on_device_event, port->device))
        return status;
    return vid_port_subscribe(port, &port->own_events, vid_port_on_own_event, &port->own_events);
}

// Copies the figures under their lock and logs from the copy, so callbacks that count are not held
// up by the logging.
void log_end(pjmedia_vid_port* port)
{
    pjmedia_vid_port_stat stat;
    {
        const std::lock_guard lock(port->figures.lock);
        stat = port->figures.stat;
    }
    PJ_LOG(4, SENDER,
           "pjmedia_vid_port_destroy: Closing %s. device callback %d, clock callback %d, frame overwritten %d, get "
           "frame empty %d, render skip because video is early %d,render skip because video is late %d, render skip "
           "because green screen %d",
           port->device_name, stat.device_callbacks, stat.clock_ticks, stat.overwritten, stat.get_empty,
           stat.early_skips, stat.late_skips, stat.green_skips);
}

// The member pointer picks which atomic flag to write, so the setters below share one check for a
// missing port.
void set_flag(pjmedia_vid_port* port, std::atomic<bool> vid_port_rendering::*flag, bool on)
{
    if (port)
        port->rendering.*flag = on;
    else
        pj_invalid_arg();
}

}  // namespace

// ---- life ----

void pjmedia_vid_port_param_default(pjmedia_vid_port_param* param)
{
    *param = {};
}

// On success *out owns the new port and param->device tells what was really opened. If a stage
// fails, *out is null and param is as the caller left it.
pj_status_t pjmedia_vid_port_create(pj_pool_t* pool, const char* name, ko_system_context* context,
                                    pjmedia_vid_port_param* param, pjmedia_vid_port** out, const uint8_t (*block)[256])
{
    // Arguments refused here leave *out untouched, since out itself may be null.
    if (!pool || !out || !is_valid(param))
        return pj_invalid_arg();
    *out = nullptr;
    auto* port = new pjmedia_vid_port;
    port->context = context ? *context : ko_system_context{};
    take_settings(port, name, *param);

    // The stages change this copy, not the caller's parameters, which are updated only after the
    // last stage has worked.
    pjmedia_vid_dev_param device = param->device;
    if (block)
        std::memcpy(device.creator_block, *block, sizeof *block);
    // The destroy function takes a port at any stage of building, because it checks each part
    // before ending it.
    if (const pj_status_t status = build_port(port, pool->factory, &device)) {
        pjmedia_vid_port_destroy(port);
        return status;
    }
    param->device = device;
    *out = port;
    return PJ_SUCCESS;
}

// Ends the parts in the reverse order of their use. A port that failed halfway through creation
// may come here with its clock, device, client or converter still null.
void pjmedia_vid_port_destroy(pjmedia_vid_port* port) PJ_UNCHECKED
{
    if (!port) {
        pj_invalid_arg();
        return;
    }
    log_end(port);
    // The handlers use clock and device, so they end first.
    for (vid_port_subscription* subscription : {&port->client_events, &port->device_events, &port->own_events})
        vid_port_unsubscribe(port, subscription, __func__);
    // The clock goes before the device, because a tick of a pulled port fetches pictures from the
    // device.
    if (port->clock)
        pjmedia_clock_destroy(port->clock);
    if (port->device)
        pjmedia_vid_dev_stream_destroy(port->device);
    // The client outlives the clock and the device, whose callbacks put pictures into it. It is
    // destroyed only if the connecting caller handed it over; otherwise it stays with its owner.
    if (port->client && port->destroys_client)
        pjmedia_port_destroy(port->client);
    if (port->conversion.converter)
        pjmedia_converter_destroy(port->conversion.converter);
    // The converter was made from this pool, so the pool may go only after it.
    pj_pool_safe_release(&port->conversion.pool);
    pj_pool_safe_release(&port->pool);
    PJ_LOG(4, SENDER, "pjmedia_vid_port_destroy: Closed %s..", port->device_name);
    delete port;
}

// ---- the client ----

pj_status_t pjmedia_vid_port_connect(pjmedia_vid_port* port, pjmedia_port* client, bool destroy_with_port)
{
    if (!port || !client)
        return pj_invalid_arg();
    // Connecting again replaces the client, so events of the former one must end first.
    vid_port_unsubscribe(port, &port->client_events, __func__);
    {
        // The callbacks hold this lock while they put a picture, so the client and the flag about
        // its ownership never change in the middle of one.
        const std::lock_guard lock(port->client_lock);
        port->client = client;
        port->destroys_client = destroy_with_port;
    }
    if (const pj_status_t status = vid_port_subscribe(port, &port->client_events, vid_port_on_client_event, client))
        return status;
    // With this setting the clock runs from the moment of connecting, before any call to start. A
    // clock that fails to start makes the whole call fail.
    return port->starts_clock_on_connect ? pjmedia_vid_port_start_clock(port) : PJ_SUCCESS;
}

// Lets go of the client without destroying it, even if it had been handed over. The clock is
// stopped only if connecting is what starts it; otherwise it ticks on without a client.
pj_status_t pjmedia_vid_port_disconnect(pjmedia_vid_port* port)
{
    if (!port)
        return pj_invalid_arg();
    vid_port_unsubscribe(port, &port->client_events, __func__);
    if (port->starts_clock_on_connect)
        pjmedia_vid_port_stop_clock(port);
    // Waits for a tick, or a coded picture, that is on its way.
    const std::lock_guard lock(port->client_lock);
    port->client = nullptr;
    return PJ_SUCCESS;
}

// ---- start and stop ----

pj_status_t pjmedia_vid_port_start(pjmedia_vid_port* port)
{
    if (!port)
        return pj_invalid_arg();
    pj_status_t status = PJ_SUCCESS;
    {
        // Keeps a start and a stop of the device from overlapping. It is released before the clock
        // starts, and pjmedia_vid_port_stop below takes it anew.
        const std::lock_guard lock(port->device_lock);
        status = pjmedia_vid_dev_stream_start(port->device);
    }
    if (status == PJ_SUCCESS)
        status = pjmedia_vid_port_start_clock(port);
    // Undoes a half start, such as a running device whose clock failed. The first error is the one
    // returned, and the result of stopping is dropped.
    if (status != PJ_SUCCESS)
        pjmedia_vid_port_stop(port);
    return status;
}

// The clock stops first, so a pulled device is not asked for pictures once it is stopped. The
// result is the device's alone.
pj_status_t pjmedia_vid_port_stop(pjmedia_vid_port* port)
{
    if (!port)
        return pj_invalid_arg();
    pjmedia_vid_port_stop_clock(port);
    const std::lock_guard lock(port->device_lock);
    return pjmedia_vid_dev_stream_stop(port->device);
}

// Calling it twice does no harm: connecting may already have started the clock before
// pjmedia_vid_port_start comes here.
pj_status_t pjmedia_vid_port_start_clock(pjmedia_vid_port* port)
{
    if (!port)
        return pj_invalid_arg();
    if (port->is_clock_running)
        return PJ_SUCCESS;
    const pj_status_t status = pjmedia_clock_start(
        port->clock, port->dir == PJMEDIA_DIR_CAPTURE ? "video encode clock" : "video render clock");
    // Set only on success, so a failed start can be tried again.
    port->is_clock_running = status == PJ_SUCCESS;
    return status;
}

pj_status_t pjmedia_vid_port_stop_clock(pjmedia_vid_port* port)
{
    if (!port)
        return pj_invalid_arg();
    if (!port->is_clock_running)
        return PJ_SUCCESS;
    port->is_clock_running = false;
    return pjmedia_clock_stop(port->clock);
}

// ---- settings ----

void pjmedia_vid_port_set_frame_interval(pjmedia_vid_port* port, int32_t frames)
{
    if (!port) {
        pj_invalid_arg();
        return;
    }
    // Render ports have no interval, so the call is passed over in silence, as is a value that is
    // already set.
    if (port->dir != PJMEDIA_DIR_CAPTURE || port->capture.frame_interval == frames)
        return;
    // While the port lives, the interval can only be turned off. A port created with 30 accepts 0,
    // but then neither 60 nor 30 again.
    if (frames == 0)
        port->capture.frame_interval = 0;
    else
        pj_invalid_arg();
}

void pjmedia_vid_port_set_size_check(pjmedia_vid_port* port, bool on)
{
    set_flag(port, &vid_port_rendering::checks_size, on);
}

void pjmedia_vid_port_set_enable_av_sync_dtx_check(pjmedia_vid_port* port, bool on)
{
    set_flag(port, &vid_port_rendering::checks_dtx, on);
    PJ_LOG(3, SENDER, "enable_av_sync_dtx_check = %d", on);
}

void pjmedia_vid_port_set_enable_av_sync_dtx_check_paused(pjmedia_vid_port* port, bool on)
{
    set_flag(port, &vid_port_rendering::checks_dtx_paused, on);
    PJ_LOG(3, SENDER, "enable_av_sync_dtx_check_paused = %d", on);
}

void pjmedia_vid_port_set_rendering_screen_share_content(pjmedia_vid_port* port, bool on)
{
    set_flag(port, &vid_port_rendering::shows_screen, on);
    PJ_LOG(3, SENDER, "rendering_screen_share_content = %d", on);
}

void pjmedia_vid_port_set_resume_latency_tracking(pjmedia_vid_port* port, bool on)
{
    if (port)
        port->figures.tracks_resume = on;
    else
        pj_invalid_arg();
}

// Works on the next connect or disconnect; it neither starts nor stops a clock by itself.
void pjmedia_vid_port_set_start_clock_on_connect(pjmedia_vid_port* port, bool on)
{
    if (port)
        port->starts_clock_on_connect = on;
    else
        pj_invalid_arg();
}

// Stored whole; set_rotation keeps just the rotation bits when it stamps a picture. A change shows
// from the next picture on.
void pjmedia_vid_port_set_orientation(pjmedia_vid_port* port, int32_t orientation)
{
    if (port)
        port->orientation = orientation;
    else
        pj_invalid_arg();
}

int32_t pjmedia_vid_port_get_orientation(const pjmedia_vid_port* port)
{
    return port ? port->orientation.load() : 0;
}

// Unlike the other setters, a missing port here gives PJ_EIGNORED and a log line instead of an
// invalid argument.
pj_status_t pjmedia_vid_port_set_av_sync_param(pjmedia_vid_port* port, int32_t kind, int32_t msec)
{
    if (!port) {
        PJ_LOG(2, SENDER, "pjmedia_vid_port_set_av_sync_param vid_port doesn't exist");
        return PJ_EIGNORED;
    }
    switch (kind) {
        case PJMEDIA_AV_SYNC_THRESHOLD:
            // The exchange stores the new value and returns the old in one step, so setting 80
            // twice logs once.
            if (port->rendering.av_sync_threshold_ms.exchange(msec) != msec)
                PJ_LOG(4, SENDER, "vid_port: avsync threshold %d ms", msec);
            return PJ_SUCCESS;
        case PJMEDIA_AV_SYNC_DELAY:
            if (port->rendering.av_sync_delay_ms.exchange(msec) != msec)
                PJ_LOG(4, SENDER, "vid_port: avsync delay %d ms", msec);
            return PJ_SUCCESS;
        default:
            return pj_invalid_arg();
    }
}
