/// Answers what the network transport reports. Its thread brings one event after the other.

#include <utility>

#include <ko/call_events.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_network.h>
#include <pjmedia/call_rates.h>
#include <pjmedia/call_streams.h>
#include <pjmedia/early_bandwidth.h>
#include <pjmedia/event.h>
#include <pjmedia/history_hints.h>
#include <pjmedia/media_api.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/sound_device.h>
#include <pjmedia/tone_playback.h>

#include "signaling/message_handlers.h"
#include "signaling/message_makers.h"
#include "signaling/offer_resend.h"
#include "signaling/periodic_media_work.h"
#include "signaling/relays.h"
#include "signaling/transport_setup.h"
#include "state/call_media.h"
#include "state/call_outcome.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/group_housekeeping.h"
#include "state/network_restart.h"

// Under the API and the stream mutex. Whoever tells the application something looks afterwards whether the call is
// still there.

namespace {

// Turns the events of the network transport into actions on the call. transport_p2p_cb takes the
// API mutex and then the stream mutex, leaves the event aside if the call is ending or the
// transport is being stopped, and otherwise lets handle_event pick the handler. A direct path, a
// relay connection and, for a caller, the first packets can each start media. Telling the
// application or starting streams may end the call, so a handler with work left makes a
// ko_call_watch beforehand and asks it before it touches ctx again.
constexpr char SENDER[] = "ko_call_signaling";

bool is_accepted(const ko_call_ctx* ctx)
{
    // The accept travels from the callee to the caller, so each side looks at its own end of it.
    return ctx->is_caller ? ctx->signaling.is_accept_received : ctx->signaling.is_accept_sent;
}

// ---- paths ----

void tell_reflexive_candidate(ko_call_ctx* ctx, const ko_candidate& candidate)
{
    char address[PJ_SOCKADDR_STRLEN];
    PJ_LOG(3, SENDER, "transport_p2p_cb: Gathered a reflexive candidate address: %s%s",
           pj_sockaddr_print(&candidate.address, address, sizeof address, PJ_SOCKADDR_PRINT_PORT),
           candidate.is_port_predicting ? ", port predicting enabled" : "");
    // The address has been logged by now either way, but it goes to the peer only if
    // may_tell_addresses allows it.
    if (!may_tell_addresses(ctx))
        return;
    PJ_LOG(4, SENDER, "Sending candidate address to peer");
    if (const pj_status_t status = make_and_send_reflexive_candidate_msg(ctx, candidate))
        PJ_LOG(1, SENDER, "Error sending candidate to peer, status: %d", status);
}

void send_signaling_probe(ko_call_ctx* ctx)
{
    // The probe is held back under the same condition as the candidates.
    if (!may_tell_addresses(ctx))
        return;
    if (const pj_status_t status = make_and_send_signaling_probe(ctx))
        PJ_LOG(1, SENDER, "Error sending signaling probe to peer, status: %d", status);
}

/// False when media can't begin yet.
bool begin_media(ko_call_ctx* ctx)
{
    const ko_call_watch call(ctx);
    // The order of the tests matters. start_stream runs only after the accept and after the user
    // has joined, and is_over is asked last because starting the streams may have ended the call.
    // False therefore also covers a call that is gone, and callers need a watch of their own to
    // tell the two apart.
    if (!is_accepted(ctx) || !has_joined(ctx) || start_stream(ctx) != PJ_SUCCESS || call.is_over())
        return false;
    mark_call_active(ctx);
    return true;
}

void handle_direct_path(ko_call_ctx* ctx)
{
    PJ_LOG(3, SENDER, "transport_p2p_cb: P2P negotiation succeeded");
    {
        // Held for the times only; the block releases it before the application is told.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ko_call_times& times = ctx->times;
        times.p2p_connected = pj_now();
        // The negotiation time counts from the accept, so it is logged only if the accept has a
        // time: 1250 ms appear as 1.250 secs. A path that is found before the accept gets no such
        // line.
        const pj_timestamp& accepted = ctx->is_caller ? times.accept_received : times.accept_sent;
        if (ko_stopwatch_is_running(accepted))
            PJ_LOG(4, SENDER, "P2P negotiation time: %.3f secs",
                   pj_elapsed_msec(&accepted, &times.p2p_connected) / 1000.0);
    }
    const ko_call_watch call(ctx);
    ko_call_send_event<KO_EVENT_P2P_NEGOTIATION_SUCCESS>(ctx);
    // The result is not needed: if the accept is still missing, no stream is started, and the step
    // after it runs all the same as long as the call is there.
    if (!call.is_over())
        begin_media(ctx);
    if (!call.is_over())
        maybe_process_history_based_min_rtt(&ctx->context);
}

void handle_relay_connection(ko_call_ctx* ctx)
{
    PJ_LOG(3, SENDER, "transport_p2p_cb: relay connection created");
    const ko_call_times& times = ctx->times;
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ko_stopwatch_start(&ctx->times.relay_connected);
    }
    // `times` refers to ctx->times itself, so relay_connected is the value that was started just
    // above, and the duration runs from the start of the relay binds to it.
    note_relay_connection(&ctx->context, times.relay_connected,
                          pj_elapsed_msec(&times.relay_binds_started, &times.relay_connected));
    const ko_call_watch call(ctx);
    ko_call_send_event<KO_EVENT_RELAY_CREATE_SUCCESS>(ctx);
    if (call.is_over())
        return;

