#pragma once

/// What the application sees of a call. These records own everything in them and can be kept.

#include <ko/call_states.h>
#include <ko/jid.h>
#include <ko/media_terms.h>
#include <ko/names.h>

constexpr size_t KO_CALL_ID_SIZE = 64;  ///< with the terminator
constexpr size_t KO_LINK_TOKEN_SIZE = 23;
constexpr size_t KO_REASON_SIZE = 128;
constexpr size_t KO_APP_VERSION_SIZE = 20;
constexpr size_t KO_PHASH_SIZE = 11;
constexpr size_t KO_DIRECTORY_SIZE = 128;

constexpr size_t KO_MAX_PARTICIPANTS = 63;
constexpr size_t KO_MAX_SHOWN_PARTICIPANTS = 32;

/// What the application may know of a participant.
struct ko_call_participant_info {
    char device_raw_jid[KO_JID_TEXT_SIZE] = {};  ///< through which it takes part; empty: no participant
    ko_jid_copy jid;                             ///< the user
    ko_participant_state state = kParticipantStateInvalid;
    uint32_t order_id = 0;  ///< 0 self, then rising with the time of joining
    bool is_self = false;
    bool is_muted = false;
    bool is_mute_request_pending = false;
    bool is_interrupted = false;
    bool is_backgrounded = false;
    bool video_render_started = false;
    bool video_decode_started = false;
    bool video_decode_paused = false;
    int32_t video_codec_state = 0;
    ko_video_state video_state = kVideoStateDisabled;
    uint32_t video_width = 0;
    uint32_t video_height = 0;
    int32_t video_orientation = 0;  ///< quarter turns, 0 to 3
    bool is_audio_video_switch_enabled = false;
    bool is_audio_video_switch_supported = false;
    int32_t speaking_state = 0;  ///< 0 talking, 1 silent, 2 no sound at all
    bool is_invited_by_self = false;
    bool is_call_offer_cancelled = false;
    bool is_rering_pending = false;
    bool rx_connecting = false;  ///< packets stopped coming
    bool rx_timedout = false;
    uint32_t rx_audio_packet_count = 0;
    bool is_video_subscribed = false;
    bool is_sharing_screen = false;
    bool has_capability_27 = false;
    bool is_removable = false;
    bool is_removal_requested = false;
    int32_t member_role = 1;  ///< 1 member, 2 admin
};

/// Devices that an offer did not reach.
struct offer_ack_error_entry {
    uint32_t code = 0;
    char raw_jid[KO_JID_TEXT_SIZE] = {};
};
struct offer_ack_error_list {
    uint32_t count = 0;
    offer_ack_error_entry entries[32];
};

// ---- the list of calls ----

constexpr size_t KO_MAX_GROUP_CALL_LOGS = 64;

struct ko_group_call_log {
    char raw_jid[KO_JID_TEXT_SIZE] = {};
    ko_call_log_result result = kCallLogInvalid;
};

struct ko_call_log_info {
    uint64_t tx_bytes = 0;
    uint64_t rx_bytes = 0;
    ko_call_log_result result = kCallLogInvalid;
    ko_group_call_log group_call_logs[KO_MAX_GROUP_CALL_LOGS];
    int32_t group_call_log_count = 0;
    bool video_enabled = false;
    uint32_t call_duration = 0;  ///< ms
    int32_t caller_status = 0;   ///< 0 the local side called, 1 it was called
    char initial_peer_raw_jid[KO_JID_TEXT_SIZE] = {};
    int32_t initial_group_transaction_id = 0;
};

/// A second call that came in during this one.
struct ko_call_waiting_info {
    int32_t type = 0;  ///< 1: there is one
    char call_id[KO_CALL_ID_SIZE] = {};
    int32_t peer_count = 0;
    char peer_raw_jids[KO_MAX_PARTICIPANTS][KO_JID_TEXT_SIZE] = {};  ///< the caller first
    bool video_enabled = false;
    bool is_caller = false;
    uint32_t duration = 0;  ///< ms
    bool is_ended_by_self = false;
    ko_call_log_info call_log_info;
    bool is_joinable_group = false;
    char group_raw_jid[KO_JID_TEXT_SIZE] = {};
    char link_token[KO_LINK_TOKEN_SIZE] = {};
    char scheduled_call_id[KO_CALL_ID_SIZE] = {};
};

