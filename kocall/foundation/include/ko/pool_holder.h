#pragma once

/// Releases a pool at the end of a scope.

#include <utility>

#include <pj/pool.h>

class ko_pool_holder {
public:
    ko_pool_holder() = default;
    /// get() is none when memory is short.
    ko_pool_holder(pj_pool_factory* factory, const char* name, size_t initial_size, size_t increment_size)
        : pool_(pj_pool_create(factory, name, initial_size, increment_size))
    {
    }
    ~ko_pool_holder() { release(); }
    ko_pool_holder(const ko_pool_holder&) = delete;
    ko_pool_holder& operator=(const ko_pool_holder&) = delete;

    pj_pool_t* get() const { return pool_; }
    void release() { pj_pool_safe_release(&pool_); }
    /// Hands the pool over: the caller releases it.
    pj_pool_t* take() { return std::exchange(pool_, nullptr); }

private:
    pj_pool_t* pool_ = nullptr;
};
