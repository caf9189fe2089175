/// Signs that a path is congested, or will be.

#include <pjmedia/congestion_check.h>

#include <functional>

#include <ko/params/dyn_rules.h>
#include <ko/params/vid_rc.h>

#include "sender_side.h"

namespace {

// Feeds rc_rtt_congestion_check() a table of signs, each with a fresh report that the sign's own
// function fills, and checks which level comes out. After the table come the cases it can't hold:
// an older report, and calls with none, where the round-trip time is an argument. The clock moves
// only where the test lets time pass, so stamping, waiting and filling must keep their order.
TEST(CongestionCheck, EachSignHasItsThresholds)
{
    struct sign {
        const char* what;
        uint32_t signals;
        std::function<void(rc_rtcp_report&)> tell;
        int verdict;  ///< 1 approaching, 2 congested, 3 heavily so
    };
    const auto rtt = [](int32_t ms) {
        // Milliseconds go into the report as microseconds.
        return [ms](rc_rtcp_report& report) { running_stat_add(&report.rtt, ms * 1000); };
    };
    const auto loss = [](float share) { return [share](rc_rtcp_report& report) { report.loss = share; }; };
    const sign signs[] = {
        {"599 ms", RC_CONGESTION_RTT, rtt(599), 0},
        {"600 ms", RC_CONGESTION_RTT, rtt(600), 1},
        {"1000 ms", RC_CONGESTION_RTT, rtt(1000), 2},
        {"2000 ms", RC_CONGESTION_RTT, rtt(2000), 3},
        {"2000 ms, which nobody asked for", RC_CONGESTION_REMOTE_LOSS, rtt(2000), 0},
        {"8 % lost", RC_CONGESTION_REMOTE_LOSS, loss(0.08f), 1},
        {"more than that", RC_CONGESTION_REMOTE_LOSS, loss(0.0801f), 2},
        {"all lost", RC_CONGESTION_REMOTE_LOSS, loss(1), 3},
        {"lost here", RC_CONGESTION_LOCAL_LOSS, [](rc_rtcp_report& report) { report.local_loss = 0.1f; }, 2},
        {"reports come", RC_CONGESTION_NO_RTCP, [](rc_rtcp_report& report) { report.last_rtcp_time = pj_now(); }, 0},
        {"no report", RC_CONGESTION_NO_RTCP, [](rc_rtcp_report&) {}, 2},
        {"no media", RC_CONGESTION_NO_DATA, [](rc_rtcp_report&) {}, 2},
        {"no media, as expected", RC_CONGESTION_NO_DATA, [](rc_rtcp_report& report) { report.is_peer_paused = true; },
         0},
        {"no round-trip time", RC_CONGESTION_NO_INITIAL_RTT, [](rc_rtcp_report&) {}, 2},
        {"there is one", RC_CONGESTION_NO_INITIAL_RTT, rtt(50), 0},
    };
    ko_vid_rc_params params;
    params.cc_abs_rtt_congestion_threshold = 1;  // the rule's own threshold counts
    // With the first threshold at 1000, the round-trip signs above change level at 600, 1000 and
    // 2000 ms.
    const ko_congestion_thresholds thresholds = {1000, 5000, 5000, 5000};
    for (const sign& s : signs) {
        rc_rtcp_report report;
        report.stat_start = pj_now();
        // Waiting before tell() makes the report five seconds old, while a last_rtcp_time set by
        // the sign is still fresh.
        let_time_pass(5s);
        s.tell(report);
        const rc_congestion found = rc_rtt_congestion_check(params, &report, 0, s.signals, &thresholds);
        // The levels include each other, so the flags add up to the verdict: heavy sets all three
        // and gives 3.
        EXPECT_EQ(found.is_approaching + found.is_congested + found.is_heavy, s.verdict) << s.what;
    }
    rc_rtcp_report late;
    late.stat_start = pj_now();
    let_time_pass(30s);
    // A missing round-trip time counts after five seconds, as in the table, but no longer after
    // thirty.
    EXPECT_FALSE(rc_rtt_congestion_check(params, &late, 0, RC_CONGESTION_NO_INITIAL_RTT, &thresholds).is_congested);
    EXPECT_TRUE(rc_rtt_congestion_check(params, nullptr, 2000, 0xFFFF, &thresholds).is_heavy);
    EXPECT_FALSE(rc_rtt_congestion_check(params, nullptr, 0, 0xFFFF, &thresholds).is_approaching);
}

}  // namespace
