#pragma once

/// Drivers of cameras: they hand the pictures of one camera to whoever made them.

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include <ko/video_capability.h>

enum camera_state : int32_t {
    kCameraUninitialized = 0,
    kCameraInitialized = 1,  ///< it stands still
    kCameraRunning = 2,
    kCameraFailed = 3,  ///< another camera was chosen, and didn't start
};

/// Gets each picture, which is valid during the call, on a thread of the driver's. It must not call the driver, nor
/// wait for a lock that is held around its operations.
using video_frame_callback = std::function<void(std::span<const uint8_t> picture, const video_capability& format)>;

/// Statuses are device_issue codes: 0 is success.
class video_capture_driver {
public:
    virtual ~video_capture_driver() = default;

    /// Only once: 1 when it was done already, or without a callback.
    virtual int32_t init(const std::string& device_id, video_frame_callback callback) = 0;
    /// The pictures have the size and format that was asked for. A camera that doesn't answer in time may still begin.
    virtual int32_t start(const video_capability& wanted) = 0;
    /// No callback runs any more when it returns.
    virtual int32_t stop() = 0;
    /// A driver that runs goes on with the new camera.
    virtual int32_t select_camera(const std::string& device_id, const video_capability& wanted) = 0;
    virtual camera_state get_state() = 0;
};

/// Takes the pictures from get_camera_system(). Drivers may share a camera, each with a format of its own.
std::shared_ptr<video_capture_driver> video_capture_driver_create();

/// Empty when the camera can't be opened. Only who asks first waits for the camera.
std::vector<video_capability> get_video_capabilities(const std::string& device_id);
/// It was pulled out: another one may come in its place.
void forget_video_capabilities(const std::string& device_id);

/// Black, for as long as there is no other picture: NV12, YUY2 or BGRA. -1 for other formats, and without a size.
int32_t make_black_frame(std::vector<uint8_t>* buffer, const video_capability& format);
