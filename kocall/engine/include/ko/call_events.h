#pragma once

/// Events: all that happens to a call, as the application is told.
///
/// The event callback runs on the engine's thread that raises the event, mostly with engine mutexes held: it copies
/// what it needs, hands it over and returns. Records, and the JIDs that they name, are valid only until then.

#include <type_traits>

#include <ko/call_info.h>
#include <pj/status.h>

struct field_stats_record;
struct ko_call_ctx;

enum ko_call_event_id : uint32_t {
#define KO_CALL_EVENT(id, constant, text, record) constant = id,
#include <ko/call_events.def>
#undef KO_CALL_EVENT
};

/// Text of an event, whatever the number.
const char* ko_call_event_name(uint32_t event);

/// `data` is the event's record: ko_call_event_data() reads it.
using ko_call_event_callback = int (*)(ko_call_event_id event, void* user_data, const void* data);

// ---- records of several events ----

/// MUTE_STATE_CHANGED, INTERRUPTION_STATE_CHANGED, and PEER_TRAFFIC_CHANGED (1: packets stopped coming).
struct ko_participant_flag_event {
    const ko_jid* jid = nullptr;
    bool value = false;
};

/// LOBBY_NACK_RECEIVED and HEARTBEAT_NACK_RECEIVED; REMOVE_USER_NACK_RECEIVED names the user too.
struct ko_server_error_event {
    char call_id[KO_CALL_ID_SIZE] = {};
    uint32_t code = 0;
    const ko_jid* jid = nullptr;
};

struct ko_participant_entry {
    const ko_jid* jid = nullptr;
    ko_participant_state state = kParticipantStateInvalid;
};

struct ko_participant_list {
    int32_t transaction_id = 0;  ///< of the group information that it comes from
    uint32_t count = 0;
    ko_participant_entry entries[KO_MAX_PARTICIPANTS];
};

// ---- records of one event each ----

/// CALL_REJECT_RECEIVED
struct ko_call_reject_event {
    char call_id[KO_CALL_ID_SIZE] = {};
    const ko_jid* sender = nullptr;
    char reason[KO_REASON_SIZE] = {};
};

/// CALL_IS_ENDING
struct ko_call_ending_event {
    ko_call_log_info log;
    int32_t user_rating_interval = -1;  ///< seconds until the user may be asked for a rating; -1: never
    char ts_log_directory[136] = {};    ///< empty: the call has no time-series log
};

enum field_stats_data_type : int32_t {
    kFieldStatsCall = 0,
    kFieldStatsJoinableCall = 1,  ///< only columns; the owner, side, result and time aren't set
};

/// FIELD_STATS_READY
struct field_stats_report {
    field_stats_data_type data_type = kFieldStatsCall;
    bool is_last = false;  ///< no other follows for this call
    const field_stats_record* record = nullptr;
};

/// AUDIO_DRIVER_RESTART
struct ko_audio_restart_event {
    int32_t reason = 0;
    int32_t count = 0;  ///< restarts so far
};

/// GROUP_PARTICIPANT_LEFT
struct ko_participant_left_event {
    const ko_jid* jid = nullptr;
    ko_participant_state old_state = kParticipantStateInvalid;
    ko_participant_state new_state = kParticipantStateInvalid;
    char reason[KO_REASON_SIZE] = {};
};

/// HANDLE_ACCEPT_ACK_FAILED; none when the failure is this side's own.
struct ko_accept_nack_event {
    uint32_t code = 0;
    char user[KO_JID_TEXT_SIZE] = {};
};

/// CALL_MISSED
struct ko_call_missed_event {
    char call_id[KO_CALL_ID_SIZE] = {};
    const ko_jid* caller = nullptr;
    int32_t peer_platform = 0;
    char peer_app_version[KO_APP_VERSION_SIZE] = {};
    bool is_video_call = false;
    int32_t call_wakeup_source = 0;
    bool is_joinable_group = false;
    const ko_jid* group = nullptr;
    uint64_t elapsed_since_offer = 0;  ///< ms
    uint64_t offer_time = 0;           ///< ms since 1970
    ko_participant_list participants;
    char test_bucket[KO_TEST_BUCKET_SIZE] = {};
    char scheduled_id[KO_CALL_ID_SIZE] = {};
    ko_silence_reason silence_reason = kSilenceReasonNone;
};

