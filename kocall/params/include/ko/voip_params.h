#pragma once

/// The parameters of a call: everything that the service can tune, with the values that hold when it says nothing.
///
/// A new record has all defaults. The call keeps the record in use; whoever reads it holds the stream mutex. It is
/// large (85 KB, most of it room for rules): keep it off small stacks.
///
/// The fields stand in the tables of ko/params, one for each object of a parameter set. A row is
///
///     KO_PARAM(number, key, kind, DYNAMIC or FIXED, field, default)
///     KO_PARAM_IN(number, key, kind, DYNAMIC or FIXED, record, field, default)
///     KO_PARAM_SET(number, key, kind, DYNAMIC or FIXED, record, field, default)
///
/// The number is the place in which an object's keys are read and its fields are listed. A dynamic rule may set the
/// DYNAMIC fields only. KO_PARAM_IN declares a field of a record inside the table's own one, KO_PARAM_SET fills a field
/// of a record whose type several others share. KO_PARAM_LAYOUT holds what else the records are made of.
///
/// Whoever needs the rows for something else defines the macros anew and includes the tables again. KO_PARAM_IN and
/// KO_PARAM_SET are alike then (the field is `record.field`), and KO_PARAM_LAYOUT is empty.

#include <bit>
#include <limits>
#include <type_traits>

#include <ko/service.h>
#include <pj/sockaddr.h>
#include <pj/types.h>

struct ko_jid;

/// The kinds of values: how a field is kept, and how its key is read.
namespace ko_param {

using INT = int32_t;
using UNSIGNED = uint32_t;
using BOOL = bool;
using CODE = int32_t;  ///< an integer; one that can't be read is ignored without a message
using INT8 = int8_t;
using UINT8 = uint8_t;
using INT16 = int16_t;
using UINT16 = uint16_t;
using FLOAT = float;

// Texts are terminated. A longer one is cut, but for the last kind, which refuses it.
using TEXT16 = char[16];
using TEXT128 = char[128];
using TEXT512 = char[512];
using TEXT1024 = char[1024];

// Lists, separated by commas. "*" keeps an element.
using INT_PAIR = int32_t[2];
using FLOAT_PAIR = float[2];
using UNSIGNED_QUAD = uint32_t[4];

// Names that stand for numbers.
using CODEC_TYPE = uint32_t;  ///< one bit: 1 H.264, 2 VP8, 4 VP9, 8 H.265
using CODEC_LIST = uint32_t;  ///< several of them
using CODEC_IMPL = uint32_t;  ///< 1 software, 2 hardware, 4 and 8 others
using VIDEO_BWA = int32_t;    ///< 0 default, 1 speakers first

}  // namespace ko_param

constexpr float KO_PARAM_NAN = std::numeric_limits<float>::quiet_NaN();
/// A condition of a rule that is not asked for has all its bits set.
constexpr float KO_PARAM_UNSET_REAL = std::bit_cast<float>(0xFFFFFFFF);

// ---- records that stand in several places ----

/// The sequence that scrambles datagrams: x becomes x * p1 + p2.
struct ko_scrambler_params {
    uint32_t p1 = 0;
    uint32_t p2 = 0;
    bool enabled = false;
};

struct ko_relay_bind_params {
    uint32_t max_bind_retries = 0;
    uint32_t max_bind_retries_ipv6 = 0;
    uint32_t max_bind_retries_hostile = 0;
    uint32_t num_binds_in_a_burst = 0;
    uint32_t bind_timeout_in_msec = 0;
    bool bind_is_half_on_first_period = false;
};

/// Bounds that make an uplink a poor or a good one; -1: not looked at.
struct ko_link_quality_bounds {
    float max_plr_ema = 0;  ///< share of lost packets
    int32_t max_rtt_ema_ms = 0;
    int32_t min_bps = 0;
    uint32_t bps_ave_time_ms = 0;
    uint32_t bps_ignore_time_after_restart_ms = 0;
    int32_t bps_ema_size = 0;
    int32_t min_ave_bps = 0;
};

