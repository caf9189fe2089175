#pragma once

/// The formats of a camera, as the kernel lists them.

#include <vector>

#include <linux/videodev2.h>

#include <ko/video_capability.h>

#include "v4l2_calls.h"

struct v4l2_mode {
    video_capability capability;
    uint32_t pixel_format = 0;  ///< the kernel's code
    v4l2_fract interval = {};   ///< seconds between two pictures

    /// The camera makes Motion-JPEG, and NV12 is made of it.
    bool is_decoded() const { return pixel_format == V4L2_PIX_FMT_MJPEG && capability.format != VIDEO_TYPE_MJPEG; }
};

/// Those with a known pixel format, in the camera's order.
std::vector<v4l2_mode> list_v4l2_modes(const v4l2_calls& calls, int fd);
bool has_v4l2_modes(const v4l2_calls& calls, int fd);
