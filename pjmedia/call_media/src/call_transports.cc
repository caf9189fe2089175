/// Builds the transports that the streams of a call share, and takes them apart.

#include <pjmedia/call_transports.h>

#include <utility>

#include <ko/system_context.h>
#include <ko/voip_params.h>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pjlib-util/wipe.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/event.h>
#include <pjmedia/media_workers.h>
#include <pjmedia/rtcp_registrar.h>
#include <pjmedia/traffic_shaper.h>
#include <pjmedia/transport_feedback_util.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/transport_splitter.h>
#include <pjmedia/transport_srtp.h>
#include <pjmedia/vid_stream.h>

namespace {

constexpr char SENDER[] = "ko_call_media";
constexpr char SIGNALING_SENDER[] = "ko_call_signaling";

// ---- the traffic shaper ----

/// Runs on the shaper's thread: packets were given up, and only a key frame makes the pictures whole again.
pj_status_t traffic_shaper_event_cb(const pjmedia_event* event, void* user_data)
{
    if (event->type != PJMEDIA_EVENT_KEYFRAME_REQUESTED)
        return PJ_SUCCESS;
    PJ_LOG(4, SENDER, "Got key frame request from traffic shaper");
    ko_system_context context{static_cast<ko_call_ctx*>(user_data)};
    const ko_stream_mutex_guard lock;
    if (ko_system_context_is_call_ending(&context) || event->publisher != media_of(&context).traffic_shaper)
        return PJ_SUCCESS;
    if (pjmedia_vid_stream* stream = ko_system_context_get_self_video_stream(&context))
        pjmedia_vid_stream_send_keyframe(stream, PJMEDIA_VID_KEY_FRAME_GENERAL);
    else
        PJ_LOG(4, SENDER, "Got key frame request with no video stream");
    return PJ_SUCCESS;
}

/// A call can do without one.
void ensure_traffic_shaper(ko_system_context* context)
{
    call_media_state& media = media_of(context);
    const ko_traffic_shaper_params& params = params_of(context).traffic_shaper;
    if (media.traffic_shaper || !params.enable)
        return;
    const ko_traffic_shaper_mode mode = params.use_webrtc_pacer ? KO_TRAFFIC_SHAPER_PACER : KO_TRAFFIC_SHAPER_BUCKET;
    if (const pj_status_t status =
            ko_traffic_shaper_create(mode, params, ko_system_context_get_call_pool(context), &media.traffic_shaper)) {
        PJ_LOG(4, SENDER, "ko_traffic_shaper_create error %d", status);
        media.traffic_shaper = nullptr;
        return;
    }
    ko_transport_set_traffic_shaper(media.transport, media.traffic_shaper);
    pjmedia_event_subscribe(nullptr, traffic_shaper_event_cb, context->call_ctx, media.traffic_shaper);
}

// ---- above the network transport ----

pj_status_t create_srtp_transport(ko_system_context* context, pjmedia_transport** out)
{
    const call_media_state& media = media_of(context);
    // The network transport outlives it: it is there before, and may begin anew afterwards.
    pjmedia_srtp_setting setting;
    setting.close_member = false;
    const ko_media_params& params = params_of(context);
    if (const pj_status_t status =
            pjmedia_transport_srtp_create(ko_global_media_context_get_endpt(), ko_transport_p2p_base(media.transport),
                                          &setting, params.transport_srtp, out, context)) {
        PJ_LOG(1, SENDER, "pjmedia_transport_srtp_create failed, status: %d", status);
        return status;
    }
    PJ_LOG(4, SENDER, "transport_srtp_create done, crypto suite: '%s'", PJMEDIA_SRTP_SUITE_32.data());
    if (media.ts_logger)
        pjmedia_transport_srtp_set_ts_logger(*out, media.ts_logger);
    const pj_status_t status = pjmedia_transport_srtp_start(*out, {});
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "pjmedia_transport_srtp_start failed: %d", status);
    return status;
}

pj_status_t create_splitter(ko_system_context* context, pjmedia_transport* member, pjmedia_transport** out)
{
    const pj_status_t status =
        pjmedia_transport_splitter_create(ko_global_media_context_get_endpt(), "a/v splitter", member, true,
                                          media_of(context).traffic_shaper, params_of(context).transport_splitter, out);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "pjmedia_transport_splitter_create failed, status: %d", status);
    return status;
}

// ---- the end ----

/// The highest transport takes those below along, but for the network transport.
struct transport_chain {
    pjmedia_transport* top = nullptr;
    const char* name = "";        ///< as the log has it while all is well
    const char* short_name = "";  ///< and in its messages of failures
};

transport_chain find_chain(const call_media_state& media)
{
    if (media.transport_splitter)
        return {media.transport_splitter, "splitter", "splitter"};
    if (media.transport_srtp)
        return {media.transport_srtp, "SRTP", "srtp"};
    if (media.transport)
        return {ko_transport_p2p_base(media.transport), "P2P", "p2p"};
    return {};
}

