// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pjmedia/audio_health.h>

// clang-format off

// audio_health.h
void ko_freeze_counts(ko_audio_health*, const int16_t*, size_t) {}
