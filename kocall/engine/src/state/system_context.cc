/// What media code may ask the call engine.

#include <ko/system_context.h>

#include <ko/call_ctx.h>
#include <ko/call_events.h>
#include <ko/mutex.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_network.h>
#include <pjmedia/call_pictures.h>
#include <pjmedia/participant_media.h>

#include "records/participant_devices.h"
#include "records/video_codecs.h"
#include "signaling/message_makers.h"
#include "state/call_outcome.h"
#include "state/call_terms.h"
#include "state/call_times.h"
#include "state/engine_state.h"
#include "state/group_call.h"

namespace {

// Answers what media code asks about the call and passes its requests on to the engine. Functions
// that take a context find the call through ko_system_context_get_call_ctx and fall back to a
// neutral value or an error without one. The later ones take no context and reach the one call of
// the process through ko_call_engine(); those that look at its media hold the stream mutex
// meanwhile. Setup errors and the call info view are guarded by call_info_mutex instead.
// ko_call_watch lets a caller notice in the middle of its work that the call is over.
constexpr char SENDER[] = "ko_call";
constexpr size_t SHORTEST_ADDRESS_BUFFER = 32;

}  // namespace

// ---- the call ----

ko_call_watch::ko_call_watch(const ko_call_ctx* ctx) : ctx_(ctx), pool_(ctx->pool), id_(ctx->identities.random_id) {}

bool ko_call_watch::is_over() const
{
    // A context that already serves another call may have is_ending unset again, so the pool and
    // the random id noted at construction are compared too. The watch keeps only a pointer, so the
    // context object has to outlive it.
    return ctx_->is_ending || ctx_->pool != pool_ || id_ != ctx_->identities.random_id;
}

ko_call_ctx* ko_system_context_get_call_ctx(ko_system_context* context)
{
    // The functions below that take a context rely on this check and only have to handle null.
    if (!context || !context->call_ctx) {
        pj_invalid_arg();
        return nullptr;
    }
    return context->call_ctx;
}

call_media_state* ko_system_context_get_call_media(ko_system_context* context)
{
    ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    return ctx ? &ctx->media : nullptr;
}

ko_voip_params* ko_system_context_get_voip_params(ko_system_context* context)
{
    ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    return ctx ? ctx->voip_params.get() : nullptr;
}

pj_pool_t* ko_system_context_get_call_pool(ko_system_context* context)
{
    const ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    return ctx ? ctx->pool : nullptr;
}

ko_group_call* ko_system_context_get_group_call(ko_system_context* context)
{
    const ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    return ctx ? ctx->group_call : nullptr;
}

pjmedia_stream* ko_system_context_get_self_audio_stream(ko_system_context* context)
{
    const ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    return ctx ? call_get_self_audio_stream(ctx) : nullptr;
}

pjmedia_vid_stream* ko_system_context_get_self_video_stream(ko_system_context* context)
{
    const ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    return ctx ? call_get_self_video_stream(ctx) : nullptr;
}

ko_network_medium ko_system_context_get_network_medium(ko_system_context* context)
{
    const ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    // Without a call the network counts as cellular.
    return ctx ? get_network_medium_of_interface(ctx) : kNetworkMediumCellular;
}

uint32_t ko_system_context_get_call_duration(ko_system_context* context)
{
    const ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    // Before the call is active, and after, the duration is 0 rather than an error.
    return ctx && ctx->state == kCallStateCallActive ? get_call_duration_ms(ctx) : 0;
}

bool ko_system_context_is_call_ending(ko_system_context* context)
{
    const ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    // No call at all isn't an ending one, so the answer is false.
    return ctx && ctx->is_ending;
}

bool ko_system_context_is_video_call(ko_system_context* context)
{
    const ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    return ctx && ctx->video.is_enabled;
}

ko_call_setup_error_type ko_system_context_get_setup_error_type(ko_system_context* context)
{
    const ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    // The setter takes the same mutex, so a read never meets a write in progress.
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    return ctx ? ctx->outcome.setup_error : KO_SETUP_ERROR_NONE;
}

void ko_system_context_set_setup_error_type(ko_system_context* context, ko_call_setup_error_type type)
{
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    if (ko_call_ctx* ctx = ko_system_context_get_call_ctx(context))
        ctx->outcome.setup_error = type;
}

