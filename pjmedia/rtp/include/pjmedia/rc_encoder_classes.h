#pragma once

/// The classes in which rc_encoder_report keeps its averages. The video stream sorts by them, and the rate control
/// looks them up.

#include <algorithm>
#include <iterator>

#include <pjmedia/vid_codec_ids.h>

/// Widths are multiples of it.
constexpr uint32_t rc_width_base(uint32_t width)
{
    return width % 160 == 0 ? 160 : 180;
}

/// 0 to 2. What is too narrow for a class counts with the widest.
constexpr size_t rc_width_class(uint32_t width)
{
    constexpr uint32_t NARROWEST = 2, WIDEST_CLASS = 2;
    return std::min(width / rc_width_base(width) - NARROWEST, WIDEST_CLASS);
}

/// 0 to 4, for the shares above the target.
inline size_t rc_overshoot_bitrate_class(int32_t bitrate)
{
    constexpr int32_t BOUNDS[] = {50'000, 100'000, 200'000, 300'000};
    return static_cast<size_t>(std::ranges::upper_bound(BOUNDS, bitrate) - std::begin(BOUNDS));
}

/// 0 to 3, for the encoder's times.
inline size_t rc_latency_bitrate_class(int32_t bitrate)
{
    constexpr int32_t BOUNDS[] = {200'000, 400'000, 750'000};
    return static_cast<size_t>(std::ranges::upper_bound(BOUNDS, bitrate) - std::begin(BOUNDS));
}

/// The encoders whose times are kept by effort.
enum rc_encoder_kind : int32_t {
    RC_ENCODER_OTHER = -1,
    RC_ENCODER_VP8 = 0,
    RC_ENCODER_H264_SW = 1,  ///< has no setting for effort
    RC_ENCODER_H264_SW2 = 2,
};
constexpr rc_encoder_kind rc_encoder_kind_of(uint32_t fmt_id, uint32_t impl)
{
    if (fmt_id == PJMEDIA_FORMAT_VP8)
        return RC_ENCODER_VP8;
    if (fmt_id != PJMEDIA_FORMAT_H264)
        return RC_ENCODER_OTHER;
    return impl == VID_CODEC_IMPL_SW    ? RC_ENCODER_H264_SW
           : impl == VID_CODEC_IMPL_SW2 ? RC_ENCODER_H264_SW2
                                        : RC_ENCODER_OTHER;
}

/// 0 to 4; -1 for an effort that has no class.
constexpr int32_t rc_effort_class(rc_encoder_kind kind, int32_t effort)
{
    if (kind == RC_ENCODER_VP8 && effort >= -12 && effort <= -4)
        return (effort + 13) / 2;
    return kind == RC_ENCODER_H264_SW2 && effort >= 0 && effort <= 3 ? effort : -1;
}
