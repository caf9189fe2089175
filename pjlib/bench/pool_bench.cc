#include <pj/pool.h>

#include <cstdlib>

#include "testing/bench/bench.h"

BENCH(pool_allocation)
{
    pj_caching_pool factory;
    pj_caching_pool_init(&factory, PJ_POOL_POLICY_MALLOC, 0);
    pj_pool_t* pool = pj_pool_create(&factory, "bench", 4096, 4096);

    for (const size_t size : {16, 64, 256}) {
        // With its share of the blocks that the pool takes and gives back.
        int64_t allocations = 0;
        const double ours = bench_nanoseconds([&] {
            bench_keep(pj_pool_alloc(pool, size));
            if (++allocations % 1000 == 0)
                pj_pool_reset(pool);
        });
        const double theirs = bench_nanoseconds([&] {
            void* memory = std::malloc(size);
            bench_keep(memory);
            std::free(memory);
        });
        char what[64];
        std::snprintf(what, sizeof(what), "pool allocation of %zu bytes", size);
        bench_report(what, ours, bench_at_most, theirs / 4, "ns");
    }
    pj_caching_pool_destroy(&factory);
}
