/// Calls end from any thread, at any moment.

#include <thread>

#include <gmock/gmock.h>

#include "engine_fixture.h"
#include "signaling/call_end.h"
#include "signaling/message_handlers.h"
#include "state/engine_state.h"

namespace {

using testing::ElementsAre;

/// The workers of the media endpoint rest while a call is taken apart.
class CallEnd : public engine_fixture {
protected:
    CallEnd() { settings.option_bits = KO_APP_PAUSE_MEDIA_WORKERS; }
};

TEST_F(CallEnd, LeavesNothingOfTheCall)
{
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    // The refused start must not disturb the running call: one offer and one terminate are all
    // that is sent.
    EXPECT_EQ(start_call("B"), KO_ECALL_ALREADY_STARTED);
    EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    EXPECT_EQ(ko_call_end(1), KO_ECALL_NOT_ACTIVE);

    EXPECT_THAT(sent_tags(), ElementsAre("offer", "terminate"));
    EXPECT_THAT(told_states(), ElementsAre(kCallStateCalling, kCallStateNone));
    EXPECT_EQ(count_events(KO_EVENT_CALL_IS_ENDING), 1U);
    // Without a pool there is no call. The worker, the timers and the mark for ending must be gone
    // as well, or they would reach into the next call.
    EXPECT_EQ(ctx()->pool, nullptr);
    EXPECT_EQ(ctx()->timers.worker, nullptr);
    EXPECT_EQ(pj_timer_heap_count(ko_call_engine().call_timer_heap), 0U);
    EXPECT_FALSE(ctx()->is_ending);
}

TEST_F(CallEnd, FollowsASetUpThatFails)
{
    // This is no valid device address, so the start fails during its set-up.
    set_text(settings.self_device_raw_jid, "nobody");
    EXPECT_NE(start_call("A"), PJ_SUCCESS);
    EXPECT_EQ(ctx()->pool, nullptr);
    EXPECT_EQ(count_events(KO_EVENT_CALL_IS_ENDING), 0U) << "it never began";

    set_text(settings.self_device_raw_jid, SELF);
    // The same call id works now, so the failed start has left nothing that blocks it.
    EXPECT_EQ(start_call("A"), PJ_SUCCESS);
}

/// By the application, as soon as it is told.
TEST_F(CallEnd, WhileItStarts)
{
    // The call ends inside start_call(), once when its state is told and once after the offer has
    // gone out. Both times the start must report that no call is left.
    for (const ko_call_event_id moment : {KO_EVENT_CALL_STATE_CHANGED, KO_EVENT_CALL_OFFER_SENT}) {
        set_on_event([moment](ko_call_event_id id) {
            if (id == moment)
                ko_call_end(0);
        });
        EXPECT_EQ(start_call("A"), KO_ECALL_NOT_ACTIVE);
        EXPECT_EQ(ctx()->pool, nullptr);
    }
}

/// A message that was held back comes in there, and that thread can't wait for itself.
TEST_F(CallEnd, OnTheTimerThread)
{
    // Group updates are held back by these settings and handled later on the timer thread.
    settings.enable_group_call_buffer = true;
    settings.group_call_buffer_process_delay = 1;
    settings.group_call_buffer_participants_threshold = 1;
    // The own user is in every update; the others are appended, so an empty string leaves the user
    // alone in the call.
    const auto update = [](const std::string& transaction_id, const std::string& peers) {
        return receive_message("<group_update call-id='A'><group_info media='audio' transaction-id='" + transaction_id +
                                   "'><user jid='100@@' state='connected'><device jid='100.0:1@@'/></user>" + peers +
                                   "</group_info></group_update>",
                               "A@call");
    };
    const std::string others =
        "<user jid='200@@' state='connected'><device jid='200@@'/></user>"
        "<user jid='300@@' state='receipt'><device jid='300@@'/></user>";
    ASSERT_EQ(start_call("A", {"200@@", "300@@"}), PJ_SUCCESS);
    ASSERT_EQ(update("1", others), PJ_SUCCESS);
    {
        // While this is held the timer thread can't handle an update, so the last one is certain
        // to be still waiting when the state is checked.
        const ko_mutex_guard lock(ko_call_engine().api_mutex);  // the thread waits for it
        ASSERT_EQ(update("2", others), PJ_SUCCESS);
        ASSERT_EQ(update("3", ""), PJ_SUCCESS);
        // The update without peers has not ended the call on this thread, which shows that it was
        // held back.
        EXPECT_EQ(ko_call_get_call_state(), kCallStateCalling);
    }
    // The mutex has to be free by now, or the timer thread could never end the call.
    ASSERT_TRUE(wait_for_event(KO_EVENT_CALL_STATE_CHANGED, 2));  // calling, then none
    EXPECT_EQ(start_call("B"), PJ_SUCCESS);
}

/// Who waits for another thread in the middle of its work finds the call again.
TEST_F(CallEnd, AfterThoseWhoStillUseTheCall)
{
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    // The other thread may be done before this looks, so a missing pool counts too. Checking
    // is_ending alone could miss the short time in which it is set.
    const auto is_ending = [] {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        return ctx()->is_ending || !ctx()->pool;
    };
    std::thread other;
    {
        const ko_stream_mutex_guard lock;
        {
            // Gives up the stream mutex held by the outer guard and takes it back at the end of
            // this scope, as code does that waits for another thread.
            const ko_stream_mutex_release released;
            other = std::thread([] { ko_call_end(0); });
            EXPECT_TRUE(happens(is_ending));
        }
        // The other thread has begun to end the call, but the call must still be whole for the one
        // that holds the mutex again.
        EXPECT_NE(ctx()->timers.worker, nullptr);
    }
    // Only after the guard is gone: the other thread needs the mutex to finish, and joining while
    // holding it would block both for good.
    other.join();
    EXPECT_EQ(ctx()->pool, nullptr);
}

TEST_F(CallEnd, FromSeveralThreadsWhileOthersUseTheEngine)
{
    const size_t memory_before = used_memory();
    constexpr int CALLS = 1000;
    std::vector<std::thread> threads;
    std::atomic<int> started = 0;
    // Four threads start and end calls of the same id, half of them with 0 and half with 1. A
    // start fails while another thread's call runs, and only successful ones count.
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([&started, ended_by_me = i % 2] {
            while (started < CALLS) {
                started += start_call("A") == PJ_SUCCESS;
                // This runs even if the start failed, so a thread often ends a call that another
                // one has started.
                ko_call_end(ended_by_me);
            }
        });
    }
    // One more thread uses whatever call there is. It may vanish between any two of these lines,
    // so the results are ignored.
    threads.emplace_back([&started] {
        while (started < CALLS) {
            ko_call_info info;
            ko_call_get_call_info(&info);
            ko_call_accept();
            receive_message("<mute call-id='A' call-creator='100@@' mute='1'/>");
        }
    });
    for (std::thread& thread : threads)
        thread.join();
    // The number is compared with started and not with CALLS: several threads can pass the check
    // at 999 and each add one more.
    EXPECT_EQ(count_events(KO_EVENT_CALL_IS_ENDING), static_cast<size_t>(started));
    EXPECT_EQ(ctx()->pool, nullptr);
    EXPECT_EQ(pj_timer_heap_count(ko_call_engine().call_timer_heap), 0U);
    EXPECT_EQ(used_memory(), memory_before);
}

