#include <pj/time.h>

#include <cstring>
#include <string>

#include <gtest/gtest.h>

#include <pj/log.h>

namespace {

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
        EXPECT_EQ(std::memcmp(&parsed, &expected, sizeof parsed), 0) << sec;
    }
}

TEST(Time, ElapsedTimeIsNeverNegative)
{
    static std::string logged;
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

    pj_timestamp_sub_msec(&stop, 2600);
    EXPECT_EQ(pj_elapsed_msec(&start, &stop), 0u);
    EXPECT_EQ(logged, "");
    pj_timestamp_sub_msec(&stop, 500);
    EXPECT_EQ(pj_elapsed_msec(&start, &stop), 0u);
    EXPECT_NE(logged.find("Elapsed time -600.000000 < -500 msec"), std::string::npos) << logged;

    // 50 days: more milliseconds than 32 bits hold
    for (int day = 0; day < 50; ++day)
        pj_timestamp_add_msec(&stop, 86'400'000);
    EXPECT_EQ(pj_elapsed_msec(&start, &stop), 4294967295u);
    EXPECT_EQ(pj_elapsed_msec64(&start, &stop), 50 * 86'400'000ull - 600);

    pj_log_set_log_func(writer);
}

}  // namespace
