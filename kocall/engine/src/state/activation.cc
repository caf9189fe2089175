/// Fits parameters, transport and streams to the call that becomes active.

#include <ko/voip_settings.h>

#include <algorithm>
#include <array>
#include <climits>

#include <ko/call_ctx.h>
#include <ko/capability.h>
#include <ko/field_stats_manager.h>
#include <ko/system_context.h>
#include <ko/voip_param_registry.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/conference.h>
#include <pjmedia/delay_based_bwe.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/media_api.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/quality_manager.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/sfu_bitrate_controller.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/vid_port.h>
#include <pjmedia/vid_stream.h>

#include "state/call_media.h"

namespace {

constexpr char SENDER[] = "ko_voip_params_internal";

constexpr uint32_t DEFAULT_AUDIO_RATES = KO_AUDIO_RATE_8000 | KO_AUDIO_RATE_16000;

// ---- what changed ----

/// A value that streams take over only when they are made.
struct stream_value {
    const char* name;
    int32_t (*get)(const ko_media_params&);
};

constexpr stream_value AUDIO_STREAM_VALUES[] = {
    {"media.bwe.bwe_impl", [](const ko_media_params& p) { return p.bwe.bwe_impl; }},
    {"media.rate_control.audio.def.enable_fast_remb",
     [](const ko_media_params& p) -> int32_t { return p.rc.enable_fast_remb; }},
    {"media.rate_control.video.def.strm_param.fr .enable_fast_ramp_feature",
     [](const ko_media_params& p) -> int32_t { return p.vid_rc.strm_param.fr.enable_fast_ramp_feature; }},
    {"media.encoder.frame_length_ms", [](const ko_media_params& p) -> int32_t { return p.encode.frame_length_ms; }},
    {"media.force_swb", [](const ko_media_params& p) -> int32_t { return p.force_swb; }},
};

constexpr stream_value VIDEO_STREAM_VALUES[] = {
    {"media.bwe.bwe_impl", [](const ko_media_params& p) { return p.bwe.bwe_impl; }},
    {"media.rate_control.video.def.strm_param.fr .enable_fast_ramp_feature",
     [](const ko_media_params& p) -> int32_t { return p.vid_rc.strm_param.fr.enable_fast_ramp_feature; }},
    {"media.rate_control.video.def.enable_fast_remb",
     [](const ko_media_params& p) -> int32_t { return p.vid_rc.enable_fast_remb; }},
    {"media.rate_control.video.def.enable_fast_rr",
     [](const ko_media_params& p) -> int32_t { return p.vid_rc.enable_fast_rr; }},
};

template <size_t COUNT>
std::array<int32_t, COUNT> read_values(const stream_value (&values)[COUNT], const ko_media_params& params)
{
    std::array<int32_t, COUNT> result;
    std::ranges::transform(values, result.begin(), [&](const stream_value& value) { return value.get(params); });
    return result;
}

/// The values of the parameters that were in use, as far as they are compared with the new ones.
struct previous_values {
    explicit previous_values(const ko_media_params& params)
        : audio_streams(read_values(AUDIO_STREAM_VALUES, params)),
          video_streams(read_values(VIDEO_STREAM_VALUES, params)),
          sfu(params.sfu.enable_trov_sfu),
          simulcast(params.sfu.enable_trov_sfu_simulcast),
          server_bwa(params.sfu.brc_params.use_server_bwa)
    {
    }

