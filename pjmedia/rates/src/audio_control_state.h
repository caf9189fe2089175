#pragma once

/// What the rate control of the own voice keeps during a call. Under the stream mutex.

#include <ko/params/media.h>
#include <pjmedia/audio_rate_control.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/dyn_rules.h>

struct rc_dyn_rule_state : dyn_rule_memory {
    // Averages of the rule's own.

    ema_filter tx_loss;
    ema_filter rx_loss;
    ema_filter rtt;
    ema_filter last_delay;
};

struct ko_rate_control {
    ko_rc_params params;  ///< after their rules
    rc_dyn_rule_state rules[KO_MAX_RC_DYN_RULES];

    pj_timestamp last_smoothing;
    uint32_t smoothed_loss = 0;  ///< percent
    float average_loss_run = 0;  ///< packets
    uint32_t rtt_ms = 0;
    bool is_rtt_too_long = false;

    bool has_had_estimate = false;
    uint32_t last_target = 0;
    uint32_t last_estimate = 0;
    int32_t video_reserve = 0;  ///< 0: not told
    pj_timestamp last_logged;

    uint32_t frames_per_packet = 0;  ///< 0: the most
    pj_timestamp long_packets_since;

    pj_timestamp fec_hold_end;
    uint32_t fec_bitrate = 0;
    pj_timestamp nack_hold_end;
    int32_t nack_delay = 0;  ///< ms

    ko_ts_logger* logger = nullptr;
    int32_t ts_register = -1;
};

/// None without a call.
ko_rate_control* aud_rc_of(ko_system_context* context);

/// Fills `out`, a copy of the parameters in use, with what the rules that apply now want else.
void evaluate_aud_rc_dyn_rules(ko_system_context* context, uint32_t total_target, const rc_combined_stats& stats,
                               ko_rc_params* out);

// Steps of aud_bitrate_allocate(), for those who do without the others.

void update_fpp(ko_system_context* context, uint32_t estimate, pjmedia_codec_param* codec);
/// Frames that go out a second time take a part of the bitrate.
void opus_bitrate_fec_correct(ko_system_context* context, pjmedia_codec_param* codec);
/// What the parameters want of the encoder beside bitrates.
void aud_rc_apply_bandwidth(const ko_rc_params& params, pjmedia_codec_param* codec);

/// The call's mode: a group's server shares out the bandwidth of all streams.
inline bool shares_bandwidth(const ko_media_params& params)
{
    return params.sfu.enable_trov_sfu;
}
