// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include "audio_pipeline.h"

// clang-format off

// Sound
pj_status_t configure_audio_pipeline_sampling_rates(ko_call_ctx*) { return PJ_SUCCESS; }
