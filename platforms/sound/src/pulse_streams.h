/*
 * Declares how to open a speaker or microphone of the sound server: on success *out holds a client
 * that is silent until its start(), and on failure *out is left as it was.
 */
#pragma once

/// Open microphones and speakers of the sound server.

#include <memory>
#include <string>

#include <ko/sound_system.h>

#include "pulse_connection.h"

device_error open_pulse_playback(std::shared_ptr<pulse_connection> connection, const std::string& id,
                                 const audio_format& format, sound_system::event_callback on_event,
                                 std::unique_ptr<audio_render_client>* out);
device_error open_pulse_record(std::shared_ptr<pulse_connection> connection, const std::string& id,
                               const audio_format& format, sound_system::event_callback on_event,
                               std::unique_ptr<audio_capture_client>* out);
