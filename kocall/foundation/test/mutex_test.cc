/// Mutexes in and out of their order.

#include <ko/mutex.h>

#include <gmock/gmock.h>

#include <array>
#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include <ko/os.h>
#include <ko/thread.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/thread.h>
#include <testing/test_pool.h>

using testing::HasSubstr;

namespace {

/// Runs on a thread that has a record, as all threads of the engine do.
template <class Work>
std::thread start(Work work)
{
    return std::thread([work] {
        ko_thread_register_if_needed();
        work();
    });
}

std::string logged;

class OrderedMutexes : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_EQ(pj_init(), PJ_SUCCESS);
        // As in the engine: the transport's are simple, the others recursive.
        for (int32_t slot = 0; slot < KO_MUTEX_SLOTS; ++slot) {
            const bool simple = (slot >= 3 && slot <= 6) || slot == 8;
            const int type = simple ? PJ_MUTEX_SIMPLE : PJ_MUTEX_RECURSE;
            ASSERT_EQ(ko_mutex_create(pool, "m", type, slot, &mutexes[slot]), PJ_SUCCESS);
        }
        ko_os_take_first_error();
    }
    void TearDown() override
    {
        for (ko_mutex* mutex : mutexes)
            EXPECT_EQ(ko_mutex_destroy(mutex), PJ_SUCCESS);
        EXPECT_EQ(ko_os_take_first_error(), 0);
    }

    test_pool pool;
    std::array<ko_mutex*, KO_MUTEX_SLOTS> mutexes{};
};

}  // namespace

TEST_F(OrderedMutexes, ReportWhatBreaksTheOrderAndLockAllTheSame)
{
    struct {
        const char* steps;  ///< "+3": lock slot 3, "-3": unlock it
        int32_t first_error;
    } const cases[] = {
        {"+0+1+2+3+4+5+6+7+8-8-7-6-5-4-3-2-1-0", 0},
        {"+1+7+1-1-7+1-1-1", 0},  // only the first lock and the last unlock are tested
        {"+7+0-0-7", KO_FIRST_ERROR_LOCK_ORDER},
        {"+2+6-2-6", KO_FIRST_ERROR_UNLOCK_ORDER},
        {"+4+4-4-4", KO_FIRST_ERROR_LOCK_REENTERED},
        {"+3-3-3", KO_FIRST_ERROR_NOT_OWNER},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.steps);
        for (const char* step = c.steps; *step; step += 2) {
            ko_mutex* mutex = mutexes[step[1] - '0'];
            *step == '+' ? ko_mutex_lock(mutex) : ko_mutex_unlock(mutex);
        }
        EXPECT_EQ(ko_os_take_first_error(), c.first_error);
        // Nothing stays locked: another thread gets them all.
        start([&] {
            for (ko_mutex* mutex : mutexes)
                ko_mutex_guard guard(mutex);
        }).join();
    }
}

TEST_F(OrderedMutexes, LogWhoHoldsWhat)
{
    const pj_log_func writer = pj_log_get_log_func();
    pj_log_set_log_func([](int, const char* text, int length) { logged.append(text, static_cast<size_t>(length)); });
    {
        ko_mutex_guard info(mutexes[7]);
        ko_mutex_guard api(mutexes[0]);
    }
    pj_log_set_log_func(writer);

    const std::string self = pj_thread_get_name(pj_thread_this());
    EXPECT_THAT(logged, HasSubstr("Mutex 0: owner=NONE, taken=0"));
    EXPECT_THAT(logged, HasSubstr("Mutex 7: owner=" + self + ", taken=1"));
    EXPECT_THAT(logged, HasSubstr("wrong order for mutex 0"));
    ko_os_take_first_error();
}

TEST_F(OrderedMutexes, ProtectAlsoWhenTheOrderIsWrong)
{
    int counter = 0;
    const auto count = [&] {
        for (int i = 0; i < 2000; ++i) {
            ko_mutex_guard high(mutexes[8]);
            ko_mutex_guard low(mutexes[0]);
            ++counter;
        }
    };
    const auto count_low = [&] {
        for (int i = 0; i < 2000; ++i) {
            ko_mutex_guard low(mutexes[0]);
            ++counter;
        }
    };
    std::thread first = start(count);
    std::thread second = start(count_low);
    first.join();
    second.join();
    EXPECT_EQ(counter, 4000);
    EXPECT_EQ(ko_os_take_first_error(), KO_FIRST_ERROR_LOCK_ORDER);
}

