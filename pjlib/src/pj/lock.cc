/// Locks of several kinds behind one face.

#include <pj/lock.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/sync.h>

namespace {

// Gives the mutex functions the signature that the table in pj_lock_t needs. The object has to be
// the pj_mutex_t that create_mutex_lock stored.
template <pj_status_t (*operation)(pj_mutex_t*)>
pj_status_t on_mutex(void* object)
{
    return operation(static_cast<pj_mutex_t*>(object));
}

pj_status_t do_nothing(void*)
{
    return PJ_SUCCESS;
}

// Shared by all null locks. It has no state and its destroy does nothing, so it can be handed out
// again after any number of destroys.
pj_lock_t null_lock = {nullptr, do_nothing, do_nothing, do_nothing, do_nothing};

pj_status_t create_mutex_lock(pj_pool_t* pool, const char* name, int type, pj_lock_t** out)
{
    if (!pool || !out)
        return pj_invalid_arg();

    auto* lock = pj_pool_new<pj_lock_t>(pool);
    if (!lock)
        return PJ_ENOMEM;
    pj_mutex_t* mutex = nullptr;
    // When this fails, *out stays untouched and the lock's memory stays with the pool.
    const pj_status_t status = pj_mutex_create(pool, name, type, &mutex);
    if (status != PJ_SUCCESS)
        return status;
    *lock = {mutex, on_mutex<pj_mutex_lock>, on_mutex<pj_mutex_trylock>, on_mutex<pj_mutex_unlock>,
             on_mutex<pj_mutex_destroy>};
    *out = lock;
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t pj_lock_create_simple_mutex(pj_pool_t* pool, const char* name, pj_lock_t** out)
{
    return create_mutex_lock(pool, name, PJ_MUTEX_SIMPLE, out);
}

pj_status_t pj_lock_create_recursive_mutex(pj_pool_t* pool, const char* name, pj_lock_t** out)
{
    return create_mutex_lock(pool, name, PJ_MUTEX_RECURSE, out);
}

// Needs neither pool nor name, so both may be null.
pj_status_t pj_lock_create_null_mutex(pj_pool_t*, const char*, pj_lock_t** out)
{
    if (!out)
        return pj_invalid_arg();
    *out = &null_lock;
    return PJ_SUCCESS;
}

pj_status_t pj_lock_acquire(pj_lock_t* lock)
{
    return lock ? lock->acquire(lock->object) : pj_invalid_arg();
}

pj_status_t pj_lock_tryacquire(pj_lock_t* lock)
{
    return lock ? lock->tryacquire(lock->object) : pj_invalid_arg();
}

pj_status_t pj_lock_release(pj_lock_t* lock)
{
    return lock ? lock->release(lock->object) : pj_invalid_arg();
}

// Ends only the object behind the lock. The pj_lock_t itself is left alone, as its memory came
// from the pool or is the static null_lock.
pj_status_t pj_lock_destroy(pj_lock_t* lock)
{
    return lock ? lock->destroy(lock->object) : pj_invalid_arg();
}
