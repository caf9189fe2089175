/// The walk through a compound: each packet goes to the reader of its kind.

#include <algorithm>
#include <iterator>

#include <pj/log.h>
#include <pj/status.h>

#include "rtcp_packets.h"

namespace {

// Log name for the helpers that have no session at hand.
constexpr char SENDER[] = "rtcp.c";
constexpr uint8_t AFB_FORMAT = 15;  ///< of the application

/// Takes the next packet off the compound. None at its end, and when the packet's length can't be right.
template <class Byte>
std::span<Byte> take_packet(std::span<Byte>* compound)
{
    if (compound->size() < RTCP_HEADER_SIZE)
        return {};
    const uint8_t* header = compound->data();
    // The field holds the length in 32-bit words less one: a value of 2 means 12 bytes.
    const size_t length = (size_t{read_be16(header + 2)} + 1) * 4;
    if (length > compound->size())
        PJ_LOG(2, SENDER, "Received RTCP Payload type %d length overflow %zu > %zu", header[1], length,
               compound->size());
    // The empty result ends the callers' loops, so whatever follows a bad length is dropped.
    // Refusing short lengths also means that the readers can count on a whole header.
    if (length < RTCP_HEADER_SIZE || length > compound->size())
        return {};
    // A view into the caller's buffer, not a copy. What a reader changes in it changes the buffer.
    const std::span<Byte> packet = compound->first(length);
    *compound = compound->subspan(length);
    return packet;
}

struct known_kind {
    rtcp_kind kind;
    uint32_t flag = 0;
    rtcp_reader* read = nullptr;
};
// Built from rtcp_kinds.def, of whose columns the name, the flag and the reader are used here. The
// first row that matches wins.
constexpr known_kind KNOWN_KINDS[] = {
#define RTCP_KIND(name, type, format, letters, flag, reader) {RTCP_##name, flag, reader},
#include "rtcp_kinds.def"
#undef RTCP_KIND
};

bool is_feedback(std::span<const uint8_t> packet)
{
    return packet[1] == RTCP_PT_RTPFB || packet[1] == RTCP_PT_PSFB;
}

// Just four bits are compared, as the fifth bit of the format field marks extended reports in this
// dialect.
bool is_afb(std::span<const uint8_t> packet)
{
    return packet[1] == RTCP_PT_PSFB && (packet[0] & 0x0F) == AFB_FORMAT;
}

/// The feedback format. `standard_fmt` is the one that stands for transport-wide feedback, -1: none does.
uint8_t rtcp_map_rx_fb_fmt(std::span<const uint8_t> packet, int standard_fmt)
{
    const uint8_t fmt = packet[0] & 0x0F;
    // With standard_fmt 5, an RTPFB packet of format 5 gets the format of RTCP_TRANSPORT_FEEDBACK,
    // and the table needs no row for the negotiated number. The value -1 can't match, since fmt
    // lies between 0 and 15.
    return packet[1] == RTCP_PT_RTPFB && fmt == standard_fmt ? RTCP_TRANSPORT_FEEDBACK.format : fmt;
}

/// None when nobody knows it. Feedback of the application has all of its header.
const known_kind* find_kind(std::span<const uint8_t> packet, int standard_fmt)
{
    // The format is filled in for feedback alone. In other packets the same bits hold a count,
    // which would spoil the comparison with the table.
    rtcp_kind kind = {.type = packet[1]};
    if (is_feedback(packet))
        kind.format = rtcp_map_rx_fb_fmt(packet, standard_fmt);
    if (is_afb(packet))
        std::copy_n(&packet[RTCP_FB_HEADER_SIZE], 4, kind.letters);
    const auto* found = std::ranges::find(KNOWN_KINDS, kind, &known_kind::kind);
    return found == std::end(KNOWN_KINDS) ? nullptr : found;
}

/// Only what the session's peer says about the own streams counts; feedback of the application is about none.
bool accept_feedback(const pjmedia_rtcp_session* session, std::span<uint8_t> packet)
{
    const size_t header_size = is_afb(packet) ? RTCP_AFB_HEADER_SIZE : RTCP_FB_HEADER_SIZE;
    // Must come before the reads below and before find_kind(), which takes four letters from
    // behind the feedback header.
    if (packet.size() < header_size) {
        PJ_LOG(1, session->name, "RTCP Feedback length too small: %zu", packet.size());
        return false;
    }
    if (read_be32(&packet[4]) != session->peer_ssrc)
        return false;
    const pjmedia_rtcp_sender& sender = *session->sender;
    const uint32_t media_ssrc = read_be32(&packet[8]);
    if (is_afb(packet) || media_ssrc == sender.ssrc)
        return true;
    if (media_ssrc != sender.fec_ssrc)
        return false;
    rtcp_log_fb_pkt(session, packet, "FEC SSRC detected");
    // The SSRC is rewritten in the buffer itself, so feedback about the FEC stream reaches the
    // readers as feedback about the main one.
    write_be32(&packet[8], sender.ssrc);
    return true;
}

void log_unknown(const pjmedia_rtcp_session* session, std::span<const uint8_t> packet)
{
    if (is_afb(packet))
        PJ_LOG(3, session->name, "Received UNKNOWN RTCP AFB ID %08X", read_be32(&packet[RTCP_FB_HEADER_SIZE]));
    else if (is_feedback(packet))
        rtcp_log_fb_pkt(session, packet, packet[1] == RTCP_PT_RTPFB ? "unknown RTP FB" : "unknown PS FB");
}

uint32_t packet_flags(std::span<const uint8_t> packet, int standard_fmt)
{
    // This path has no accept_feedback() before it, so the room for the letters is checked here. A
    // short packet adds no flags, and the walk goes on.
    if (is_afb(packet) && packet.size() < RTCP_AFB_HEADER_SIZE) {
        PJ_LOG(1, SENDER, "pjmedia_get_rtcp_flags: RTCP AFB packet common length overflow %zu > %zu",
               RTCP_AFB_HEADER_SIZE, packet.size());
        return 0;
    }
    const known_kind* known = find_kind(packet, standard_fmt);
    return known ? known->flag : 0;
}

}  // namespace

