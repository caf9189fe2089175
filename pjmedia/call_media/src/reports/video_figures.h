#pragma once

/// What the collectors about own and peers' pictures share.

#include <ko/names.h>
#include <pjmedia/vid_codec_ids.h>

#include "reports/columns.h"

/// "null" for none.
inline const char* video_codec_name(uint32_t format_id)
{
    const char* const name = vid_codec_bit_to_name(vid_codec_fourcc_to_bit(format_id));
    return name ? name : "null";
}
inline int32_t video_codec_id(uint32_t format_id)
{
    return format_id ? field_stats_codec_id(video_codec_name(format_id)) : 0;
}
