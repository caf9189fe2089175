/// Files.

#include <pj/file.h>

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include <gtest/gtest.h>

#include <pj/status.h>

#include "testing/test_pool.h"

namespace {

// Opens, reads, writes and deletes real files, and compares the outcome with what the standard
// library finds on the disk. Each test gets a new fixture: the constructor makes the directory and
// writes "before", the six bytes on which the expected texts and sizes build, and the destructor
// removes it all. The path is made from the directory, which therefore has to be declared first.
class File : public testing::Test {
protected:
    File()
    {
        EXPECT_EQ(pj_directory_create(directory.c_str()), PJ_SUCCESS);
        std::ofstream(path) << "before";
    }
    ~File() override { std::filesystem::remove_all(directory); }

    std::string content() const
    {
        std::ifstream in(path);
        return {std::istreambuf_iterator<char>(in), {}};
    }

    // The é makes the path more than ASCII, and the process id keeps test runs at the same time
    // apart.
    const std::string directory = testing::TempDir() + "file_test_é_" + std::to_string(getpid());
    const std::string path = directory + "/file";
    const test_pool pool;
    pj_file_t* file = nullptr;
};

TEST_F(File, FlagsSayWhatBecomesOfAnExistingFile)
{
    // The rows work on one file in turn, so their order matters: two appends make "before++", the
    // next two rows leave it alone, and opening for writing without PJ_O_APPEND empties it before
    // the "+".
    const struct {
        uint32_t flags;
        pj_status_t opened;
        const char* after_writing;
    } cases[] = {
        {PJ_O_WRONLY | PJ_O_APPEND, PJ_SUCCESS, "before+"},
        {PJ_O_RDWR | PJ_O_APPEND, PJ_SUCCESS, "before++"},
        {PJ_O_APPEND, PJ_EINVAL, "before++"},
        {PJ_O_RDONLY, PJ_SUCCESS, "before++"},
        {PJ_O_RDWR, PJ_SUCCESS, "+"},
        {PJ_O_WRONLY, PJ_SUCCESS, "+"},
    };
    for (const auto& [flags, opened, after_writing] : cases) {
        SCOPED_TRACE(flags);
        EXPECT_EQ(pj_file_open(pool, path.c_str(), flags, &file), opened);
        // The pointer still holds the file closed in the row before, so a failed open has to reset
        // it to null.
        EXPECT_EQ(file != nullptr, opened == PJ_SUCCESS);
        if (file) {
            int64_t size = 1;
            pj_file_write(file, "+", &size);
            EXPECT_EQ(pj_file_close(file), PJ_SUCCESS);
        }
        EXPECT_EQ(content(), after_writing);
    }
}

TEST_F(File, ReadsWhereItStands)
{
    ASSERT_EQ(pj_file_open(pool, path.c_str(), PJ_O_RDONLY, &file), PJ_SUCCESS);
    // Each read runs to the end at 6, where the next row starts: 3 back gives "ore", and 1 before
    // the end gives "e". At the end itself, reading succeeds with size 0.
    const struct {
        int64_t offset;
        pj_file_origin origin;
        const char* text;
    } cases[] = {{2, PJ_SEEK_SET, "fore"}, {-3, PJ_SEEK_CUR, "ore"}, {-1, PJ_SEEK_END, "e"}, {0, PJ_SEEK_CUR, ""}};
    for (const auto& [offset, origin, text] : cases) {
        ASSERT_EQ(pj_file_setpos(file, offset, origin), PJ_SUCCESS);
        char buffer[100];
        int64_t size = sizeof buffer;
        ASSERT_EQ(pj_file_read(file, buffer, &size), PJ_SUCCESS);
        EXPECT_EQ(std::string(buffer, static_cast<size_t>(size)), text);
    }

    int64_t size = 1;
    EXPECT_TRUE(pj_status_is_os_error(pj_file_write(file, "x", &size)));
    EXPECT_EQ(size, -1);
    pj_file_close(file);
}

TEST_F(File, IsFoundByItsPath)
{
    EXPECT_TRUE(pj_file_exists(path.c_str()));
    EXPECT_EQ(pj_file_size(path.c_str()), 6);
    EXPECT_FALSE(pj_file_exists(directory.c_str()));
    EXPECT_TRUE(pj_directory_exists(directory.c_str()));
    EXPECT_FALSE(pj_directory_exists(path.c_str()));

    EXPECT_EQ(pj_file_delete(path.c_str()), PJ_SUCCESS);
    EXPECT_EQ(pj_file_size(path.c_str()), -1);
    EXPECT_TRUE(pj_status_is_os_error(pj_file_open(pool, path.c_str(), PJ_O_RDONLY, &file)));
    EXPECT_TRUE(pj_status_is_os_error(pj_file_delete(path.c_str())));
}

TEST_F(File, IsTheUsersAloneOnceItIsWritten)
{
    const std::string link = directory + "/link";
    std::filesystem::create_symlink(path, link);
    const auto open_link = [&] { return pj_file_open(pool, link.c_str(), PJ_O_WRONLY, &file); };
    const auto is_private = [&] { return std::filesystem::status(path).permissions() == std::filesystem::perms(0600); };
    std::filesystem::permissions(path, std::filesystem::perms(0644));
    if (lchown(link.c_str(), 1, 1) == 0) {  // as root
        EXPECT_TRUE(pj_status_is_os_error(open_link())) << "somebody else's link was followed";
        // The refusal has to come before the file is emptied or its permissions are changed.
        EXPECT_EQ(content(), "before");
        EXPECT_FALSE(is_private());
        ASSERT_EQ(lchown(link.c_str(), geteuid(), 1), 0);
    }
    ASSERT_EQ(open_link(), PJ_SUCCESS);
    pj_file_close(file);
    EXPECT_TRUE(is_private());
}

}  // namespace
