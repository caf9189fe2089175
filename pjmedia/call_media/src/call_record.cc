/// Sums a video call between two up for the histories, and looks there for earlier ones.

#include "call_record.h"

#include <algorithm>

#include <ko/participant_snapshot.h>
#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/sockaddr.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/call_network.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/sender_estimators.h>
#include <pjmedia/stream.h>
#include <pjmedia/vid_stream.h>

namespace {

// Turns the state of a running video call into one record, and feeds figures from earlier calls to
// the bandwidth estimator. Both directions begin with the public addresses of the two sides, which
// the transport supplies and which serve as the key to the histories. The record takes its
// bitrates and loss from the video streams in slot 0 and its round trip times from the peer's
// sound. Each step returns at the first failure, so an output counts only when the status is
// PJ_SUCCESS.
constexpr char SENDER[] = "ko_voip_history";
constexpr char SIGNALING_SENDER[] = "ko_call_signaling";

/// By which the internet knows the two sides.
struct public_addresses {
    // Long enough for an IPv6 address as text, and so for a shorter IPv4 one too.
    char self[PJ_INET6_ADDRSTRLEN] = {};
    char peer[PJ_INET6_ADDRSTRLEN] = {};
};

pj_status_t get_addresses(ko_system_context* context, public_addresses* out)
{
    const call_media_state& media = media_of(context);
    pj_sockaddr address;
    if (const pj_status_t status = get_public_address(media, call_side::OWN, &address))
        return status;
    // Flags of 0 print the address without its port. Ports change from call to call, and with them
    // in the text an earlier call between the same two addresses would not be found.
    pj_sockaddr_print(&address, out->self, sizeof out->self, 0);
    if (const pj_status_t status = get_public_address(media, call_side::PEER, &address))
        return status;
    pj_sockaddr_print(&address, out->peer, sizeof out->peer, 0);
    return PJ_SUCCESS;
}

/// Bits per second while the stream ran.
uint32_t bitrate_of(uint64_t bytes, pjmedia_vid_stream* stream)
{
    // A stream that never ran gives 0 instead of a division by zero.
    const uint32_t active_ms = pjmedia_vid_stream_get_total_active_time(stream);
    // The factor 8000 turns bytes into bits and milliseconds into seconds: 250000 bytes in 2000 ms
    // make 1000000 bits per second. The product is worked out in 64 bits and cut to 32 only at the
    // end.
    return active_ms == 0 ? 0 : static_cast<uint32_t>(bytes * 8000 / active_ms);
}

pj_status_t set_video(const participant_media& self, const participant_media& peer, ko_detailed_transport_record* out)
{
    pjmedia_vid_stream* const sending = self.vid_stream_slot[0].vid_stream;
    pjmedia_vid_stream* const receiving = peer.vid_stream_slot[0].vid_stream;
    pjmedia_rtcp_stat sent, received;
    // Both streams and both statistics are needed. Nothing has been written to the record before
    // this check is passed.
    if (!sending || !receiving || pjmedia_vid_stream_get_rtcp_stat(sending, &sent) != PJ_SUCCESS ||
        pjmedia_vid_stream_get_rtcp_stat(receiving, &received) != PJ_SUCCESS)
        return PJ_ENOTFOUND;
    out->video_tx_bitrate = bitrate_of(sent.sent.octets, sending);
    out->video_rx_bitrate = bitrate_of(received.rx.payload_bytes, receiving);
    const uint32_t packets = received.sent.packets + received.sent.errors;
    // Without packets, or with more lost than counted, the field keeps the 0 of the cleared
    // record, so it cannot exceed 100. The division cuts off: 3 lost of 200 gives 1. Widening to
    // 64 bits keeps the product from overflowing.
    if (packets != 0 && received.tx.lost <= packets)
        out->video_tx_loss = static_cast<uint32_t>(uint64_t{received.tx.lost} * 100 / packets);
    return PJ_SUCCESS;
}

/// Each is at least 1 ms, also without sound.
pj_status_t set_times(const participant_media& peer, ko_detailed_transport_record* out)
{
    pjmedia_rtcp_stat stat;
    if (peer.audio_stream)
        if (const pj_status_t status = pjmedia_stream_get_rtcp_stat(peer.audio_stream, &stat))
            return status;
    const running_stat& rtt = stat.rtt.normalised.total;
    // The statistics are in microseconds. 25400 becomes 25, while 400 would become 0 and is raised
    // to 1.
    const auto to_ms = [](int32_t usec) { return static_cast<uint32_t>(std::max(usec / 1000, 1)); };
    out->avg_rtt = to_ms(rtt.mean);
    out->min_rtt = to_ms(rtt.min);
    out->max_rtt = to_ms(rtt.max);
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t make_call_transport_record(ko_system_context* context, ko_detailed_transport_record* out)
{
    *out = {};
    ko_group_call* const group = ko_system_context_get_group_call(context);
    const participant_media* const self = group_call_self_media(group);
    const participant_media* const peer = group_call_first_peer_media(group);
    // The record needs both sides, so a call without a peer yields none.
    if (!self || !peer)
        return PJ_ENOTFOUND;
    public_addresses addresses;
    if (const pj_status_t status = get_addresses(context, &addresses))
        return status;
    // The record holds hashes instead of the addresses, so two records can be compared by side
    // without showing the text.
    out->self_ip_hash = ko_history_hash(addresses.self);
    out->peer_ip_hash = ko_history_hash(addresses.peer);
    // Tells a direct path from a relayed one as of now. learn_min_rtt asks the same question when
    // it searches.
    out->is_p2p = get_call_network(media_of(context)).has_direct_path;
    if (const pj_status_t status = set_video(*self, *peer, out))
        return status;
    if (const pj_status_t status = set_times(*peer, out))
        return status;
    PJ_LOG(3, SENDER,
           "video (tx): %u, video (rx): %u, rtt: min: %u ms, max: %u ms, avg: %u ms, video_tx_pkt_loss_pct: %u",
           out->video_tx_bitrate, out->video_rx_bitrate, out->min_rtt, out->max_rtt, out->avg_rtt, out->video_tx_loss);
    return PJ_SUCCESS;
}

// ---- what earlier calls tell ----

pj_status_t learn_bitrate(ko_system_context* context)
{
    ko_voip_history* history = media_of(context).histories.calls;
    public_addresses addresses;
    if (const pj_status_t status = get_addresses(context, &addresses))
        return status;
    uint32_t bitrate;
    // Both addresses have to match. Without an earlier call the estimator is left alone.
    if (const pj_status_t status =
            ko_voip_history_get_last_video_tx_bitrate(history, addresses.self, addresses.peer, &bitrate))
        return status;
    PJ_LOG(3, SIGNALING_SENDER,
           "maybe_process_history_based_bwe: HBWE, history based avg tx bitrate of last matching call (matching both "
           "self and peer ip address): %u",
           bitrate);
    // Entry 0 is the estimator that tell_network_about_call reads for video calls.
    return sender_bwe_set_history_bitrate(media_of(context).sender_bwe[0], bitrate);
}

pj_status_t learn_min_rtt(ko_system_context* context)
{
    ko_calling_history* history = media_of(context).histories.detailed;
    public_addresses addresses;
    if (const pj_status_t status = get_addresses(context, &addresses))
        return status;
    // Part of the search, because a time measured over a direct path says little about one through
    // a relay.
    const bool is_p2p = get_call_network(media_of(context)).has_direct_path;
    uint32_t rtt_ms;
    if (const pj_status_t status =
            ko_calling_history_get_last_min_rtt(history, addresses.self, addresses.peer, is_p2p, &rtt_ms))
        return status;
    PJ_LOG(3, SIGNALING_SENDER,
           "maybe_process_history_based_min_rtt: history_based_min_rtt of last matching call (matching both self and "
           "peer ip address and p2p status): %u",
           rtt_ms);
    return tfrc_set_history_based_min_rtt(media_of(context).sender_bwe[0], rtt_ms);
}

void log_last_bitrates(ko_system_context* context)
{
    ko_voip_history* history = media_of(context).histories.calls;
    public_addresses addresses;
    if (get_addresses(context, &addresses) != PJ_SUCCESS)
        return;
    // First by the own address alone, for which a null peer is passed, then by both. The two lines
    // in the log show whether only the peer differs.
    for (const bool with_peer : {false, true}) {
        // Starts at 0 because the status of the search is not checked; otherwise a miss could log
        // an unset value.
        uint32_t bitrate = 0;
        ko_voip_history_get_last_video_tx_bitrate(history, addresses.self, with_peer ? addresses.peer : nullptr,
                                                  &bitrate);
        PJ_LOG(4, SIGNALING_SENDER, "[ko_voip_history] video_tx_bitrate of last matching call (match %s ip str): %u",
               with_peer ? "both self and peer" : "only self", bitrate);
    }
}
