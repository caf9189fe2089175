/*
 * Joins the video records under one start address, from which the registry counts the offsets of
 * `vid_rc` fields.
 */
#pragma once

#include <ko/params/fields.h>
#include <ko/params/loss_history.h>
#include <ko/params/vid_codec.h>
#include <ko/params/vid_decoder.h>
#include <ko/params/vid_encoder.h>
#include <ko/params/vid_stream.h>

/// Bounds that make an uplink a poor or a good one; -1: not looked at.
struct ko_link_quality_bounds {
    float max_plr_ema = 0;  ///< share of lost packets
    int32_t max_rtt_ema_ms = 0;
    int32_t min_bps = 0;
    uint32_t bps_ave_time_ms = 0;
    uint32_t bps_ignore_time_after_restart_ms = 0;
    int32_t bps_ema_size = 0;
    int32_t min_ave_bps = 0;
};

struct ko_uplink_quality_params {
    ko_link_quality_bounds poor_lqm;
    ko_link_quality_bounds good_lqm;
    int32_t min_lqm_samples = 0;
    int32_t lqm_sample_history_size = 0;
    bool enable_lqm_calc_logs = false;
    bool enable_br_drop_fix = false;
};

struct ko_vid_rc_params {
    ko_vid_codec_params common_param;
    ko_vid_decoder_params decoder_param;
    // Its `openh264_param_configs` points at a text in the pool: a plain copy of the record shares
    // that text.
    ko_vid_encoder_params encoder_param;
    ko_vid_stream_params strm_param;
    ko_plrh_config plrh_config;
#include <ko/params/vid_rc.def>
};
