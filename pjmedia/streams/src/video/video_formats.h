/*
 * Maps video payload types to formats and back through one constant table that ties each codec bit
 * to its format and payload type, with the peer's remapping consulted only on the way from payload
 * type to format.
 */
#pragma once

/// The codecs of video streams: their formats and payload types.

#include <algorithm>

#include "video/video_stream.h"

struct video_codec_type {
    uint32_t codec;  ///< a bit of ko_video_codec
    uint32_t fmt_id;
    pjmedia_vid_payload_type pt;
};
inline constexpr video_codec_type VIDEO_CODEC_TYPES[] = {
    {KO_VIDEO_CODEC_VP8, PJMEDIA_FORMAT_VP8, PJMEDIA_PT_VP8},
    {KO_VIDEO_CODEC_VP9, PJMEDIA_FORMAT_VP9, PJMEDIA_PT_VP9},
    {KO_VIDEO_CODEC_H264, PJMEDIA_FORMAT_H264, PJMEDIA_PT_H264},
    {KO_VIDEO_CODEC_H265, PJMEDIA_FORMAT_H265, PJMEDIA_PT_H265},
};

/// The payload type's format; 0 for none.
inline uint32_t video_format_of_pt(const pjmedia_rtp_remap& remap, uint8_t pt)
{
    // An enabled remap goes before the table, so a remapped number wins even where the table gives
    // it to another codec.
    if (remap.enabled && pt == remap.h264_pt)
        return PJMEDIA_FORMAT_H264;
    if (remap.enabled && pt == remap.vp8_pt)
        return PJMEDIA_FORMAT_VP8;
    const auto* found = std::ranges::find(VIDEO_CODEC_TYPES, pt, &video_codec_type::pt);
    return found == std::end(VIDEO_CODEC_TYPES) ? 0 : found->fmt_id;
}

inline uint8_t video_pt_of_format(uint32_t fmt_id)
{
    const auto* found = std::ranges::find(VIDEO_CODEC_TYPES, fmt_id, &video_codec_type::fmt_id);
    return found == std::end(VIDEO_CODEC_TYPES) ? 0 : static_cast<uint8_t>(found->pt);
}
