/// Whether somebody talks.

#include "speaker_detector.h"

#include <pj/pool.h>
#include <pj/status.h>

pj_status_t speaker_detector_create(pj_pool_t* pool, uint16_t frame_ms, uint16_t to_talk_ms, speaker_detector** out)
{
    // The detector lives in the pool's memory, so there is no call to free it. `to_silence_ms`
    // isn't a parameter and keeps its default.
    if (!pool || !out)
        return pj_invalid_arg();
    *out = pj_pool_new<speaker_detector>(pool);
    if (!*out)
        return PJ_ENOMEM;
    (*out)->frame_ms = frame_ms;
    (*out)->to_talk_ms = to_talk_ms;
    return PJ_SUCCESS;
}

// Keeps the two times given at creation; all else, `to_silence_ms` included, goes back to its
// default.
void speaker_detector_reset(speaker_detector* detector)
{
    *detector = {.frame_ms = detector->frame_ms, .to_talk_ms = detector->to_talk_ms};
}

void speaker_detector_update(speaker_detector* detector, bool has_voice, const uint8_t* level)
{
    if (level) {
        (has_voice ? detector->voice_count : detector->silence_count)++;
        uint16_t& smoothed = has_voice ? detector->voice_level : detector->silence_level;
        // A new level weighs a quarter, rounded down: 60 after 127 gives (60 + 381) / 4 = 110.
        smoothed = static_cast<uint16_t>((*level + 3 * smoothed) / 4);
    }

    const bool is_talking = detector->state == SPEAKER_TALKING;
    // One frame that fits the present state wipes out the run, so only an unbroken one can change
    // it.
    if (has_voice == is_talking) {
        detector->run = 0;
        return;
    }
    detector->run++;
    const uint32_t needed_ms = is_talking ? detector->to_silence_ms : detector->to_talk_ms;
    // The time must be exceeded, not just reached: with 20 ms frames and 400 ms, talking ends at
    // the 21st frame. With 0 ms the first voiced frame begins it.
    if (uint32_t{detector->frame_ms} * detector->run > needed_ms) {
        detector->state = is_talking ? SPEAKER_SILENT : SPEAKER_TALKING;
        detector->run = 0;
    }
}

speaker_state speaker_detector_get_state(const speaker_detector* detector)
{
    return detector->state;
}

uint8_t speaker_detector_get_level(const speaker_detector* detector)
{
    return static_cast<uint8_t>(detector->state == SPEAKER_TALKING ? detector->voice_level : detector->silence_level);
}
