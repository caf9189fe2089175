#pragma once

/// "generic camera": one driver with its streams.
///
/// Locks: the driver's `stream_mutex` is held while cameras are opened and exchanged. They hand over their pictures
/// under a stream's `picture_mutex`, so nothing waits for a camera with that one. `info_mutex` is taken last.

#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include <ko/camera_stats.h>
#include <ko/device_manager.h>
#include <ko/video_devices.h>
#include <ko/virtual_video_capture_driver.h>
#include <pj/sync.h>

class virtual_capture_stream;

struct virtual_capture_factory : pjmedia_vid_dev_factory {
    std::mutex info_mutex;
    /// None: the host application drives the camera.
    std::shared_ptr<device_manager_base> manager PJ_GUARDED_BY(info_mutex);
    /// What the camera offers, the best first; there is always one.
    std::vector<video_capability> capabilities PJ_GUARDED_BY(info_mutex);
    bool is_front_facing PJ_GUARDED_BY(info_mutex) = true;

    std::mutex stream_mutex;  ///< guards the list, and the life of the streams
    std::vector<virtual_capture_stream*> streams;
};

class virtual_capture_stream : public pjmedia_vid_dev_stream {
public:
    virtual_capture_stream(virtual_capture_factory* factory, const pjmedia_vid_dev_param& param);
    ~virtual_capture_stream();

    /// A device_issue. Without a manager the host application drives the camera.
    int32_t init_driver(const std::shared_ptr<device_manager_base>& manager);
    /// The device manager has another camera. Nothing when the host application drives it.
    int32_t select_camera(const std::string& device_id, const video_capability& capability);
    pjmedia_format format() const;

private:
    struct operations;

    int32_t init_host_camera();
    int32_t start_driver();
    int32_t stop_driver();
    void release_driver();

    int32_t average_fps() const PJ_UNDER(picture_mutex_);
    void take_picture(std::span<const uint8_t> bytes, const video_capability& source);
    video_capability capability() const;
    void set_format(const pjmedia_format& format);
    void publish_format_changed();
    pj_status_t change_format(const pjmedia_format& format);
    void share_screen(bool on);

    virtual_capture_factory& factory_;
    const std::shared_ptr<camera_stats> stats_ = std::make_shared<camera_stats>();
    // One of them; none when the host application gave no driver for what is shared now
    std::shared_ptr<video_capture_driver> camera_;
    std::shared_ptr<virtual_video_capture_driver> host_camera_;

    mutable std::mutex picture_mutex_;
    pjmedia_vid_dev_param param_ PJ_GUARDED_BY(picture_mutex_);
    bool shares_screen_ = false;                                  ///< changes under the mutex
    std::vector<uint8_t> picture_ PJ_GUARDED_BY(picture_mutex_);  ///< the latest one
    pj_timestamp captured_ PJ_GUARDED_BY(picture_mutex_);         ///< when it came; 0: none came in this format
    uint64_t picture_count_ PJ_GUARDED_BY(picture_mutex_) = 0;
    uint64_t interval_msec_ PJ_GUARDED_BY(picture_mutex_) = 0;  ///< sum of the times between two pictures
};
