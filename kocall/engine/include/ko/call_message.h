#pragma once

/// Call messages: what the engines of a call, and the service between them, say to each other.
///
/// A message is one record: the header, then what its kind carries. It travels with its length, which must be that of
/// its kind's record. What a message does not carry is 0, empty or none, unless a default stands here. JIDs and
/// parameters are in the pool of the message.
///
/// Records with the members of a group call are very large: they live in pools, never on a stack. Records with keys are
/// wiped before their pool goes.

#include <cstring>

#include <ko/message_parts.h>
#include <ko/voip_param_records.h>

struct ko_xmpp_element;

/// How messages of a kind come in.
enum call_message_arrival : int32_t {
    kArrivesNever,
    kArrivesAsOffer,
    kArrivesAsMessage,
    kArrivesAsReceipt,
    kArrivesAsAck,
};

enum call_message_type : int32_t {
#define KO_CALL_MESSAGE(value, constant, name, tag, is_sent, arrival, record) constant = value,
#include <ko/call_messages.def>
#undef KO_CALL_MESSAGE
};

// ---- names; each takes any value ----

const char* call_message_type_name(int32_t type);
const char* media_type_name(int32_t type);
/// kMediaTypeNone for an unknown name.
ko_media_type media_type_from_text(std::string_view text);

/// Index of the client platforms; 0 for an unknown one.
int32_t platform_from_text(std::string_view text);
/// The same for the field of a record, which its text may fill without a terminator.
template <size_t N>
int32_t platform_from_text(const char (&field)[N])
{
    return platform_from_text(std::string_view(field, strnlen(field, N)));
}
const char* platform_name(int32_t platform);

struct call_message_header {
    call_message_type type = kCallMessageNone;
    char call_id[KO_CALL_ID_SIZE] = {};
    const ko_jid* target_jid = nullptr;           ///< received: the sender
    char target_jid_text[KO_JID_TEXT_SIZE] = {};  ///< the recipient, or the sender
    const ko_jid* target_user_jid = nullptr;      ///< received: the sender's user; none for the server
    const ko_jid* target_device_jid = nullptr;    ///< received: the sender's device, device 0 for a user
    const ko_jid* call_creator = nullptr;         ///< the device that made the call
    uint64_t sent_msec = 0;                       ///< received: when it was sent, since 1970; 0: not told
};

/// Devices that a message goes to. The array is the maker's.
struct call_message_destinations {
    size_t count = 0;
    const ko_jid* const* devices = nullptr;
};

// ---- what the application hands over with incoming stanzas ----

/// Messages, receipts and offers.
struct ko_xmpp_msg_args {
    char peer_jid_text[KO_JID_TEXT_SIZE] = {};  ///< used when there is no `peer_jid`
    const ko_jid* peer_jid = nullptr;
    const ko_xmpp_element* payload = nullptr;
    char peer_platform[32] = {};  ///< this one and the next may fill their field without a terminator
    char peer_app_version[KO_APP_VERSION_SIZE] = {};
    uint64_t epoch_msec = 0;    ///< when it was sent
    uint64_t elapsed_msec = 0;  ///< since then
    bool is_offline = false;    ///< delivered while this device was not connected
};

struct ko_xmpp_ack_args {
    char peer_jid_text[KO_JID_TEXT_SIZE] = {};
    const ko_jid* peer_jid = nullptr;
    char type[32] = {};  ///< tag of the stanza that is acknowledged
    uint32_t error = 0;
    const ko_xmpp_element* ack = nullptr;
};

/// What the application knows about an offer.
struct ko_xmpp_offer_extra {
    int32_t caller_not_in_contacts = 0;  ///< not 0: a stranger calls, and gets no direct path
    int32_t call_wakeup_source = 0;
    bool is_settled = false;  ///< the offer is not to be handled; the next three say what becomes of it
    bool is_offer_missed = false;
    bool is_rejected = false;
    char reject_reason[KO_REASON_SIZE] = {};
    bool is_deferred = false;  ///< a joinable one leads into a running call
};

// ---- the messages ----

/// A device that an offer goes to, with the call's key for it.
struct offer_destination {
    const ko_jid* device = nullptr;
    uint8_t e2e_key[KO_E2E_KEY_SIZE] = {};
    uint32_t retry_count = 0;  ///< how often the device could not read it so far
};