    const bool has_media = begin_media(ctx);
    if (call.is_over())
        return;
    // Exactly one of the two follows. A relay often connects before the accept, and then measuring
    // goes on until media flow; once media have begun, the history of bandwidths is used instead,
    // and a failure there is only logged.
    if (!has_media)
        measure_until_media_flow(&ctx->context);
    else if (const pj_status_t status = maybe_process_history_based_bwe(&ctx->context))
        PJ_LOG(3, SENDER, "maybe_process_history_based_bwe failed, status: %d", status);
}

void tell_relay_latency(ko_call_ctx* ctx, const transport_relay_latency_info& info)
{
    PJ_LOG(4, SENDER, "transport_p2p_cb: to send RelayLatencyInfo");
    // Flow control goes out ahead of the latency, which is sent as a list of one relay.
    send_flow_control_msg(ctx);
    make_and_send_relay_latency_msg(ctx, info.transaction_id, &info.relay, 1, kRelayLatencyNone);
}

void tell_streams_about_path(ko_call_ctx* ctx, const transport_peer_path& path)
{
    // The streams are given the opposite sense of is_through_relay: 0 for a path through a relay,
    // 1 for a direct one.
    constexpr int32_t not_through_relay = 1;
    update_streams_on_peer_network_change(&ctx->context, path.ssrc, path.is_through_relay ? 0 : not_through_relay);
}

// ---- packets from the peers ----

void handle_rx_stopped(ko_call_ctx* ctx)
{
    PJ_LOG(3, SENDER, "transport_p2p_cb: kRxTrafficStopped");
    // Without a conference bridge there is no one to silence, and neither the tone nor the event
    // follows.
    if (!ctx->media.conf_bridge)
        return;
    // is_off_speaker records that the peers were silenced here, so that put_peers_on_speaker
    // undoes it only when there is something to undo.
    if (ctx->state == kCallStateCallActive && ctx->voip_params->enable_cng) {
        let_peers_be_heard(&ctx->context, false);
        ctx->rx.is_off_speaker = true;
    }
    ctx->rx.stops++;
    if (!ctx->voip_params->disable_reconnect_tone)
        tone_playback_manager_start_tone(ctx->media.tones, kToneTypeReconnecting);
    ko_call_send_event<KO_EVENT_RX_TRAFFIC_STOPPED>(ctx);
}

/// The peers are heard again, unless they talk elsewhere.
void put_peers_on_speaker(ko_call_ctx* ctx)
{
    // Which of the four is playing depends on how far the call has got; packets from the peers put
    // an end to each of them.
    for (const ko_tone_type tone : {kToneTypeOfferSent, kToneTypeRingback, kToneTypeConnecting, kToneTypeReconnecting})
        tone_playback_manager_stop_tone(ctx->media.tones, tone);
    // The flag is read and cleared in one step, so a second start without a stop in between
    // doesn't touch the speaker again. It is cleared even if all peers are interrupted and stay
    // silent.
    if (std::exchange(ctx->rx.is_off_speaker, false) && !call_all_peers_interrupted(ctx))
        let_peers_be_heard(&ctx->context, true);
}

