/// What was sent, by kind and by way; and the reports that travel without a packet.

#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/transport_options.h>
#include <pjmedia/utils/transport_type.h>

#include "../packets/sending.h"
#include "../payload_types.h"
#include "../relays/relays.h"
#include "alt_network.h"
#include "network_record.h"

namespace {

constexpr char SENDER[] = "ko_transport.cc";

/// By the payload types that were set, or else by the engine's own.
ko_media_type media_type_of(const transport_p2p* transport, uint8_t payload_type)
{
    const uint32_t types = transport->payload_types;
    if (types == 0)
        return is_video_payload(payload_type)                                           ? kMediaTypeVideo
               : is_audio_payload(payload_type) && payload_type != KO_AUDIO_FEC_PAYLOAD ? kMediaTypeAudio
                                                                                        : kMediaTypeNone;
    if (payload_type == (types & 0xFF))
        return kMediaTypeAudio;
    for (const int shift : {8, 16, 24})
        if (payload_type == (types >> shift & 0xFF))
            return kMediaTypeVideo;
    return kMediaTypeNone;
}

transport_traffic_kind traffic_kind_of(transport_p2p* transport, const uint8_t* packet, size_t size)
{
    if (ko_transport_is_rtcp(packet, size))
        return ko_transport_is_video_packet(transport, packet, size) ? kTrafficVideoRtcp : kTrafficAudioRtcp;
    const uint8_t payload_type = packet[1] & 0x7F;
    if (payload_type == KO_VIDEO_FEC_PAYLOAD)
        return kTrafficVideoFec;
    const ko_media_type type = media_type_of(transport, payload_type);
    if (type != kMediaTypeNone)
        return type == kMediaTypeVideo ? kTrafficVideo : kTrafficAudio;
    if (payload_type == KO_AUDIO_FEC_PAYLOAD)
        return kTrafficAudioFec;
    PJ_LOG(3, SENDER, "update_send_rtp_stat: UNKNOWN payload type %d", payload_type);
    return kTrafficOtherMedia;
}

/// With `tx_bitrate_tracking`: what goes out each second.
void track_bitrate(transport_p2p* transport, transport_traffic_kind kind, size_t size, uint32_t log_interval_ms)
{
    const pj_mutex_guard lock(transport->stats_mutex);
    ko_network_state& state = *transport->network_state;
    const bool is_audio = kind == kTrafficAudio || kind == kTrafficAudioRtcp;
    const auto bits = static_cast<uint32_t>(size * 8);
    sliding_window_meter_add(&state.tx_total, bits, nullptr);
    sliding_window_meter_add(is_audio ? &state.tx_audio : &state.tx_video, bits, nullptr);
    if (log_interval_ms == 0 || state.last_bitrate_log.is_within_ms(log_interval_ms))
        return;
    PJ_LOG(3, SENDER, "TX Bitrates Total: %u bps, Audio: %u bps, Video: %u bps",
           sliding_window_meter_get_rate(&state.tx_total, nullptr),
           sliding_window_meter_get_rate(&state.tx_audio, nullptr),
           sliding_window_meter_get_rate(&state.tx_video, nullptr));
    state.last_bitrate_log.mark();
}

}  // namespace

// ---- counting ----

void update_send_rtp_stat(transport_p2p* transport, const uint8_t* packet, size_t size, bool over_p2p,
                          const pj_sockaddr& destination)
{
    const transport_traffic_kind kind = traffic_kind_of(transport, packet, size);
    ko_transport_count_sent(transport, kind, size, destination);
    ko_transport_count_non_def_cell_bytes(transport, packet[1] & 0x7F, size);
    (over_p2p ? transport->traffic.tx_p2p_packets : transport->traffic.tx_relay_packets)++;

    bool is_tracked;
    uint32_t log_interval_ms;
    {
        const pj_mutex_guard lock(transport->send_mutex);
        is_tracked = transport->sending.options.tracks_bitrate;
        log_interval_ms = transport->sending.options.bitrate_log_interval_ms;
    }
    if (is_tracked)
        track_bitrate(transport, kind, size, log_interval_ms);
}

int64_t ko_transport_get_pkt_rx_timestamp_usec(const void*)
{
    return -1'000'000;  // sockets tell no times
}

// ---- reports without a packet ----

void send_standalone_trov_pr_to_non_elected_relay(transport_p2p* transport)
{
    const ko_sfu_params& sfu = transport->options->sfu;
    ko_trov_mcs* session = transport->trov_mcs;
    if (!session || !sfu.enable_standalone_trov_pr || !sfu.enable_trov_sfu)
        return;
    const bool is_fast = sfu.fast_participant_report_interval_ms != 0 && ko_trov_mcs_is_in_fast_mode(session);
    const uint32_t interval_ms = is_fast ? sfu.fast_participant_report_interval_ms : sfu.participant_report_interval_ms;
    if (!ko_trov_mcs_is_standalone_report_due(session, interval_ms))
        return;
    trov_msg msg;
    ko_trov_mcs_prepare_standalone_report(session, &msg);
    for (int32_t index = 0; index < static_cast<int32_t>(transport->relays.count); index++) {
        if (index == transport->elected_relay || !transport->relays[index].is_allocated)
            continue;
        const pj_sockaddr* address = transport_relay_address(transport, index);
        if (!address) {
            PJ_LOG(2, SENDER, "Unexpected state : get_relay_active_addr returned NULL for relay idx %d", index);
            continue;
        }
        if (const pj_status_t status = transport_send_standalone_trov(transport, msg, *address))
            PJ_LOG(2, SENDER, "%s, failed to send standalone TROV PR to relay_index: %d, status: %d", __func__, index,
                   status);
    }
}

void transport_send_bwe_configuration(transport_p2p* transport)
{
    ko_trov_mcs* session = transport->trov_mcs;
    const transport_route route = transport_get_route(transport);
    trov_msg msg;
    if (!session || route.relay < 0 || route.call.is_video_call ||
        !ko_trov_mcs_prepare_bwe_configuration(session, &msg))
        return;
    PJ_LOG(3, SENDER, "Sending standalone TROV BWE Configuration with index %d, and min_remote_bwe %d kbps",
           msg.bwe_config.index, msg.bwe_config.min_remote_bwe);
    if (transport_send_standalone_trov(transport, msg, route.relay_address) != PJ_SUCCESS)
        PJ_LOG(2, SENDER, "Failed to send standalone BWE Configuration.");
}
