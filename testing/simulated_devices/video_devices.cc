/// Cameras and renderers that exist in memory only.

#include "testing/simulated_devices/video_devices.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>

#include "testing/simulated_devices/test_picture.h"

// ---- streams ----

struct simulated_video_stream::operations {
    static simulated_video_stream* self(pjmedia_vid_dev_stream* stream)
    {
        return static_cast<simulated_video_stream*>(stream);
    }

    static pj_status_t get_param(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_param* out)
    {
        *out = self(stream)->param();
        return PJ_SUCCESS;
    }

    static pj_status_t get_cap(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_cap cap,
                               pjmedia_vid_dev_cap_value* value)
    {
        // An empty kind means that no value has been set yet, even if the device announces the
        // capability.
        const pjmedia_vid_dev_cap_value known = self(stream)->cap(cap);
        if (!known.kind)
            return PJMEDIA_EVID_INVCAP;
        *value = known;
        return PJ_SUCCESS;
    }

    static pj_status_t set_cap(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_cap cap,
                               const pjmedia_vid_dev_cap_value* value)
    {
        // Only callers from the framework are held to what the device announces; the stream's own
        // set_cap() takes anything.
        if (!(self(stream)->device_.caps & cap))
            return PJMEDIA_EVID_INVCAP;
        self(stream)->set_cap(cap, *value);
        return PJ_SUCCESS;
    }

    static pj_status_t start(pjmedia_vid_dev_stream* stream)
    {
        std::lock_guard lock(self(stream)->mutex_);
        // With a failure set, a start also ends a stream that was running.
        self(stream)->started_ = self(stream)->failure_ == PJ_SUCCESS;
        return self(stream)->failure_;
    }

    static pj_status_t stop(pjmedia_vid_dev_stream* stream)
    {
        // Waits until tick() has handed over its picture, so that no callback comes after the
        // stop. Both mutexes are taken in the same order as in tick(), or the two could block each
        // other. The capture callback must not stop its own stream, as it would wait for itself.
        std::lock_guard callback_ended(self(stream)->in_callback_);
        std::lock_guard lock(self(stream)->mutex_);
        self(stream)->started_ = false;
        return PJ_SUCCESS;
    }

    static pj_status_t get_frame(pjmedia_vid_dev_stream* stream, pjmedia_frame* frame)
    {
        simulated_video_stream* camera = self(stream);
        std::lock_guard lock(camera->mutex_);
        // A failure is reported before anything else, also by a stream that wasn't started.
        if (camera->failure_)
            return camera->failure_;
        if (!camera->started_)
            return PJMEDIA_EVID_NOTREADY;

        const std::vector<uint8_t> picture = camera->next_picture();
        // Checked before copying, which would otherwise write past the caller's buffer.
        if (frame->capacity < picture.size())
            return PJ_EINVAL;
        std::ranges::copy(picture, static_cast<uint8_t*>(frame->buf));
        frame->type = PJMEDIA_FRAME_VIDEO;
        frame->bit_info = 0;
        frame->size = picture.size();
        frame->timestamp = pj_now();
        return PJ_SUCCESS;
    }

    static pj_status_t put_frame(pjmedia_vid_dev_stream* stream, const pjmedia_frame* frame)
    {
        simulated_video_stream* renderer = self(stream);
        std::lock_guard lock(renderer->mutex_);
        if (renderer->failure_)
            return renderer->failure_;
        if (!renderer->started_)
            return PJMEDIA_EVID_NOTREADY;

        // Copied, because the renderer has no say over the buffer once this returns. The picture
        // is taken to be frame->size bytes in one piece at buf; planes aren't looked at.
        const auto* bytes = static_cast<const uint8_t*>(frame->buf);
        renderer->last_picture_.assign(bytes, bytes + frame->size);
        renderer->last_frame_ = *frame;
        // The pointer wouldn't stay good; the bytes are in last_picture_.
        renderer->last_frame_.buf = nullptr;
        renderer->picture_count_++;
        return PJ_SUCCESS;
    }

    static pj_status_t destroy(pjmedia_vid_dev_stream* stream)
    {
        // Releases its locks before the driver's mutex is taken, and makes sure that no callback
        // still uses the stream.
        stop(stream);
        // Read before erasing, which may free the stream. If a test still holds it from stream(),
        // it lives on, but tick() then says that it isn't ready.
        simulated_video_driver* driver = self(stream)->driver_;
        std::lock_guard lock(driver->mutex_);
        std::erase_if(driver->streams_, [&](const auto& each) { return each.get() == stream; });
        return PJ_SUCCESS;
    }

