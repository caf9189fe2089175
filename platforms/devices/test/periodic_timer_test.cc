/*
 * Checks the timer against a test clock that the tests move themselves: when its calls fall due,
 * and that its end does not wait for them.
 */
#include <ko/periodic_timer.h>

#include <atomic>

#include <gtest/gtest.h>
#include <testing/happens.h>
#include <testing/test_clock.h>

using namespace std::chrono_literals;

TEST(PeriodicTimer, CallsFirstAfterItsDelayAndThenEachPeriod)
{
    std::atomic<int> calls{0};
    // Calls are due at 5 s and then at 7 s: none after 4, one after 5, two after 7.
    const periodic_timer timer([&] { calls++; }, 2s, 5s);
    let_time_pass(4s);
    EXPECT_EQ(calls, 0);
    let_time_pass(1s);
    EXPECT_TRUE(happens([&] { return calls == 1; }));
    let_time_pass(2s);
    EXPECT_TRUE(happens([&] { return calls == 2; }));
}

TEST(PeriodicTimer, EndsAtOnceAndNeverCallsAfterwards)
{
    std::atomic<int> calls{0};
    for (int i = 0; i < 100; i++) {
        // A temporary, destroyed at the end of the statement, long before its first call is due.
        periodic_timer(  // with a first call in an hour
            [&] { calls++; }, 1h, 1h);
    }
    let_time_pass(2h);
    EXPECT_EQ(calls, 0);
}
