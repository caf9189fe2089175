#pragma once

#include <cstdint>

/// Why a video stream is paused; any combination. `video_pauses.cc` pauses for the call, `quality_manager.cc` its
/// channel, `stream_scheduling.cc` for scheduling.
enum vid_pause_type : uint32_t {
    kVidPauseTypeCall = 0x1,          ///< the camera is off, a phone call came in, or the network starts anew
    kVidPauseTypeChannel = 0x2,       ///< the network can't carry the own pictures
    kVidPauseTypeScheduling = 0x4,    ///< nobody is to get this own stream now
    kVidPauseTypeSubscription = 0x8,  ///< the peer's video is not wanted
};
