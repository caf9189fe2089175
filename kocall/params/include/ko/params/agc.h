/*
 * Gain control settings; filling turns a `use_webrtc_m89` of 1 back to 0.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_agc_params {
#include <ko/params/agc.def>
};
