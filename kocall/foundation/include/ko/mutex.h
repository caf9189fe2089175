#pragma once

/// Mutexes that know their place in the order in which threads may take them.
///
/// A mutex created with a priority owns that slot of a process-wide table. A thread takes slotted mutexes in ascending
/// order, releases them in descending order, and releases only what it holds. What breaks this is logged, with the
/// owners of all slots, and recorded as the process's first error (ko/os.h).
///
/// A report never costs a caller its protection: the lock is taken, or released, all the same. Only an unlock by a
/// thread that does not hold the mutex leaves it alone.

#include <initializer_list>

#include <pj/sync.h>

struct PJ_MUTEX_TYPE ko_mutex;

/// The slots, in locking order.
enum ko_mutex_priority : int32_t {
    KO_MUTEX_UNORDERED = -1,  ///< no slot: never tested
    KO_MUTEX_API = 0,
    KO_MUTEX_STREAM = 1,
    KO_MUTEX_CONFERENCE = 2,
    KO_MUTEX_TRANSPORT_RX = 3,
    KO_MUTEX_TRANSPORT_LIST = 4,
    KO_MUTEX_TRANSPORT_RELAY_API = 5,
    KO_MUTEX_TRANSPORT_RELAY_CONTEXT = 6,
    KO_MUTEX_CALL_INFO = 7,
    KO_MUTEX_TRANSPORT_ALT_NETWORK = 8,
};
constexpr int32_t KO_MUTEX_SLOTS = 9;

/// Creates a mutex in the pool. When its slot is taken already, or above the last one, it is handed out unordered.
/// `type` is a pj_mutex_type: a simple mutex reports when its holder takes it again.
pj_status_t ko_mutex_create(pj_pool_t* pool, const char* name, int type, int32_t priority, ko_mutex** out);
pj_status_t ko_mutex_create_simple(pj_pool_t* pool, const char* name, int32_t priority, ko_mutex** out);
pj_status_t ko_mutex_create_recursive(pj_pool_t* pool, const char* name, int32_t priority, ko_mutex** out);
/// Frees the slot too, so it comes before the release of the pool.
pj_status_t ko_mutex_destroy(ko_mutex* mutex);

/// PJ_SUCCESS means that the caller holds the mutex, also when the lock was reported.
pj_status_t ko_mutex_lock(ko_mutex* mutex);
/// Doesn't wait. PJ_EUNKNOWN when another thread holds it.
pj_status_t ko_mutex_trylock(ko_mutex* mutex);
/// Releases one level. PJ_EBUG when the caller does not hold the mutex; PJ_SUCCESS also when the unlock was reported.
pj_status_t ko_mutex_unlock(ko_mutex* mutex);

/// Gives the mutex up completely, for the time of a blocking call, and tells how often it was locked. PJ_EBUG when the
/// caller does not hold it.
pj_status_t ko_mutex_unlock_all(ko_mutex* mutex, int32_t* depth);
/// Takes it back to that depth.
pj_status_t ko_mutex_lock_n(ko_mutex* mutex, int32_t depth);

/// Whether the calling thread holds it. Holders of unordered mutexes are not known.
bool ko_mutex_is_held(const ko_mutex* mutex);
/// True when the calling thread holds one of the mutexes; otherwise that is reported.
bool ko_mutex_assert_locked(std::initializer_list<const ko_mutex*> mutexes);

/// For tear-down: releases all levels that the calling thread still holds, reports them and returns false. True when
/// there was nothing to release.
bool ko_mutex_release_if_held(ko_mutex* mutex);

/// Logs who holds which slot.
void ko_mutex_dump_owners();

/// Holds a mutex for a scope.
class PJ_GUARD_TYPE ko_mutex_guard {
public:
    explicit ko_mutex_guard(ko_mutex* mutex) PJ_LOCKS(mutex) : mutex_(mutex) { ko_mutex_lock(mutex_); }
    ~ko_mutex_guard() PJ_UNLOCKS { ko_mutex_unlock(mutex_); }
    ko_mutex_guard(const ko_mutex_guard&) = delete;
    ko_mutex_guard& operator=(const ko_mutex_guard&) = delete;

private:
    ko_mutex* mutex_;
};
