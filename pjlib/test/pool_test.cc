/// Memory pools.

#include <pj/pool.h>

#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include <pj/log.h>

namespace {

// Checks how pools carve up, extend and return their memory, and how the factory accounts for it.
// Each test creates pools from a fresh factory, and the teardown expects its use to fall to zero.
// The first block of such a pool also holds the headers of block and pool, so its usable room is
// its size less this constant.
constexpr size_t FIRST_BLOCK_HEADERS = sizeof(pj_pool_block) + sizeof(pj_pool_t);

class Pool : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(pj_caching_pool_init(&factory, PJ_POOL_POLICY_MALLOC, 0), 0); }
    void TearDown() override
    {
        // Also frees the pools that a test has not released, which is why many tests leave theirs.
        pj_caching_pool_destroy(&factory);
        EXPECT_EQ(factory.used_size, 0u);
    }

    pj_caching_pool factory;
};

TEST_F(Pool, MemoryIsAlignedAndPacked)
{
    pj_pool_t* pool = pj_pool_create(&factory, "p", 1000, 0);
    auto* first = static_cast<unsigned char*>(pj_pool_alloc(pool, 1));
    EXPECT_EQ(reinterpret_cast<uintptr_t>(first) % 8, 0u);
    EXPECT_EQ(pj_pool_alloc(pool, 8), first + 8);
    EXPECT_EQ(pj_pool_alloc(pool, 9), first + 16);
    EXPECT_EQ(pj_pool_alloc(pool, 1), first + 32);
    // Sizes are rounded up to multiples of 8: 1, 8, 9 and 1 take 8 + 8 + 16 + 8 = 40 bytes.
    EXPECT_EQ(pj_pool_get_used_size(pool), FIRST_BLOCK_HEADERS + 40);
}

TEST_F(Pool, GrowsByRoundedBlocks)
{
    const struct {
        // The larger of increment and need decides, rounded up to a power of two: an increment of
        // 1000 gives 1024, and 5000 gives 8192 whether it is the size or the increment.
        size_t increment, size, growth;
    } cases[] = {{1000, 5000, 8192}, {1000, 100, 1024}, {8, 8, 128}, {4096, 4000, 4096}, {5000, 100, 8192}};
    for (const auto& [increment, size, growth] : cases) {
        SCOPED_TRACE(size);
        pj_pool_t* pool = pj_pool_create(&factory, "p", 256, increment);
        // Uses up the first block to its last byte, so that the next request has to add one.
        ASSERT_TRUE(pj_pool_alloc(pool, 256 - FIRST_BLOCK_HEADERS));
        void* memory = pj_pool_alloc(pool, size);
        ASSERT_TRUE(memory);
        std::memset(memory, 0xFF, size);
        EXPECT_EQ(pj_pool_get_capacity(pool), 256 + growth);

        // Gives back the added block and empties the first, whose whole room can then be had
        // again.
        pj_pool_reset(pool);
        EXPECT_EQ(pj_pool_get_capacity(pool), 256u);
        EXPECT_TRUE(pj_pool_alloc(pool, 256 - FIRST_BLOCK_HEADERS));
        pj_pool_release(pool);
    }
}