/// A callee's packets may be quicker than its accept.
void begin_media_before_accept(ko_call_ctx* ctx)
{
    if (ctx->signaling.is_callee_device_determined) {
        PJ_LOG(2, SENDER, "Ignoring first RTP traffic because callee has been determined");
        return;
    }
    // Needs a connected relay and a preaccept. Once the accept itself has arrived, going on would
    // overwrite its time below.
    if (!ctx->media.is_relay_connected || !ctx->signaling.is_preaccept_received || ctx->signaling.is_accept_received)
        return;
    PJ_LOG(4, SENDER, "Incoming traffic before accept (preaccept received)");
    if (!call_is_group(ctx)) {
        PJ_LOG(4, SENDER, "Determine callee device from first RTP");
        // In a one-to-one call the SSRC of the first packet tells which of the called devices has
        // answered. A group call has no such choice to make and goes straight on.
        caller_determine_accepted_callee_id_by_ssrc(ctx, get_call_network(ctx->media).first_rx_ssrc);
        if (!ctx->signaling.is_callee_device_determined)
            return;  // they are nobody's who was called: the accept will come
    }
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        // The first packets stand in for the accept, so durations that count from it, such as the
        // negotiation time in handle_direct_path, start here.
        ko_stopwatch_start(&ctx->times.accept_received);
    }
    maybe_enable_webrtc_compatibility_markers(ctx);  // the accept would come too late for the streams
    // begin_media would not do here, because it refuses a caller that has not received the accept.
    if (start_transport_media_and_stream(ctx) != PJ_SUCCESS)
        PJ_LOG(3, SENDER, "transport_p2p_cb: failed to start_transport_media_and_stream on kRxTrafficStarted");
}

void handle_rx_started(ko_call_ctx* ctx)
{
    PJ_LOG(3, SENDER, "transport_p2p_cb: kRxTrafficStarted");
    if (!ctx->media.conf_bridge)
        return;
    put_peers_on_speaker(ctx);
    const ko_call_watch call(ctx);
    // Only a caller whose call isn't active yet needs this. Starting media may end the call, hence
    // the watch made just before.
    if (ctx->is_caller && ctx->state != kCallStateCallActive)
        begin_media_before_accept(ctx);
    if (call.is_over())
        return;
    ctx->rx.has_started = true;
    ko_call_send_event<KO_EVENT_RX_TRAFFIC_STARTED>(ctx);
}

/// The peer hung up, and its message may still be on its way.
void handle_rtcp_bye(ko_call_ctx* ctx)
{
    bool is_setup_error = false;
    // A goodbye is reported once per call, and not in groups created on the server. When
    // has_peer_said_bye says no, the flag stays unset and a later packet is looked at again.
    if (ctx->group.is_created_on_server || ctx->rx.is_bye_reported ||
        !has_peer_said_bye(&ctx->context, &is_setup_error))
        return;
    ctx->rx.is_bye_reported = true;
    if (is_setup_error) {
        // The result is written before the event goes out, so that it is in place when the
        // application hears of the goodbye. The lock ends with this block and isn't held while the
        // event is sent.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        set_call_result(ctx, kCallResultPeerSetupError);
        ctx->outcome.setup_error = KO_SETUP_ERROR_PEER_SETUP_FAILED;
        PJ_LOG(4, SENDER, "transport_p2p_cb: peer setup failed");
    }
    ko_call_send_event<KO_EVENT_RTCP_BYE_RECEIVED>(ctx);
}

void handle_audio_rtcp(ko_call_ctx* ctx, const ko_rtcp_received& rtcp)
{
    // Only process_rtcp_event depends on the user's own audio stream; a goodbye is handled without
    // it too.
    if (call_get_self_audio_stream(ctx))
        process_rtcp_event(&ctx->context, rtcp.flags, rtcp.ssrc, false);
    if (rtcp.flags & PJMEDIA_RTCP_BYE)
        handle_rtcp_bye(ctx);
}

// ---- other networks ----