/// AUTO_SWITCHED_TO_NEW_CALL
struct ko_call_switch_event {
    char old_call_id[KO_CALL_ID_SIZE] = {};
    char new_call_id[KO_CALL_ID_SIZE] = {};
};

/// CALL_REJECTED_DECRYPTION_FAILURE: the device could not read the offer's key and is to get it once more.
struct ko_offer_retry_event {
    char call_id[KO_CALL_ID_SIZE] = {};
    char peer_raw_jid[KO_JID_TEXT_SIZE] = {};
    const ko_jid* peer_device = nullptr;
    uint8_t registration[4] = {};
    uint32_t retry_count = 0;
};

/// SYNC_DEVICES: users whose lists of devices are out of date.
struct ko_sync_devices_event {
    struct entry {
        char phash[KO_PHASH_SIZE] = {};
        char user_raw_jid[KO_JID_TEXT_SIZE] = {};
    };
    entry entries[32];
    uint32_t count = 0;
};

/// UPDATE_JOINABLE_CALL_LOG
struct ko_joinable_log_event {
    int32_t kind = 0;     ///< 1 the whole record; 2 up to `transaction_id`, and the participants; 3 without those
    int32_t subkind = 0;  ///< 1 the call is over, 2 it can be joined, 3 the service refused this client
    char call_id[KO_CALL_ID_SIZE] = {};
    const ko_jid* creator = nullptr;
    const ko_jid* sender = nullptr;
    bool is_video = false;
    int32_t transaction_id = -1;  ///< of the group information applied last; -1: not told
    bool is_caller = false;
    const ko_jid* group = nullptr;
    char link_token[KO_LINK_TOKEN_SIZE] = {};
    char scheduled_id[KO_CALL_ID_SIZE] = {};
    ko_participant_list participants;  ///< at most 32
};

/// SPEAKER_STATUS_CHANGED
struct ko_speaker_status_event {
    const ko_jid* speakers[KO_MAX_SHOWN_PARTICIPANTS] = {};
    int32_t levels[KO_MAX_SHOWN_PARTICIPANTS] = {};  ///< 1 to 127 (loudest)
    uint32_t count = 0;
};

/// LINK_CREATE_ACK_RECEIVED
struct ko_link_created_event {
    char token[KO_LINK_TOKEN_SIZE] = {};
    bool is_video = false;
};

/// USER_REMOVED
struct ko_user_removed_event {
    const ko_jid* removed = nullptr;
    const ko_jid* remover = nullptr;  ///< may be none
};

/// SCREEN_SHARE
struct ko_screen_share_event {
    const ko_jid* jid = nullptr;
    int32_t state = 0;    ///< 1 started, 2 stopped, 3 stopped by force
    int32_t version = 0;  ///< the sharer's, also when its start was refused; 0 at the end of a sharing
    int32_t reason = 0;
};

// ---- raising and reading them ----

/// The type of what goes with an event, void when nothing does.
template <ko_call_event_id EVENT>
struct ko_call_event_type;
#define KO_CALL_EVENT(id, constant, text, record_type) \
    template <>                                        \
    struct ko_call_event_type<constant> {              \
        using record = record_type;                    \
    };
#include <ko/call_events.def>
#undef KO_CALL_EVENT

template <ko_call_event_id EVENT>
using ko_call_event_record = typename ko_call_event_type<EVENT>::record;

template <ko_call_event_id EVENT>
const ko_call_event_record<EVENT>* ko_call_event_data(const void* data)
{
    return static_cast<const ko_call_event_record<EVENT>*>(data);
}

/// For an event that its caller chose; the two below know the record.
int ko_call_raise_event(ko_call_ctx* ctx, ko_call_event_id event, const void* data);

/// Raises an event: the call's result follows from it, then the application is told. Returns what its callback returns,
/// 0 without one.
template <ko_call_event_id EVENT>
requires std::is_void_v<ko_call_event_record<EVENT>>
int ko_call_send_event(ko_call_ctx* ctx)
{
    return ko_call_raise_event(ctx, EVENT, nullptr);
}
template <ko_call_event_id EVENT>
int ko_call_send_event(ko_call_ctx* ctx, const ko_call_event_record<EVENT>* record)
{
    return ko_call_raise_event(ctx, EVENT, record);
}
