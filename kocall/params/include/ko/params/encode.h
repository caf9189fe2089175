/*
 * Audio encoding settings; filling raises positive values of `bitrate` and `min_bitrate` to at
 * least 6000.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_audio_encode_params {
#include <ko/params/encode.def>
};
