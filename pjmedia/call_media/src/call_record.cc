/// Sums a video call between two up, for the histories.

#include <pjmedia/call_record.h>

#include <algorithm>

#include <ko/participant_snapshot.h>
#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/sockaddr.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/vid_stream.h>

namespace {

constexpr char SENDER[] = "ko_voip_history";

uint32_t hash_of(const pj_sockaddr& address)
{
    char text[PJ_INET6_ADDRSTRLEN];
    return ko_history_hash(pj_sockaddr_print(&address, text, sizeof text, 0));
}

pj_status_t set_addresses(transport_p2p* transport, ko_detailed_transport_record* out)
{
    pj_sockaddr address;
    if (const pj_status_t status = ko_transport_get_self_public_addr(transport, &address))
        return status;
    out->self_ip_hash = hash_of(address);
    if (const pj_status_t status = ko_transport_get_peer_public_addr(transport, &address))
        return status;
    out->peer_ip_hash = hash_of(address);
    return PJ_SUCCESS;
}

/// Bits per second while the stream ran.
uint32_t bitrate_of(uint64_t bytes, pjmedia_vid_stream* stream)
{
    const uint32_t active_ms = pjmedia_vid_stream_get_total_active_time(stream);
    return active_ms == 0 ? 0 : static_cast<uint32_t>(bytes * 8000 / active_ms);
}

pj_status_t set_video(const participant_media& self, const participant_media& peer, ko_detailed_transport_record* out)
{
    pjmedia_vid_stream* const sending = self.vid_stream_slot[0].vid_stream;
    pjmedia_vid_stream* const receiving = peer.vid_stream_slot[0].vid_stream;
    pjmedia_rtcp_stat sent, received;
    if (!sending || !receiving || pjmedia_vid_stream_get_rtcp_stat(sending, &sent) != PJ_SUCCESS ||
        pjmedia_vid_stream_get_rtcp_stat(receiving, &received) != PJ_SUCCESS)
        return PJ_ENOTFOUND;
    out->video_tx_bitrate = bitrate_of(sent.sent.octets, sending);
    out->video_rx_bitrate = bitrate_of(received.rx.bytes, receiving);
    const uint32_t packets = received.sent.packets + received.sent.errors;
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
    transport_p2p* const transport = ko_system_context_get_call_media(context)->transport;
    ko_group_call* const group = ko_system_context_get_group_call(context);
    const participant_media* const self = group_call_self_media(group);
    const participant_media* const peer = group_call_first_peer_media(group);
    if (!transport || !self || !peer)
        return PJ_ENOTFOUND;
    if (const pj_status_t status = set_addresses(transport, out))
        return status;
    out->is_p2p = ko_transport_has_selected_pair(transport);
    if (const pj_status_t status = set_video(*self, *peer, out))
        return status;
    if (const pj_status_t status = set_times(*peer, out))
        return status;
    PJ_LOG(3, SENDER,
           "video (tx): %u, video (rx): %u, rtt: min: %u ms, max: %u ms, avg: %u ms, video_tx_pkt_loss_pct: %u",
           out->video_tx_bitrate, out->video_rx_bitrate, out->min_rtt, out->max_rtt, out->avg_rtt, out->video_tx_loss);
    return PJ_SUCCESS;
}
