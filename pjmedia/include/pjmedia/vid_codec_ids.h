#pragma once

/// The ways to name a video codec: format id, bit in a set (ko_video_codec), index into tables, text. The bits' names
/// and their reader stand in ko/names.h.

#include <ko/media_terms.h>
#include <ko/names.h>
#include <pjmedia/format.h>

/// Which implementation of a codec; any combination.
enum vid_codec_impl : uint32_t {
    VID_CODEC_IMPL_SW = 1,
    VID_CODEC_IMPL_HW = 2,
    VID_CODEC_IMPL_PT = 4,
    VID_CODEC_IMPL_SW2 = 8,
};

/// 0 to 3; -1 for what is no codec.
int32_t vid_codec_fourcc_to_index(uint32_t format_id);
uint32_t vid_codec_fourcc_to_bit(uint32_t format_id);
uint32_t vid_codec_bit_to_fourcc(uint32_t bit);
/// By which the codec manager orders them at first; the highest is preferred.
uint8_t vid_codec_bit_to_code_byte(uint32_t bit);
bool vid_codec_impl_is_software(uint32_t impl);
/// Reads a name in any case, or the number of a bit; 0 for anything else.
uint32_t vid_codec_impl_parse(const char* text);

/// A caller's table of 3 directions by 4 codecs: the record for the codec, or none.
template <class T>
T* vid_codec_table_entry(uint32_t direction, uint32_t format_id, T (*table)[KO_VIDEO_CODECS])
{
    const int32_t index = vid_codec_fourcc_to_index(format_id);
    return direction > 2 || index < 0 ? nullptr : &table[direction][index];
}
