/// Video ports: events from the device and from the stream.

#include "vid_port_state.h"

#include <pj/log.h>
#include <pj/string.h>
#include <pj/thread.h>
#include <pjmedia/errors.h>

namespace {

// Reacts to events that reach a video port from its device and from the stream, and keeps the
// port's client and device formats in step through vid_port_set_formats. Simple changes are made
// in the callback itself. A renderer's fallback and an encoder change that involves a coded format
// are posted to the port's own events instead and come back through vid_port_on_own_event, which
// can then lock and pause the device. A device's format change reaches the port's subscribers only
// after the port has adopted it.
constexpr char SENDER[] = "vid_port.c";
constexpr int UNSUBSCRIBE_ALERT_MS = 100;

bool has_cap(const pjmedia_vid_port* port, pjmedia_vid_dev_cap cap)
{
    return port->device_caps & cap;
}

/// To whoever subscribed to the port; or, with the port's own events as publisher, to the port itself.
pj_status_t pass_on(pjmedia_vid_port* port, const pjmedia_event& event, void* publisher)
{
    // The caller's event is const, and subscribers should find the port's name as the source, so a
    // renamed copy is posted. Success means that the event was posted, not that anyone has handled
    // it.
    pjmedia_event copy = event;
    pj_strncpy_status(copy.source_name, sizeof copy.source_name, port->name);
    return pjmedia_event_publish(nullptr, publisher, &copy, PJMEDIA_EVENT_PUBLISH_POST);
}

/// For what stops the device or takes a lock that comes before the event manager's.
pj_status_t put_off(pjmedia_vid_port* port, const pjmedia_event& event)
{
    return pass_on(port, event, &port->own_events);
}

// ---- from the device ----

/// The device delivers or wants another format.
pj_status_t follow_device(pjmedia_vid_port* port, const pjmedia_event_format& change)
{
    // An event for the other direction fails here, which also keeps vid_port_on_device_event from
    // passing it on.
    if (change.dir != port->dir)
        return PJ_EINVAL;
    vid_port_formats formats = vid_port_get_formats(port);
    const pjmedia_fraction fps = formats.device.vid.fps;
    formats.device = change.new_fmt;
    // If the new format isn't usable as told, only the frame rate is replaced, by the one the port
    // had. Size and id stay as the device gave them.
    if (!is_usable(formats.device))
        formats.device.vid.fps = fps;
    const pj_status_t status = vid_port_set_formats(port, formats, "PJMEDIA_EVENT_DEVICE_FORMAT_CHANGED");
    if (status != PJ_SUCCESS)
        PJ_PERROR(4, SENDER, status, "Error recreating converter");
    return status;
}

/// The renderer takes only that order of bytes.
pj_status_t fall_back(pjmedia_vid_port* port, uint32_t format_id)
{
    // client_lock comes before device_lock, as in a render tick that changes the format; the
    // opposite order could deadlock with it. Holding client_lock also keeps
    // vid_port_render_clock_cb out until the formats are set. Locals are destroyed in reverse
    // order, so the pause ends before either lock is released.
    const std::lock_guard client_lock(port->client_lock);
    const std::lock_guard device_lock(port->device_lock);
    const device_pause pause(port->device);
    // The held picture still has the old order of bytes. With its size at 0,
    // pjmedia_vid_port_render_last_frame returns PJ_EIGNORED instead of showing it.
    port->rendering.held.frame = {};
    vid_port_formats formats = vid_port_get_formats(port);
    formats.device.id = format_id;
    const pj_status_t status = vid_port_set_formats(port, formats, "PJMEDIA_EVENT_OPENGL_BUFFER_FORMAT_FALLBACK");
    if (status != PJ_SUCCESS)
        PJ_PERROR(4, SENDER, status, "Error recreating converter");
    return status;
}

// ---- from the stream ----

void request_frame_drop(pjmedia_vid_port* port)
{
    pjmedia_vid_dev_cap_value value;
    pjmedia_vid_dev_cap_value_set_bool(&value, true);
    const pj_status_t status = pjmedia_vid_dev_stream_set_cap(port->device, PJMEDIA_VID_DEV_CAP_FRAME_DROP, &value);
    if (status != PJ_SUCCESS)
        PJ_LOG(2, SENDER, "%s : request frame drop failed with error %d", port->label, status);
}

void set_device_value(pjmedia_vid_port* port, pjmedia_vid_dev_cap cap, uint32_t number, const char* what)
{
    // A device without this capability is passed over silently; only a refused change gets into
    // the log.
    if (!has_cap(port, cap))
        return;
    pjmedia_vid_dev_cap_value value;
    pjmedia_vid_dev_cap_value_set_uint(&value, number);
    const pj_status_t status = pjmedia_vid_dev_stream_set_cap(port->device, cap, &value);
    if (status != PJ_SUCCESS)
        PJ_LOG(2, SENDER, "%s : changing %s failed with error %d", port->label, what, status);
}

/// The encoder wants other pictures. `device` is the camera's format from now on.
pj_status_t follow_encoder(pjmedia_vid_port* port, const pjmedia_format& client, pjmedia_format device)
{
    // Has to be read before vid_port_set_formats replaces it: the comparison of rates further down
    // needs the former client format.
    const pjmedia_format old = vid_port_get_formats(port).client;
    device.vid.fps = client.vid.fps;
    const pj_status_t status =
        vid_port_set_formats(port, {.client = client, .device = device}, "PJMEDIA_EVENT_ENC_FMT_CHANGED");
    // After a failure neither the clock nor the device's bitrate and rate are touched.
    if (status != PJ_SUCCESS) {
        PJ_PERROR(4, SENDER, status, "Error recreating converter");
        return status;
    }
    // Stands before the comparison of rates, because the encoder may change its bitrate alone.
    set_device_value(port, PJMEDIA_VID_DEV_CAP_BITRATE, client.vid.avg_bps, "bitrate");
    if (has_same_rate(old, client))
        return PJ_SUCCESS;
    PJ_LOG(3, SENDER, "%s : changing FPS: %d/%d -> %d/%d", port->label, old.vid.fps.num, old.vid.fps.den,
           client.vid.fps.num, client.vid.fps.den);
    vid_port_set_clock_rate(port, client);
    // The device takes whole frames per second, and the division cuts off: 30000/1001 becomes 29.
    set_device_value(port, PJMEDIA_VID_DEV_CAP_FPS, static_cast<uint32_t>(client.vid.fps.num / client.vid.fps.den),
                     "FPS");
    return PJ_SUCCESS;
}

/// A camera that codes by itself, or is to do so, makes the pictures in the encoder's format.
pj_status_t follow_encoder_with_device(pjmedia_vid_port* port, const pjmedia_format& client)
{
    const std::lock_guard lock(port->device_lock);
    const pjmedia_format old = vid_port_get_formats(port).device;
    const pjmedia_format wanted = find_closest_default_fmt(client, PJMEDIA_VID_DEFAULT_CAPTURE_DEV);
    // The camera already makes such pictures, so it isn't paused; the port still takes over the
    // encoder's format and bitrate.
    if (has_same_pictures(wanted, old) && has_same_rate(wanted, old))
        return follow_encoder(port, client, old);
    const device_pause pause(port->device);
    // A camera that refuses is no error here: the port goes on with the old device format, and
    // follow_encoder sets up the conversion from that one to the client's.
    const bool is_changed = vid_port_set_device_format(port, wanted) == PJ_SUCCESS;
    return follow_encoder(port, client, is_changed ? wanted : old);
}

pj_status_t on_encoder_format(pjmedia_vid_port* port, const pjmedia_event& event)
{
    const auto client = pjmedia_event_get_data<PJMEDIA_EVENT_ENC_FMT_CHANGED>(&event).new_fmt;
    if (port->dir != PJMEDIA_DIR_CAPTURE || !is_usable(client))
        return PJ_EINVAL;
    const pjmedia_format device = vid_port_get_formats(port).device;
    // With raw pictures on both sides the camera keeps its format and the converter does the rest,
    // at once. Otherwise the camera may have to be paused, so the event takes the way through the
    // port's own events, and the result tells only whether posting worked.
    return is_coded(device.id) || is_coded(client.id) ? put_off(port, event) : follow_encoder(port, client, device);
}

/// Comes on the event thread only.
pj_status_t on_decoder_format(pjmedia_vid_port* port, const pjmedia_event& event)
{
    // Same order as in vid_port_render_clock_cb: client_lock, then the client port, and inside
    // vid_port_update_render_fmt the device_lock. The client pointer is tested only once
    // client_lock is held.
    const std::lock_guard lock(port->client_lock);
    if (port->dir != PJMEDIA_DIR_RENDER || !port->client)
        return PJ_EIGNORED;
    const client_port_guard client_lock(port->client);
    const pj_status_t status =
        vid_port_update_render_fmt(port, pjmedia_event_get_data<PJMEDIA_EVENT_FMT_CHANGED>(&event).new_fmt);
    if (status != PJ_SUCCESS)
        PJ_LOG(3, SENDER, "PJMEDIA_EVENT_FMT_CHANGED: Failed to update %s format.", port->label);
    return status;
}

}  // namespace

