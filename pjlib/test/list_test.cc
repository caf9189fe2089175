/// Lists.

#include <pj/list.h>

#include <csignal>
#include <vector>

#include <gtest/gtest.h>

namespace {

// Checks that linked lists keep their order when nodes are inserted, erased and merged, and that a
// damaged link is noticed. The links lie in the items themselves, and the fixture owns two list
// heads and four items valued 0 to 3. The tests read a list back as a vector of these values.
struct item : pj_list {
    int value = 0;
};

std::vector<int> values(const pj_list& list)
{
    std::vector<int> result;
    for (const item* each : pj_list_items<item>(&list))
        result.push_back(each->value);
    return result;
}

class List : public testing::Test {
protected:
    List()
    {
        pj_list_init(&list);
        pj_list_init(&other);
        for (int i = 0; i < 4; ++i) {
            items[i].value = i;
            // A node on its own is linked to itself, like an empty list.
            pj_list_init(&items[i]);
        }
    }

    pj_list list, other;
    item items[4];
};

TEST_F(List, KeepsTheOrderOfInsertion)
{
    pj_list_insert_before(&list, &items[1]);
    pj_list_insert_before(&list, &items[2]);
    // Inserting after the head means the front, so the item added last comes first.
    pj_list_insert_after(&list, &items[0]);
    EXPECT_EQ(values(list), (std::vector{0, 1, 2}));
    EXPECT_EQ(pj_list_size(&list), 3u);
    EXPECT_EQ(pj_list_find_node(&list, &items[2]), &items[2]);
    EXPECT_EQ(pj_list_find_node(&list, &items[3]), nullptr);

    // Zero means a match, as with strcmp: 1 - 1 for the item sought, while 7 differs from each
    // value.
    const auto by_value = [](const void* value, const pj_list* node) {
        return *static_cast<const int*>(value) - static_cast<const item*>(node)->value;
    };
    const int wanted = 1, missing = 7;
    EXPECT_EQ(pj_list_search(&list, &wanted, by_value), &items[1]);
    EXPECT_EQ(pj_list_search(&list, &missing, by_value), nullptr);

    pj_list_erase(&items[1]);
    // An erased node may be erased again without harm to its former neighbours.
    pj_list_erase(&items[1]);
    EXPECT_EQ(values(list), (std::vector{0, 2}));
}

TEST_F(List, MergesInFront)
{
    pj_list_push_back(&list, &items[2]);
    pj_list_merge_first(&list, &other);
    EXPECT_EQ(values(list), (std::vector{2}));

    pj_list_push_back(&other, &items[0]);
    pj_list_push_back(&other, &items[1]);
    pj_list_merge_first(&list, &other);
    EXPECT_EQ(values(list), (std::vector{0, 1, 2}));
    EXPECT_TRUE(pj_list_empty(&other));
    // Appending shows that the merge has left the end of the list properly linked, too.
    pj_list_push_back(&list, &items[3]);
    EXPECT_EQ(values(list), (std::vector{0, 1, 2, 3}));
}

TEST_F(List, ABrokenLinkEndsTheProcess)
{
    pj_list_push_back(&list, &items[0]);
    pj_list_push_back(&list, &items[1]);
    pj_list_push_back(&list, &items[2]);
    pj_list_init(&items[1]);  // as if it had been freed and used again
    // The neighbour of items[0] is items[1], which now points to itself and not back. The death
    // happens in a child process, so the list is unchanged for the next check.
    EXPECT_EXIT(pj_list_insert_after(&items[0], &items[3]), testing::KilledBySignal(SIGABRT), "");
    EXPECT_EXIT(pj_list_erase(&items[2]), testing::KilledBySignal(SIGABRT), "");
}

}  // namespace
