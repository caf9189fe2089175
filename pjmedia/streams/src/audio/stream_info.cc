/// What the parameters of a call say about its audio streams.

#include <pjmedia/stream_info.h>

#include <algorithm>

#include <ko/params/media.h>

namespace {

// Starts from the defaults of pjmedia_jbuf_param and overwrites them from three places: the
// general parameters, their jb group and their rc group. Most values pass unchanged; the
// exceptions are noted below.
pjmedia_jbuf_param jitter_buffer_settings(const ko_media_params& params)
{
    const ko_rc_params& rc = params.rc;
    pjmedia_jbuf_param jbuf;
    // 0 means not set and keeps the default prefetch, so a prefetch of zero can't be asked for
    // this way.
    if (params.jb.jb_prefetch_delay)
        jbuf.init_prefetch = static_cast<int32_t>(params.jb.jb_prefetch_delay);
    jbuf.fill_from_fec = params.decode.enable_fec;
    // Clamped before the cast, since converting a float outside the range of uint8_t is undefined.
    // 130 becomes 100, -5 becomes 0, and 97.6 is cut to 97.
    jbuf.hist_cutoff = static_cast<uint8_t>(std::clamp(rc.jb_hist_cutoff, 0.0F, 100.0F));
    jbuf.hist_deposit = rc.jb_hist_deposit_value;
    jbuf.disorder_hist_deposit = rc.jb_disorder_dist_hist_deposit_value;
    jbuf.hist_max_cdf = rc.jb_hist_max_cdf_value;
    jbuf.disorder_hist_max_cdf = rc.jb_disorder_dist_hist_max_cdf_value;
    jbuf.early_hist_shrink = params.jb_early_prob_hist_shrink;
    jbuf.hist_shrink_start_ratio = params.jb_hist_shrink_start_ratio;
    jbuf.max_disorder_distance = params.max_audio_frame_disorder_distance;
    jbuf.disorder_hist_reset_interval = params.aud_disorder_dist_hist_reset_interv_in_sec;
    jbuf.disorder_hist_percentile = params.aud_disorder_hist_percentile;
    jbuf.use_new_disorder_hist = params.jb_use_new_disorder_dist_hist;
    jbuf.use_new_histogram_add = params.jb_use_new_histogram_add;
    jbuf.use_new_histogram_update = params.jb_use_new_histogram_update;
    jbuf.disorder_prefetch_when_empty = params.disorder_prefetching_start_when_empty;
    jbuf.use_disorder_prefetch_timer = params.use_disorder_prefetching_timer;
    jbuf.disorder_prefetch_time_limit = params.disorder_prefetching_time_limit_config;
    jbuf.use_prefetch_timer = params.use_prefetching_timer;
    jbuf.prefetch_time_limit = params.prefetching_time_limit_config;
    jbuf.max_playout_dist = params.jb.jb_max_playout_dist;
    jbuf.min_elastic_frames = params.min_elastic_disorder_buf_size_in_frames;
    jbuf.min_elastic_ratio = params.min_elastic_disorder_buf_size_ratio;
    // The rc value takes precedence unless it is 0: 50 there gives 50 whatever the general one
    // says, while 0 there and 30 in general gives 30.
    jbuf.discard_pct =
        rc.jb_discard_count_adjust_pct_rc ? rc.jb_discard_count_adjust_pct_rc : params.jb_discard_count_adjust_pct;
    jbuf.target_size_cap = params.jb_target_size_cap;
    jbuf.target_disorder_algo = params.jb_target_disorder_prefetch_algo;
    jbuf.target_dtx_algo = params.jb_target_dtx_prefetch_algo;
    jbuf.disable_discard_missing = params.jb_disable_discard_missing_frame;
    // The DTX fields are filled by the function that also changes them during a call, so both ways
    // set the same fields.
    pjmedia_jbuf_param_set_silence(&jbuf, params);
    return jbuf;
}

// Of these, an update of a running stream can change is_on by itself, and audio_nack_max_seq_req
// is also rewritten by pjmedia_stream_set_jbuf_params.
void set_nack(audio_nack_tuning* tuning, const ko_media_params& params)
{
    tuning->is_on = params.encode.nack;
    // Has to be right before the stream is made: its lowest bit decides whether the NACK stream is
    // attached, and later updates keep the old value.
    tuning->oob_nack = params.oob_nack;
    tuning->audio_nack_algo_mask = params.rc.audio_nack_algo_mask;
    tuning->audio_nack_max_jb_delay = params.rc.audio_nack_max_jb_delay;
    tuning->audio_nack_disable_rtp_retransmit = params.rc.audio_nack_disable_rtp_retransmit;
    tuning->audio_nack_discarded_frames = params.rc.audio_nack_discarded_frames;
    tuning->audio_nack_max_seq_req = params.audio_nack_max_seq_req;
    tuning->audio_nack_jitter_multiplier = params.audio_nack_jitter_multiplier;
    tuning->audio_nack_seq_min_delay = params.audio_nack_seq_min_delay;
    tuning->audio_nack_pri_fec = params.audio_nack_pri_fec;
    tuning->dtx_enable_nack_during_delay_reset = params.dtx_enable_nack_during_delay_reset;
    tuning->aud_nack_type = params.aud_nack_type;
}

void set_error_correction(audio_fec_tuning* tuning, const ko_media_params& params)
{
    // Decides at creation whether the payload type with the FEC extension is attached. If it is
    // off then, no later update turns it on.
    tuning->fec_mode = params.rc.fec_mode;
    // These three can follow an update of the FEC part while the stream runs; the cache size and
    // the out-of-band values below aren't part of it.
    tuning->fec_frames = params.rc.fec_frames;
    tuning->fec_pkts = params.rc.fec_pkts;
    tuning->fec_nack = params.rc.fec_nack;
    tuning->opus_fec_cache_size = params.opus_fec_cache_size;
    tuning->enable_audio_oob_fec_feature = params.rc.enable_audio_oob_fec_feature;
    tuning->enable_audio_oob_fec_for_sender = params.rc.enable_audio_oob_fec_for_sender;
    tuning->audio_oob_fec_ratio = params.rc.audio_oob_fec_ratio;
    tuning->audio_oob_fec_min_pkts = static_cast<uint8_t>(params.rc.audio_oob_fec_min_pkts);
    tuning->audio_oob_fec_max_pkts = static_cast<uint8_t>(params.rc.audio_oob_fec_max_pkts);
    tuning->audio_piggyback_enable_cache = params.audio_piggyback_enable_cache;
}

// Fills more than the voice group: the quality score, the capping and the handling of packets on a
// jitter buffer reset lie directly in the tuning.
void set_voice(pjmedia_stream_tuning* tuning, const ko_media_params& params)
{
    tuning->voice.speaker_status_events = params.enable_speaker_status_changed_events;
    tuning->voice.speaker_status_rx = params.enable_speaker_status_rx;
    tuning->voice.compute_rx_audio_level = params.compute_rx_audio_level;
    // Read when a speaker detector is made, so a later value doesn't change a detector that
    // exists.
    tuning->voice.transition_to_speech_thres_ms = params.transition_to_speech_thres_ms;
    // Also makes the sender keep a level history, which is built with the parameter on the next
    // line.
    tuning->voice.send_audio_level = params.rc.send_audio_level;
    tuning->voice.audio_level_history_param = params.audio_level_history_param;
    tuning->voice.get_detailed_v2v_afl_stats = params.get_detailed_v2v_afl_stats;
    tuning->aqs_config = params.aqs_config;
    tuning->capping.enable_audio_capping_on_duvezar = params.enable_audio_capping_on_duvezar;
    tuning->capping.audio_capping_pause_sn_window_msec = params.audio_capping_pause_sn_window_msec;
    tuning->capping.enable_valid_pause_check = params.enable_valid_pause_check;
    tuning->process_packet_on_jbuf_reset = params.process_packet_on_jbuf_reset;
}

// Gathers the bandwidth settings from the rc, bwe and vid_rc groups; the direct members of the
// parameters have no part in it.
void set_bandwidth(pjmedia_stream_tuning* tuning, const ko_media_params& params)
{
    tuning->rx_throttled_kbps = params.rc.rx_throttled_kbps;
    tuning->run_bwe_on_sender_side = params.bwe.run_bwe_on_sender_side;
    tuning->enable_fast_remb = params.rc.enable_fast_remb;
    tuning->disable_rtcp_remb = params.rc.disable_rtcp_remb;
    tuning->fast_remb_params = params.bwe.fast_remb_params;
    tuning->short_offset_precise = params.bwe.short_offset_precise;
    tuning->enable_short_offset_build = params.bwe.enable_short_offset_build;
    // The two fr flags are read from the video group of the parameters, although they end up in
    // the tuning of an audio stream.
    tuning->enable_fr_basic = params.vid_rc.strm_param.fr.enable_fr_basic;
    tuning->enable_fr_build_ext = params.vid_rc.strm_param.fr.enable_fr_build_ext;
}

void set_reports(pjmedia_stream_tuning* tuning, const ko_media_params& params)
{
    tuning->report_header_overhead = params.report_header_overhead_in_audio_rr;
    tuning->early_rtt_computation = params.rc.early_rtt_computation;
    // The loss settings take effect in a running stream through the levels update, which also
    // derives the first peer's loss interval from the tuning.
    tuning->enable_loss_info_ext = params.enable_loss_info_ext;
    tuning->loss_info_ext_int_msec = params.loss_info_ext_int_msec;
    tuning->rtp_hdr_loss_info_if_consume = params.rtp_hdr_loss_info_if_consume;
    tuning->send_rtp_hdr_ext_stream_subscription_timeout_ms = params.send_rtp_hdr_ext_stream_subscription_timeout_ms;
    // The feedback update takes these three together and registers the feedback module anew
    // afterwards.
    tuning->afb_interval = params.afb_interval;
    tuning->peer_low_bwe = params.peer_low_bwe;
    tuning->peer_high_bwe = params.peer_high_bwe;
}

}  // namespace

