#pragma once

/// What media code keeps for a call: its transports, its bridge, its estimators and rate controls.
///
/// It is part of the call context; ko_system_context_get_call_media() leads to it. It changes under the stream
/// mutex. The objects live in the call's pool, or are destroyed with the media of the call.

#include <atomic>

#include <ko/media_terms.h>
#include <ko/stopwatch.h>
#include <pj/running_stat.h>
#include <pj/sockaddr.h>
#include <pjmedia/format.h>
#include <pjmedia/hbh_srtp_relay.h>
#include <pjmedia/peer_terms.h>

struct ko_bwa_result;
struct ko_calling_history;
struct ko_fast_ramp_controller;
struct ko_init_bwe_params;
struct ko_media_params;
struct ko_probing_controller;
struct ko_rate_control;
struct ko_rc_params;
struct ko_sfu_params;
struct ko_system_context;
struct ko_traffic_shaper;
struct ko_trov_sfu_bitrate_controller;
struct ko_ts_logger;
struct ko_vid_quality_manager;
struct ko_voip_history;
struct pjmedia_conf;
struct pjmedia_snd_port;
struct pjmedia_stream;
struct pjmedia_transport;
struct sender_bwe;
struct tfb_receive_state;
struct tfb_send_buffer;
struct tone_playback_manager;
struct transport_p2p;

constexpr int KO_SENDER_BWE_AUDIO = KO_VIDEO_STREAMS;  ///< index of the audio estimator, behind the video ones

/// The device, as the application tells it.
struct ko_device_state {
    float battery_drop_per_min = -1;  ///< percent; negative: not told
    float battery_level = -1;         ///< percent; negative: not told
    bool is_charging = false;
    uint32_t peer_screen_width = 0;  ///< last one that came in a message
    uint32_t peer_screen_height = 0;
};

/// At which rates the sound runs.
struct ko_sound_rates {
    int32_t of_device[20] = {};  ///< Hz, that it can have; the better ones come last
    uint32_t of_device_count = 0;
    uint32_t device_clock_rate = 0;  ///< Hz
    uint32_t device_samples_per_frame = 0;
    uint32_t conf_clock_rate = 0;  ///< Hz, of the bridge
    uint32_t conf_samples_per_frame = 0;
};

/// What the sound port's callbacks count, since they were last cleared.
struct ko_audio_callback_counters {
    std::atomic<uint32_t> rec_sample_count{0};
    std::atomic<uint32_t> play_sample_count{0};
    std::atomic<uint32_t> silent_rec_frames{0};
    std::atomic<uint32_t> loud_rec_frames{0};  ///< at the greatest energy

    void clear() { rec_sample_count = play_sample_count = silent_rec_frames = loud_rec_frames = 0; }
};

struct ko_audio_health_sample {
    pj_timestamp time;
    uint32_t rec_sample_count = 0;
    uint32_t play_sample_count = 0;
};

/// How well the sound device works.
struct ko_sound_health {
    ko_audio_health_sample samples[5];
    uint32_t sample_count = 0;  ///< taken so far
    uint32_t restarts = 0;
    uint16_t restart_reasons = 0;  ///< bit n: reason n
    bool is_stopped = false;       ///< by the application
};

/// Reports about the streams.
struct ko_rtcp_state {
    pj_timestamp audio_logged;  ///< when their figures went into the log last
    pj_timestamp video_logged;
    uint32_t received = 0;  ///< packets of the peers' voices, a second ago
    uint32_t lost = 0;
};

/// How results of sharing the bandwidth of a group call out came into effect.
struct simulcast_enc_update_stats {
    uint32_t successes = 0;
    uint32_t failures = 0;
    uint32_t failure_bits = 0;  ///< what went wrong
    pj_timestamp last_update;
    running_stat interval_ms;  ///< from one to the next
};

/// How far the counters were when the call was described to people.
struct ko_described_counters {
    pj_timestamp time;  ///< 0: never
    uint32_t captured = 0;
    uint32_t sent = 0;  ///< pictures
};

/// Why a call is no example for later ones.
enum ko_history_check : int32_t {
    KO_HISTORY_NOT_CHECKED = 0,
    KO_HISTORY_NOT_ONE_SEGMENT = 1,
    KO_HISTORY_NO_VIDEO = 2,
    KO_HISTORY_VIDEO_SWITCHED = 3,
    KO_HISTORY_CAMERA_OFF = 4,
    KO_HISTORY_PEER_CAMERA_OFF = 5,
    KO_HISTORY_NETWORK_CHANGED = 6,
    KO_HISTORY_PEER_NETWORK_CHANGED = 7,
    KO_HISTORY_TOO_SHORT = 8,
    KO_HISTORY_USABLE = 100,
};

struct ko_call_histories {
    ko_voip_history* calls = nullptr;        ///< none without a directory
    ko_calling_history* detailed = nullptr;  ///< of video calls between two
    int32_t redial_status = 0;               ///< 1 redialled, 2 not; 0: not known
    ko_history_check check = KO_HISTORY_NOT_CHECKED;
    bool lacks_address = false;  ///< of one of the two sides, so the call left no record
};

struct call_media_state {
    // ---- transports, from the network up ----

