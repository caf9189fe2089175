/// Counts what the driver of a camera does.

#include <ko/camera_decorators.h>

#include <pjmedia/format.h>

// Wraps a driver and measures it: start, stop and switch each stand between a begin and a done in
// the shared statistics, and the driver's status is returned unchanged. Pictures are noted on
// their way to the callback. The camera's pixel formats are recorded as a bit mask whenever a
// camera is set up or chosen, even if that failed.
camera_stats_decorator::camera_stats_decorator(std::shared_ptr<video_capture_driver> inner,
                                               std::shared_ptr<camera_stats> stats)
    : inner_(std::move(inner)), stats_(std::move(stats))
{
}

int32_t camera_stats_decorator::init(const std::string& device_id, video_frame_callback callback)
{
    // Holds the statistics themselves instead of this decorator, so it doesn't depend on how long
    // the decorator lives.
    const auto count_and_pass_on = [stats = stats_, callback = std::move(callback)](std::span<const uint8_t> picture,
                                                                                    const video_capability& format) {
        stats->on_frame();
        callback(picture, format);
    };
    const int32_t status = inner_->init(device_id, count_and_pass_on);
    stats_->set_formats(camera_format_mask(device_id));
    return status;
}

int32_t camera_stats_decorator::start(const video_capability& wanted)
{
    stats_->on_start_begin();
    const int32_t status = inner_->start(wanted);
    stats_->on_start_done(status);
    return status;
}

int32_t camera_stats_decorator::stop()
{
    stats_->on_stop_begin();
    const int32_t status = inner_->stop();
    stats_->on_stop_done(status);
    return status;
}

int32_t camera_stats_decorator::select_camera(const std::string& device_id, const video_capability& wanted)
{
    stats_->on_switch_begin();
    const int32_t status = inner_->select_camera(device_id, wanted);
    const camera_state state = inner_->get_state();
    // A failed camera counts as active too: it was meant to run when the other one was chosen.
    stats_->on_switch_done(status, state == kCameraRunning || state == kCameraFailed);
    // Asked for after the measured time has ended, because a first query may have to wait for the
    // camera.
    stats_->set_formats(camera_format_mask(device_id));
    return status;
}

camera_state camera_stats_decorator::get_state()
{
    return inner_->get_state();
}

uint64_t camera_format_mask(const std::string& device_id)
{
    // Stays 0 when the camera can't be opened, for the list is empty then.
    uint64_t mask = 0;
    for (const video_capability& capability : get_video_capabilities(device_id))
        mask |= pjmedia_format_id_to_cap_bit(video_type_to_format_id(capability.format));
    return mask;
}