void vid_port_set_clock_rate(pjmedia_vid_port* port, const pjmedia_format& format)
{
    // The interval is in microseconds and the log cuts it to milliseconds: 33333 is shown as 33.
    const pjmedia_clock_param param = {.usec_interval = frame_usec(format), .clock_rate = port->clock_rate};
    pjmedia_clock_modify(port->clock, param);
    PJ_LOG(4, SENDER, "%s clock modify: interval %ums", port->label, param.usec_interval / 1000);
}

// Asks the device only; the formats noted in the port stay as they are. Callers have to bring them
// into line with the answer through vid_port_set_formats.
pj_status_t vid_port_set_device_format(pjmedia_vid_port* port, const pjmedia_format& format)
{
    pjmedia_vid_dev_cap_value value;
    pjmedia_vid_dev_cap_value_set_record(&value, &format);
    return pjmedia_vid_dev_stream_set_cap(port->device, PJMEDIA_VID_DEV_CAP_FORMAT, &value);
}

pj_status_t vid_port_on_device_event(const pjmedia_event* event, void* user_data)
{
    auto* port = static_cast<pjmedia_vid_port*>(user_data);
    if (event->type == PJMEDIA_EVENT_OPENGL_BUFFER_FORMAT_FALLBACK)
        return port->dir == PJMEDIA_DIR_RENDER ? put_off(port, *event) : PJ_EIGNORED;
    if (event->type == PJMEDIA_EVENT_DEVICE_FORMAT_CHANGED) {
        // The port adopts the format first, so that a subscriber who then asks the port finds the
        // new one. If that fails, subscribers aren't told.
        const pj_status_t status =
            follow_device(port, pjmedia_event_get_data<PJMEDIA_EVENT_DEVICE_FORMAT_CHANGED>(event));
        if (status != PJ_SUCCESS)
            return status;
    }
    return pass_on(port, *event, port);
}

