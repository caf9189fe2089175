/// What is done for those who can't wait for a disk.

#include <pj/disk.h>

#include <fstream>
#include <sstream>

#include <sys/stat.h>
#include <unistd.h>

#include <gtest/gtest.h>
#include <pj/status.h>
#include <testing/happens.h>

TEST(Disk, HoldsNobodyUpAndHasEverythingInTheEnd)
{
    const std::string path = testing::TempDir() + "disk_" + std::to_string(getpid());
    ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);  // opening it takes until somebody reads
    pj_disk_file* const file = pj_disk_file_open(path.c_str(), true);
    std::string all;
    for (int i = 0; i < 2000; i++) {
        const std::string line = std::to_string(i) + '\n';
        pj_disk_file_write(file, line.data(), line.size());
        all += line;
    }
    pj_disk_file_close(file);
    for (const uint32_t longest : {1, 60'000})  // the second one knows better
        EXPECT_EQ(pj_disk_run(longest, [] { return PJ_SUCCESS; }), PJ_ETIMEDOUT);

    std::ostringstream read;
    read << std::ifstream(path).rdbuf();
    EXPECT_EQ(read.str(), all);
    EXPECT_TRUE(happens([] { return pj_disk_run(1000, [] { return PJ_SUCCESS; }) == PJ_SUCCESS; }));
    unlink(path.c_str());
}
