/// Rates and ratios of the last moments.

#include <pjmedia/utils/sliding_window.h>

#include <algorithm>

#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>

namespace {

/// Slots that must have passed before a rate is worth telling.
constexpr int MIN_SLOTS_FOR_RATE = 8;

pj_timestamp time_or_now(const pj_timestamp* time)
{
    if (time)
        return *time;
    return pj_now();
}

void drop_slot(sliding_window_meter* meter, size_t index)
{
    // The clamp keeps the unsigned total from wrapping below zero.
    meter->total -= std::min(meter->total, meter->slots[index]);
    meter->slots[index] = 0;
}

void drop_slot(sliding_window_ratio* ratio, size_t index)
{
    ratio->total.a -= ratio->slots[index].a;
    ratio->total.b -= ratio->slots[index].b;
    ratio->slots[index] = {};
}

template <class Window>
void reset(Window* window)
{
    // The slot length is the one setting that has to survive the clearing.
    const uint32_t slot_length = window->slot_length;
    *window = {};
    window->slot_length = slot_length;
}

bool is_within_window(const sliding_window& window, const pj_timestamp& time)
{
    // A slot_end of 0 marks a window that has not been used since it was set up or reset.
    if (window.slot_end.u64 == 0)
        return false;
    // Times before the current slot's end count as inside, even old ones, so late values land in
    // the current slot.
    return time.u64 <= window.slot_end.u64 || pj_elapsed_msec_double(&window.slot_end, &time) <
                                                  static_cast<double>(SLIDING_WINDOW_SLOTS) * window.slot_length;
}

/// Makes the slot of `time` the current one and forgets what is older than the window.
template <class Window>
void advance(Window* window, const pj_timestamp& time)
{
    // After a gap of a whole window nothing old is worth keeping, so the window starts afresh.
    // This also bounds the steps of the loop below.
    if (!is_within_window(*window, time)) {
        reset(window);
        window->slot_end = time;
        pj_timestamp_add_msec(&window->slot_end, window->slot_length);
        return;
    }
    while (window->slot_end.u64 < time.u64) {
        window->head = (window->head + 1) % SLIDING_WINDOW_SLOTS;
        // The ring is full once head catches up with tail. The oldest slot is then taken out of
        // the total and emptied before it is reused as the current one.
        if (window->head == window->tail) {
            drop_slot(window, window->tail);
            window->tail = (window->tail + 1) % SLIDING_WINDOW_SLOTS;
        }
        pj_timestamp_add_msec(&window->slot_end, window->slot_length);
    }
}

}  // namespace

void sliding_window_meter_init(sliding_window_meter* meter, uint32_t window_ms)
{
    *meter = {};
    meter->slot_length = window_ms / SLIDING_WINDOW_SLOTS;
}

void sliding_window_meter_reset(sliding_window_meter* meter)
{
    reset(meter);
}

// Returns the index of the slot that took the value.
int sliding_window_meter_add(sliding_window_meter* meter, uint32_t value, const pj_timestamp* time)
{
    advance(meter, time_or_now(time));
    meter->slots[meter->head] += value;
    meter->total += value;
    return meter->head;
}

uint32_t sliding_window_meter_get_rate(sliding_window_meter* meter, const pj_timestamp* time)
{
    const pj_timestamp now = time_or_now(time);
    // Drops expired slots first, so the rate falls even when nothing is added any more.
    advance(meter, now);

    const int passed = (meter->head + SLIDING_WINDOW_SLOTS - meter->tail) % SLIDING_WINDOW_SLOTS;
    if (passed < MIN_SLOTS_FOR_RATE)
        return 0;
    const int64_t left = now.u64 < meter->slot_end.u64 ? pj_elapsed_msec(&now, &meter->slot_end) : 0;
    // Covers the slots from tail to head, less the part of the current one still to come. With
    // slots of 10 ms, 9 passed and 4 ms left, the span is 96 ms, and a total of 96 gives a rate of
    // 1000 per second.
    const int64_t span = int64_t{meter->slot_length} * (passed + 1) - left;
    return span < 1 ? 0 : static_cast<uint32_t>(uint64_t{meter->total} * 1000 / static_cast<uint64_t>(span));
}

pj_status_t sliding_window_ratio_create(pj_pool_t* pool, uint32_t window_ms, sliding_window_ratio** out)
{
    if (!pool || !out)
        return pj_invalid_arg();
    auto* ratio = pj_pool_new<sliding_window_ratio>(pool);
    if (!ratio)
        return PJ_ENOMEM;
    ratio->slot_length = window_ms / SLIDING_WINDOW_SLOTS;
    *out = ratio;
    return PJ_SUCCESS;
}

void sliding_window_ratio_reset(sliding_window_ratio* ratio)
{
    reset(ratio);
}

void sliding_window_ratio_update(sliding_window_ratio* ratio, uint32_t a, uint32_t b, const pj_timestamp* time)
{
    advance(ratio, time_or_now(time));
    ratio->slots[ratio->head].a += a;
    ratio->slots[ratio->head].b += b;
    ratio->total.a += a;
    ratio->total.b += b;
}

float sliding_window_ratio_get(sliding_window_ratio* ratio, const pj_timestamp* time)
{
    // Adding zeros changes no sum but moves the window on, so expired slots leave the totals.
    sliding_window_ratio_update(ratio, 0, 0, time);
    const auto [a, b] = ratio->total;
    // The ratio is b over a: 200 and 5 give 0.025. An empty window gives 0 instead of dividing by
    // zero.
    return a == 0 ? 0.0f : static_cast<float>(b) / static_cast<float>(a);
}
