/// Statistics of samples.

#include <pj/running_stat.h>

#include <gtest/gtest.h>

#include <array>
#include <fstream>
#include <string>

#include <pj/disk.h>
#include <pj/file.h>
#include <pj/status.h>
#include <pj/time.h>

// Feeds known samples to a running statistic and compares the figures it keeps, then checks the
// bytes it writes when it has a sample file. The file and the start time must be in place before
// the first sample is added.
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
    // The exact squares are 10.5625 + 5.0625 + 33.0625 + 0.0625 = 48.75.
    EXPECT_NEAR(stat.variance_accumulator, 48.75, 3);  // each term is cut to an integer
}

TEST(RunningStat, WritesItsSamples)
{
    const std::string path = testing::TempDir() + "running_stat_samples";
    running_stat stat;
    stat.sample_file = pj_disk_file_open(path.c_str(), false);
    pj_get_timestamp(&stat.start_time);
    running_stat_add(&stat, 11);
    running_stat_add(&stat, -12);
    pj_disk_file_close(stat.sample_file);

    // There is room for one number more than expected, so an excess write shows in the size. The
    // two samples take 16 bytes, each as the second half of an 8-byte record.
    std::array<int32_t, 5> content{};
    std::streamsize size = 0;
    EXPECT_EQ(pj_disk_run(5000,
                          [&] {
                              std::ifstream file(path, std::ios::binary);
                              size = file.read(reinterpret_cast<char*>(content.data()), sizeof content).gcount();
                              return pj_file_delete(path.c_str());
                          }),
              PJ_SUCCESS);
    EXPECT_EQ(size, 16);
    EXPECT_EQ(content[1], 11);
    EXPECT_EQ(content[3], -12);
}
