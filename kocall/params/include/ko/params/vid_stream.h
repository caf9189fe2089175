/*
 * Video stream settings; bound_vid_rc_params() caps `vid_strm_max_packet_count` at 2000.
 */
#pragma once

#include <ko/params/fast_ramp.h>
#include <ko/params/fields.h>

struct ko_vid_stream_params {
    ko_fast_ramp_params fr;
#include <ko/params/vid_stream.def>
};