    // A camera has no put_frame and a renderer no get_frame; the rest is shared.
    static constexpr pjmedia_vid_dev_stream_op CAMERA = {.get_param = get_param,
                                                         .get_cap = get_cap,
                                                         .set_cap = set_cap,
                                                         .start = start,
                                                         .get_frame = get_frame,
                                                         .stop = stop,
                                                         .destroy = destroy};
    static constexpr pjmedia_vid_dev_stream_op RENDERER = {.get_param = get_param,
                                                           .get_cap = get_cap,
                                                           .set_cap = set_cap,
                                                           .start = start,
                                                           .put_frame = put_frame,
                                                           .stop = stop,
                                                           .destroy = destroy};
};

/// Under the mutex.
std::vector<uint8_t> simulated_video_stream::next_picture()
{
    const pjmedia_video_format_detail& size = param_.fmt.vid;
    // A picture set by the test is repeated; otherwise one is drawn whose grey tells the count.
    // The first is number 0, and so is the 17th. If the format can't be drawn, the picture is
    // empty.
    last_picture_ =
        picture_.empty() ? make_test_picture(param_.fmt.id, size.width, size.height, picture_count_) : picture_;
    picture_count_++;
    return last_picture_;
}

pj_status_t simulated_video_stream::tick()
{
    // Held to the end, so that stop() can wait for the callback and two ticks don't overlap.
    // mutex_ is let go before the callback, which may thus ask the stream for its param() or
    // picture_count().
    std::lock_guard handing_over(in_callback_);
    std::vector<uint8_t> picture;
    pjmedia_format format;
    {
        std::lock_guard lock(mutex_);
        if (failure_)
            return failure_;
        // Also a stream that was opened without callbacks ends up here; its pictures can only be
        // fetched with get_frame.
        if (!started_ || !callbacks_.capture_cb)
            return PJMEDIA_EVID_NOTREADY;
        // Picture and format are copies from the same moment. The frame points into this copy, so
        // another thread may set a new picture or format meanwhile.
        picture = next_picture();
        format = param_.fmt;
    }

    pjmedia_frame frame;
    frame.type = PJMEDIA_FRAME_VIDEO;
    frame.format_id = format.id;
    frame.size = frame.capacity = picture.size();
    frame.width = static_cast<uint16_t>(format.vid.width);
    frame.height = static_cast<uint16_t>(format.vid.height);
    // The device decides how it hands over: everything in one buffer, or as separate planes as
    // some real cameras do.
    if (!device_.as_planes) {
        frame.buf = picture.data();
        return callbacks_.capture_cb(this, user_data_, &frame);
    }

    // Turns the one buffer into addresses of planes within it. The format must be in the
    // framework's table.
    pjmedia_video_apply_fmt_param layout = {
        .width = format.vid.width, .height = format.vid.height, .buffer = picture.data()};
    const pjmedia_video_format_info* info = pjmedia_get_video_format_info(nullptr, format.id);
    info->apply_fmt(info, &layout);
    // Two planes mean that the colours alternate in the second, so that the next value of the same
    // colour is two bytes on.
    const bool interleaved = info->plane_cnt == 2;
    frame.chroma_pixel_stride = interleaved ? 2 : 1;
    for (int i = 0; i < 3; i++) {
        // The frame has three pointers, whatever the format. With two planes, i = 0, 1, 2 picks
        // planes 0, 1, 1, and the last pointer starts one byte later. For NV12 in 640x480 without
        // padding that is 0, 307200 and 307201; I420 simply uses its three planes.
        const int plane = interleaved ? std::min(i, 1) : i;
        frame.planes[i] = layout.planes[plane] + (interleaved && i == 2);
        frame.plane_strides[i] = static_cast<int32_t>(layout.strides[plane]);
    }
    return callbacks_.capture_cb(this, user_data_, &frame);
}

void simulated_video_stream::set_picture(std::vector<uint8_t> picture)
{
    // The bytes are handed out as they are, so they must suit the stream's format. An empty
    // picture brings the test pictures back.
    std::lock_guard lock(mutex_);
    picture_ = std::move(picture);
}

void simulated_video_stream::fail_with(pj_status_t status)
{
    // Leaves started_ alone: once the status is PJ_SUCCESS again, a running stream goes on without
    // a new start, unless somebody tried to start it in between.
    std::lock_guard lock(mutex_);
    failure_ = status;
}

