/// Timer heaps, also with several threads.

#include <pj/timer.h>

#include <algorithm>
#include <memory>
#include <random>
#include <set>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include <pj/status.h>
#include <pj/time.h>

#include "testing/test_pool.h"

namespace {

// As a delay: due at once.
constexpr pj_time_val NOW{0, 0};
// A poll writes this to both fields of the next delay when the heap is empty.
constexpr int32_t NEVER = 2147483647;

// Gives each test a heap guarded by a mutex. The destructor body destroys the heap while the pool,
// a member, still exists.
class Timer : public testing::Test {
protected:
    Timer() { create(10); }
    ~Timer() override { pj_timer_heap_destroy(heap); }

    // Replaces the heap by one with this initial capacity. The default of 10 is far less than some
    // tests schedule, so the heap has to grow there.
    void create(size_t count)
    {
        if (heap)
            pj_timer_heap_destroy(heap);
        EXPECT_EQ(pj_timer_heap_create(pool, count, &heap), 0);
        pj_lock_t* lock = nullptr;
        // This mutex isn't recursive, yet callbacks in these tests schedule and poll. That works
        // only if the heap releases it while a callback runs.
        EXPECT_EQ(pj_lock_create_simple_mutex(pool, "timers", &lock), 0);
        // With true the heap owns the lock and destroys it along with itself; the fixture keeps no
        // handle to it.
        pj_timer_heap_set_lock(heap, lock, true);
    }

    // Keeps polling without a pause, also while the remaining entries aren't due yet. An entry
    // that schedules itself again keeps the loop going, so callbacks must stop doing so at some
    // point.
    void poll_until_empty()
    {
        while (pj_timer_heap_count(heap) > 0)
            pj_timer_heap_poll(heap, nullptr);
    }