    transport_p2p* transport = nullptr;
    pjmedia_transport* transport_srtp = nullptr;
    pjmedia_transport* transport_splitter = nullptr;
    pjmedia_transport* transport_top = nullptr;  ///< the one that streams attach to
    ko_traffic_shaper* traffic_shaper = nullptr;
    tfb_receive_state* tfb_received = nullptr;  ///< transport-wide feedback about what comes in
    tfb_send_buffer* tfb_sent = nullptr;        ///< and about what goes out
    int32_t mtu = 1480;                         ///< bytes
    uint16_t relay_address_family = PJ_AF_INET;
    bool is_relay_connected = false;  ///< media start only then
    bool is_transport_started = false;
    uint32_t transport_stops = 0;  ///< threads that wait until the transport has stopped: its events are ignored

    ko_call_histories histories;
    pj_timestamp last_network_test;  ///< of the device's other network

    // Transport-wide feedback to the peers

    pj_timestamp tfb_last_sent;        ///< 0: never
    uint32_t tfb_min_interval_ms = 0;  ///< by what the call sends

    // ---- sound ----

    ko_sound_rates sound_rates;
    pjmedia_conf* conf_bridge = nullptr;
    pjmedia_snd_port* snd_port = nullptr;
    tone_playback_manager* tones = nullptr;  ///< none before there is a bridge
    uint32_t ec_options = 0;                 ///< of the echo canceller, as last applied
    uint32_t audio_setup_ms = 0;
    uint32_t silence_check_samples = 0;  ///< recorded frames of at most so many may count as silent; 0: none does
    ko_audio_callback_counters callback_counters;
    ko_sound_health sound_health;
    const pjmedia_stream* logged_stream = nullptr;  ///< writes files with its samples
    pj_timestamp samples_begun;                     ///< when the first stream of the call did; 0: none yet

    // ---- pictures ----

    uint32_t codec_mask = 0;      ///< ko_video_codec, for sending: known to all
    uint32_t dec_codec_mask = 0;  ///< for receiving
    int32_t dec_priority[KO_VIDEO_CODECS] = {INT32_MIN, INT32_MIN, INT32_MIN, INT32_MIN};  ///< INT32_MIN: none yet
    ko_video_codec_scheme codec_scheme = kVideoCodecSchemeNone;
    ko_video_codec_scheme initial_codec_scheme = kVideoCodecSchemeNone;
    bool h264_allowed = false;  ///< by the platform, until it fails
    bool vp8_fallback_allowed = true;
    bool peer_has_vp8 = false;  ///< as its last list of codecs said
    pjmedia_format capture_format;
    int32_t capture_dev_id = -4;  ///< -4: the default
    bool capture_started = false;
    uint32_t preview_width = 0;
    uint32_t preview_height = 0;
    pj_timestamp first_render_time;
    ko_stopwatch video_start_time;  ///< the current period with video
    int32_t video_active_time = 0;  ///< ms, of the periods before
    ko_stopwatch capture_paused;    ///< the current pause
    int32_t capture_paused_ms = 0;  ///< of the pauses before
    uint32_t video_decode_paused_count = 0;
    uint32_t self_camera_off_count = 0;
    uint32_t peer_camera_off_count = 0;
    ko_described_counters described;

    // ---- bandwidth and rates ----

    ko_rtcp_state rtcp;
    struct sender_bwe* sender_bwe[KO_VIDEO_STREAMS + 1] = {};  ///< the two video streams, then audio
    ko_fast_ramp_controller* fast_ramp = nullptr;
    ko_probing_controller* probing = nullptr;
    ko_rate_control* audio_rate_control = nullptr;
    const ko_rc_params* rc_params = nullptr;  ///< its copy, after its rules; none: the parameters in use
    ko_vid_quality_manager* vqm = nullptr;
    pjmedia_flow_control flow_control_cap;  ///< peers are never asked for more
    /// The rules changed what the headers of the own voice's packets tell: its stream follows.
    void (*update_voice_headers)(ko_system_context* context) = nullptr;
    bool follows_peer_video = false;  ///< audio goes by the estimate of the peer's video, in packets of 120 ms
    ko_device_state device;

    // ---- group calls ----

    bool sfu_mode = false;  ///< each sender may have two video streams; every peer gets one of them
    ko_trov_sfu_bitrate_controller* sfu_controller = nullptr;
    ko_bwa_result* last_bwa_result = nullptr;  ///< the one in effect; none before the first
    simulcast_enc_update_stats simulcast_stats;
    ko_ts_logger* ts_logger = nullptr;
    int32_t ts_register_ids[KO_VIDEO_STREAMS] = {-1, -1};

    // ---- between this client and its relay ----

    ko_hbh_keys hbh_keys;
    hbh_srtp_relay_state hbh_relay;
    bool hbh_nack_audio = false;
    bool hbh_nack_video = false;
    pjmedia_rtp_remap pt_remap;
};

/// The media, and their parameters in use, of the call that somebody works for. There is one.
call_media_state& media_of(ko_system_context* context);
const ko_media_params& params_of(ko_system_context* context);
/// Records of them, for who reads no other.
const ko_sfu_params& sfu_params_of(ko_system_context* context);
const ko_init_bwe_params& init_bwe_params_of(ko_system_context* context);
