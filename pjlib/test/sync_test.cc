/// Events and semaphores.

#include <pj/sync.h>

#include <unistd.h>

#include <atomic>
#include <fstream>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include <pj/lock.h>
#include <pj/status.h>

#include "testing/test_pool.h"

namespace {

/// A thread that waits for the event. The constructor returns when it sleeps there.
class waiter {
public:
    // Exercises events, semaphores, locks and readers-writer locks with real threads, above all at
    // the moments when one thread signals or destroys what another is using. A waiter starts a
    // thread that blocks on the event, and its constructor returns once the system reports that
    // thread asleep, so a test can signal knowing that somebody waits. When the wait ends, the
    // thread checks its result and raises the released counter. The destructor joins, so the event
    // has to release each waiter or the test hangs.
    waiter(pj_event_t* event, std::atomic<int>* released, pj_status_t expected = PJ_SUCCESS)
        : thread_([=, this] {
              id_ = gettid();
              EXPECT_EQ(pj_event_wait(event), expected);
              ++*released;
          })
    {
        // The id stays 0 until the thread has started. From then on the state 'S' means that it
        // sleeps.
        while (id_ == 0 || state() != 'S')
            std::this_thread::yield();
    }
    ~waiter() { thread_.join(); }

private:
    char state() const
    {
        std::ifstream stat("/proc/self/task/" + std::to_string(id_) + "/stat");
        std::string text;
        std::getline(stat, text);
        // The thread's name stands in parentheses and may itself hold spaces or parentheses, so
        // the search starts from the last ')'. In "42 (a b) S 1" the state is two places after it.
        return text.at(text.rfind(')') + 2);
    }

