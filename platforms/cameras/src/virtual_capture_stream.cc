/// Keeps the camera's latest picture for the port's clock, and shows each one to the application.

#include <algorithm>
#include <utility>

#include <ko/camera_decorators.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/event.h>
#include <pjmedia/render_window.h>

#include "media_format.h"
#include "virtual_capture.h"

namespace {

constexpr char SENDER[] = "virtual_capture_dev";

/// What drivers are asked for.
video_type type_of(uint32_t format_id)
{
    switch (format_id) {
        case PJMEDIA_FORMAT_NV12:
            return VIDEO_TYPE_NV12;
        case PJMEDIA_FORMAT_YUY2:
            return VIDEO_TYPE_YUY2;
        case PJMEDIA_FORMAT_BGRA:
            return VIDEO_TYPE_BGRA;
        default:
            return VIDEO_TYPE_UNKNOWN;
    }
}

pj_status_t put_camera_figure(const camera_figures& figures, pjmedia_vid_dev_cap cap, pjmedia_vid_dev_cap_value* value)
{
    const auto put = [&](uint64_t number) {
        return pjmedia_vid_dev_cap_value_set_double(value, static_cast<double>(number));
    };
    switch (cap) {
        case PJMEDIA_VID_DEV_CAP_CAMERA_ISSUES:
            return put(figures.issues);
        case PJMEDIA_VID_DEV_CAP_CAMERA_LAST_ISSUE:
            return put(figures.last_issue);
        case PJMEDIA_VID_DEV_CAP_CAMERA_PERMISSION:
            return pjmedia_vid_dev_cap_value_set_bool(value, figures.permission);
        case PJMEDIA_VID_DEV_CAP_CAMERA_START_DURATION:
            return put(figures.start_duration);
        case PJMEDIA_VID_DEV_CAP_CAMERA_START_FAIL_DURATION:
            return put(figures.start_failure_duration);
        case PJMEDIA_VID_DEV_CAP_CAMERA_STOP_DURATION:
            return put(figures.stop_duration);
        case PJMEDIA_VID_DEV_CAP_CAMERA_STOP_FAIL_COUNT:
            return put(figures.stop_failure_count);
        case PJMEDIA_VID_DEV_CAP_CAMERA_SWITCH_DURATION:
            return put(figures.switch_duration);
        case PJMEDIA_VID_DEV_CAP_CAMERA_SWITCH_COUNT:
            return put(figures.switch_count);
        case PJMEDIA_VID_DEV_CAP_CAMERA_SWITCH_FAIL_DURATION:
            return put(figures.switch_failure_duration);
        case PJMEDIA_VID_DEV_CAP_CAMERA_FIRST_FRAME_DURATION:
            return put(figures.first_frame_duration);
        default:
            return PJMEDIA_EVID_INVCAP;
    }
}

}  // namespace

// ---- the registry's operations ----

struct virtual_capture_stream::operations {
    static virtual_capture_stream* self(pjmedia_vid_dev_stream* stream)
    {
        return static_cast<virtual_capture_stream*>(stream);
    }

    static pj_status_t get_param(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_param* out)
    {
        const std::lock_guard lock(self(stream)->picture_mutex_);
        *out = self(stream)->param_;
        return PJ_SUCCESS;
    }

    static pj_status_t get_cap(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_cap cap,
                               pjmedia_vid_dev_cap_value* value)
    {
        if (!value)
            return pj_invalid_arg();
        const virtual_capture_stream& capture = *self(stream);
        const std::lock_guard lock(capture.picture_mutex_);
        switch (cap) {
            case PJMEDIA_VID_DEV_CAP_FORMAT:
                return pjmedia_vid_dev_cap_value_set_record(value, &capture.param_.fmt);
            case PJMEDIA_VID_DEV_CAP_WINDOW:
                return pjmedia_vid_dev_cap_value_set_ptr(value, &capture.param_.window);
            case PJMEDIA_VID_DEV_CAP_AVG_FPS:
                return pjmedia_vid_dev_cap_value_set_int(value, capture.average_fps());
            case PJMEDIA_VID_DEV_CAP_CAMERA_FORMAT:
                return pjmedia_vid_dev_cap_value_set_double(value,
                                                            static_cast<double>(capture.stats_->figures().formats));
            default:
                return capture.camera_ ? put_camera_figure(capture.stats_->figures(), cap, value) : PJMEDIA_EVID_INVCAP;
        }
    }

    static pj_status_t set_cap(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_cap cap,
                               const pjmedia_vid_dev_cap_value* value)
    {
        if (!value)
            return pj_invalid_arg();
        if (cap == PJMEDIA_VID_DEV_CAP_FORMAT) {
            pjmedia_format format;
            const pj_status_t status = pjmedia_vid_dev_cap_value_get_record(value, &format);
            return status ? status : self(stream)->change_format(format);
        }
        if (cap == PJMEDIA_VID_DEV_CAP_WINDOW) {
            const std::lock_guard lock(self(stream)->picture_mutex_);
            return pjmedia_vid_dev_cap_value_get_ptr(value, &self(stream)->param_.window);
        }
        if (cap == PJMEDIA_VID_DEV_CAP_SCREEN_SHARE) {
            int32_t on = 0;
            const pj_status_t status = pjmedia_vid_dev_cap_value_get_bool(value, &on);
            if (status == PJ_SUCCESS)
                self(stream)->share_screen(on);
            return status;
        }
        return PJMEDIA_EVID_INVCAP;
    }

