/// Starts the network path of a call anew, or over another network of the device.

#include "state/network_restart.h"

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_transports.h>
#include <pjmedia/media_pauses.h>
#include <pjmedia/media_workers.h>
#include <pjmedia/stream.h>
#include <pjmedia/traffic_shaper.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/vid_stream.h>

#include "signaling/message_makers.h"
#include "signaling/relays.h"
#include "signaling/transport_events.h"
#include "state/call_media.h"
#include "state/call_outcome.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/group_call.h"

namespace {

constexpr char SENDER[] = "ko_call";

pj_status_t check_call_state_active_internal(const ko_call_ctx* ctx)
{
    if (!is_call_ongoing(ctx))
        return KO_ECALL_NOT_ACTIVE;
    if (ctx->relays.relays.count == 0) {
        PJ_LOG(4, SENDER, "check_call_state_active_internal end relay info not received yet");
        return KO_ECALL_INVALID_STATE;
    }
    return PJ_SUCCESS;
}

// ---- the steps of a restart; under the stream mutex ----

/// Nobody sends while there is no way.
void pause_media(ko_call_ctx* ctx)
{
    pause_streams_for_participant(ctx->group_call, PJMEDIA_DIR_BOTH);
    pause_video_stream_for_participant(ctx->group_call, PJMEDIA_DIR_BOTH);
    if (ctx->media.traffic_shaper)
        ko_traffic_shaper_pause(ctx->media.traffic_shaper);
}

void resume_media(ko_call_ctx* ctx)
{
    if (ctx->media.traffic_shaper)
        ko_traffic_shaper_resume(ctx->media.traffic_shaper);
    resume_streams_for_participant(ctx->group_call, PJMEDIA_DIR_BOTH);
    resume_video_stream_for_participant(ctx->group_call, PJMEDIA_DIR_BOTH);
    update_stream_info_after_network_change(ctx);
}

/// Looks for relays and peers from the sockets that are made now.
pj_status_t find_new_paths(ko_call_ctx* ctx)
{
    const pj_status_t gathered = gather_host_candidates(ctx);
    if (!is_call_ongoing(ctx))
        return KO_ECALL_NOT_ACTIVE;
    // Without a network, too: the transport's thread tells when the call has been silent for too long.
    ko_transport_p2p_start_relay_binds(ctx->media.transport);
    if (gathered != PJ_SUCCESS)
        return gathered;
    if (ctx->state != kCallStateCallActive && !may_tell_addresses(ctx))
        return PJ_SUCCESS;  // they follow with the answer
    if (const pj_status_t status = make_and_send_transport_msg(ctx))
        PJ_LOG(1, SENDER, "send_local_transport_candidates failed: %d", status);
    return PJ_SUCCESS;
}

pj_status_t restart_transport(ko_call_ctx* ctx, const ko_call_watch& call)
{
    const bool had_media = ctx->media.is_transport_started;
    pause_media(ctx);
    PJ_LOG(4, SENDER, "Stopping transport_p2p...");
    reset_call_transport(&ctx->context);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;

    PJ_LOG(4, SENDER, "Restarting transport_p2p...");
    if (const pj_status_t status = find_new_paths(ctx))
        return status;
    if (const pj_status_t status = had_media ? start_call_transport(&ctx->context) : PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "transport_p2p start failed: %d", status);
        report_setup_failure(ctx, KO_SETUP_ERROR_P2P_TRANSPORT_START_FAILED, KO_EVENT_P2P_TRANSPORT_START_FAILED);
        return status;
    }
    PJ_LOG(4, SENDER, "Restart transport_p2p done.");
    resume_media(ctx);
    return PJ_SUCCESS;
}

// ---- how good the network is ----

struct network_condition {
    uint32_t jitter = 0;      ///< microseconds
    float loss = 0;           ///< share of lost packets
    uint32_t silence_ms = 0;  ///< since the last packet
};

