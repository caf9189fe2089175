#pragma once

/// Tells from the voice in single frames whether somebody talks.
///
/// Its stream guards it. Levels are 0 (loudest) to 127 (silence).

#include <pj/types.h>

enum speaker_state : int32_t {
    SPEAKER_TALKING = 0,
    SPEAKER_SILENT = 1,
    SPEAKER_MUTED = 2,  ///< only the stream says so: silence goes out in place of the sound
};

struct speaker_detector {
    uint16_t frame_ms = 0;
    uint16_t to_silence_ms = 400;  ///< without voice, until talking ends
    uint16_t to_talk_ms = 0;       ///< of voice, until it begins

    uint32_t voice_count = 0;  ///< frames with a level
    uint32_t silence_count = 0;
    uint16_t voice_level = 0;  ///< smoothed
    uint16_t silence_level = 127;
    speaker_state state = SPEAKER_SILENT;
    uint16_t run = 0;  ///< frames in a row that speak for the other state
};

pj_status_t speaker_detector_create(pj_pool_t* pool, uint16_t frame_ms, uint16_t to_talk_ms, speaker_detector** out);
void speaker_detector_reset(speaker_detector* detector);
/// The level may be none.
void speaker_detector_update(speaker_detector* detector, bool has_voice, const uint8_t* level);
speaker_state speaker_detector_get_state(const speaker_detector* detector);
uint8_t speaker_detector_get_level(const speaker_detector* detector);
