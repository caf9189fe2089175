/// Rules for the estimator of what a group call's server sends to this client.

#include <algorithm>
#include <cstring>

#include <gmock/gmock.h>

#include <ko/voip_param_registry.h>
#include <ko/voip_params.h>
#include <pj/status.h>
#include <pjmedia/rc_rtcp_report.h>
#include <pjmedia/sender_estimators.h>

#include "bitrate_controller.h"
#include "downlink_settings.h"
#include "testing/simulated_call/simulated_call.h"

namespace {

// The limit set by the fixture's one rule; finding it in the controller afterwards tells a test
// that the rule applied.
constexpr int32_t FROM_RULE = 250'000;

// Sets up a call of two participants with a session, a controller and one rule, on which the
// fixture itself puts no conditions. The objects are kept between evaluations, so the order of the
// applies_at calls in a test matters.
class DownlinkRules : public testing::Test {
protected:
    DownlinkRules()
    {
        call_.add("100@@", 0);
        call_.add("200@@", 1);
        ko_trov_mcs_create(call_.pool, &session_);
        ko_trov_sfu_bitrate_controller_create(call_.pool, &controller_);
        params().vid_rc_dyn_count = 1;
        vid_rc_dyn_rule& rule = params().vid_rc_dyn[0];
        // A rule refers to its setting by the place in the registry; looking that up by name keeps
        // the tests right when settings move.
        const std::span fields = get_voip_param_registry()->vid_rc;
        const auto field =
            std::ranges::find(fields, std::string_view("max_target_bitrate"), &voip_param_descriptor::name);
        rule.item_count = 1;
        rule.items[0].index = static_cast<uint16_t>(field - fields.begin());
        rule.items[0].size = sizeof FROM_RULE;
        std::memcpy(rule.items[0].value, &FROM_RULE, sizeof FROM_RULE);
    }
    // This body runs before the members are destroyed, so the pool of call_ is still there for the
    // session.
    ~DownlinkRules() override { ko_trov_mcs_destroy(session_); }

    ko_media_params& params() { return call_.params->media; }
    ko_vid_rc_dyn_conditions& conds() { return params().vid_rc_dyn[0].conds; }

    /// The estimate is so much now.
    bool applies_at(uint32_t bitrate)
    {
        ko_trov_estimators estimators;
        // A new estimator starts at the given bitrate. The session takes its bandwidth from it in
        // the update below, which has to come before the rules are evaluated.
        ko_trov_sfu_sender_bwe_create(call_.pool, &params().vid_rc, bitrate, &estimators.downlink);
        ko_trov_mcs_set_estimators(session_, estimators);
        ko_trov_mcs_update_self_link_bw_by_bandwidth_estimator(session_, false);
        EXPECT_EQ(evaluate_downlink_rules({.context = &call_.context,
                                           .media = call_.media,
                                           .params = params(),
                                           .sfu = params().sfu,
                                           .controller = *controller_,
                                           .session = session_,
                                           .group = &call_.group},
                                          {}),
                  PJ_SUCCESS);
        return controller_->downlink->params.max_target_bitrate == FROM_RULE;
    }

    simulated_call call_;
    ko_trov_mcs* session_ = nullptr;
    ko_trov_sfu_bitrate_controller* controller_ = nullptr;
};

TEST_F(DownlinkRules, HoldOnToTheirLastAnswer)
{
    conds().cond_range_target_bitrate[0] = 300'000;
    conds().cond_range_target_bitrate[1] = 600'000;
    conds().cond_bitrate_hysteresis = 50'000;
    // After a miss the upper end is 600'000 - 50'000 = 550'000, so 580'000 still misses and
    // 500'000 matches. After that match it is 650'000, so 640'000 holds and 660'000 does not.
    EXPECT_FALSE(applies_at(620'000));
    EXPECT_FALSE(applies_at(580'000)) << "narrower after a miss";
    EXPECT_TRUE(applies_at(500'000));
    EXPECT_TRUE(applies_at(640'000)) << "wider after a match";
    EXPECT_FALSE(applies_at(660'000));

    // The last answer was a miss, so the match before it must be remembered separately.
    conds().cond_permanent_if_matched = 1;
    EXPECT_TRUE(applies_at(660'000)) << "it matched once";
}

TEST_F(DownlinkRules, LeaveAloneWhatIsAboutTheOwnPictures)
{
    EXPECT_TRUE(applies_at(500'000));
    // Even a bound of 0 counts as a condition on packet loss, and with it the rule no longer
    // reaches the downlink.
    conds().cond_range_packet_loss_pct[0] = 0;
    EXPECT_FALSE(applies_at(500'000));
}

TEST_F(DownlinkRules, KeepTheLimitsOfAGroup)
{
    // The third participant makes this a group, whose limits come from mcs_params even though the
    // rule has no condition that could fail.
    call_.add("300@@", 2);
    EXPECT_FALSE(applies_at(500'000));
    const auto& control = params().sfu.mcs_params;
    EXPECT_EQ(controller_->downlink->params.max_target_bitrate, int32_t(control.downlink_max_target_bitrate));
    EXPECT_EQ(controller_->downlink->params.video_rc_policy, control.dl_bwe_combine_policy);
}

}  // namespace
