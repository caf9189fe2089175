/// Leads from one name of a video codec to the others.

#include <pjmedia/vid_codec_ids.h>

#include <iterator>

#include <ko/params/vid_rc.h>
#include <pj/status.h>

namespace {

struct codec_row {
    uint32_t format_id;
    uint8_t priority;
};

/// By index; the bit of row i is 1 << i.
constexpr codec_row CODECS[] = {
    {PJMEDIA_FORMAT_H264, 130},
    {PJMEDIA_FORMAT_VP8, 131},
    {PJMEDIA_FORMAT_VP9, 132},
    {PJMEDIA_FORMAT_H265, 129},
};
static_assert(std::size(CODECS) == KO_VIDEO_CODECS);

constexpr uint8_t NO_PRIORITY = 128;

const codec_row* find_by_bit(uint32_t bit)
{
    for (size_t i = 0; i < KO_VIDEO_CODECS; i++) {
        if (bit == 1U << i)
            return &CODECS[i];
    }
    return nullptr;
}

/// Settings is ko_vid_rc_params, const or not.
template <class Settings>
auto encoder_effort(Settings& settings, uint32_t bit, uint32_t impl) -> decltype(&settings.encoder_param.vpx_cpu)
{
    if (bit == KO_VIDEO_CODEC_VP8 || bit == KO_VIDEO_CODEC_VP9)
        return &settings.encoder_param.vpx_cpu;
    if (bit == KO_VIDEO_CODEC_H264 && impl == VID_CODEC_IMPL_SW2)
        return &settings.encoder_param.openh264.complexity;
    return nullptr;
}

}  // namespace

int32_t vid_codec_fourcc_to_index(uint32_t format_id)
{
    for (size_t i = 0; i < KO_VIDEO_CODECS; i++) {
        if (format_id == CODECS[i].format_id)
            return static_cast<int32_t>(i);
    }
    return -1;
}

uint32_t vid_codec_fourcc_to_bit(uint32_t format_id)
{
    const int32_t index = vid_codec_fourcc_to_index(format_id);
    return index < 0 ? 0 : 1U << index;
}

uint32_t vid_codec_bit_to_fourcc(uint32_t bit)
{
    const codec_row* codec = find_by_bit(bit);
    return codec ? codec->format_id : 0;
}

uint8_t vid_codec_bit_to_code_byte(uint32_t bit)
{
    if (const codec_row* codec = find_by_bit(bit))
        return codec->priority;
    pj_invalid_arg();
    return NO_PRIORITY;
}

bool vid_codec_impl_is_software(uint32_t impl)
{
    return impl == VID_CODEC_IMPL_SW || impl == VID_CODEC_IMPL_SW2;
}

int16_t vid_codec_get_param_for_bit(const ko_vid_rc_params& settings, uint32_t bit, uint32_t impl)
{
    const int32_t* effort = encoder_effort(settings, bit, impl);
    return effort ? static_cast<int16_t>(*effort) : int16_t{0};
}

void vid_codec_set_param_for_bit(ko_vid_rc_params& settings, uint32_t bit, uint32_t impl, int16_t value)
{
    if (int32_t* effort = encoder_effort(settings, bit, impl))
        *effort = value;
}
