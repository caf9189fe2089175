/// Tells when packets have stopped coming or going.

#include <utility>

#include <ko/call_events.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/packet_watch.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/tone_playback.h>

#include "signaling/message_makers.h"
#include "state/call_outcome.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/media_health.h"

namespace {

// Looks at the packet flow of participants in the call that have an audio stream, and turns it
// into events, peer messages, a tone and, at worst, a media failure. get_and_check_stream_stats is
// the way in: it has check_rx_tx_timeouts go through the participants, and acts on the two flags
// that come back, which are true when something has timed out. The application may end the call
// when it is told of a change, so a ko_call_watch is asked before work goes on.
constexpr char SENDER[] = "ko_call";
constexpr uint32_t MOST_PEERS_WITH_TONES = 8;

void tell_traffic(ko_call_ctx* ctx, const ko_call_participant* peer)
{
    const ko_participant_flag_event event = {peer->user_jid, peer->info.rx_connecting};
    ko_call_send_event<KO_EVENT_PEER_TRAFFIC_CHANGED>(ctx, &event);
}

/// True when the peer's packets have just stopped. The application may end the call when it is told.
bool follow_packets(ko_call_ctx* ctx, ko_call_participant* peer, const packet_watch_result& packets)
{
    // rx_connecting is true while the peer is silent, and the exchanges below make each change
    // known once. A timeout falls to the default and leaves the flag as it was, so a peer that
    // stopped, timed out and came back is still told as resumed.
    bool& has_stopped = peer->info.rx_connecting;
    switch (packets.flow) {
        case kPacketsNotDue:
            // Cleared without an event: where no packets are due, silence means nothing.
            has_stopped = false;
            return false;
        case kPacketsFlow:
            if (!std::exchange(has_stopped, false))
                return false;
            PJ_LOG(4, SENDER, "RX: resumed receiving packets from %s", peer->log_text);
            tell_traffic(ctx, peer);
            return false;
        case kPacketsStopped:
            if (std::exchange(has_stopped, true))
                return false;
            PJ_LOG(3, SENDER, "RX: stopped receiving packets from %s for %u ms", peer->log_text, packets.silence_ms);
            tell_traffic(ctx, peer);
            return true;
        default:
            return false;
    }
}

/// In a group call the others are told who can't be heard.
void note_timeout(ko_call_ctx* ctx, ko_call_participant* peer, bool has_timed_out)
{
    // The flag is stored in any case, but a message goes out only when it changes, and only in a
    // group call that exists on the server.
    if (std::exchange(peer->info.rx_timedout, has_timed_out) == has_timed_out || !ctx->group.is_created_on_server)
        return;
    make_and_send_peer_state_msg(ctx, peer->user_jid,
                                 has_timed_out ? kParticipantStateInvisible : kParticipantStateVisible);
}

/// A large call would never be quiet.
bool may_play_tone(const ko_call_ctx* ctx)
{
    // A limit of zero or less means 8: the tone plays with eight connected and not with nine. A
    // limit of 3 allows it up to three.
    const int32_t limit = ctx->app_settings.rx_stopped_peer_limit;
    return call_count_connected_participants(ctx) <= (limit > 0 ? static_cast<uint32_t>(limit) : MOST_PEERS_WITH_TONES);
}

bool waits_for_silent_peers(const ko_call_ctx* ctx)
{
    return app_settings_group_lonely_wait_enabled(ctx->app_settings) && ctx->link.token[0] &&
           ctx->group.is_created_on_server;
}

}  // namespace

packet_timeouts check_rx_tx_timeouts(ko_call_ctx* ctx)
{
    const ko_call_watch call(ctx);
    packet_timeouts timeouts;
    uint32_t peers = 0, silent_peers = 0;
    bool has_somebody_stopped = false;
    for (ko_call_participant* participant : ko_participants(ctx->group_call)) {
        if (!participant_is_in_call(participant) || !participant->media->audio_stream)
            continue;
        const packet_watch_result packets = watch_packets(&ctx->context, participant_snapshot_of(participant));
        if (packets.flow == kPacketsUnknown)
            continue;
        const bool has_timed_out = packets.flow == kPacketsTimedOut;
        if (participant->info.is_self) {
            // For the self participant a timeout means that the own packets have stopped going
            // out. It isn't counted among the peers.
            timeouts.is_sending = has_timed_out;
            continue;
        }
        participant->info.rx_audio_packet_count = packets.count;
        has_somebody_stopped |= follow_packets(ctx, participant, packets);
        // follow_packets may have led to the end of the call; the participant must not be touched
        // then.
        if (call.is_over())
            return {};
        note_timeout(ctx, participant, has_timed_out);
        silent_peers += has_timed_out;
        peers++;
    }
    if (has_somebody_stopped && may_play_tone(ctx))
        tone_playback_manager_start_tone(ctx->media.tones, kToneTypeGroupCallEventShortTone);
    if (peers > 0 && silent_peers == peers)
        PJ_LOG(1, SENDER, "rx timed out, stopped receiving packets from all %u peer participants", peers);
    // Reception counts as lost when all counted peers are silent; two of three are not enough.
    // Without peers 0 == 0 would hold, hence the check for more than none. Failing decryption
    // leads to the same result.
    timeouts.is_receiving = (peers > 0 && silent_peers == peers) || fails_to_decrypt(&ctx->context, ctx->times.active);
    return timeouts;
}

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

    // Sending is looked at first, so when both directions time out only the sending failure is
    // reported. A group call that may wait for its peers neither reports a failure nor forgets an
    // earlier timeout.
    if (timeouts.is_sending)
        report_media_failure(ctx, kCallFatalTxTimeout, KO_EVENT_TX_TIMEOUT);
    else if (timeouts.is_receiving && waits_for_silent_peers(ctx))
        PJ_LOG(3, SENDER,
               "get_and_check_stream_stats: all peers are rx_timeout in group call, waiting to enter lonely state");
    else if (timeouts.is_receiving)
        report_media_failure(ctx, kCallFatalRxTimeout, KO_EVENT_RX_TIMEOUT);
    else
        forget_media_timeout(ctx);
    return call.is_over() ? KO_ECALL_NOT_ACTIVE : PJ_SUCCESS;
}
