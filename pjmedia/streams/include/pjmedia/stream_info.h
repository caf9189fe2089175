#pragma once

/// What an audio stream is made from, and how it is set up while it runs.

#include <ko/params/aqs.h>
#include <ko/params/audio_level_history.h>
#include <ko/params/bwe.h>
#include <ko/params/rtcp.h>
#include <ko/participant_snapshot.h>
#include <pjmedia/codec.h>
#include <pjmedia/jbuf_terms.h>
#include <pjmedia/peer_terms.h>
#include <pjmedia/types.h>

struct ko_fast_ramp_controller;
struct ko_media_params;
struct ko_ts_logger;
struct rbwe;
struct sender_bwe;

/// A stream's packets: the sound, its error correction, and what is sent again apart from it.
struct pjmedia_stream_pts {
    uint8_t media = 0;
    uint8_t fec = 124;
    uint8_t nack = 0;
};

/// Sending lost packets again.
struct audio_nack_tuning {
    bool is_on = true;                     ///< `encode.nack`
    uint8_t oob_nack = 0;                  ///< bit 0: packets that are sent again have a session of their own
    uint32_t audio_nack_algo_mask = 0;     ///< audio_nack_algo
    uint32_t audio_nack_max_jb_delay = 0;  ///< ms; with less to play, a packet is asked for at once
    bool audio_nack_disable_rtp_retransmit = false;
    bool audio_nack_discarded_frames = false;
    uint32_t audio_nack_max_seq_req = 0;  ///< packets in one request; 0: 100
    float audio_nack_jitter_multiplier = 0;
    uint32_t audio_nack_seq_min_delay = 0;  ///< ms between two requests for the same packet
    bool audio_nack_pri_fec = false;        ///< not for frames that error correction brought
    bool dtx_enable_nack_during_delay_reset = false;
    uint8_t aud_nack_type = 0;
};

/// Error correction.
struct audio_fec_tuning {
    int32_t fec_mode = 0;  ///< pjmedia_stream_fec_mode
    uint8_t fec_frames = 0;
    uint8_t fec_pkts = 0;
    bool fec_nack = true;  ///< frames that came only as error correction are asked for too
    uint32_t opus_fec_cache_size = 0;
    bool enable_audio_oob_fec_feature = false;
    bool enable_audio_oob_fec_for_sender = false;
    float audio_oob_fec_ratio = 0;
    uint8_t audio_oob_fec_min_pkts = 0;
    uint8_t audio_oob_fec_max_pkts = 0;
    bool audio_piggyback_enable_cache = false;
};

/// Who speaks, and how loudly.
struct audio_voice_tuning {
    bool speaker_status_events = false;  ///< `enable_speaker_status_changed_events`, for the own voice
    bool speaker_status_rx = false;      ///< `enable_speaker_status_rx`
    bool compute_rx_audio_level = false;
    uint16_t transition_to_speech_thres_ms = 0;
    bool send_audio_level = false;
    ko_audio_level_history_params audio_level_history_param;
    bool get_detailed_v2v_afl_stats = false;
};

/// The relay holds back the sound of who doesn't speak.
struct audio_capping_tuning {
    bool enable_audio_capping_on_duvezar = false;
    uint32_t audio_capping_pause_sn_window_msec = 0;
    bool enable_valid_pause_check = false;
};

/// The parameters that only the stream reads. They are called as in ko_media_params, where nothing else is told.
struct pjmedia_stream_tuning {
    int32_t max_audio_ts_jitter_ms = 200;  ///< the clock of the packets follows that of the call beyond this distance
    int32_t zero_rate_sig = 0;             ///< `ko_zero_rate_sig`
    float aud_pkt_reorder_pct = 0;
    bool rtp_incoming_secure_buf = false;  ///< malformed extensions fail the packet
    bool report_header_overhead = false;   ///< `report_header_overhead_in_audio_rr`
    bool process_packet_on_jbuf_reset = false;
    uint32_t rx_throttled_kbps = 0;                 ///< this side tells its peers no higher estimate; 0: as it is
    uint32_t endpt_event_waiting_timeout_msec = 0;  ///< `aud_strm_endpt_event_waiting_timeout_msec`
    bool early_rtt_computation = false;             ///< answers the first report at once