    std::array<int32_t, std::size(AUDIO_STREAM_VALUES)> audio_streams;
    std::array<int32_t, std::size(VIDEO_STREAM_VALUES)> video_streams;
    bool sfu;
    bool simulcast;
    bool server_bwa;
};

template <size_t COUNT>
bool streams_differ(const stream_value (&values)[COUNT], const std::array<int32_t, COUNT>& before,
                    const ko_media_params& params, const char* kind)
{
    for (size_t i = 0; i < COUNT; i++) {
        if (values[i].get(params) != before[i]) {
            PJ_LOG(4, SENDER, "%s was changed, need to recreate %s stream", values[i].name, kind);
            return true;
        }
    }
    return false;
}

// ---- the record in use is brought in line with the call ----

void configure_for_network(ko_call_ctx* ctx)
{
    ko_system_context_lock_call_info_mutex();
    const bool is_hostile = ctx->network.is_hostile;
    ko_system_context_unlock_call_info_mutex();
    if (is_hostile) {
        PJ_LOG(3, SENDER, "Configuring for a hostile network");
        ctx->voip_params.re.is_hostile_network = true;
    }
}

void configure_process(const ko_voip_params& params)
{
    pj_error_counter_enable(params.enable_voip_err_detector);
    pjmedia_endpt_set_poll_timeout(ko_global_media_context_get_endpt(), params.media.tp.endpt_polling_timeout_msec);
}

/// Small calls get all video that there is.
void override_voip_params_based_on_participant_count(ko_call_ctx* ctx, bool video)
{
    ko_voip_params& params = ctx->voip_params;
    const uint32_t connected = group_call_connected_count(ctx->group_call);
    PJ_LOG(3, SENDER, "%s[%u]: %s mode, SFU is %s, rx_sub %s", __func__, connected, video ? "video" : "audio",
           params.media.sfu.enable_trov_sfu ? "requested" : "disabled",
           params.media.enable_rx_subscription ? "requested" : "disabled");
    if (video && params.media.enable_rx_subscription && connected < params.min_num_participants_to_enable_rx_sub) {
        PJ_LOG(3, SENDER, "%s[%u]: Overriding enable_rx_subscription to disabled", __func__, connected);
        params.media.enable_rx_subscription = false;
    }
}

void choose_bandwidth_estimators(ko_bwe_params& bwe, bool video)
{
    if (!video)
        bwe.webrtc.bwe_mode = 0;
    else if (bwe.webrtc.bwe_mode == 0)
        bwe.webrtc.bwe_mode = 4;
    bwe.reset_bwe_on_stream_active = video ? bwe.webrtc.reset_bwe_on_stream_active_for_video_call
                                           : bwe.webrtc.reset_bwe_on_stream_active_for_audio_call;
    if (bwe.bwe_impl < 5 || bwe.bwe_impl > 8)
        bwe.bwe_impl = 2;
}

/// Feedback about every packet takes the place of the fast reports.
void disable_fast_reports(ko_media_params& params)
{
    if (!params.bwe.enable_transport_seq_num_ext)
        return;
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
    if (vid_rc.init_bitrate < 25000)
        vid_rc.init_bitrate = 128000;
}

// ---- the transport ----

void choose_address_family(ko_call_ctx* ctx)
{
    ko_voip_params& params = ctx->voip_params;
    uint16_t& family = ctx->media.relay_address_family;
    if (is_call_connected_state(ctx->state)) {
        PJ_LOG(3, SENDER, "call is active or in lonely state, use current IP version [%s].",
               ko_addr_family_name(family));
    } else if (ko_transport_has_network_activity(ctx->media.transport)) {
        PJ_LOG(3, SENDER, "transport has working connection, use current IP version [%s].",
               ko_addr_family_name(family));
    } else {
        if (ctx->app_settings.prefer_ipv6) {
            PJ_LOG(3, SENDER, "Overriding ip_config to kIPv6Preferred");
            params.media.ip_config = kIPv6Preferred;
        }
        family = ko_addr_family_for_ip_version(params.media.ip_config, params.rte);
    }
}

/// `settings` are the parameters as the service sent them.
void configure_transport(ko_call_ctx* ctx, const ko_voip_params& settings, bool video)
{
    transport_p2p* transport = ctx->media.transport;
    const ko_media_params& params = ctx->voip_params.media;
    ko_transport_set_rte_address(transport, ctx->voip_params.rte);

    ko_initial_bwe_switches probing;
    probing.for_video_call =
        video && (settings.media.vid_rc.init_bitrate < 0 || params.init_bwe.enabled_for_video_call);
    probing.enabled = probing.for_video_call || (!video && params.init_bwe.enabled_for_video_upgrade);
    ko_transport_configure_initial_bwe(transport, params, probing);
    probing.enabled = probing.enabled && params.init_bwe.enable_one_side_mode;
    ko_transport_configure_one_side_bwe(transport, params, probing);
}

void apply_user_choices(ko_call_ctx* ctx, bool video)
{
    const ko_app_settings& choices = ctx->app_settings;
    if (choices.low_data_usage)
        ctx->voip_params.media.rc.low_data_usage = true;

    const bool allow_alt_network = video ? choices.allow_alt_network_video : choices.allow_alt_network_audio;
    ko_transport_allow_alt_network(ctx->media.transport, allow_alt_network);
    PJ_LOG(3, SENDER, "user_allow_alt_network set to %d", allow_alt_network);
}

// ---- running media ----

void configure_rate_controls(ko_call_ctx* ctx, ko_call_participant* self)
{
    const ko_media_params& params = ctx->voip_params.media;
    for (participant_vid_stream_slot& slot : self->media->vid_stream_slot) {
        if (slot.rate_control)
            vrc_copy_config(slot.rate_control, params.vid_rc);
    }
    aud_rc_apply_params(&ctx->context);
}

pj_status_t restrict_audio_rates(ko_call_ctx* ctx)
{
    uint32_t& rates = ctx->voip_params.audio_rate_mask;
    if (rates == 0)
        rates = DEFAULT_AUDIO_RATES;
    ctx->audio.rates &= rates;
    return ctx->audio.conf_clock_rate ? configure_audio_pipeline_sampling_rates(ctx) : PJ_SUCCESS;
}

void restrict_video_codecs(ko_call_ctx* ctx)
{
    const ko_vid_rc_params& vid_rc = ctx->voip_params.media.vid_rc;
    call_media_state& media = ctx->media;
    if (!vid_rc.common_param.enable_vp9) {
        media.codec_mask &= ~KO_VIDEO_CODEC_VP9;
        media.dec_codec_mask &= ~KO_VIDEO_CODEC_VP9;
    }
    if (!vid_rc.encoder_param.enable_h265_enc)
        media.codec_mask &= ~KO_VIDEO_CODEC_H265;
    if (!vid_rc.decoder_param.enable_h265_dec)
        media.dec_codec_mask &= ~KO_VIDEO_CODEC_H265;
}

void update_video_streams(ko_call_ctx* ctx, participant_media& media)
{
    const ko_voip_params& params = ctx->voip_params;
    for (const participant_vid_stream_slot& slot : media.vid_stream_slot) {
        if (!slot.vid_stream)
            continue;
        pjmedia_vid_stream_update_codec_masks(slot.vid_stream, ctx->media.codec_mask, ctx->media.dec_codec_mask);
        if (params.enable_non_dyn_codec_param_fix)
            pjmedia_vid_stream_update_codec_params(slot.vid_stream, params.media.vid_rc,
                                                   params.enable_upd_codec_param_fix);
        if (params.enable_upd_strm_param_fix)
            pjmedia_vid_stream_update_stream_params(slot.vid_stream, params.media.vid_rc.strm_param);
    }
}

void update_audio_stream(ko_call_ctx* ctx, participant_media& media)
{
    if (!media.audio_stream)
        return;
    const ko_media_params& params = ctx->voip_params.media;
    uint32_t parts =
        PJMEDIA_STREAM_UPDATE_QUALITY_SCORE | PJMEDIA_STREAM_UPDATE_LEVELS | PJMEDIA_STREAM_UPDATE_FEEDBACK;
    if (params.propagate_updated_settings_audio_jb)
        parts |= PJMEDIA_STREAM_UPDATE_JITTER_BUFFER;
    if (params.propagate_updated_settings_stream_info)
        parts |= PJMEDIA_STREAM_UPDATE_ALL;
    update_audio_stream_info(&ctx->context, &media, parts);
    pjmedia_stream_set_jbuf_params(media.audio_stream, params);
}

void update_call_media(ko_call_ctx* ctx, ko_call_participant* self)
{
    const ko_media_params& params = ctx->voip_params.media;
    if (ctx->media.conf_bridge)
        pjmedia_conf_set_mix_limits(ctx->media.conf_bridge, fill_conf_bridge_params(params));
    for (participant_vid_stream_slot& slot : self->media->vid_stream_slot) {
        if (slot.rate_control)
            vrc_apply_params(slot.rate_control, params);
    }
    if (params.enable_ul_vid_pause_standalone && !ctx->media.vqm)
        ko_vid_quality_manager_create(ctx->pool, params, self->media, &ctx->media.vqm);
    vqm_apply_params(ctx->media.vqm, params);
}

void configure_video_ports(const ko_voip_params& params, ko_call_participant* self)
{
    const ko_media_params& media = params.media;
    for (participant_vid_stream_slot& slot : self->media->vid_stream_slot) {
        pjmedia_vid_port* port = slot.capture_port;
        if (!port)
            continue;
        pjmedia_vid_port_set_frame_interval(port, media.vid_rc.encoder_param.comb_psnr_sample_interval);
        pjmedia_vid_port_set_size_check(port, media.enable_frame_info_based_fmt_update);
        pjmedia_vid_port_set_enable_av_sync_dtx_check(port, media.enable_av_sync_dtx_check);
        pjmedia_vid_port_set_enable_av_sync_dtx_check_paused(port, media.enable_av_sync_dtx_check_paused);
        pjmedia_vid_port_set_start_clock_on_connect(port, media.enable_clock_thread_pause_resume);
    }
}

// ---- the call's own records ----

void note_group_media_changes(ko_call_ctx* ctx, const previous_values& before)
{
    ko_media_params& params = ctx->voip_params.media;
    const ko_sfu_params& sfu = params.sfu;
    if (sfu.enable_trov_sfu || ctx->media.sfu_mode)
        params.always_update_audio_stream = true;

    if (ctx->group.is_first_segment)
        return;
    ko_call_sfu_switches& switches = ctx->sfu_switches;
    if (sfu.enable_trov_sfu != before.sfu)
        (sfu.enable_trov_sfu ? switches.to_sfu : switches.from_sfu)++;
    if (sfu.enable_trov_sfu_simulcast != before.simulcast)
        (sfu.enable_trov_sfu_simulcast ? switches.to_simulcast : switches.from_simulcast) = 1;
    if (sfu.brc_params.use_server_bwa && !before.server_bwa && ctx->media.sfu_controller)
        ko_trov_sfu_bitrate_controller_reset_server_clock(ctx->media.sfu_controller);
}

void move_test_bucket(ko_call_ctx* ctx)
{
    pj_strncpy_status(ctx->previous_test_bucket, sizeof ctx->previous_test_bucket, ctx->test_bucket);
    pj_strncpy_status(ctx->test_bucket, sizeof ctx->test_bucket, ctx->voip_params.abtest_bucket);
    PJ_LOG(3, SENDER, "Update A/B Test Bucket [old/new]: %s/%s", ctx->previous_test_bucket, ctx->test_bucket);
}

}  // namespace