uint32_t simulated_video_stream::picture_count() const
{
    std::lock_guard lock(mutex_);
    return picture_count_;
}

std::vector<uint8_t> simulated_video_stream::last_picture() const
{
    // For a camera this is what it made last, for a renderer what it was given.
    std::lock_guard lock(mutex_);
    return last_picture_;
}

pjmedia_frame simulated_video_stream::last_frame() const
{
    // Only renderers fill it in, and without its buffer; the bytes come from last_picture().
    std::lock_guard lock(mutex_);
    return last_frame_;
}

pjmedia_vid_dev_param simulated_video_stream::param() const
{
    std::lock_guard lock(mutex_);
    return param_;
}

pjmedia_vid_dev_cap_value simulated_video_stream::cap(pjmedia_vid_dev_cap cap) const
{
    std::lock_guard lock(mutex_);
    const auto found = caps_.find(cap);
    return found == caps_.end() ? pjmedia_vid_dev_cap_value{} : found->second;
}

void simulated_video_stream::set_cap(pjmedia_vid_dev_cap cap, const pjmedia_vid_dev_cap_value& value)
{
    std::lock_guard lock(mutex_);
    caps_[cap] = value;
    // The next test picture is drawn in the new format, and param() tells it too.
    if (cap == PJMEDIA_VID_DEV_CAP_FORMAT)
        param_.fmt = value.value.as_format;
}

// ---- the driver ----

struct simulated_video_driver::operations {
    static simulated_video_driver* self(pjmedia_vid_dev_factory* factory)
    {
        return static_cast<simulated_video_driver*>(factory);
    }

    static pj_status_t init(pjmedia_vid_dev_factory*) { return PJ_SUCCESS; }

    static pj_status_t destroy(pjmedia_vid_dev_factory* factory)
    {
        // The registry owns the driver, which is why it must be made with new. Pointers to it that
        // tests hold are no good afterwards.
        delete self(factory);
        return PJ_SUCCESS;
    }

    static uint32_t get_dev_count(pjmedia_vid_dev_factory* factory)
    {
        std::lock_guard lock(self(factory)->mutex_);
        return static_cast<uint32_t>(self(factory)->devices_.size());
    }

    static pj_status_t get_dev_info(pjmedia_vid_dev_factory* factory, uint32_t index, pjmedia_vid_dev_info* out)
    {
        // Held while the device is read, because a refresh may replace the list.
        std::lock_guard lock(self(factory)->mutex_);
        if (index >= self(factory)->devices_.size())
            return PJMEDIA_EVID_INVDEV;
        const simulated_video_device& device = self(factory)->devices_[index];
        pj_strncpy_status(out->name, sizeof out->name, device.name.c_str());
        pj_strncpy_status(out->driver, sizeof out->driver, self(factory)->name_.c_str());
        out->dir = device.dir;
        out->has_callback = device.hands_over;
        out->caps = device.caps;
        out->fmt_cnt = static_cast<uint32_t>(device.formats.size());
        // A device must not have more formats than fmt has room for.
        std::ranges::copy(device.formats, out->fmt);
        return PJ_SUCCESS;
    }

    static pj_status_t default_param(pj_pool_t*, pjmedia_vid_dev_factory* factory, uint32_t index,
                                     pjmedia_vid_dev_param* out)
    {
        std::lock_guard lock(self(factory)->mutex_);
        if (index >= self(factory)->devices_.size())
            return PJMEDIA_EVID_INVDEV;
        const simulated_video_device& device = self(factory)->devices_[index];
        const auto id = static_cast<int32_t>(index);
        *out = {};
        out->dir = device.dir;
        // The side that the device doesn't have gets -1, which create_stream() would refuse.
        out->cap_id = device.dir & PJMEDIA_DIR_CAPTURE ? id : -1;
        out->rend_id = device.dir & PJMEDIA_DIR_RENDER ? id : -1;
        // The usual clock of video in RTP.
        out->clock_rate = 90'000;
        out->flags = PJMEDIA_VID_DEV_CAP_FORMAT;
        if (!device.formats.empty())
            out->fmt = device.formats.front();
        return PJ_SUCCESS;
    }