void switch_network(ko_call_ctx* ctx)
{
    const ko_call_watch call(ctx);
    // Read before the restart, which may change the interface; afterwards there would be nothing
    // to compare the new medium with.
    const bool was_on_wifi = get_network_medium_of_interface(ctx) == kNetworkMediumWifi;
    const pj_status_t status = restart_network_internal(ctx);
    if (call.is_over())
        return;
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "transport_p2p_cb: failed to switch network, status=%d", status);
        return;
    }
    // The application hears only of a move from Wi-Fi to cellular. A call that was on cellular
    // before, or that ends up on another medium, gets a log line.
    if (was_on_wifi && get_network_medium_of_interface(ctx) == kNetworkMediumCellular) {
        PJ_LOG(3, SENDER, "transport_p2p_cb: switched to non-default cellular");
        ko_call_send_event<KO_EVENT_SWITCHED_TO_CELLULAR>(ctx);
    } else {
        PJ_LOG(3, SENDER, "transport_p2p_cb: switched to default or wifi");
    }
}

void handle_network_test(ko_call_ctx* ctx, alt_network_result result)
{
    const ko_call_watch call(ctx);
    // Reaching the limit leads back through a plain restart, without stay_in_network. Nothing
    // touches ctx after it, so the watch need not be asked.
    if (result == kCellularLimitReached) {
        const pj_status_t status = restart_network_internal(ctx);
        if (status == PJ_SUCCESS)
            PJ_LOG(3, SENDER, "transport_p2p_cb: switched back to wifi due to non-default cellular data limit");
        else
            PJ_LOG(1, SENDER, "transport_p2p_cb: failed to switch back to wifi, status=%d", status);
        return;
    }
    if (result == kSwitchToAltNetwork)
        switch_network(ctx);
    else if (result != kDefaultNetworkIsGood)
        return;
    // Reached after an attempt to switch, whether or not it worked, and when the default network
    // is good. Other results have returned above.
    if (!call.is_over())
        stay_in_network(&ctx->context);
}

// ---- bandwidth ----

void handle_peer_bandwidth(ko_call_ctx* ctx, const pjmedia_event_initial_bandwidth& bandwidth)
{
    // The same condition under which set_peer_relay_latencies treats a report as bandwidth: a
    // one-to-one call with the one-side mode on.
    if (call_is_group(ctx) || !ctx->voip_params->media.init_bwe.enable_one_side_mode)
        return;
    // The event names just an SSRC, so its owner is looked up to get the jid that
    // take_peer_bandwidth wants. An SSRC that belongs to no participant's device is dropped
    // without a message.
    for (const ko_call_participant* participant : ko_participants(ctx->group_call)) {
        if (!device_owns_ssrc(participant->device, bandwidth.peer_ssrc))
            continue;
        // The final `true` marks the device as the active one; set_peer_relay_latencies works that
        // value out instead.
        take_peer_bandwidth(&ctx->context, ko_jid_get_user_jid_text(participant->device.jid)->ptr, bandwidth.uplink,
                            bandwidth.downlink, true);
        return;
    }
}

// ---- all of them ----

