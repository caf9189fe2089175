#pragma once

/// Mutexes, events, semaphores and a readers-writer lock, and how a value or a function tells under which lock it is
/// used.
///
/// Each object lives in the given pool until its destroy operation. Names may hold "%p" for the object's address.

#include <pj/types.h>

// ---- the rules of locks, which clang checks (./dev locks) and other compilers skip ----

#ifdef __clang__
#define PJ_LOCK_RULE(...) __attribute__((__VA_ARGS__))
#else
#define PJ_LOCK_RULE(...)
#endif

/// After a value's name: it is read and written under that mutex.
#define PJ_GUARDED_BY(mutex) PJ_LOCK_RULE(guarded_by(mutex))
/// After the parameters of a function: whoever calls it holds these mutexes.
#define PJ_UNDER(...) PJ_LOCK_RULE(exclusive_locks_required(__VA_ARGS__))
/// After the parameters of a function that isn't checked: it has the object to itself, or is given what it locks.
#define PJ_UNCHECKED PJ_LOCK_RULE(no_thread_safety_analysis)

// For mutexes and their guards. Only guards tell the check what is held: a mutex given up for a moment by hand counts
// as held.
#define PJ_MUTEX_TYPE           PJ_LOCK_RULE(capability("mutex"))
#define PJ_GUARD_TYPE           PJ_LOCK_RULE(scoped_lockable)
#define PJ_LOCKS(mutex)         PJ_LOCK_RULE(acquire_capability(mutex))
#define PJ_LOCKS_TO_READ(mutex) PJ_LOCK_RULE(acquire_shared_capability(mutex))
#define PJ_UNLOCKS              PJ_LOCK_RULE(release_generic_capability())

struct pj_event_t;
struct pj_sem_t;
struct PJ_MUTEX_TYPE pj_mutex_t;
struct PJ_MUTEX_TYPE pj_rwmutex_t;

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
class PJ_GUARD_TYPE pj_mutex_guard {
public:
    explicit pj_mutex_guard(pj_mutex_t* mutex) PJ_LOCKS(mutex) : mutex_(mutex) { pj_mutex_lock(mutex_); }
    ~pj_mutex_guard() PJ_UNLOCKS { pj_mutex_unlock(mutex_); }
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
class PJ_GUARD_TYPE pj_read_guard {
public:
    explicit pj_read_guard(pj_rwmutex_t* mutex) PJ_LOCKS_TO_READ(mutex) : mutex_(mutex)
    {
        pj_rwmutex_lock_read(mutex_);
    }
    ~pj_read_guard() PJ_UNLOCKS { pj_rwmutex_unlock_read(mutex_); }
    pj_read_guard(const pj_read_guard&) = delete;
    pj_read_guard& operator=(const pj_read_guard&) = delete;

private:
    pj_rwmutex_t* mutex_;
};

/// Holds it for a scope, alone.
class PJ_GUARD_TYPE pj_write_guard {
public:
    explicit pj_write_guard(pj_rwmutex_t* mutex) PJ_LOCKS(mutex) : mutex_(mutex) { pj_rwmutex_lock_write(mutex_); }
    ~pj_write_guard() PJ_UNLOCKS { pj_rwmutex_unlock_write(mutex_); }
    pj_write_guard(const pj_write_guard&) = delete;
    pj_write_guard& operator=(const pj_write_guard&) = delete;

private:
    pj_rwmutex_t* mutex_;
};
