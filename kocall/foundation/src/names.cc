/// The names of states in log lines.

#include <ko/names.h>

#include <cstdint>
#include <span>

#include <pj/string.h>

namespace {

struct named_bit {
    const char* name;  ///< in any case
    uint32_t bit;
};

uint32_t find_bit(std::span<const named_bit> bits, std::string_view name)
{
    const pj_str_t text = pj_str_of(name);
    for (const named_bit& each : bits) {
        if (pj_strnicmp2(&text, each.name, INT64_MAX) == 0)
            return each.bit;
    }
    return 0;
}

}  // namespace

const char* ko_video_state_name(int32_t state)
{
    switch (state) {
#define KO_VIDEO_STATE(value, name) \
    case value:                     \
        return #name;
#include <ko/video_states.def>
#undef KO_VIDEO_STATE
        default:
            return "UNKNOWN VIDEO STATE";
    }
}

const char* ko_audio_route_name(int32_t route)
{
    switch (route) {
        case KO_AUDIO_ROUTE_SPEAKER:
            return "SPEAKER";
        case KO_AUDIO_ROUTE_EARPIECE:
            return "EARPIECE";
        case KO_AUDIO_ROUTE_BLUETOOTH:
            return "BLUETOOTH";
        case KO_AUDIO_ROUTE_HEADSET:
            return "HEADSET";
        default:
            return "UNKNOWN";
    }
}

uint32_t vid_codec_name_parse(std::string_view name)
{
    static constexpr named_bit CODECS[] = {
        {"H264", 1}, {"1", 1}, {"H.264", 1}, {"AVC", 1}, {"VP8", 2},   {"2", 2},
        {"VP9", 4},  {"4", 4}, {"H265", 8},  {"8", 8},   {"H.265", 8}, {"HEVC", 8},
    };
    return find_bit(CODECS, name);
}

uint32_t vid_codec_impl_parse(std::string_view name)
{
    static constexpr named_bit IMPLS[] = {
        {"SW", 1}, {"1", 1}, {"HW", 2}, {"2", 2}, {"PT", 4}, {"4", 4}, {"SW2", 8}, {"8", 8},
    };
    return find_bit(IMPLS, name);
}

const char* vid_codec_bit_to_name(uint32_t bit)
{
    switch (bit) {
        case 1:
            return "H264";
        case 2:
            return "VP8";
        case 4:
            return "VP9";
        case 8:
            return "H265";
        default:
            return nullptr;
    }
}
