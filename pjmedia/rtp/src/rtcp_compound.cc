/// The walk through a compound: each packet goes to the reader of its kind.

#include <iterator>

#include <pj/log.h>
#include <pj/status.h>

#include "rtcp_packets.h"

namespace {

constexpr char SENDER[] = "rtcp.c";
constexpr size_t AFB_HEADER_SIZE = 16;

/// Takes the next packet off the compound. None at its end, and when the packet's length can't be right.
template <class Byte>
std::span<Byte> take_packet(std::span<Byte>* compound)
{
    if (compound->size() < RTCP_HEADER_SIZE)
        return {};
    const uint8_t* header = compound->data();
    const size_t length = (size_t{read_be16(header + 2)} + 1) * 4;
    if (length > compound->size())
        PJ_LOG(2, SENDER, "Received RTCP Payload type %d length overflow %zu > %zu", header[1], length,
               compound->size());
    if (length < RTCP_HEADER_SIZE || length > compound->size())
        return {};
    const std::span<Byte> packet = compound->first(length);
    *compound = compound->subspan(length);
    return packet;
}

/// The feedback format. `standard_fmt` is the one that stands for transport-wide feedback, -1: none does.
uint8_t rtcp_map_rx_fb_fmt(std::span<const uint8_t> packet, int standard_fmt)
{
    const uint8_t fmt = packet[0] & 0x0F;
    return packet[1] == RTCP_PT_RTPFB && fmt == standard_fmt ? uint8_t{RTCP_FMT_TRANSPORT_FEEDBACK} : fmt;
}

void rtcp_log_fb_pkt(const pjmedia_rtcp_session* session, std::span<const uint8_t> packet, const char* text)
{
    PJ_LOG(4, session->name,
           "Received RTCP Feedback Message with pt %d, FMT %d. sender ssrc %08X, media ssrc %08X; self ssrc %08X, "
           "peer ssrc %08X: %s",
           packet[1], packet[0] & 0x0F, read_be32(&packet[4]), read_be32(&packet[8]), session->sender->ssrc,
           session->peer_ssrc, text);
}

void read_transport_feedback(pjmedia_rtcp_session* session, std::span<const uint8_t> packet, uint8_t fmt,
                             uint32_t features)
{
    switch (fmt) {
        case RTCP_FMT_NACK:
            session->stat.rtcp.nack.last_received = pj_now();
            if (features & PJMEDIA_RTCP_NACK_HAS_SEQ) {
                parse_rtcp_nack_with_seq(session, packet);
                PJ_LOG(4, session->name, "Received RTCP NACK with sequence number %u",
                       session->stat.rtcp.last_nack_received_seq);
            } else {
                parse_rtcp_nack(session, packet);
                PJ_LOG(4, session->name, "Received RTCP NACK");
            }
            break;
        case RTCP_FMT_STREAM_PAUSE:
            if (parse_rtcp_stream_pause(session, packet) != PJ_SUCCESS)
                rtcp_log_fb_pkt(session, packet, "unable to parse stream pause packets");
            break;
        case RTCP_FMT_TRANSPORT_FEEDBACK:
            if (parse_rtcp_tf(session, packet) != PJ_SUCCESS)
                rtcp_log_fb_pkt(session, packet, "unable to parse transport feedback");
            break;
        case RTCP_FMT_CC:
            if (parse_rtcp_cc(session, packet) == PJ_SUCCESS)
                session->feedback.cc = true;
            break;
        default:
            rtcp_log_fb_pkt(session, packet, "unknown RTP FB");
    }
}

void read_picture_feedback(pjmedia_rtcp_session* session, std::span<const uint8_t> packet, uint8_t fmt,
                           uint32_t features)
{
    pjmedia_rtcp_packet_stat* stat = &session->stat.rtcp;
    pjmedia_rtcp_feedback* feedback = &session->feedback;
    switch (fmt) {
        case RTCP_FMT_PLI:
            feedback->pli_seq = PJMEDIA_RTCP_NO_SEQ;
            if (features & PJMEDIA_RTCP_PLI_HAS_SEQ)
                parse_rtcp_pli_with_seq(session, packet);
            PJ_LOG(4, session->name, "Received RTCP PLI(Picture Loss Indication) with sequence number %u",
                   feedback->pli_seq);
            rtcp_count_received(&stat->pli);
            feedback->pli = true;
            break;
        case RTCP_FMT_RPSI:
            PJ_LOG(4, session->name, "Received RTCP RPSI(Reference Picture Selection Indication)");
            if (parse_rtcp_rpsi(session, packet) != PJ_SUCCESS)
                break;
            rtcp_count_received(&stat->rpsi);
            stat->pli.last_received = stat->rpsi.last_received;
            feedback->rpsi = true;
            break;
        case RTCP_FMT_FIR:
            PJ_LOG(4, session->name, "Received RTCP FIR(Full Intra Request)");
            if (parse_rtcp_fir(session, packet) != PJ_SUCCESS)
                break;
            rtcp_count_received(&stat->fir);
            feedback->fir = true;
            break;
        default:
            rtcp_log_fb_pkt(session, packet, "unknown PS FB");
    }
}

/// Only what the session's peer says about the own streams counts.
void parse_rtcp_fb(pjmedia_rtcp_session* session, std::span<uint8_t> packet, uint32_t features)
{
    if (packet.size() < RTCP_FB_HEADER_SIZE) {
        PJ_LOG(1, session->name, "RTCP Feedback length too small: %zu", packet.size());
        return;
    }
    if (read_be32(&packet[4]) != session->peer_ssrc)
        return;
    const int standard_fmt = session->standard_mode ? static_cast<int>(session->transport_feedback_fmt) : -1;
    const uint8_t fmt = rtcp_map_rx_fb_fmt(packet, standard_fmt);
    if (packet[1] == RTCP_PT_PSFB && fmt == RTCP_FMT_AFB) {
        parse_rtcp_afb(session, packet);
        return;
    }

    const pjmedia_rtcp_sender& sender = *session->sender;
    const uint32_t media_ssrc = read_be32(&packet[8]);
    if (media_ssrc != sender.ssrc) {
        if (media_ssrc != sender.fec_ssrc)
            return;
        rtcp_log_fb_pkt(session, packet, "FEC SSRC detected");
        write_be32(&packet[8], sender.ssrc);
    }
    if (session->standard_mode)
        features = 0;
    if (packet[1] == RTCP_PT_RTPFB)
        read_transport_feedback(session, packet, fmt, features);
    else
        read_picture_feedback(session, packet, fmt, features);
}

uint32_t feedback_flags(std::span<const uint8_t> packet, int standard_fmt)
{
    const uint8_t fmt = rtcp_map_rx_fb_fmt(packet, standard_fmt);
    if (packet[1] == RTCP_PT_RTPFB) {
        switch (fmt) {
            case RTCP_FMT_NACK:
                return PJMEDIA_RTCP_NACK;
            case RTCP_FMT_STREAM_PAUSE:
                return PJMEDIA_RTCP_STREAM_PAUSE;
            case RTCP_FMT_TRANSPORT_FEEDBACK:
                return PJMEDIA_RTCP_TRANSPORT_FEEDBACK;
            case RTCP_FMT_CC:
                return PJMEDIA_RTCP_CC;
            default:
                return 0;
        }
    }
    if (fmt == RTCP_FMT_PLI)
        return PJMEDIA_RTCP_PLI;
    if (fmt == RTCP_FMT_FIR)
        return PJMEDIA_RTCP_FIR;
    if (fmt != RTCP_FMT_AFB)
        return 0;

    if (packet.size() < AFB_HEADER_SIZE) {
        PJ_LOG(1, SENDER, "pjmedia_get_rtcp_flags: RTCP AFB packet common length overflow %zu > %zu", AFB_HEADER_SIZE,
               packet.size());
        return 0;
    }
    switch (read_be32(&packet[12])) {
        case rtcp_fourcc("NPSI"):
            return PJMEDIA_RTCP_NPSI;
        case rtcp_fourcc("REMB"):
            return PJMEDIA_RTCP_REMB;
        case rtcp_fourcc("SBWA"):
            return PJMEDIA_RTCP_SERVER_ALLOCATION;
        default:
            return 0;
    }
}

uint32_t packet_flags(std::span<const uint8_t> packet, int standard_fmt)
{
    switch (packet[1]) {
        case RTCP_PT_SR:
            return PJMEDIA_RTCP_SR;
        case RTCP_PT_RR:
            return PJMEDIA_RTCP_RR;
        case RTCP_PT_SDES:
            return PJMEDIA_RTCP_SDES;
        case RTCP_PT_BYE:
            return PJMEDIA_RTCP_BYE;
        case RTCP_PT_RTPFB:
        case RTCP_PT_PSFB:
            return feedback_flags(packet, standard_fmt);
        case RTCP_PT_XR:
            return PJMEDIA_RTCP_XR;
        case RTCP_PT_REMB:
            return PJMEDIA_RTCP_REMB;
        case RTCP_PT_REMB_RESET:
            return PJMEDIA_RTCP_REMB_RESET;
        case RTCP_PT_REMB_PROBE:
            return PJMEDIA_RTCP_REMB_PROBE;
        default:
            return 0;
    }
}

}  // namespace

