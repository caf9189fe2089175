#pragma once

/// Whether the sound device of a call works. Under the API and the stream mutex.

#include <optional>

#include <ko/system_context.h>
#include <pjmedia/types.h>

/// The device is to start anew.
struct ko_sound_restart {
    int32_t reason = 0;                  ///< as the application is told
    int32_t number = 0;                  ///< 1: the first one of the call
    pjmedia_dir dir = PJMEDIA_DIR_BOTH;  ///< a direction that works goes on
};

/// Once a second of an active call, whose media have run for `active_ms`, and the device for `since_restart_ms`. Less
/// is done to the sound where the device has no time for it.
std::optional<ko_sound_restart> check_sound_device(ko_system_context* context, uint32_t active_ms,
                                                   uint32_t since_restart_ms);
/// Gives the network transport a rest meanwhile, unless one direction goes on.
pj_status_t restart_sound_device(ko_system_context* context, const ko_sound_restart& restart);

/// For the application: what it has stopped isn't checked until it starts it. KO_ECALL_NO_AUDIO_STREAM without a sound
/// port.
pj_status_t stop_sound(ko_system_context* context, bool closes_device);
pj_status_t start_sound(ko_system_context* context, bool opens_device);