    static pj_status_t create_stream(pjmedia_vid_dev_factory* factory, pjmedia_vid_dev_param* param,
                                     const pjmedia_vid_dev_cb* callbacks, void* user_data, pjmedia_vid_dev_stream** out)
    {
        simulated_video_driver* driver = self(factory);
        std::lock_guard lock(driver->mutex_);
        const bool renders = param->dir & PJMEDIA_DIR_RENDER;
        // An id of -1 turns into a huge number here, so that the one comparison below also refuses
        // negative ids.
        const auto index = static_cast<size_t>(renders ? param->rend_id : param->cap_id);
        if (index >= driver->devices_.size())
            return PJMEDIA_EVID_INVDEV;

        // The driver's list keeps the stream alive; the caller's bare pointer is good until
        // destroy().
        auto stream = std::make_shared<simulated_video_stream>();
        stream->op =
            renders ? &simulated_video_stream::operations::RENDERER : &simulated_video_stream::operations::CAMERA;
        stream->driver_ = driver;
        // A copy, so that an open stream stays as it was when the devices change.
        stream->device_ = driver->devices_[index];
        stream->param_ = *param;
        stream->callbacks_ = callbacks ? *callbacks : pjmedia_vid_dev_cb{};
        stream->user_data_ = user_data;
        *out = driver->streams_.emplace_back(std::move(stream)).get();
        return PJ_SUCCESS;
    }

    static pj_status_t refresh(pjmedia_vid_dev_factory* factory)
    {
        std::lock_guard lock(self(factory)->mutex_);
        // The new list takes effect only here, so indexes stay good between refreshes. Without a
        // change the old list remains.
        if (std::exchange(self(factory)->need_refresh_, false))
            self(factory)->devices_ = self(factory)->next_devices_;
        return PJ_SUCCESS;
    }

    static bool need_refresh(pjmedia_vid_dev_factory* factory)
    {
        std::lock_guard lock(self(factory)->mutex_);
        return self(factory)->need_refresh_;
    }

    static constexpr pjmedia_vid_dev_factory_op TABLE = {.init = init,
                                                         .destroy = destroy,
                                                         .get_dev_count = get_dev_count,
                                                         .get_dev_info = get_dev_info,
                                                         .default_param = default_param,
                                                         .create_stream = create_stream,
                                                         .refresh = refresh,
                                                         .need_refresh = need_refresh};
};

simulated_video_driver* simulated_video_driver::add(std::vector<simulated_video_device> devices, const char* name)
{
    auto* driver = new simulated_video_driver;
    driver->op = &operations::TABLE;
    driver->name_ = name;
    driver->devices_ = std::move(devices);
    const pj_status_t status = pjmedia_vid_register_factory(driver);
    // Only after these two does nobody else have the driver. After another failure it isn't
    // deleted here, because the destroy operation deletes it too and it could be freed twice.
    if (status == PJMEDIA_EVID_INIT || status == PJ_ETOOMANY)
        delete driver;  // it stayed ours
    return status == PJ_SUCCESS ? driver : nullptr;
}

pjmedia_vid_dev_factory* simulated_video_driver::create_usual(pj_pool_factory*)
{
    pjmedia_format format;
    // usual_height is read when the driver is made, so a test has to set it before that.
    pjmedia_format_init_video(&format, PJMEDIA_FORMAT_I420, 640, usual_height, 30, 1);
    auto* driver = new simulated_video_driver;
    driver->op = &operations::TABLE;
    driver->name_ = "simulated";
    driver->devices_ = {
        {.name = "camera", .dir = PJMEDIA_DIR_CAPTURE, .hands_over = true, .formats = {format}},
        {.name = "screen", .dir = PJMEDIA_DIR_RENDER, .caps = PJMEDIA_VID_DEV_CAP_FORMAT, .formats = {format}}};
    // The registry calls this function itself, so this is how a test gets hold of the driver.
    usual = driver;
    return driver;
}

void simulated_video_driver::change_devices(std::vector<simulated_video_device> devices)
{
    std::lock_guard lock(mutex_);
    // Kept aside until the framework refreshes. A second call before that replaces the first list.
    next_devices_ = std::move(devices);
    need_refresh_ = true;
}

std::shared_ptr<simulated_video_stream> simulated_video_driver::stream(const std::string& device) const
{
    std::lock_guard lock(mutex_);
    // From the newest back, so that a device that was opened again gives its latest stream. The
    // result is shared and outlives destroy(); it is null if the device has no open stream.
    for (const auto& stream : std::views::reverse(streams_)) {
        if (stream->device_.name == device)
            return stream;
    }
    return nullptr;
}
