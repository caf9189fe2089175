#pragma once

/// One-shot timers in order of their due time.
///
/// A heap has no thread: its owner polls it, and the poll runs the callbacks of the due timers on the polling thread,
/// outside the heap's lock. With a lock, timers may be scheduled, cancelled and polled from different threads.

#include <atomic>
#include <source_location>

#include <pj/lock.h>
#include <pj/types.h>

struct pj_timer_heap_t;
struct pj_timer_entry;

using pj_timer_callback = void (*)(pj_timer_heap_t* heap, pj_timer_entry* entry);

/// A timer. It belongs to its user, usually as part of a record, and must live while it is scheduled.
struct pj_timer_entry {
    void* user_data = nullptr;
    int32_t id = 0;  ///< the user's tag
    pj_timer_callback callback = nullptr;

    std::atomic<int32_t> timer_id{-1};  ///< the heap's id, 1 or more, while scheduled
    pj_time_val due;                    ///< in the time of pj_gettickcount()
    std::source_location starter;       ///< who scheduled it last
};

pj_timer_entry* pj_timer_entry_init(pj_timer_entry* entry, int32_t id, void* user_data, pj_timer_callback callback);

/// True while the entry is scheduled. It no longer is when its callback runs.
inline bool pj_timer_entry_running(const pj_timer_entry* entry)
{
    return entry->timer_id.load(std::memory_order_relaxed) > 0;
}

/// Makes a heap with room for `count` timers and one polling thread. When that is not enough, the thread that schedules
/// takes more memory from the pool, which has no lock.
pj_status_t pj_timer_heap_create(pj_pool_t* pool, size_t count, pj_timer_heap_t** out);
/// Frees the lock when the heap owns it. The heap itself goes with its pool.
void pj_timer_heap_destroy(pj_timer_heap_t* heap);
/// Without a lock, one thread does everything. An owned lock is destroyed with the heap, or when it is replaced.
void pj_timer_heap_set_lock(pj_timer_heap_t* heap, pj_lock_t* lock, bool owned);

/// Lets the entry's callback run once, `delay` from now. PJ_EINVALIDOP when the entry is scheduled already.
pj_status_t pj_timer_heap_schedule(pj_timer_heap_t* heap, pj_timer_entry* entry, const pj_time_val* delay,
                                   const std::source_location& starter = std::source_location::current());
/// 1 when the entry was scheduled and no longer is, else 0. It does not wait for a callback that runs already.
int pj_timer_heap_cancel(pj_timer_heap_t* heap, pj_timer_entry* entry);

/// Runs the callbacks of at most 64 due timers and returns their number. `next_delay`, when given, receives the time to
/// the next timer, or {INT32_MAX, INT32_MAX} when there is none.
unsigned pj_timer_heap_poll(pj_timer_heap_t* heap, pj_time_val* next_delay);

/// PJ_ENOTFOUND when nothing is scheduled.
pj_status_t pj_timer_heap_earliest_time(pj_timer_heap_t* heap, pj_time_val* due);
size_t pj_timer_heap_count(pj_timer_heap_t* heap);
/// Writes a line for each scheduled timer: the time that it has left, and who started it. As many as there is room for.
void pj_timer_heap_describe(pj_timer_heap_t* heap, char* out, size_t size);
