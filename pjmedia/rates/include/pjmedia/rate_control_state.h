#pragma once

/// What the rate controls and their rules know when they decide: reports about the streams, and the call's situation.
///
/// The records are the caller's and are cleared first. The stream mutex is held. A failed report must not be used.

#include <span>

#include <ko/media_terms.h>
#include <ko/participant_snapshot.h>
#include <pjmedia/format.h>
#include <pjmedia/rc_rtcp_report.h>

struct ko_system_context;

/// One peer's report, for the managers of link quality. Fractions of lost packets are from 0 to 1.
struct rc_peer_rr_summary {
    bool valid = false;
    float loss_average = 0;
    float loss = 0;
    running_stat rtt;          ///< microseconds
    uint32_t rtt_average = 0;  ///< microseconds
    pj_timestamp last_rtcp_time;
    uint32_t rr_seq = 0;
    uint32_t received_bytes = 0;  ///< in all
    int32_t rx_rate = 0;          ///< bps
};
constexpr size_t RC_MAX_PEERS = 63;

struct rc_call_state {
    float battery_drop_per_min = -1;  ///< percent; negative: not told
    float battery_level = -1;
    bool is_charging = false;
    bool is_group_created_on_server = false;
    pj_timestamp last_key_update;  ///< of the participants
    pjmedia_format capture_format;
    uint32_t peer_screen_width = 0;
    uint32_t peer_screen_height = 0;
    bool is_orientation_mismatch = false;  ///< one side of two holds the device upright
    ko_network_medium network_medium = {};
    ko_network_medium peer_network_medium = {};
    bool has_active_ltr = false;
    uint32_t codec_mask = 0;  ///< ko_video_codec
    bool has_vp8 = false;
    bool has_h264 = false;
    uint32_t preview_width = 0;
    uint32_t preview_height = 0;
    bool is_group_of_more_than_two = false;
    bool is_one_to_one = false;
    uint32_t connected_count = 0;  ///< participants
    int32_t peer_platform = 0;
    bool is_video_call = false;
    bool shares_document = false;  ///< the own first stream shows a screen
    bool receives_screen = false;  ///< any peer shares its screen
    int32_t device_class = 0;
    uint16_t peer_device_class = 0;
    bool is_in_pip = false;
    pj_timestamp pip_since;
};

pj_status_t rc_state_update_from_rr(ko_system_context* context, rc_call_state* out);

/// One report about one of the own two video streams, from those of all peers. `summaries` is empty or has room for
/// RC_MAX_PEERS.
pj_status_t process_video_rtcp_rr(ko_system_context* context, int32_t stream_id, rc_rtcp_report* out,
                                  std::span<rc_peer_rr_summary> summaries);
/// About the first own video stream and one peer, with that peer's sound. `summary` may be none.
pj_status_t rc_collect_stream_stats(ko_system_context* context, const ko_participant_snapshot& peer,
                                    rc_rtcp_report* out, rc_peer_rr_summary* summary);
/// About the own voice.
pj_status_t rc_get_audio_rc_data(ko_system_context* context, const ko_participant_snapshot& peer, rc_rtcp_report* out);
