/*
 * Takes all fields from its table; ko_vid_rc_params embeds it as `decoder_param`.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_vid_decoder_params {
#include <ko/params/vid_decoder.def>
};
