#pragma once

/// The video rate control, for its own sources.

#include <algorithm>

#include <ko/params/dyn_rules.h>
#include <ko/params/media.h>
#include <ko/params/vid_rc.h>
#include <ko/stopwatch.h>
#include <ko/system_context.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/dyn_rules.h>
#include <pjmedia/rate_control_state.h>
#include <pjmedia/rc_encoder_classes.h>
#include <pjmedia/rc_rtcp_report.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/vid_codec.h>
#include <pjmedia/vid_rate_control.h>

struct ko_media_params;

constexpr char VRC_SENDER[] = "ko_vid_rate_control";

struct vid_rc_dyn_rule_state : dyn_rule_memory {
    ema_filter rtt;
    ema_filter loss;
};

/// What the encoder gave, from one sample to the next.
struct vrc_output {
    bool has_sample = false;
    uint32_t msec = 0;
    uint32_t bytes = 0;
    int32_t target = 0;   ///< of the last step
    int32_t bitrate = 0;  ///< as measured
};

/// Values that are used again for a while.
struct vrc_audio_reserve {
    pj_timestamp measured_at;
    uint32_t measured = 0;
    pj_timestamp computed_at;
    int32_t reserve = 0;
};

struct vrc_fec {
    pj_timestamp changed_at;
    float ratio = 0;
};

struct vrc_audio_issues {
    decltype(ko_vid_rc_params::aud_issue_det_config) config;
    pj_timestamp last;
    ema_filter loss;
};

enum vrc_ts_event : int32_t {
    VRC_TS_ENCODER_TARGET = 0,
    VRC_TS_FEC_RATIO = 1,
    VRC_TS_AUDIO_RESERVE = 2,
    VRC_TS_REMOTE_ESTIMATE = 3,
    VRC_TS_TARGET = 4,
    VRC_TS_COUNT = 5,
};

/// It lives in a pool and holds nothing that must be destroyed.
struct ko_vid_rate_control {
    int32_t stream_id = 0;
    ko_vid_rc_params config;  ///< after the rules
    vid_rc_dyn_rule_state rule_states[KO_MAX_VID_RC_DYN_RULES];
    ko_pkt_loss_recovery_helper* losses = nullptr;

    int32_t last_target = 0;
    vrc_output output;
    vrc_audio_reserve audio;
    vrc_audio_issues audio_issues;
    vrc_fec fec;
    bool vqm_wants_low_quality = false;
    bool group_wants_low_quality = false;

    // The encoder's settings

    ko_stopwatch format_changed;  ///< the wait before pictures may grow again
    bool was_group = false;       ///< of more than two
    bool psnr_decides = false;    ///< on the width
    bool has_told_stream = false;
    pjmedia_fraction own_fps;  ///< while nothing limits them

    vrc_stats stats;
    running_stat targets;  ///< of all steps
    ko_stopwatch started;
    ko_stopwatch status_logged;
    ko_ts_logger* ts_logger = nullptr;
    int32_t ts_registers[VRC_TS_COUNT] = {-1, -1, -1, -1, -1};
};

/// What the rules tell beside the parameters that they set.
struct vrc_rule_signals {
    bool codec_scheme = false;
    bool low_battery = false;
    bool battery_drop = false;
};

/// What a step goes by, and what becomes of it.
struct vrc_step {
    ko_vid_rate_control* rate_control = nullptr;
    const ko_media_params* params = nullptr;
    sender_bwe* estimator = nullptr;         ///< may be none
    pjmedia_vid_stream* stream = nullptr;    ///< none while it is being made
    pjmedia_stream* audio_stream = nullptr;  ///< may be none
    const rc_rtcp_report* report = nullptr;  ///< none before the first
    const rc_call_state* state = nullptr;
    uint32_t max_fps = 0;    ///< 0: any, like the next
    uint32_t max_width = 0;  ///< as the peer asks

    int32_t target = 0;  ///< that the encoder is told
    int32_t audio_reserve = 0;
    uint32_t estimate_before = 0;  ///< the estimator's own, before the step set its bounds
    vrc_rule_signals signals;
    pjmedia_format format;  ///< as the encoder has it; then as it is to be
    ko_vid_encoder_params encoder_param;

    bool is_group_mode() const { return params->sfu.enable_trov_sfu; }
};

// ---- vid_dyn_rules.cc ----

/// Writes into `config`, which has the parameters in use, what the rules set.
vrc_rule_signals evaluate_vid_rc_dyn_rules(const vrc_step& step, int32_t target, uint32_t rtt_ms, int32_t loss_percent,
                                           ko_vid_rc_params* config);

// ---- vid_encoder_settings.cc ----

/// The rules go over the parameters; format and target follow them, and the stream is told.
void vrc_update_encoder_settings(vrc_step* step);

/// The settings that a step finds for the encoder.
struct vrc_encoder_settings {
    ko_vid_rc_params config;
    uint32_t fmt_id = 0;
    uint32_t impl = 0;  ///< a bit of vid_codec_impl; 0: any
    uint32_t width = 0;
    uint32_t height = 0;
    pjmedia_fraction fps;
};

/// Widths are multiples of it, by what the camera gives.
inline uint32_t vrc_width_base(const vrc_step& step)
{
    const pjmedia_video_format_detail& camera = step.state->capture_format.vid;
    return rc_width_base(std::max(camera.width, camera.height));
}

// ---- vid_encoder_effort.cc: what the encoder's own figures allow ----

void vid_enc_psnr_resolution_control(const vrc_step& step, vrc_encoder_settings* settings);
/// Width and effort go by how long the encoder takes.
void vid_enc_adjust_effort(const vrc_step& step, vrc_encoder_settings* settings);
/// VP8 gives more than it may: narrower pictures.
void vid_enc_width_for_overshoot(const vrc_step& step, vrc_encoder_settings* settings);

// ---- vid_rate_control.cc ----

/// Protects the stream; the target shrinks by what that takes.
void vrc_update_fec_ratio(vrc_step* step);
bool vrc_has_audio_issue(const ko_vid_rate_control* rate_control);
