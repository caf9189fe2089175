/// Dynamic rules, and the log of what holds.

#include <ko/voip_param_rules.h>

#include <memory>
#include <string>
#include <vector>

#include <gmock/gmock.h>

#include <ko/voip_param_registry.h>
#include <ko/voip_param_set.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <testing/test_pool.h>

#include "buffered_log_writer.h"

namespace {

using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

// Checks the log writer, the application of dynamic rules and the dump by the lines they log. The
// first fixture sends log output to this vector and puts the log settings back afterwards; the
// second adds a record read from a set with three rc rules and one vid_rc rule. The fixture
// empties the vector once per test, so a test that logs in stages clears it in between.
std::vector<std::string> lines;

class VoipParamLog : public testing::Test {
protected:
    VoipParamLog()
    {
        lines.clear();
        pj_log_set_log_func([](int, const char* text, int) { lines.emplace_back(text); });
        // Without decoration a line is just the text, so tests can compare whole lines.
        pj_log_set_decor(0);
        // Level 4 is the least at which the dump writes.
        pj_log_set_level(4);
    }
    ~VoipParamLog() override
    {
        pj_log_set_log_func(writer_before_);
        pj_log_set_decor(decor_before_);
        pj_log_set_level(level_before_);
    }

    const pj_log_func writer_before_ = pj_log_get_log_func();
    const uint32_t decor_before_ = pj_log_get_decor();
    const int32_t level_before_ = pj_log_get_level();
};

// Five pieces of 90 characters fit in a part and a sixth doesn't, so 11 make parts of 5, 5 and 1.
// Text that fits at once gets no part number. The header outlives the flush, as the last line
// shows.
TEST_F(VoipParamLog, LongTextsGoOutInNumberedParts)
{
    const std::string piece(90, 'x');
    const auto pieces = [&](int count) {
        std::string text;
        while (count-- > 0)
            text += piece;
        return text;
    };
    {
        buffered_log_writer writer;
        writer.append("%s", piece.c_str());
        writer.flush();
        writer.set_header("head");
        for (int i = 0; i < 11; i++)
            writer.append("%s", piece.c_str());
        writer.flush();
        writer.append("%s", piece.c_str());
    }
    EXPECT_THAT(lines, ElementsAre(piece, "head [part 1] " + pieces(5) + " ...", "head [part 2] " + pieces(5) + " ...",
                                   "head [part 3] " + piece, "head " + piece));

    lines.clear();
    {
        buffered_log_writer writer;
        // One append of 540 characters is more than a part holds: it is reported and cut to 459,
        // and the next append starts part 2.
        writer.append("%s", pieces(6).c_str());
        writer.append("next");
    }
    EXPECT_THAT(lines, ElementsAre(StartsWith("Single append exceeds buffer"),
                                   "[part 1] " + pieces(6).substr(0, 459) + " ...", "[part 2] next"));
}

struct VoipParamRules : VoipParamLog {
    VoipParamRules()
    {
        EXPECT_EQ(voip_params_read_text(pool, R"({
            "rc_dyn": [{"fpp": "1"},
                       {"cond_range_rtt": "*,300", "fpp": "2", "dtx": "1"},
                       {"cond_net_medium": "1", "fpp": "3", "maxrtt": "-1", "audio_oob_fec_ratio": "0.25"}],
            "vid_rc_dyn": [{"cond_range_ul_bwe_div_by_ceiling": "0.5,1.5", "max_target_bitrate": "500000"}]})",
                                        params.get()),
                  PJ_SUCCESS);
    }

    test_pool pool;
    std::unique_ptr<ko_voip_params> params = std::make_unique<ko_voip_params>();
};

// Rule 0 isn't applied, so `frames_per_packet` is 2 from rule 1, and rule 2 can't change it to 3.
// Both calls get the same evaluation, which the log of applied rules reads later.
TEST_F(VoipParamRules, TheFirstRuleThatSetsAParameterDecides)
{
    const std::span rules(params->media.rc_dyn, params->media.rc_dyn_count);
    ko_rc_params rc = params->media.rc;
    // A value other than the default, to show that the -1 of rule 2 doesn't overwrite it.
    rc.ratecontrol_maxrtt = 500;

    voip_param_evaluation evaluation;
    rc_dyn_apply_rule_values(rules, 1, &rc, &evaluation);
    rc_dyn_apply_rule_values(rules, 2, &rc, &evaluation);
    EXPECT_EQ(rc.frames_per_packet, 2);
    EXPECT_TRUE(rc.enable_dtx);
    EXPECT_EQ(rc.audio_oob_fec_ratio, 0.25f);
    EXPECT_EQ(rc.ratecontrol_maxrtt, 500) << "-1 is no value";

    EXPECT_TRUE(rc_dyn_log_param_changes(params->media.rc, rc));
    // The 500 was set above by the test, not by a rule; this log only compares two records.
    EXPECT_THAT(lines, ElementsAre("Dyn param updated (enable_dtx):0 -> 1;(frames_per_packet):0 -> 2;"
                                   "(ratecontrol_maxrtt):0 -> 500;(audio_oob_fec_ratio):0.5 -> 0.25;"));
    lines.clear();
    EXPECT_FALSE(rc_dyn_log_param_changes(rc, rc));
    EXPECT_THAT(lines, IsEmpty());

    rc_dyn_log_applied_rules(rules, evaluation, "rc_dyn");
    // Rule 2 is listed with its 3 and its -1, though neither took effect: this log tells what
    // applied rules contain, not what they changed.
    EXPECT_THAT(lines, ElementsAre("rc_dyn applied rule: "
                                   "( 1):cond_range_rtt: [2](-1,300), enable_dtx: 1, frames_per_packet: 2, ; "
                                   "( 2):cond_net_medium: 1, frames_per_packet: 3, ratecontrol_maxrtt: -1, "
                                   "audio_oob_fec_ratio: 0.25, ; "));
}

TEST_F(VoipParamRules, DumpTellsEverythingButSecrets)
{
    voip_params_dump("In use", *params);
    EXPECT_THAT(lines,
                Contains(StartsWith("In use [part 1] test: [abtest_bucket: \"\", ], options: [enable_cng: 1, ")));
    EXPECT_THAT(lines, Contains(AllOf(StartsWith("In use - rc default: "), HasSubstr("enable_rate_control: 1, "))));
    EXPECT_THAT(lines, Contains("In use - rc_dyn ( 0/ 3) frames_per_packet: 1, "));
    EXPECT_THAT(lines, Contains("In use - vid_rc_dyn ( 0/ 1) cond_range_ul_bwe_div_by_ceiling: [2](0.5,1.5), "
                                "max_target_bitrate: 500000, "));
    EXPECT_THAT(lines, Contains("In use (tx_net_cond_params_in_json): '(null)'"));
    // The leading space keeps names that merely end in "p1" from matching.
    EXPECT_THAT(lines, Not(Contains(HasSubstr(" p1: "))));

    // 252 characters and " : " fill the 255 of the separator, so no underscore follows.
    const std::string long_label(252, 'x');
    voip_params_dump(long_label.c_str(), *params);
    EXPECT_THAT(lines, Contains(long_label + " : ")) << "the separator line has no room for more";

    lines.clear();
    pj_log_set_level(3);
    voip_params_dump("In use", *params);
    EXPECT_THAT(lines, IsEmpty());
}

}  // namespace
