#pragma once

/// What pictures a camera makes, or is asked to make.

#include <cstdint>

/// How the bytes of a picture lie.
enum video_type : int32_t {
#define VIDEO_TYPE(code, constant, name, format_id) constant = code,
#include <ko/video_types.def>
#undef VIDEO_TYPE
};

struct video_capability {
    int32_t width = 0;   ///< pixels
    int32_t height = 0;  ///< pixels
    int32_t fps = 0;     ///< whole pictures a second; the most of them where one is asked for
    video_type format = VIDEO_TYPE_UNKNOWN;

    bool operator==(const video_capability&) const = default;
};

inline int64_t video_capability_area(const video_capability& capability)
{
    return int64_t{capability.width} * capability.height;
}

/// For log lines; empty for any other value.
const char* video_type_name(video_type type);
/// The pjmedia_format_id, or 0: the media framework doesn't know such pictures.
uint32_t video_type_to_format_id(video_type type);
