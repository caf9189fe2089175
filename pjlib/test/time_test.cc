/// Times, and how tests let them pass.

#include <pj/time.h>

#include <atomic>
#include <cstring>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include <pj/ioqueue.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/sock.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pj/thread.h>

#include "testing/test_clock.h"
#include "testing/test_pool.h"

namespace {

// The milliseconds end up between -999 and 999 and never have the opposite sign to the seconds.
// {1, -300} is 700 ms in total and becomes {0, 700}; {0, -2300} becomes {-2, -300}.
TEST(Time, NormalizesWithTheSignOfTheSeconds)
{
    const struct {
        pj_time_val given, normal;
    } cases[] = {
        {{0, 2500}, {2, 500}},    {{1, -300}, {0, 700}}, {{-1, 300}, {0, -700}},
        {{0, -2300}, {-2, -300}}, {{0, -1000}, {-1, 0}}, {{3, 1000}, {4, 0}},
    };
    for (const auto& [given, normal] : cases) {
        pj_time_val tv = given;
        pj_time_val_normalize(&tv);
        EXPECT_EQ(tv.sec, normal.sec) << given.sec << " s " << given.msec << " ms";
        EXPECT_EQ(tv.msec, normal.msec) << given.sec << " s " << given.msec << " ms";
    }
}

TEST(Time, DecodesToTheCalendar)
{
    // Expected values are in UTC, with months counted from 0 and the year in full. The first case
    // is two seconds before the end of a leap day, the second one second before the epoch, where
    // plain division would round the wrong way.
    const struct {
        int32_t sec;
        pj_parsed_time expected;
    } cases[] = {
        {951868798, {.wday = 2, .day = 29, .mon = 1, .year = 2000, .sec = 58, .min = 59, .hour = 23, .msec = 7}},
        {-1, {.wday = 3, .day = 31, .mon = 11, .year = 1969, .sec = 59, .min = 59, .hour = 23, .msec = 7}},
    };
    for (const auto& [sec, expected] : cases) {
        const pj_time_val tv{sec, 7};
        pj_parsed_time parsed;
        ASSERT_EQ(pj_time_decode(&tv, &parsed), PJ_SUCCESS);
        // Compares the fields in one go, which works as long as pj_parsed_time has no padding
        // bytes.
        EXPECT_EQ(std::memcmp(&parsed, &expected, sizeof parsed), 0) << sec;
    }
}

TEST(Time, ElapsedTimeIsNeverNegative)
{
    static std::string logged;
    // The string is static because the log function can't capture, so it must be emptied in case
    // the test runs again.
    logged.clear();
    const pj_log_func writer = pj_log_get_log_func();
    pj_log_set_log_func([](int, const char* text, int) { logged += text; });

    pj_timestamp start, stop;
    pj_get_timestamp(&start);
    stop = start;
    pj_timestamp_add_msec(&stop, 2500);
    EXPECT_EQ(pj_elapsed_msec(&start, &stop), 2500u);
    EXPECT_EQ(pj_elapsed_usec(&start, &stop), 2'500'000u);
    EXPECT_EQ(pj_elapsed_time(&start, &stop).sec, 2);
    EXPECT_EQ(pj_elapsed_time(&start, &stop).msec, 500);

    // Now 2500 - 2600 = -100 ms: a small step back counts as 0 and isn't logged. The next step
    // makes it -600, which is still 0 but beyond the -500 ms limit, so it is logged.
    pj_timestamp_sub_msec(&stop, 2600);
    EXPECT_EQ(pj_elapsed_msec(&start, &stop), 0u);
    EXPECT_EQ(logged, "");
    pj_timestamp_sub_msec(&stop, 500);
    EXPECT_EQ(pj_elapsed_msec(&start, &stop), 0u);
    EXPECT_NE(logged.find("Elapsed time -600.000000 < -500 msec"), std::string::npos) << logged;

    // 50 days: more milliseconds than 32 bits hold
    for (int day = 0; day < 50; ++day)
        pj_timestamp_add_msec(&stop, 86'400'000);
    // The difference is 4,320,000,000 - 600 ms. The 32-bit result stops at its maximum instead of
    // wrapping, while the 64-bit one is exact.
    EXPECT_EQ(pj_elapsed_msec(&start, &stop), 4294967295u);
    EXPECT_EQ(pj_elapsed_msec64(&start, &stop), 50 * 86'400'000ull - 600);

    pj_log_set_log_func(writer);
}

// An hour for each way to wait, and for both clocks.
TEST(Time, PassesAtOnceWhenATestMovesIt)
{
    constexpr uint32_t HOUR_MSEC = 3'600'000;
    constexpr pj_time_val HOUR{3600, 0};
    test_pool pool;
    pj_event_t* event = nullptr;
    pj_sem_t* sem = nullptr;
    pj_ioqueue_t* queue = nullptr;
    // Nothing sets the event, posts the semaphore or registers a socket, so the waits below can
    // end by time alone.
    ASSERT_EQ(pj_event_create(pool, nullptr, false, false, &event), PJ_SUCCESS);
    ASSERT_EQ(pj_sem_create(pool, nullptr, 0, 1, &sem), PJ_SUCCESS);
    ASSERT_EQ(pj_ioqueue_create(pool, 1, &queue), PJ_SUCCESS);
    pj_time_val wall_start, start, wall_end, end;
    pj_gettimeofday(&wall_start);
    pj_gettickcount(&start);

    // Running out of time is an error for the event and the semaphore, success for the sleep, and
    // a count of 0 for select and the poll.
    const struct {
        int result;
        std::function<int()> wait;
    } waits[] = {
        {PJ_ETIMEDOUT, [=] { return pj_event_timed_wait(event, HOUR_MSEC); }},
        {PJ_ETIMEDOUT, [=] { return pj_sem_timed_wait(sem, HOUR_MSEC); }},
        {PJ_SUCCESS, [=] { return pj_thread_sleep(HOUR_MSEC); }},
        {0, [=] { return pj_sock_select(0, nullptr, nullptr, nullptr, &HOUR); }},
        {0, [=] { return pj_ioqueue_poll(queue, &HOUR); }},
    };
    std::atomic<size_t> ended{0};
    std::vector<std::thread> threads;
    for (const auto& each : waits) {
        threads.emplace_back([&] {
            EXPECT_EQ(each.wait(), each.result);
            ++ended;
        });
    }
    // A thread that starts waiting after a step has missed it and needs another hour. Time may
    // thus move by several hours, which is why the check below asks for at least 3600 seconds.
    while (ended < std::size(waits)) {  // again for those that begin late
        let_time_pass(std::chrono::hours(1));
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    for (std::thread& thread : threads)
        thread.join();

    pj_gettimeofday(&wall_end);
    pj_gettickcount(&end);
    EXPECT_GE(end.sec - start.sec, 3600);
    // The clocks are read one after the other and compared in whole seconds, so a second may turn
    // between the readings.
    EXPECT_NEAR(wall_end.sec - wall_start.sec, end.sec - start.sec, 1);
    pj_event_destroy(event);
    pj_sem_destroy(sem);
    pj_ioqueue_destroy(queue);
}

}  // namespace
