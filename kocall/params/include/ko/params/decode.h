/*
 * Audio decoding settings, all from the table, kept as `decode` for media code.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_audio_decode_params {
#include <ko/params/decode.def>
};