pj_status_t ko_system_context_get_call_info(ko_system_context* context, ko_call_info_view* view)
{
    *view = {};
    const ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    // The view was emptied before this, so a caller that ignores the error finds no values of an
    // earlier call.
    if (!ctx)
        return PJ_EBUG;

    const ko_app_settings& settings = ctx->app_settings;
    // Held until the whole view is filled, so that fields changed under this mutex belong to the
    // same moment.
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    *view = {
        .self_jid_text = ctx->identities.self_jid_text,
        .peer_jid_text = ctx->identities.peer_jid_text,
        .log_directory = settings.media_log_directory,
        .history = ctx->media.histories.calls,

        .is_active = ctx->state == kCallStateCallActive,
        .is_idle = ctx->state == kCallStateNone,
        .is_caller = ctx->is_caller,
        .is_accepted = ctx->signaling.is_accept_sent || is_call_connected_state(ctx->state),
        .is_group_call = ctx->group.is_group_call,
        .is_group_call_created_on_server = ctx->group.is_created_on_server,
        .had_video_segment = ctx->video.had_segment,
        .is_first_segment = ctx->group.is_first_segment,
        .max_connected = ctx->group.max_connected,
        .network_changes = ctx->network.changes,

        .call_start = ctx->times.call_start,
        .active_since = ctx->times.active,
        .last_active_start = ctx->times.last_active_start,
        .last_key_update = ctx->key.last_update,
        .key_length = ctx->key.length,

        .peer_platform = ctx->peer.platform,
        .device_class = ctx->identities.device_class,
        .peer_device_class = ctx->peer.device_class,
        .is_in_pip = ctx->pip.is_on,
        .pip_since = ctx->pip.since,

        .audio_route = ctx->audio.route,
        .audio_rates = ctx->audio.rates,

        .option_bits = settings.option_bits,
        .enable_vqm = settings.enable_vqm,
        .can_share_screen = app_settings_screen_share_supported(settings),
        .fixed_render_scale = settings.fixed_render_scale,
        .scale_by_orientation = settings.scale_by_orientation,
        .lock_orientation = settings.lock_orientation,
        .follow_peer_orientation = settings.follow_peer_orientation,
        .allow_vp8_fallback = settings.allow_vp8_fallback,
    };
    return PJ_SUCCESS;
}

// ---- what media code asks the engine to do ----

namespace {

/// KO_EVENT_UNDEFINED for an unknown code.
ko_call_event_id event_of(ko_media_event_code code)
{
    // Each entry of media_events.def becomes one case, so a new event needs only a line there. Two
    // entries with the same constant wouldn't compile. There is no default; codes without an entry
    // leave the switch and reach the return below.
    switch (code) {
#define KO_MEDIA_EVENT(value, constant, event) \
    case constant:                             \
        return event;
#include <ko/media_events.def>
#undef KO_MEDIA_EVENT
    }
    return KO_EVENT_UNDEFINED;
}

}  // namespace

pj_status_t ko_system_context_post_media_event(ko_system_context* context, ko_media_event_code code, const void* data)
{
    // Looked up before the context, so an unknown code is an invalid argument even when there is
    // no call.
    const ko_call_event_id event = event_of(code);
    if (event == KO_EVENT_UNDEFINED)
        return pj_invalid_arg();
    ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    if (!ctx)
        return PJ_EINVAL;

    // With this setting four failures become a fatal event or a setup error, and `data` isn't
    // passed on. Other codes, and these four without the setting, are raised as ordinary events
    // below.
    if (ctx->app_settings.report_setup_errors) {
        switch (code) {
            case KO_MEDIA_VIDEO_STREAM_CREATE_ERROR:
                send_call_fatal_event(ctx, kCallFatalVideoStreamFailed);
                return PJ_SUCCESS;
            case KO_MEDIA_STREAM_START_ERROR:
                send_call_setup_error(ctx, KO_SETUP_ERROR_START_MEDIA_STREAM_FAILED);
                return PJ_SUCCESS;
            case KO_MEDIA_STREAM_ERROR:
                send_call_setup_error(ctx, KO_SETUP_ERROR_INIT_MEDIA_STREAM_FAILED);
                return PJ_SUCCESS;
            case KO_MEDIA_SOUND_PORT_CREATE_FAILED:
                send_call_setup_error(ctx, KO_SETUP_ERROR_SOUND_PORT_CREATE_FAILED);
                return PJ_SUCCESS;
            default:
                break;
        }
    }
    ko_call_raise_event(ctx, event, data);
    return PJ_SUCCESS;
}

pj_status_t ko_system_context_generate_device_ssrc(ko_system_context* context,
                                                   const ko_participant_snapshot& participant)
{
    const ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    if (!ctx)
        return PJ_EINVAL;
    // The participant pointer of a snapshot is followed only after this test.
    if (!participant.valid)
        return pj_invalid_arg();
    return call_generate_device_ssrc(&participant.participant->device, ctx->identities.call_id);
}

pj_status_t ko_system_context_refresh_capture_orientation(ko_system_context* context)
{
    ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    return ctx ? refresh_capture_video_orientation(ctx) : PJ_EINVAL;
}

pj_status_t ko_system_context_send_mute_v2(ko_system_context* context, uint8_t state)
{
    ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    // Any state other than 0 means muted, so 2 is sent like 1.
    return ctx ? make_and_send_mute_v2_msg(ctx, state != 0) : PJ_EINVAL;
}

pj_status_t ko_system_context_send_flow_control(ko_system_context* context)
{
    ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    return ctx ? send_flow_control_msg(ctx) : PJ_EBUG;
}

