/// What the rules of the video rate control cost.

#include <memory>

#include <ko/params/media.h>
#include <pj/log.h>
#include <testing/test_pool.h>

#include "pjmedia/rates/src/vrc_step.h"
#include "testing/bench/bench.h"

/// All conditions of all rules are looked at, and those that are set hold.
BENCH(video_rules)
{
    // Fills the rules' table before the clock starts, then times vrc_update_encoder_settings()
    // alone and reports the nanoseconds of one call against a limit of 100,000.
    constexpr double MAX_NS = 100'000;
    const int32_t log_level = pj_log_get_level();
    // The level holds for the whole process, so it is lowered to keep log output out of the
    // measured time and put back at the end.
    pj_log_set_level(1);
    test_pool pool;
    const auto params = std::make_unique<ko_media_params>();
    params->vid_rc_dyn_count = KO_MAX_VID_RC_DYN_RULES;
    for (vid_rc_dyn_rule& rule : params->vid_rc_dyn) {
        ko_vid_rc_dyn_conditions& conds = rule.conds;
        for (auto* range : {&conds.cond_range_packet_loss_pct, &conds.cond_range_target_bitrate,
                            &conds.cond_range_target_total_bitrate, &conds.cond_range_gcall_size,
                            &conds.cond_range_ema_packet_loss_pct, &conds.cond_range_ema_rtt}) {
            (*range)[0] = 0;
            (*range)[1] = 2'000'000;
        }
        // Without a weight dyn_average() returns at once, so both are set for the averages to take
        // samples.
        conds.cond_rtt_ema_alpha = conds.cond_packet_loss_pct_ema_alpha = 0.5f;
        rule.item_count = KO_MAX_RULE_ITEMS;
        for (uint16_t i = 0; i < KO_MAX_RULE_ITEMS; i++)
            rule.items[i] = {.index = i, .size = 1, .value = {1}};
    }
    const rc_rtcp_report report;
    const rc_call_state state;
    vrc_step step;
    ko_vid_rate_control_create(pool, 0, &step.rate_control);
    step.params = params.get();
    step.report = &report;
    step.state = &state;
    step.format.id = PJMEDIA_FORMAT_H264;
    const double each = bench_nanoseconds(
        [&] {
            // Set again in each run, so that no run starts from a target that the one before it
            // left behind.
            step.target = 500'000;
            vrc_update_encoder_settings(&step);
        },
        1000);
    bench_report("video settings with 128 rules", each, bench_at_most, MAX_NS, "ns");
    pj_log_set_level(log_level);
}
