#pragma once

/// Shares the bandwidth of a group call among the streams of its participants.
///
/// It has no thread: call_rates.h has it work once a second, and when the server or a peer tells something. All of it
/// is used under the stream mutex.

#include <pj/running_stat.h>

struct ko_system_context;
struct participant_media;
struct rc_rtcp_report;
struct ko_trov_sfu_bitrate_controller;

// ---- steps of the sharing ----

/// This client shares the bandwidth out. `direct`: the streams follow at once, not with an event; the caller holds the
/// API mutex too. PJ_ENOTFOUND while nobody else is connected.
pj_status_t ko_trov_sfu_compute_bwa(ko_system_context* context, bool direct);
/// The server does. When it has been silent for too long, this client takes over.
pj_status_t ko_trov_sfu_check_server_bwa_fallback(ko_system_context* context);
/// What the own voice is coded with. PJ_ENOTFOUND while nobody else is connected.
pj_status_t ko_trov_sfu_rate_control_update_audio_encode_bitrate(ko_system_context* context);

/// The server told its allocation, or an estimate for all streams together, on its RTCP channel.
pj_status_t ko_trov_sfu_process_server_sbwa(ko_system_context* context);
pj_status_t ko_trov_sfu_process_server_remb(ko_system_context* context);

// ---- for the estimators between this client and the server ----

/// What the estimator of one way goes by.
pj_status_t ko_trov_sfu_get_update_rc_data_for_group_call_downlink_sender_bwe(ko_system_context* context,
                                                                              rc_rtcp_report* out);
pj_status_t ko_trov_sfu_get_update_rc_data_for_group_call_uplink_sender_bwe(ko_system_context* context,
                                                                            rc_rtcp_report* out);
/// The settings of the downlink's estimator follow the rules of the parameters.
pj_status_t ko_trov_sfu_vid_rate_control_update_audio_video_encode_bitrate(ko_system_context* context);

// Current rates, in bits per second.

uint32_t call_audio_rx_bitrate_sum(ko_system_context* context);
uint32_t call_video_rx_bitrate_sum(ko_system_context* context);
uint32_t participant_media_audio_tx_bitrate(const participant_media* media);
uint32_t participant_media_video_tx_bitrate_sum(const participant_media* media);

// ---- statistics ----

struct ko_bitrate_controller_stats {
    running_stat target_kbps;  ///< of the only stream, or of the poorer one
    running_stat hq_target_kbps;
    running_stat hq_lq_difference_kbps;
    uint32_t lq_scheduled_ms = 0;
    uint32_t hq_scheduled_ms = 0;
    uint32_t stream_count_changes = 0;

    // Of the links of this client, what its allocations used

    running_stat used_uplink_percent;
    running_stat used_downlink_percent;

    // How often there were two streams, and what stood against them

    uint32_t two_streams_count = 0;
    uint32_t battery_count = 0;
    uint32_t uplink_bottleneck_count = 0;
    uint32_t downlink_bottleneck_count = 0;

    // Results of the server

    uint32_t invalid_results = 0;
    uint32_t capped_by_uplink = 0;
    uint32_t adjusted_for_participants = 0;
    uint32_t fallback_runs = 0;
    uint32_t fallback_episodes = 0;
    uint32_t longest_server_silence_ms = 0;

    running_stat peer_downlink_deviation_kbps;  ///< standard deviation of the peers' downlinks

    // For how long losses were high on some ways only

    uint32_t loss_checked_ms = 0;
    uint32_t mixed_downlinks_ms = 0;     ///< good ones and bad ones
    uint32_t only_downlinks_bad_ms = 0;  ///< most of them, and not the own uplink
    uint32_t only_uplink_bad_ms = 0;
};
void ko_trov_sfu_bitrate_controller_get_stats(const ko_trov_sfu_bitrate_controller* controller,
                                              ko_bitrate_controller_stats* out);
/// A new interval of statistics begins.
void ko_trov_sfu_bitrate_controller_reset(ko_trov_sfu_bitrate_controller* controller);
/// Comes before the log of the call is finished.
void ko_trov_sfu_bitrate_controller_deregister_ts_logger_events(ko_trov_sfu_bitrate_controller* controller);
