#pragma once

/// What stands around the driver of a camera: one layer counts, the outer one watches.

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include <ko/camera_stats.h>
#include <ko/device_manager.h>
#include <ko/periodic_timer.h>
#include <ko/video_capture_driver.h>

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

/// Hides failures: its start, stop and select_camera always succeed. It reports them to the device manager, and also a
/// camera that falls silent; and while the camera can't start, whoever takes NV12 gets black pictures.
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
    struct outcome {
        video_capability wanted;
        int32_t status = 0;
        device_issue_context context = DEVICE_CONTEXT_START;
    };

    void report(int32_t status, device_issue_context context);
    void follow_up(const outcome& start);
    void end_start();
    void watch_frames();
    void feed_black_frame(const outcome& failed_start);

    const std::shared_ptr<video_capture_driver> inner_;
    const std::shared_ptr<device_manager_base> manager_;
    const std::shared_ptr<camera_stats> stats_;
    std::atomic<uint32_t> frames_seen_{0};  ///< since the last look

    std::mutex mutex_;  ///< held by all operations
    camera_state state_ = kCameraUninitialized;
    std::unique_ptr<periodic_timer> timer_;
    std::thread starter_;

    // Read on the timer's thread, without the mutex: they change only while there is no timer.

    std::string device_id_;
    video_frame_callback callback_;
    std::vector<uint8_t> black_frame_;
};

/// Capability bits of the pixel formats that the camera has.
uint64_t camera_format_mask(const std::string& device_id);