TEST_F(Pool, WhatCannotBeHadIsNone)
{
    // An increment of 0 forbids growth, and 256 bytes do not fit beside the headers.
    pj_pool_t* fixed = pj_pool_create(&factory, "fixed", 256, 0);
    EXPECT_FALSE(pj_pool_alloc(fixed, 256));
    EXPECT_EQ(pj_pool_get_capacity(fixed), 256u);

    pj_pool_t* growing = pj_pool_create(&factory, "growing", 256, 1000);
    // Sizes whose sums overflow at different steps: SIZE_MAX becomes 0 when rounded up to 8,
    // whereas SIZE_MAX - 7 is a multiple of 8 already and wraps only when something is added.
    for (size_t size : {size_t{0}, SIZE_MAX, SIZE_MAX - 7, SIZE_MAX - 60, SIZE_MAX - 1100, SIZE_MAX - 5000})
        EXPECT_FALSE(pj_pool_alloc(growing, size)) << size;
    EXPECT_FALSE(pj_pool_calloc(growing, SIZE_MAX / 4, 8));
    EXPECT_EQ(pj_pool_get_capacity(growing), 256u);

    const auto allow = factory.on_block_alloc;
    // The hook can refuse a block, both for growth and for a new pool. The refusal does no lasting
    // harm: the same request succeeds once the old hook is back.
    factory.on_block_alloc = [](pj_pool_factory*, size_t) { return false; };
    EXPECT_FALSE(pj_pool_alloc(growing, 256));
    EXPECT_FALSE(pj_pool_create(&factory, "refused", 256, 0));
    factory.on_block_alloc = allow;
    EXPECT_TRUE(pj_pool_alloc(growing, 256));

    EXPECT_FALSE(pj_pool_create_int(&factory, "small", FIRST_BLOCK_HEADERS - 1, 0));
    // Exactly the headers and nothing else: a valid pool without a byte to give.
    pj_pool_t* full = pj_pool_create_int(&factory, "full", FIRST_BLOCK_HEADERS, 0);
    ASSERT_TRUE(full);
    EXPECT_FALSE(pj_pool_alloc(full, 1));
    pj_pool_destroy_int(full);
}

TEST_F(Pool, NamesAreNoFormats)
{
    // Only %p is replaced, by the pool's address. Other format characters are kept as they are, a
    // null name becomes empty, and a long one is cut to 31 characters.
    pj_pool_t* pool = pj_pool_create(&factory, "ec%p", 256, 0);
    char expected[32];
    std::snprintf(expected, sizeof(expected), "ec%p", static_cast<void*>(pool));
    EXPECT_STREQ(pj_pool_getobjname(pool), expected);
    EXPECT_STREQ(pj_pool_getobjname(pj_pool_create(&factory, "100%s%n", 256, 0)), "100%s%n");
    EXPECT_STREQ(pj_pool_getobjname(pj_pool_create(&factory, nullptr, 256, 0)), "");
    EXPECT_EQ(pj_pool_getobjname(pj_pool_create(&factory, std::string(40, 'x').c_str(), 256, 0)), std::string(31, 'x'));
}

TEST_F(Pool, LivesInTheCallersBuffer)
{
    alignas(8) unsigned char buffer[512];
    // One byte off the alignment: the pool begins at buffer + 8, which costs 7 of the 511 bytes.
    pj_pool_t* pool = pj_pool_create_on_buf("buffer", buffer + 1, sizeof(buffer) - 1);
    ASSERT_TRUE(pool);
    const size_t room = sizeof(buffer) - 8 - FIRST_BLOCK_HEADERS;
    EXPECT_EQ(pj_pool_alloc(pool, room), buffer + sizeof(buffer) - room);
    EXPECT_FALSE(pj_pool_alloc(pool, 1));
    pj_pool_destroy_on_buf(pool);

    // Aligning takes 7 bytes, so 6 more than the headers are one too few. The 3 bytes below do not
    // even reach the aligned address.
    EXPECT_FALSE(pj_pool_create_on_buf("small", buffer + 1, FIRST_BLOCK_HEADERS + 6));
    EXPECT_FALSE(pj_pool_create_on_buf("tiny", buffer + 1, 3));
}

TEST_F(Pool, FirstBlocksHaveTheirClassSize)
{
    const struct {
        // Requests are rounded up to a class, such as 300 to 512 and 8193 to 12288. 70000 exceeds
        // the classes and is given exactly.
        size_t asked, given;
    } cases[] = {{0, 256}, {300, 512}, {8192, 8192}, {8193, 12288}, {65536, 65536}, {70000, 70000}};
    for (const auto& [asked, given] : cases) {
        pj_pool_t* pool = pj_pool_create(&factory, "p", asked, 0);
        EXPECT_EQ(pj_pool_get_capacity(pool), given);
        EXPECT_EQ(factory.used_size, given);
        pj_pool_release(pool);
    }
    // The pools lived one after the other, so the peak is the largest of them and not their sum.
    EXPECT_EQ(factory.peak_used_size, 70000u);
}

