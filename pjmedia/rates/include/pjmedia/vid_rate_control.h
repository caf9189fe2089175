#pragma once

/// The rate control of one own video stream: from an estimate of the bandwidth it makes everything that the encoder is
/// told. rate_control.h has what creates it and gives it its parameters.
///
/// Under the stream mutex. Rates are in bits per second.

#include <ko/media_terms.h>
#include <pjmedia/rate_control.h>

struct ko_congestion_thresholds;
struct ko_pkt_loss_recovery_helper;
struct pjmedia_vid_stream;
struct rc_call_state;
struct rc_rtcp_report;

/// What a step found out for others.
struct vrc_step_result {
    int32_t peer_bitrate = 0;   ///< that peers are asked to stay below; 0: any
    int32_t audio_reserve = 0;  ///< that the voice may take; 0: not told
};

/// One step. Gives the stream's target; -1 when there is nothing to control.
int32_t ko_vid_rate_control_update(ko_vid_rate_control* rate_control, pjmedia_vid_stream* stream,
                                   pjmedia_stream* audio_stream, ko_system_context* context,
                                   const rc_rtcp_report* report, const rc_call_state& state, vrc_step_result* result);

/// The slot's estimator of the own sending side is there from then on.
pj_status_t ensure_video_sender_bwe(ko_system_context* context, int32_t stream_id);
pj_status_t ko_vid_rate_control_set_ts_logger(ko_vid_rate_control* rate_control, ko_ts_logger* logger,
                                              int32_t stream_id);

/// The parameters after their rules. They stay where they are for the life of the rate control.
const ko_vid_rc_params& vrc_get_config(const ko_vid_rate_control* rate_control);
/// What the last step gave.
uint32_t vrc_get_last_target(const ko_vid_rate_control* rate_control);
/// No part of the engine finds one: always 0.
uint32_t vrc_get_ceiling(const ko_vid_rate_control* rate_control);
bool vrc_is_fast_remb_enabled(const ko_vid_rate_control* rate_control);
/// As measured, during the last second or longer.
uint32_t vrc_get_encoder_output_bitrate(const ko_vid_rate_control* rate_control);
ko_pkt_loss_recovery_helper* vrc_get_loss_recovery_helper(ko_vid_rate_control* rate_control);

/// For the call's report. Codecs are told apart by vid_codec_fourcc_to_index().
struct vrc_stats {
    bool is_used[KO_VIDEO_CODECS] = {};  ///< in this call
    // Times for which the encoder missed its target by at least 10, 20 and 40 percent
    uint32_t above_target_ms[KO_VIDEO_CODECS][3] = {};
    uint32_t below_target_ms[KO_VIDEO_CODECS][3] = {};
    /// From the stream's start until the target first reached 250, 500, 750, 1000, 1500 and 2000 kbit/s; 0: not yet.
    int32_t reached_ms[6] = {};
};
vrc_stats vrc_get_stats(const ko_vid_rate_control* rate_control);
/// The times by which the encoder missed its target begin anew.
void vrc_reset_stats(ko_vid_rate_control* rate_control);

void vrc_feed_rtt(ko_vid_rate_control* rate_control, uint32_t rtt_ms);
/// The greatest share of the own voice that a peer misses.
void vrc_detect_audio_issue(ko_vid_rate_control* rate_control, uint32_t loss_percent);
/// Pictures may be poor: as the quality manager wants it, and as the sharing of a group's bandwidth does.
void vrc_set_vqm_low_quality(ko_vid_rate_control* rate_control, bool is_low);
void vrc_set_value(ko_vid_rate_control* rate_control, bool is_low);

/// Any of the signals (rc_congestion_signal) tells of congestion. The report may be none, and with an `rtt_ms` of 0 its
/// round-trip time counts.
bool vrc_check_congestion_signal(const ko_vid_rate_control* rate_control, const rc_rtcp_report* report,
                                 const pjmedia_vid_stream* stream, uint32_t rtt_ms, uint32_t signals,
                                 const ko_congestion_thresholds& thresholds);
