#pragma once

/// What media code keeps for each participant of a call, self included. It is part of the participant's record and
/// changes only under the stream mutex.

#include <ko/media_terms.h>
#include <ko/stopwatch.h>
#include <pjmedia/peer_terms.h>

struct ko_vid_rate_control;
struct ko_vid_rc_params;
struct pjmedia_stream;
struct pjmedia_vid_dev_param;
struct pjmedia_vid_port;
struct pjmedia_vid_stream;
struct rbwe;
struct vid_stream_carried_stat;

/// One video stream of a participant.
struct participant_vid_stream_slot {
    pjmedia_vid_stream* vid_stream = nullptr;
    bool is_wanted = false;
    ko_vid_rate_control* rate_control = nullptr;
    const ko_vid_rc_params* rc_params = nullptr;  ///< its copy, after its rules; none: the parameters in use
    pjmedia_vid_port* capture_port = nullptr;     ///< self only
    bool is_camera_resting = false;               ///< self only: stopped while nobody gets the stream
    bool is_screen_content = false;               ///< self only: the screen is shared, not the camera

    vid_stream_carried_stat* carried_stat = nullptr;  ///< lets the next stream go on; in the call's pool
};

/// Bounds on the video between this client and a participant.
struct participant_flow_control {
    pjmedia_flow_control limit;  ///< self: what peers may send; a peer: what this client may send to it
    int32_t transaction_id = 0;  ///< of `limit`; self: rises with the first change after a message went out
    bool is_received = false;    ///< peers only: there is a limit

    // Messages about the own limit.

    int32_t sent_transaction_id = 0;    ///< the last one that went to the participant
    int32_t urgent_transaction_id = 0;  ///< self only: peers that have an older one are told at once
    pj_timestamp last_sent;             ///< self only
};

/// For how long a link has been too weak for the pictures of a group call.
struct participant_weak_link {
    ko_stopwatch since;
    int32_t total_ms = 0;  ///< of the times before
};

struct participant_media {
    // Sound

    pjmedia_stream* audio_stream = nullptr;
    bool audio_created = false;             ///< its port is on the conference bridge
    bool audio_started = false;             ///< connected there and started
    int32_t conf_slot = -1;                 ///< -1: not on the bridge
    rbwe* receive_bwe = nullptr;            ///< peers only: estimates what comes in
    uint32_t earlier_rx_audio_packets = 0;  ///< of the streams before this one
    uint32_t watched_packet_count = 0;      ///< received, or sent by self, when that was checked last
    pj_timestamp last_packet_time;          ///< when that number last grew
    pj_timestamp last_sign_of_life;         ///< peers only: what the relay told
    uint16_t last_tx_audio_seq[3] = {};     ///< from which the next one goes on; see pjmedia_stream_stat

    // Pictures

    participant_vid_stream_slot vid_stream_slot[KO_VIDEO_STREAMS];
    pjmedia_vid_port* render_port = nullptr;        ///< peers only
    pjmedia_vid_dev_param* render_param = nullptr;  ///< the renderer's, as it was opened
    void* render_window = nullptr;                  ///< the application's

    // Peers of group calls: 0 and 1 are the own two video streams, -1 is none.

    int32_t rx_stream_index = 0;       ///< the one that the peer gets: its reports and requests are about that
    int32_t prev_rx_stream_index = 0;  ///< the one that its RTCP session still belongs to
    int32_t scheduled_stream_id = 0;   ///< the one that it is to get

    participant_weak_link weak_uplink;  ///< between the participant and the server
    participant_weak_link weak_downlink;

    participant_flow_control flow_control;
    int32_t rtt_usec = 0;             ///< to the peer, last value
    int32_t peer_network_medium = 0;  ///< ko_network_medium; 0: not told
    bool hbh_nack_capable = false;    ///< the peer's device answers requests of the relay
    size_t peers_video_disabled = 0;  ///< self only: peers that don't take the own video
    int32_t srtp_option = 0;
};
