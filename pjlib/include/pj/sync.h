#pragma once

/// Mutexes, events, semaphores and a readers-writer lock.
///
/// Each object lives in the given pool until its destroy operation. Names may hold "%p" for the object's address.

#include <pj/types.h>

struct pj_event_t;
struct pj_sem_t;
struct pj_rwmutex_t;

// ---- mutexes ----

enum pj_mutex_type : int { PJ_MUTEX_SIMPLE = 1, PJ_MUTEX_RECURSE = 2 };

/// Every mutex is recursive, whatever its type.
pj_status_t pj_mutex_create(pj_pool_t* pool, const char* name, int type, pj_mutex_t** out);
pj_status_t pj_mutex_create_simple(pj_pool_t* pool, const char* name, pj_mutex_t** out);
pj_status_t pj_mutex_create_recursive(pj_pool_t* pool, const char* name, pj_mutex_t** out);
pj_status_t pj_mutex_lock(pj_mutex_t* mutex);
pj_status_t pj_mutex_unlock(pj_mutex_t* mutex);
/// PJ_EUNKNOWN when another thread holds it.
pj_status_t pj_mutex_trylock(pj_mutex_t* mutex);
pj_status_t pj_mutex_destroy(pj_mutex_t* mutex);

/// Holds a mutex for a scope.
class pj_mutex_guard {
public:
    explicit pj_mutex_guard(pj_mutex_t* mutex) : mutex_(mutex) { pj_mutex_lock(mutex_); }
    ~pj_mutex_guard() { pj_mutex_unlock(mutex_); }
    pj_mutex_guard(const pj_mutex_guard&) = delete;
    pj_mutex_guard& operator=(const pj_mutex_guard&) = delete;

private:
    pj_mutex_t* mutex_;
};

/// The library-wide mutex.
void pj_enter_critical_section();
void pj_leave_critical_section();

// ---- events ----
//
// Events and semaphores may be destroyed while threads are still on their way out. Whoever is left waiting returns with
// PJ_EGONE.

pj_status_t pj_event_create(pj_pool_t* pool, const char* name, bool manual_reset, bool initially_set, pj_event_t** out);
/// A set that is followed at once by a reset still releases every thread that waits at that moment.
pj_status_t pj_event_set(pj_event_t* event);
pj_status_t pj_event_reset(pj_event_t* event);
pj_status_t pj_event_wait(pj_event_t* event);
/// PJ_ETIMEDOUT when the event was not set in time.
pj_status_t pj_event_timed_wait(pj_event_t* event, uint32_t msec);
pj_status_t pj_event_destroy(pj_event_t* event);

// ---- semaphores ----

pj_status_t pj_sem_create(pj_pool_t* pool, const char* name, uint32_t initial, uint32_t maximum, pj_sem_t** out);
/// Fails at the maximum and changes nothing then.
pj_status_t pj_sem_post(pj_sem_t* sem);
pj_status_t pj_sem_wait(pj_sem_t* sem);
pj_status_t pj_sem_trywait(pj_sem_t* sem);
pj_status_t pj_sem_timed_wait(pj_sem_t* sem, uint32_t msec);
int32_t pj_sem_get_value(const pj_sem_t* sem);
pj_status_t pj_sem_destroy(pj_sem_t* sem);

// ---- readers and one writer ----

pj_status_t pj_rwmutex_create(pj_pool_t* pool, const char* name, pj_rwmutex_t** out);
pj_status_t pj_rwmutex_lock_read(pj_rwmutex_t* mutex);
pj_status_t pj_rwmutex_unlock_read(pj_rwmutex_t* mutex);
pj_status_t pj_rwmutex_lock_write(pj_rwmutex_t* mutex);
pj_status_t pj_rwmutex_unlock_write(pj_rwmutex_t* mutex);
pj_status_t pj_rwmutex_destroy(pj_rwmutex_t* mutex);

/// Holds it for a scope, together with other readers.
class pj_read_guard {
public:
    explicit pj_read_guard(pj_rwmutex_t* mutex) : mutex_(mutex) { pj_rwmutex_lock_read(mutex_); }
    ~pj_read_guard() { pj_rwmutex_unlock_read(mutex_); }
    pj_read_guard(const pj_read_guard&) = delete;
    pj_read_guard& operator=(const pj_read_guard&) = delete;

private:
    pj_rwmutex_t* mutex_;
};

/// Holds it for a scope, alone.
class pj_write_guard {
public:
    explicit pj_write_guard(pj_rwmutex_t* mutex) : mutex_(mutex) { pj_rwmutex_lock_write(mutex_); }
    ~pj_write_guard() { pj_rwmutex_unlock_write(mutex_); }
    pj_write_guard(const pj_write_guard&) = delete;
    pj_write_guard& operator=(const pj_write_guard&) = delete;

private:
    pj_rwmutex_t* mutex_;
};
