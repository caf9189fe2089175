/// Puts parameters into use, and notes what they change.

#include <ko/voip_settings.h>

#include <algorithm>
#include <array>

#include <ko/call_ctx.h>
#include <ko/call_message.h>
#include <ko/capability.h>
#include <ko/field_stats_manager.h>
#include <ko/system_context.h>
#include <ko/voip_param_registry.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/media_pipeline.h>
#include <pjmedia/params_in_use.h>

#include "state/group_call.h"

namespace {

// Copies the stored parameters for audio or video into the record that the call uses, adjusts that
// copy to the call, and reports what has to be rebuilt. The old values are read out first, because
// the copy overwrites them; afterwards they are compared with the adjusted record to decide on new
// streams and to note changes of the SFU mode. Adjustments must follow the copy, and the type in
// use is only noted once take_params_in_use has succeeded.
constexpr char SENDER[] = "ko_voip_params_internal";

constexpr uint32_t DEFAULT_AUDIO_RATES = KO_AUDIO_RATE_8000 | KO_AUDIO_RATE_16000;

// ---- what changed ----

/// A value that streams take over only when they are made.
struct stream_value {
    const char* name;
    // Each getter returns int32_t, so that flags and numbers can be compared alike; a flag reads
    // as 0 or 1.
    int32_t (*get)(const ko_media_params&);
};

// The position in the table is also the position in the saved array, so both sides of a comparison
// must use the same table. An entry added here is saved and compared without further code.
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
    // Must be made before the record is overwritten. It copies the values and keeps no reference
    // to the parameters.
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
    // Stops at the first difference, so the log names one value even when several changed.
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
    // The mutex covers only the read of the flag; the record is written after its release.
    ko_system_context_lock_call_info_mutex();
    const bool is_hostile = ctx->network.is_hostile;
    ko_system_context_unlock_call_info_mutex();
    if (is_hostile) {
        PJ_LOG(3, SENDER, "Configuring for a hostile network");
        // The flag is only raised here, never lowered. The copy from the store brings the stored
        // value back, which is why this runs after it.
        ctx->voip_params->re.is_hostile_network = true;
    }
}

/// Small calls get all video that there is.
void override_voip_params_based_on_participant_count(ko_call_ctx* ctx, bool video)
{
    ko_voip_params& params = *ctx->voip_params;
    const uint32_t connected = group_call_connected_count(ctx->group_call);
    PJ_LOG(3, SENDER, "%s[%u]: %s mode, SFU is %s, rx_sub %s", __func__, connected, video ? "video" : "audio",
           params.media.sfu.enable_trov_sfu ? "requested" : "disabled",
           params.media.enable_rx_subscription ? "requested" : "disabled");
    // With a minimum of 4, three connected participants lose the subscription and four keep it. An
    // audio call is left as configured.
    if (video && params.media.enable_rx_subscription && connected < params.min_num_participants_to_enable_rx_sub) {
        PJ_LOG(3, SENDER, "%s[%u]: Overriding enable_rx_subscription to disabled", __func__, connected);
        params.media.enable_rx_subscription = false;
    }
}

void restrict_audio_rates(ko_call_ctx* ctx)
{
    // A mask of 0 would remove every rate, so the default replaces it first. If the call has 16000
    // and 48000 and the mask is 0, only 16000 remains. The call's rates are narrowed in place: a
    // later activation with a wider mask does not bring back what was removed here.
    uint32_t& rates = ctx->voip_params->audio_rate_mask;
    if (rates == 0)
        rates = DEFAULT_AUDIO_RATES;
    ctx->audio.rates &= rates;
}

params_in_use_terms terms_of(const ko_call_ctx* ctx, bool video)
{
    // The type that is being switched to decides which of the two network settings counts, not the
    // type still in use.
    const ko_app_settings& choices = ctx->app_settings;
    return {
        .is_for_video = video,
        .is_connected = is_call_connected_state(ctx->state),
        .prefers_ipv6 = choices.prefer_ipv6,
        .allows_alt_network = video ? choices.allow_alt_network_video : choices.allow_alt_network_audio,
    };
}

// ---- the call's own records ----

void note_group_media_changes(ko_call_ctx* ctx, const previous_values& before)
{
    ko_media_params& params = ctx->voip_params->media;
    const ko_sfu_params& sfu = params.sfu;
    // Stands before the early return, so it applies to the first segment too.
    if (sfu.enable_trov_sfu || ctx->media.sfu_mode)
        params.always_update_audio_stream = true;

    // The first segment has no earlier mode to change from, so no switch is noted for it.
    if (ctx->group.is_first_segment)
        return;
    ko_call_sfu_switches& switches = ctx->sfu_switches;
    // Changes of the SFU mode are counted, those of simulcast only marked: after switching on
    // twice, to_sfu has grown by 2, while to_simulcast is 1.
    if (sfu.enable_trov_sfu != before.sfu)
        (sfu.enable_trov_sfu ? switches.to_sfu : switches.from_sfu)++;
    if (sfu.enable_trov_sfu_simulcast != before.simulcast)
        (sfu.enable_trov_sfu_simulcast ? switches.to_simulcast : switches.from_simulcast) = 1;
    // Only the step from off to on resets the clock, and only when there is a controller.
    if (sfu.brc_params.use_server_bwa && !before.server_bwa && ctx->media.sfu_controller)
        ko_trov_sfu_bitrate_controller_reset_server_clock(ctx->media.sfu_controller);
}

