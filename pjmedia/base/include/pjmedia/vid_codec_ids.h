#pragma once

/// The ways to name a video codec: format id, bit in a set (ko_video_codec), index into tables, text. The texts of the
/// bits, and the readers of names, stand in ko/names.h.

#include <ko/media_terms.h>
#include <ko/names.h>
#include <pjmedia/format.h>

struct ko_vid_rc_params;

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
/// By which the codec manager orders them at first; the highest is preferred. 128 for what is no codec.
uint8_t vid_codec_bit_to_code_byte(uint32_t bit);
bool vid_codec_impl_is_software(uint32_t impl);

/// How much work the encoder may spend on a picture, in the codec's own measure. Only VP8 and VP9 (one value for both)
/// and H.264 of VID_CODEC_IMPL_SW2 have such a setting: for the others it reads as 0 and can't be set.
int16_t vid_codec_get_param_for_bit(const ko_vid_rc_params& settings, uint32_t bit, uint32_t impl);
void vid_codec_set_param_for_bit(ko_vid_rc_params& settings, uint32_t bit, uint32_t impl, int16_t value);

/// A caller's table of 3 directions by 4 codecs: the record for the codec, or none.
template <class T>
T* vid_codec_table_entry(uint32_t direction, uint32_t format_id, T (*table)[KO_VIDEO_CODECS])
{
    const int32_t index = vid_codec_fourcc_to_index(format_id);
    return direction > 2 || index < 0 ? nullptr : &table[direction][index];
}
