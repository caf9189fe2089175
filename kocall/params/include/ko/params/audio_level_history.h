/*
 * Takes all fields from its table, for `audio_level_history_param` of the media record.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_audio_level_history_params {
#include <ko/params/audio_level_history.def>
};
