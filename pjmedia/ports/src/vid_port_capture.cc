/// Video ports: pictures on their way from the camera to the stream.

#include "vid_port_state.h"

#include <algorithm>

#include <libyuv/convert.h>
#include <pj/log.h>
#include <pj/time.h>
#include <pjmedia/errors.h>

namespace {

// Brings pictures from the camera to the client at the pace of the clock. They enter through
// vidstream_cap_cb when the device delivers by itself, or through pull_pictures when a tick has to
// fetch them. Uncoded pictures are copied into the incoming slot and wait; each tick of
// enc_clock_cb takes one, converts it and puts it into the client, or puts an empty frame if there
// is none. Coded pictures skip the waiting and the conversion. Every put happens under
// client_lock.
constexpr char SENDER[] = "vid_port.c";
/// Of a marked picture that came through without any conversion: nothing was lost.
constexpr double LOSSLESS_PSNR = 128;

// The exchange reads and clears the flag in one step, so two callers at once cannot both post the
// event.
void announce_first_picture(pjmedia_vid_port* port, const char* caller)
{
    if (!port->is_first_pending.exchange(false))
        return;
    PJ_LOG(4, SENDER, "%s %s PJMEDIA_EVENT_VIDEO_CAPTURE_STARTED", caller, port->label);
    vid_port_post_event(port, PJMEDIA_EVENT_VIDEO_CAPTURE_STARTED);
}

// Old rotation bits are cleared first; otherwise the camera's own value would mix with the port's
// orientation. The valid bit tells the receiver that the rotation is meant, even if it is zero.
void set_rotation(const pjmedia_vid_port* port, pjmedia_frame* frame)
{
    frame->bit_info &= ~uint32_t{PJMEDIA_VIDEO_FRAME_ROTATION};
    frame->bit_info |= PJMEDIA_VIDEO_FRAME_ROTATION_VALID |
                       (static_cast<uint32_t>(port->orientation.load()) & PJMEDIA_VIDEO_FRAME_ROTATION);
}

// ---- from the camera ----

/// The port's own handler changes the device's format before this returns.
void announce_device_format(pjmedia_vid_port* port, const pjmedia_format& format)
{
    PJ_LOG(3, SENDER, "Resizing converter to %dx%d", format.vid.width, format.vid.height);
    pjmedia_event event;
    // Published with the device as its source, because the port's handler is subscribed to the
    // device and not to the port.
    pjmedia_event_init(&event, PJMEDIA_EVENT_DEVICE_FORMAT_CHANGED, nullptr, port->device);
    pjmedia_event_set_data<PJMEDIA_EVENT_DEVICE_FORMAT_CHANGED>(&event,
                                                                {.dir = PJMEDIA_DIR_CAPTURE, .new_fmt = format});
    pjmedia_event_publish(nullptr, port->device, &event, 0);
}

/// What planes make up, whatever order of bytes the device's format told.
pjmedia_format format_of_planes(const pjmedia_frame& frame, const pjmedia_format& device)
{
    pjmedia_format format = device;
    format.id = PJMEDIA_FORMAT_I420;
    // A frame that does not tell its size is taken to have the device's.
    if (frame.width && frame.height) {
        format.vid.width = frame.width;
        format.vid.height = frame.height;
    }
    return format;
}

// Gathers three separate planes into one I420 buffer of the size the converter expects. If the
// camera's real size differs, the first picture may still change the device's format; later ones
// have to fit what is set.
pj_status_t copy_planes(pjmedia_vid_port* port, const pjmedia_frame& frame, picture* out)
{
    if (!frame.planes[0] || !frame.planes[1] || !frame.planes[2])
        return PJMEDIA_ERROR;
    pjmedia_format expected = vid_port_get_formats(port).device;
    const pjmedia_format real = format_of_planes(frame, expected);
    if (!has_same_pictures(real, expected)) {
        PJ_LOG(1, SENDER, "Platform provided a %dx%d frame but converter expects %dx%d", real.vid.width,
               real.vid.height, expected.vid.width, expected.vid.height);
        // Only before the first picture is announced does the real size become the device's
        // format. After that a mismatch is logged and judged by the check below.
        if (port->is_first_pending)
            announce_device_format(port, real);
        // Read again, because the handler may have set a new format during the call above.
        expected = vid_port_get_formats(port).device;
    }
    // A larger picture is accepted and its top left part used: of 1280x720 planes, an expected
    // 640x480 takes the first 640 columns and 480 rows. A smaller one would make the copy read
    // past the planes.
    if (real.id != expected.id || real.vid.width < expected.vid.width || real.vid.height < expected.vid.height)
        return PJMEDIA_EBADFMT;

    // The layout is worked out twice: first without a buffer, just to learn the size in bytes,
    // then with the buffer, to get the address of each plane in it.
    pjmedia_video_apply_fmt_param layout = {.width = expected.vid.width, .height = expected.vid.height};
    const pjmedia_video_format_info* info = pjmedia_get_video_format_info(nullptr, expected.id);
    if (!info || info->apply_fmt(info, &layout) != PJ_SUCCESS || !make_room(out, layout.frame_bytes))
        return PJMEDIA_EBADFMT;
    layout.buffer = out->bytes.get();
    info->apply_fmt(info, &layout);
    const auto stride = [&](int plane) { return static_cast<int>(layout.strides[plane]); };
    // The pixel stride of the chroma planes lets one call read both separate planes (1) and
    // interleaved ones (2).
    const int result = libyuv::Android420ToI420(
        frame.planes[0], frame.plane_strides[0], frame.planes[1], frame.plane_strides[1], frame.planes[2],
        frame.plane_strides[2], frame.chroma_pixel_stride, layout.planes[0], stride(0), layout.planes[1], stride(1),
        layout.planes[2], stride(2), static_cast<int>(layout.width), static_cast<int>(layout.height));
    if (result != 0)
        return PJMEDIA_ERROR;

    out->frame.type = frame.type;
    out->frame.format_id = expected.id;
    out->frame.timestamp = frame.timestamp;
    out->frame.size = layout.frame_bytes;
    return PJ_SUCCESS;
}

/// Lets the picture wait for the clock.
pj_status_t keep_picture(pjmedia_vid_port* port, const pjmedia_frame& frame)
{
    picture* fresh = &port->capture.incoming;
    // No buffer means that the picture came as planes.
    if (!frame.buf) {
        if (const pj_status_t status = copy_planes(port, frame, fresh))
            return status;
    } else if (frame.buf != fresh->bytes.get()) {
        // Reached only by a picture from elsewhere. One that was pulled straight into the incoming
        // slot is already in place and needs no copy.
        if (!make_room(fresh, frame.size))
            return PJ_ENOMEM;
        pjmedia_frame_buf_copy(&fresh->frame, &frame);
        fresh->frame.width = frame.width;
        fresh->frame.height = frame.height;
    }
    // A false result counts as a picture overwritten before a tick took it. The camera is still
    // told success, since a slow clock is no failure of its picture.
    if (!port->capture.waiting.put(fresh))
        count(port, &pjmedia_vid_port_stat::overwritten);
    return PJ_SUCCESS;
}

/// The camera codes by itself: its pictures go on at once.
pj_status_t hand_over_coded(pjmedia_vid_port* port, pjmedia_frame* frame, uint32_t format_id)
{
    // Held across the put, so the client cannot be disconnected meanwhile. Without a client the
    // picture is dropped and the camera sees success.
    const std::lock_guard lock(port->client_lock);
    if (!port->client)
        return PJ_SUCCESS;
    set_rotation(port, frame);
    frame->format_id = format_id;
    return pjmedia_port_put_frame(port->client, frame);
}

/// Fetches as many pictures as the camera makes in the time of one of the client's.
pj_status_t pull_pictures(pjmedia_vid_port* port, const vid_port_formats& formats)
{
    // The credit is camera time fetched but not yet used. With a client at 15 fps (66666) and a
    // camera at 30 fps (33333), each tick fetches two pictures and ends at 0. With the rates
    // swapped, one tick fetches a picture and keeps 33333, and the next uses that up without
    // fetching.
    vid_port_capture& capture = port->capture;
    const uint32_t client_usec = frame_usec(formats.client);
    const uint32_t device_usec = frame_usec(formats.device);
    // After a change to a faster camera, the credit left from slower pictures could hold back
    // fetching for several ticks; it is cut to one picture's time.
    capture.pull_credit_usec = std::min(capture.pull_credit_usec, device_usec);
    while (capture.pull_credit_usec < client_usec) {
        const auto size = static_cast<size_t>(pjmedia_format_get_video_frame_size(&formats.device));
        if (!make_room(&capture.incoming, size))
            return PJ_ENOMEM;
        // The device works on a copy of the header, so a failed fetch leaves the slot's own header
        // as it was.
        pjmedia_frame frame = capture.incoming.frame;
        if (const pj_status_t status = pjmedia_vid_dev_stream_get_frame(port->device, &frame))
            return status;
        capture.incoming.frame = frame;
        if (frame.size > 0) {
            count(port, &pjmedia_vid_port_stat::device_callbacks);
            keep_picture(port, frame);
        }
        // Credit grows even when the camera had nothing to give; without this the loop would not
        // end until a picture came.
        capture.pull_credit_usec += device_usec;
    }
    capture.pull_credit_usec -= client_usec;
    return PJ_SUCCESS;
}

// ---- to the stream ----

/// The encoder sees the gap.
void put_empty_frame(pjmedia_vid_port* port, const pjmedia_format& format)
{
    // The caller holds client_lock and has checked that there is a client.
    pjmedia_frame frame;
    frame.format_id = format.id;
    pjmedia_port_put_frame(port->client, &frame);
}

// With an interval of 30, ticks 30, 60 and 90 mark their picture. Testing for a positive interval
// first also keeps the division from meeting zero.
void mark_sample(const pjmedia_vid_port* port, uint32_t tick, pjmedia_frame* frame)
{
    const int32_t interval = port->capture.frame_interval;
    if (interval > 0 && tick % static_cast<uint32_t>(interval) == 0)
        frame->enc_psnr = LOSSLESS_PSNR;
}

void put_next_picture(pjmedia_vid_port* port, uint32_t tick, const pjmedia_format& format)
{
    picture* next = nullptr;
    if (port->capture.waiting.take(&port->capture.outgoing))
        next = vid_port_convert(port, &port->capture.outgoing);
    else
        count(port, &pjmedia_vid_port_stat::get_empty);
    // Nothing waiting and a failed conversion end alike.
    if (!next)
        return put_empty_frame(port, format);

    pjmedia_frame* frame = &next->frame;
    // A zero timestamp counts as unknown and is not compared. A repeated picture is only logged
    // and still goes out.
    if (frame->timestamp.u64 && frame->timestamp.u64 == port->capture.last)
        PJ_LOG(4, SENDER, "dup frame encountered on the capture side, frame ts %llu",
               static_cast<unsigned long long>(frame->timestamp.u64));
    port->capture.last = frame->timestamp.u64;

    // vid_port_convert returns the very picture it was given when no conversion was needed, so
    // comparing the pointers tells whether the content is untouched.
    if (next == &port->capture.outgoing)
        mark_sample(port, tick, frame);
    // Done after conversion, because the width and height given are the client's.
    if (format.vid.monochrome.den > 0)
        reduce_color_range(frame, format.vid.width, format.vid.height, format.vid.monochrome);
    frame->format_id = format.id;
    set_rotation(port, frame);
    pjmedia_port_put_frame(port->client, frame);
}

}  // namespace

