/// What a group call through the server needs beside its streams: a session with the server, estimators of both ways,
/// and who shares the bandwidth out.

#include <pjmedia/media_pipeline.h>

#include <algorithm>

#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/thread.h>
#include <pjmedia/bwe.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/call_transports.h>
#include <pjmedia/event.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/media_api.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/receive_estimators.h>
#include <pjmedia/sender_estimators.h>
#include <pjmedia/transport_p2p.h>

#include "bitrate_controller.h"
#include "downlink_settings.h"
#include "stream_scheduling.h"

namespace {

constexpr char SENDER[] = "ko_media_pipeline";

/// What probing of the relay found before the media began, in bits per second; 0: nothing.
struct probed_bitrates {
    uint32_t uplink = 0;
    uint32_t downlink = 0;
};

// Gives zeros when there is no prober or it is switched off, so callers can't tell that from a
// probe that found nothing. What was sent counts for the uplink, what was received for the
// downlink.
probed_bitrates get_probed_bitrates(transport_p2p* transport)
{
    ko_one_side_bwe* bwe = ko_transport_get_one_side_bwe(transport);
    if (!bwe || !ko_transport_is_one_side_bwe_enabled(transport))
        return {};
    const ko_one_side_bwe_stats stats = ko_one_side_bwe_get_stats(bwe);
    return {stats.tx_bitrate, stats.rx_bitrate};
}

// ---- who shares the bandwidth out ----

pj_status_t create_controller(ko_system_context* context, call_media_state* media)
{
    // The controller has to exist before the subscription, which takes it as the callback's data.
    if (const pj_status_t status =
            ko_trov_sfu_bitrate_controller_create(ko_system_context_get_call_pool(context), &media->sfu_controller))
        return status;
    // The counter goes along with the subscription so that end_sfu() can wait until no callback is
    // using the controller any more.
    return pjmedia_event_subscribe_with_flag(nullptr, bandwidth_allocated_cb, context->call_ctx, media->sfu_controller,
                                             &media->sfu_controller->running_callbacks);
}

// May run again in the same call: an existing controller is kept, without a second subscription,
// and just gets the current parameters.
pj_status_t init_sfu_rate_control(ko_system_context* context, call_media_state* media, const ko_media_params& params)
{
    if (media->sfu_controller)
        PJ_LOG(3, SENDER, "SFU rate control has been initialized already");
    else if (const pj_status_t status = create_controller(context, media))
        return status;
    ko_trov_sfu_bitrate_controller* controller = media->sfu_controller;
    // The probed rate is 0 when nothing was found, and is passed on like that.
    ko_trov_sfu_bitrate_controller_update_params(controller, params, get_probed_bitrates(media->transport).downlink);
    // A controller that already has a logger keeps it, so a repeated call doesn't set it twice.
    if (params.enable_client_ts_logger && media->ts_logger && !controller->ts_logger)
        ko_trov_sfu_bitrate_controller_set_ts_logger(controller, media->ts_logger);
    PJ_LOG(3, SENDER, "SFU bitrate controller is successfully initialized and updated");
    return PJ_SUCCESS;
}

// ---- estimators ----

pj_status_t create_downlink_bwe(const call_media_state& media, ko_trov_mcs* session, ko_trov_estimators* all)
{
    // A reference, not a copy: the estimator gets the address of the controller's own parameters,
    // which evaluate_downlink_rules() rewrites in place. The controller must therefore exist
    // before this estimator and stay while it is used.
    const ko_vid_rc_params& params = media.sfu_controller->downlink->params;
    return ko_trov_sfu_sender_bwe_create(ko_trov_mcs_get_pool(session), &params,
                                         static_cast<uint32_t>(params.init_bitrate), &all->downlink);
}

// Picks where the estimator starts and what it goes by, each with a fallback, and opens its log
// file if time series are wanted.
pj_status_t create_uplink_bwe(ko_system_context* context, const ko_media_params& params, ko_trov_mcs* session,
                              ko_trov_estimators* all)
{
    const call_media_state* media = ko_system_context_get_call_media(context);
    const participant_media* self = group_call_self_media(ko_system_context_get_group_call(context));
    // The parameters of the first own video stream come first. If there is no self yet, or its
    // slot has none, the shared video parameters serve instead.
    const ko_vid_rc_params* rules = self ? self->vid_stream_slot[0].rc_params : nullptr;
    const uint32_t probed = get_probed_bitrates(media->transport).uplink;
    // A probed rate wins over the configured one: 800000 found by probing is used as it is, while
    // 0 leads to uplink_init_target_bitrate.
    const uint32_t bitrate = probed ? probed : params.sfu.mcs_params.uplink_init_target_bitrate;
    if (const pj_status_t status = ko_trov_sfu_sender_bwe_create(ko_trov_mcs_get_pool(session),
                                                                 rules ? rules : &params.vid_rc, bitrate, &all->uplink))
        return status;
    if (params.ko_log_time_series) {
        const ko_call_info_view call = call_info_of(context);
        tfrc_open_log_file(all->uplink, call.log_directory);
    }
    return PJ_SUCCESS;
}

constexpr uint32_t AUDIO_CLOCK_RATE = 16'000;
constexpr uint32_t VIDEO_CLOCK_RATE = 90'000;

uint32_t get_least_audio_bitrate(const ko_media_params& params)
{
    // Zero and negative settings both mean the default. Testing before the cast matters, as a
    // negative number would become a huge unsigned one.
    return params.encode.min_bitrate > 0 ? static_cast<uint32_t>(params.encode.min_bitrate) : 6000;
}

// A failure is logged and not returned: the receiving estimator then works without an audio
// stream.
void attach_audio(const ko_media_params& params, ko_trov_estimators* all)
{
    all->audio = bwe_attach_stream(all->receive, AUDIO_CLOCK_RATE, true);
    if (!all->audio) {
        PJ_LOG(1, SENDER, "Error creating bwe stream for audio");
        return;
    }
    // An upper bound that isn't positive is replaced by 150000 bps.
    all->max_audio = params.rc.max_bwe > 0 ? static_cast<uint32_t>(params.rc.max_bwe) : 150'000;
    bwe_stream_configure_bitrates(all->audio, get_least_audio_bitrate(params), all->max_audio);
    // Comes after the bounds are configured; 0 means that no starting rate is set here.
    if (const uint32_t bitrate = params.sfu.mcs_params.downlink_init_rbwe_bitrate)
        bwe_stream_set_bitrate(all->audio, bitrate);
}

// Unlike for audio, the bounds are taken as configured, without defaults. If attaching fails,
// all->video stays null, and a later pass through create_receive_bwe() tries again.
void attach_video(const ko_media_params& params, ko_trov_estimators* all)
{
    all->video = bwe_attach_stream(all->receive, VIDEO_CLOCK_RATE, false);
    if (!all->video) {
        PJ_LOG(1, SENDER, "Error creating bwe stream for video");
        return;
    }
    all->max_video = static_cast<uint32_t>(params.vid_rc.max_bwe);
    bwe_stream_configure_bitrates(all->video, static_cast<uint32_t>(params.vid_rc.min_bwe), all->max_video);
}

/// Also for a call whose pictures begin later.
pj_status_t create_receive_bwe(ko_system_context* context, const ko_media_params& params, ko_trov_mcs* session,
                               ko_trov_estimators* all)
{
    const bool is_video_call = ko_system_context_is_video_call(context);
    if (!all->receive) {
        // The floor of the whole estimator is the sum of the floors of its streams. With the audio
        // default of 6000 and a video minimum of 30000 it is 36000 in a video call and 6000 in an
        // audio call.
        const uint32_t least =
            get_least_audio_bitrate(params) + (is_video_call ? static_cast<uint32_t>(params.vid_rc.min_bwe) : 0);
        all->receive = webrtc_bwe_local_create(ko_trov_mcs_get_pool(session), least, params.bwe);
        if (!all->receive) {
            PJ_LOG(1, SENDER, "Error creating receiver bwe");
            return PJ_ENOMEM;
        }
        attach_audio(params, all);
    }
    // Stands outside the block above, so that an estimator made during an audio call still gets
    // its video stream when this runs again after the call has turned to video.
    if (is_video_call && !all->video)
        attach_video(params, all);
    return PJ_SUCCESS;
}

/// Makes what is missing.
pj_status_t init_sfu_bwe(ko_system_context* context, const ko_media_params& params, ko_trov_mcs* session)
{
    // Kept unchanged to tell at the end which estimators this pass has made.
    const ko_trov_estimators former = ko_trov_mcs_get_estimators(session);
    ko_trov_estimators all = former;
    pj_status_t status = PJ_SUCCESS;
    if (!all.downlink)
        status = create_downlink_bwe(media_of(context), session, &all);
    // Each step is skipped once an earlier one has failed, and the first error is the one
    // returned.
    if (status == PJ_SUCCESS && !all.uplink)
        status = create_uplink_bwe(context, params, session, &all);
    if (status == PJ_SUCCESS)
        status = create_receive_bwe(context, params, session, &all);
    // Stored even after a failure: the session then knows the estimators that were made, and the
    // next pass creates just the rest.
    ko_trov_mcs_set_estimators(session, all);
    if (status != PJ_SUCCESS)
        return status;
    // The link's bandwidth is taken from an estimator only if that is new, so a repeated call
    // doesn't do this again for one that was already running. The flag is false for the downlink
    // and true for the uplink.
    if (!former.downlink)
        ko_trov_mcs_update_self_link_bw_by_bandwidth_estimator(session, false);
    if (!former.uplink)
        ko_trov_mcs_update_self_link_bw_by_bandwidth_estimator(session, true);
    PJ_LOG(3, SENDER, "SFU bandwidth estimator is successfully initialized");
    return PJ_SUCCESS;
}

// The order matters: the transport makes the session, the session gets its configuration, then
// comes the controller, and the estimators last, because the one of the downlink reads the
// controller's parameters. An error ends it at once, and what was set up before stays.
pj_status_t init_server_side(ko_system_context* context, call_media_state* media)
{
    const ko_media_params& params = params_of(context);
    if (const pj_status_t status = ko_transport_create_trov_mcs(media->transport)) {
        PJ_LOG(1, SENDER, "SFU media control session failed to initialize");
        return status;
    }
    ko_trov_mcs* session = ko_transport_get_trov_mcs(media->transport);
    if (!session)
        return PJ_EBUG;
    ko_trov_mcs_set_config(session, params.sfu.mcs_params);
    if (const pj_status_t status = init_sfu_rate_control(context, media, params)) {
        PJ_LOG(1, SENDER, "SFU bitrate controller failed to initialize");
        return status;
    }
    if (const pj_status_t status = init_sfu_bwe(context, params, session)) {
        PJ_LOG(1, SENDER, "SFU bandwidth estimator failed to initialize");
        return status;
    }
    return PJ_SUCCESS;
}

}  // namespace

