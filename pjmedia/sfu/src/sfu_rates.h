#pragma once

/// At which rates media flow in a group call; see also sfu_bitrate_controller.h.

#include <ko/participant_snapshot.h>

/// Of all video streams that run, in bits per second; 0 for self and for who isn't connected.
uint32_t sfu_get_video_rx_bitrate(const ko_participant_snapshot& peer);
