/*
 * Checks that a call's end clears the one shared context, so that another call can begin. Calls
 * are ended by the user, by a set-up that fails, from within a timer's event and by threads that
 * race each other. The fixture records stanzas, states and events, and the tests compare these
 * with what is left in the context.
 */
#include <thread>

#include <gmock/gmock.h>

#include "engine_fixture.h"
#include "ko_call/call_timers.h"
#include "ko_call_signaling/call_end.h"

namespace {

using testing::ElementsAre;

class CallEnd : public engine_fixture {};

TEST_F(CallEnd, LeavesNothingOfTheCall)
{
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    // The refused start must leave the first call alone: the lists below show one offer and one
    // change to calling.
    EXPECT_EQ(start_call("B"), KO_ECALL_ALREADY_STARTED);
    EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    EXPECT_EQ(ko_call_end(1), KO_ECALL_NOT_ACTIVE);

    EXPECT_THAT(sent_tags(), ElementsAre("offer", "terminate"));
    EXPECT_THAT(told_states(), ElementsAre(kCallStateCalling, kCallStateNone));
    EXPECT_EQ(count_events(KO_EVENT_CALL_IS_ENDING), 1U);
    EXPECT_EQ(ctx()->pool, nullptr);
    EXPECT_EQ(ctx()->timers.worker, nullptr);
    EXPECT_EQ(pj_timer_heap_count(ko_call_engine().call_timer_heap), 0U);
    EXPECT_FALSE(ctx()->is_ending);
}

TEST_F(CallEnd, FollowsASetUpThatFails)
{
    set_text(settings.self_device_raw_jid, "nobody");
    EXPECT_NE(start_call("A"), PJ_SUCCESS);
    EXPECT_EQ(ctx()->pool, nullptr);

    // With the device's own JID back, the next start shows that the failed one left nothing in the
    // way.
    set_text(settings.self_device_raw_jid, SELF);
    EXPECT_EQ(start_call("A"), PJ_SUCCESS);
}

/// The thread that polls the timers can't wait for itself.
TEST_F(CallEnd, OnTheTimerThread)
{
    settings.group_lonely_wait = 1;
    ASSERT_EQ(start_call("A", {"200@@", "300@@"}), PJ_SUCCESS);
    set_on_event([](ko_call_event_id id) {
        if (id == KO_EVENT_LONELY_STATE_TIMEOUT)
            end_current_call(ctx());
    });
    {
        // The entry is changed under the stream mutex, and the guard's block ends before the wait,
        // so that the timer thread can take the mutex.
        const ko_stream_mutex_guard lock;
        ctx()->group.is_lonely_state_enabled = true;
        ASSERT_EQ(schedule_call_timer_entry(ctx(), &ctx()->timers.caller_lonely, 1), PJ_SUCCESS);
    }
    ASSERT_TRUE(wait_for_event(KO_EVENT_CALL_IS_ENDING));
    EXPECT_EQ(start_call("B"), PJ_SUCCESS);
}

TEST_F(CallEnd, FromSeveralThreadsWhileOthersStart)
{
    constexpr int CALLS = 1000;
    std::vector<std::thread> threads;
    std::atomic<int> started = 0;
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([&started, ended_by_me = i % 2] {
            // The count may pass CALLS: at 999 all four threads can enter once more, which is why
            // the events are compared with `started`.
            while (started < CALLS) {
                started += start_call("A") == PJ_SUCCESS;
                // Either thread's call may be hit here, also one that another thread has just
                // started.
                ko_call_end(ended_by_me);
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(count_events(KO_EVENT_CALL_IS_ENDING), static_cast<size_t>(started));
    EXPECT_EQ(ctx()->pool, nullptr);
    EXPECT_EQ(pj_timer_heap_count(ko_call_engine().call_timer_heap), 0U);
}

}  // namespace
