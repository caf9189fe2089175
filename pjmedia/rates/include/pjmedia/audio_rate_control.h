#pragma once

/// The rate control of the own voice, step by step, for those who drive it: the handlers of RTCP, and in group calls
/// what shares the bandwidth. Its state is part of the call's media state.
///
/// Under the stream mutex. Rates are in bits per second.

#include <pj/running_stat.h>
#include <pjmedia/codec.h>
#include <pjmedia/rate_control.h>

struct call_media_state;

/// What all peers together say about the own voice.
struct rc_combined_stats {
    uint32_t loss_percent = 0;  ///< the greatest that a peer tells
    uint8_t burst_samples = 0;  ///< losses in a row, as the packets' headers tell them
    uint32_t burst_total = 0;
    uint32_t local_loss_percent = 0;  ///< the greatest of what comes in
    uint32_t remote_estimate = 0;     ///< the lowest of the peers'; 0: none
    uint32_t flow_control_bitrate = 0;
    running_stat rtt;                      ///< microseconds
    uint32_t aggregated_loss_percent = 0;  ///< group calls through the server only
    pj_timestamp stat_start;               ///< of one of the peers' statistics
};

/// Combines the peers' reports. `from_remb`: a peer's estimate is the reason, and not a report. Tells how many there
/// are.
uint32_t combine_rtcp_rc_stats(ko_system_context* context, int32_t stream_id, bool from_remb, bool is_periodic,
                               rc_combined_stats* out);

void aud_rc_smooth_loss(ko_system_context* context, const rc_combined_stats& stats, uint32_t loss_percent,
                        uint32_t rtt_ms);
/// The parameters go through their rules and are applied. `total_target` is that of sound and pictures.
void aud_rc_update(ko_system_context* context, uint32_t total_target, const rc_combined_stats& stats);
/// Writes the target into the settings of the codec. False when nothing changed.
bool target_bitrate_for_aud_stream(ko_system_context* context, uint32_t estimate, uint32_t flow_control_bitrate,
                                   const running_stat& rtt, pjmedia_codec_param* codec);
/// The codec takes over what the former steps found.
pj_status_t aud_bitrate_allocate(ko_system_context* context, const rc_combined_stats& stats,
                                 pjmedia_codec_param* codec);

/// What the own voice begins with, when nothing is known of the network.
uint32_t aud_rc_get_init_bitrate(const ko_rc_params& params, const pjmedia_codec_param& codec);
uint32_t aud_rc_get_last_target(const call_media_state& media);
/// What the video rate control leaves for the voice; 0: not told.
void aud_rc_set_video_reserve(call_media_state& media, int32_t bitrate);
