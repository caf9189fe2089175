#pragma once

/// Shares the bandwidth of a group call among the streams of its participants.

#include <pj/types.h>

struct ko_system_context;
struct participant_media;
struct rc_rtcp_report;
struct ko_trov_sfu_bitrate_controller;

/// The server has just taken over the sharing: the time after which this client does it again begins anew.
void ko_trov_sfu_bitrate_controller_reset_server_clock(ko_trov_sfu_bitrate_controller* controller);

// ---- steps of the sharing, under the stream mutex ----

/// This client shares the bandwidth out. `direct`: the streams follow at once, not with an event.
pj_status_t ko_trov_sfu_compute_bwa(ko_system_context* context, bool direct);
/// The server does. When it has been silent for too long, this client takes over.
pj_status_t ko_trov_sfu_check_server_bwa_fallback(ko_system_context* context);
/// What the own voice is coded with. PJ_ENOTFOUND while nobody else is connected.
pj_status_t ko_trov_sfu_rate_control_update_audio_encode_bitrate(ko_system_context* context);

// ---- for the estimators between this client and the server, under the stream mutex ----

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
