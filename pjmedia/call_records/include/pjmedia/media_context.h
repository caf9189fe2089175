#pragma once

/// What media code knows beyond one call: the media endpoint, the networks of both sides, and how fast the last call
/// went, so that the next one to the same peer begins well.

#include <atomic>

#include <ko/system_context.h>

struct pjmedia_endpt;

/// How fast packets came in, in bits per second.
struct ko_media_segment_info {
    char peer_jid_text[80] = {};
    pj_timestamp time;
    uint32_t rx_bitrate = 0;        ///< video from the peer, last value
    uint32_t rx_bitrate_ema = 0;    ///< the same on average
    uint32_t audio_rx_bitrate = 0;  ///< sound from the peer
    uint32_t peer_rx_bitrate = 0;   ///< video to the peer, as the peer told last
    uint32_t peer_rx_bitrate_ema = 0;
    uint32_t peer_audio_rx_bitrate = 0;  ///< sound to the peer
    uint32_t network_changes = 0;        ///< at that time; another number now: it tells nothing any more
    uint32_t peer_network_changes = 0;
};

/// What probing before a call's media found, in bits per second; 0: nothing.
struct ko_probing_info {
    char peer_jid_text[80] = {};
    pj_timestamp time;
    int32_t rott_tx_bitrate = 0;  ///< to the relay and back
    int32_t e2e_peer_rx_bitrate = 0;
    int32_t e2e_rx_bitrate = 0;
    uint32_t network_changes = 0;
};

struct ko_global_media_context {
    std::atomic<ko_network_medium> network_medium{kNetworkMediumNone};
    std::atomic<int32_t> mtu{0};
    std::atomic<uint32_t> network_changes{0};
    std::atomic<ko_network_medium> peer_network_medium{kNetworkMediumNone};
    std::atomic<uint32_t> peer_network_changes{0};

    // Under the stream mutex.

    ko_probing_info last_probing;
    ko_media_segment_info last_active_call;
    ko_media_segment_info last_video_segment;  ///< of a call that went on without video

    // Made when the engine starts.

    pj_pool_factory* pool_factory = nullptr;
    pjmedia_endpt* endpoint = nullptr;
};

const ko_global_media_context& ko_global_media_context_get();
/// Empties it. Only while there is no endpoint.
void ko_global_media_context_reset();

void ko_global_media_context_set_pool_factory(pj_pool_factory* factory);
/// With the registry of audio devices.
pj_status_t ko_global_media_context_create_endpt(uint32_t worker_count);
/// For an engine that couldn't start.
void ko_global_media_context_destroy_endpt();

void ko_global_media_context_set_network_medium(ko_network_medium medium);
void ko_global_media_context_set_mtu(int32_t mtu);
/// This side's network changed.
void ko_global_media_context_inc_network_changes();
void ko_global_media_context_set_peer_network_medium(ko_network_medium medium);
void ko_global_media_context_inc_peer_network_changes();
/// Since the last active call was remembered.
uint32_t ko_global_media_context_peer_network_changes_since_call_start();

// A call tells how fast it went. Under the stream mutex.

/// At the end of an active call between two.
void ko_global_media_context_update_last_active_call_info(ko_system_context* context, const pj_timestamp& now);
/// When the video of such a call is turned off.
void ko_global_media_context_update_last_active_video_segment(ko_system_context* context, const pj_timestamp& now);
/// At the end of any call.
void ko_global_media_context_update_last_probing_info(ko_system_context* context, const pj_timestamp& now);
