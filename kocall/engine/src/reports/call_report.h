#pragma once

/// One row of a call's statistics while it is made, and the collectors that fill it: each takes the figures of one
/// source, and has a source file. All run under the API and the stream mutex.

#include <cmath>

#include <ko/call_ctx.h>
#include <ko/field_stats.h>
#include <pj/running_stat.h>
#include <pjmedia/participant_media.h>

struct pjmedia_rtcp_stat;
struct pjmedia_rtcp_traffic;
struct pjmedia_vid_stream;
struct sender_bwe;

struct call_report {
    ko_call_ctx* ctx = nullptr;
    field_stats_record* row = nullptr;
    const ko_call_participant* self = nullptr;  ///< none in the row of a peer
    const ko_call_participant* peer = nullptr;  ///< none in the own row of a group call
    pj_timestamp now = {};
    bool is_last = false;           ///< of the call
    bool is_connected = false;      ///< the call has, or had, media
    uint32_t active_ms = 0;         ///< of the call, without its lonely times
    uint32_t segment_ms = 0;        ///< since the segment of statistics began
    uint32_t audio_active_ms = 0;   ///< the first without the time for which the sound device was stopped
    uint32_t audio_stopped_ms = 0;  ///< that time, in the segment

    // What the call-info mutex guards, as it was when the row was begun

    ko_call_outcome outcome = {};
    ko_call_times times = {};
    ko_call_network_state network = {};
    ko_call_pip_state pip = {};

    void add(fs_column column, double value, double weight = 1) const
    {
        fs_add_field_stat(*row, column, value, weight);
    }
    void add(fs_text column, const char* text) const { fs_add_string_field_stat(*row, column, text); }
    /// Many columns are only there when something happened.
    void add_unless_zero(fs_column column, double value) const
    {
        if (value != 0)
            add(column, value);
    }
    /// A share in percent. No column when there is nothing to share. The larger a whole, the more it counts when rows
    /// are merged.
    void add_percent(fs_column column, double part, double whole) const
    {
        if (whole > 0)
            add(column, 100 * part / whole, whole);
    }
};

/// In bits per second.
inline double bitrate(uint64_t bytes, uint32_t msec)
{
    return static_cast<double>(bytes) * 8000 / msec;
}
/// The standard deviation, without its fraction. No samples have none.
inline double deviation(const running_stat& stat)
{
    return stat.count > 0 ? std::floor(std::sqrt(stat.variance_accumulator / stat.count)) : 0;
}

// ---- what the rows consist of ----

/// Starts a new row with the columns of the call, those of this side and those of the peer; either may be none.
pj_status_t ko_call_get_field_stats(ko_call_ctx* ctx, ko_call_participant* self, ko_call_participant* peer,
                                    bool is_last, field_stats_record* row);

// ---- collectors ----

// audio_columns.cc

void fill_call_sampling_rate_field_stats(const call_report& report);
void fill_audio_device_field_stats(const call_report& report);
void fill_audio_tx_field_stats(const call_report& report);
void fill_audio_echo_field_stats(const call_report& report);
void fill_audio_jb_field_stats(const call_report& report);
void fill_audio_rx_field_stats(const call_report& report, const pjmedia_rtcp_stat& audio);

// media_columns.cc

void fill_media_self_field_stats(const call_report& report);
void fill_media_peer_field_stats(const call_report& report);
/// The peer may have no video. Begins to count anew.
void fill_afb_peer_bwe_field_stats(const call_report& report, pjmedia_vid_stream* video);

// transport_columns.cc

void fill_simulcast_switch_field_stats(const call_report& report);
void fill_relay_field_stats(const call_report& report);
void transport_fill_self_field_stats(const call_report& report, const pjmedia_rtcp_stat& audio);
void transport_fill_peer_field_stats(const call_report& report, const pjmedia_rtcp_stat& audio);
void fill_sfu_uplink_field_stats(const call_report& report);
/// Columns for the share of the peer's packets that were lost, and of the own ones that the peer misses.
struct loss_columns {
    fs_column received, sent;
};
void fill_losses(const call_report& report, const pjmedia_rtcp_traffic& interval, const loss_columns& columns);

// history_columns.cc

void fill_voip_history_field_stats(const call_report& report);

// bandwidth_columns.cc

/// Of the estimates before media flow.
void fill_initial_bwe_field_stats(const call_report& report);
void fill_sbwe_field_stats(const call_report& report, sender_bwe* estimator);
/// The peer may have no video.
void fill_bwe_peer_field_stats(const call_report& report, const pjmedia_rtcp_stat& audio, pjmedia_vid_stream* video);
/// Of the own video.
void fill_video_sender_bwe_field_stats(const call_report& report, sender_bwe* estimator);
/// Of what sender_bwe_action_stats tells of estimates.
void add_estimate_deviation(const call_report& report, fs_column column, const running_stat& steps);
/// Only logs.
void log_hbwe_stats(const call_report& report);

// sfu_columns.cc; only in calls through the server of a group call

void fill_sfu_link_bwe_field_stats(const call_report& report);
/// What the sharing of the bandwidth came to, and the estimators of both ways.
void fill_sfu_bandwidth_field_stats(const call_report& report);
void fill_sfu_hq_target_bitrate_field_stats(const call_report& report);
/// For how long only some of the links lost packets.
void fill_spread_of_losses(const call_report& report);
/// For how long the participant's links have been too weak for pictures.
void fill_bwa_disabling_field_stats(const call_report& report, const ko_call_participant& participant);

// self_video_columns.cc

void fill_auto_pause_field_stats(const call_report& report);
void fill_camera_field_stats(const call_report& report);
void fill_video_state_field_stats(const call_report& report);
void get_self_field_stats(const call_report& report);
void fill_hq_stream_field_stats(const call_report& report);
void fill_probe_field_stats(const call_report& report);
void fill_traffic_shaper_field_stats(const call_report& report);

// peer_video_columns.cc

void get_peer_field_stats(const call_report& report, const pjmedia_rtcp_stat& audio, pjmedia_vid_stream* video);
