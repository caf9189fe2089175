#pragma once

/// One run of a driver: the pictures that it wants of a camera, and where they go.

#include <mutex>
#include <vector>

#include <ko/video_capture_driver.h>
#include <pj/sync.h>
#include <pjmedia/converter.h>

class camera_reader {
public:
    camera_reader(const video_capability& wanted, video_frame_callback callback)
        : wanted_(wanted), callback_(std::move(callback))
    {
    }
    ~camera_reader();
    camera_reader(const camera_reader&) = delete;
    camera_reader& operator=(const camera_reader&) = delete;

    const video_capability& wanted() const { return wanted_; }

    /// The camera's thread, before pictures of a new format. False when there is no way from these to what is wanted.
    bool set_source(const video_capability& format);
    void hand_over(std::span<const uint8_t> picture);
    /// Any other thread. When it returns, the callback doesn't run, nor will it.
    void end();

private:
    std::span<const uint8_t> convert(std::span<const uint8_t> picture) PJ_UNDER(in_callback_);
    void drop_converter() PJ_UNDER(in_callback_);

    const video_capability wanted_;
    const video_frame_callback callback_;

    std::mutex in_callback_;  ///< held while a picture is handed over
    bool is_over_ PJ_GUARDED_BY(in_callback_) = false;
    pj_pool_t* pool_ PJ_GUARDED_BY(in_callback_) = nullptr;               ///< the converter's
    pjmedia_converter* converter_ PJ_GUARDED_BY(in_callback_) = nullptr;  ///< none: the camera's pictures are as wanted
    std::vector<uint8_t> converted_ PJ_GUARDED_BY(in_callback_);
};
