/// Random numbers.

#include <pj/random.h>

#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <string>

#include <gmock/gmock.h>

#include "testing/test_pool.h"

namespace {

// Checks that a forked process does not repeat its parent's random numbers, and that unique
// strings have the form of a random UUID. Four draws make 128 bits, so equal results by chance are
// practically ruled out.
std::array<uint32_t, 4> draw()
{
    return {pj_rand(), pj_rand(), pj_rand(), pj_rand()};
}

TEST(Random, ForkedProcessDrawsItsOwnNumbers)
{
    // Draws before the fork, so that any state of the generator already exists and is copied to
    // the child.
    pj_rand();
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    if (child == 0) {
        const auto numbers = draw();
        // Leaves at once, without running the rest of the tests or the exit handlers a second
        // time.
        _exit(write(ends[1], &numbers, sizeof numbers) == sizeof numbers ? 0 : 1);
    }
    std::array<uint32_t, 4> childs{};
    EXPECT_EQ(read(ends[0], &childs, sizeof childs), ssize_t{sizeof childs});
    EXPECT_EQ(waitpid(child, nullptr, 0), child);
    EXPECT_NE(childs, draw());
    close(ends[0]);
    close(ends[1]);
}

TEST(Random, UniqueStringIsAnIdInHexadecimal)
{
    const test_pool pool;
    pj_str_t one, other;
    pj_create_unique_string(pool, &one);
    pj_create_unique_string(pool, &other);
    // 12 + 1 + 3 + 1 + 15 = 32 digits without hyphens, with the version 4 and the variant in their
    // places.
    EXPECT_THAT(std::string(pj_str_view(one)), testing::MatchesRegex("[0-9a-f]{12}4[0-9a-f]{3}[89ab][0-9a-f]{15}"));
    EXPECT_NE(pj_str_view(one), pj_str_view(other));
}

}  // namespace
