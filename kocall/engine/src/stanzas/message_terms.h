#pragma once

/// Numbers and texts of messages that are both written and read.

#include <string_view>

#include <ko/media_terms.h>

struct audio_rate {
    int32_t hz;
    ko_audio_rate bit;
};
inline constexpr audio_rate AUDIO_RATES[] = {
    {48000, KO_AUDIO_RATE_48000},
    {24000, KO_AUDIO_RATE_24000},
    {16000, KO_AUDIO_RATE_16000},
    {8000, KO_AUDIO_RATE_8000},
};

/// By ko_video_codec_scheme.
inline constexpr std::string_view VIDEO_CODEC_SCHEME_TEXTS[] = {"", "h.264", "vp8", "vp8/h.264"};
