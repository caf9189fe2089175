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
