/// A renderer that owns no surface: it hands each picture to the application's window.

#include <atomic>

#include <ko/video_devices.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/render_window.h>

namespace {

// Offers one render device whose streams draw nothing themselves: put_frame passes each NV12
// frame, together with the stream's current size, to the callback of the window it was given. The
// framework reaches the code through two tables, FACTORY for the device and STREAM for its
// streams. create_stream allocates a canvas_stream and ties it to STREAM, set_cap may replace size
// and window later, and destroy deletes it. Frames are refused unless start has been called, and
// again after stop.
constexpr char SENDER[] = "canvas_dev";
constexpr uint32_t CAPS = PJMEDIA_VID_DEV_CAP_FORMAT | PJMEDIA_VID_DEV_CAP_WINDOW;
constexpr uint32_t CLOCK_RATE = 90'000;

pjmedia_format canvas_format()
{
    pjmedia_format format;
    pjmedia_format_init_video(&format, PJMEDIA_FORMAT_NV12, 1280, 720, 30, 1);
    return format;
}

// Derives from the framework's stream type, so the pointer the framework holds can be cast back by
// self(). What put_frame reads is atomic, since set_cap, start and stop may run on other threads
// than the one that brings the frames.
struct canvas_stream : pjmedia_vid_dev_stream {
    pjmedia_vid_dev_param param;
    std::atomic<bool> is_started{false};
    // Set while pictures are shown.
    std::atomic<uint32_t> width{0};
    std::atomic<uint32_t> height{0};
    std::atomic<pjmedia_render_window*> window{nullptr};
};

canvas_stream* self(pjmedia_vid_dev_stream* stream)
{
    return static_cast<canvas_stream*>(stream);
}

void set_size(canvas_stream* canvas, const pjmedia_format& format)
{
    // Assigning to an atomic yields the plain number, so the parameters and the atomic get the
    // same value: 640 x 480 ends up in both. Only the size is taken over; the pixel format and
    // frame rate in param stay as they were.
    canvas->param.fmt.vid.width = canvas->width = format.vid.width;
    canvas->param.fmt.vid.height = canvas->height = format.vid.height;
}

pj_status_t get_param(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_param* out)
{
    if (!stream || !out)
        return pj_invalid_arg();
    *out = self(stream)->param;
    // set_cap replaces only the atomic window, so the pointer in param may be outdated and is
    // overwritten with the current one.
    if (out->flags & PJMEDIA_VID_DEV_CAP_WINDOW)
        out->window = self(stream)->window;
    return PJ_SUCCESS;
}

pj_status_t get_cap(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_cap cap, pjmedia_vid_dev_cap_value* value)
{
    if (!stream || !value)
        return pj_invalid_arg();
    if (cap != PJMEDIA_VID_DEV_CAP_WINDOW)
        return PJMEDIA_EVID_INVCAP;
    void* window = self(stream)->window;
    return pjmedia_vid_dev_cap_value_set_ptr(value, &window);
}

pj_status_t set_cap(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_cap cap, const pjmedia_vid_dev_cap_value* value)
{
    if (!stream || !value)
        return pj_invalid_arg();
    if (cap == PJMEDIA_VID_DEV_CAP_FORMAT) {
        pjmedia_format format;
        if (pjmedia_vid_dev_cap_value_get_record(value, &format) != PJ_SUCCESS)
            return pj_invalid_arg();
        set_size(self(stream), format);
        return PJ_SUCCESS;
    }
    if (cap == PJMEDIA_VID_DEV_CAP_WINDOW) {
        void* window = nullptr;
        if (pjmedia_vid_dev_cap_value_get_ptr(value, &window) != PJ_SUCCESS)
            return pj_invalid_arg();
        // Only the pointer is kept. put_frame reads the callback and its context through it, so
        // the window must live until another is set or no more frames come.
        self(stream)->window = static_cast<pjmedia_render_window*>(window);
        return PJ_SUCCESS;
    }
    return PJMEDIA_EVID_INVCAP;
}

pj_status_t start(pjmedia_vid_dev_stream* stream)
{
    PJ_LOG(4, SENDER, "Starting canvas stream");
    self(stream)->is_started = true;
    return PJ_SUCCESS;
}

pj_status_t stop(pjmedia_vid_dev_stream* stream)
{
    PJ_LOG(4, SENDER, "Stopping canvas stream");
    self(stream)->is_started = false;
    return PJ_SUCCESS;
}

pj_status_t put_frame(pjmedia_vid_dev_stream* stream, const pjmedia_frame* frame)
{
    const canvas_stream* canvas = self(stream);
    if (!canvas->is_started)
        return PJ_EINVALIDOP;
    if (frame->size == 0 || !frame->buf || frame->format_id != PJMEDIA_FORMAT_NV12)
        return PJ_EINVAL;
    // Loaded once, so the checks and the call below use the same window even if set_cap replaces
    // it in between.
    const pjmedia_render_window* window = canvas->window;
    // Width first, then height. They come from the stream and not from the frame, so a new size
    // has to be set before the first frame that has it.
    const int32_t size[2] = {static_cast<int32_t>(canvas->width), static_cast<int32_t>(canvas->height)};
    // Without a window or a callback the picture is dropped, and that still counts as success.
    if (window && window->frame_cb)
        window->frame_cb(frame, size, window->context);
    return PJ_SUCCESS;
}

pj_status_t destroy(pjmedia_vid_dev_stream* stream)
{
    // Deletes through the derived type that create_stream allocated. The stream pointer is dead
    // from here on.
    delete self(stream);
    PJ_LOG(4, SENDER, "Canvas stream destroyed");
    return PJ_SUCCESS;
}

constexpr pjmedia_vid_dev_stream_op STREAM = {.get_param = get_param,
                                              .get_cap = get_cap,
                                              .set_cap = set_cap,
                                              .start = start,
                                              .put_frame = put_frame,
                                              .stop = stop,
                                              .destroy = destroy};

// ---- the driver ----

pj_status_t get_dev_info(pjmedia_vid_dev_factory*, uint32_t index, pjmedia_vid_dev_info* out)
{
    // The index is unsigned, so this leaves only 0, in keeping with the count of 1 in FACTORY.
    if (index > 0)
        return pj_invalid_arg(PJMEDIA_EVID_INVDEV);
    *out = {};
    pj_strncpy_status(out->name, sizeof out->name, "Canvas renderer");
    pj_strncpy_status(out->driver, sizeof out->driver, "Canvas");
    out->dir = PJMEDIA_DIR_RENDER;
    out->caps = CAPS;
    out->fmt_cnt = 1;
    out->fmt[0] = canvas_format();
    return PJ_SUCCESS;
}

pj_status_t default_param(pj_pool_t*, pjmedia_vid_dev_factory*, uint32_t index, pjmedia_vid_dev_param* out)
{
    if (index > 0)
        return pj_invalid_arg(PJMEDIA_EVID_INVDEV);
    *out = {};
    out->dir = PJMEDIA_DIR_RENDER;
    out->cap_id = PJMEDIA_VID_INVALID_DEV;
    out->clock_rate = CLOCK_RATE;
    // Both capabilities count as set, although the window is still null: whoever creates the
    // stream fills it in, or sets it later through set_cap.
    out->flags = CAPS;
    out->fmt = canvas_format();
    return PJ_SUCCESS;
}

pj_status_t create_stream(pjmedia_vid_dev_factory*, pjmedia_vid_dev_param* param, const pjmedia_vid_dev_cb*, void*,
                          pjmedia_vid_dev_stream** out)
{
    if (!param || !out || param->dir != PJMEDIA_DIR_RENDER)
        return pj_invalid_arg();
    auto* canvas = new canvas_stream;
    canvas->op = &STREAM;
    canvas->param = *param;
    canvas->window = static_cast<pjmedia_render_window*>(param->window);
    // Writes the size in param over itself; what matters is that the atomics are filled, else
    // put_frame would report 0 x 0.
    set_size(canvas, param->fmt);
    *out = canvas;
    PJ_LOG(4, SENDER, "Canvas stream created");
    return PJ_SUCCESS;
}

constexpr pjmedia_vid_dev_factory_op FACTORY = {
    .init =
        [](pjmedia_vid_dev_factory*) {
            PJ_LOG(4, SENDER, "Canvas initialized");
            return PJ_SUCCESS;
        },
    .destroy =
        [](pjmedia_vid_dev_factory* factory) {
            // Matches the new in canvas_factory_create; the factory must not be used afterwards.
            delete factory;
            return PJ_SUCCESS;
        },
    .get_dev_count = [](pjmedia_vid_dev_factory*) { return 1U; },
    .get_dev_info = get_dev_info,
    .default_param = default_param,
    .create_stream = create_stream,
};

}  // namespace

// The factory comes from the heap and not from a pool, so it lives until the destroy entry of
// FACTORY is called.
pjmedia_vid_dev_factory* canvas_factory_create(pj_pool_factory*)
{
    return new pjmedia_vid_dev_factory{.op = &FACTORY};
}
