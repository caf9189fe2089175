/// The loss helper: retransmissions, the pattern of losses, the trend of the round-trip time.

#include <pjmedia/loss_recovery.h>

#include <set>

#include <ko/params/loss_history.h>

#include "sender_side.h"

namespace {

// Feeds the loss recovery helper with made-up requests, arrivals and round-trip times and checks
// what it concludes from them. Each test gets a fresh helper from the fixture, hands it packets
// through take(), all with a round-trip time of 100 ms, and reads the counters through stats() as
// of the present moment. The tests move the clock themselves with let_time_pass(), so the order of
// waits and calls decides the results.
class LossRecovery : public testing::Test {
protected:
    LossRecovery()
    {
        config.pl_det_config.enabled_mask = 1;
        EXPECT_EQ(ko_pkt_loss_recovery_helper_create(pool, &helper), PJ_SUCCESS);
        plrh_set_config(helper, config);
    }
    plrh_loss_class take(uint16_t seq, plrh_packet_kind kind = PLRH_UNKNOWN, bool is_recovered = false)
    {
        return plrh_take_packet(
            helper, {.seq = seq, .is_recovered = is_recovered, .kind = kind, .rtt_ms = 100, .arrival = pj_now()});
    }
    plrh_stats stats() { return plrh_get_stats(helper, pj_now()); }

