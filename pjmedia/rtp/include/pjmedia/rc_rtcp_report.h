#pragma once

/// What the peers told about one outgoing stream, together with what this side knows of it: the estimators, the rate
/// controls and their rules go by it.

#include <pj/running_stat.h>
#include <pjmedia/peer_terms.h>
#include <pjmedia/utils/ema_filter.h>

enum rc_report_kind : int32_t {
    RC_REPORT_VIDEO = 0,
    RC_REPORT_AUDIO = 1,
};

/// How the receiver finds its losses spread.
enum rc_loss_spread : int32_t {
    RC_LOSS_UNKNOWN = 0,
    RC_LOSS_RANDOM = 1,
    RC_LOSS_BURSTY = 2,
};

/// A stream within a group call goes through the server; each way of it has its own report.
struct rc_sfu_report {
    bool is_sfu = false;
    bool is_downlink = false;
    uint32_t allocation = 0;        ///< bps, for this stream
    uint32_t downlink_streams = 0;  ///< number
    bool after_simulcast_schedule = false;
    uint32_t uplink_estimate = 0;  ///< bps
    bool slow_ramp = false;
    pj_timestamp downlink_rx_time;  ///< of the last sequenced packet
};

/// One setting of the encoder that was in use, and how long pictures took with it.
struct rc_encoder_preset {
    uint32_t codec = 0;  ///< ko_video_codec
    int32_t impl = 0;    ///< a bit of vid_codec_impl
    int16_t width = 0;
    int16_t cpu = 0;              ///< the codec's own scale of effort
    bool is_set_by_hand = false;  ///< `is_slow` counts, not the latency
    bool is_slow = false;
    float latency_ms = 0;  ///< average
    uint32_t frames = 0;
};

/// What the own encoder did. The averages stand in classes; the rate control knows their bounds.
struct rc_encoder_report {
    uint32_t bytes = 0;  ///< in all
    uint32_t msec = 0;   ///< when they were counted
    uint32_t packets_per_key_frame = 0;
    float capture_fps = 0;
    float encode_ms = 0;  ///< for a picture, on average
    rc_encoder_preset presets[32];
    uint32_t preset_count = 0;

    // Decibels: what scaling costs, what encoding costs, and both.

    ema_filter scaling_psnr;
    ema_filter encoding_psnr;
    ema_filter combined_psnr;

    ema_filter overshoot[5][3];         ///< share above the target; by bitrate and width
    ema_filter latency_ms[3][4][3][5];  ///< by kind of encoder, bitrate, width and effort
};

/// Fractions of lost packets are from 0 to 1, rates in bits per second. A time of 0 is not known. A report has no
/// sample files.
struct rc_rtcp_report {
    rc_report_kind kind = RC_REPORT_VIDEO;

    // ---- both kinds ----

    uint32_t rr_seq = 0;  ///< stays while no new media reach the peer
    float loss = 0;
    float loss_average = 0;
    running_stat rtt;                  ///< microseconds
    uint32_t peer_audio_rx_rate = 0;   ///< as the peer receives it
    pj_timestamp last_rtcp_time;       ///< when the peer's last packet came
    pj_timestamp segment_start;        ///< of the current part of the call
    uint32_t audio_tx_rate = 0;        ///< as it is sent
    uint32_t min_remote_estimate = 0;  ///< the lowest floor of the peers' receive-side estimators; 0: none
    uint32_t initial_bitrate = 0;      ///< for an estimator that has no estimate yet

    // ---- video only ----

    uint32_t peer_packets = 0;  ///< that the peer received
    float local_loss = 0;       ///< of what comes from the peer
    float local_loss_average = 0;
    rc_loss_spread loss_spread = RC_LOSS_UNKNOWN;
    uint32_t rtt_average = 0;  ///< microseconds
    uint32_t min_rtt_average = 0;
    uint32_t peer_video_rx_rate = 0;
    pj_timestamp peer_video_rx_time;  ///< when the peer told that rate
    pj_timestamp stat_start;
    pj_timestamp last_media_time;  ///< when the last packet came from the peer
    uint32_t remote_estimate = 0;
    pjmedia_flow_control peer_flow_control;
    uint32_t local_video_rx_rate = 0;
    uint32_t local_audio_rx_rate = 0;
    uint32_t video_tx_rate = 0;
    bool is_paused = false;  ///< the own stream
    uint32_t pause_type = 0;
    bool is_peer_paused = false;  ///< nothing new is expected from the peer
    uint32_t peer_pause_type = 0;
    uint32_t packets_per_frame = 0;
    uint32_t ceiling = 0;  ///< of the own video rate control, which finds none: always 0
    uint32_t audio_target = 0;
    bool is_one_to_one = false;
    int32_t peer_platform = 0;  ///< 0 also when they differ
    int32_t peer_audio_quality = 0;
    uint16_t connected_count = 0;  ///< participants
    rc_sfu_report sfu;

    // For telling kinds of losses apart, in microseconds.

    running_stat audio_rtt;
    running_stat audio_jitter;
    running_stat video_jitter;

    rc_encoder_report encoder;
};
