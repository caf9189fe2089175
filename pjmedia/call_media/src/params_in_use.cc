/// Fits parameters to the call that they hold for, and its transport and running media to them.

#include <pjmedia/params_in_use.h>

#include <algorithm>
#include <climits>

#include <ko/participant_list.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/conference.h>
#include <pjmedia/delay_based_bwe.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_context.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/quality_manager.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/sound_device.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/vid_port.h>
#include <pjmedia/vid_stream.h>

namespace {

// Adjusts the call's parameter record in place and then pushes it out to whatever already runs.
// First come corrections of the record itself: estimators, reports and the initial video bitrate.
// The transport follows with its address family and probing, then the rate controls, the sampling
// rates, the codec masks and each participant's streams. Later steps read what earlier ones wrote
// into the record or the media state, so the order in take_params_in_use matters. A failure on the
// way leaves the earlier changes in force.
constexpr char SENDER[] = "ko_voip_params_internal";

// ---- the record in use is brought in line with the call ----

void choose_bandwidth_estimators(ko_bwe_params& bwe, bool video)
{
    // An audio call has this mode forced to 0. A video call can't keep 0 and gets 4 instead, while
    // another value set for it stays.
    if (!video)
        bwe.webrtc.bwe_mode = 0;
    else if (bwe.webrtc.bwe_mode == 0)
        bwe.webrtc.bwe_mode = 4;
    bwe.reset_bwe_on_stream_active = video ? bwe.webrtc.reset_bwe_on_stream_active_for_video_call
                                           : bwe.webrtc.reset_bwe_on_stream_active_for_audio_call;
    // Only 5 to 8 are accepted as they are: 6 stays, while 4 and 9 both become 2.
    if (bwe.bwe_impl < 5 || bwe.bwe_impl > 8)
        bwe.bwe_impl = 2;
}

/// Feedback about every packet takes the place of the fast reports.
void disable_fast_reports(ko_media_params& params)
{
    // Without the sequence number extension there is no feedback about every packet, so the fast
    // reports keep their settings.
    if (!params.bwe.enable_transport_seq_num_ext)
        return;
    // Logs only when a setting really changes, so running this again on the same record stays
    // quiet.
    const auto disable = [](bool& enabled, const char* what) {
        if (enabled)
            PJ_LOG(2, SENDER, "Disable fast %s because transport seq num is enabled", what);
        enabled = false;
    };
    disable(params.rc.enable_fast_remb, "REMB in audio");
    disable(params.vid_rc.enable_fast_remb, "REMB in video");
    disable(params.vid_rc.enable_fast_rr, "RR in video");
}

void adjust_initial_video_bitrate(ko_vid_rc_params& vid_rc)
{
    // A negative one is meant as it is, and asks for a measurement too.
    if (vid_rc.init_bitrate < 0)
        vid_rc.init_bitrate = -std::max(vid_rc.init_bitrate, -INT_MAX);
    // Together with the step above, -300000 becomes 300000, and both -20000 and 0 end up as
    // 128000. The limit of -INT_MAX is there because negating INT_MIN would overflow.
    if (vid_rc.init_bitrate < 25000)
        vid_rc.init_bitrate = 128000;
}

// ---- the transport ----

void choose_address_family(call_media_state* media, ko_voip_params* params, const params_in_use_terms& terms)
{
    uint16_t& family = media->relay_address_family;
    // A connected call, or a transport that already has a working connection, keeps its family,
    // since changing it would pull the address from under a path in use. Only otherwise is it
    // chosen from the configuration.
    if (terms.is_connected) {
        PJ_LOG(3, SENDER, "call is active or in lonely state, use current IP version [%s].",
               ko_addr_family_name(family));
    } else if (ko_transport_has_network_activity(media->transport)) {
        PJ_LOG(3, SENDER, "transport has working connection, use current IP version [%s].",
               ko_addr_family_name(family));
    } else {
        if (terms.prefers_ipv6) {
            PJ_LOG(3, SENDER, "Overriding ip_config to kIPv6Preferred");
            // Written into the record itself, so that the choice below and later readers of
            // ip_config see the same preference.
            params->media.ip_config = kIPv6Preferred;
        }
        // The reference makes this a write into the media state, from where update_packet_size
        // later hands the family to the audio stream.
        family = ko_addr_family_for_ip_version(params->media.ip_config, params->rte);
    }
}

/// `is_bitrate_measured`: the service wants that for the first pictures.
void configure_transport(transport_p2p* transport, const ko_voip_params& voip_params, const params_in_use_terms& terms,
                         bool is_bitrate_measured)
{
    const bool video = terms.is_for_video;
    const ko_media_params& params = voip_params.media;
    ko_transport_set_rte_address(transport, voip_params.rte);

    ko_initial_bwe_switches probing;
    // The service's wish for a measurement turns probing on for a video call even if the
    // parameters don't. An audio call is probed only with a later upgrade to video in mind, and
    // then enabled is true while for_video_call stays false.
    probing.for_video_call = video && (is_bitrate_measured || params.init_bwe.enabled_for_video_call);
    probing.enabled = probing.for_video_call || (!video && params.init_bwe.enabled_for_video_upgrade);
    ko_transport_configure_initial_bwe(transport, params, probing);
    // The one-sided kind needs its own switch on top. It is narrowed only after the ordinary
    // probing was configured, so that one isn't affected.
    probing.enabled = probing.enabled && params.init_bwe.enable_one_side_mode;
    ko_transport_configure_one_side_bwe(transport, params, probing);

    ko_transport_allow_alt_network(transport, terms.allows_alt_network);
    PJ_LOG(3, SENDER, "user_allow_alt_network set to %d", terms.allows_alt_network);
}

// ---- running media ----

void configure_rate_controls(ko_system_context* context, const ko_media_params& params, const participant_media* self)
{
    for (const participant_vid_stream_slot& slot : self->vid_stream_slot) {
        // Slots without a rate control are passed over, since a participant need not use all video
        // slots.
        if (slot.rate_control)
            vrc_copy_config(slot.rate_control, params.vid_rc);
    }
    aud_rc_apply_params(context);
}

void restrict_video_codecs(call_media_state* media, const ko_vid_rc_params& vid_rc)
{
    // This function only clears bits and never sets them, so enabling a codec again in the
    // parameters doesn't bring it back here.
    if (!vid_rc.common_param.enable_vp9) {
        media->codec_mask &= ~KO_VIDEO_CODEC_VP9;
        media->dec_codec_mask &= ~KO_VIDEO_CODEC_VP9;
    }
    // H.265 is switched separately for encoding and decoding, so a call may be able to receive it
    // without sending it. VP9 above has one switch for both directions.
    if (!vid_rc.encoder_param.enable_h265_enc)
        media->codec_mask &= ~KO_VIDEO_CODEC_H265;
    if (!vid_rc.decoder_param.enable_h265_dec)
        media->dec_codec_mask &= ~KO_VIDEO_CODEC_H265;
}

void update_video_streams(const call_media_state& media, const ko_voip_params& params,
                          const participant_media& participant)
{
    for (const participant_vid_stream_slot& slot : participant.vid_stream_slot) {
        if (!slot.vid_stream)
            continue;
        // The masks go to each running stream regardless of the parameters, while the codec and
        // stream settings below each depend on a switch of their own.
        pjmedia_vid_stream_update_codec_masks(slot.vid_stream, media.codec_mask, media.dec_codec_mask);
        if (params.enable_non_dyn_codec_param_fix)
            pjmedia_vid_stream_update_codec_params(slot.vid_stream, params.media.vid_rc,
                                                   params.enable_upd_codec_param_fix);
        if (params.enable_upd_strm_param_fix)
            pjmedia_vid_stream_update_stream_params(slot.vid_stream, params.media.vid_rc.strm_param);
    }
}

void update_audio_stream(ko_system_context* context, const ko_media_params& params, participant_media* participant)
{
    if (!participant->audio_stream)
        return;
    // Quality score, levels and feedback are always renewed in a running stream. The jitter buffer
    // and the complete stream info are added only if the parameters let them through.
    uint32_t parts =
        PJMEDIA_STREAM_UPDATE_QUALITY_SCORE | PJMEDIA_STREAM_UPDATE_LEVELS | PJMEDIA_STREAM_UPDATE_FEEDBACK;
    if (params.propagate_updated_settings_audio_jb)
        parts |= PJMEDIA_STREAM_UPDATE_JITTER_BUFFER;
    if (params.propagate_updated_settings_stream_info)
        parts |= PJMEDIA_STREAM_UPDATE_ALL;
    update_audio_stream_info(context, participant, parts);
    pjmedia_stream_set_jbuf_params(participant->audio_stream, params);
}

void update_call_media(ko_system_context* context, const ko_media_params& params, participant_media* self)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    // The bridge may not exist yet, in which case there are no mix limits to renew.
    if (media->conf_bridge)
        pjmedia_conf_set_mix_limits(media->conf_bridge, fill_conf_bridge_params(params));
    for (const participant_vid_stream_slot& slot : self->vid_stream_slot) {
        if (slot.rate_control)
            vrc_apply_params(slot.rate_control, params);
    }
    // Created only if it is wanted and missing, so a second run keeps the present manager and its
    // state. Turning the parameter off later doesn't destroy the manager here.
    if (params.enable_ul_vid_pause_standalone && !media->vqm)
        ko_vid_quality_manager_create(ko_system_context_get_call_pool(context), params, self, &media->vqm);
    vqm_apply_params(media->vqm, params);
}

