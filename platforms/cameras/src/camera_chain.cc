/// Builds the drivers of the camera, one around the other.

#include <ko/camera_chain.h>

#include <ko/camera_decorators.h>

// Builds one stack of camera drivers on demand: the capture driver, a counting layer, a watching
// layer, and the adapter on top. Only a weak reference to the adapter is kept, so it goes with its
// last holder, and the next request builds a new stack with fresh statistics. One mutex guards it
// all, so two requests at once get the same adapter.
std::shared_ptr<virtual_video_capture_driver> camera_chain::driver()
{
    const std::lock_guard lock(camera_chain_mutex_);
    if (auto existing = camera_chain_handle_.lock())
        return existing;
    camera_stats_handle_ = std::make_shared<camera_stats>();
    const auto counted = std::make_shared<camera_stats_decorator>(video_capture_driver_create(), camera_stats_handle_);
    const auto watched = std::make_shared<camera_watchdog_decorator>(counted, manager_, camera_stats_handle_);
    const auto adapter = std::make_shared<virtual_video_capture_driver_electron_adapter>(
        watched, manager_->get_device_for_call(DEVICE_VIDEO_CAPTURE));
    camera_chain_handle_ = adapter;
    return adapter;
}

int32_t camera_chain::select_device(const std::string& device_id)
{
    const std::lock_guard lock(camera_chain_mutex_);
    const auto adapter = camera_chain_handle_.lock();
    // Without an adapter there is nothing to switch, which counts as success: the next driver()
    // asks the manager for the device anyway.
    return adapter ? electron_adapter_select_device(adapter.get(), device_id) : DEVICE_OKAY;
}

std::shared_ptr<camera_stats> camera_chain::stats()
{
    const std::lock_guard lock(camera_chain_mutex_);
    return camera_stats_handle_;
}

void camera_chain::release_stats()
{
    const std::lock_guard lock(camera_chain_mutex_);
    camera_stats_handle_.reset();
}
