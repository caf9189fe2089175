#pragma once

/// A growing pool for a test, from a factory of its own.
///
///     test_pool pool;
///     pj_mutex_create_simple(pool, "m", &mutex);

#include <pj/pool.h>

class test_pool {
public:
    test_pool()
    {
        pj_caching_pool_init(&factory_, PJ_POOL_POLICY_MALLOC, 0);
        pool_ = pj_pool_create(&factory_, "test", 4096, 4096);
    }
    ~test_pool()
    {
        pj_pool_release(pool_);
        pj_caching_pool_destroy(&factory_);
    }
    test_pool(const test_pool&) = delete;
    test_pool& operator=(const test_pool&) = delete;

    operator pj_pool_t*() const { return pool_; }
    pj_pool_factory* factory() { return &factory_; }

private:
    pj_caching_pool factory_;
    pj_pool_t* pool_ = nullptr;
};
