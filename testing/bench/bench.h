#pragma once

/// Speed figures, each printed beside its limit from the same run. They inform: no run fails on them.
///
/// A room keeps its measurements in bench/*.cc:
///
///     BENCH(pool_allocation)
///     {
///         const double ours = bench_nanoseconds([&] { ... });
///         const double theirs = bench_nanoseconds([&] { ... });
///         bench_report("pool allocation", ours, bench_at_most, theirs / 4, "ns");
///     }

#include <chrono>
#include <cstdint>

enum bench_bound { bench_at_most, bench_at_least };

void bench_report(const char* what, double figure, bench_bound bound, double limit, const char* unit);

/// Keeps the compiler from dropping a value that nobody reads.
template <class T>
inline void bench_keep(const T& value)
{
    asm volatile("" : : "r,m"(value) : "memory");
}

/// Nanoseconds that one call of `work` takes: the best of several runs of `times` calls.
template <class Work>
double bench_nanoseconds(Work&& work, int64_t times = 1'000'000, int runs = 5)
{
    using clock = std::chrono::steady_clock;
    double best = 0;
    for (int run = 0; run < runs; ++run) {
        const auto start = clock::now();
        for (int64_t i = 0; i < times; ++i)
            work();
        const double each = std::chrono::duration<double, std::nano>(clock::now() - start).count() / double(times);
        best = run == 0 || each < best ? each : best;
    }
    return best;
}

struct bench_registration {
    bench_registration(const char* name, void (*measure)());
};

#define BENCH(name)                                                   \
    static void name();                                               \
    static const bench_registration registration_##name(#name, name); \
    static void name()