TEST_F(Pool, ASecondReleaseIsIgnored)
{
    pj_pool_t* pool = pj_pool_create(&factory, "p", 256, 0);
    pj_pool_t* released = pool;
    pj_pool_safe_release(&pool);
    pj_pool_safe_release(&pool);
    // The stale pointer must be recognised without reading what it points to, and the count of
    // pools must not drop below zero.
    factory.release_pool(&factory, released);  // its memory is gone
    EXPECT_EQ(factory.used_count, 0u);
}

TEST_F(Pool, ReleasedPoolsAreKeptUpToTheLimit)
{
    factory.max_capacity = 1024;
    pj_pool_t* kept = pj_pool_create(&factory, "kept", 512, 1000);
    pj_pool_t* too_much = pj_pool_create(&factory, "too much", 1024, 0);
    pj_pool_alloc(kept, 300);
    pj_pool_release(kept);
    pj_pool_release(too_much);
    // The kept pool has lost its added block and counts with 512 bytes. The other would make 512 +
    // 1024 = 1536, more than the limit, and is freed.
    EXPECT_EQ(factory.capacity, 512u);
    // Pools that are kept still count as used.
    EXPECT_EQ(factory.used_size, 512u);

    EXPECT_EQ(pj_pool_create(&factory, "again", 400, 0), kept);
    EXPECT_STREQ(pj_pool_getobjname(kept), "again");
    EXPECT_EQ(factory.capacity, 0u);
    EXPECT_TRUE(pj_pool_alloc(kept, 300));
    // The pool took over the increment of 0 from its new creation, so it no longer grows as it did
    // before.
    EXPECT_FALSE(pj_pool_alloc(kept, 300));
}

TEST_F(Pool, RecordsCanLieInAParentsPool)
{
    pj_caching_pool child;
    ASSERT_EQ(pj_caching_pool_init2(&child, PJ_POOL_POLICY_MALLOC, 0, &factory), 0);
    pj_pool_t* pool = pj_pool_create(&child, "p", 256, 0);
    // The pool's record lies with the parent, so the first block loses only the block header.
    EXPECT_TRUE(pj_pool_alloc(pool, 256 - sizeof(pj_pool_block)));
    pj_pool_release(pool);
    EXPECT_EQ(pj_pool_create(&child, "q", 70000, 0), pool);  // the record is used again
    EXPECT_EQ(child.used_size, 70000u);
    pj_caching_pool_destroy(&child);
    EXPECT_EQ(child.used_size, 0u);
}

TEST_F(Pool, TheDumpTellsWhatEachPoolUses)
{
    // Static, because the writer is a plain function pointer and its lambda cannot capture.
    static std::string lines;
    const pj_log_func before = pj_log_get_log_func();
    pj_log_set_log_func([](int, const char* text, int) { lines += text; });
    pj_pool_alloc(pj_pool_create(&factory, "p", 256, 0), 60);
    factory.dump_status(&factory, true);
    pj_log_set_log_func(before);
    // 60 bytes take 64, which with 136 bytes of headers makes 200, and 200 of 256 is 78 percent.
    EXPECT_NE(lines.find("p:      200 of      256 (78%) used\n"), std::string::npos) << lines;
}

TEST_F(Pool, ThreadsShareTheFactory)
{
    std::atomic<int> running{4};
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 500; ++round) {
                pj_pool_t* pool = pj_pool_create(&factory, "p", 256, 256);
                for (int j = 0; j < 20; ++j)
                    pj_pool_calloc(pool, 1, 100);
                pj_pool_release(pool);
            }
            --running;
        });
    }
    // Reads the total while the threads change it. A lost update or a count below zero, which
    // would wrap to a huge number, breaks the bound.
    while (running > 0) {
        size_t used = 0;
        factory.get_used_capacity(&factory, &used);
        // Each of the four threads has one pool at a time and is allowed 16 blocks of 256 bytes
        // for its 20 * 104 = 2080 bytes and the headers.
        EXPECT_LE(used, 4u * 16 * 256);
    }
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(factory.used_size, 0u);
}

}  // namespace