void handle_event(ko_call_ctx* ctx, transport_p2p_event event, const void* data)
{
    // `data` carries no type, so the template argument of transport_event_data has to repeat the
    // label of its case; another one would read the data as the wrong type. There is no default,
    // so an event without a case has no effect.
    switch (event) {
        case kReflexiveCandidateGathered:
            tell_reflexive_candidate(ctx, transport_event_data<kReflexiveCandidateGathered>(data));
            break;
        case kP2PNegotiationFailed:
            PJ_LOG(3, SENDER, "transport_p2p_cb: P2P negotiation failed");
            ko_call_send_event<KO_EVENT_P2P_NEGOTIATION_FAILED>(ctx);
            break;
        case kP2PNegotiationSucceeded:
            handle_direct_path(ctx);
            break;
        case kRelayConnectionCreated:
            handle_relay_connection(ctx);
            break;
        case kAudioRtcpReceived:
            handle_audio_rtcp(ctx, transport_event_data<kAudioRtcpReceived>(data));
            break;
        case kSendRelayLatencyInfo:
            tell_relay_latency(ctx, transport_event_data<kSendRelayLatencyInfo>(data));
            break;
        case kRxTrafficStopped:
            handle_rx_stopped(ctx);
            break;
        case kRxTrafficStarted:
            handle_rx_started(ctx);
            break;
        case kPeriodicTick:
            do_periodic_media_work(ctx);
            break;
        case kRelayBindsFailed:
            handle_relay_binds_failed(ctx);
            break;
        case kVideoRtcpReceived: {
            const auto& rtcp = transport_event_data<kVideoRtcpReceived>(data);
            process_rtcp_event(&ctx->context, rtcp.flags, rtcp.ssrc, true);
            break;
        }
        case kTransportFeedbackTick: {
            // Pending offers are resent whether or not the call is ongoing, because an offer comes
            // before that state; feedback waits for it.
            resend_pending_offers(ctx, pj_now());
            if (is_call_ongoing(ctx))
                send_transport_feedback(&ctx->context);
            break;
        }
        case kAltNetworkResult:
            handle_network_test(ctx, transport_event_data<kAltNetworkResult>(data));
            break;
        case kSwitchNetworkRequest:
            maybe_switch_to_alternative_network(ctx, transport_event_data<kSwitchNetworkRequest>(data));
            break;
        case kFastRampEvent:
            update_video_rate(&ctx->context, 0, UPDATE_BITRATE_FROM_FAST_RAMP);
            break;
        case kFastRampStopEvent:
            end_fast_ramp(&ctx->context, transport_event_data<kFastRampStopEvent>(data));
            break;
        case kPeerInitialBandwidth:
            handle_peer_bandwidth(ctx, transport_event_data<kPeerInitialBandwidth>(data));
            break;
        case kFdLeakDetected:
            PJ_LOG(4, SENDER, "transport_p2p_cb: File descriptor leak detected");
            ko_call_send_event<KO_EVENT_FILE_DESCRIPTOR_LEAK>(ctx);
            break;
        case kTrovUplinkReport:
            handle_uplink_report(&ctx->context, transport_event_data<kTrovUplinkReport>(data));
            break;
        case kSendBatchedRelayLatencies:
            send_batched_relay_latencies(ctx, true);
            break;
        case kTransportNoUsableSocketEvent:
            handle_no_usable_socket_event(ctx);
            break;
        case kAltAddressFamilyChanged:
            handle_ip_version_change_event(ctx, transport_event_data<kAltAddressFamilyChanged>(data));
            break;
        case kTransportRestartEvent:
            handle_transport_restart_event(ctx);
            break;
        case kSendSignalingProbe:
            send_signaling_probe(ctx);
            break;
        case kNetworkHealthChanged: {
            // ko_call_send_event gets the address of this local copy, which is gone at the end of
            // the case, so the pointer must not be kept.
            const int32_t health = transport_event_data<kNetworkHealthChanged>(data);
            ko_call_send_event<KO_EVENT_NETWORK_HEALTH_STATUS_CHANGED>(ctx, &health);
            break;
        }
        case kTransportProtocolChanged:
            make_and_send_transport_protocol_msg(ctx);
            break;
        case kRelayKeysOutdated:
            recreate_and_setup_hbh_srtp(&ctx->context);
            break;
        case kPeerPathChanged:
            tell_streams_about_path(ctx, transport_event_data<kPeerPathChanged>(data));
            break;
    }
}

/// While somebody waits for the end of the transport's thread, nothing that it reports can be answered.
bool transport_worker_running(const ko_call_ctx* ctx)
{
    return ctx->media.transport && ctx->media.transport_stops == 0;
}

}  // namespace

// Answers false only when the call isn't ending and its transport is missing or being stopped.
// True doesn't prove that a handler ran, since an ending call gives true as well.
bool transport_p2p_cb(transport_p2p_event event, const void* data, void* user_data)
{
    auto* ctx = static_cast<ko_call_ctx*>(user_data);
    // The API mutex comes first and the stream mutex second. Code that takes both has to keep this
    // order, or two threads could each wait for the other.
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_stream_mutex_guard stream_lock;
    if (ctx->is_ending)
        return true;
    if (!transport_worker_running(ctx))
        return false;
    handle_event(ctx, event, data);
    return true;
}
