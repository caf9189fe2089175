/// Keeps timers in a heap, and runs those that are due.

#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pj/timer.h>

#include <algorithm>
#include <cstdio>
#include <limits>
#include <span>

namespace {

/// So that one poll cannot hold its owner up for long.
constexpr unsigned MOST_CALLBACKS_PER_POLL = 64;

constexpr int32_t NEVER = std::numeric_limits<int32_t>::max();

}  // namespace

/// A binary heap with the earliest entry in slot 0, and the slot of each entry by its timer id.
struct pj_timer_heap_t {
    pj_pool_t* pool = nullptr;
    pj_lock_t* lock = nullptr;  ///< guards everything below, and the times and ids of scheduled entries
    bool lock_owned = false;

    size_t capacity = 0;  ///< of both arrays
    size_t count = 0;
    pj_timer_entry** entries = nullptr;
    int32_t* timer_ids = nullptr;  ///< the entry's slot; for a free id, minus the next free one
    int32_t free_id = 1;           ///< the next to give out; `capacity` when all are taken
};

namespace {

bool is_earlier(const pj_timer_entry* a, const pj_timer_entry* b)
{
    return pj_time_val_less(a->due, b->due);
}

// ---- timer ids ----

int32_t take_id(pj_timer_heap_t* heap)
{
    const int32_t id = heap->free_id;
    heap->free_id = -heap->timer_ids[id];
    return id;
}

void give_id_back(pj_timer_heap_t* heap, int32_t id)
{
    heap->timer_ids[id] = -heap->free_id;
    heap->free_id = id;
}

// ---- slots ----

size_t parent_of(size_t slot)
{
    return (slot - 1) / 2;
}

void put(pj_timer_heap_t* heap, size_t slot, pj_timer_entry* entry)
{
    heap->entries[slot] = entry;
    heap->timer_ids[entry->timer_id.load(std::memory_order_relaxed)] = static_cast<int32_t>(slot);
}

/// Puts the entry into the free slot, or above it as far as it is earlier.
void sift_up(pj_timer_heap_t* heap, size_t slot, pj_timer_entry* entry)
{
    while (slot > 0 && is_earlier(entry, heap->entries[parent_of(slot)])) {
        put(heap, slot, heap->entries[parent_of(slot)]);
        slot = parent_of(slot);
    }
    put(heap, slot, entry);
}

/// Puts the entry into the free slot, or below it as far as others are earlier.
void sift_down(pj_timer_heap_t* heap, size_t slot, pj_timer_entry* entry)
{
    for (size_t child = 2 * slot + 1; child < heap->count; child = 2 * slot + 1) {
        if (child + 1 < heap->count && is_earlier(heap->entries[child + 1], heap->entries[child]))
            ++child;
        if (!is_earlier(heap->entries[child], entry))
            break;
        put(heap, slot, heap->entries[child]);
        slot = child;
    }
    put(heap, slot, entry);
}

void remove_slot(pj_timer_heap_t* heap, size_t slot)
{
    pj_timer_entry* removed = heap->entries[slot];
    give_id_back(heap, removed->timer_id.exchange(-1, std::memory_order_relaxed));

    pj_timer_entry* last = heap->entries[--heap->count];
    if (slot == heap->count)
        return;
    if (slot > 0 && is_earlier(last, heap->entries[parent_of(slot)]))
        sift_up(heap, slot, last);
    else
        sift_down(heap, slot, last);
}

/// Gives the heap arrays of this capacity. When the pool is exhausted it stays as it was.
bool resize(pj_timer_heap_t* heap, size_t capacity)
{
    auto** entries = static_cast<pj_timer_entry**>(pj_pool_calloc(heap->pool, capacity, sizeof(*heap->entries)));
    auto* timer_ids = static_cast<int32_t*>(pj_pool_calloc(heap->pool, capacity, sizeof(*heap->timer_ids)));
    if (!entries || !timer_ids)
        return false;

    std::copy_n(heap->entries, heap->count, entries);
    std::copy_n(heap->timer_ids, heap->capacity, timer_ids);
    // A heap grows when all ids are taken, so `free_id` leads to the new ones already.
    for (size_t id = heap->capacity; id < capacity; ++id)
        timer_ids[id] = -static_cast<int32_t>(id + 1);
    heap->entries = entries;
    heap->timer_ids = timer_ids;
    heap->capacity = capacity;
    return true;
}

// ---- polling ----

/// Runs the callback of the earliest timer when it is due.
bool run_earliest(pj_timer_heap_t* heap, const pj_time_val& now)
{
    pj_timer_entry* entry = nullptr;
    pj_timer_callback callback = nullptr;
    int32_t reserved_id = 0;
    {
        pj_lock_guard guard(heap->lock);
        if (heap->count == 0 || pj_time_val_less(now, heap->entries[0]->due))
            return false;
        entry = heap->entries[0];
        callback = entry->callback;
        remove_slot(heap, 0);
        // Its id is not given out again while the callback runs.
        reserved_id = take_id(heap);
    }
    if (callback)
        callback(heap, entry);  // which may free the entry

    pj_lock_guard guard(heap->lock);
    give_id_back(heap, reserved_id);
    return true;
}

pj_time_val time_to(const pj_time_val& due)
{
    pj_time_val now;
    pj_gettickcount(&now);
    pj_time_val delay = {due.sec - now.sec, due.msec - now.msec};
    pj_time_val_normalize(&delay);
    return delay.sec < 0 || delay.msec < 0 ? pj_time_val{} : delay;
}

pj_time_val time_to_earliest(pj_timer_heap_t* heap)
{
    pj_time_val due;
    return pj_timer_heap_earliest_time(heap, &due) == PJ_SUCCESS ? time_to(due) : pj_time_val{NEVER, NEVER};
}

}  // namespace