void clear_call_media_health_flags(ko_call_ctx* ctx)
{
    if (!(ctx->app_settings.option_bits & KO_APP_PAUSE_MEDIA_WORKERS))
        return;
    ctx->voip_params.enable_stop_endpt_polling_for_graceful_exit = false;
    ko_media_params& media = ctx->voip_params.media;
    media.tp.enable_endpt_event_for_graceful_exit = false;
    media.vid_rc.strm_param.enable_vid_strm_endpt_event_for_graceful_exit = false;
    media.transport_splitter.enable_tp_splitter_endpt_event_for_graceful_exit = false;
    media.transport_srtp.tp_srtp_endpt_event_waiting_timeout_msec = 0;
    media.aud_strm_endpt_event_waiting_timeout_msec = 0;
}

pj_status_t apply_voip_settings(ko_call_ctx* ctx, bool video, bool force)
{
    return update_voip_params_in_use(ctx, video, force, nullptr, nullptr);
}

pj_status_t update_voip_params_in_use(ko_call_ctx* ctx, bool video, bool force, bool* recreate_audio,
                                      bool* recreate_video)
{
    if (!ctx)
        return pj_invalid_arg();
    const ko_media_type type = video ? kMediaTypeVideo : kMediaTypeAudio;
    if (type == ctx->voip_params_type && !force) {
        PJ_LOG(4, SENDER, "update_voip_params_in_use target settings %s already applied", media_type_name(type));
        return PJ_EEXISTS;
    }
    if (!ctx->media.transport) {
        PJ_LOG(1, SENDER, "update_voip_params_in_use, transport_p2p is not initialized");
        return PJ_EBUG;
    }
    const ko_voip_params* settings = voip_settings_store_get_active(ctx->voip_settings, video);
    if (!settings) {
        PJ_LOG(3, SENDER, "update_voip_params_in_use, target settings %s doesn't exist", media_type_name(type));
        return PJ_EIGNORED;
    }

    ko_voip_params& params = ctx->voip_params;
    if (!ctx->field_stats || settings->fs_config != params.fs_config)
        field_stats_manager_create(settings->fs_config, &ctx->field_stats);
    const previous_values before(params.media);
    const ko_transport_params tp = params.media.tp;
    params = *settings;
    // The peer's messages bring parameters too. What hides the own address from him, he can't switch off.
    params.media.tp.disable_p2p_transport |= tp.disable_p2p_transport;
    params.media.tp.forbid_p2p_for_non_contact |= tp.forbid_p2p_for_non_contact;
    clear_call_media_health_flags(ctx);

    configure_for_network(ctx);
    configure_process(params);
    pjmedia_voip_capabilities_set_voip_params_from_capability(ctx, &params);
    pjmedia_voip_capabilities_reset_voip_params_if_no_capability(ctx, &params);
    override_voip_params_based_on_participant_count(ctx, video);
    choose_bandwidth_estimators(params.media.bwe, video);
    disable_fast_reports(params.media);
    adjust_initial_video_bitrate(params.media.vid_rc);

    ko_call_participant* self = ctx->group_call ? ctx->group_call->self : nullptr;
    if (!self)
        return pj_invalid_arg(PJ_EBUG);

    choose_address_family(ctx);
    configure_transport(ctx, *settings, video);
    apply_delay_based_bwe_trials(params.media.bwe);
    apply_user_choices(ctx, video);
    configure_rate_controls(ctx, self);
    if (const pj_status_t status = restrict_audio_rates(ctx); status != PJ_SUCCESS)
        return status;

    PJ_LOG(4, SENDER, "switch voip params from %s to %s, force=%d", media_type_name(ctx->voip_params_type),
           media_type_name(type), force);
    ctx->voip_params_type = type;
    voip_params_dump("Configured voip params", params);

    restrict_video_codecs(ctx);
    for (ko_call_participant* participant : ko_participants(ctx->group_call)) {
        update_video_streams(ctx, *participant->media);
        update_audio_stream(ctx, *participant->media);
    }
    update_call_media(ctx, self);
    if (video)
        configure_video_ports(params, self);

    if (recreate_audio && streams_differ(AUDIO_STREAM_VALUES, before.audio_streams, params.media, "audio"))
        *recreate_audio = true;
    if (recreate_video && video) {
        if (streams_differ(VIDEO_STREAM_VALUES, before.video_streams, params.media, "video") ||
            (params.recreate_vid_stream_for_downgraded_call && call_is_group_with_two_connected(ctx)))
            *recreate_video = true;
    }

    note_group_media_changes(ctx, before);
    move_test_bucket(ctx);
    return PJ_SUCCESS;
}