struct offer_message : call_message_header {
    uint32_t audio_rates = 0;  ///< ko_audio_rate
    signaling_candidate_list candidates;
    ko_network_medium network_medium = kNetworkMediumNone;
    signaling_relay_info relay_info;
    int32_t peer_platform = 0;
    char peer_app_version[KO_APP_VERSION_SIZE] = {};
    const ko_voip_params* voip_params = &default_voip_params();

    size_t destination_count = 0;
    offer_destination destinations[KO_MAX_PARTICIPANT_DEVICES];  ///< without one, the first still holds the key
    size_t e2e_key_length = 0;                                   ///< of every key; 0: the offer brings none
    int32_t e2e_key_version = KO_E2E_KEY_VERSION;

    ko_privacy_token privacy_token;
    bool uses_own_token = false;  ///< sends the token above, not those of the group information
    uint32_t video_count = 0;
    signaling_video_info video[4];  ///< one for each codec scheme
    voip_capability capability;
    call_group_info group_info;
    ko_xmpp_offer_extra extra;
    uint64_t epoch_msec = 0;
    uint64_t elapsed_msec = 0;
    fieldstat_upload_settings fieldstat;
    const ko_jid* group_jid = nullptr;
    char scheduled_id[KO_CALL_ID_SIZE] = {};
    bool is_deferred_joinable = false;  ///< leads into a running call through its lobby
    bool is_joinable = false;
    peer_metadata metadata;
    uint16_t device_class = 0;
    ko_silence_reason silence_reason = kSilenceReasonNone;
};

struct accept_message : call_message_header {
    uint32_t audio_rates = 0;
    signaling_candidate_list candidates;
    ko_network_medium network_medium = kNetworkMediumNone;
    int32_t peer_platform = 0;
    char peer_app_version[KO_APP_VERSION_SIZE] = {};
    voip_capability capability;
    int32_t e2e_key_version = KO_E2E_KEY_VERSION;
    signaling_video_info video;
    signaling_relay_info relay_info;
    ko_media_type voip_params_type = kMediaTypeNone;  ///< none: the message carries no parameters
    const ko_voip_params* voip_params = &default_voip_params();
    relay_latency_entry relay_latency;
    peer_metadata metadata;
    uint16_t device_class = 0;
};

struct preaccept_message : call_message_header {
    uint32_t audio_rates = 0;
    voip_capability capability;
    int32_t e2e_key_version = KO_E2E_KEY_VERSION;
    signaling_video_info video;
};

struct reject_message : call_message_header {
    char reason[KO_REASON_SIZE] = {};
    uint32_t count = 0;  ///< of retries
    uint8_t registration[4] = {};
};

struct terminate_message : call_message_header {
    char reason[KO_REASON_SIZE] = {};
    int32_t call_duration = 0;  ///< ms, like the next two
    int32_t video_duration = 0;
    int32_t audio_duration = 0;
    call_message_destinations destinations;
    bool is_joinable = false;
    int32_t transaction_id = -1;
};

struct transport_message : call_message_header {
    signaling_candidate_list candidates;
    ko_network_medium network_medium = kNetworkMediumNone;
    int32_t protocol = -1;  ///< ko_transport_protocol; -1: not told
};

struct relay_latency_message : call_message_header {
    relay_latency_report report;
    call_message_destinations destinations;
};

struct interruption_message : call_message_header {
    bool has_begun = false;
    int32_t interruption_type = 0;
};

struct mute_message : call_message_header {
    bool is_muted = false;
};

struct video_state_message : call_message_header {
    ko_video_state state = kVideoStateDisabled;
    signaling_video_info video;
    ko_media_type voip_params_type = kMediaTypeNone;
    const ko_voip_params* voip_params = &default_voip_params();
};

struct notify_message : call_message_header {
    int32_t battery_state = 0;  ///< 1: low
};

struct group_update_message : call_message_header {
    signaling_relay_info relay_info;
    const ko_voip_params* voip_params = &default_voip_params();
    fieldstat_upload_settings fieldstat;
    call_group_info group_info;
};