/// Does something that waits for threads of the transport and of its sockets. They may be waiting for the engine's
/// mutexes, which are given up meanwhile.
template <class Step>
pj_status_t wait_for_transport(call_media_state* media, Step step)
{
    media->transport_stops++;
    const pj_status_t status = [&] {
        const ko_stream_mutex_release stream_released;
        const ko_engine_mutexes_release api_released;
        return step();
    }();
    media->transport_stops--;
    return status;
}

pj_status_t stop_and_destroy(const transport_chain& chain, transport_p2p* transport)
{
    PJ_LOG(4, SIGNALING_SENDER, "stop_transport_media: Stopping %s transport", chain.name);
    if (const pj_status_t status = pjmedia_transport_call(chain.top, &pjmedia_transport_op::media_stop))
        PJ_LOG(1, SIGNALING_SENDER, "stop_transport_media failed to stop %s transport: %d", chain.short_name, status);
    PJ_LOG(4, SIGNALING_SENDER, "Sending relay unbinds");
    if (const pj_status_t status = ko_transport_unbind_relays(transport))
        PJ_LOG(1, SIGNALING_SENDER, "stop_transport_media failed to unbind relays: %d", status);
    PJ_LOG(4, SIGNALING_SENDER, "Destroying %s transport", chain.name);
    pj_status_t status = pjmedia_transport_call(chain.top, &pjmedia_transport_op::destroy);
    pjmedia_transport* network = ko_transport_p2p_base(transport);
    if (chain.top != network) {
        const pj_status_t network_status = pjmedia_transport_call(network, &pjmedia_transport_op::destroy);
        status = status == PJ_SUCCESS ? network_status : status;
    }
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SIGNALING_SENDER, "stop_transport_media failed to close %s transport: %d", chain.short_name, status);
    return status;
}

pj_status_t destroy_traffic_shaper(call_media_state* media)
{
    ko_traffic_shaper* shaper = std::exchange(media->traffic_shaper, nullptr);
    if (!shaper)
        return PJ_SUCCESS;
    PJ_LOG(4, SENDER, "destroying traffic shaper");
    pjmedia_event_unsubscribe(nullptr, traffic_shaper_event_cb, nullptr, shaper);
    return ko_traffic_shaper_destroy(shaper);
}

}  // namespace

pj_status_t start_call_transport(ko_system_context* context)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    if (!media->transport)
        return PJ_EINVALIDOP;
    media->is_transport_started = true;  // after a failure the next restart tries it again
    return pjmedia_transport_call(ko_transport_p2p_base(media->transport), &pjmedia_transport_op::media_start);
}

void reset_call_transport(ko_system_context* context)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    wait_for_transport(media, [transport = ko_transport_p2p_base(media->transport)] {
        pjmedia_transport_call(transport, &pjmedia_transport_op::media_stop);
        return pjmedia_transport_call(transport, &pjmedia_transport_op::destroy);
    });
}

pj_status_t prepare_call_transport(ko_system_context* context)
{
    call_media_state& media = media_of(context);
    if (media.transport_top)
        return PJ_SUCCESS;
    if (!media.transport)
        return pj_invalid_arg(PJ_EBUG);
    PJ_LOG(4, SENDER, "prepare_call_transport Enter");
    ensure_traffic_shaper(context);
    pjmedia_transport* srtp = nullptr;
    pjmedia_transport* splitter = nullptr;
    pj_status_t status = create_srtp_transport(context, &srtp);
    if (status == PJ_SUCCESS)
        status = create_splitter(context, srtp, &splitter);
    if (status != PJ_SUCCESS) {
        // Streams must never reach the network without SRTP: the next start builds all of it again.
        if (srtp)
            pjmedia_transport_call(srtp, &pjmedia_transport_op::destroy);
        return status;
    }
    media.transport_srtp = srtp;
    media.transport_splitter = media.transport_top = splitter;
    PJ_LOG(4, SENDER, "prepare_call_transport Exit");
    return PJ_SUCCESS;
}

pj_status_t stop_transport_media(ko_system_context* context)
{
    call_media_state& media = media_of(context);
    const media_workers_pause pause(context);
    if (params_of(context).sfu.enable_hbh_srtp_detach)
        detach_hbh_srtp_from_transport(media.transport_top, &media.hbh_relay);

    const transport_chain chain = find_chain(media);
    if (!chain.top)
        return PJ_SUCCESS;
    media.transport_splitter = media.transport_srtp = media.transport_top = nullptr;
    media.is_relay_connected = media.is_transport_started = false;
    return wait_for_transport(&media, [&] { return stop_and_destroy(chain, media.transport); });
}

void destroy_call_transports(ko_system_context* context)
{
    call_media_state& media = media_of(context);
    if (transport_p2p* transport = std::exchange(media.transport, nullptr)) {
        PJ_LOG(4, SIGNALING_SENDER, "Destroying P2P transport");
        // It waits for threads whose events want the engine's mutexes.
        const ko_engine_mutexes_release released;
        ko_transport_p2p_destroy(transport);
    }
    destroy_traffic_shaper(&media);
    tfb_destroy(&media.tfb_received, &media.tfb_sent);
    hbh_srtp_relay_cleanup(&media.hbh_relay);
    pj_wipe(&media.hbh_keys, sizeof media.hbh_keys);
    pjmedia_rtcp_registrar_destroy();
}
