/*
 * Takes all fields from its table; ko_vid_rc_params embeds it as `common_param`.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_vid_codec_params {
#include <ko/params/vid_codec.def>
};
