/// Watches over the packets of a call's participants.

#include <pjmedia/packet_watch.h>

#include <algorithm>
#include <utility>

#include <ko/stopwatch.h>
#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/call_network.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport_srtp.h>

namespace {

// Decides from packet counts whether a participant's audio still flows, has stopped or has timed
// out. watch_packets reads the stream's statistics, compares the count with the one from its last
// call and passes the outcome to the rules for this side or for a peer. These keep their times in
// the participant's media record, so the result depends on being called again and again, and
// silence is measured from the last call that saw growth. fails_to_decrypt looks separately at
// SRTP, where packets may arrive without being accepted.
constexpr char SENDER[] = "ko_call";

// Milliseconds without a packet.
constexpr uint32_t RX_STOPPED = 5000;
// A peer who was heard before gets 30 seconds, one never heard only 20. The limits for sending are
// 2 seconds shorter in both cases, so when both directions fall silent together, the failure of
// this side is found first.
constexpr uint32_t RX_TIMEOUT = 30'000;
constexpr uint32_t RX_TIMEOUT_AT_BEGINNING = 20'000;
constexpr uint32_t TX_TIMEOUT = 28'000;
constexpr uint32_t TX_TIMEOUT_AT_BEGINNING = 18'000;

// ---- this side ----

packet_flow watch_own_packets(ko_system_context* context, const ko_participant_snapshot& self, uint32_t count,
                              bool has_grown, uint32_t* silence_ms)
{
    pj_timestamp& last = self.media->last_packet_time;
    // While the call is interrupted or the sound device has stopped, no packets are expected. The
    // time is then moved along, so the full limit begins anew afterwards.
    const bool may_be_silent = self.is_interrupted || media_of(context).sound_health.is_stopped;
    if (!ko_stopwatch_is_running(last) || may_be_silent || has_grown) {
        last = pj_now();
        return kPacketsFlow;
    }
    *silence_ms = ko_stopwatch_elapsed_ms(last);
    // With no packet sent at all, 18 seconds are enough. After 20 seconds of silence a count of 0
    // has timed out, while a count of 50 still passes as flowing until 28 seconds.
    if (count == 0 && *silence_ms >= TX_TIMEOUT_AT_BEGINNING) {
        PJ_LOG(1, SENDER, "Tx timed out, failed to send rtp packets at the beginning of the call for %u ms",
               *silence_ms);
        return kPacketsTimedOut;
    }
    if (count > 0 && *silence_ms >= TX_TIMEOUT) {
        PJ_LOG(1, SENDER, "Tx timed out, stopped sending packets for %u ms", *silence_ms);
        return kPacketsTimedOut;
    }
    return kPacketsFlow;
}

// ---- peers ----

/// The relay holds back who doesn't speak. Then it tells by other means that the peer is there.
void allow_for_capping(ko_system_context* context, const ko_participant_snapshot& peer)
{
    // Works on the raw timestamp and only ever moves it forward, since an older sign must not hide
    // a newer one.
    uint64_t& last = peer.media->last_sign_of_life.u64;
    pj_timestamp since;
    if (pjmedia_stream_get_capping_state(peer.media->audio_stream, &since))
        last = std::max(last, since.u64);
    if (ko_trov_mcs* session = get_control_session(media_of(context)))
        last = std::max(last, ko_trov_mcs_get_peer_rx_time(session, peer.pid).u64);
}

packet_flow watch_peer_packets(ko_system_context* context, const ko_participant_snapshot& peer, uint32_t count,
                               bool has_grown, uint32_t* silence_ms)
{
    participant_media& media = *peer.media;
    // The first call for a peer only starts both clocks. It has no earlier moment to measure from,
    // so it gives no verdict.
    if (!ko_stopwatch_is_running(media.last_packet_time) || !ko_stopwatch_is_running(media.last_sign_of_life)) {
        ko_stopwatch_start(&media.last_packet_time);
        ko_stopwatch_start(&media.last_sign_of_life);
        return kPacketsNotDue;
    }
    if (peer.is_interrupted) {
        // Moving one clock is enough, because the silence is the smaller of the two elapsed times.
        media.last_packet_time = pj_now();
        return kPacketsNotDue;
    }

    const bool may_be_capped = params_of(context).enable_audio_capping_on_duvezar;
    if (may_be_capped)
        allow_for_capping(context, peer);
    *silence_ms =
        std::min(ko_stopwatch_elapsed_ms(media.last_packet_time), ko_stopwatch_elapsed_ms(media.last_sign_of_life));
    // The silence was taken before this reset, so the result still tells how long the gap was that
    // these packets ended.
    if (has_grown) {
        media.last_packet_time = pj_now();
        return kPacketsFlow;
    }
    if (*silence_ms < RX_STOPPED)
        return kPacketsFlow;
    // Silence of 4 seconds still counts as flowing. At 25 seconds a peer with a count of 0 has
    // timed out, one with 10 packets has merely stopped, and at 30 seconds that one times out too.
    if (count == 0 && *silence_ms >= RX_TIMEOUT_AT_BEGINNING) {
        PJ_LOG(1, SENDER, "RX: failed to receive rtp packets from %s at the beginning of the call for %u ms",
               peer.log_text, *silence_ms);
        return kPacketsTimedOut;
    }
    if (*silence_ms >= RX_TIMEOUT) {
        PJ_LOG(1, SENDER, "RX: stopped receiving packets from %s for %u ms", peer.log_text, *silence_ms);
        return kPacketsTimedOut;
    }
    return kPacketsStopped;
}

}  // namespace