TEST_F(OrderedMutexes, StayWithTheirHolder)
{
    ko_mutex* mutex = mutexes[KO_MUTEX_CALL_INFO];
    ko_mutex_lock_n(mutex, 3);
    start([&] {
        EXPECT_EQ(ko_mutex_unlock(mutex), PJ_EBUG);
        EXPECT_EQ(ko_os_take_first_error(), KO_FIRST_ERROR_NOT_OWNER);
        int32_t depth = -1;
        EXPECT_EQ(ko_mutex_unlock_all(mutex, &depth), PJ_EBUG);
        EXPECT_EQ(depth, 0);
        EXPECT_EQ(ko_os_take_first_error(), KO_FIRST_ERROR_NOT_LOCKED);
        EXPECT_TRUE(ko_mutex_release_if_held(mutex));
    }).join();

    int32_t depth = 0;
    EXPECT_EQ(ko_mutex_unlock_all(mutex, &depth), PJ_SUCCESS);
    EXPECT_EQ(depth, 3);
    EXPECT_EQ(ko_mutex_lock_n(mutex, depth), PJ_SUCCESS);
    EXPECT_TRUE(ko_mutex_assert_locked({mutexes[0], mutex}));
    EXPECT_EQ(ko_os_take_first_error(), 0);

    EXPECT_FALSE(ko_mutex_release_if_held(mutex));
    EXPECT_EQ(ko_os_take_first_error(), KO_FIRST_ERROR_STILL_HELD);
    start([&] { ko_mutex_guard guard(mutex); }).join();
}

TEST_F(OrderedMutexes, KnowHoldersThatHaveNoThreadRecord)
{
    ko_mutex* mutex = mutexes[KO_MUTEX_TRANSPORT_RX];
    std::thread([&] {
        ko_mutex_lock(mutex);
        std::thread([&] {
            EXPECT_TRUE(ko_mutex_release_if_held(mutex));
            EXPECT_EQ(ko_mutex_unlock(mutex), PJ_EBUG);
            EXPECT_EQ(ko_os_take_first_error(), KO_FIRST_ERROR_NOT_OWNER);
        }).join();
        ko_thread_register_if_needed();  // it stays the holder
        EXPECT_EQ(ko_mutex_unlock(mutex), PJ_SUCCESS);
    }).join();
}

TEST(OrderedMutex, MayComeAndGoWhileOthersAreChecked)
{
    ASSERT_EQ(pj_init(), PJ_SUCCESS);
    // Two transports at a time: one gets the slots, the other's mutexes are not tested.
    const auto run_transports = [] {
        for (int i = 0; i < 200; ++i) {
            test_pool pool;
            std::array<ko_mutex*, 5> mutexes{};
            const std::array<int32_t, 5> slots{3, 4, 5, 6, 8};
            for (size_t m = 0; m < slots.size(); ++m)
                ASSERT_EQ(ko_mutex_create_simple(pool, "transport", slots[m], &mutexes[m]), PJ_SUCCESS);
            for (const size_t first : {0, 4}) {  // the second round takes them in the wrong order
                ko_mutex_guard outer(mutexes[first]);
                ko_mutex_guard inner(mutexes[4 - first]);
            }
            for (ko_mutex* mutex : mutexes)
                ASSERT_EQ(ko_mutex_destroy(mutex), PJ_SUCCESS);
        }
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; ++i)
        threads.push_back(start(run_transports));
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_NE(ko_os_take_first_error(), 0);
}

TEST(WaitUntilAllZero, EndsWithTheCountersOrTheTime)
{
    std::atomic<int32_t> busy{1};
    std::atomic<int32_t> idle{0};
    ko_os_take_first_error();
    EXPECT_EQ(ko_os_wait_until_all_zero({&busy, &idle}, 20), 1u);
    EXPECT_EQ(ko_os_take_first_error(), KO_FIRST_ERROR_WAIT_TIMED_OUT);

    std::thread worker([&] { busy = 0; });
    EXPECT_EQ(ko_os_wait_until_all_zero({&busy, &idle}, 60'000), 0u);
    worker.join();
}
