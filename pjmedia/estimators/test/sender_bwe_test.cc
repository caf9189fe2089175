/// The rules by which the estimators of what may be sent go.

#include <functional>
#include <vector>

#include <pj/disk.h>
#include <pj/file.h>
#include <pjmedia/fast_ramp.h>

#include "sender_side.h"

namespace {

// Puts made-up receiver reports before the estimator of what may be sent and checks the estimate,
// or the target made from it, afterwards. Many of the tests walk through a table and build a new
// sender_side for each case, so that nothing learnt in one reaches the next. They change its
// parameters in place, pin the estimate to a round number with set_estimate() and then tell() it a
// round-trip time and often a loss, so that the result shows the one rule in question. Where a
// rule depends on the past, earlier reports set the scene first.
TEST(SenderBwe, ReportsChangeTheEstimateByTheRules)
{
    struct change {
        const char* what;
        std::function<void(sender_side&)> prepare;
        int32_t rtt_ms;
        float loss;
        uint32_t video;  ///< the estimate after the report
        uint32_t voice;
    };
    const auto nothing = [](sender_side&) {};
    // The rows with losses alone follow 100,000 * (1 - loss / 2): 0.2 gives 90,000 and 1 gives
    // 50,000, while 0.05 changes nothing. In the last row the rates the peer receives keep the
    // fall at 80,000.
    const change changes[] = {
        {"a clean link, the peer's estimate isn't known", nothing, 50, 0, 106'049, 106'049},
        {"and when it is", [](sender_side& side) { sender_bwe_set_remote_bitrate(side.bwe, 300'000); }, 50, 0, 111'100,
         111'100},
        {"some losses", nothing, 50, 0.05f, 100'000, 100'000},
        {"many losses", nothing, 50, 0.2f, 90'000, 90'000},
        {"a long queue", nothing, 400, 0.04f, 95'000, 66'999},
        {"all is lost", nothing, 50, 1, 50'000, 50'000},
        {"the peer receives more than that",
         [](sender_side& side) {
             side.params.use_sbwe_ramp_down_target_lower = true;
             side.report.peer_video_rx_rate = side.report.peer_audio_rx_rate = 100'000;
             side.report.peer_video_rx_time = pj_now();
         },
         50, 1, 80'000, 80'000},
    };
    for (const change& c : changes) {
        for (const rc_report_kind kind : {RC_REPORT_VIDEO, RC_REPORT_AUDIO}) {
            sender_side side(kind);
            // The first reports raise nothing, because round-trip times are new.
            side.tell(50);
            side.tell(100);
            // Comes after the first two reports to wipe out what they did to the estimate, and
            // before prepare(), whose settings are thus seen by the judged report alone.
            side.set_estimate(100'000);
            c.prepare(side);
            EXPECT_EQ(side.tell(c.rtt_ms, c.loss), PJ_SUCCESS);
            EXPECT_EQ(side.estimate(), kind == RC_REPORT_VIDEO ? c.video : c.voice) << c.what << ", kind " << kind;
        }
    }
}

TEST(SenderBwe, SignsOfCongestionBringTheEstimateDown)
{
    using setup = std::function<void(sender_side&)>;
    // Switches off the step above the highest time, which could otherwise show congestion before
    // the rule that a row is about.
    const auto without_steps = [](setup more) {
        return [more](sender_side& side) {
            side.params.rtt_congestion_step_highest = 0;
            more(side);
        };
    };
    const setup nothing = [](sender_side&) {};
    struct sign {
        const char* what;
        setup prepare;
        std::vector<int32_t> rtts_ms;  ///< of reports in turn
        bool is_congested;             ///< as the last one tells
    };
    // Rows come in pairs around a limit where they can. After 50 and 60, 149 passes and 150
    // doesn't; with 600 as the shortest, 1,199 passes and 1,200 doesn't. For the data on its way,
    // 100,000 bit/s over 0.26 s are 26,000 bits, below the limit of 30,000, and over 0.31 s they
    // are 31,000.
    const sign signs[] = {
        {"just below the step above the highest", nothing, {50, 60, 149}, false},
        {"a step above the highest", nothing, {50, 60, 150}, true},
        {"the highest has moved", nothing, {50, 60, 150, 240}, false},
        {"nearly twice the shortest", without_steps(nothing), {600, 700, 1199}, false},
        {"twice the shortest", without_steps(nothing), {600, 700, 1200}, true},
        {"the first one is too long",
         [](sender_side& side) { side.params.initial_rtt_congestion_threshold = 200; },
         {201},
         true},
        {"a step above the one before",
         without_steps([](sender_side& side) { side.params.rtt_congestion_step_previous = 30; }),
         {50, 60, 90},
         true},
        {"about as in earlier calls",
         [](sender_side& side) { tfrc_set_history_based_min_rtt(side.bwe, 40); },
         {80, 85, 90},
         false},
        {"longer than in earlier calls",
         [](sender_side& side) { tfrc_set_history_based_min_rtt(side.bwe, 40); },
         {80, 85, 91},
         true},
        {"long anyway",
         without_steps([](sender_side& side) { side.params.abs_rtt_congestion_threshold = 300; }),
         {250, 260, 300},
         true},
        {"much data on its way",
         without_steps([](sender_side& side) { side.params.sbwe_bw_delay_product = 30'000; }),
         {250, 260, 310},
         true},
        {"rising slowly",
         without_steps([](sender_side& side) {
             // The times rise by 10 ms from report to report, which stays below the threshold of
             // 12.
             side.params.rtt_congestion_slope_threshold = 12;
             side.params.rtt_congestion_slope_window_size = 3;
         }),
         {50, 60, 70, 80},
         false},
        {"rising fast",
         without_steps([](sender_side& side) {
             // The window holds the last three times, 60, 70 and 90: a rise of 15 ms for each
             // report, above the threshold of 12.
             side.params.rtt_congestion_slope_threshold = 12;
             side.params.rtt_congestion_slope_window_size = 3;
         }),
         {50, 60, 70, 90},
         true},
        {"the peer's picture stands",
         [](sender_side& side) {
             // The message comes before any report, so the very first one, with a harmless 50 ms,
             // already has to lower the estimate.
             side.params.strm_param.freeze_msg_settings.freeze_and_cong_signal_max_diff_ms = 1500;
             sender_bwe_on_freeze_msg(side.bwe, true);
         },
         {50},
         true},
    };
    for (const sign& s : signs) {
        sender_side side;
        s.prepare(side);
        for (const int32_t rtt_ms : s.rtts_ms) {
            // Set anew before each report, so that the comparison below judges the last one only
            // and not the sum of them all.
            side.set_estimate(100'000);
            side.tell(rtt_ms);
        }
        EXPECT_EQ(side.estimate() < 100'000, s.is_congested) << s.what;
    }
}

TEST(SenderBwe, SilenceIsASignToo)
{
    for (const rc_report_kind kind : {RC_REPORT_VIDEO, RC_REPORT_AUDIO}) {
        sender_side side(kind);
        side.params.no_data_received_threshold = 2000;
        side.tell(50);
        side.set_estimate(100'000);

        // The regular look at the link says nothing while reports come.
        const auto longest = kind == RC_REPORT_VIDEO ? 2499ms : 12'499ms;
        let_time_pass(longest);
        EXPECT_EQ(sender_bwe_update(side.bwe, &side.report, UPDATE_BITRATE_FROM_PERIODIC_EVENT), PJ_EIGNORED);
        EXPECT_EQ(side.estimate(), 100'000);
        let_time_pass(2ms);
        EXPECT_EQ(sender_bwe_update(side.bwe, &side.report, UPDATE_BITRATE_FROM_PERIODIC_EVENT), PJ_SUCCESS);
        EXPECT_LT(side.estimate(), 100'000);

        // Reports come, but tell of no new packet.
        side.tell(50);
        side.set_estimate(100'000);
        // Set back by one, so that the next report brings no sequence number beyond the one
        // already known.
        side.report.rr_seq--;
        let_time_pass(1s);
        side.tell(50);
        EXPECT_LT(side.estimate(), 100'000);
    }
}

/// The picture stands a second before or after the losses.
TEST(SenderBwe, FreezesAreBroughtTogetherWithCongestion)
{
    for (const uint32_t max_ms : {900u, 1100u}) {
        for (const bool is_ahead : {true, false}) {
            sender_side side;
            side.params.strm_param.freeze_msg_settings.freeze_and_cong_signal_max_diff_ms = max_ms;
            if (is_ahead)
                sender_bwe_on_freeze_msg(side.bwe, true);
            // These losses are the congestion. If the freeze came first, the second between the
            // two can only pass within tell(), as the wait below comes later.
            side.tell(50, 0.5f);
            let_time_pass(1s);
            if (!is_ahead)
                sender_bwe_on_freeze_msg(side.bwe, true);
            // One more report after both signs, so that the counts are read when the estimator has
            // had the chance to match them.
            side.tell(50);
            const sender_bwe_freeze_counts counts = side.stats().freezes;
            EXPECT_EQ(counts.received, 1);
            // The signs are a second apart: 900 ms are too few to join them, 1,100 are enough,
            // whichever came first.
            EXPECT_EQ(counts.within_congestion, max_ms > 1000) << is_ahead;
            EXPECT_EQ(counts.ahead_of_congestion, max_ms > 1000 && is_ahead);
        }
    }
}

TEST(SenderBwe, RandomLossesNeedNotBeCongestion)
{
    sender_side side;
    side.params.sbwe_use_plr_classifier = side.params.sbwe_ignore_rnd_plr_cong = true;
    side.params.sbwe_bursty_plr_rtt_lowerbound = 300;
    side.tell(50);
    side.set_estimate(100'000);
    side.report.loss_spread = RC_LOSS_RANDOM;
    side.tell(60, 0.2f);
    EXPECT_EQ(side.estimate(), 100'000);
    // The same loss and round-trip time as before, and the estimate is still 100,000, so only the
    // spread makes the difference: now a fifth lost takes off a tenth.
    side.report.loss_spread = RC_LOSS_BURSTY;
    side.tell(60, 0.2f);
    EXPECT_EQ(side.estimate(), 90'000);
}

TEST(SenderBwe, TheTargetCombinesBothSides)
{
    constexpr uint32_t OWN = 200'000;
    struct combination {
        int32_t policy;
        std::vector<uint32_t> remotes;  ///< in turn
        uint32_t target;
    };
    const auto check = [](rc_report_kind kind, const std::vector<combination>& combinations) {
        for (const combination& c : combinations) {
            sender_side side(kind, OWN);
            // Video and voice keep their policy in different parameters; both are set, and the
            // kind of the side decides which one counts.
            side.params.video_rc_policy = c.policy;
            side.voice_params.combine_policy = c.policy;
            uint32_t target = 0;
            // The target is asked for after each estimate of the peer, because some policies go by
            // the earlier ones as well; only the last answer is compared.
            for (const uint32_t remote : c.remotes) {
                sender_bwe_set_remote_bitrate(side.bwe, remote);
                target = sender_bwe_get_target_bitrate(side.bwe);
            }
            EXPECT_EQ(target, c.target) << "kind " << kind << ", policy " << c.policy << ", " << c.remotes.size();
        }
    };
    // Policy 2 takes the mean and rounds down: (200,000 + 100,001) / 2 gives 150,000. Policy 6
    // takes it only when the peer says more: 300,000 gives 250,000, but 100,000 leaves the own
    // 200,000. Policy 5 stays with the own estimate until the peer's has caught up with it or has
    // fallen.
    check(RC_REPORT_VIDEO, {{0, {100'000}, 100'000},
                            {1, {100'000}, OWN},
                            {2, {100'001}, 150'000},
                            {3, {100'000}, OWN},
                            {4, {300'000}, 300'000},
                            {5, {100'000}, OWN},  // the peer's estimate is still rising
                            {5, {100'000, 200'000, 100'000}, 100'000},
                            {5, {150'000, 120'000}, 120'000},  // it found the limit without catching up
                            {5, {150'000, 1000}, 1000},
                            {6, {100'000}, OWN},
                            {6, {300'000}, 250'000},
                            {0, {1000}, OWN}});  // too little to be true
    // The same numbers mean other rules for voice. Under policy 2 a lower estimate of the peer
    // counts only once it has reached the own one; under policy 3, 300,000 counts at once but not
    // after 100,000.
    check(RC_REPORT_AUDIO, {{0, {100'000}, 100'000},
                            {1, {300'000}, 300'000},
                            {2, {100'000}, OWN},
                            {2, {200'000, 100'000}, 100'000},
                            {3, {300'000}, 300'000},
                            {3, {100'000, 300'000}, OWN}});
}

/// A slow link that fails at about the same rate each time.
TEST(SenderBwe, ConservativeModeStaysBelowWhatFailedBefore)
{
    sender_side side;
    side.params.conservative_mode_enabled = true;
    // A fifth lost takes off a tenth, so a failure at 100,000 leaves 90,000, which is also nine
    // tenths of the rate that failed.
    const auto fail_at = [&](uint32_t bitrate) {
        side.set_estimate(bitrate);
        side.tell(50, 0.2f);
    };
    for (int i = 0; i < 5; ++i)
        fail_at(100'000);
    side.tell(50);
    side.tell(50);
    EXPECT_EQ(side.estimate(), 90'000) << "held for two seconds";
    side.tell(50);
    EXPECT_GT(side.estimate(), 90'000);

    // It fails at much less now: the wait is twice as long.
    fail_at(70'000);
    // Four reports instead of two, for the doubled wait. The limit of 68,400 is nine tenths of
    // 76,000, and that is a fifth of 100,000 plus four fifths of 70,000: the latest failure weighs
    // most.
    for (int i = 0; i < 4; ++i)
        side.tell(50);
    EXPECT_EQ(side.estimate(), 68'400) << "nine tenths of the average that failed";
    side.tell(50);
    EXPECT_GT(side.estimate(), 68'400);
    EXPECT_GT(side.stats().conservative.capped_ms, 0);
}

TEST(SenderBwe, TheRisePausesNearWhatThePeerReceives)
{
    sender_side side;
    side.params.enable_cc_bwe_slow_ramp_up = side.params.cc_bwe_slow_ramp_up_peer_rx_bitrate = true;
    side.report.peer_video_rx_rate = 500'000;  // and 10,000 for the voice
    // The peer gets 500,000 of these 600,000, so the rise pauses. With 510,000 sent, further
    // below, the gap is small enough to go on.
    side.report.video_tx_rate = 600'000;
    side.tell(50);
    side.tell(50);
    side.set_estimate(460'001);
    side.tell(50);
    EXPECT_EQ(side.estimate(), 460'001);
    side.report.video_tx_rate = 510'000;
    side.tell(50);
    EXPECT_GT(side.estimate(), 460'001) << "all that was sent arrived";

    // By signs of congestion: once paused, it takes five seconds without any.
    side.params.cc_bwe_slow_ramp_up_peer_rx_bitrate = false;
    side.params.cc_bwe_slow_ramp_up_only_near_ceiling = false;
    side.params.cc_abs_rtt_congestion_threshold = 100;
    side.tell(60);
    // Pinned after the report with 60 ms, so that the five that follow must leave exactly this
    // value and the sixth is the first to raise it.
    side.set_estimate(100'000);
    for (int i = 0; i < 5; ++i)
        side.tell(50);
    EXPECT_EQ(side.estimate(), 100'000);
    side.tell(50);
    EXPECT_GT(side.estimate(), 100'000);
}

TEST(SenderBwe, EarlierCallsLetTheEstimateJump)
{
    sender_side side;
    side.params.history_based_bwe_instant_ramp_up = true;
    side.params.history_based_bwe_instant_ramp_up_ratio = 0.5f;
    EXPECT_EQ(sender_bwe_set_history_bitrate(side.bwe, 900'000), PJ_SUCCESS);
    // The second value is refused, and the jump below shows that 900,000 stays in force.
    EXPECT_EQ(sender_bwe_set_history_bitrate(side.bwe, 100'000), PJ_EIGNORED);
    side.tell(50);
    side.set_estimate(100'000);
    side.tell(50);
    // 106,049 is what a clean report makes of 100,000 anyway; the ratio of 0.5 puts the result
    // halfway between that and the earlier calls' 900,000, at 503,024.
    EXPECT_EQ(side.estimate(), (106'049 + 900'000) / 2);
    const uint32_t before = side.estimate();
    side.tell(50);
    // A second jump would lead to 701,512 or more, far above the tenth that is allowed here.
    EXPECT_LT(side.estimate(), before * 1.1) << "only once";
}

TEST(SenderBwe, EachEstimateGoesIntoTheFile)
{
    const std::string directory = testing::TempDir();
    sender_side side;
    EXPECT_EQ(tfrc_open_log_file(side.bwe, ""), PJ_EINVAL);
    // Stops the test on failure, because everything below needs the file.
    ASSERT_EQ(tfrc_open_log_file(side.bwe, directory.c_str()), PJ_SUCCESS);
    for (int i = 0; i < 3; ++i)
        side.tell(50);
    tfrc_flush_ts_events(side.bwe);
    side.tell(50);
    const std::string path = directory + "/ko_log_sender_bwe.tmp";
    ASSERT_EQ(pj_disk_run(5000, [] { return PJ_SUCCESS; }), PJ_SUCCESS);
    // Eight bytes for each of the three reports before the flush; the fourth, told after it, must
    // not show in the size.
    EXPECT_EQ(pj_file_size(path.c_str()), 3 * 8);
    pj_file_delete(path.c_str());
}

}  // namespace
