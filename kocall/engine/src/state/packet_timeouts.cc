/// Notices when packets stop coming or going.

#include <algorithm>
#include <utility>

#include <ko/call_events.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_network.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport_srtp.h>

#include "signaling/message_makers.h"
#include "state/call_outcome.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/media_health.h"
#include "state/tone_playback.h"

namespace {

constexpr char SENDER[] = "ko_call";
constexpr uint32_t MOST_PEERS_WITH_TONES = 8;

// Milliseconds without a packet.
constexpr uint32_t RX_STOPPED = 5000;
constexpr uint32_t RX_TIMEOUT = 30'000;
constexpr uint32_t RX_TIMEOUT_AT_BEGINNING = 20'000;
constexpr uint32_t TX_TIMEOUT = 28'000;
constexpr uint32_t TX_TIMEOUT_AT_BEGINNING = 18'000;

/// Packets of a participant: received from a peer, or sent by this side.
struct packet_counts {
    uint32_t before = 0;  ///< at the last check
    uint32_t now = 0;
    bool grew() const { return now > before; }
};

/// None when the stream can't tell.
bool count_packets(ko_call_participant* participant, packet_counts* counts)
{
    pjmedia_rtcp_stat stat;
    if (pjmedia_stream_get_rtcp_stat(participant->media->audio_stream, &stat) != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "Error: can not obtain stream stats for %s", participant->log_text);
        return false;
    }
    counts->now =
        participant->info.is_self ? stat.sent.packets : participant->media->earlier_rx_audio_packets + stat.rx.packets;
    counts->before = std::exchange(participant->packet_count, counts->now);
    return true;
}

// ---- this side ----

bool check_tx_traffic(ko_call_participant* self, const packet_counts& counts)
{
    if (!ko_stopwatch_is_running(self->last_rx_time) || self->info.is_interrupted || counts.grew()) {
        self->last_rx_time = pj_now();
        return false;
    }
    const uint32_t silence_ms = ko_stopwatch_elapsed_ms(self->last_rx_time);
    if (counts.now == 0 && silence_ms >= TX_TIMEOUT_AT_BEGINNING) {
        PJ_LOG(1, SENDER, "Tx timed out, failed to send rtp packets at the beginning of the call for %u ms",
               silence_ms);
        return true;
    }
    if (counts.now > 0 && silence_ms >= TX_TIMEOUT) {
        PJ_LOG(1, SENDER, "Tx timed out, stopped sending packets for %u ms", silence_ms);
        return true;
    }
    return false;
}

// ---- peers ----

/// The relay holds back who doesn't speak. Then it tells by other means that the peer is there.
void allow_for_capping(const ko_call_ctx* ctx, ko_call_participant* peer)
{
    pj_timestamp since;
    if (pjmedia_stream_get_capping_state(peer->media->audio_stream, &since))
        peer->last_rtp_time.u64 = std::max(peer->last_rtp_time.u64, since.u64);
    if (ko_trov_mcs* session = get_control_session(ctx->media))
        peer->last_rtp_time.u64 =
            std::max(peer->last_rtp_time.u64, ko_trov_mcs_get_peer_rx_time(session, peer->device.pid).u64);
}

uint32_t get_peer_last_rx_elapsed_ms(const ko_call_ctx* ctx, ko_call_participant* peer)
{
    if (ctx->voip_params.media.enable_audio_capping_on_duvezar)
        allow_for_capping(ctx, peer);
    return std::min(ko_stopwatch_elapsed_ms(peer->last_rx_time), ko_stopwatch_elapsed_ms(peer->last_rtp_time));
}

void tell_traffic(ko_call_ctx* ctx, const ko_call_participant* peer)
{
    const ko_participant_flag_event event = {peer->user_jid, peer->info.rx_connecting};
    ko_call_send_event(ctx, KO_EVENT_PEER_TRAFFIC_CHANGED, &event);
}

enum class peer_traffic { FLOWS, STOPS, HAS_STOPPED, TIMED_OUT };

/// The application may end the call when it is told.
peer_traffic check_rx_traffic(ko_call_ctx* ctx, ko_call_participant* peer, const packet_counts& counts)
{
    if (!ko_stopwatch_is_running(peer->last_rx_time) || !ko_stopwatch_is_running(peer->last_rtp_time)) {
        ko_stopwatch_start(&peer->last_rx_time);
        ko_stopwatch_start(&peer->last_rtp_time);
        peer->info.rx_connecting = false;
        return peer_traffic::FLOWS;
    }
    if (peer->info.is_interrupted) {
        peer->last_rx_time = pj_now();
        peer->info.rx_connecting = false;
        return peer_traffic::FLOWS;
    }

    const uint32_t silence_ms = get_peer_last_rx_elapsed_ms(ctx, peer);
    const bool is_held_back = ctx->voip_params.media.enable_audio_capping_on_duvezar && silence_ms < RX_STOPPED;
    if (counts.grew() || is_held_back) {
        if (counts.grew())
            peer->last_rx_time = pj_now();
        if (std::exchange(peer->info.rx_connecting, false)) {
            PJ_LOG(4, SENDER, "RX: resumed receiving packets from %s", peer->log_text);
            tell_traffic(ctx, peer);
        }
        return peer_traffic::FLOWS;
    }

    if (counts.now == 0 && silence_ms >= RX_TIMEOUT_AT_BEGINNING) {
        PJ_LOG(1, SENDER, "RX: failed to receive rtp packets from %s at the beginning of the call for %u ms",
               peer->log_text, silence_ms);
        return peer_traffic::TIMED_OUT;
    }
    if (silence_ms >= RX_TIMEOUT) {
        PJ_LOG(1, SENDER, "RX: stopped receiving packets from %s for %u ms", peer->log_text, silence_ms);
        return peer_traffic::TIMED_OUT;
    }
    if (silence_ms < RX_STOPPED || peer->info.rx_connecting)
        return peer->info.rx_connecting ? peer_traffic::HAS_STOPPED : peer_traffic::FLOWS;
    PJ_LOG(3, SENDER, "RX: stopped receiving packets from %s for %u ms", peer->log_text, silence_ms);
    peer->info.rx_connecting = true;
    tell_traffic(ctx, peer);
    return peer_traffic::STOPS;
}

