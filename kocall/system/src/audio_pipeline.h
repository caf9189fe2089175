#pragma once

/// The sampling rates of the audio device and the conference bridge.

#include <pj/types.h>

struct ko_call_ctx;

/// Chooses both from those that the device has, the peers know and the parameters ask for. PJ_EBUG while the device has
/// told none.
pj_status_t configure_audio_pipeline_sampling_rates(ko_call_ctx* ctx);
