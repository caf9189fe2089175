#include <ko/names.h>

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
