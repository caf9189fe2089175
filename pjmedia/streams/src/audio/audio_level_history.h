#pragma once

/// How loud the last moments were: packets tell the loudest of them.
///
/// Its stream guards it.

#include <span>

#include <pj/types.h>

struct ko_audio_level_history_params;

struct ko_audio_level_history {
    struct entry {
        bool is_speaking = false;
        uint8_t level = 0;  ///< 0 (loudest) to 127 (silence)
        pj_timestamp time;
    };
    std::span<entry> entries;  ///< a ring
    size_t first = 0;
    size_t count = 0;
    uint32_t max_age_ms = 0;
    uint32_t num_lsb_to_zero = 0;  ///< levels are told without so many of their lowest bits
};

pj_status_t ko_audio_level_history_create(pj_pool_t* pool, const ko_audio_level_history_params& params,
                                          ko_audio_level_history** out);
/// PJ_ETOOMANY when it is full.
pj_status_t ko_audio_level_history_add(ko_audio_level_history* history, bool is_speaking, uint8_t level);
/// PJ_ENOTFOUND when there is none.
pj_status_t ko_audio_level_history_get(ko_audio_level_history* history, bool* is_speaking, uint8_t* level);
