/// What is what among packets.

#include <pj/big_endian.h>
#include <pjmedia/rtcp_kinds.h>
#include <pjmedia/rtp.h>

#include "../payload_types.h"
#include "../relays/relays.h"
#include "receiving.h"
#include "sending.h"

bool ko_transport_is_rtcp(const uint8_t* packet, size_t size)
{
    return pjmedia_rtcp_is_rtcp_pkt(packet, size);
}

bool ko_transport_is_video_packet(transport_p2p* transport, const uint8_t* packet, size_t size)
{
    if (!ko_transport_is_rtcp(packet, size))
        return size >= PJMEDIA_RTP_HEADER_SIZE && is_video_payload(packet[1] & 0x7F);
    // A bit of the first byte marks this system's own RTCP about video. Where it is missing, the sender tells it.
    constexpr uint8_t video_bit = 0x10;
    const bool is_marked = transport->payload_types == 0 && packet[0] & video_bit;
    return is_marked || transport_is_video_ssrc(transport, read_be32(&packet[4]));
}

uint16_t transport_trov_time(const transport_p2p* transport)
{
    const pj_timestamp now = pj_now();
    return static_cast<uint16_t>(pj_elapsed_msec64(&transport->setting.call_start, &now));
}
