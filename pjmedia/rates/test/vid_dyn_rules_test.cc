/// Which rules apply, and what they change.

#include <functional>

#include <testing/test_clock.h>

#include "video_step.h"

namespace {

using conditions = ko_vid_rc_dyn_conditions;

// Checks when the rules in vid_rc_dyn apply and what they do to the working configuration of the
// rate control. A test writes conditions into the parameters, adds the values that a rule sets,
// runs a step at TARGET and reads the configuration back. CHANGED differs from the usual limit of
// 1,000,000, so finding it there shows that the rule applied. The control remembers earlier steps,
// which the tests of late changes and permanent rules rely on, so independent cases need a
// test_vid_step of their own.
constexpr int32_t CHANGED = 200'000, TARGET = 150'000;

struct rule_case {
    const char* name;
    std::function<void(test_vid_step* test, conditions* conds)> set_up;
    bool applies;
};

/// One rule alone, evaluated for the first time.
TEST(VidDynRules, ApplyWhenAllConditionsHold)
{
    const rule_case cases[] = {
        {"none", [](auto*, auto*) {}, true},
        {"loss at its end",
         [](auto* test, auto* conds) {
             // 99 percent meets the end of the range, which is excluded; the next case meets the
             // start at 25, which is included.
             test->report.loss = 0.99f;
             conds->cond_range_packet_loss_pct[1] = 99;
         },
         false},
        {"loss at its start",
         [](auto* test, auto* conds) {
             test->report.loss = 0.25f;
             conds->cond_range_packet_loss_pct[0] = 25;
         },
         true},
        {"round-trip time not known", [](auto*, auto* conds) { conds->cond_range_rtt[1] = 100; }, false},
        {"round-trip time",
         [](auto* test, auto* conds) {
             // The report counts in microseconds and the condition in milliseconds: 99,000 is 99,
             // below the end of 100. A time that isn't known fails the same condition in the case
             // above.
             test->report.rtt.last = 99'000;
             conds->cond_range_rtt[1] = 100;
         },
         true},
        {"target", [](auto*, auto* conds) { conds->cond_range_target_bitrate[0] = TARGET + 1; }, false},
        {"target with sound",
         [](auto* test, auto* conds) {
             // Sound adds 1 to the target of 150,000, which just reaches the start at 150,001. In
             // the case above the pictures' target alone falls one short.
             test->report.audio_target = 1;
             conds->cond_range_target_total_bitrate[0] = TARGET + 1;
         },
         true},
        {"uplink outside of a group", [](auto*, auto* conds) { conds->cond_range_ul_bwe[0] = 0; }, false},
        {"uplink",
         [](auto* test, auto* conds) {
             test->params.sfu.enable_trov_sfu = true;
             test->report.sfu.uplink_estimate = 500;
             conds->cond_range_ul_bwe[0] = 500;
         },
         true},
        {"downlink", [](auto*, auto* conds) { conds->cond_range_dl_bwe[0] = 0; }, false},
        {"peer's estimate above what it gets",
         [](auto* test, auto* conds) {
             // 300 / 200 is 1.5, just at the start, and 300 - 200 is 100, just below the end of
             // 101.
             test->report.remote_estimate = 300;
             test->report.peer_video_rx_rate = 200;
             conds->cond_range_remb_div_by_peer_rx_br[0] = 1.5f;
             conds->cond_range_remb_minus_peer_rx_br[1] = 101;
         },
         true},
        {"a scheme of codecs is only told", [](auto*, auto* conds) { conds->cond_codec_scheme = 1; }, false},
        {"no other codecs", [](auto*, auto* conds) { conds->cond_codecs_contain_only = KO_VIDEO_CODEC_VP8; }, false},
        {"one of the codecs", [](auto*, auto* conds) { conds->cond_codecs_contain_any = KO_VIDEO_CODEC_VP8; }, true},
        {"peer's platform",
         [](auto* test, auto* conds) {
             // Platform 5 is matched by bit 14, so the bits of the mask don't follow the
             // platform's number.
             test->report.peer_platform = 5;
             conds->cond_peer_platform_mask = 1 << 14;
         },
         true},
        {"peer's platform without a report",
         [](auto* test, auto* conds) {
             test->has_report = false;
             test->params.vid_rc.enable_peer_platform_fix = 1;
             conds->cond_peer_platform_mask = 1;
         },
         false},
        {"own platform", [](auto*, auto* conds) { conds->cond_platform_mask = 1 << 6; }, true},
        {"other network", [](auto*, auto* conds) { conds->cond_net_medium = kNetworkMediumCellular; }, false},
        {"low quality is wanted",
         [](auto* test, auto* conds) {
             vrc_set_value(test->control, true);
             conds->cond_low_quality_vid_mode = 2;
         },
         true},
        {"congestion without a stream", [](auto*, auto* conds) { conds->cond_congestion_signal_mask = 1; }, false},
    };
    for (const rule_case& each : cases) {
        SCOPED_TRACE(each.name);
        test_vid_step test;
        test.params.vid_rc_dyn_count = 1;
        each.set_up(&test, &test.params.vid_rc_dyn[0].conds);
        test.add_value(0, "max_target_bitrate", CHANGED);
        test.run(TARGET);
        EXPECT_EQ(vrc_get_config(test.control).max_target_bitrate == CHANGED, each.applies);
        // A rule changes the control's own copy and leaves the parameters alone, so the usual
        // value is still there to return to.
        EXPECT_EQ(test.params.vid_rc.max_target_bitrate, 1'000'000);
    }
}

TEST(VidDynRules, ChangeLateAndReturnLate)
{
    test_vid_step test;
    test.params.vid_rc_dyn_count = 1;
    conditions& conds = test.params.vid_rc_dyn[0].conds;
    conds.cond_range_packet_loss_pct[0] = 10;
    conds.cond_range_packet_loss_pct[1] = 20;
    conds.cond_packet_loss_hysteresis = 2;
    test.add_value(0, "max_target_bitrate", CHANGED);
    // An active rule ends two percent outside of its range, below 8 or from 22 on, and an inactive
    // one begins two percent inside, from 12 to below 18. The first evaluation takes the plain
    // range, which is why 10.5 applies.
    constexpr struct {
        int loss;
        bool applies;
    } STEPS[] = {{10, true}, {8, true}, {21, true}, {22, false}, {11, false}, {12, true}, {7, false}, {18, false}};
    for (const auto& [loss, applies] : STEPS) {
        // Half a percent keeps each loss off the bounds, where rounding could decide: 8 is tested
        // as 8.5.
        test.report.loss = (static_cast<float>(loss) + 0.5f) / 100;
        test.run(TARGET);
        EXPECT_EQ(vrc_get_config(test.control).max_target_bitrate == CHANGED, applies) << loss;
    }
}

// For each value the first matching rule that sets it decides. With a long delay rule 0 gives the
// maximum of 1, while the minimum of 3 still comes from rule 1, which has no conditions. Rule 0 is
// permanent and stays in force when the delay is gone, until vrc_apply_params() makes the control
// forget it.
TEST(VidDynRules, FirstRuleDecidesAndPermanentOnesStay)
{
    test_vid_step test;
    test.params.vid_rc_dyn_count = 3;
    test.params.vid_rc_dyn[0].conds.cond_range_rtt[0] = 100;
    test.params.vid_rc_dyn[0].conds.cond_permanent_if_matched = 1;
    test.add_value(0, "max_target_bitrate", 1);
    test.add_value(1, "max_target_bitrate", 2);
    test.add_value(1, "min_target_bitrate", 3);
    test.params.vid_rc_dyn[2].conds.cond_codec_scheme = 1;
    const auto limits = [&] {
        test.run(TARGET);
        return std::pair(vrc_get_config(test.control).max_target_bitrate,
                         vrc_get_config(test.control).min_target_bitrate);
    };
    EXPECT_EQ(limits(), std::pair(2, 3));
    EXPECT_TRUE(test.signals.codec_scheme);
    test.report.rtt.last = 100'000;
    EXPECT_EQ(limits(), std::pair(1, 3));
    test.report.rtt.last = 0;
    EXPECT_EQ(limits(), std::pair(1, 3));
    vrc_apply_params(test.control, test.params);
    EXPECT_EQ(limits(), std::pair(2, 3));
}

TEST(VidDynRules, KnowWhenSoundIsInTrouble)
{
    const standing_clock clock;
    test_vid_step test;
    test.params.vid_rc.aud_issue_det_config.enabled_mask = 1;
    vrc_apply_params(test.control, test.params);
    test.params.vid_rc_dyn_count = 1;
    test.params.vid_rc_dyn[0].conds.cond_audio_in_trouble = 1;
    test.add_value(0, "max_target_bitrate", CHANGED);
    const auto is_in_trouble = [&] {
        test.run(TARGET);
        return vrc_get_config(test.control).max_target_bitrate == CHANGED;
    };
    // The third sign of trouble is the one that counts, and after 30 seconds without another the
    // trouble is over.
    for (const bool is_enough : {false, false, true}) {
        vrc_detect_audio_issue(test.control, 7);
        EXPECT_EQ(is_in_trouble(), is_enough);
    }
    let_time_pass(std::chrono::seconds(30));
    EXPECT_FALSE(is_in_trouble());
}

}  // namespace
