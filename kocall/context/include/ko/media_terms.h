#pragma once

/// What call messages, the engine and media code say about media, in the numbers that travel.

#include <pj/types.h>

enum ko_media_type : int32_t {
    kMediaTypeNone = 0,
    kMediaTypeAudio = 1,
    kMediaTypeVideo = 2,
};

enum ko_network_medium : int32_t {
    kNetworkMediumCellular = 1,
    kNetworkMediumWifi = 2,
    kNetworkMediumNone = 3,
};

/// Takes any value: peers tell theirs.
constexpr const char* network_medium_name(int32_t medium)
{
    switch (medium) {
        case kNetworkMediumCellular:
            return "Cellular";
        case kNetworkMediumWifi:
            return "Wifi";
        case kNetworkMediumNone:
            return "None";
        default:
            return "Undefined";
    }
}

/// Sampling rates of audio; any combination.
enum ko_audio_rate : uint32_t {
    KO_AUDIO_RATE_8000 = 1,
    KO_AUDIO_RATE_16000 = 2,
    KO_AUDIO_RATE_24000 = 4,
    KO_AUDIO_RATE_48000 = 8,
};

/// Video codecs; any combination.
enum ko_video_codec : uint32_t {
    KO_VIDEO_CODEC_H264 = 1,
    KO_VIDEO_CODEC_VP8 = 2,
    KO_VIDEO_CODEC_VP9 = 4,
    KO_VIDEO_CODEC_H265 = 8,
};
constexpr size_t KO_VIDEO_CODECS = 4;

/// Families of video codecs that a call may use.
enum ko_video_codec_scheme : int32_t {
    kVideoCodecSchemeNone = 0,
    kVideoCodecSchemeH26X = 1,
    kVideoCodecSchemeVPX = 2,
    kVideoCodecSchemeVPXH26X = 3,
};

enum ko_video_parts : uint32_t {
    KO_VIDEO_PART_SENDING = 1,
    KO_VIDEO_PART_RENDERING = 2,
};
constexpr int32_t KO_VIDEO_STREAMS = 2;  ///< the layers of a simulcast; other calls use the first

/// How a device is held.
enum ko_device_orientation : int32_t {
    kDeviceOrientationUnknown = 0,
    kDeviceOrientationPortrait = 1,
    kDeviceOrientationLandscapeLeft = 2,
    kDeviceOrientationPortraitUpsideDown = 3,
    kDeviceOrientationLandscapeRight = 4,
};

/// The server gives each device in a call a number, its pid. This one is none.
constexpr uint16_t KO_NO_PID = 0xFFFF;
