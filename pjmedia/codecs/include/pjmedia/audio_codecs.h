#pragma once

/// The set of audio codecs, registered when the engine starts.

#include <pjmedia/codec.h>

struct pjmedia_endpt;

struct pjmedia_audio_codec_config {
    int32_t ptime = 30;  ///< ms; 20 or 30
};
/// No configuration: the default one.
pj_status_t pjmedia_audio_codecs_init(pjmedia_endpt* endpoint, const pjmedia_audio_codec_config* config);

/// Opus, which is the whole set.
pj_status_t pjmedia_codec_opus_init(pjmedia_endpt* endpoint);
/// Whether it can encode frames of this length.
constexpr bool pjmedia_codec_opus_has_frame_length(uint32_t msec)
{
    return msec == 10 || (msec > 0 && msec <= 120 && msec % 20 == 0);
}
/// What takes the place of a length that it doesn't have.
constexpr uint16_t pjmedia_codec_opus_usable_frame_length(uint16_t msec)
{
    return pjmedia_codec_opus_has_frame_length(msec) ? msec : 60;
}
