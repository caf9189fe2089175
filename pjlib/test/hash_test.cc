/// Hash tables.

#include <pj/hash.h>

#include <set>
#include <string>

#include <gtest/gtest.h>

#include <pj/status.h>

#include "testing/test_pool.h"

namespace {

// Checks the hash values, the number of buckets, and how entries are stored, replaced, removed and
// visited. The table copies its keys but keeps only pointers to the values, so results are
// compared by address. The count is checked after changes, failed ones included.
TEST(Hash, HashesBytesAndTexts)
{
    EXPECT_EQ(pj_hash_calc(5, nullptr, 0), 5u);
    EXPECT_EQ(pj_hash_calc(0, "ab", 1), 97u);
    // Each step multiplies by 33 and adds the next byte: 97 * 33 + 98 = 3299. The constant stands
    // for the length of a terminated text.
    EXPECT_EQ(pj_hash_calc(0, "ab", PJ_HASH_KEY_STRING), 97u * 33 + 98);
    EXPECT_EQ(pj_hash_calc(0, "\xFF", 1), 255u);
}

TEST(Hash, HasAPowerOfTwoOfBuckets)
{
    test_pool pool;
    // The size is rounded up to a power of two, 16 at least, and the mask is one less: 17 gives 32
    // buckets and mask 31.
    for (const auto& [size, buckets] : {std::pair{0u, 16u}, {10, 16}, {16, 16}, {17, 32}, {100, 128}})
        EXPECT_EQ(pj_hash_create(pool, size)->mask + 1, buckets);
}

TEST(Hash, StoresReplacesAndRemoves)
{
    test_pool pool;
    pj_hash_table_t* table = pj_hash_create(pool, 16);
    int first = 0, second = 0;
    char key[] = "key";
    uint32_t hash = 0;
    EXPECT_EQ(pj_hash_set(pool, table, key, PJ_HASH_KEY_STRING, &hash, &first), 0);
    EXPECT_EQ(hash, pj_hash_calc(0, "key", 3));
    key[0] = 'x';  // the table has its own copy
    EXPECT_EQ(pj_hash_get(table, "key", 3, &hash), &first);
    EXPECT_EQ(pj_hash_get(table, "key", 4, nullptr), nullptr);

    // Replacing and removing need no pool, as no entry is made; a new key without one is refused
    // below.
    EXPECT_EQ(pj_hash_set(nullptr, table, "key", 3, nullptr, &second), 0);
    EXPECT_EQ(pj_hash_get(table, "key", 3, nullptr), &second);
    EXPECT_EQ(table->count, 1u);
    EXPECT_EQ(pj_hash_set(nullptr, table, "key", 3, nullptr, nullptr), 0);
    EXPECT_EQ(pj_hash_get(table, "key", 3, nullptr), nullptr);
    EXPECT_EQ(table->count, 0u);

    EXPECT_EQ(pj_hash_set(nullptr, table, "new", 3, nullptr, &first), PJ_EINVAL);
    alignas(8) unsigned char buffer[256];
    pj_pool_t* small = pj_pool_create_on_buf("small", buffer, sizeof(buffer));
    EXPECT_EQ(pj_hash_set(small, table, std::string(200, 'k').c_str(), 200, nullptr, &first), PJ_ENOMEM);
    EXPECT_EQ(table->count, 0u);
}

TEST(Hash, IterationVisitsEveryEntryOnce)
{
    test_pool pool;
    pj_hash_table_t* table = pj_hash_create(pool, 16);
    pj_hash_iterator_t buffer;
    EXPECT_EQ(pj_hash_first(table, &buffer), nullptr);

    int values[100];
    for (int i = 0; i < 100; ++i) {
        values[i] = i;
        pj_hash_set(pool, table, &values[i], sizeof(int), nullptr, &values[i]);
    }
    std::set<void*> seen;
    for (auto* it = pj_hash_first(table, &buffer); it; it = pj_hash_next(table, it)) {
        void* value = pj_hash_this(table, it);
        EXPECT_TRUE(seen.insert(value).second);
        // The value points to the same int that served as key. Removing the entry just visited
        // must not keep the iterator from reaching the next.
        pj_hash_set(nullptr, table, value, sizeof(int), nullptr, nullptr);
    }
    EXPECT_EQ(seen.size(), 100u);
    EXPECT_EQ(table->count, 0u);
}

}  // namespace
