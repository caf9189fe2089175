/// What the application is told about a call that is over, and about its segments.

#include "reports/call_reports.h"

#include <cmath>

#include <gmock/gmock.h>

#include "engine_fixture.h"
#include "state/call_outcome.h"
#include "state/call_state.h"
#include "state/group_call.h"

namespace {

using enum fs_column;

class CallReports : public engine_fixture {
protected:
    /// Everybody is there; the media are not.
    static void begin_call(const std::vector<const char*>& peers = {PEER})
    {
        EXPECT_EQ(start_call("A", peers), PJ_SUCCESS);
        const ko_stream_mutex_guard lock;
        change_call_state(ctx(), kCallStateCallActive);
        // Set by hand because no media run here that could bring this result.
        set_call_result(ctx(), kCallResultConnected);
        for (ko_call_participant* participant : ko_participants(ctx()->group_call))
            participant->info.state = kParticipantStateConnected;
        clear();
    }
    // Makes a report while the call goes on, with the API mutex taken before the stream mutex.
    static void report(ko_report_reason reason)
    {
        const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
        const ko_stream_mutex_guard lock;
        prepare_ko_call_fieldstats(ctx(), reason);
    }
    /// Of each row, whether it is the last one.
    static std::vector<bool> ends_of_rows()
    {
        std::vector<bool> ends;
        for (const engine_fixture::report& each : reports())
            ends.push_back(each.is_last);
        return ends;
    }
};

TEST_F(CallReports, ACallBetweenTwoHasOneRow)
{
    begin_call();
    let_time_pass(std::chrono::seconds(10));
    EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    ASSERT_THAT(ends_of_rows(), testing::ElementsAre(true));
    const field_stats_record row = reports()[0].row;
    EXPECT_EQ(row.call_side, 1);
    EXPECT_EQ(row.call_result, double{kCallResultConnected});
    // Times are in milliseconds, and the tolerance covers what the test itself takes.
    EXPECT_NEAR(row.call_t, 10'000, 1000);
    // Type 1 is the single row of a call between two. In a group call the own row has type 2 and
    // that of a peer type 3.
    EXPECT_EQ(row.value(field_stats_row_type), 1);
    EXPECT_EQ(row.value(num_connected_participants), 2);
    // Found at position 0, the reported id has to be the beginning of the peer's full address.
    EXPECT_EQ(with_user_domain("200@@").find(row.owner.peer_id), 0) << row.owner.peer_id;
}

TEST_F(CallReports, ACallThatNobodyTookIsReportedToo)
{
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    ASSERT_THAT(ends_of_rows(), testing::ElementsAre(true));
    // NaN marks a field that was never set. A zero would claim a call of no length.
    EXPECT_TRUE(std::isnan(reports()[0].row.call_t));
}

/// Sound and pictures have rows of their own, whatever came between.
TEST_F(CallReports, TimesWithVideoAreReportedApart)
{
    begin_call();
    // The flag tells whether the time that ends here had video.
    const auto save = [](bool video) {
        const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
        const ko_stream_mutex_guard lock;
        let_time_pass(std::chrono::seconds(10));
        EXPECT_EQ(ko_call_save_field_stats_for_1_to_1_call(ctx(), call_get_peer_participant(ctx()), video), PJ_SUCCESS);
    };
    // Ten seconds each without video, with it and without it again. The first and the last are
    // added up to 20 seconds in one row, and the 10 seconds with video get the other. Both rows
    // come only at the end of the call.
    save(false);
    save(true);
    let_time_pass(std::chrono::seconds(10));
    EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    ASSERT_THAT(ends_of_rows(), testing::ElementsAre(false, true));
    EXPECT_NEAR(reports()[0].row.call_t, 20'000, 1000);
    EXPECT_NEAR(reports()[1].row.call_t, 10'000, 1000);
    EXPECT_NEAR(reports()[0].row.value(rx_sub_on_screen_dur), 20'000, 1000);
}

/// Also when two get video, others come, and the two are alone again.
TEST_F(CallReports, EachMomentIsReportedOnce)
{
    begin_call();
    // As above, the flag describes the time before the change.
    const auto change_video = [](bool before) {
        const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
        const ko_stream_mutex_guard lock;
        EXPECT_EQ(ko_call_save_field_stats_for_1_to_1_call(ctx(), call_get_peer_participant(ctx()), before),
                  PJ_SUCCESS);
    };
    // The lengths 10, 20, 40 and 80 have a different sum for each combination, so a moment that is
    // merged or counted twice shows: 30, for instance, could only be the first two together.
    let_time_pass(std::chrono::seconds(10));
    change_video(false);
    let_time_pass(std::chrono::seconds(20));
    // Reports and closes what was gathered so far. The second report must not contain these 30
    // seconds again.
    report(kReportBecomesGroupCall);
    let_time_pass(std::chrono::seconds(40));
    change_video(true);
    let_time_pass(std::chrono::seconds(80));
    report(kReportBecomesGroupCall);

    std::vector<int> seconds;
    for (const engine_fixture::report& each : reports()) {
        constexpr int OF_PEER = 3;
        // Rows of peers would repeat the same times and are left out.
        if (each.row.value(field_stats_row_type) != OF_PEER)
            seconds.push_back(static_cast<int>(std::lround(each.row.call_t / 1000)));
    }
    EXPECT_THAT(seconds, testing::ElementsAre(10, 20, 40, 80));
}

TEST_F(CallReports, AGroupCallHasARowForEachParticipantAndSegment)
{
    begin_call({"200@@", "300@@"});
    // The camera is paused from the start and never resumed, so the pause runs across the change
    // of segment.
    ko_stopwatch_start(&ctx()->media.capture_paused);
    let_time_pass(std::chrono::seconds(10));
    report(kReportSegmentChange);
    let_time_pass(std::chrono::seconds(20));
    EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    // Three participants in two segments make six rows, and only the very last one is marked as
    // such.
    ASSERT_THAT(ends_of_rows(), testing::ElementsAre(false, false, false, false, false, true));
    // The own row comes last in its segment, so it is at index 2 in the first and at index 5 in
    // the second.
    const field_stats_record own = reports()[5].row;
    EXPECT_EQ(own.value(field_stats_row_type), 2);
    EXPECT_EQ(reports()[4].row.value(field_stats_row_type), 3);
    // The length is that of the segment alone, while the totals below go back to the start of the
    // call: 10 and 20 seconds make 30.
    EXPECT_NEAR(own.call_t, 20'000, 1000);
    EXPECT_NEAR(own.value(group_call_total_call_t_since_call_start), 30'000, 1000);
    EXPECT_NEAR(own.value(group_call_total_p3_call_t_since_call_start), 30'000, 1000);
    EXPECT_NEAR(reports()[2].row.value(camera_pause_t), 10'000, 1000);
    // The pause is split at the change of segment: 10 seconds went to the first, and the second
    // has its own 20, not 30.
    EXPECT_NEAR(own.value(camera_pause_t), 20'000, 1000) << "the camera stayed off";
}

TEST_F(CallReports, TheApplicationMayEndTheCallWhenItGetsARow)
{
    // One peer and two peers, since the two kinds of call give different rows.
    for (const std::vector<const char*>& peers : {std::vector{"200@@"}, std::vector{"200@@", "300@@"}}) {
        begin_call(peers);
        // The call ends at the first row, with the report still at work under both mutexes. It
        // must not touch the call after that.
        set_on_event([](ko_call_event_id id) {
            if (id == KO_EVENT_FIELD_STATS_READY)
                ko_call_end(0);
        });
        report(kReportSegmentChange);
        EXPECT_EQ(ctx()->pool, nullptr);
        // The next round sets up its call without the callback.
        set_on_event(nullptr);
    }
}

TEST_F(CallReports, WhoLeftALobbyIsReportedWithoutMedia)
{
    ASSERT_EQ(start_call("A", {"200@@", "300@@"}), PJ_SUCCESS);
    clear();
    {
        const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
        const ko_stream_mutex_guard lock;
        // Both values are set by hand, in place of the refusal that would bring them.
        ctx()->outcome.lobby_exit = kLobbyExitLobbyNack;
        ctx()->outcome.lobby_nack_code = 434;
        prepare_ko_joinable_call_fieldstats(ctx(), kJoinableReportEnd);
    }
    // A single row for the whole call, however many were invited.
    ASSERT_EQ(reports().size(), 1);
    EXPECT_EQ(reports()[0].data_type, kFieldStatsJoinableCall);
    const field_stats_record row = reports()[0].row;
    EXPECT_EQ(row.value(joinable_lobby_exit_nack_code), 434);
    // Both invited peers are counted, but not the user.
    EXPECT_EQ(row.value(joinable_num_outgoing_ringing_peers), 2);
    // Nobody accepted, so there is no moment to count from and the field stays unset.
    EXPECT_TRUE(std::isnan(row.value(joinable_time_since_accept_ms)));
}

}  // namespace