/// In a group call the others are told who can't be heard.
void note_timeout(ko_call_ctx* ctx, ko_call_participant* peer, bool has_timed_out)
{
    if (std::exchange(peer->info.rx_timedout, has_timed_out) == has_timed_out || !ctx->group.is_created_on_server)
        return;
    make_and_send_peer_state_msg(ctx, peer->user_jid,
                                 has_timed_out ? kParticipantStateInvisible : kParticipantStateVisible);
}

/// A large call would never be quiet.
bool may_play_tone(const ko_call_ctx* ctx)
{
    const int32_t limit = ctx->app_settings.rx_stopped_peer_limit;
    return call_count_connected_participants(ctx) <= (limit > 0 ? static_cast<uint32_t>(limit) : MOST_PEERS_WITH_TONES);
}

/// Packets come, but with keys that this side doesn't know.
bool fails_to_decrypt(const ko_call_ctx* ctx)
{
    const uint32_t longest_ms = ctx->voip_params.srtp_decryption_failure_timeout_ms;
    if (longest_ms == 0 || !ctx->media.transport_srtp)
        return false;
    transport_srtp_stats stats;
    pjmedia_transport_srtp_get_stats(ctx->media.transport_srtp, &stats);
    const pj_timestamp last = {std::max(stats.rx_last_accepted.u64, ctx->times.active.u64)};
    const uint32_t silence_ms = ko_stopwatch_elapsed_ms(last);
    if (silence_ms < longest_ms)
        return false;
    PJ_LOG(1, SENDER, "Rx timed out, stopped decrypting packets for %u ms", silence_ms);
    return true;
}

}  // namespace

packet_timeouts check_rx_tx_timeouts(ko_call_ctx* ctx)
{
    const ko_call_watch call(ctx);
    packet_timeouts timeouts;
    uint32_t peers = 0, silent_peers = 0;
    bool has_somebody_stopped = false;
    for (ko_call_participant* participant : ko_participants(ctx->group_call)) {
        packet_counts counts;
        if (!participant_is_in_call(participant) || !participant->media->audio_stream ||
            !count_packets(participant, &counts))
            continue;
        if (participant->info.is_self) {
            timeouts.is_sending = check_tx_traffic(participant, counts);
            continue;
        }
        participant->info.rx_audio_packet_count = counts.now;
        const peer_traffic traffic = check_rx_traffic(ctx, participant, counts);
        if (call.is_over())
            return {};
        has_somebody_stopped |= traffic == peer_traffic::STOPS;
        note_timeout(ctx, participant, traffic == peer_traffic::TIMED_OUT);
        silent_peers += traffic == peer_traffic::TIMED_OUT;
        peers++;
    }
    if (has_somebody_stopped && may_play_tone(ctx))
        tone_playback_manager_start_tone(ctx->tones, kToneTypeGroupCallEventShortTone);
    if (peers > 0 && silent_peers == peers)
        PJ_LOG(1, SENDER, "rx timed out, stopped receiving packets from all %u peer participants", peers);
    timeouts.is_receiving = (peers > 0 && silent_peers == peers) || fails_to_decrypt(ctx);
    return timeouts;
}

namespace {

/// The end is told as the application wants it.
void report_timeout(ko_call_ctx* ctx, ko_call_fatal_reason reason, ko_call_event_id event)
{
    if (ctx->app_settings.report_setup_errors)
        send_call_fatal_event(ctx, reason);
    else
        ko_call_send_event(ctx, event, nullptr);
}

bool waits_for_silent_peers(const ko_call_ctx* ctx)
{
    return app_settings_group_lonely_wait_enabled(ctx->app_settings) && ctx->link.token[0] &&
           ctx->group.is_created_on_server;
}

}  // namespace

pj_status_t get_and_check_stream_stats(ko_call_ctx* ctx)
{
    if (!ctx)
        return pj_invalid_arg();
    if (ctx->is_ending || ctx->state != kCallStateCallActive || !call_get_self(ctx))
        return KO_ECALL_NOT_ACTIVE;
    const ko_call_watch call(ctx);
    const packet_timeouts timeouts = check_rx_tx_timeouts(ctx);
    if (!call.is_over())
        check_audio_callback_health(ctx);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;

    if (timeouts.is_sending)
        report_timeout(ctx, kCallFatalTxTimeout, KO_EVENT_TX_TIMEOUT);
    else if (timeouts.is_receiving && waits_for_silent_peers(ctx))
        PJ_LOG(3, SENDER,
               "get_and_check_stream_stats: all peers are rx_timeout in group call, waiting to enter lonely state");
    else if (timeouts.is_receiving)
        report_timeout(ctx, kCallFatalRxTimeout, KO_EVENT_RX_TIMEOUT);
    return call.is_over() ? KO_ECALL_NOT_ACTIVE : PJ_SUCCESS;
}
