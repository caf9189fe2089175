/// How loud the last moments were.

#include "audio_level_history.h"

#include <ko/params/audio_level_history.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>

namespace {

// Index 0 is the oldest entry and count - 1 the newest. The remainder wraps round the end: with 4
// entries and first = 3, index 2 lands in slot 1.
ko_audio_level_history::entry& nth(ko_audio_level_history* history, size_t index)
{
    return history->entries[(history->first + index) % history->entries.size()];
}

void drop_old(ko_audio_level_history* history, pj_timestamp now)
{
    // Entries lie in order of time, so the loop can stop at the first one that is young enough.
    // One that is exactly max_age_ms old stays.
    while (history->count > 0 && pj_elapsed_msec(&nth(history, 0).time, &now) > history->max_age_ms) {
        history->first = (history->first + 1) % history->entries.size();
        history->count--;
    }
}

}  // namespace

pj_status_t ko_audio_level_history_create(pj_pool_t* pool, const ko_audio_level_history_params& params,
                                          ko_audio_level_history** out)
{
    constexpr uint32_t LEVEL_BITS = 7;
    constexpr uint32_t MOST_ENTRIES = 10'000;
    // A capacity of 0 must be refused, since nth() divides by it. Zeroing all seven bits would
    // turn each level into 0, the loudest.
    if (!pool || !out || params.capacity == 0 || params.capacity > MOST_ENTRIES || params.num_lsb_to_zero >= LEVEL_BITS)
        return pj_invalid_arg();
    auto* history = pj_pool_new<ko_audio_level_history>(pool);
    void* entries = pj_pool_calloc(pool, params.capacity, sizeof(ko_audio_level_history::entry));
    if (!history || !entries)
        return PJ_ENOMEM;
    history->entries = {static_cast<ko_audio_level_history::entry*>(entries), params.capacity};
    history->max_age_ms = params.history_duration_ms;
    history->num_lsb_to_zero = params.num_lsb_to_zero;
    *out = history;
    return PJ_SUCCESS;
}

pj_status_t ko_audio_level_history_add(ko_audio_level_history* history, bool is_speaking, uint8_t level)
{
    const pj_timestamp now = pj_now();
    drop_old(history, now);
    // A full ring refuses the new level rather than overwrite the oldest, so to miss none the
    // capacity has to cover the packets of max_age_ms.
    if (history->count == history->entries.size())
        return pj_invalid_arg(PJ_ETOOMANY);
    nth(history, history->count++) = {.is_speaking = is_speaking, .level = level, .time = now};
    return PJ_SUCCESS;
}

// The level loses its lowest bits on the way out, not in the ring: with num_lsb_to_zero = 2, a 31
// is told as 28.
pj_status_t ko_audio_level_history_get(ko_audio_level_history* history, bool* is_speaking, uint8_t* level)
{
    drop_old(history, pj_now());
    if (history->count == 0)
        return PJ_ENOTFOUND;
    const ko_audio_level_history::entry* loudest = &nth(history, 0);
    for (size_t i = 1; i < history->count; i++) {
        // Lower is louder. With <= the newest of equals wins, so is_speaking comes from that one.
        if (nth(history, i).level <= loudest->level)
            loudest = &nth(history, i);
    }
    *is_speaking = loudest->is_speaking;
    *level = static_cast<uint8_t>(loudest->level & 0xFF << history->num_lsb_to_zero);
    return PJ_SUCCESS;
}
