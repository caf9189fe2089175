#pragma once

/// A lock whose kind its user does not know: a mutex, or nothing at all.

#include <pj/types.h>

struct pj_lock_t {
    void* object = nullptr;
    pj_status_t (*acquire)(void* object) = nullptr;
    pj_status_t (*tryacquire)(void* object) = nullptr;
    pj_status_t (*release)(void* object) = nullptr;
    pj_status_t (*destroy)(void* object) = nullptr;
};

pj_status_t pj_lock_create_simple_mutex(pj_pool_t* pool, const char* name, pj_lock_t** out);
pj_status_t pj_lock_create_recursive_mutex(pj_pool_t* pool, const char* name, pj_lock_t** out);
/// The shared lock that locks nothing.
pj_status_t pj_lock_create_null_mutex(pj_pool_t* pool, const char* name, pj_lock_t** out);

pj_status_t pj_lock_acquire(pj_lock_t* lock);
pj_status_t pj_lock_tryacquire(pj_lock_t* lock);
pj_status_t pj_lock_release(pj_lock_t* lock);
pj_status_t pj_lock_destroy(pj_lock_t* lock);

/// Holds a lock for a scope. Without a lock it does nothing.
class pj_lock_guard {
public:
    explicit pj_lock_guard(pj_lock_t* lock) : lock_(lock)
    {
        if (lock_)
            pj_lock_acquire(lock_);
    }
    ~pj_lock_guard()
    {
        if (lock_)
            pj_lock_release(lock_);
    }
    pj_lock_guard(const pj_lock_guard&) = delete;
    pj_lock_guard& operator=(const pj_lock_guard&) = delete;

private:
    pj_lock_t* lock_;
};
