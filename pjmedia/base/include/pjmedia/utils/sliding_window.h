#pragma once

/// What came in during the last moments: a rate, and the ratio of two counts.
///
/// Both divide their window into ten slots and forget the oldest slot as time goes on. A pause of a whole window starts
/// them anew. They have no lock: their owner's guards them. Where a time may be none, it is the present.

#include <cstddef>
#include <cstdint>

#include <pj/types.h>

constexpr size_t SLIDING_WINDOW_SLOTS = 10;

/// The ring of slots, as both counters have it.
struct sliding_window {
    pj_timestamp slot_end;     ///< end of the current slot; 0 before the first value
    uint32_t slot_length = 0;  ///< in ms
    uint8_t head = 0;          ///< the current slot
    uint8_t tail = 0;          ///< the oldest slot
};

// ---- rate ----

struct sliding_window_meter : sliding_window {
    uint32_t slots[SLIDING_WINDOW_SLOTS] = {};
    uint32_t total = 0;  ///< sum of the slots
};

void sliding_window_meter_init(sliding_window_meter* meter, uint32_t window_ms);
/// Forgets everything but the length of the window.
void sliding_window_meter_reset(sliding_window_meter* meter);
/// Returns the index of the slot that took the value.
int sliding_window_meter_add(sliding_window_meter* meter, uint32_t value, const pj_timestamp* time);
/// Value per second; 0 until eight slots have passed.
uint32_t sliding_window_meter_get_rate(sliding_window_meter* meter, const pj_timestamp* time);

// ---- ratio ----

struct sliding_window_ratio : sliding_window {
    struct counts {
        uint32_t a = 0;
        uint32_t b = 0;
    };
    counts slots[SLIDING_WINDOW_SLOTS];
    counts total;  ///< sum of the slots
};

pj_status_t sliding_window_ratio_create(pj_pool_t* pool, uint32_t window_ms, sliding_window_ratio** out);
/// Forgets everything but the length of the window.
void sliding_window_ratio_reset(sliding_window_ratio* ratio);
void sliding_window_ratio_update(sliding_window_ratio* ratio, uint32_t a, uint32_t b, const pj_timestamp* time);
/// The b of the window divided by its a; 0 without any a.
float sliding_window_ratio_get(sliding_window_ratio* ratio, const pj_timestamp* time);
