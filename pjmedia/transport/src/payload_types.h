#pragma once

/// The engine's own RTP payload types, by which the transport tells sound from pictures.

#include <cstdint>

constexpr uint8_t KO_VIDEO_FEC_PAYLOAD = 103;
constexpr uint8_t KO_AUDIO_FEC_PAYLOAD = 124;

/// Error correction is among them.
constexpr bool is_video_payload(uint8_t payload_type)
{
    return payload_type >= 95 && payload_type <= 105;
}
constexpr bool is_audio_payload(uint8_t payload_type)
{
    return payload_type >= 120 && payload_type <= 125;
}
