#pragma once

/// States that several rooms share, and their names in log lines.

#include <pj/types.h>

/// Video state of a participant, as call messages carry it.
enum ko_video_state : int32_t {
#define KO_VIDEO_STATE(value, name) name = value,
#include <ko/video_states.def>
#undef KO_VIDEO_STATE
};

enum ko_audio_route : int32_t {
    KO_AUDIO_ROUTE_SPEAKER = 1,
    KO_AUDIO_ROUTE_EARPIECE = 2,
    KO_AUDIO_ROUTE_BLUETOOTH = 3,
    KO_AUDIO_ROUTE_HEADSET = 4,
};

/// Both take any value: states also come from peers.
const char* ko_video_state_name(int32_t state);
const char* ko_audio_route_name(int32_t route);

// ---- video codecs, by the bits that stand for them: 1 H.264, 2 VP8, 4 VP9, 8 H.265 ----

/// Reads a name in any case, or the number of a bit; 0 for anything else.
uint32_t vid_codec_name_parse(std::string_view name);
/// The same for the implementations of a codec: 1 "SW", 2 "HW", 4 "PT", 8 "SW2".
uint32_t vid_codec_impl_parse(std::string_view name);
/// None for what is not a codec's bit.
const char* vid_codec_bit_to_name(uint32_t bit);