    audio_nack_tuning nack;
    audio_fec_tuning fec;
    audio_voice_tuning voice;
    audio_capping_tuning capping;

    // Bandwidth

    bool run_bwe_on_sender_side = false;
    bool enable_fast_remb = false;
    bool disable_rtcp_remb = false;
    bool video_has_remb = false;  ///< no parameter: the headers of pictures tell the estimate
    ko_bwe_params::fast_remb_settings fast_remb_params;
    bool short_offset_precise = false;
    bool enable_short_offset_build = false;
    bool enable_fr_basic = false;
    bool enable_fr_build_ext = false;

    // What the peers are told

    bool enable_loss_info_ext = false;
    uint32_t loss_info_ext_int_msec = 0;
    bool rtp_hdr_loss_info_if_consume = false;
    uint32_t send_rtp_hdr_ext_stream_subscription_timeout_ms = 0;
    int32_t afb_interval = 0;  ///< ms between the statistics that video calls tell; 0: none
    int32_t peer_low_bwe = 0;
    int32_t peer_high_bwe = 0;
    ko_aqs_params aqs_config;
};

enum pjmedia_stream_fec_mode : int32_t {
    PJMEDIA_STREAM_FEC_OFF = 0,
    PJMEDIA_STREAM_FEC_RECEIVE = 1,
    PJMEDIA_STREAM_FEC_SEND = 2,  ///< earlier frames travel once more with each packet
};

/// When lost packets are asked for; any combination.
enum audio_nack_algo : uint32_t {
    AUDIO_NACK_ON_PLAYOUT = 0x1,
    AUDIO_NACK_ON_GAP = 0x4,  ///< as soon as a later packet comes
};

struct pjmedia_stream_info {
    // ---- what only the making of a stream takes ----

    char peer_name[80] = {};  ///< JID text of the participant: of self in the stream that sends
    char log_name[32] = {};   ///< the same for logs
    pjmedia_dir dir = PJMEDIA_DIR_BOTH;
    pjmedia_codec_info fmt;
    pjmedia_stream_pts tx_pt;
    pjmedia_stream_pts rx_pt;
    uint32_t rtp_clock_khz = 0;
    pjmedia_rtp_remap pt_remap;
    pj_timestamp call_ref;         ///< start of the call; the packets' clock begins there
    uint32_t rtp_ext_mask = 0;     ///< bit `id - 1` for each pjmedia_rtp_ext_id that is sent
    uint16_t last_tx_seq[3] = {};  ///< of the stream before this one: sound, error correction, sent again
    uint32_t min_bitrate = 0;      ///< for the estimator, as the next two
    uint32_t max_bitrate = 0;
    uint32_t init_bitrate = 0;  ///< 0: none
    rbwe* receive_bwe = nullptr;
    ko_fast_ramp_controller* fast_ramp = nullptr;
    sender_bwe* video_bwe[KO_VIDEO_STREAMS] = {};  ///< the estimators of the own two video streams
    bool tells_initial_bandwidth = false;
    uint32_t initial_uplink = 0;  ///< bps
    uint32_t initial_downlink = 0;

    // ---- what may change later ----

    ko_ssrc_set tx_ssrc;
    ko_ssrc_set rx_ssrc;
    pjmedia_codec_param param;
    uint16_t mtu = 0;  ///< bytes; 0: 1,470
    uint16_t address_family = 0;
    bool is_sfu = false;  ///< packets go through the server of a group call, which has its own reports
    bool is_group_call = false;
    bool subscribes_to_streams = false;
    bool approximates_loss = false;  ///< by what the peer loses, where only the server sees both ways
    bool hbh_nack = false;           ///< requests for lost packets go to the relay
    ko_rtcp_params rtcp = {};
    ko_ts_logger* ts_logger = nullptr;
    int32_t participant_id = -1;  ///< of whom is heard, in that logger
    pjmedia_stream_tuning tuning;
    pjmedia_jbuf_param jbuf;
};

/// Takes over what the parameters say about streams: `rtcp`, `tuning` and `jbuf`. The rest is the caller's.
void pjmedia_stream_info_set_params(pjmedia_stream_info* info, const ko_media_params& params);
/// How the jitter buffer treats silence, alone.
void pjmedia_jbuf_param_set_silence(pjmedia_jbuf_param* jbuf, const ko_media_params& params);