void pjmedia_rtcp_parse_compound(pjmedia_rtcp_session* session, uint8_t* buffer, size_t size, bool ignore_peer_estimate,
                                 bool is_video, uint32_t features)
{
    session->stat.rtcp.received++;
    std::span<uint8_t> compound(buffer, size);
    for (std::span<uint8_t> packet; !(packet = take_packet(&compound)).empty();) {
        switch (packet[1]) {
            case RTCP_PT_SR:
            case RTCP_PT_RR:
                parse_rtcp_report(session, packet, ignore_peer_estimate, is_video, features);
                break;
            case RTCP_PT_SDES:
                parse_rtcp_sdes(session, packet);
                break;
            case RTCP_PT_BYE:
                parse_rtcp_bye(session, packet);
                break;
            case RTCP_PT_RTPFB:
            case RTCP_PT_PSFB:
                parse_rtcp_fb(session, packet, features);
                break;
            case RTCP_PT_REMB:
                parse_rtcp_remb(session, packet);
                break;
            case RTCP_PT_REMB_RESET:
                session->feedback.remb_reset = true;
                break;
            case RTCP_PT_REMB_PROBE:
                parse_rtcp_remb_probe(session, packet);
                break;
            default:
                break;
        }
    }
}

bool pjmedia_rtcp_is_rtcp_pkt(const void* buffer, size_t size)
{
    const auto* bytes = static_cast<const uint8_t*>(buffer);
    return size >= RTCP_HEADER_SIZE && bytes[1] >= RTCP_PT_SR && bytes[1] <= RTCP_PT_REMB_PROBE;
}

pj_status_t pjmedia_get_rtcp_flags(const void* buffer, size_t size, uint32_t* flags, int standard_fmt)
{
    if (!buffer || !flags)
        return pj_invalid_arg();
    if (!pjmedia_rtcp_is_rtcp_pkt(buffer, size))
        return PJ_EBUG;
    *flags = 0;
    std::span<const uint8_t> compound(static_cast<const uint8_t*>(buffer), size);
    for (std::span<const uint8_t> packet; !(packet = take_packet(&compound)).empty();)
        *flags |= packet_flags(packet, standard_fmt);
    return PJ_SUCCESS;
}