// ---- the call ----

struct ko_call_info {
    ko_call_state call_state = kCallStateNone;
    char call_id[KO_CALL_ID_SIZE] = {};
    char logger_uuid[KO_CALL_ID_SIZE] = {};  ///< of the time-series log; empty without one
    char logger_peer_uuid[17] = {};
    char peer_raw_jid[KO_JID_TEXT_SIZE] = {};
    char initial_peer_raw_jid[KO_JID_TEXT_SIZE] = {};
    char creator_raw_jid[KO_JID_TEXT_SIZE] = {};
    bool is_caller = false;
    int32_t caller_status = 0;     ///< 0 the local side called, 1 it was called
    pj_time_val call_active_time;  ///< wall clock, when the call became active for the first time
    uint32_t call_duration = 0;    ///< ms, like the three below; lonely time counts
    uint32_t active_duration = 0;
    uint32_t audio_duration = 0xFFFFFFFF;  ///< without video; all bits set: not known
    uint32_t video_duration = 0xFFFFFFFF;
    bool call_ending = false;
    int32_t call_ended_by_me = 0;     ///< the value that ended the call
    ko_call_result call_result = {};  ///< this and the next: 0 without a call
    ko_call_setup_error_type call_setup_error_type = {};
    uint64_t bytes_sent = 0;
    uint64_t bytes_received = 0;
    bool video_enabled_at_call_start = false;
    bool video_enabled = false;
    bool video_capture_started = false;
    bool video_preview_started = false;
    bool self_camera_front_facing = false;
    ko_video_codec_scheme video_codec = kVideoCodecSchemeNone;
    uint32_t aec_mode = 0;  ///< echo cancelling: 1 off or on demand, 2 software, 3 built in
    bool is_group_call = false;
    bool enable_group_call = false;
    bool is_group_call_created_on_server = false;
    bool is_lonely_state_enabled = false;
    int32_t initial_group_transaction_id = 0;
    int32_t connected_limit = 0;
    int32_t participant_count = 0;
    ko_call_participant_info participants[KO_MAX_SHOWN_PARTICIPANTS];
    bool can_invite_new_participant = false;
    bool can_switch_audio_video = false;
    bool can_rotate_video = false;
    ko_call_waiting_info call_waiting_info;
    char group_raw_jid[KO_JID_TEXT_SIZE] = {};
    char link_token[KO_LINK_TOKEN_SIZE] = {};
    char scheduled_call_id[KO_CALL_ID_SIZE] = {};
};

/// The call link through which a call is reached.
struct ko_call_link_info {
    char token[KO_LINK_TOKEN_SIZE] = {};
    bool is_video = false;
    ko_jid_copy creator;
    ko_call_link_state state = kCallLinkStateNone;
};

// ---- asking; KO_ECALL_NOT_INITIALIZED before the engine is, KO_ECALL_NOT_ACTIVE without a call ----

/// The record is large: keep it off small stacks. Without a call it still tells about a waiting one.
pj_status_t ko_call_get_call_info(ko_call_info* info);
/// The same for threads that may not wait, such as one with an event loop. While others work on the call, it tells the
/// call as it was at the last event, or when the function above was asked.
pj_status_t ko_call_get_call_info_at_once(ko_call_info* info);
/// PJ_EIGNORED when the call has no link.
pj_status_t ko_call_get_call_link_info(ko_call_link_info* info);
/// PJ_ETOOSMALL when the id and its terminator don't fit.
pj_status_t ko_call_get_call_id(char* buffer, size_t size);
ko_call_state ko_call_get_call_state();
/// Milliseconds, as the three below.
pj_status_t ko_call_get_call_duration(uint32_t* msec);
/// Since the current segment of statistics began.
pj_status_t ko_call_get_connected_elapsed_ms(uint32_t* msec);
/// From the user's wish to the first connection, without the peer's thinking time.
pj_status_t ko_call_get_setup_duration_ms(uint32_t* msec);
/// Up to the first connection. Negative on failure.
int32_t ko_call_get_elapsed_since_start_ms();
/// A summary for people, of several lines, cut to the buffer; empty but in a video call, and while others work on it.
pj_status_t ko_call_get_overall_stats(char* buffer, size_t size);