    test_pool pool;
    // A test that changes this must hand it over again with plrh_set_config(), as the one for
    // bursts does.
    ko_plrh_config config = ko_vid_rc_params{}.plrh_config;
    ko_pkt_loss_recovery_helper* helper = nullptr;
};

TEST_F(LossRecovery, RemembersWhenPacketsWereAskedForFirst)
{
    const pj_timestamp before = pj_now();
    // Both ends belong to the range, which runs over the wrap: 65,530 to 65,535 and then 0 to 5.
    plrh_add_nacks(helper, 65'530, 5, before);
    let_time_pass(1s);
    // Overlaps the first range in 2 to 5, which keep their earlier time; only 6 to 8 get the new
    // one. A time of 0 means never asked for.
    plrh_add_nacks(helper, 2, 8, pj_now());
    EXPECT_EQ(plrh_get_nack_time(helper, 65'535).u64, before.u64);
    EXPECT_EQ(plrh_get_nack_time(helper, 5).u64, before.u64);
    EXPECT_EQ(plrh_get_nack_time(helper, 6).u64, pj_now().u64);
    EXPECT_EQ(plrh_get_nack_time(helper, 9).u64, 0u);
    plrh_add_nacks(helper, 20, 20, pj_now());  // there is room for three
    EXPECT_EQ(plrh_get_nack_time(helper, 65'535).u64, 0u);
}

TEST_F(LossRecovery, TellsAnswersFromLatePacketsByTheTime)
{
    take(40'000);
    plrh_add_nacks(helper, 40'001, 40'004, pj_now());
    // Less than the round trip of 100 ms, so what comes now can't be an answer to the request.
    // After another 100 ms it can.
    let_time_pass(50ms);
    take(40'001);  // it was only late
    let_time_pass(100ms);
    take(40'002);
    take(40'002);                      // without need
    take(40'003, PLRH_UNKNOWN, true);  // the answer is too late for this one
    take(40'004, PLRH_ORIGINAL);       // where the stream knows better
    take(40'001, PLRH_SENT_AGAIN);
    const plrh_stats found = stats();
    EXPECT_EQ(found.resent, 4u);
    EXPECT_EQ(found.wasted, 2u);
    // Only the last two packets came with their kind. Both arrive 150 ms after the request, which
    // looks like an answer, and that is right just for the one sent again.
    EXPECT_EQ(found.known_packets, 2u);
    EXPECT_EQ(found.well_timed_packets, 1u);
}

TEST_F(LossRecovery, JudgesWhetherLossesComeInBursts)
{
    struct pattern {
        int32_t algo;
        std::set<int> lost;  ///< of each 50 packets
        plrh_loss_class verdict;
    };
    const pattern patterns[] = {
        {1, {1, 12, 20, 33, 41}, PLRH_LOSS_RANDOM},
        {1, {20, 21, 22, 23, 24}, PLRH_LOSS_BURSTY},
        {0, {20, 21, 22, 23, 24}, PLRH_LOSS_BURSTY},
        {0, {0, 2, 6, 22, 46}, PLRH_LOSS_RANDOM},
        {1, {}, PLRH_LOSS_UNKNOWN},
    };
    for (const pattern& p : patterns) {
        config.pl_det_config.rand_loss_det_config.algo = p.algo;
        // As long as the period of the patterns, so a full window holds the same losses wherever
        // it begins.
        config.pl_det_config.rand_loss_det_config.win_size = 50;
        plrh_set_config(helper, config);
        plrh_reset_stats(helper, pj_now());
        // Across the middle of all numbers, and their end.
        int wrong = 0;
        for (int i = 32'000; i < 32'000 + 40'000; i++) {
            // A lost packet takes no time on the clock. The pattern follows the wrapped number, so
            // it breaks off at 65,535, position 35 of 50, and starts again at 0.
            if (p.lost.contains(i % 65'536 % 50))
                continue;
            let_time_pass(10ms);
            const plrh_loss_class verdict = take(static_cast<uint16_t>(i));
            // Verdicts up to 32,200 don't count, which leaves the detector four windows to settle
            // after the reset.
            wrong += i > 32'200 && verdict != p.verdict;
        }
        EXPECT_EQ(wrong, 0) << "algorithm " << p.algo << ", " << p.lost.size() << " lost";
        // With 5 of 50 lost, 36,000 packets arrive 10 ms apart, which makes 360,000 ms; the margin
        // covers the time before the verdict settles.
        EXPECT_GT(stats().class_ms[p.verdict], 300'000u);
    }
}

TEST_F(LossRecovery, SeesTheRoundTripTimeRise)
{
    const auto feed = [&](uint32_t rtt_ms, int times) {
        for (int i = 0; i < times; i++) {
            let_time_pass(500ms);
            plrh_process_rtt(helper, rtt_ms);
            plrh_process_rtt(helper, 9'999);  // too soon
        }
    };
    feed(100, 29);
    EXPECT_EQ(plrh_get_rtt_stats(helper).short_term, 100);
    EXPECT_EQ(plrh_get_rtt_stats(helper).long_term, -1);
    // The thirtieth sample, 15 seconds after the start, is the first to give a long-term value;
    // until then it reads -1.
    feed(100, 1);
    EXPECT_EQ(plrh_get_rtt_stats(helper).long_term, 100);
    feed(500, 1);  // 300 after 125
    EXPECT_FALSE(plrh_get_rtt_stats(helper).is_congested);
    feed(1'000, 1);
    EXPECT_TRUE(plrh_get_rtt_stats(helper).is_congested);
    // No sample comes in this time: congestion lapses by itself when nothing confirms it.
    let_time_pass(4s);
    EXPECT_FALSE(plrh_get_rtt_stats(helper).is_congested);
}

TEST_F(LossRecovery, CountsForHowLongRulesWereInForce)
{
    plrh_set_rc_dyn(helper, true, pj_now());
    let_time_pass(3s);
    plrh_set_rc_dyn(helper, false, pj_now());
    let_time_pass(2s);
    plrh_set_rc_dyn(helper, true, pj_now());
    let_time_pass(1s);
    // Counts how often the rules came into force. The second period is still open and counts up to
    // now: 3 s and 1 s make the 4,000 ms.
    EXPECT_EQ(stats().rc_dyn_count, 2u);
    EXPECT_EQ(stats().rc_dyn_ms, 4'000u);
    EXPECT_EQ(stats().no_rc_dyn_ms, 2'000u);
    // The rules remain in force across the reset, so the period under way counts as the first one
    // and its time starts from here.
    plrh_reset_stats(helper, pj_now());
    let_time_pass(1s);
    EXPECT_EQ(stats().rc_dyn_count, 1u);
    EXPECT_EQ(stats().rc_dyn_ms, 1'000u);
}

}  // namespace
