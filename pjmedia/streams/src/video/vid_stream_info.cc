/// What the parameters of a call say about its video streams.

#include <pjmedia/vid_stream_info.h>

#include <algorithm>

#include <ko/params/media.h>

namespace {

// Fills a video stream's info from the parameters of a call, mostly by plain assignment, with a
// few values clamped, defaulted or inverted on the way. The public setter writes error correction,
// RTCP and bitrate limits itself, then lets two helpers fill the rest of the tuning part. Fields
// not named here, such as the direction and the codec parameters, keep what they had.
void set_bandwidth(pjmedia_vid_stream_tuning* tuning, const ko_media_params& params)
{
    tuning->run_bwe_on_sender_side = params.bwe.run_bwe_on_sender_side;
    tuning->disable_rtcp_remb = params.vid_rc.disable_rtcp_remb_in_videostream;
    tuning->enable_fast_remb = params.vid_rc.enable_fast_remb;
    tuning->fast_remb_params = params.bwe.fast_remb_params;
    tuning->enable_fast_rr = params.vid_rc.enable_fast_rr;
    tuning->fast_rr_params = params.bwe.fast_rr_params;
    tuning->fast_rr_send_interval_ms = params.vid_rc.fast_rr_send_interval_ms;
    tuning->fast_rr_handling_policy = params.vid_rc.fast_rr_handling_policy;
    tuning->rx_throttled_kbps = params.vid_rc.rx_throttled_kbps;
    tuning->short_offset_precise = params.bwe.short_offset_precise;
    tuning->enable_short_offset_build = params.bwe.enable_short_offset_build;
    tuning->enable_transport_seq_num_ext = params.bwe.enable_transport_seq_num_ext;
}

void set_server(pjmedia_vid_stream_tuning* tuning, const ko_sfu_params& params)
{
    constexpr uint32_t USUAL_SIZE = 34;
    tuning->reserve_trov_in_vid_enc_mtu = params.reserve_trov_in_vid_enc_mtu;
    // Zero counts as not set: 0 gives 34, while 20 stays 20.
    tuning->trov_size = params.trov_size ? params.trov_size : USUAL_SIZE;
    tuning->rx_pkt_cache_capacity = params.rx_pkt_cache_capacity;
    tuning->rx_pkt_cache_stale_threshold_ms = params.rx_pkt_cache_stale_threshold_ms;
    tuning->probation_min_sequential = params.probation_min_sequential;
    tuning->min_passive_rx_pkt_to_flip = params.min_passive_rx_pkt_to_flip;
}

}  // namespace

// Returns a string literal, never null, so it can go straight into a log line and must not be
// freed. Values outside the enum get the default text.
const char* ko_video_codec_scheme_name(ko_video_codec_scheme scheme)
{
    switch (scheme) {
        case kVideoCodecSchemeNone:
            return "kVideoCodecSchemeNone";
        case kVideoCodecSchemeH26X:
            return "kVideoCodecSchemeH26X";
        case kVideoCodecSchemeVPX:
            return "kVideoCodecSchemeVPX";
        case kVideoCodecSchemeVPXH26X:
            return "kVideoCodecSchemeVPXH26X";
        default:
            return "UNKNOWN VIDEO CODEC SCHEME";
    }
}

// Has to run before pjmedia_vid_stream_create, which takes a copy of the info; later changes don't
// reach a stream that exists.
void pjmedia_vid_stream_info_set_params(pjmedia_vid_stream_info* info, const ko_media_params& params)
{
    constexpr uint8_t OOB_NACK_FOR_VIDEO = 0x2;
    constexpr uint32_t OOB_NACK_PACKETS = 50;
    constexpr int32_t MOST_MS = 1000;
    constexpr uint8_t FRAMES_IN_BLOCK = 8;
    const ko_vid_rc_params& vid_rc = params.vid_rc;
    info->fec.fec_ratio = vid_rc.min_fec_ratio;
    info->fec.block_max_frames = FRAMES_IN_BLOCK;
    info->fec.min_fec_packets = 1;
    // The casts check nothing, so the parameters must use the same numbers as these enums.
    info->fec.fec_type = static_cast<pjmedia_rtp_fec_type>(vid_rc.fec_algorithm);
    info->fec.fec_mode = static_cast<pjmedia_rtp_fec_mode>(vid_rc.fec_mode);
    info->rtcp = params.rtcp;
    // Negative limits become 0 before the conversion; otherwise -1 would turn into 4294967295.
    info->bwe_min_bitrate = static_cast<uint32_t>(std::max(vid_rc.min_bwe, 0));
    info->bwe_max_bitrate = static_cast<uint32_t>(std::max(vid_rc.max_bwe, 0));
    info->loss_config = vid_rc.plrh_config;

    pjmedia_vid_stream_tuning& tuning = info->tuning;
    tuning.strm_param = vid_rc.strm_param;
    tuning.zero_rate_sig = params.ko_zero_rate_sig;
    tuning.vid_pkt_reorder_pct = params.vid_pkt_reorder_pct;
    tuning.rtp_incoming_secure_buf = params.rtp_incoming_secure_buf;
    tuning.vid_dec_on_net_thread = params.vid_dec_on_net_thread;
    // Caps the threshold at one second: 2500 becomes 1000, 300 stays. The explicit type is there
    // because MOST_MS is signed.
    tuning.jb_reset_after_pause_ms = std::min<uint32_t>(params.vid_stream_pause_resume_jb_reset_threshold_ms, MOST_MS);
    tuning.early_rtt_computation = params.rc.early_rtt_computation;
    tuning.rexmt_threshold_rtt_multiplier = vid_rc.rexmt_threshold_rtt_multiplier;
    // Only the video bit counts: 3 & 2 is nonzero and gives 50 packets, 1 & 2 is zero and turns
    // the cache off.
    tuning.oob_nack_cache = params.oob_nack & OOB_NACK_FOR_VIDEO ? OOB_NACK_PACKETS : 0;
    // Inverted: the stream paces its packets itself only while the traffic shaper is off.
    tuning.paces_packets = !params.traffic_shaper.enable;
    tuning.send_rtp_hdr_ext_stream_subscription_timeout_ms = params.send_rtp_hdr_ext_stream_subscription_timeout_ms;
    // Formats taken from frame info replace the codec's own event; open_codec passes this flag on
    // to the codec.
    tuning.disable_fmt_change_event = params.enable_frame_info_based_fmt_update;
    tuning.afb_interval = params.afb_interval;
    tuning.peer_low_bwe = params.peer_low_bwe;
    tuning.peer_high_bwe = params.peer_high_bwe;
    tuning.enable_process_afb_async = params.enable_process_afb_async;
    set_bandwidth(&tuning, params);
    set_server(&tuning, params.sfu);
}
