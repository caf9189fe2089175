#pragma once

/// An estimator of what may be sent, with reports as a peer would send them.

#include <gtest/gtest.h>
#include <ko/params/sender_bwe.h>
#include <ko/params/vid_rc.h>
#include <pj/time.h>
#include <pjmedia/rc_rtcp_report.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/sender_estimators.h>

#include "testing/test_clock.h"
#include "testing/test_pool.h"

using namespace std::chrono_literals;

/// Estimates depend on every millisecond, and a busy machine has too many of them.
inline const standing_clock only_tests_move_time;

struct sender_side {
    explicit sender_side(rc_report_kind kind = RC_REPORT_VIDEO, uint32_t bitrate = 100'000)
    {
        report.kind = kind;
        report.segment_start = report.stat_start = pj_now();
        report.is_one_to_one = true;
        const pj_status_t status = kind == RC_REPORT_VIDEO
                                       ? tfrc_sender_bwe_create(pool, &params, bitrate, &bwe)
                                       : audio_sender_bwe_create(pool, &voice_params, bitrate, &bwe);
        EXPECT_EQ(status, PJ_SUCCESS);
    }

    /// The peer's next report, a second later.
    pj_status_t tell(int32_t rtt_ms, float loss = 0, sender_bwe_update_source source = UPDATE_BITRATE_FROM_RTCP_RR)
    {
        let_time_pass(1s);
        report.rr_seq++;
        report.loss = loss;
        report.last_rtcp_time = pj_now();
        running_stat_add(&report.rtt, rtt_ms * 1000);
        return sender_bwe_update(bwe, &report, source);
    }
    void set_estimate(uint32_t bitrate) { sender_bwe_clamp_bitrate(bwe, bitrate, bitrate); }
    uint32_t estimate() { return sender_bwe_get_sender_bitrate(bwe); }
    sender_bwe_stats stats()
    {
        sender_bwe_stats result;
        sender_bwe_get_stats(bwe, &result);
        return result;
    }

    test_pool pool;
    ko_vid_rc_params params;
    ko_sender_bwe_params voice_params;
    rc_rtcp_report report;
    sender_bwe* bwe = nullptr;
};
