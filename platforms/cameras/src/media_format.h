#pragma once

/// The pictures of cameras in the media framework's terms.

#include <ko/video_capability.h>
#include <pjmedia/format.h>

inline pjmedia_format to_media_format(const video_capability& capability)
{
    pjmedia_format format;
    pjmedia_format_init_video(&format, video_type_to_format_id(capability.format),
                              static_cast<uint32_t>(capability.width), static_cast<uint32_t>(capability.height),
                              capability.fps, 1);
    return format;
}