    static pj_status_t start(pjmedia_vid_dev_stream* stream)
    {
        PJ_LOG(3, SENDER, "Starting virtual video capture stream");
        {
            const std::lock_guard lock(self(stream)->picture_mutex_);
            self(stream)->captured_ = {};
        }
        const int32_t issue = self(stream)->start_driver();
        if (issue)
            PJ_LOG(3, SENDER, "Virtual video capture stream failed to start, code = %d", issue);
        else
            PJ_LOG(3, SENDER, "Virtual video capture stream started");
        return issue ? PJ_EINVAL : PJ_SUCCESS;
    }

    static pj_status_t stop(pjmedia_vid_dev_stream* stream)
    {
        PJ_LOG(3, SENDER, "Stopping virtual video capture stream");
        const int32_t issue = self(stream)->stop_driver();
        if (issue)
            PJ_LOG(3, SENDER, "Virtual video capture stream failed to stop, code = %d", issue);
        else
            PJ_LOG(3, SENDER, "Virtual video capture stream stopped");
        return issue ? PJ_EINVAL : PJ_SUCCESS;
    }

    /// The port's clock asks for the latest picture, whether or not it has got that one already.
    static pj_status_t get_frame(pjmedia_vid_dev_stream* stream, pjmedia_frame* frame)
    {
        const virtual_capture_stream& capture = *self(stream);
        const std::lock_guard lock(capture.picture_mutex_);
        if (capture.captured_.u64 == 0)
            return PJMEDIA_EVID_NOTREADY;
        if (frame->capacity < capture.picture_.size()) {
            PJ_LOG(4, SENDER, "Capture stream frame size is bigger than provided buffer");
            return PJ_EINVAL;
        }
        std::ranges::copy(capture.picture_, static_cast<uint8_t*>(frame->buf));
        frame->type = PJMEDIA_FRAME_VIDEO;
        frame->format_id = capture.param_.fmt.id;
        frame->size = capture.picture_.size();
        frame->width = static_cast<uint16_t>(capture.param_.fmt.vid.width);
        frame->height = static_cast<uint16_t>(capture.param_.fmt.vid.height);
        frame->timestamp = capture.captured_;
        frame->bit_info = 0;
        return PJ_SUCCESS;
    }

    static pj_status_t destroy(pjmedia_vid_dev_stream* stream)
    {
        PJ_LOG(4, SENDER, "Destroying virtual video capture stream");
        virtual_capture_factory& factory = self(stream)->factory_;
        const std::lock_guard lock(factory.stream_mutex);
        std::erase(factory.streams, self(stream));
        delete self(stream);
        return PJ_SUCCESS;
    }

    static constexpr pjmedia_vid_dev_stream_op TABLE = {.get_param = get_param,
                                                        .get_cap = get_cap,
                                                        .set_cap = set_cap,
                                                        .start = start,
                                                        .get_frame = get_frame,
                                                        .stop = stop,
                                                        .destroy = destroy};
};

virtual_capture_stream::virtual_capture_stream(virtual_capture_factory* factory, const pjmedia_vid_dev_param& param)
    : factory_(*factory), param_(param), shares_screen_(param.creator_flag != 0)
{
    op = &operations::TABLE;
}

virtual_capture_stream::~virtual_capture_stream()
{
    release_driver();
}

// ---- the driver ----

int32_t virtual_capture_stream::init_driver(const std::shared_ptr<device_manager_base>& manager)
{
    if (!manager)
        return init_host_camera();
    const auto counted = std::make_shared<camera_stats_decorator>(video_capture_driver_create(), stats_);
    camera_ = std::make_shared<camera_watchdog_decorator>(counted, manager, stats_);
    return camera_->init(manager->get_device_for_call(DEVICE_VIDEO_CAPTURE),
                         [this](auto picture, const auto& source) { take_picture(picture, source); });
}

int32_t virtual_capture_stream::init_host_camera()
{
    host_camera_ = create_virtual_video_driver(shares_screen_);
    if (!host_camera_)
        return DEVICE_ISSUE_NONE_OF_A_DEVICE;
    const auto follow = [this](const video_capability& current) {
        set_format(to_media_format(current));
        publish_format_changed();
    };
    const int32_t status = host_camera_->init(
        [this](auto picture, const auto& source) { take_picture(picture, source); }, follow, capability());
    if (status == DEVICE_OKAY)
        set_format(to_media_format(host_camera_->get_current_capability()));
    else
        host_camera_.reset();  // another stream has it, and goes on with it
    return status;
}