struct ko_uplink_quality_params {
    ko_link_quality_bounds poor_lqm;
    ko_link_quality_bounds good_lqm;
    int32_t min_lqm_samples = 0;
    int32_t lqm_sample_history_size = 0;
    bool enable_lqm_calc_logs = false;
    bool enable_br_drop_fix = false;
};

/// How strongly noise is suppressed on each audio route.
struct ko_ns_route_policy {
    int32_t speaker = 0;
    int32_t earpiece = 0;
    int32_t bluetooth = 0;
    int32_t headset = 0;
};

struct ko_congestion_thresholds {
    int32_t cond_congestion_abs_rtt_thr = 0;
    int32_t cond_congestion_no_rtcp_thr = 0;
    int32_t cond_congestion_no_init_rtt_thr = 0;
    int32_t cond_congestion_no_data_thr = 0;
};

// ---- from tables to records ----

#define KO_PARAM(number, key, kind, change, field, ...)             ko_param::kind field = __VA_ARGS__;
#define KO_PARAM_IN(number, key, kind, change, record, field, ...)  ko_param::kind field = __VA_ARGS__;
#define KO_PARAM_SET(number, key, kind, change, record, field, ...) .field = __VA_ARGS__,
#define KO_PARAM_LAYOUT(...)                                        __VA_ARGS__

struct ko_relay_election_params {
    bool is_hostile_network = false;  ///< set when the call is configured for a network that blocks calls
#include <ko/params/re.def>
};

struct ko_field_stats_params {
    bool operator==(const ko_field_stats_params&) const = default;
#include <ko/params/fs.def>
};

struct ko_history_based_bwe_params {
#include <ko/params/history_based_bwe.def>
};

struct ko_audio_decode_params {
#include <ko/params/decode.def>
};

struct ko_audio_encode_params {
#include <ko/params/encode.def>
};

struct ko_vid_rc_params {
#include <ko/params/vid_rc.def>
};

struct ko_rc_params {
    bool low_data_usage = false;  ///< the user's choice
#include <ko/params/rc.def>
};

struct ko_sfu_params {
    // No key sets these two.
    bool enable_trov_roc_attr = false;           ///< media-control messages carry the rollover counter
    bool skip_trov_piggyback_mtu_check = false;  ///< they go with media packets of any size
#include <ko/params/sfu.def>
};

struct ko_transport_params {
    // By network health, from "measuring" (0) and "no network" to "very good" (6). Each table comes packed in one
    // number, under its name with "_packed" behind.
    int32_t net_health_max_ping_latency_1[7] = {0, 0, 0, 800, 400, 200, 104};  ///< ms
    int32_t net_health_max_ping_latency_2[7] = {};                             ///< ms
    uint32_t net_health_stay_time_ms[7] = {512, 512, 2048, 2048, 2048, 2048, 0};
    float net_health_max_ping_loss_1[7] = {0, 0, 0, 0.49609375f, 0.203125f, 0, 0};  ///< share of lost pings
    float net_health_max_ping_loss_2[7] = {};
#include <ko/params/tp.def>
};

struct ko_vid_driver_params {
#include <ko/params/vid_driver.def>
};

struct ko_history_storage_params {
#include <ko/params/history_storage.def>
};

struct ko_bwe_params {
    bool reset_bwe_on_stream_active = false;  ///< the switch of audio or of video calls, whichever is in force
#include <ko/params/bwe.def>
};

struct ko_traffic_shaper_params {
#include <ko/params/traffic_shaper.def>
};

struct ko_transport_splitter_params {
#include <ko/params/transport_splitter.def>
};

struct ko_transport_srtp_params {
#include <ko/params/transport_srtp.def>
};

struct ko_init_bwe_params {
#include <ko/params/init_bwe.def>
};

struct ko_aec_params {
    int32_t aecm_echo_mode = 5;
#include <ko/params/aec.def>
};