pj_timer_entry* pj_timer_entry_init(pj_timer_entry* entry, int32_t id, void* user_data, pj_timer_callback callback)
{
    entry->user_data = user_data;
    entry->id = id;
    entry->callback = callback;
    entry->timer_id.store(-1, std::memory_order_relaxed);
    return entry;
}

pj_status_t pj_timer_heap_create(pj_pool_t* pool, size_t count, pj_timer_heap_t** out)
{
    if (!pool || !out)
        return pj_invalid_arg();
    auto* heap = pj_pool_new<pj_timer_heap_t>(pool);
    if (!heap)
        return PJ_ENOMEM;
    heap->pool = pool;
    if (!resize(heap, count + 2))
        return PJ_ENOMEM;
    *out = heap;
    return PJ_SUCCESS;
}

void pj_timer_heap_destroy(pj_timer_heap_t* heap)
{
    pj_timer_heap_set_lock(heap, nullptr, false);
}

void pj_timer_heap_set_lock(pj_timer_heap_t* heap, pj_lock_t* lock, bool owned)
{
    if (heap->lock && heap->lock_owned)
        pj_lock_destroy(heap->lock);
    heap->lock = lock;
    heap->lock_owned = owned;
}

pj_status_t pj_timer_heap_schedule(pj_timer_heap_t* heap, pj_timer_entry* entry, const pj_time_val* delay,
                                   const std::source_location& starter)
{
    if (!heap || !entry || !delay || !entry->callback)
        return pj_invalid_arg();
    pj_time_val due;
    pj_gettickcount(&due);
    due.sec += delay->sec;
    due.msec += delay->msec;
    pj_time_val_normalize(&due);

    pj_lock_guard guard(heap->lock);
    if (pj_timer_entry_running(entry))
        return pj_invalid_arg(PJ_EINVALIDOP);
    // Running callbacks hold ids too, so these run out before the slots do.
    if (static_cast<size_t>(heap->free_id) == heap->capacity && !resize(heap, 2 * heap->capacity))
        return PJ_ENOMEM;
    entry->timer_id.store(take_id(heap), std::memory_order_relaxed);
    entry->due = due;
    entry->starter = starter;
    sift_up(heap, heap->count++, entry);
    return PJ_SUCCESS;
}

int pj_timer_heap_cancel(pj_timer_heap_t* heap, pj_timer_entry* entry)
{
    if (!heap || !entry)
        return pj_invalid_arg();
    pj_lock_guard guard(heap->lock);
    const int32_t id = entry->timer_id.load(std::memory_order_relaxed);
    const int32_t slot = id >= 0 && static_cast<size_t>(id) < heap->capacity ? heap->timer_ids[id] : -1;
    if (slot < 0 || heap->entries[slot] != entry) {
        entry->timer_id.store(-1, std::memory_order_relaxed);
        return 0;
    }
    remove_slot(heap, static_cast<size_t>(slot));
    return 1;
}

unsigned pj_timer_heap_poll(pj_timer_heap_t* heap, pj_time_val* next_delay)
{
    if (!heap) {
        pj_invalid_arg();
        return 0;
    }
    pj_time_val now;
    pj_gettickcount(&now);
    unsigned count = 0;
    while (count < MOST_CALLBACKS_PER_POLL && run_earliest(heap, now))
        ++count;
    if (next_delay)
        *next_delay = time_to_earliest(heap);
    return count;
}

pj_status_t pj_timer_heap_earliest_time(pj_timer_heap_t* heap, pj_time_val* due)
{
    if (!heap || !due)
        return pj_invalid_arg();
    pj_lock_guard guard(heap->lock);
    if (heap->count == 0)
        return PJ_ENOTFOUND;
    *due = heap->entries[0]->due;
    return PJ_SUCCESS;
}

size_t pj_timer_heap_count(pj_timer_heap_t* heap)
{
    pj_lock_guard guard(heap->lock);
    return heap->count;
}

void pj_timer_heap_describe(pj_timer_heap_t* heap, char* out, size_t size)
{
    pj_lock_guard guard(heap->lock);
    std::fill_n(out, std::min<size_t>(size, 1), '\0');
    for (const pj_timer_entry* entry : std::span(heap->entries, heap->count)) {
        const pj_time_val left = time_to(entry->due);
        const int length = std::snprintf(out, size, "timer %d in %d.%03d s, from %s\n", entry->id, left.sec, left.msec,
                                         entry->starter.function_name());
        if (length < 0 || static_cast<size_t>(length) >= size)
            return;
        out += length;
        size -= static_cast<size_t>(length);
    }
}