// Reads the first 12 bytes, so the packet must hold a whole feedback header.
void rtcp_log_fb_pkt(const pjmedia_rtcp_session* session, std::span<const uint8_t> packet, const char* text)
{
    PJ_LOG(4, session->name,
           "Received RTCP Feedback Message with pt %d, FMT %d. sender ssrc %08X, media ssrc %08X; self ssrc %08X, "
           "peer ssrc %08X: %s",
           packet[1], packet[0] & 0x0F, read_be32(&packet[4]), read_be32(&packet[8]), session->sender->ssrc,
           session->peer_ssrc, text);
}

// A kind with this reader counts as known: its packets pass without a log line and leave no trace
// in the session.
void skip_rtcp(pjmedia_rtcp_session*, std::span<uint8_t>, const rtcp_reading&) {}

void pjmedia_rtcp_parse_compound(pjmedia_rtcp_session* session, uint8_t* buffer, size_t size, bool ignore_peer_estimate,
                                 bool is_video, uint32_t features)
{
    // Counts compounds, not the packets in them, and does so even when the first packet turns out
    // to be malformed.
    session->stat.rtcp.received++;
    const rtcp_reading reading = {ignore_peer_estimate, is_video, features};
    const int standard_fmt = session->standard_mode ? static_cast<int>(session->transport_feedback_fmt) : -1;
    std::span<uint8_t> compound(buffer, size);
    for (std::span<uint8_t> packet; !(packet = take_packet(&compound)).empty();) {
        // Refused feedback is skipped alone, and the packets after it are still read.
        if (is_feedback(packet) && !accept_feedback(session, packet))
            continue;
        if (const known_kind* known = find_kind(packet, standard_fmt))
            known->read(session, packet, reading);
        else
            log_unknown(session, packet);
    }
}

bool pjmedia_rtcp_is_rtcp_pkt(const void* buffer, size_t size)
{
    const auto* bytes = static_cast<const uint8_t*>(buffer);
    // Looks at the type of the first packet only. The range runs from sender reports to the
    // highest type in use here.
    return size >= RTCP_HEADER_SIZE && bytes[1] >= RTCP_SR.type && bytes[1] <= RTCP_REMB_PROBE.type;
}

pj_status_t pjmedia_get_rtcp_flags(const void* buffer, size_t size, uint32_t* flags, int standard_fmt)
{
    if (!buffer || !flags)
        return pj_invalid_arg();
    if (!pjmedia_rtcp_is_rtcp_pkt(buffer, size))
        return PJ_EBUG;
    *flags = 0;
    std::span<const uint8_t> compound(static_cast<const uint8_t*>(buffer), size);
    // Joins the flags of all packets up to the end or the first bad length, and returns success in
    // both cases. No SSRC is compared, as there is no session.
    for (std::span<const uint8_t> packet; !(packet = take_packet(&compound)).empty();)
        *flags |= packet_flags(packet, standard_fmt);
    return PJ_SUCCESS;
}