pj_status_t vidstream_cap_cb(pjmedia_vid_dev_stream*, void* user_data, pjmedia_frame* frame)
{
    auto* port = static_cast<pjmedia_vid_port*>(user_data);
    // A pulled port gets its pictures on the clock's ticks, so one delivered here as well is
    // refused.
    if (port->is_pulled)
        return PJ_EIGNORED;
    count(port, &pjmedia_vid_port_stat::device_callbacks);
    // Replaces whatever time the driver wrote with the time of arrival on the port's own clock.
    frame->timestamp = pj_now();
    const uint32_t format_id = vid_port_get_formats(port).device.id;
    const pj_status_t status =
        is_coded(format_id) ? hand_over_coded(port, frame, format_id) : keep_picture(port, *frame);
    if (status == PJ_SUCCESS)
        announce_first_picture(port, "vidstream_cap_cb");
    return status;
}

void enc_clock_cb(const pj_timestamp*, void* user_data)
{
    auto* port = static_cast<pjmedia_vid_port*>(user_data);
    // Counted before the check for a client, so the tick numbers go on while none is connected.
    const uint32_t tick = count(port, &pjmedia_vid_port_stat::clock_ticks);
    const vid_port_formats formats = vid_port_get_formats(port);
    const std::lock_guard lock(port->client_lock);
    if (!port->client || is_coded(formats.device.id))
        return;
    if (port->is_pulled) {
        // A failed fetch still gives the client a frame for this tick.
        if (pull_pictures(port, formats) != PJ_SUCCESS)
            return put_empty_frame(port, formats.client);
        announce_first_picture(port, "enc_clock_cb:");
    }
    put_next_picture(port, tick, formats.client);
}
