#pragma once

#include <cstdint>

/// Why a video stream is paused; any combination.
enum vid_pause_type : uint32_t {
    kVidPauseTypeCall = 0x1,          ///< the participant's video as a whole, and tear-down
    kVidPauseTypeChannel = 0x2,       ///< the stream pauses one of its own directions
    kVidPauseTypeScheduling = 0x4,    ///< nobody is to get this stream now
    kVidPauseTypeSubscription = 0x8,  ///< the peer's video is not wanted
};
