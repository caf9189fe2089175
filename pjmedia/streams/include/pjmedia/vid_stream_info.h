#pragma once

/// What a video stream is made from.

#include <ko/params/bwe.h>
#include <ko/params/loss_history.h>
#include <ko/params/rtcp.h>
#include <ko/params/vid_stream.h>
#include <ko/participant_snapshot.h>
#include <pjmedia/peer_terms.h>
#include <pjmedia/rtp_fec.h>
#include <pjmedia/vid_codec.h>
#include <pjmedia/vid_stream_stat.h>

struct ko_fast_ramp_controller;
struct ko_media_params;
struct ko_probing_controller;
struct ko_ts_logger;
struct rbwe;
struct sender_bwe;

struct pjmedia_vid_stream_pts {
    uint8_t media = 0;  ///< pjmedia_vid_payload_type
    uint8_t fec = 103;
};

/// The parameters that only the stream reads. They are called as in ko_media_params, where nothing else is told.
struct pjmedia_vid_stream_tuning {
    ko_vid_stream_params strm_param;
    int32_t zero_rate_sig = 0;  ///< `ko_zero_rate_sig`
    float vid_pkt_reorder_pct = 0;
    bool rtp_incoming_secure_buf = false;  ///< malformed extensions fail the packet
    int32_t vid_dec_on_net_thread = 0;     ///< vid_dec_on_net
    uint32_t jb_reset_after_pause_ms = 0;  ///< longer pauses empty the jitter buffer; 0: each does, as it begins
    bool early_rtt_computation = false;    ///< answers the first report at once
    float rexmt_threshold_rtt_multiplier = 0;
    uint32_t oob_nack_cache = 0;  ///< packets kept for sending them again in a session of their own; 0: there is none
    bool paces_packets = false;   ///< nobody else does
    uint32_t send_rtp_hdr_ext_stream_subscription_timeout_ms = 0;
    bool disable_fmt_change_event = false;  ///< `enable_frame_info_based_fmt_update`

    // Bandwidth

    bool run_bwe_on_sender_side = false;
    bool disable_rtcp_remb = false;  ///< `disable_rtcp_remb_in_videostream`
    bool enable_fast_remb = false;
    ko_bwe_params::fast_remb_settings fast_remb_params;
    bool enable_fast_rr = false;
    ko_bwe_params::fast_rr_settings fast_rr_params;
    uint32_t fast_rr_send_interval_ms = 0;
    int32_t fast_rr_handling_policy = 0;
    uint32_t rx_throttled_kbps = 0;  ///< this side tells its peers no higher estimate; 0: as it is
    bool short_offset_precise = false;
    bool enable_short_offset_build = false;
    bool enable_transport_seq_num_ext = false;

    // Statistics by what the peer tells

    int32_t afb_interval = 0;  ///< ms; 0: none
    int32_t peer_low_bwe = 0;
    int32_t peer_high_bwe = 0;
    bool enable_process_afb_async = false;

    // Through the server of a group call

    bool reserve_trov_in_vid_enc_mtu = false;
    uint32_t trov_size = 34;
    uint32_t rx_pkt_cache_capacity = 0;
    uint32_t rx_pkt_cache_stale_threshold_ms = 0;
    uint32_t probation_min_sequential = 0;
    uint32_t min_passive_rx_pkt_to_flip = 0;
};

/// When packets are decoded on the thread that receives them.
enum vid_dec_on_net : int32_t {
    VID_DEC_ON_NET_NEVER = 0,
    VID_DEC_ON_NET_EARLY = 1,  ///< as soon as the next picture begins
    VID_DEC_ON_NET_ALWAYS = 2,
};

struct pjmedia_vid_stream_info {
    int32_t stream_id = 0;               ///< 0 or 1, of the two streams that a sender may have
    char peer_name[80] = {};             ///< JID text of the participant: of self in the stream that sends
    char log_name[32] = {};              ///< the same for logs
    pjmedia_dir dir = PJMEDIA_DIR_NONE;  ///< one of the two
    pjmedia_vid_stream_pts pt;
    ko_ssrc_set tx_ssrc;
    ko_ssrc_set rx_ssrc;
    ko_ssrc_set layer_ssrc[KO_VIDEO_STREAMS];  ///< both streams of the peer, when `simulcast` is set
    pjmedia_rtp_remap pt_remap;

    /// What the manager knows under the codec's payload type, with PJMEDIA_FORMAT_HYBRID as its format.
    pjmedia_vid_codec_info codec_info;
    pjmedia_vid_codec_param codec_param;
    ko_video_codec_scheme codec_scheme = kVideoCodecSchemeNone;
    uint32_t enc_mask = 0;  ///< codecs (ko_video_codec) that may be sent
    uint32_t dec_mask = 0;  ///< and received

    int32_t jb_max_ms = -1;  ///< length of the jitter buffer; below a picture's length: 500 ms
    pjmedia_rtp_fec_setting fec;
    bool fec_is_on = true;

    pj_timestamp call_ref;      ///< start of the call, where the packets' clock begins
    uint32_t rtp_ext_mask = 0;  ///< bit `id - 1` for each pjmedia_rtp_ext_id that is sent
    uint16_t mtu = 0;           ///< bytes; 0: 1,470
    uint16_t address_family = 0;

    bool is_sfu = false;  ///< packets go through the server of a group call, which has its own reports
    bool is_group_call = false;
    bool approximates_loss = false;  ///< by what the peer loses, where only the server sees both ways
    bool hbh_nack = false;           ///< requests for lost packets go to the relay
    bool simulcast = false;          ///< both streams of the peer may come in
    ko_rtcp_params rtcp = {};

    rbwe* receive_bwe = nullptr;  ///< peers' streams
    uint32_t bwe_min_bitrate = 0;
    uint32_t bwe_max_bitrate = 0;
    uint32_t bwe_start_bitrate = 0;   ///< 0: none
    sender_bwe* video_bwe = nullptr;  ///< estimates what the own stream may send
    ko_fast_ramp_controller* fast_ramp = nullptr;
    ko_probing_controller* probing = nullptr;  ///< the call's, when it probes
    bool tells_initial_bandwidth = false;
    uint32_t initial_uplink = 0;  ///< bps
    uint32_t initial_downlink = 0;

    ko_ts_logger* ts_logger = nullptr;
    int32_t participant_id = -1;  ///< of whom is seen, in that logger

    ko_plrh_config loss_config;  ///< `plrh_config`
    vid_stream_carried_stat carried;
    pjmedia_vid_stream_tuning tuning;
};

const char* ko_video_codec_scheme_name(ko_video_codec_scheme scheme);

/// Takes over what the parameters say about video streams: `fec`, `rtcp`, `tuning`, and the bounds of the estimator.
/// The rest is the caller's.
void pjmedia_vid_stream_info_set_params(pjmedia_vid_stream_info* info, const ko_media_params& params);
