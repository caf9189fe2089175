#pragma once

/// The call context: all that the engine keeps of the one call that it can have.
///
/// It is made once and stays until the process ends. Every call begins with an empty one (renew_call_ctx()), made under
/// both mutexes below, after its timers have been cancelled. What it refers to lives in the call's pool unless another
/// owner is named.
///
/// The stream mutex guards it, but for the records that belong to the call-info mutex. That one is taken last and held
/// briefly, so it may be taken for a single value.

#include <optional>

#include <ko/app_settings.h>
#include <ko/participants.h>
#include <ko/system_context.h>
#include <ko/voip_param_records.h>
#include <pj/timer.h>
#include <pjmedia/call_media_state.h>

struct field_stats_manager;
struct ko_call_timer_worker;
struct voip_settings_store;

/// Ids of the call's timers.
enum ko_call_timer_id : int32_t {
    kCallTimerPeriodic = 6,
    kCallTimerSpeakerStatus = 7,
    kCallTimerGroupCallBuffer = 8,
    kCallTimerCallerLonely = 9,
    kCallTimerHeartbeat = 10,
    kCallTimerLobby = 11,
    kCallTimerConnectedLonely = 14,
    kCallTimerSrtpDelay = 15,
};

struct ko_call_timers {
    pj_timer_entry periodic;
    pj_timer_entry speaker_status;
    pj_timer_entry group_call_buffer;
    pj_timer_entry caller_lonely;
    pj_timer_entry heartbeat;
    pj_timer_entry lobby;
    pj_timer_entry connected_lonely;
    pj_timer_entry srtp_delay;
    size_t lonely_interval_index = 0;        ///< into `connected_lonely_state_timer_intervals_ms`
    ko_call_timer_worker* worker = nullptr;  ///< polls the timers; frees itself when it has left
};

/// How the call goes and went. Guarded by the call-info mutex.
struct ko_call_outcome {
    ko_call_result result = kCallResultMissed;
    ko_call_setup_error_type setup_error = KO_SETUP_ERROR_NONE;
    ko_call_end_reason end_reason = kCallEndReasonNone;
    int32_t ended_by_me = 0;  ///< the value with which the application ended the call; 1 after a reject
    uint32_t offer_nack_code = 0;
    ko_lobby_exit lobby_exit = kLobbyExitNone;
    uint32_t lobby_nack_code = 0;
};

/// Guarded by the call-info mutex. A time of 0 has not come yet, or doesn't run.
struct ko_call_times {
    pj_timestamp call_start;
    pj_timestamp offer_sent;
    pj_timestamp offer_receipt;  ///< the peer has the offer
    pj_timestamp offer_handled;
    pj_timestamp accept_requested;
    pj_timestamp accept_sent;
    pj_timestamp accept_receipt;  ///< the peer has the accept
    pj_timestamp accept_received;
    pj_timestamp relay_binds_started;
    pj_timestamp relay_connected;
    pj_timestamp p2p_connected;
    pj_timestamp first_connect;
    pj_time_val first_active_time;  ///< wall clock
    pj_timestamp last_ack;
    pj_timestamp critical_group_update;  ///< the one that brought relays
    pj_timestamp last_join;              ///< of a participant, for its tone

    ko_stopwatch active;             ///< the current period with media
    pj_timestamp last_active_start;  ///< start of the last such period, and of the segment of statistics
    ko_stopwatch lonely;             ///< the current period without peers
    int32_t active_ms = 0;           ///< of the periods before
    int32_t lonely_ms = 0;

    ko_stopwatch audio_stopped;  ///< the current stop of the sound device
    pj_timestamp audio_restarted;
    int32_t audio_stopped_ms = 0;          ///< of the stops before
    int32_t segment_audio_stopped_ms = 0;  ///< the same since the segment of statistics began

    // How long things took.

    int32_t start_ms = 0;
    int32_t accept_ms = 0;
    int32_t stream_start_ms = 0;
};

/// Who takes part. The texts are those of the JIDs. Changes under the stream and the call-info mutex; either is enough
/// to read it.
struct ko_call_identities {
    char call_id[KO_CALL_ID_SIZE] = {};
    char random_id[33] = {};  ///< names the call in statistics
    bool use_alternative_identity = false;
    const ko_jid* self_device = nullptr;
    const ko_jid* self_user = nullptr;
    char self_jid_text[KO_JID_TEXT_SIZE] = {};
    const ko_jid* peer_user = nullptr;
    char peer_jid_text[KO_JID_TEXT_SIZE] = {};
    char peer_device_jid_text[KO_JID_TEXT_SIZE] = {};  ///< the callee's device, once one has answered
    const ko_jid* initial_peer_user = nullptr;         ///< as the call began, and in the list of calls
    const ko_jid* creator_device = nullptr;
    const ko_jid* creator_user = nullptr;
    const ko_jid* group = nullptr;  ///< the group that the call is made from, if any
    char scheduled_call_id[KO_CALL_ID_SIZE] = {};
    int32_t device_class = 0;
};

