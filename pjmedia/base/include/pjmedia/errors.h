#pragma once

/// Status codes of the media rooms.

#include <pj/status.h>

enum : pj_status_t {
#define PJMEDIA_STATUS(code, name, text) name = code,
#include <pjmedia/status_codes.def>
#undef PJMEDIA_STATUS

    // What video codecs tell the streams that use them; these have no texts.

    PJMEDIA_CODEC_ENOOUTPUT = 220089,         ///< nothing came out, and nothing went wrong
    PJMEDIA_CODEC_EENCCREATE = 220090,        ///< the encoder could not be made
    PJMEDIA_CODEC_EDECCREATE = 220091,        ///< the decoder could not be made
    PJMEDIA_CODEC_EENCFATAL = 220092,         ///< the encoder can't go on
    PJMEDIA_CODEC_EDECFATAL = 220093,         ///< the decoder can't go on
    PJMEDIA_CODEC_EDECLOST = 220094,          ///< the decoder goes on from the next key frame
    PJMEDIA_CODEC_EDECSTARTING = 220095,      ///< the decoder has not had a key frame yet
    PJMEDIA_CODEC_EHASHMISMATCH = 220097,     ///< the picture is not the one that was encoded
    PJMEDIA_CODEC_SWITCH_KF_NEEDED = 220098,  ///< the switch to another decoder needs a key frame
};

/// First status of the media rooms' space.
constexpr pj_status_t PJMEDIA_ERRNO_START = 220000;
/// The text of a status of that space, for pj_register_strerror().
pj_str_t pjmedia_strerror(pj_status_t status, char* buffer, size_t size);

/// First status of the errors of the SRTP library: the status is this plus the library's own.
constexpr pj_status_t PJMEDIA_SRTP_ERRNO_START = 259799;
