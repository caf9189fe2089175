#pragma once

/// What several call messages carry, and the call and its participants keep of them.

#include <ko/call_info.h>
#include <ko/capability.h>
#include <pjmedia/relay_list.h>

constexpr size_t KO_E2E_KEY_SIZE = 32;
constexpr int32_t KO_E2E_KEY_VERSION = 2;  ///< the only way in which keys are made

/// An address as it travels: network order. Without an IPv4 address it is an IPv6 one.
struct signaling_address {
    uint32_t ipv4 = 0;
    uint8_t ipv6[16] = {};
    uint16_t port = 0;
};

struct signaling_candidate {
    signaling_address address;
    uint8_t priority = 0;
    bool is_port_predicting = false;
};

struct signaling_candidate_list {
    uint8_t count = 0;
    signaling_candidate entries[20];
};

struct signaling_video_info {
    bool is_present = false;
    ko_video_codec_scheme codec_scheme = kVideoCodecSchemeNone;
    int32_t enc_supported = 0;
    ko_device_orientation device_orientation = kDeviceOrientationUnknown;
    uint32_t screen_width = 0;
    uint32_t screen_height = 0;
    char vid_dec[64] = {};  ///< codecs that the device can decode
};

struct peer_metadata {
    bool is_present = false;
    char test_bucket[KO_TEST_BUCKET_SIZE] = {};
};

struct fieldstat_upload_settings {
    bool upload_fieldstat = false;
    int32_t user_rating_interval = -1;  ///< seconds; -1: none
    bool self_bad_asn = false;
};

/// Names under which a call writes its time-series log.
struct ts_log_identity {
    char uuid[17] = {};  ///< shared by all participants; empty: no log
    char participant_uuid[9] = {};
    uint16_t self_pid = KO_NO_PID;
};

/// What the service tells about the relays of a call.
struct signaling_relay_info : relay_access {
    uint8_t hbh_key[30] = {};     ///< between client and relay: 14 bytes of salt, then 16 of key
    uint32_t hbh_key_length = 0;  ///< 30 or 0
    uint16_t peer_pid = KO_NO_PID;
    ts_log_identity ts_log;
};

struct group_device_info {
    const ko_jid* jid = nullptr;
    uint32_t error_code = 0;
    uint16_t pid = KO_NO_PID;
    voip_capability capability;
    char vid_dec[64] = {};
    int32_t platform = 0;  ///< index of the client platforms
};

struct group_participant_info {
    const ko_jid* jid = nullptr;
    ko_participant_state state = kParticipantStateInvalid;
    char reason[KO_REASON_SIZE] = {};
    char phash[KO_PHASH_SIZE] = {};  ///< stands for the user's list of devices
    size_t device_count = 0;
    group_device_info devices[KO_MAX_PARTICIPANT_DEVICES];
    uint32_t error_code = 0;
    peer_metadata metadata;
    ko_privacy_token privacy_token;
    int32_t member_role = 0;  ///< 1 member, 2 admin
};

/// Who is in a group call, as the service sees it.
struct call_group_info {
    int32_t transaction_id = 0;
    bool rekey = false;
    uint32_t participant_count = 0;
    bool has_devices = false;  ///< the users came with lists of their devices
    group_participant_info participants[KO_MAX_PARTICIPANTS];
    ko_media_type media_type = kMediaTypeNone;
    int32_t connected_limit = 0;
    char link_token[KO_LINK_TOKEN_SIZE] = {};
};

struct relay_latency_entry {
    signaling_address address;
    uint32_t latency = 0;  ///< as the transport packs it: milliseconds and whether the relay answered
    uint32_t uplink_bandwidth = 0;
    uint32_t downlink_bandwidth = 0;
};

enum ko_relay_latency_reason : int32_t {
    kRelayLatencyNone = 0,
    kRelayLatencyGroupUpdate = 1,
    kRelayLatencyNetworkChange = 2,
    kRelayLatencyPing = 3,
    kRelayLatencyConnectionError = 4,
};

struct relay_latency_report {
    int32_t transaction_id = -1;
    uint8_t count = 0;
    relay_latency_entry entries[KO_MAX_RELAYS];
    ko_relay_latency_reason reason = kRelayLatencyNone;
};
