#pragma once

/// The interface behind which the cameras are: those of the computer (computer_cameras.h), or simulated ones.

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include <ko/device_info.h>
#include <ko/device_issues.h>
#include <ko/video_capability.h>

/// An open camera; its end closes it. One thread uses it, and each of its operations may take seconds.
class camera {
public:
    virtual ~camera() = default;

    /// In the camera's own order. Each Motion-JPEG format is there once more as NV12, and is decoded in here then.
    virtual std::vector<video_capability> capabilities() = 0;
    /// `format` is one of these.
    virtual device_error start(const video_capability& format) = 0;
    /// Waits for a picture, which is valid until the next call. None when it was spoiled on its way, and after wake().
    /// An error means that the camera is gone.
    virtual device_error next_picture(std::span<const uint8_t>* out) = 0;
    /// Now other programs can have it.
    virtual void stop() = 0;

    /// Any thread: ends the wait for a picture, or the next one.
    virtual void wake() = 0;
};

class camera_system {
public:
    virtual ~camera_system() = default;

    /// The cameras that there are; the default one comes first.
    virtual std::vector<device_info> list() = 0;
    virtual device_error open(const std::string& id, std::unique_ptr<camera>* out) = 0;

    /// Waits until the list may have changed since it was last asked for. False after stop_waiting().
    virtual bool wait_for_change() = 0;
    /// Any thread. Ends the wait, or the next one.
    virtual void stop_waiting() = 0;
};

/// Which cameras this process has. Set before anybody asks for one; without it there are none.
void set_camera_system(std::shared_ptr<camera_system> system);
std::shared_ptr<camera_system> get_camera_system();