/// What a peer's Terminate does, by who sends it and why.
TEST_F(CallEnd, ByAPeersTerminate)
{
    // The device 200.0:3 ends the call only once the callee's device is determined. A removed user
    // stays in a call that has a link token and is told of the removal; without the token the same
    // reason ends the call.
    const struct {
        const char* sender;
        const char* reason;
        const char* link_token;
        bool ends;
        bool has_answered = false;
    } cases[] = {
        {"200@@", "", "", true},
        {"200.0:3@@", "", "", false},  // only the primary device speaks for the user that is called
        {"200.0:3@@", "", "", true, true},
        {"200@@", "user_removed", "TOKEN", false},
        {"200@@", "user_removed", "", true},
    };
    settings.enable_removal = true;
    for (const auto& [sender, reason, link_token, ends, has_answered] : cases) {
        SCOPED_TRACE(std::string(sender) + reason + link_token);
        clear();
        ASSERT_EQ(start_call("A"), PJ_SUCCESS);
        // Held to the end of the round, so no other thread changes the call between the handler
        // and the checks.
        const ko_stream_mutex_guard lock;
        set_text(ctx()->link.token, link_token);
        ctx()->signaling.is_callee_device_determined = has_answered;
        test_pool pool;
        terminate_message terminate;
        terminate.target_jid = terminate.target_device_jid = device_of(pool, sender);
        set_text(terminate.reason, reason);
        EXPECT_EQ(handle_terminate(ctx(), terminate), PJ_SUCCESS);
        EXPECT_EQ(ctx()->state == kCallStateNone, ends);
        EXPECT_EQ(count_events(KO_EVENT_USER_REMOVED), link_token[0] ? 1U : 0U);
        // Ends the call in the rows where the Terminate did not, or the next start would be
        // refused. In the others it runs without a call.
        end_current_call(ctx());
    }
}

/// The application ends the call as soon as it is told that the peer hung up, and calls somebody else.
TEST_F(CallEnd, ATerminateEndsOnlyItsOwnCall)
{
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    // No success, so the test also fails if the callback never runs.
    pj_status_t next = -1;
    set_on_event([&next](ko_call_event_id id) {
        if (id == KO_EVENT_CALL_TERMINATE_RECEIVED) {
            // This runs in the middle of handling the Terminate for A. When the handler goes on,
            // the context already belongs to B, and it must not end that one.
            ko_call_end(0);
            next = start_call("B", {"300@@"});
        }
    });
    EXPECT_EQ(receive_message("<terminate call-id='A' call-creator='100.0:1@@'/>"), PJ_SUCCESS);
    // The callback refers to a local variable and must be gone before the test returns, as the new
    // call can still cause events.
    set_on_event(nullptr);
    EXPECT_EQ(next, PJ_SUCCESS);
    EXPECT_EQ(ctx()->state, kCallStateCalling) << "the new call is gone";
}

}  // namespace
