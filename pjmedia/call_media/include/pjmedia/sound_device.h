#pragma once

/// The sound device of a call, and its conference bridge. Under the stream mutex.

#include <span>

#include <ko/system_context.h>

/// What the device can do, in Hz; the better rates come last. PJ_ENOTSUP when none is usable.
pj_status_t set_audio_device_rates(ko_system_context* context, std::span<const int32_t> rates);
/// Chooses the rates of device and bridge from those that the device has, the peers know and the parameters ask for.
/// PJ_EBUG while the device has told none.
pj_status_t configure_audio_pipeline_sampling_rates(ko_system_context* context);

/// Makes the conference bridge and opens the sound device, unless that was done. KO_ECALL_NOT_ACTIVE when the
/// application ended the call inside an event: ask a ko_call_watch.
pj_status_t setup_audio_device(ko_system_context* context);
/// Other parameters for the voice came into use: the running device follows. PJ_EBUG when there is none.
pj_status_t update_ec_settings(ko_system_context* context);
