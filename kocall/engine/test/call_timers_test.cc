/// The timers of a call.

#include "state/timer_entries.h"

#include <gmock/gmock.h>

#include <ko/voip_params.h>

#include "engine_fixture.h"
#include "state/call_state.h"

namespace {

using testing::ElementsAre;

class CallTimers : public engine_fixture {};

/// Each wait begins when the one before is over. Half an hour takes milliseconds.
TEST_F(CallTimers, AUserAloneInALinkedCallIsToldHowLongItGoesOn)
{
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    {
        // The lock covers only the changes to the call and is given back before time is made to
        // pass.
        const ko_stream_mutex_guard lock;
        set_text(ctx()->link.token, "TOKEN");
        constexpr uint32_t INTERVALS[] = {0, 600'000, 1'500'000, 1'800'000};
        std::ranges::copy(INTERVALS, ctx()->voip_params->connected_lonely_state_timer_intervals_ms);
        change_call_state(ctx(), kCallStateCallActive);
        change_call_state(ctx(), kCallStateConnectedLonely);
    }
    EXPECT_TRUE(let_time_bring(KO_EVENT_LONELY_STATE_TIMEOUT, 4));
    // Each event tells the last interval less the one reached: 1'800'000 - 0, then 1'800'000 -
    // 600'000 = 1'200'000, then 300'000, and 0 at the end.
    EXPECT_THAT(numbers_of(KO_EVENT_LONELY_STATE_TIMEOUT), ElementsAre(1'800'000, 1'200'000, 300'000, 0));
    uint32_t duration_msec = 0;
    EXPECT_EQ(ko_call_get_call_duration(&duration_msec), PJ_SUCCESS);
    EXPECT_GE(duration_msec, 1'800'000u);
}

TEST_F(CallTimers, ScheduledOnce)
{
    settings.lobby_timeout_min = 1;
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    const ko_stream_mutex_guard lock;
    EXPECT_EQ(schedule_lobby_timer(ctx()), PJ_SUCCESS);
    // The entry is still waiting, so scheduling it again is ignored and its time stays. Only
    // rescheduling moves it. Cancelling works once; the second time nothing waits any more, which
    // is reported as ignored, not as an error.
    EXPECT_EQ(schedule_call_timer_entry(ctx(), &ctx()->timers.lobby, 1), PJ_EIGNORED);
    EXPECT_EQ(reschedule_call_timer_entry(ctx(), &ctx()->timers.lobby, 60000), PJ_SUCCESS);
    EXPECT_EQ(cancel_call_timer_entry(&ctx()->timers.lobby), PJ_SUCCESS);
    EXPECT_EQ(cancel_call_timer_entry(&ctx()->timers.lobby), PJ_EIGNORED);
    // The application asked for none.
    EXPECT_NE(schedule_call_timer_entry(ctx(), &ctx()->timers.heartbeat, 0), PJ_SUCCESS);
}

}  // namespace