packet_watch_result watch_packets(ko_system_context* context, const ko_participant_snapshot& participant)
{
    participant_media& media = *participant.media;
    pjmedia_rtcp_stat stat;
    // Returns before the stored count is touched, so the next successful call compares with the
    // last count that was really read.
    if (pjmedia_stream_get_rtcp_stat(media.audio_stream, &stat) != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "Error: can not obtain stream stats for %s", participant.log_text);
        return {};
    }
    packet_watch_result result;
    // A peer's count includes the packets counted earlier besides those of the present stream. If
    // there were some, the shorter limit for the beginning of a call no longer applies to him.
    result.count = participant.is_self ? stat.sent.packets : media.earlier_rx_audio_packets + stat.rx.packets;
    // Stores the new count and compares it with the old one in a single step. A count that went
    // down is no growth, but it becomes the base for the next comparison.
    const bool has_grown = result.count > std::exchange(media.watched_packet_count, result.count);
    result.flow = participant.is_self
                      ? watch_own_packets(context, participant, result.count, has_grown, &result.silence_ms)
                      : watch_peer_packets(context, participant, result.count, has_grown, &result.silence_ms);
    return result;
}

bool fails_to_decrypt(ko_system_context* context, pj_timestamp active_since)
{
    const uint32_t longest_ms = ko_system_context_get_voip_params(context)->srtp_decryption_failure_timeout_ms;
    pjmedia_transport* srtp = media_of(context).transport_srtp;
    // A limit of 0 switches the check off, and without an SRTP transport there is nothing to
    // measure.
    if (longest_ms == 0 || !srtp)
        return false;
    transport_srtp_stats stats;
    pjmedia_transport_srtp_get_stats(srtp, &stats);
    // Counts from the later of the two moments, so that time before the call became active isn't
    // held against it. With a limit of 10000 ms, a last accepted packet 12 seconds ago and a call
    // active for 4 seconds, the silence is 4 seconds and the check passes.
    const pj_timestamp last = {std::max(stats.rx_last_accepted.u64, active_since.u64)};
    const uint32_t silence_ms = ko_stopwatch_elapsed_ms(last);
    if (silence_ms < longest_ms)
        return false;
    PJ_LOG(1, SENDER, "Rx timed out, stopped decrypting packets for %u ms", silence_ms);
    return true;
}
