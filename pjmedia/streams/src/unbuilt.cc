// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pjmedia/stream.h>

// clang-format off

// stream.h
pj_status_t update_audio_stream_info(ko_system_context*, participant_media*, uint32_t) { return PJ_SUCCESS; }
