#pragma once

/// The record of the media-control session, and what its files need of each other.

#include <span>
#include <string_view>

#include <ko/params/media_control.h>
#include <ko/stopwatch.h>
#include <pj/sync.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/rtp.h>

constexpr char TROV_SENDER[] = "ko_trov_mcs";

struct trov_peer {
    trov_peer_network_stat stat;
    ko_device_ssrcs ssrcs;
    pj_timestamp last_rx_time;
    ko_stopwatch since_log;

    // The server numbers the packets from each peer to this client.
    pjmedia_rtp_seq_session seq;
    uint32_t received = 0;         ///< in the current run of numbers
    uint32_t expected_before = 0;  ///< when the loss was worked out last
    uint32_t received_before = 0;
    float loss = 0;
    float loss_average = 0;
    pj_sockaddr relay;  ///< through which the last one came
};

/// Settings for the server's estimator.
struct trov_bwe_configuration {
    uint8_t index = TROV_NO_BWE_CONFIG;
    uint8_t acknowledged = TROV_NO_BWE_CONFIG;
    pj_timestamp last_sent;
};

struct ko_trov_mcs {
    pj_pool_t* pool = nullptr;    ///< this record's own home
    pj_mutex_t* mutex = nullptr;  ///< guards all below

    ko_media_control_params config;
    pj_timestamp connected_at;
    bool is_video_call = false;
    uint16_t self_pid = KO_NO_PID;
    bool is_camera_on = false;
    bool is_sharing_screen = false;  ///< as video

    size_t peer_count = 0;
    trov_peer peers[KO_MAX_TROV_PEERS];
    ko_trov_estimators estimators;
    ko_trov_mcs_stats stats;
    uint32_t received_packets = 0;  ///< that the server numbered, from all peers; for telling that there are new ones
    uint32_t last_interval_packets = 0;  ///< of them, those that the last loss is about

    // ---- reports of this client ----

    bool is_fast = false;
    pj_timestamp first_chance;  ///< the first packet that could carry one
    bool has_sent_early = false;
    pj_timestamp last_report;
    pj_timestamp last_standalone_report;
    uint32_t last_downlink = 0;  ///< bps; when it falls, a report goes out at once
    trov_bwe_configuration bwe_configuration;
    pj_timestamp relay_changed_at;

    // ---- what comes from the server ----

    bool has_initial_bandwidth = true;  ///< low reports are still raised
    int64_t last_send_time_ms = 0;      ///< the server's 16-bit clock, continued
    int64_t last_arrival_ms = 0;
    ko_stopwatch since_stranger_log;

    std::span<trov_peer> all_peers() { return {peers, peer_count}; }
};

/// Milliseconds since the call was connected; 0 before.
uint32_t trov_connected_ms(const ko_trov_mcs* session);
/// The first seconds have statistics of their own.
bool trov_is_initial_phase(const ko_trov_mcs* session);

/// The average takes over its first sample, and then rises faster than it falls unless the parameters tell a weight.
void trov_add_loss(const ko_trov_mcs* session, float loss, float* average);
void trov_add_loss(const ko_trov_mcs* session, float loss, trov_link_stats* link);
void trov_add_rtt(const ko_trov_mcs* session, int32_t rtt_ms, trov_rtt_stat* rtt);
/// What is lost on two ways in a row.
inline float trov_combine_losses(float first, float second)
{
    return first + second - first * second;
}
inline int32_t trov_per_million(float share)
{
    return static_cast<int32_t>(share * 1'000'000);
}

/// None for somebody who isn't known.
trov_peer* trov_find_peer(ko_trov_mcs* session, std::string_view jid_text) PJ_UNDER(session->mutex);
trov_peer* ko_trov_mcs_find_peer_by_ssrc(ko_trov_mcs* session, uint32_t ssrc) PJ_UNDER(session->mutex);

void trov_calc_dl_plr(ko_trov_mcs* session) PJ_UNDER(session->mutex);
/// From here to the peer, after either half of the way changed.
void trov_update_peer_loss(ko_trov_mcs* session, trov_peer* peer) PJ_UNDER(session->mutex);
void trov_update_peer_rtt(ko_trov_mcs* session, trov_peer* peer, int32_t peer_rtt_ms) PJ_UNDER(session->mutex);
void trov_classify_losses(ko_trov_mcs* session) PJ_UNDER(session->mutex);
void trov_classify_rtts(ko_trov_mcs* session) PJ_UNDER(session->mutex);