/// What the peer's messages told about its side.
struct ko_call_peer {
    int32_t platform = 0;
    char app_version[KO_APP_VERSION_SIZE] = {};
    uint16_t device_class = 0;
    bool wants_test_bucket = false;  ///< the accept is to name the own one
};

/// How far the exchange of messages has come.
struct ko_call_signaling {
    bool is_accept_sent = false;
    bool is_accept_received = false;
    bool is_preaccept_received = false;
    bool is_reject_received = false;
    bool is_callee_device_determined = false;
    bool is_critical_group_update_received = false;
    int32_t outstanding_offers = 0;  ///< sent and not acknowledged
    int32_t offer_copies = 0;        ///< sent, one for each device
    int32_t replayed_messages = 0;   ///< had come too early

    // Group updates that brought relays and came after newer ones.

    int32_t late_critical_updates = 0;
    int32_t dropped_critical_updates = 0;

    offer_message* received_offer = nullptr;  ///< kept for the whole call

    fieldstat_upload_settings fieldstat;
};

/// A key of a group call that came before the group information that it belongs to.
struct early_rekey {
    const ko_jid* sender = nullptr;  ///< a device, in the call's pool; none: this place is free
    bool is_from_stranger = false;   ///< who was not in the call then
    int32_t transaction_id = 0;
    uint8_t key[KO_E2E_KEY_SIZE] = {};
    size_t key_length = 0;
    int32_t key_version = 0;
};

/// The end-to-end key of the call. Wiped when it is replaced and at the end.
struct ko_call_key {
    uint8_t key[KO_E2E_KEY_SIZE] = {};
    uint32_t length = 0;  ///< bytes, 1 to 32
    int32_t version = KO_E2E_KEY_VERSION;
    int32_t transaction_id = 0;
    pj_timestamp last_update;
    ko_stopwatch rekey_request;
    uint32_t rekey_ms = 0;  ///< that the last one took; 0: there was none
    bool is_rekey_pending = false;
    bool is_sending = false;  ///< packets were protected with a key of this call: the next one may wait a moment
    early_rekey early[KO_MAX_PARTICIPANTS];  ///< one of each sender, whom the service may not have named yet
};

/// The relays that the service named. Its secrets are wiped when they are replaced and at the end.
struct ko_call_relays : relay_access {
    uint32_t hbh_key_mismatches = 0;  ///< keys that came again and were others
    uint32_t ip_version_switches = 0;
};

/// Calls with more than one peer, and those that can become one.
struct ko_call_group_state {
    bool is_group_call = false;         ///< several peers were called, or joined
    bool is_created_on_server = false;  ///< the service knows it as a group call
    bool is_invitee = false;
    uint32_t max_connected = 0;  ///< participants at one time, so far
    bool is_lonely_state_enabled = false;
    bool is_joinable = false;
    bool was_joinable = false;
    bool is_deferred_joinable = false;  ///< reached through the lobby
    bool is_rejoin = false;
    bool is_link_join = false;
    bool was_lobby_query_sent_while_connected = false;
    bool is_lobby_ack_received = false;
    bool was_accepted_before_lobby_ack = false;
    bool joined_alone = false;
    int32_t removed_users = 0;  ///< at this user's wish
    int32_t refused_removals = 0;
    int32_t segment_index = -1;    ///< of statistics
    bool is_first_segment = true;  ///< no report went out yet
};

/// Mute requests between participants.
struct ko_call_mute_state {
    pj_timestamp recently_unmuted_until;
    pj_timestamp request_unanswered_at;  ///< a peer that is not muted then has not answered
    pj_timestamp muted_by_peer_until;

    // Requests to this side.

    int32_t self_mute_success_count = 0;
    int32_t self_unmute_after_mute_req_count = 0;
    int32_t reject_mute_req_count = 0;
    int32_t mute_req_already_muted_count = 0;

    // Requests to peers.

    int32_t peers_mute_succ_count = 0;
    int32_t peers_rejected_mute_req_count = 0;
    int32_t mute_req_timeouts_count = 0;
};

/// Calls that came in during this one.
struct ko_call_pending_counts {
    int32_t calls = 0;
    int32_t accepted = 0;
    int32_t rejected = 0;
    int32_t terminated = 0;  ///< by their callers
};