pj_status_t ko_system_context_send_video_state(ko_system_context* context, ko_video_state state,
                                               ko_device_orientation orientation)
{
    ko_call_ctx* ctx = ko_system_context_get_call_ctx(context);
    if (!ctx)
        return PJ_EBUG;
    const pj_status_t status = make_and_send_video_state_msg(ctx, state, orientation);
    // Logged here and also returned, so the caller can still react.
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Error sending video state message: %d", status);
    return status;
}

// ---- questions about the one call of the process ----

namespace {

pj_status_t print_address(packet_way way, char* text, size_t size, int32_t media_kind, int32_t* type)
{
    // A buffer of 31 bytes is refused even if the address at hand would fit.
    if (!text || size < SHORTEST_ADDRESS_BUFFER || !type)
        return pj_invalid_arg();
    const ko_stream_mutex_guard lock;  // the call may end without the API mutex
    // Success here is what allows the context to be used below without a null check.
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    ko_mutex_assert_locked({ko_call_engine().api_mutex});
    const ko_call_ctx* ctx = ko_call_engine().ctx;
    if (ctx->state == kCallStateNone || !ctx->media.transport)
        return KO_ECALL_NOT_ACTIVE;
    const packet_route route = get_packet_route(ctx->media, way, media_kind != 0);
    *type = route.type;
    // Family 0 means that no address is known for this direction. The type has been written by
    // then, so it is set even when this error is returned.
    if (route.address.family == 0)
        return way == packet_way::SENT ? KO_ECALL_NO_MEDIA_SENT : KO_ECALL_NO_MEDIA_RECEIVED;
    // The flags are 0, so the text is the bare address without port or brackets.
    pj_sockaddr_print(&route.address, text, size, 0);
    return PJ_SUCCESS;
}

/// The peer of a call between two, or of a group call that two are left in.
const ko_call_participant* find_only_peer()
{
    // The engine's context is touched only once it is initialised. Callers hold the stream mutex
    // for as long as they use the participant.
    return ko_call_engine().is_initialised ? call_get_two_party_peer(ko_call_engine().ctx) : nullptr;
}

}  // namespace

pj_status_t ko_system_context_get_connected_elapsed_ms(uint32_t* msec)
{
    return ko_call_get_connected_elapsed_ms(msec);
}

pj_status_t ko_system_context_get_self_public_addr_str(char* text, size_t size, int32_t media_kind, int32_t* type)
{
    // The own address comes from the route of sent packets, the peer's from that of received ones.
    // Any media_kind other than 0 selects the same kind.
    return print_address(packet_way::SENT, text, size, media_kind, type);
}

pj_status_t ko_system_context_get_peer_public_addr_str(char* text, size_t size, int32_t media_kind, int32_t* type)
{
    return print_address(packet_way::RECEIVED, text, size, media_kind, type);
}

ko_screen_size ko_system_context_get_screen_size()
{
    return ko_call_engine().screen_size;
}

void ko_system_context_log_media_types(uint32_t codecs)
{
    char text[64] = {};
    // If the list can't be put into 64 bytes of text or fails otherwise, nothing is logged.
    if (vid_codec_list_to_text({.mask = codecs}, false, text, sizeof text) == PJ_SUCCESS)
        PJ_LOG(3, SENDER, "%s", text);
}

pj_status_t ko_system_context_video_quality_query(int32_t* state, const ko_video_quality_query* query)
{
    if (!state || !query)
        return pj_invalid_arg();
    const ko_stream_mutex_guard lock;
    const ko_call_participant* peer = find_only_peer();
    // Quality is judged for one peer only. Without a single peer the question isn't supported, and
    // `state` stays as it was.
    if (!peer)
        return PJ_ENOTSUP;
    *state = judge_peer_pictures(*peer->media, *query);
    return PJ_SUCCESS;
}

pj_status_t ko_system_context_get_video_encoder_value(int32_t* value)
{
    const ko_stream_mutex_guard lock;
    // Read under the lock, so that the context is still the current one when its encoder value is
    // taken.
    ko_call_ctx* ctx = ko_call_engine().ctx;
    return value && ctx ? get_format_bandwidth(&ctx->context, value) : PJ_EINVAL;
}

pj_status_t ko_system_context_video_quality_value(uint32_t half_seconds, uint32_t* msec)
{
    const ko_stream_mutex_guard lock;
    const ko_call_participant* peer = find_only_peer();
    // A missing output pointer and a missing single peer give the same error, before any media is
    // looked at.
    return msec && peer ? get_frozen_ms(*peer->media, half_seconds, msec) : PJ_EINVAL;
}

void ko_system_context_set_video_stream_value(int32_t event_id, double value)
{
    const ko_stream_mutex_guard lock;
    const ko_call_participant* peer = find_only_peer();
    // The peer is tested first: if there is one, the engine is initialised and its context can be
    // used. Events of calls without video aren't counted.
    if (peer && ko_call_engine().ctx->video.is_enabled)
        count_picture_event(*peer->media, event_id, value);
}