// Touches only the DTX fields, so it can be applied to settings in use without resetting the
// prefetch or the histograms.
void pjmedia_jbuf_param_set_silence(pjmedia_jbuf_param* jbuf, const ko_media_params& params)
{
    jbuf->dtx_min_prefetch = params.dtx_min_prefetch_ms;
    jbuf->dtx_max_prefetch = params.dtx_max_prefetch_ms;
    jbuf->dtx_discard_min_delay = params.dtx_dicard_min_delay;
    jbuf->mark_dtx_jb_frames = params.mark_dtx_jb_frames;
    jbuf->dtx_delay_state_reset = params.dtx_delay_state_reset;
    jbuf->dtx_freeze_hist_update = params.dtx_freeze_hg_update;
    jbuf->dtx_jb_prefetch = params.dtx_jb_prefetch;
}

// Sets just what the call parameters decide. Format, direction, SSRCs, payload types and MTU are
// left to the caller, and tuning fields that none of the helpers name, such as video_has_remb,
// keep their values.
void pjmedia_stream_info_set_params(pjmedia_stream_info* info, const ko_media_params& params)
{
    info->rtcp = params.rtcp;
    // Replaces the jitter buffer settings as a whole, so changes made to info->jbuf before this
    // call are lost.
    info->jbuf = jitter_buffer_settings(params);
    pjmedia_stream_tuning* tuning = &info->tuning;
    tuning->max_audio_ts_jitter_ms = params.max_audio_ts_jitter_ms;
    tuning->zero_rate_sig = params.ko_zero_rate_sig;
    tuning->aud_pkt_reorder_pct = params.aud_pkt_reorder_pct;
    tuning->rtp_incoming_secure_buf = params.rtp_incoming_secure_buf;
    // With 0 the destruction of a stream doesn't wait for the endpoint's workers.
    tuning->endpt_event_waiting_timeout_msec = params.aud_strm_endpt_event_waiting_timeout_msec;
    set_nack(&tuning->nack, params);
    set_error_correction(&tuning->fec, params);
    set_voice(tuning, params);
    set_bandwidth(tuning, params);
    set_reports(tuning, params);
}