/// Parameters that came into use changed the way of media through the service.
struct ko_call_sfu_switches {
    int32_t to_sfu = 0;  ///< how often
    int32_t from_sfu = 0;
    int32_t to_simulcast = 0;  ///< 1 when it happened
    int32_t from_simulcast = 0;
};

/// The sound device.
struct ko_call_audio_state {
    uint32_t rates = KO_AUDIO_RATE_8000 | KO_AUDIO_RATE_16000;  ///< ko_audio_rate, known to all
    ko_audio_route route = KO_AUDIO_ROUTE_EARPIECE;
    bool is_set_up = false;  ///< the device, after the first acknowledged offer
};

/// Ends of a wish for video, by cause.
struct ko_call_upgrade_ends {
    int32_t by_user = 0;
    int32_t by_timeout = 0;
    int32_t by_error = 0;
};

/// Pictures, beyond what media code keeps.
struct ko_call_video_state {
    bool is_enabled = false;
    bool was_enabled_at_start = false;
    bool is_front_camera = false;
    bool is_preview_ready = false;
    bool is_preview_minimize_pending = false;
    bool had_segment = false;  ///< was a video call before it went back to audio
    uint32_t own_codecs = 0;   ///< ko_video_codec, that this device can send
    /// The peer asked for video before this side was connected: what its device is able to do.
    std::optional<signaling_video_info> early_request;

    int32_t upgrades_requested = 0;
    int32_t upgrades_done = 0;
    int32_t downgrades_done = 0;
    ko_call_upgrade_ends cancels;
    ko_call_upgrade_ends rejects;
};

/// The network of this side. Guarded by the call-info mutex.
struct ko_call_network_state {
    ko_network_medium medium = kNetworkMediumNone;
    pj_timestamp medium_changed;
    uint32_t changes = 0;     ///< of the medium, during the call
    uint32_t updates = 0;     ///< that the application sent
    bool is_hostile = false;  ///< the network blocks calls
};

/// Packets from the peers as a whole.
struct ko_call_rx_state {
    bool has_started = false;
    bool is_off_speaker = false;  ///< the peers are not heard while none of their packets come
    int32_t stops = 0;
    bool is_bye_reported = false;
};

/// The application shows the call in a small picture. Guarded by the call-info mutex.
struct ko_call_pip_state {
    bool is_on = false;
    pj_timestamp since;
    int32_t count = 0;
    int32_t total_ms = 0;
};

struct ko_call_ctx {
    ko_call_ctx() = default;
    ko_call_ctx(const ko_call_ctx&) = delete;  // `context` leads to this record
    ko_call_ctx& operator=(const ko_call_ctx&) = delete;

    ko_system_context context{this};  ///< with which media are called

    ko_call_state state = kCallStateNone;  ///< changes under both mutexes; either is enough to read it
    bool is_ending = false;                ///< tear-down has begun: only questions are answered
    bool is_caller = false;
    bool is_switched = false;      ///< took the place of an own call to the same peer
    bool is_from_pending = false;  ///< had waited for the end of another call
    pj_pool_t* pool = nullptr;

    ko_call_outcome outcome;
    ko_call_times times;
    ko_call_identities identities;
    ko_call_peer peer;
    ko_call_signaling signaling;
    ko_call_key key;
    ko_call_relays relays;
    ko_call_link_info link;  ///< changes under both mutexes, like the state
    ko_call_timers timers;

    ko_group_call* group_call = nullptr;
    ko_call_group_state group;
    ko_call_mute_state mute;
    ko_call_pending_counts pending;
    ko_call_sfu_switches sfu_switches;

    ko_app_settings app_settings;
    voip_settings_store* voip_settings = nullptr;        ///< the sets that the service sent for this call
    owned_voip_params voip_params = make_voip_params();  ///< those in use
    ko_media_type voip_params_type = kMediaTypeNone;
    char test_bucket[KO_TEST_BUCKET_SIZE] = {};           ///< that they belong to
    char previous_test_bucket[KO_TEST_BUCKET_SIZE] = {};  ///< before they were switched last

    call_media_state media;
    ko_call_audio_state audio;
    ko_call_video_state video;
    ko_call_network_state network;
    ko_call_rx_state rx;
    ko_call_pip_state pip;

    ts_log_identity ts_log;
    field_stats_manager* field_stats = nullptr;  ///< destroyed at the end of the call
};

/// Empties the record. The parameters stay at their address: whoever told the application something may still hold them
/// when it has ended the call.
void renew_call_ctx(ko_call_ctx* ctx);