void configure_video_ports(const ko_media_params& params, const participant_media* self)
{
    for (const participant_vid_stream_slot& slot : self->vid_stream_slot) {
        pjmedia_vid_port* port = slot.capture_port;
        // A slot may have no capture port, for instance when nothing is being captured in it.
        if (!port)
            continue;
        pjmedia_vid_port_set_frame_interval(port, params.vid_rc.encoder_param.comb_psnr_sample_interval);
        pjmedia_vid_port_set_size_check(port, params.enable_frame_info_based_fmt_update);
        pjmedia_vid_port_set_enable_av_sync_dtx_check(port, params.enable_av_sync_dtx_check);
        pjmedia_vid_port_set_enable_av_sync_dtx_check_paused(port, params.enable_av_sync_dtx_check_paused);
        pjmedia_vid_port_set_start_clock_on_connect(port, params.enable_clock_thread_pause_resume);
    }
}

}  // namespace

// Changes the call's own record, not a copy, so later readers of the parameters see the corrected
// values. The status is an error when the call has no group or no media for this side, or when the
// sampling rates can't be configured.
pj_status_t take_params_in_use(ko_system_context* context, const params_in_use_terms& terms)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    ko_voip_params* voip_params = ko_system_context_get_voip_params(context);
    ko_media_params& params = voip_params->media;
    // Must be read before adjust_initial_video_bitrate, which turns a negative bitrate into a
    // positive one. Read later, the wish for a measurement would be lost, and configure_transport
    // would not turn probing on for it.
    const bool is_bitrate_measured = params.vid_rc.init_bitrate < 0;
    pjmedia_endpt_set_poll_timeout(ko_global_media_context_get_endpt(), params.tp.endpt_polling_timeout_msec);
    choose_bandwidth_estimators(params.bwe, terms.is_for_video);
    disable_fast_reports(params);
    adjust_initial_video_bitrate(params.vid_rc);

    ko_group_call* group = ko_system_context_get_group_call(context);
    participant_media* self = group ? group_call_self_media(group) : nullptr;
    // The corrections of the record above have already been made at this point, but neither the
    // transport nor the streams have been touched.
    if (!self)
        return pj_invalid_arg(PJ_EBUG);

    choose_address_family(media, voip_params, terms);
    configure_transport(media->transport, *voip_params, terms, is_bitrate_measured);
    apply_delay_based_bwe_trials(params.bwe);
    configure_rate_controls(context, params, self);
    // A clock rate of 0 means that the sound rates aren't set, so there is nothing to configure
    // anew. If configuring fails, the streams of all participants keep their former settings.
    if (media->sound_rates.conf_clock_rate)
        if (const pj_status_t status = configure_audio_pipeline_sampling_rates(context))
            return status;

    // Has to come before the loop, because update_video_streams hands the masks from the media
    // state to the streams.
    restrict_video_codecs(media, params.vid_rc);
    for (const ko_participant_snapshot& participant : ko_participants_of(group)) {
        update_video_streams(*media, *voip_params, *participant.media);
        update_audio_stream(context, params, participant.media);
    }
    update_call_media(context, params, self);
    // Ports are configured last and only for video calls. They take their settings straight from
    // the parameters and not from the media state.
    if (terms.is_for_video)
        configure_video_ports(params, self);
    return PJ_SUCCESS;
}
