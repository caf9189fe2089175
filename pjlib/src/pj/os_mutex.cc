/// Mutexes, plain and recursive.

#include <pthread.h>

#include <cerrno>

#include <pj/lock.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/sync.h>

#include "pj/object_name.h"

/// A few of these must fit in the small buffer of a caching pool.
struct pj_mutex_t {
    char name[32] = {};
    pthread_mutex_t handle = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
};

struct pj_rwmutex_t {
    char name[32] = {};
    /// Readers come first: a thread may take the read lock again while a writer waits.
    pthread_rwlock_t handle = PTHREAD_RWLOCK_INITIALIZER;
};

namespace {

/// Usable before pj_init() and until the process ends.
pthread_mutex_t library_mutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;

// Pthread calls return their error instead of setting errno, so the number itself is what gets
// translated.
pj_status_t status_of(int error)
{
    return error == 0 ? PJ_SUCCESS : pj_status_from_os(error);
}

}  // namespace

// ---- mutexes ----

pj_status_t pj_mutex_create(pj_pool_t* pool, const char* name, int, pj_mutex_t** out)
{
    // The third parameter, the kind, has no name because it changes nothing: the handle's
    // initializer is a recursive one, so a mutex asked for as simple can also be locked again by
    // its holder.
    if (!pool || !out)
        return pj_invalid_arg();

    // The record lives in the pool, so the pool has to outlast the last use of the mutex.
    auto* mutex = pj_pool_new<pj_mutex_t>(pool);
    if (!mutex)
        return PJ_ENOMEM;
    pj_format_object_name(mutex->name, sizeof mutex->name, name, "mtx%p", mutex);
    *out = mutex;
    return PJ_SUCCESS;
}

pj_status_t pj_mutex_create_simple(pj_pool_t* pool, const char* name, pj_mutex_t** out)
{
    return pj_mutex_create(pool, name, PJ_MUTEX_SIMPLE, out);
}

pj_status_t pj_mutex_create_recursive(pj_pool_t* pool, const char* name, pj_mutex_t** out)
{
    return pj_mutex_create(pool, name, PJ_MUTEX_RECURSE, out);
}

// Blocks while another thread holds the mutex. The holder itself gets it again at once and then
// owes one unlock per lock.
pj_status_t pj_mutex_lock(pj_mutex_t* mutex)
{
    return mutex ? status_of(pthread_mutex_lock(&mutex->handle)) : pj_invalid_arg();
}

pj_status_t pj_mutex_unlock(pj_mutex_t* mutex)
{
    return mutex ? status_of(pthread_mutex_unlock(&mutex->handle)) : pj_invalid_arg();
}

pj_status_t pj_mutex_trylock(pj_mutex_t* mutex)
{
    if (!mutex)
        return pj_invalid_arg();
    const int error = pthread_mutex_trylock(&mutex->handle);
    // A mutex held by another thread gives PJ_EUNKNOWN instead of a translated EBUSY. If the
    // holder itself tries, it succeeds and owes one more unlock.
    return error == EBUSY ? PJ_EUNKNOWN : status_of(error);
}

// Ends the handle, while the record stays in its pool. Nobody may hold the mutex or wait for it by
// then.
pj_status_t pj_mutex_destroy(pj_mutex_t* mutex)
{
    return mutex ? status_of(pthread_mutex_destroy(&mutex->handle)) : pj_invalid_arg();
}

// Takes one lock that the whole process shares. It nests: after two calls, the same thread has to
// leave twice before another gets in.
void pj_enter_critical_section()
{
    pthread_mutex_lock(&library_mutex);
}

void pj_leave_critical_section()
{
    pthread_mutex_unlock(&library_mutex);
}

// ---- readers and one writer ----

pj_status_t pj_rwmutex_create(pj_pool_t* pool, const char* name, pj_rwmutex_t** out)
{
    if (!pool || !out)
        return pj_invalid_arg();

    auto* mutex = pj_pool_new<pj_rwmutex_t>(pool);
    if (!mutex)
        return PJ_ENOMEM;
    pj_format_object_name(mutex->name, sizeof mutex->name, name, "rwm%p", mutex);
    *out = mutex;
    return PJ_SUCCESS;
}

// Several threads may hold this at the same time. A thread that took it twice has to release it
// twice.
pj_status_t pj_rwmutex_lock_read(pj_rwmutex_t* mutex)
{
    return mutex ? status_of(pthread_rwlock_rdlock(&mutex->handle)) : pj_invalid_arg();
}

pj_status_t pj_rwmutex_unlock_read(pj_rwmutex_t* mutex)
{
    return mutex ? status_of(pthread_rwlock_unlock(&mutex->handle)) : pj_invalid_arg();
}

pj_status_t pj_rwmutex_lock_write(pj_rwmutex_t* mutex)
{
    return mutex ? status_of(pthread_rwlock_wrlock(&mutex->handle)) : pj_invalid_arg();
}

// The same pthread call as for readers, since the lock itself knows which way it is held.
pj_status_t pj_rwmutex_unlock_write(pj_rwmutex_t* mutex)
{
    return mutex ? status_of(pthread_rwlock_unlock(&mutex->handle)) : pj_invalid_arg();
}

pj_status_t pj_rwmutex_destroy(pj_rwmutex_t* mutex)
{
    return mutex ? status_of(pthread_rwlock_destroy(&mutex->handle)) : pj_invalid_arg();
}
