/*
 * Gives tests a fixture that installs simulated cameras as the camera system, and a receiver that
 * keeps the last picture from a driver. The fixture takes the cameras away again once none is
 * open. A picture_taker may be written to by a camera's thread while the test reads it, so its
 * picture and format share a mutex and its count is atomic.
 */
#pragma once

/// For the tests of what stands on cameras: simulated ones, and the media framework's tables.

#include <atomic>

#include <gtest/gtest.h>

#include <ko/video_capture_driver.h>
#include <pjmedia/converter.h>
#include <pjmedia/format.h>

#include "testing/happens.h"
#include "testing/process_pool.h"
#include "testing/simulated_cameras/simulated_cameras.h"
#include "testing/simulated_devices/test_picture.h"
#include "testing/test_pool.h"

constexpr char CAMERA[] = "usb-1";

class camera_test : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        // The tables belong to the process, so a later suite finds them made.
        if (pjmedia_video_format_mgr_instance())
            return;
        pjmedia_video_format_mgr* formats = nullptr;
        pjmedia_video_format_mgr_create(process_pool(), 64, 0, &formats);
        pjmedia_converter_mgr_create(process_pool(), nullptr);
    }

    camera_test() { set_camera_system(cameras_); }
    ~camera_test() override
    {
        // Waits, since a camera may be closed a little after its last user is gone.
        EXPECT_TRUE(happens([&] { return cameras_->open_count() == 0; })) << "a camera stays open";
        set_camera_system(nullptr);
    }

    void plug_in(std::vector<video_capability> formats, const char* id = CAMERA)
    {
        cameras_->plug_in({.id = id, .name = "Kamera für vorn", .formats = std::move(formats)});
    }

    const std::shared_ptr<simulated_cameras> cameras_ = std::make_shared<simulated_cameras>();
};

/// Keeps what a driver hands over.
class picture_taker {
public:
    video_frame_callback callback()
    {
        // Holds this, so the taker must outlive whatever can still call the callback.
        return [this](std::span<const uint8_t> picture, const video_capability& format) {
            const std::lock_guard lock(mutex_);
            picture_.assign(picture.begin(), picture.end());
            format_ = format;
            count_++;
        };
    }

    int count() const { return count_; }
    video_capability format() const
    {
        const std::lock_guard lock(mutex_);
        return format_;
    }
    /// Which test picture it was.
    uint32_t number() const
    {
        const std::lock_guard lock(mutex_);
        // One lock covers format and bytes, so that they belong to the same picture.
        return test_picture_number(video_type_to_format_id(format_.format), static_cast<uint32_t>(format_.width),
                                   static_cast<uint32_t>(format_.height), picture_);
    }

private:
    mutable std::mutex mutex_;
    std::vector<uint8_t> picture_;
    video_capability format_;
    std::atomic<int> count_{0};
};
