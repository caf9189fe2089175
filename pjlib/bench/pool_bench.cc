/// What memory from a pool costs.

#include <pj/pool.h>

#include <cstdio>
#include <cstdlib>

#include "testing/bench/bench.h"

/// Both take a hundred pieces and then free them all.
BENCH(pool_allocation)
{
    constexpr int PIECES = 100;
    constexpr int64_t ROUNDS = 20'000;
    pj_caching_pool factory;
    pj_caching_pool_init(&factory, PJ_POOL_POLICY_MALLOC, 0);
    // A hundred pieces of 256 bytes are 25,600, far more than the first 4096, so the larger sizes
    // also measure how the pool grows.
    pj_pool_t* pool = pj_pool_create(&factory, "bench", 4096, 4096);

    for (const size_t size : {16, 64, 256}) {
        const auto from_pool = [&] {
            for (int i = 0; i < PIECES; ++i)
                bench_keep(pj_pool_alloc(pool, size));
            // Gives all pieces back at once, so every round starts with an empty pool.
            pj_pool_reset(pool);
        };
        const auto from_malloc = [&] {
            void* pieces[PIECES];
            for (void*& piece : pieces)
                piece = std::malloc(size);
            // Uses the pointers, so that the pairs of malloc and free cannot be optimized away.
            bench_keep(pieces);
            for (void* piece : pieces)
                std::free(piece);
        };
        char what[64];
        std::snprintf(what, sizeof(what), "pool allocation of %zu bytes", size);
        // Times are for one piece; the pool may take a quarter of what malloc takes.
        bench_report(what, bench_nanoseconds(from_pool, ROUNDS) / PIECES, bench_at_most,
                     bench_nanoseconds(from_malloc, ROUNDS) / PIECES / 4, "ns");
    }
    pj_pool_release(pool);
    pj_caching_pool_destroy(&factory);
}
