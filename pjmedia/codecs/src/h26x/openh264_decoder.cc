/// Setting up the library's H.264 decoder, and measuring quality with it.

#include "h26x/openh264_decoder.h"

#include <limits>

#include <libyuv/compare.h>
#include <pj/status.h>
#include <pjmedia/errors.h>

#include "h26x/nal.h"

// Makes a quiet, initialized library decoder, and uses one to compare an encoder's output with the
// raw picture it came from. The quality meter creates its decoder at an IDR picture and then feeds
// it picture after picture, since later ones refer to earlier ones. Before decoding, the profile
// in the coded bytes is rewritten in place, so callers must copy the picture first if they need it
// unchanged.
pj_status_t openh264_decoder_create(ISVCDecoder** out)
{
    if (WelsCreateDecoder(out) != 0 || !*out)
        return PJ_ENOMEM;
    int quiet = WELS_LOG_QUIET;  // it writes to standard error
    (*out)->SetOption(DECODER_OPTION_TRACE_LEVEL, &quiet);
    SDecodingParam param = {};
    // As for plain streams, but a broken picture doesn't make it refuse all others up to the next key picture.
    param.sVideoProperty.eVideoBsType = VIDEO_BITSTREAM_SVC;
    return (*out)->Initialize(&param) == cmResultSuccess ? PJ_SUCCESS : PJMEDIA_CODEC_EDECCREATE;
}

void openh264_decoder_destroy(ISVCDecoder** decoder)
{
    if (!*decoder)
        return;
    (*decoder)->Uninitialize();
    WelsDestroyDecoder(*decoder);
    *decoder = nullptr;
}

void openh264_announce_order(std::span<uint8_t> picture)
{
    const size_t end = picture.size();
    for (size_t at = 0; at < end;) {
        const size_t unit = at + h26x_start_code_size(picture.data(), at, end);
        if (unit + 1 >= end)
            return;
        const uint8_t type = H264_NAL_RULES.type(picture[unit]);
        // The profile is the byte behind the unit's header: 00 00 00 01 67 4D becomes 00 00 00 01
        // 67 42.
        if (type == H264_NAL_SPS && picture[unit + 1] == PRO_MAIN)
            picture[unit + 1] = PRO_BASELINE;
        if (type == H264_NAL_SLICE || type == H264_NAL_IDR)
            return;  // parameter sets stand in front
        at = h26x_find_start_code(picture.data(), unit, end);
    }
}

double openh264_quality_meter::measure(std::span<uint8_t> picture, bool is_idr, const SSourcePicture& source)
{
    constexpr double UNKNOWN = std::numeric_limits<double>::quiet_NaN();
    // Decoding can't start at a picture that refers to others, so the meter waits for an IDR
    // picture.
    if (!decoder_ && (!is_idr || openh264_decoder_create(&decoder_)))
        return UNKNOWN;
    openh264_announce_order(picture);
    uint8_t* planes[3] = {};
    SBufferInfo info = {};
    const DECODING_STATE state =
        decoder_->DecodeFrameNoDelay(picture.data(), static_cast<int>(picture.size()), planes, &info);
    const SSysMEMBuffer& layout = info.UsrData.sSystemBuffer;
    // The comparison walks both pictures with one width and height, so their sizes must agree.
    if (state != dsErrorFree || info.iBufferStatus != 1 || !planes[0] || layout.iWidth != source.iPicWidth ||
        layout.iHeight != source.iPicHeight)
        return UNKNOWN;
    return libyuv::CalcFramePsnr(planes[0], layout.iStride[0], source.pData[0], source.iStride[0], layout.iWidth,
                                 layout.iHeight);
}