int32_t virtual_capture_stream::start_driver()
{
    if (camera_)
        return camera_->start(capability());
    return host_camera_ ? host_camera_->start() : DEVICE_ISSUE_NONE_OF_A_DEVICE;
}

int32_t virtual_capture_stream::stop_driver()
{
    if (camera_)
        return camera_->stop();
    return host_camera_ ? host_camera_->stop() : DEVICE_ISSUE_NONE_OF_A_DEVICE;
}

/// Afterwards no picture comes.
void virtual_capture_stream::release_driver()
{
    camera_.reset();
    if (host_camera_)
        host_camera_->detach();
    host_camera_.reset();
}

int32_t virtual_capture_stream::select_camera(const std::string& device_id, const video_capability& offered)
{
    if (!camera_)
        return DEVICE_OKAY;
    set_format(to_media_format(offered));
    const int32_t status = camera_->select_camera(device_id, offered);
    publish_format_changed();
    return status;
}

/// A shared screen is another source of the host application's.
void virtual_capture_stream::share_screen(bool on)
{
    {
        const std::lock_guard lock(picture_mutex_);
        if (!host_camera_ || shares_screen_ == on)
            return;
        shares_screen_ = on;
    }
    PJ_LOG(3, SENDER, "%s screen share", on ? "Starting" : "Stopping");
    release_driver();  // first: the application may have one driver only
    int32_t status = init_host_camera();
    if (status == DEVICE_OKAY && is_running)
        status = start_driver();
    if (status)
        PJ_LOG(1, SENDER, "Virtual video capture stream failed to start %s, code = %d", on ? "screen share" : "camera",
               status);
    publish_format_changed();
}

// ---- formats ----

pjmedia_format virtual_capture_stream::format() const
{
    const std::lock_guard lock(picture_mutex_);
    return param_.fmt;
}

video_capability virtual_capture_stream::capability() const
{
    const pjmedia_format now = format();
    return {static_cast<int32_t>(now.vid.width), static_cast<int32_t>(now.vid.height), now.vid.fps.num,
            type_of(now.id)};
}

void virtual_capture_stream::set_format(const pjmedia_format& format)
{
    const std::lock_guard lock(picture_mutex_);
    param_.fmt = format;
    captured_ = {};
}

void virtual_capture_stream::publish_format_changed()
{
    pjmedia_event event;
    pjmedia_event_init(&event, PJMEDIA_EVENT_DEVICE_FORMAT_CHANGED, nullptr, this);
    pjmedia_event_set_data<PJMEDIA_EVENT_DEVICE_FORMAT_CHANGED>(&event,
                                                                {.dir = PJMEDIA_DIR_CAPTURE, .new_fmt = format()});
    pjmedia_event_publish(nullptr, this, &event, 0);
}

pj_status_t virtual_capture_stream::change_format(const pjmedia_format& wanted)
{
    if (pjmedia_format_get_video_frame_size(&wanted) <= 0)
        return PJMEDIA_EVID_BADFORMAT;
    set_format(wanted);
    int32_t status = DEVICE_OKAY;
    if (host_camera_) {
        status = host_camera_->update_request(capability());
        set_format(to_media_format(host_camera_->get_current_capability()));
    } else if (is_running) {
        status = stop_driver();
        if (status == DEVICE_OKAY)
            status = start_driver();
    }
    if (status) {
        PJ_LOG(3, SENDER, "Failed to restart virtual capture stream");
        return PJ_EINVAL;
    }
    publish_format_changed();
    return PJ_SUCCESS;
}

// ---- pictures ----

/// Under the mutex.
int32_t virtual_capture_stream::average_fps() const
{
    return interval_msec_ > 0 ? static_cast<int32_t>(picture_count_ * 1000 / interval_msec_) : 0;
}

/// On the camera's thread.
void virtual_capture_stream::take_picture(std::span<const uint8_t> bytes, const video_capability& source)
{
    const std::lock_guard lock(picture_mutex_);
    const pjmedia_video_format_detail& expected = param_.fmt.vid;
    if (std::cmp_not_equal(source.width, expected.width) || std::cmp_not_equal(source.height, expected.height) ||
        video_type_to_format_id(source.format) != param_.fmt.id) {
        PJ_LOG(1, SENDER, "Virtual capture dimensions mismatch: %dx%d (expected: %dx%d", source.width, source.height,
               expected.width, expected.height);
        return;
    }
    picture_.assign(bytes.begin(), bytes.end());

    const auto* window = static_cast<const pjmedia_render_window*>(param_.window);
    if (window && window->frame_cb && !shares_screen_) {
        pjmedia_frame frame;
        frame.type = PJMEDIA_FRAME_VIDEO;
        frame.format_id = param_.fmt.id;
        frame.buf = picture_.data();
        frame.size = frame.capacity = picture_.size();
        const int32_t size[2] = {source.width, source.height};
        window->frame_cb(&frame, size, window->context);
    }

    const pj_timestamp before = captured_;
    captured_ = pj_now();
    picture_count_++;
    if (before.u64 != 0)
        interval_msec_ += pj_elapsed_msec(&before, &captured_);
}