struct ko_ns_params {
#include <ko/params/ns.def>
};

struct ko_agc_params {
#include <ko/params/agc.def>
};

// ---- dynamic rules: other values for "rc" and "vid_rc" while their conditions hold ----
//
// Look at the conditions one by one: between them lie gaps that hold anything.

struct ko_rc_dyn_conditions {
#include <ko/params/rc_dyn_conditions.def>
};

struct ko_vid_rc_dyn_conditions {
#include <ko/params/vid_rc_dyn_conditions.def>
};

/// One value that a rule sets.
struct voip_param_rule_item {
    uint16_t index = 0;  ///< the field's number in its table, minus 1
    uint8_t size = 0;    ///< bytes of the field, 1 to 4
    uint8_t value[4] = {};
};

constexpr size_t KO_MAX_RULE_ITEMS = 16;
constexpr size_t KO_MAX_RC_DYN_RULES = 64;
constexpr size_t KO_MAX_VID_RC_DYN_RULES = 128;

struct rc_dyn_rule {
    ko_rc_dyn_conditions conds;
    voip_param_rule_item items[KO_MAX_RULE_ITEMS];
    uint8_t item_count = 0;
};

struct vid_rc_dyn_rule {
    ko_vid_rc_dyn_conditions conds;
    voip_param_rule_item items[KO_MAX_RULE_ITEMS];
    uint8_t item_count = 0;
};

// ---- the whole ----

/// What media code reads.
struct ko_media_params {
    ko_audio_decode_params decode;
    ko_audio_encode_params encode;
    ko_vid_rc_params vid_rc;
    vid_rc_dyn_rule vid_rc_dyn[KO_MAX_VID_RC_DYN_RULES];
    uint8_t vid_rc_dyn_count = 0;
    ko_rc_params rc;
    rc_dyn_rule rc_dyn[KO_MAX_RC_DYN_RULES];
    uint8_t rc_dyn_count = 0;
    ko_sfu_params sfu;
    ko_transport_params tp;
    ko_vid_driver_params vid_driver;
    ko_history_storage_params history_storage;
    ko_bwe_params bwe;
    ko_traffic_shaper_params traffic_shaper;
    ko_transport_splitter_params transport_splitter;
    ko_transport_srtp_params transport_srtp;
    ko_init_bwe_params init_bwe;
    ko_aec_params aec;
    ko_ns_params ns;
    ko_agc_params agc;

    // The audio devices of a call; -1: the default one. No key sets them.
    int32_t capture_dev_id = -1;
    int32_t playback_dev_id = -1;
#include <ko/params/media.def>
};

struct ko_voip_params {
    ko_voip_params();  ///< all defaults

    int32_t compressed_size = 0;    ///< bytes of the parameter set as it came; 0 when it was not compressed
    int32_t text_size = 0;          ///< bytes of its text
    uint32_t audio_rate_mask = 3;   ///< sampling rates that the call may use; 0: the default
    pj_sockaddr rte;                ///< this client's address as the service sees it; no family when it didn't tell
    char device_jid_text[80] = {};  ///< the device of the peer that the set is for; empty for any
    const ko_jid* device_jid = nullptr;  ///< the same, in the pool of whoever keeps the record

    // Parameters of the test network, as the set brings them, in the pool of the record's owner.
    const char* tx_net_cond_params_in_json = nullptr;
    const char* rx_net_cond_params_in_json = nullptr;

    ko_relay_election_params re;
#include <ko/params/xor_cipher.def>
    ko_field_stats_params fs_config;
    ko_history_based_bwe_params history_based_bwe;
#include <ko/params/options.def>
#include <ko/params/test.def>

    ko_media_params media;
};
static_assert(std::is_trivially_copyable_v<ko_voip_params>);

#undef KO_PARAM
#undef KO_PARAM_IN
#undef KO_PARAM_SET
#undef KO_PARAM_LAYOUT
