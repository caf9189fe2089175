/// What a log line costs.

#include <pj/log.h>

#include "testing/bench/bench.h"

BENCH(log_line_above_the_maximum_level)
{
    const int32_t level_before = pj_log_get_level();
    pj_log_set_level(3);
    int value = 0;
    const double line = bench_nanoseconds([&] { PJ_LOG(4, "bench", "value %d", ++value); }, 100'000'000);
    const double comparison = bench_nanoseconds(
        [&] {
            if (pj_log_max_level.load(std::memory_order_relaxed) >= 4)
                bench_keep(++value);
        },
        100'000'000);
    pj_log_set_level(level_before);
    // So short a loop takes a cycle more or less with its place in memory.
    bench_report("log line above the maximum level", line, bench_at_most, comparison + 0.5, "ns");
}
