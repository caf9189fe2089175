#pragma once

/// What stands around the driver of a camera: one layer counts, the outer one watches.

#include <memory>
#include <mutex>
#include <string>

#include <ko/camera_stats.h>
#include <ko/device_manager.h>
#include <ko/periodic_timer.h>
#include <ko/video_capture_driver.h>
#include <pj/sync.h>

/// Counts what the driver does.
class camera_stats_decorator final : public video_capture_driver {
public:
    camera_stats_decorator(std::shared_ptr<video_capture_driver> inner, std::shared_ptr<camera_stats> stats);

    int32_t init(const std::string& device_id, video_frame_callback callback) override;
    int32_t start(const video_capability& wanted) override;
    int32_t stop() override;
    int32_t select_camera(const std::string& device_id, const video_capability& wanted) override;
    camera_state get_state() override;

private:
    const std::shared_ptr<video_capture_driver> inner_;
    const std::shared_ptr<camera_stats> stats_;
};

/// Hides failures and waits: its start, stop and select_camera return at once, and always succeed. It reports problems
/// to the device manager, also a camera that falls silent; and while there are no pictures, black ones come.
class camera_watchdog_decorator final : public video_capture_driver {
public:
    camera_watchdog_decorator(std::shared_ptr<video_capture_driver> inner, std::shared_ptr<device_manager_base> manager,
                              std::shared_ptr<camera_stats> stats);
    ~camera_watchdog_decorator() override;

    int32_t init(const std::string& device_id, video_frame_callback callback) override;
    int32_t start(const video_capability& wanted) override;
    int32_t stop() override;
    int32_t select_camera(const std::string& device_id, const video_capability& wanted) override;
    camera_state get_state() override;

private:
    class worker;

    const std::shared_ptr<worker> worker_;
    std::mutex mutex_;
    std::unique_ptr<periodic_timer> timer_ PJ_GUARDED_BY(mutex_);
};

/// Capability bits of the pixel formats that the camera has.
uint64_t camera_format_mask(const std::string& device_id);