network_condition measure_network(const ko_call_ctx* ctx)
{
    const bool is_unified = ctx->voip_params.media.media_control_stat.enable_migrated_unified_api;
    pjmedia_rtcp_stat stat;
    if (const pjmedia_vid_stream* video = call_get_self_video_stream(ctx))
        (is_unified ? ko_media_control_get_combined_vid_stat : pjmedia_vid_stream_get_rtcp_stat)(video, &stat);
    else if (const pjmedia_stream* audio = call_get_self_audio_stream(ctx))
        (is_unified ? ko_media_control_get_combined_aud_stat : pjmedia_stream_get_rtcp_stat)(audio, &stat);
    return {
        .jitter = static_cast<uint32_t>(stat.rx.jitter.total.last),
        .loss = static_cast<float>(stat.rx.fraction_lost) / 256,
        .silence_ms = stat.rx.last_packet.u64 != 0 ? ko_stopwatch_elapsed_ms(stat.rx.last_packet) : 0,
    };
}

/// A network was tested not long ago.
bool is_test_recent(const ko_call_ctx* ctx)
{
    const ko_stopwatch& last = ctx->network.last_alt_network_test;
    return ko_stopwatch_is_running(last) &&
           ko_stopwatch_elapsed_ms(last) < ctx->voip_params.media.tp.test_alt_net_interval_in_msec;
}

}  // namespace

pj_status_t restart_network_internal(ko_call_ctx* ctx)
{
    const ko_stream_mutex_guard lock;
    if (const pj_status_t status = check_call_state_active_internal(ctx))
        return status;
    const ko_call_watch call(ctx);
    const media_workers_pause pause(&ctx->context);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;

    if (!ko_addr_family_is_available(ctx->media.relay_address_family)) {
        PJ_LOG(4, SENDER, "current IP version not available on new network, trying to switch");
        switch_call_ip_version(ctx, false);
    }
    const pj_status_t status = ctx->media.transport ? restart_transport(ctx, call) : PJ_SUCCESS;
    if (status == PJ_SUCCESS && !call.is_over())
        ko_call_send_event(ctx, KO_EVENT_P2P_TRANSPORT_RESTART_SUCCESS, nullptr);
    PJ_LOG(4, SENDER, "restart_network_internal end");
    return call.is_over() ? KO_ECALL_NOT_ACTIVE : status;
}

pj_status_t ko_call_restart_network(ko_call_ctx* ctx)
{
    const ko_stream_mutex_guard lock;
    if (const pj_status_t status = check_call_state_active_internal(ctx))
        return status;
    if (!ctx->media.transport)
        return PJ_EINVAL;
    ko_transport_alt_network_reset_test(ctx->media.transport);
    return restart_network_internal(ctx);
}

void maybe_switch_to_alternative_network(ko_call_ctx* ctx, bool is_forced)
{
    const ko_stream_mutex_guard lock;
    transport_p2p* transport = ctx->media.transport;
    if (check_call_state_active_internal(ctx) != PJ_SUCCESS || !transport)
        return;
    if (is_forced)
        ko_transport_alt_network_set_state(transport, kAltNetworkIdle);
    if (is_test_recent(ctx))
        return;
    if (ko_transport_is_on_alt_network(transport)) {
        PJ_LOG(3, SENDER, "on non-default network, attempting to switch to the alternative network if available");
        ctx->network.last_alt_network_test = pj_now();
        ko_transport_alt_network_start_test(transport, false);
        return;
    }

    const ko_transport_params& limits = ctx->voip_params.media.tp;
    const network_condition now = measure_network(ctx);
    if (now.jitter <= limits.switch_network_jitter_threshold && now.loss <= limits.switch_network_plr_threshold &&
        now.silence_ms <= limits.elapsed_msec_since_last_rtp_threshold) {
        ko_transport_alt_network_set_state(transport, kAltNetworkIdle);
        if (is_forced && get_network_medium_of_interface(ctx) == kNetworkMediumWifi)
            ko_call_restart_network(ctx);
        return;
    }
    PJ_LOG(
        3, SENDER,
        "network condition bad with jitter=%u plr=%f loss period=%u, attempting to switch to the alternative network",
        now.jitter, static_cast<double>(now.loss), now.silence_ms);
    // This platform gives a call one network at a time.
    PJ_LOG(4, SENDER, "multi-network is not supported.");
}
