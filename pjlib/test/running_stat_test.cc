/// Statistics of samples.

#include <pj/running_stat.h>

#include <gtest/gtest.h>

#include <array>
#include <string>

#include <pj/file.h>
#include <pj/time.h>
#include <testing/test_pool.h>

TEST(RunningStat, SummarisesItsSamples)
{
    running_stat stat;
    running_stat_add(&stat, -7);
    EXPECT_EQ(stat.min, -7);
    EXPECT_EQ(stat.max, -7);
    EXPECT_EQ(stat.mean, -7);

    stat = {};
    for (const int32_t sample : {1, 2, 10, 4})
        running_stat_add(&stat, sample);
    EXPECT_EQ(stat.count, 4);
    EXPECT_EQ(stat.min, 1);
    EXPECT_EQ(stat.max, 10);
    EXPECT_EQ(stat.last, 4);
    EXPECT_EQ(stat.sum, 17);
    EXPECT_EQ(stat.mean, 4);                           // of 4.25
    EXPECT_NEAR(stat.variance_accumulator, 48.75, 3);  // each term is cut to an integer
}

TEST(RunningStat, WritesSamplesUntilTheFileFails)
{
    test_pool pool;
    const std::string path = testing::TempDir() + "running_stat_samples";
    running_stat stat;
    ASSERT_EQ(pj_file_open(pool, path.c_str(), PJ_O_WRONLY, &stat.sample_file), 0);
    pj_get_timestamp(&stat.start_time);
    running_stat_add(&stat, 11);
    running_stat_add(&stat, -12);
    pj_file_close(stat.sample_file);

    ASSERT_EQ(pj_file_open(pool, path.c_str(), PJ_O_RDONLY, &stat.sample_file), 0);
    std::array<int32_t, 5> content{};
    int64_t size = sizeof content;
    pj_file_read(stat.sample_file, content.data(), &size);
    EXPECT_EQ(size, 16);
    EXPECT_EQ(content[1], 11);
    EXPECT_EQ(content[3], -12);

    running_stat_add(&stat, 13);  // the file is open for reading only
    EXPECT_EQ(stat.sample_file, nullptr);
    EXPECT_EQ(stat.count, 3);
    pj_file_delete(path.c_str());
}