    // Members are initialised in this order, so the id exists before the thread starts and writes
    // to it.
    std::atomic<pid_t> id_{0};
    std::thread thread_;
};

TEST(Event, ResetRightAfterSetStillReleasesWhoWaits)
{
    for (const bool manual_reset : {true, false}) {
        SCOPED_TRACE(manual_reset);
        const test_pool pool;
        pj_event_t* event = nullptr;
        ASSERT_EQ(pj_event_create(pool, "exit", manual_reset, false, &event), PJ_SUCCESS);
        std::atomic<int> released{0};
        {
            const waiter first(event, &released), second(event, &released), third(event, &released);
            const int each_time = manual_reset ? 3 : 1;
            // With manual reset one set frees all three, and the loop runs once. Otherwise each
            // set frees one, and the loop runs for 1, 2 and 3.
            for (int expected = each_time; expected <= 3; expected += each_time) {
                pj_event_set(event);
                // The reset can come before any waiter has woken up. Who was waiting at the set
                // must still be released, so a waiter cannot rely on finding the event set when it
                // wakes.
                pj_event_reset(event);
                while (released < expected)
                    std::this_thread::yield();
                EXPECT_EQ(released, expected);
            }
        }
        // The waiters were joined at the end of the block above, so no one else uses the event,
        // and no signal may be left over.
        EXPECT_EQ(pj_event_timed_wait(event, 0), PJ_ETIMEDOUT);
        EXPECT_EQ(pj_event_destroy(event), PJ_SUCCESS);
    }
}

TEST(Event, StaysSetUntilResetOrTaken)
{
    for (const bool manual_reset : {true, false}) {
        SCOPED_TRACE(manual_reset);
        const test_pool pool;
        pj_event_t* event = nullptr;
        ASSERT_EQ(pj_event_create(pool, nullptr, manual_reset, true, &event), PJ_SUCCESS);
        EXPECT_EQ(pj_event_timed_wait(event, 10), PJ_SUCCESS);
        // The first wait takes the signal of an event that resets itself, while a manual one stays
        // set.
        EXPECT_EQ(pj_event_timed_wait(event, 10), manual_reset ? PJ_SUCCESS : PJ_ETIMEDOUT);
        pj_event_reset(event);
        EXPECT_EQ(pj_event_timed_wait(event, 10), PJ_ETIMEDOUT);
        pj_event_destroy(event);
    }
}

TEST(Semaphore, CountsUpToItsMaximum)
{
    const test_pool pool;
    pj_sem_t* sem = nullptr;
    // An initial count of 3 is above the maximum of 2.
    EXPECT_EQ(pj_sem_create(pool, nullptr, 3, 2, &sem), PJ_EINVAL);
    ASSERT_EQ(pj_sem_create(pool, nullptr, 0, 2, &sem), PJ_SUCCESS);
    EXPECT_EQ(pj_sem_timed_wait(sem, 10), PJ_ETIMEDOUT);
    EXPECT_EQ(pj_sem_post(sem), PJ_SUCCESS);
    EXPECT_EQ(pj_sem_post(sem), PJ_SUCCESS);
    // A post at the maximum fails and leaves the count at 2.
    EXPECT_NE(pj_sem_post(sem), PJ_SUCCESS);
    EXPECT_EQ(pj_sem_get_value(sem), 2);
    EXPECT_EQ(pj_sem_wait(sem), PJ_SUCCESS);
    EXPECT_EQ(pj_sem_trywait(sem), PJ_SUCCESS);
    EXPECT_EQ(pj_sem_trywait(sem), PJ_ETIMEDOUT);
    EXPECT_EQ(pj_sem_get_value(sem), 0);
    pj_sem_destroy(sem);
}

// Tear-down frees everything right after the last signal, while the thread on its other side is still inside the call.

TEST(Event, MayEndRightAfterItsSet)
{
    // The outcome depends on how the threads interleave, hence the many rounds.
    for (int round = 0; round < 100; ++round) {
        std::atomic<int> released{0};
        auto pool = std::make_unique<test_pool>();
        pj_event_t* event = nullptr;
        ASSERT_EQ(pj_event_create(*pool, nullptr, true, false, &event), PJ_SUCCESS);
        // This is joined at the end of the round, when the pool is already gone. The counter is
        // declared before it and so outlives the thread.
        const waiter other(event, &released);
        pj_event_set(event);
        pj_event_destroy(event);
        pool.reset();
    }
}

TEST(Event, ItsEndReleasesWhoStillWaits)
{
    const test_pool pool;
    pj_event_t* event = nullptr;
    ASSERT_EQ(pj_event_create(pool, nullptr, true, false, &event), PJ_SUCCESS);
    std::atomic<int> released{0};
    // Both waits must end with PJ_EGONE, so that a waiter can tell the event's end from a signal.
    const waiter first(event, &released, PJ_EGONE), second(event, &released, PJ_EGONE);
    pj_event_destroy(event);
}

TEST(Semaphore, MayEndRightAfterItsPost)
{
    for (int round = 0; round < 100; ++round) {
        auto pool = std::make_unique<test_pool>();
        pj_sem_t* sem = nullptr;
        ASSERT_EQ(pj_sem_create(*pool, nullptr, 0, 1, &sem), PJ_SUCCESS);
        std::thread other([=] { pj_sem_post(sem); });
        // The wait can return while the other thread is still inside its post, and the semaphore
        // and its memory go before that thread is joined.
        pj_sem_wait(sem);
        pj_sem_destroy(sem);
        pool.reset();
        other.join();
    }
}

TEST(Lock, IsRecursiveAndKeepsOthersOut)
{
    const struct {
        pj_status_t (*create)(pj_pool_t*, const char*, pj_lock_t**);
        pj_status_t for_others;
    } cases[] = {{pj_lock_create_simple_mutex, PJ_EUNKNOWN},
                 {pj_lock_create_recursive_mutex, PJ_EUNKNOWN},
                 {pj_lock_create_null_mutex, PJ_SUCCESS}};
    // The simple mutex is expected to be recursive as well. The null mutex locks nothing, so
    // another thread gets it at any time.
    for (const auto& [create, for_others] : cases) {
        const test_pool pool;
        pj_lock_t* lock = nullptr;
        ASSERT_EQ(create(pool, "lock", &lock), PJ_SUCCESS);
        EXPECT_EQ(pj_lock_acquire(lock), PJ_SUCCESS);
        EXPECT_EQ(pj_lock_tryacquire(lock), PJ_SUCCESS);
        // One of two acquisitions is given back, so the lock is still held when the other thread
        // tries it.
        EXPECT_EQ(pj_lock_release(lock), PJ_SUCCESS);
        std::thread([&, expected = for_others] { EXPECT_EQ(pj_lock_tryacquire(lock), expected); }).join();
        EXPECT_EQ(pj_lock_release(lock), PJ_SUCCESS);
        EXPECT_EQ(pj_lock_destroy(lock), PJ_SUCCESS);
    }
}

TEST(ReadersWriterLock, ReadersShareAndWritersAreAlone)
{
    const test_pool pool;
    pj_rwmutex_t* mutex = nullptr;
    ASSERT_EQ(pj_rwmutex_create(pool, nullptr, &mutex), PJ_SUCCESS);

    pj_rwmutex_lock_read(mutex);
    // The second reader enters while the first still holds the lock. If readers kept each other
    // out, the join would never return.
    std::thread([=] {
        pj_rwmutex_lock_read(mutex);
        pj_rwmutex_unlock_read(mutex);
    }).join();
    pj_rwmutex_unlock_read(mutex);

    // The lock is the sole protection of these plain integers. Writers raise both together, so a
    // reader that finds them unequal got in during a write.
    int left = 0, right = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 1000; ++round) {
                pj_rwmutex_lock_write(mutex);
                ++left;
                ++right;
                pj_rwmutex_unlock_write(mutex);
                pj_rwmutex_lock_read(mutex);
                EXPECT_EQ(left, right);
                pj_rwmutex_unlock_read(mutex);
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    // Four threads with 1000 rounds each give 4000, and a lost increment would leave less.
    EXPECT_EQ(left, 4000);
    pj_rwmutex_destroy(mutex);
}

}  // namespace