struct rekey_message : call_message_header {
    uint8_t e2e_key[KO_E2E_KEY_SIZE] = {};
    size_t e2e_key_length = 0;
    int32_t e2e_key_version = KO_E2E_KEY_VERSION;
    uint8_t retry_count = 0;
    int32_t transaction_id = 0;
    size_t destination_count = 0;
    const ko_jid* destinations[32] = {};
};

struct peer_state_message : call_message_header {
    const ko_jid* user_jid = nullptr;
    ko_participant_state state = kParticipantStateInvalid;
    int64_t epoch_msec = 0;
};

struct flow_control_message : call_message_header {
    int32_t transaction_id = -1;
    int32_t bitrate = -1;  ///< bits per second
    int32_t width = -1;
    int32_t fps = -1;
};

struct lobby_message : call_message_header {
    bool is_query = false;
};

struct mute_v2_message : call_message_header {
    uint8_t request_state = 255;  ///< 1 asks the receiver to mute itself; 255 none
    uint8_t mute_state = 255;     ///< 1 muted; 255 none
    bool is_for_own_devices = false;
};

struct link_create_message : call_message_header {
    ko_media_type media_type = kMediaTypeNone;
};

struct link_query_message : call_message_header {
    char link_token[KO_LINK_TOKEN_SIZE] = {};
    ko_media_type media_type = kMediaTypeNone;
};

struct link_join_message : call_message_header {
    char link_token[KO_LINK_TOKEN_SIZE] = {};
    ko_media_type media_type = kMediaTypeNone;
    uint8_t retry = 0;
    uint32_t audio_rates = 0;
    ko_network_medium network_medium = kNetworkMediumNone;
    voip_capability capability;
    signaling_video_info video;
};

struct remove_user_message : call_message_header {
    const ko_jid* user_jid = nullptr;
};

struct screen_share_message : call_message_header {
    int32_t state = 0;  ///< 1 start, 2 stop
    int32_t version = 0;
};

struct call_relay_message : call_message_header {
    int32_t transaction_id = -1;
    signaling_address address;  ///< here it may have both families
};

// ---- the acknowledgements of the server ----

struct offer_ack_message : call_message_header {
    signaling_relay_info relay_info;
    const ko_voip_params* voip_params = &default_voip_params();  ///< for each device that may answer
    size_t voip_params_count = 0;
    group_participant_info peer;  ///< calls between two: the user that answers
    call_group_info group_info;
    uint32_t error_code = 0;
    offer_ack_error_list errors;
    fieldstat_upload_settings fieldstat;
    bool is_joinable = false;
};

struct video_state_ack_message : call_message_header {
    ko_media_type voip_params_type = kMediaTypeNone;
    const ko_voip_params* voip_params = &default_voip_params();
};

struct accept_ack_message : call_message_header {
    signaling_relay_info relay_info;
    ko_media_type voip_params_type = kMediaTypeNone;
    const ko_voip_params* voip_params = &default_voip_params();
    uint32_t error_code = 0;
    const ko_jid* error_device = nullptr;
};

struct lobby_ack_message : call_message_header {
    call_group_info group_info;
    uint32_t error_code = 0;
};

struct link_create_ack_message : call_message_header {
    ko_media_type media_type = kMediaTypeNone;
    char link_token[KO_LINK_TOKEN_SIZE] = {};
    uint32_t error_code = 0;
};

struct link_query_ack_message : call_message_header {
    ko_media_type media_type = kMediaTypeNone;
    char link_token[KO_LINK_TOKEN_SIZE] = {};
    const ko_jid* link_creator = nullptr;
    uint32_t error_code = 0;
};

struct link_join_ack_message : call_message_header {
    call_group_info group_info;
    const ko_voip_params* voip_params = &default_voip_params();
    fieldstat_upload_settings fieldstat;
    char link_token[KO_LINK_TOKEN_SIZE] = {};
    uint32_t error_code = 0;
};

struct remove_user_ack_message : call_message_header {
    uint32_t error_code = 0;
    const ko_jid* user_jid = nullptr;
};

/// HeartbeatAck and ScreenShareAck.
struct error_ack_message : call_message_header {
    uint32_t error_code = 0;
};
