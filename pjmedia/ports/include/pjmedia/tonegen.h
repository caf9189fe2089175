#pragma once

/// The tone generator: a port that plays a queue of tones.

#include <pj/types.h>

struct pjmedia_port;

struct pjmedia_tone_desc {
    int16_t frequency_1 = 0;  ///< Hz
    int16_t frequency_2 = 0;  ///< Hz; 0: a single tone
    int16_t on_ms = 0;
    int16_t off_ms = 0;  ///< silence behind it
    int16_t volume = 0;  ///< amplitude; 0: the generator's own
};

/// Any combination.
enum pjmedia_tonegen_options : uint32_t {
    PJMEDIA_TONEGEN_LOOP = 1,
    PJMEDIA_TONEGEN_NO_LOCK = 2,   ///< of the generator: one thread uses it
    PJMEDIA_TONEGEN_MULTIPLY = 4,  ///< one frequency modulates the other; else they are added
};

struct pjmedia_tonegen_setting {
    const char* name = nullptr;
    uint32_t clock_rate = 0;
    uint32_t channel_count = 1;      ///< 1 or 2
    uint32_t samples_per_frame = 0;  ///< of all channels
    uint32_t bits_per_sample = 16;
    uint32_t options = 0;
};
pj_status_t pjmedia_tonegen_create(pj_pool_t* pool, const pjmedia_tonegen_setting& setting, pjmedia_port** out);
/// Adds the tones to the queue, which has room for 32. `options` hold for the whole queue.
pj_status_t pjmedia_tonegen_play(pjmedia_port* port, const pjmedia_tone_desc* tones, size_t count, uint32_t options);
/// Empties the queue.
pj_status_t pjmedia_tonegen_rewind(pjmedia_port* port);

/// What callers hear in a country while the phone rings.
struct tonegen_ringback_entry {
    const char* calling_code = "";
    int16_t frequency_1 = 0;  ///< Hz
    int16_t frequency_2 = 0;
    uint16_t duration_count = 0;
    int16_t durations_ms[8] = {};  ///< on and off by turns
    bool is_modulated = false;     ///< one frequency modulates the other
};
/// By the first digits of the number; that of calling code 1 when no other fits.
const tonegen_ringback_entry& tonegen_ringback_lookup(std::string_view number);
