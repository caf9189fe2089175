#pragma once

/// The collectors that fill a row of statistics: each takes the figures of one source, and has a source file.

#include <pjmedia/call_media_state.h>
#include <pjmedia/media_report.h>
#include <pjmedia/participant_media.h>

struct pjmedia_rtcp_stat;
struct pjmedia_rtcp_traffic;
struct pjmedia_vid_stream;
struct plrh_stats;
struct sender_bwe;

/// In bits per second.
inline double bitrate(uint64_t bytes, uint32_t msec)
{
    return static_cast<double>(bytes) * 8000 / msec;
}

// audio_columns.cc

void fill_call_sampling_rate_field_stats(const media_report& report);
void fill_audio_device_field_stats(const media_report& report);
void fill_audio_tx_field_stats(const media_report& report);
void fill_audio_echo_field_stats(const media_report& report);
void fill_audio_jb_field_stats(const media_report& report);
void fill_audio_rx_field_stats(const media_report& report, const pjmedia_rtcp_stat& audio);

// transport_columns.cc

void fill_relay_field_stats(const media_report& report);
void transport_fill_self_field_stats(const media_report& report, const pjmedia_rtcp_stat& audio);
void transport_fill_peer_field_stats(const media_report& report, const pjmedia_rtcp_stat& audio);
/// Columns for the share of the peer's packets that were lost, and of the own ones that the peer misses.
struct loss_columns {
    fs_column received, sent;
};
void fill_losses(const media_report& report, const pjmedia_rtcp_traffic& interval, const loss_columns& columns);

// bandwidth_columns.cc

/// Of the estimates before media flow.
void fill_initial_bwe_field_stats(const media_report& report);
void fill_sbwe_field_stats(const media_report& report, sender_bwe* estimator);
/// The peer may have no video.
void fill_bwe_peer_field_stats(const media_report& report, const pjmedia_rtcp_stat& audio, pjmedia_vid_stream* video);
/// What became of the peer's media at low and at high bandwidth. Begins to count anew.
void fill_afb_peer_bwe_field_stats(const media_report& report, pjmedia_vid_stream* video);
/// Of the own video.
void fill_video_sender_bwe_field_stats(const media_report& report, sender_bwe* estimator);
/// For how long the participant's links to the server of a group call have been too weak for pictures.
void fill_bwa_disabling_field_stats(const media_report& report, const participant_media& media);
/// Only logs.
void log_hbwe_stats(const media_report& report);

// self_video_columns.cc

void fill_auto_pause_field_stats(const media_report& report);
void fill_camera_field_stats(const media_report& report);
void fill_video_state_field_stats(const media_report& report);
void get_self_field_stats(const media_report& report);
void fill_hq_stream_field_stats(const media_report& report);
void fill_probe_field_stats(const media_report& report);
void fill_traffic_shaper_field_stats(const media_report& report);

// peer_video_columns.cc

/// False when pictures were expected, and no packet came.
bool get_peer_field_stats(const media_report& report, pjmedia_vid_stream* video);
/// Of the own video's rate control, or of a peer's stream.
void fill_loss_recovery_field_stats(const media_report& report, const plrh_stats& stats, bool is_encoding);
