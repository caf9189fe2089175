/// The grades of the peers' links.

#include "link_quality.h"

#include <gtest/gtest.h>
#include <ko/params/vid_rc.h>
#include <pj/time.h>

#include "testing/test_clock.h"

namespace {

using namespace std::chrono_literals;

// Feeds made-up reports of one peer to lqm_update() and checks when its link counts as good or
// poor. Tests set fields of the shared summary; tell() moves the clock, stamps the summary and
// passes it on. The history stays in links between calls, so the outcome of a report depends on
// those before it.
class LinkQuality : public testing::Test {
protected:
    /// The peer's next report, after that time.
    lqm_counts tell(uint32_t rtt_ms, std::chrono::milliseconds after = 1s)
    {
        // Time has to pass before pj_now() is read: a summary with an unchanged last_rtcp_time is
        // the same report again and brings the link no nearer to poor.
        let_time_pass(after);
        summary.valid = true;
        summary.rtt_average = rtt_ms * 1000;
        summary.last_rtcp_time = pj_now();
        return lqm_update(&links, params, {&summary, 1});
    }

    standing_clock clock;
    ko_uplink_quality_params params = ko_vid_rc_params{}.vid_ul_lqm_params;
    ko_vid_lqm links;
    rc_peer_rr_summary summary;
};

TEST_F(LinkQuality, ThreeReportsOfLongDelaysMakeAPoorLink)
{
    EXPECT_EQ(tell(3000).poor, 0u);
    EXPECT_EQ(tell(3000).poor, 0u);
    EXPECT_EQ(lqm_update(&links, params, {&summary, 1}).poor, 0u) << "the same report again";
    EXPECT_EQ(tell(3000).poor, 1u);
    EXPECT_EQ(tell(2999).poor, 0u);
}

TEST_F(LinkQuality, ReportsThatTellOfNothingNewMakeAPoorLink)
{
    params.good_lqm.max_rtt_ema_ms = 200;
    // The loop leaves rr_seq at 4, which the next report uses. The later ones repeat that 4, and
    // by the fourth repeat the link is poor although the delay is still 50 ms.
    for (summary.rr_seq = 1; summary.rr_seq < 4; summary.rr_seq++)
        tell(50, 4s);
    EXPECT_EQ(tell(50, 4s).good, 1u);
    for (int i = 0; i < 3; i++)
        tell(50, 4s);
    EXPECT_EQ(tell(50, 4s).poor, 1u);
}

TEST_F(LinkQuality, WhatAPeerReceivesOverALongerTimeCounts)
{
    params.poor_lqm.min_ave_bps = 20'000;
    params.good_lqm.min_ave_bps = 50'000;
    const auto receive = [&](uint32_t bitrate, int seconds) {
        lqm_counts counts;
        for (int i = 0; i < seconds; i++) {
            summary.rr_seq++;
            summary.received_bytes += bitrate / 8;
            counts = tell(50);
        }
        return counts;
    };
    EXPECT_EQ(receive(100'000, 20).good, 0u) << "too early to tell";
    EXPECT_EQ(receive(100'000, 5).good, 1u);
    EXPECT_EQ(receive(10'000, 45).poor, 1u);
    summary.received_bytes = 0;  // the peer counts anew
    EXPECT_EQ(receive(100'000, 45).good, 1u);
}

}  // namespace