// Needs the call's media and their transport, else PJ_EBUG. With the server switched off it still
// succeeds.
pj_status_t ko_media_pipeline_init_sfu(ko_system_context* context)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    if (!media || !media->transport)
        return pj_invalid_arg(PJ_EBUG);
    if (params_of(context).sfu.enable_trov_sfu)
        if (const pj_status_t status = init_server_side(context, media))
            return status;
    // Looked up again because the block above may have been skipped; without a session, or without
    // a valid self, there is no network information to hand over.
    ko_trov_mcs* session = ko_transport_get_trov_mcs(media->transport);
    const ko_participant_snapshot self = group_call_snapshot_self(ko_system_context_get_group_call(context));
    if (session && self.valid)
        ko_trov_mcs_update_self_network_info(session, self);
    return PJ_SUCCESS;
}

namespace {

/// Wants the engine's mutexes free: a media event that it waits for takes them.
void end_sfu(ko_trov_sfu_bitrate_controller* controller)
{
    if (!controller)
        return;
    // Unsubscribing comes first so that no new callback begins; the loop then waits for those
    // under way. The other way round, one could start right after the counter was seen at 0.
    pjmedia_event_unsubscribe(nullptr, bandwidth_allocated_cb, nullptr, controller);
    while (controller->running_callbacks > 0)
        pj_thread_sleep(1);
}

}  // namespace

// Stops the media, then detaches the controller from events, and destroys the transports last.
void end_call_transports(ko_system_context* context)
{
    const call_media_state* media = ko_system_context_get_call_media(context);
    if (media->transport) {
        // An error is logged and the teardown goes on.
        if (const pj_status_t status = stop_transport_media(context))
            PJ_LOG(1, SENDER, "end_call_no_msg_internal failed to stop transport media: %d", status);
        // Lives to the end of this block and so covers the wait in end_sfu(). With the mutexes
        // held, a callback that needs one of them couldn't finish and the wait wouldn't end.
        const ko_engine_mutexes_release released;
        end_sfu(media->sfu_controller);
    }
    destroy_call_transports(context);
}

// Flushes what was gathered before the controller's logger events are deregistered. A call without
// a controller just gets the flush.
void end_ts_log(ko_system_context* context)
{
    flush_ts_logger(context);
    if (ko_trov_sfu_bitrate_controller* controller = media_of(context).sfu_controller)
        ko_trov_sfu_bitrate_controller_deregister_ts_logger_events(controller);
}
