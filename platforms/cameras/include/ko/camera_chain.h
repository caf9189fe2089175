#pragma once

/// The drivers of the camera when the media framework doesn't know the device manager: from the camera up to what
/// create_virtual_video_driver() hands out.

#include <memory>
#include <mutex>
#include <string>

#include <ko/camera_stats.h>
#include <ko/device_manager.h>
#include <ko/virtual_video_capture_driver.h>
#include <pj/sync.h>

/// Builds the drivers when somebody asks for them, and shares them as long as anybody holds them.
class camera_chain {
public:
    explicit camera_chain(std::shared_ptr<device_manager_base> manager) : manager_(std::move(manager)) {}

    std::shared_ptr<virtual_video_capture_driver> driver();
    /// For the device manager: the application has chosen another camera.
    int32_t select_device(const std::string& device_id);

    /// Of the newest drivers, also when they are gone; none before the first ones, and after release_stats().
    std::shared_ptr<camera_stats> stats();
    void release_stats();

private:
    const std::shared_ptr<device_manager_base> manager_;
    std::mutex camera_chain_mutex_;
    std::weak_ptr<virtual_video_capture_driver_electron_adapter> camera_chain_handle_
        PJ_GUARDED_BY(camera_chain_mutex_);
    std::shared_ptr<camera_stats> camera_stats_handle_ PJ_GUARDED_BY(camera_chain_mutex_);
};