void move_test_bucket(ko_call_ctx* ctx)
{
    // The old bucket is moved before the new one overwrites it; the other order would leave the
    // same name in both.
    pj_strncpy_status(ctx->previous_test_bucket, sizeof ctx->previous_test_bucket, ctx->test_bucket);
    pj_strncpy_status(ctx->test_bucket, sizeof ctx->test_bucket, ctx->voip_params->abtest_bucket);
    PJ_LOG(3, SENDER, "Update A/B Test Bucket [old/new]: %s/%s", ctx->previous_test_bucket, ctx->test_bucket);
}

}  // namespace

void clear_call_media_health_flags(ko_call_ctx* ctx)
{
    // All that is cleared below lives in ctx->voip_params, so a copy from the store can bring it
    // back. That is why update_voip_params_in_use calls this after copying.
    if (!(ctx->app_settings.option_bits & KO_APP_PAUSE_MEDIA_WORKERS))
        return;
    ctx->voip_params->enable_stop_endpt_polling_for_graceful_exit = false;
    ko_media_params& media = ctx->voip_params->media;
    media.tp.enable_endpt_event_for_graceful_exit = false;
    media.vid_rc.strm_param.enable_vid_strm_endpt_event_for_graceful_exit = false;
    media.transport_splitter.enable_tp_splitter_endpt_event_for_graceful_exit = false;
    media.transport_srtp.tp_srtp_endpt_event_waiting_timeout_msec = 0;
    media.aud_strm_endpt_event_waiting_timeout_msec = 0;
}

pj_status_t apply_voip_settings(ko_call_ctx* ctx, bool video, bool force)
{
    // Without the two flags the caller does not learn whether streams must be made anew, so this
    // suits callers that rebuild them anyway.
    return update_voip_params_in_use(ctx, video, force, nullptr, nullptr);
}

pj_status_t update_voip_params_in_use(ko_call_ctx* ctx, bool video, bool force, bool* recreate_audio,
                                      bool* recreate_video)
{
    if (!ctx)
        return pj_invalid_arg();
    const ko_media_type type = video ? kMediaTypeVideo : kMediaTypeAudio;
    // The checks from here to the lookup of the settings change nothing in the call: after
    // PJ_EEXISTS, PJ_EBUG or PJ_EIGNORED the old parameters are still in use.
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

    ko_voip_params& params = *ctx->voip_params;
    // Compared before the copy; afterwards both configurations would be equal and a change would
    // go unnoticed.
    if (!ctx->field_stats || settings->fs_config != params.fs_config)
        field_stats_manager_create(settings->fs_config, &ctx->field_stats);
    const previous_values before(params.media);
    const ko_transport_params tp = params.media.tp;
    // This also overwrites the adjustments of the previous activation, so all of them have to be
    // made again below.
    params = *settings;
    if (params.is_from_peer) {  // what hides the own address from him, he can't switch off
        // The OR can only add a restriction: on before and off in the peer's record gives on.
        params.media.tp.disable_p2p_transport |= tp.disable_p2p_transport;
        params.media.tp.forbid_p2p_for_non_contact |= tp.forbid_p2p_for_non_contact;
    }
    clear_call_media_health_flags(ctx);

    configure_for_network(ctx);
    pj_error_counter_enable(params.enable_voip_err_detector);
    pjmedia_voip_capabilities_set_voip_params_from_capability(ctx, &params);
    pjmedia_voip_capabilities_reset_voip_params_if_no_capability(ctx, &params);
    override_voip_params_based_on_participant_count(ctx, video);
    if (ctx->app_settings.low_data_usage)
        params.media.rc.low_data_usage = true;
    restrict_audio_rates(ctx);
    // On failure the record is already replaced, but voip_params_type keeps the old type, so a
    // repeated switch to the other type is not turned away as already applied.
    if (const pj_status_t status = take_params_in_use(&ctx->context, terms_of(ctx, video)))
        return status;

    PJ_LOG(4, SENDER, "switch voip params from %s to %s, force=%d", media_type_name(ctx->voip_params_type),
           media_type_name(type), force);
    ctx->voip_params_type = type;
    voip_params_dump("Configured voip params", params);

    // The flags are only ever set to true, so the caller has to clear them beforehand. Either
    // pointer may be null.
    if (recreate_audio && streams_differ(AUDIO_STREAM_VALUES, before.audio_streams, params.media, "audio"))
        *recreate_audio = true;
    if (recreate_video && video) {
        // With the downgrade parameter set and two connected in a group, the video stream is made
        // anew even if no value differs.
        if (streams_differ(VIDEO_STREAM_VALUES, before.video_streams, params.media, "video") ||
            (params.recreate_vid_stream_for_downgraded_call && call_is_group_with_two_connected(ctx)))
            *recreate_video = true;
    }

    note_group_media_changes(ctx, before);
    move_test_bucket(ctx);
    return PJ_SUCCESS;
}
