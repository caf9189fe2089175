#pragma once

/// Time that tests move ahead, through testing/test_clock.h. In the application it stands as it is here.

#include <atomic>
#include <cstdint>

struct pj_test_clock_t {
    /// Set before any thread waits: whoever waits for a time then looks at the clock again and again.
    std::atomic<bool> is_used{false};
    /// How far pj_get_timestamp() and pj_gettimeofday() are ahead of the system, in ns.
    std::atomic<uint64_t> ahead{0};
    /// Time of the system's counter at which both clocks stand, in ns. 0: they run.
    std::atomic<uint64_t> stands_at{0};
};
extern pj_test_clock_t pj_test_clock;
