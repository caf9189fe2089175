#pragma once

/// Lets time pass at once: an hour of a call within a test of milliseconds.

#include <chrono>

#include <pj/test_clock.h>

/// Set while the program starts, so that it holds for every thread.
inline const bool test_clock_is_used = pj_test_clock.is_used = true;

/// Moves the counter and the wall clock ahead. Timers that are due then run within a few milliseconds, each once: for
/// what repeats, let time pass in steps.
inline void let_time_pass(std::chrono::nanoseconds time)
{
    pj_test_clock.ahead += static_cast<uint64_t>(time.count());
}

/// While it lives, time passes only through let_time_pass(): a busy machine changes nothing. Who waits for a time in
/// another thread waits for the test.
class standing_clock {
public:
    standing_clock()
    {
        const auto now = std::chrono::steady_clock::now().time_since_epoch();
        pj_test_clock.stands_at = static_cast<uint64_t>(std::chrono::nanoseconds(now).count());
    }
    ~standing_clock() { pj_test_clock.stands_at = 0; }
    standing_clock(const standing_clock&) = delete;
    standing_clock& operator=(const standing_clock&) = delete;
};