pj_status_t vid_port_on_client_event(const pjmedia_event* event, void* user_data)
{
    auto* port = static_cast<pjmedia_vid_port*>(user_data);
    switch (event->type) {
        case PJMEDIA_EVENT_FMT_CHANGED:
            return on_decoder_format(port, *event);
        case PJMEDIA_EVENT_ENC_FMT_CHANGED:
            return on_encoder_format(port, *event);
        case PJMEDIA_EVENT_DROP_FRAME:
            request_frame_drop(port);
            return PJ_SUCCESS;
        default:
            return PJ_SUCCESS;
    }
}

// Whatever isn't a fallback is read as an encoder format. That holds because put_off is called for
// these two types alone; a third one would need its own branch here.
pj_status_t vid_port_on_own_event(const pjmedia_event* event, void* user_data)
{
    auto* port = static_cast<pjmedia_vid_port*>(user_data);
    if (event->type == PJMEDIA_EVENT_OPENGL_BUFFER_FORMAT_FALLBACK)
        return fall_back(port, pjmedia_event_get_data<PJMEDIA_EVENT_OPENGL_BUFFER_FORMAT_FALLBACK>(event));
    return follow_encoder_with_device(port, pjmedia_event_get_data<PJMEDIA_EVENT_ENC_FMT_CHANGED>(event).new_fmt);
}

void vid_port_post_event(pjmedia_vid_port* port, pjmedia_event_type type, const void* source)
{
    pjmedia_event event;
    pjmedia_event_init_with_name(&event, type, port->name, nullptr, port);
    // Only the address goes into the event, which is delivered later, so it should point at
    // something that lives as long as the port, as in follow_rotation.
    if (source)
        event.source = source;
    pjmedia_event_publish(nullptr, port, &event, PJMEDIA_EVENT_PUBLISH_POST);
}

pj_status_t vid_port_subscribe(pjmedia_vid_port* port, vid_port_subscription* subscription, pjmedia_event_cb callback,
                               void* publisher)
{
    // Callback and publisher are noted because vid_port_unsubscribe must name the same pair again.
    subscription->callback = callback;
    subscription->publisher = publisher;
    return pjmedia_event_subscribe_with_flag(nullptr, callback, port, publisher, &subscription->in_callback);
}

void vid_port_unsubscribe(pjmedia_vid_port* port, vid_port_subscription* subscription, const char* caller)
{
    // A cleared callback marks a subscription that has ended, so a second call does nothing.
    if (!subscription->callback)
        return;
    pjmedia_event_unsubscribe(nullptr, subscription->callback, port, subscription->publisher);
    subscription->callback = nullptr;
    // Waits without limit while the callback runs, since the caller may take the port apart
    // afterwards. The alert is logged once, in round 100, and the waiting goes on. Don't hold
    // client_lock or device_lock here: the callbacks take them, and the wait wouldn't end.
    for (int msec = 0; subscription->in_callback; ++msec) {
        if (msec == UNSUBSCRIBE_ALERT_MS)
            PJ_LOG(1, SENDER, "%s %s unsubscribe timed out", port->device_name, caller);
        pj_thread_sleep(1);
    }
}
