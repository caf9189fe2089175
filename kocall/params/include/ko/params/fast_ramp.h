/*
 * Takes all fields from its table; the video stream record embeds them as `fr`.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_fast_ramp_params {
#include <ko/params/fast_ramp.def>
};
