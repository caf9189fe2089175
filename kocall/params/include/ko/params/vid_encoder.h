/*
 * Video encoder settings; bound_vid_rc_params() caps `min_packets_per_frame` at 16.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_vid_encoder_params {
#include <ko/params/vid_encoder.def>
};