    test_pool pool;
    pj_timer_heap_t* heap = nullptr;
};

TEST_F(Timer, FiresInOrderWhatSeveralThreadsScheduled)
{
    struct record {
        pj_timer_entry entry;
        bool cancelled = false;
        std::vector<record*>* fired = nullptr;
    };
    std::vector<record*> fired;
    // Sized once and never resized, because the heap and user_data hold pointers to the elements.
    std::vector<record> records(4000);
    const auto on_timer = [](pj_timer_heap_t*, pj_timer_entry* entry) {
        auto* self = static_cast<record*>(entry->user_data);
        pj_time_val now;
        pj_gettickcount(&now);
        EXPECT_FALSE(pj_time_val_less(now, entry->due));
        // Needs no lock: nothing polls until the scheduling threads have been joined, so callbacks
        // run on the main thread alone.
        self->fired->push_back(self);
    };

    std::vector<std::thread> threads;
    for (size_t part = 0; part < 4; ++part) {
        threads.emplace_back([&, part] {
            // A fixed seed per thread repeats the same delays and choices on each run; just the
            // interleaving differs.
            std::minstd_rand random(static_cast<unsigned>(part));
            for (size_t i = part; i < records.size(); i += 4) {
                record& each = records[i];
                each.fired = &fired;
                pj_timer_entry_init(&each.entry, 0, &each, on_timer);
                const pj_time_val delay{0, static_cast<int32_t>(random() % 50)};
                EXPECT_EQ(pj_timer_heap_schedule(heap, &each.entry, &delay), 0);
                // Picks one of this thread's own records up to the current one, all scheduled
                // before. For part 1 and i = 9, i / 4 + 1 is 3, so the choice is among 1, 5 and 9.
                record& earlier = records[part + 4 * (random() % (i / 4 + 1))];
                // Cancel returns 1 just for an entry that was still scheduled, so a record picked
                // twice is counted once.
                if (random() % 3 == 0 && pj_timer_heap_cancel(heap, &earlier.entry) == 1)
                    earlier.cancelled = true;
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    poll_until_empty();

    // Equal due times may fire in either order; the strict comparison lets them pass.
    EXPECT_TRUE(std::is_sorted(fired.begin(), fired.end(), [](const record* a, const record* b) {
        return pj_time_val_less(a->entry.due, b->entry.due);
    }));
    for (const record* each : fired)
        EXPECT_FALSE(each->cancelled);
    const auto cancelled = std::count_if(records.begin(), records.end(), [](const record& r) { return r.cancelled; });
    // Without a single cancellation the checks around it would prove little.
    EXPECT_GT(cancelled, 0);
    EXPECT_EQ(fired.size() + static_cast<size_t>(cancelled), records.size());
}

// Each planned run must end up either fired or cancelled. Even entries plan one run and may be
// cancelled, odd ones plan three and never are, so the sum is 1500 * 1 + 1500 * 3 = 6000.
TEST_F(Timer, LosesNothingWhilePollersAndUsersRace)
{
    static std::atomic<int> fired;
    fired = 0;
    // `users` counts the scheduling threads still at work; the pollers stop when it reaches 0.
    std::atomic<int> scheduled{0}, cancelled{0}, users{3};

    // Each entry schedules itself again until it has run three times.
    const auto on_timer = [](pj_timer_heap_t* timers, pj_timer_entry* entry) {
        ++fired;
        // The id serves as the number of runs left: an entry that starts with 3 schedules itself
        // twice more.
        if (--entry->id > 0) {
            EXPECT_EQ(pj_timer_heap_schedule(timers, entry, &NOW), 0);
        }
    };
    std::vector<pj_timer_entry> entries(3000);
    std::vector<std::thread> threads;
    for (size_t part = 0; part < 3; ++part) {
        threads.emplace_back([&, part] {
            for (size_t i = part; i < entries.size(); i += 3) {
                const bool once = i % 2 == 0;
                pj_timer_entry_init(&entries[i], once ? 1 : 3, nullptr, on_timer);
                EXPECT_EQ(pj_timer_heap_schedule(heap, &entries[i], &NOW), 0);
                // Taken from `once` and not from the entry's id, which a poller's callback may
                // already have lowered.
                scheduled += once ? 1 : 3;
                if (once)
                    cancelled += pj_timer_heap_cancel(heap, &entries[i]);
            }
            --users;
        });
    }
    for (int i = 0; i < 2; ++i) {
        threads.emplace_back([&] {
            while (users > 0)
                pj_timer_heap_poll(heap, nullptr);
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    // The pollers leave with the last user, when entries may still be waiting or have been
    // scheduled again.
    poll_until_empty();
    EXPECT_EQ(fired + cancelled, scheduled);
}

TEST_F(Timer, APollRunsAtMost64Callbacks)
{
    std::vector<pj_timer_entry> entries(100);
    for (pj_timer_entry& entry : entries) {
        pj_timer_entry_init(&entry, 0, nullptr, [](pj_timer_heap_t*, pj_timer_entry*) {});
        ASSERT_EQ(pj_timer_heap_schedule(heap, &entry, &NOW), 0);
    }
    // Starts with values that neither poll should leave, so the checks show that both write it.
    pj_time_val next{1, 1};
    EXPECT_EQ(pj_timer_heap_poll(heap, &next), 64u);
    // The 36 entries left are overdue, so the next poll is due after 0 ms, not a negative time.
    EXPECT_EQ(next.sec * 1000 + next.msec, 0);
    EXPECT_EQ(pj_timer_heap_poll(heap, &next), 36u);
    EXPECT_EQ(next.sec, NEVER);
    EXPECT_EQ(next.msec, NEVER);
}

// The ids of entries whose callbacks run are reserved: nobody else gets them, and the heap grows in time all the same.
TEST_F(Timer, CallbacksMayFillTheHeap)
{
    // Static, like the rest of the shared state here, since the callbacks can't capture.
    static pj_timer_entry nested[3], others[20];
    static std::set<int32_t> ids;
    static int fired;
    static const auto schedule = [](pj_timer_heap_t* timers, pj_timer_entry& entry) {
        EXPECT_EQ(pj_timer_heap_schedule(timers, &entry, &NOW), 0);
        EXPECT_TRUE(pj_timer_entry_running(&entry));
        // No id may come up twice within a round, as none is free again before the last entry has
        // been scheduled: the three outer callbacks are still running and the others haven't
        // fired.
        EXPECT_TRUE(ids.insert(entry.timer_id).second);
    };
    // Three polls deep, as if three threads polled at once, the last callback fills the heap.
    const auto nest = [](pj_timer_heap_t* timers, pj_timer_entry* entry) {
        ++fired;
        // Entry 0 schedules entry 1 and polls, which runs entry 1 inside this call; that one does
        // the same with entry 2, which schedules the 20 others.
        if (entry->id < 2) {
            schedule(timers, nested[entry->id + 1]);
            pj_timer_heap_poll(timers, nullptr);
            return;
        }
        for (pj_timer_entry& other : others)
            schedule(timers, other);
    };

    // Starting capacities from 0 to 7 make the heap grow at different depths of the nesting.
    for (size_t count = 0; count < 8; ++count) {
        create(count);
        // A new heap may hand out the same ids again.
        ids.clear();
        fired = 0;
        for (int32_t i = 0; i < 3; ++i)
            pj_timer_entry_init(&nested[i], i, nullptr, nest);
        for (pj_timer_entry& other : others)
            pj_timer_entry_init(&other, 0, nullptr, [](pj_timer_heap_t*, pj_timer_entry*) { ++fired; });
        schedule(heap, nested[0]);
        poll_until_empty();
        // 3 nested callbacks and 20 others.
        EXPECT_EQ(fired, 23);
    }
}

// The pool has no lock, so a heap of sufficient size must leave it alone.
TEST_F(Timer, ARepeatingTimerTakesNoMoreMemory)
{
    create(1);
    // Measured after the heap and its lock have been made, so what counts is the use by scheduling
    // and polling.
    const size_t used = pj_pool_get_used_size(pool);
    pj_timer_entry entry;
    // Runs three times, with the id going from 3 to 0, and schedules itself from within the
    // callback twice. The slot for one entry must suffice for that.
    pj_timer_entry_init(&entry, 3, nullptr, [](pj_timer_heap_t* timers, pj_timer_entry* self) {
        if (--self->id > 0) {
            EXPECT_EQ(pj_timer_heap_schedule(timers, self, &NOW), 0);
        }
    });
    EXPECT_EQ(pj_timer_heap_schedule(heap, &entry, &NOW), 0);
    poll_until_empty();
    EXPECT_EQ(entry.id, 0);
    EXPECT_EQ(pj_pool_get_used_size(pool), used);
}

TEST_F(Timer, SchedulesAndCancelsOnce)
{
    pj_timer_entry entry;
    pj_timer_entry_init(&entry, 7, nullptr, nullptr);
    pj_time_val time{100, 250};
    // Refused for want of a callback. The entry stays unscheduled, so it can be used once it has
    // one.
    EXPECT_EQ(pj_timer_heap_schedule(heap, &entry, &time), PJ_EINVAL);
    entry.callback = [](pj_timer_heap_t*, pj_timer_entry*) { FAIL(); };
    EXPECT_EQ(pj_timer_heap_cancel(heap, &entry), 0);
    EXPECT_EQ(pj_timer_heap_schedule(heap, &entry, &time), 0);
    EXPECT_EQ(pj_timer_heap_schedule(heap, &entry, &time), PJ_EINVALIDOP);
    EXPECT_TRUE(pj_timer_entry_running(&entry));
    // The entry records where it was scheduled: the caller's file, not the header that declares
    // the function.
    EXPECT_STREQ(entry.starter.file_name(), std::source_location::current().file_name());

    EXPECT_EQ(pj_timer_heap_poll(heap, &time), 0u);
    // The poll has overwritten `time` with the delay until the entry is due: at most the 100.250 s
    // asked for, and above 50 s even on a slow machine.
    EXPECT_GT(time.sec, 50);
    EXPECT_FALSE(pj_time_val_less({100, 250}, time));
    EXPECT_EQ(pj_timer_heap_earliest_time(heap, &time), 0);

    EXPECT_EQ(pj_timer_heap_cancel(heap, &entry), 1);
    EXPECT_EQ(pj_timer_heap_cancel(heap, &entry), 0);
    EXPECT_FALSE(pj_timer_entry_running(&entry));
    EXPECT_EQ(pj_timer_heap_earliest_time(heap, &time), PJ_ENOTFOUND);
}

}  // namespace
