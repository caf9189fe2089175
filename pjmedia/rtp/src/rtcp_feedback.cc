/// Feedback about the transport and about pictures.

#include <pjmedia/rtcp_feedback.h>

#include <algorithm>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/transport_feedback_util.h>
#include <pjmedia/transport_srtp.h>

#include "rtcp_packets.h"
#include "rtcp_seq_list.h"

namespace {

constexpr size_t WORD = 4;
// Limits one packet to 12 + 127 * 4 = 520 bytes, or 524 with a sequence number.
constexpr size_t MAX_NACK_GROUPS = 127;
constexpr size_t CC_SIZE = 20;
constexpr size_t MAX_TRANSPORT_FEEDBACK = 1200;
constexpr size_t PLI_WITH_SEQ_SIZE = RTCP_FB_HEADER_SIZE + WORD;
constexpr size_t FIR_SIZE = 20;

// An RPSI ends with padding, whose length in bits it tells.
constexpr size_t RPSI_SIZE = 16;
// The fields fill 15 bytes. Without a sequence number one byte of padding makes 16. With it, 2
// more bytes and 3 of padding make 20, which gives the 8 and 24 bits below.
constexpr size_t RPSI_SIZE_WITH_SEQ = 20;
constexpr uint8_t RPSI_PADDING_BITS = 8;
constexpr uint8_t RPSI_PADDING_BITS_WITH_SEQ = 24;

// Entries of a stream pause packet.
constexpr size_t PAUSE_ENTRY_SIZE = 8;
constexpr uint8_t PAUSE_TYPE_PAUSED = 2;

}  // namespace

// ---- missing packets ----

namespace {

// Shared by both NACK builders. A null `seq` leaves out the trailing word.
pj_status_t build_nack(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size, std::span<const uint16_t> missing,
                       const uint32_t* seq)
{
    rtcp_seq_group groups[MAX_NACK_GROUPS];
    size_t count = 0;
    std::span<const uint16_t> rest = missing;
    // Each call takes the numbers of one group off `rest`. What is still there once the groups are
    // full isn't reported in this packet.
    while (count < MAX_NACK_GROUPS && !rest.empty())
        groups[count++] = rtcp_take_seq_group(&rest);

    // Three groups and a sequence number make 12 + 4 * 4 = 28 bytes.
    const size_t length = RTCP_FB_HEADER_SIZE + WORD * (count + (seq ? 1 : 0));
    const pj_status_t status = rtcp_begin_packet(session, buffer, size, length, "pjmedia_rtcp_build_rtcp_nack");
    if (status != PJ_SUCCESS)
        return status;
    pjmedia_rtcp_build_fb_header(session, RTCP_NACK, length, buffer);
    uint8_t* out = buffer + RTCP_FB_HEADER_SIZE;
    for (size_t i = 0; i < count; i++, out += WORD) {
        write_be16(out, groups[i].first);
        write_be16(out + 2, groups[i].following);
    }
    // The number goes behind the last group, where parse_rtcp_nack() looks for it from the end of
    // the packet.
    if (seq)
        write_be32(out, *seq);

    session->stat.rtcp.nack.last_sent = pj_now();
    // Log just the numbers that went into the packet, without those that found no group.
    const std::span<const uint16_t> told = missing.first(missing.size() - rest.size());
    PJ_LOG(4, session->name, "pjmedia_rtcp_build_rtcp_nack report %zu lost packets:%s", told.size(),
           rtcp_format_seq_list(told).c_str());
    return PJ_SUCCESS;
}

void read_nack(pjmedia_rtcp_session* session, std::span<const uint8_t> groups)
{
    pjmedia_rtcp_nack_list* list = &session->stat.rtcp.last_nack_received;
    // The list holds the latest NACK only, so the numbers of the one before are dropped first.
    list->count = 0;
    uint32_t count = 0;
    for (; groups.size() >= WORD; groups = groups.subspan(WORD))
        count += rtcp_add_seq_group({read_be16(&groups[0]), read_be16(&groups[2])}, list);

    // The sum counts all numbers the peer reported, the list those that had room. A difference
    // means that some were lost here.
    if (count > list->count)
        PJ_LOG(2, session->name, "parse_rtcp_nack there are %u lost packets, exceeding seq buffer size %zu", count,
               PJMEDIA_RTCP_MAX_NACKS);
    PJ_LOG(4, session->name, "parse_rtcp_nack %u lost packets are reported:%s", list->count,
           rtcp_format_seq_list({list->seq, list->count}).c_str());
}

}  // namespace

pj_status_t pjmedia_rtcp_build_rtcp_nack(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size,
                                         std::span<const uint16_t> missing)
{
    return build_nack(session, buffer, size, missing, nullptr);
}

pj_status_t pjmedia_rtcp_build_rtcp_nack_with_seq(pjmedia_rtcp_session* session, uint32_t seq, uint8_t* buffer,
                                                  size_t* size, std::span<const uint16_t> missing)
{
    return build_nack(session, buffer, size, missing, &seq);
}

// The trailing sequence number can't be told from one more group by its bytes. The mode and the
// agreed features decide, so both sides must agree on them.
void parse_rtcp_nack(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading& reading)
{
    pjmedia_rtcp_packet_stat* stat = &session->stat.rtcp;
    stat->nack.last_received = pj_now();
    // Set first, so that the number of an earlier NACK doesn't outlive a packet that has none or
    // is too short.
    stat->last_nack_received_seq = PJMEDIA_RTCP_NO_SEQ;
    if (session->standard_mode || !(reading.features & PJMEDIA_RTCP_NACK_HAS_SEQ)) {
        read_nack(session, packet.subspan(RTCP_FB_HEADER_SIZE));
        PJ_LOG(4, session->name, "Received RTCP NACK");
        return;
    }
    // At least one group and the number are needed: 12 + 8 = 20 bytes.
    if (packet.size() < RTCP_FB_HEADER_SIZE + 2 * WORD) {
        PJ_LOG(2, session->name, "rcvd pkt size %zu < min NACK size with seq num", packet.size());
        stat->last_nack_received.count = 0;
        return;
    }
    // In a packet of 24 bytes the number is at 20, and bytes 12 to 19 hold two groups.
    const size_t seq_at = packet.size() - WORD;
    stat->last_nack_received_seq = read_be32(&packet[seq_at]);
    read_nack(session, packet.first(seq_at).subspan(RTCP_FB_HEADER_SIZE));
    PJ_LOG(4, session->name, "Received RTCP NACK with sequence number %u", stat->last_nack_received_seq);
}

// ---- lost pictures ----

pj_status_t pjmedia_rtcp_build_rtcp_pli(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size)
{
    // A plain PLI is nothing but the feedback header.
    const pj_status_t status =
        rtcp_begin_packet(session, buffer, size, RTCP_FB_HEADER_SIZE, "pjmedia_rtcp_build_rtcp_pli");
    if (status == PJ_SUCCESS)
        pjmedia_rtcp_build_fb_header(session, RTCP_PLI, RTCP_FB_HEADER_SIZE, buffer);
    return status;
}

pj_status_t pjmedia_rtcp_build_rtcp_pli_with_seq(pjmedia_rtcp_session* session, uint32_t seq, uint8_t* buffer,
                                                 size_t* size)
{
    const pj_status_t status =
        rtcp_begin_packet(session, buffer, size, PLI_WITH_SEQ_SIZE, "pjmedia_rtcp_build_rtcp_pli");
    if (status != PJ_SUCCESS)
        return status;
    pjmedia_rtcp_build_fb_header(session, RTCP_PLI, PLI_WITH_SEQ_SIZE, buffer);
    write_be32(buffer + RTCP_FB_HEADER_SIZE, seq);
    return PJ_SUCCESS;
}

void parse_rtcp_pli(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading& reading)
{
    // Besides the mode and the feature, the exact size of 16 bytes is asked for. A peer may have
    // the feature and still send a plain PLI, which then counts with PJMEDIA_RTCP_NO_SEQ.
    const bool has_seq =
        !session->standard_mode && (reading.features & PJMEDIA_RTCP_PLI_HAS_SEQ) && packet.size() == PLI_WITH_SEQ_SIZE;
    session->feedback.pli_seq = has_seq ? read_be32(&packet[RTCP_FB_HEADER_SIZE]) : PJMEDIA_RTCP_NO_SEQ;
    PJ_LOG(4, session->name, "Received RTCP PLI(Picture Loss Indication) with sequence number %u",
           session->feedback.pli_seq);
    rtcp_count_received(&session->stat.rtcp.pli);
    // Raised here and not lowered when later packets are read, so a request stays until it is
    // taken.
    session->feedback.pli = true;
}

pj_status_t pjmedia_rtcp_build_rtcp_fir(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size)
{
    const pj_status_t status = rtcp_begin_packet(session, buffer, size, FIR_SIZE, "pjmedia_rtcp_build_rtcp_fir");
    if (status != PJ_SUCCESS)
        return status;
    pjmedia_rtcp_build_fb_header(session, RTCP_FIR, FIR_SIZE, buffer);
    // Peers expect the asking side here, and the number in the last byte.
    write_be32(buffer + 12, session->sender->ssrc);
    // The low byte alone is sent: 300 becomes 44. The counter isn't advanced here, so building
    // again repeats the request under the same number.
    buffer[19] = static_cast<uint8_t>(session->stat.rtcp.fir_seq);
    return PJ_SUCCESS;
}

void parse_rtcp_fir(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading&)
{
    PJ_LOG(4, session->name, "Received RTCP FIR(Full Intra Request)");
    if (packet.size() < FIR_SIZE) {
        PJ_LOG(1, session->name, "parse_rtcp_fir buffer too small");
        return;
    }
    // As in the builder, this place holds the SSRC of the side that asks, so it is compared with
    // the peer and not with the own stream.
    const uint32_t ssrc = read_be32(&packet[12]);
    if (ssrc != session->peer_ssrc) {
        PJ_LOG(1, session->name, "parse_rtcp_fir FIR ssrc %08X is not from peer %08X", ssrc, session->peer_ssrc);
        return;
    }
    rtcp_count_received(&session->stat.rtcp.fir);
    session->feedback.fir = true;
}

pj_status_t pjmedia_rtcp_build_rtcp_rpsi(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size,
                                         uint8_t payload_type, uint8_t ltr_index, const uint16_t* rtp_seq)
{
    const size_t length = rtp_seq ? RPSI_SIZE_WITH_SEQ : RPSI_SIZE;
    const pj_status_t status = rtcp_begin_packet(session, buffer, size, length, "pjmedia_rtcp_build_rtcp_rpsi");
    if (status != PJ_SUCCESS)
        return status;
    pjmedia_rtcp_build_fb_header(session, RTCP_RPSI, length, buffer);
    // The reader finds out from this length whether a sequence number is there, so it must fit the
    // packet size chosen above.
    buffer[12] = rtp_seq ? RPSI_PADDING_BITS_WITH_SEQ : RPSI_PADDING_BITS;
    // Payload types have seven bits, and the top bit of this byte stays clear.
    buffer[13] = payload_type & 0x7F;
    buffer[14] = ltr_index;
    if (rtp_seq)
        write_be16(buffer + 15, *rtp_seq);
    return PJ_SUCCESS;
}

void parse_rtcp_rpsi(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading&)
{
    PJ_LOG(4, session->name, "Received RTCP RPSI(Reference Picture Selection Indication)");
    if (packet.size() < RPSI_SIZE)
        return;
    const uint8_t padding_bits = packet[12];
    // The fields are read as whole bytes, so padding that ends within a byte can't be used.
    if (padding_bits % 8 != 0) {
        PJ_LOG(2, session->name, "Unexpected pad bit size %u in RPSI", padding_bits);
        return;
    }
    // Padding of 8 bits gives 16, and a packet of 16 bytes has no number. Padding of 24 bits gives
    // 18, and a packet of 20 bytes is two longer, so it has one.
    const size_t size_without_seq = 15 + padding_bits / 8;
    const bool has_seq = packet.size() == size_without_seq + 2;
    if (!has_seq && packet.size() != size_without_seq) {
        PJ_LOG(2, session->name, "Unexpected packet size %zu in RPSI", packet.size());
        return;
    }
    pjmedia_rtcp_feedback* feedback = &session->feedback;
    feedback->rpsi_ltr_index = packet[14];
    // Without a number, rpsi_rtp_seq keeps its old value, so check this flag before using it.
    feedback->rpsi_rtp_seq_valid = has_seq;
    if (has_seq)
        feedback->rpsi_rtp_seq = read_be16(&packet[15]);
    PJ_LOG(4, session->name, "Received RPSI for LTR index: %u/RTP Seq Id(isValid %d): %u", feedback->rpsi_ltr_index,
           has_seq, feedback->rpsi_rtp_seq);
    feedback->rpsi = true;
    pjmedia_rtcp_packet_stat* stat = &session->stat.rtcp;
    rtcp_count_received(&stat->rpsi);
    // An RPSI also moves the time of the last PLI, so code that spaces picture requests by that
    // time sees both kinds.
    stat->pli.last_received = stat->rpsi.last_received;
}

// ---- streams that the relay holds back ----

namespace {

/// Takes the padding off the end. False when its length can't be right.
bool cut_padding(const pjmedia_rtcp_session* session, std::span<const uint8_t>* packet)
{
    constexpr uint8_t PADDING_BIT = 0x20;
    if (!((*packet)[0] & PADDING_BIT))
        return true;
    // The last byte tells how many bytes of padding there are, itself included.
    const size_t padding = packet->back();
    // In a packet of 24 bytes at most 12 may be padding, or the cut would reach into the header.
    // Zero is refused because the count includes its own byte.
    if (padding == 0 || padding > packet->size() - RTCP_FB_HEADER_SIZE) {
        PJ_LOG(1, session->name, "Invalid padding, padding size= %zu, common header size= %zu, whole packet size= %zu ",
               padding, RTCP_FB_HEADER_SIZE, packet->size());
        return false;
    }
    *packet = packet->first(packet->size() - padding);
    return true;
}

/// Takes the next entry off the packet.
pj_status_t read_pause_entry(const pjmedia_rtcp_session* session, std::span<const uint8_t>* entries,
                             pjmedia_paused_stream* out)
{
    // The caller makes sure of 8 bytes: the SSRC, the type in the upper half of byte 4, the
    // parameter length in words, and a 16-bit number. One parameter word follows, of which the
    // last two bytes are used. `out` and `entries` change on success only.
    const uint8_t* entry = entries->data();
    const int type = entry[4] >> 4;
    const int parameter_words = entry[5];
    if (type != PAUSE_TYPE_PAUSED) {
        PJ_LOG(1, session->name, "Received packets contains unexpected pause type= %d", type);
        return PJ_EIGNORED;
    }
    if (parameter_words != 1) {
        PJ_LOG(1, session->name, "Received packets contains unexpected parameter length=%d for type= %d",
               parameter_words, type);
        return PJ_EBUG;
    }
    // The fixed part is known to be there, so the subtraction in the log line can't wrap.
    if (entries->size() < PAUSE_ENTRY_SIZE + WORD) {
        PJ_LOG(1, session->name,
               "Invalid length for type specific, type specific size= %zu, the remaining packet size that have not "
               "parsed= %zu ",
               WORD, entries->size() - PAUSE_ENTRY_SIZE);
        return PJ_ETOOSMALL;
    }
    *out = {read_be32(entry), read_be16(entry + 6), read_be16(entry + PAUSE_ENTRY_SIZE + 2)};
    *entries = entries->subspan(PAUSE_ENTRY_SIZE + WORD);
    return PJ_SUCCESS;
}

pj_status_t read_pauses(pjmedia_rtcp_session* session, std::span<const uint8_t> packet)
{
    if (!session->lock)
        return PJ_EIGNORED;  // a peer, and not the relay

    // Held until the return, so whoever takes the same lock never sees the list half filled.
    pj_mutex_guard guard(session->lock);
    pjmedia_stream_pause_list* list = &session->stream_pause;
    // Every failure below leaves the list empty, even if some entries were already written.
    list->count = 0;
    if (!cut_padding(session, &packet))
        return PJ_ETOOSMALL;

    std::span<const uint8_t> rest = packet.subspan(RTCP_FB_HEADER_SIZE);
    uint32_t count = 0;
    while (rest.size() >= PAUSE_ENTRY_SIZE) {
        // Leaving the loop keeps `rest` filled, so the check below refuses the whole packet
        // instead of keeping the first entries.
        if (count == PJMEDIA_RTCP_MAX_PAUSES) {
            PJ_LOG(1, session->name,
                   "Received more FCI entries than expected, the remaining packet size that have not parsed= %zu",
                   rest.size());
            break;
        }
        const pj_status_t status = read_pause_entry(session, &rest, &list->entries[count]);
        if (status != PJ_SUCCESS)
            return status;
        count++;
    }
    // Bytes too few for an entry also end up here, as the loop needs 8.
    if (!rest.empty()) {
        PJ_LOG(1, session->name, "Didn't consume all buffer, bytes left= %zu", rest.size());
        return PJ_ETOOBIG;
    }
    // Set last, once all entries have been read, which makes the list valid as a whole.
    list->count = count;
    return PJ_SUCCESS;
}

}  // namespace

void parse_rtcp_stream_pause(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading&)
{
    // A session without a lock gets here too, since read_pauses() ignores its packets with an
    // error status.
    if (read_pauses(session, packet) != PJ_SUCCESS)
        rtcp_log_fb_pkt(session, packet, "unable to parse stream pause packets");
}

// ---- congestion ----

pj_status_t pjmedia_rtcp_build_rtcp_cc(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size, uint16_t seq,
                                       uint16_t flags, uint32_t rx_bitrate)
{
    const pj_status_t status = rtcp_begin_packet(session, buffer, size, CC_SIZE, "pjmedia_rtcp_build_rtcp_cc");
    if (status != PJ_SUCCESS)
        return status;
    pjmedia_rtcp_build_fb_header(session, RTCP_CC, CC_SIZE, buffer);
    // The flags come before the sequence number on the wire, unlike in the parameter list.
    // parse_rtcp_cc() reads them in the same order.
    write_be16(buffer + 12, flags);
    write_be16(buffer + 14, seq);
    write_be32(buffer + 16, rx_bitrate);
    return PJ_SUCCESS;
}

void parse_rtcp_cc(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading&)
{
    // Checked before anything is stored, so a short packet leaves the last congestion values as
    // they were.
    if (packet.size() < CC_SIZE) {
        PJ_LOG(1, session->name, "CC pkt length too small: %zu", packet.size());
        return;
    }
    pjmedia_rtcp_feedback* feedback = &session->feedback;
    feedback->cc = true;
    feedback->cc_flags = read_be16(&packet[12]);
    feedback->cc_seq = read_be16(&packet[14]);
    feedback->cc_peer_rx_bitrate = read_be32(&packet[16]);
    PJ_LOG(4, session->name, "Received RTCP CC, seq %d, request? %d, gop integrity %d, peer rx bitrate: %u",
           feedback->cc_seq, (feedback->cc_flags & PJMEDIA_RTCP_CC_REQUEST) != 0,
           (feedback->cc_flags & PJMEDIA_RTCP_CC_GOP_INTEGRITY) != 0, feedback->cc_peer_rx_bitrate);
}

// ---- transport-wide feedback ----
//
// In standard mode the packet is a published one: a feedback body that begins with the SSRCs of the header. Among
// clients a list follows the header, and brings the times for measuring the round trip.

namespace {

// The body begins right after the first word of the header and covers both SSRCs.
constexpr size_t STANDARD_BODY_AT = 4;

// Gives the peer what it needs for a round trip: the own time, the peer's last time sent back, and
// how long it was held here. The peer takes the last two from its clock on arrival, as
// rtcp_take_feedback_times() does.
tfb_times own_times(const pjmedia_rtcp_session* session)
{
    uint64_t now = 0;
    pjmedia_rtcp_get_ntp_now(session->sender, &now);
    tfb_times times = {rtcp_ntp_middle32(now), session->transport_feedback.peer_time, 0};
    // Before the first feedback has come there is no arrival to count from, and the delay stays 0.
    if (session->transport_feedback.last_arrival.u64 != 0) {
        uint64_t arrival = 0;
        rtcp_get_ntp(session->sender, session->transport_feedback.last_arrival, &arrival);
        // Both times come from the same clock, so their difference is the holding time in 1/65536
        // s.
        times.delay = rtcp_ntp_middle32(now - arrival);
    }
    return times;
}

}  // namespace

pj_status_t pjmedia_rtcp_build_rtcp_tf(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size,
                                       tfb_receive_state* received)
{
    if (!session || !buffer || !size)
        return pj_invalid_arg();
    // Also keeps `*size - body_at` below from wrapping, as body_at is at most the header size.
    if (*size <= RTCP_FB_HEADER_SIZE) {
        PJ_LOG(1, session->name, "pjmedia_rtcp_build_rtcp_tf buffer too small");
        return PJ_ETOOSMALL;
    }

    const size_t body_at = session->standard_mode ? STANDARD_BODY_AT : RTCP_FB_HEADER_SIZE;
    // The body is held to 1200 bytes even in a larger buffer. The part of the header before it
    // comes on top.
    const std::span<uint8_t> body(buffer + body_at, std::min(*size - body_at, MAX_TRANSPORT_FEEDBACK));
    size_t length = 0;
    float loss_ratio = 0;
    const pj_status_t status = session->standard_mode
                                   ? tfb_build_rtcp_body(received, body, &length, &loss_ratio)
                                   : tfb_build_rtcp(received, own_times(session), body, &length, &loss_ratio);
    if (status != PJ_SUCCESS)
        return status;

    // The builders count from the start of the body, while the header and the caller need the
    // length of the packet.
    length += body_at;
    rtcp_kind kind = RTCP_TRANSPORT_FEEDBACK;
    // The table's format is for clients among themselves. A standard peer expects the number that
    // was negotiated.
    if (session->standard_mode)
        kind.format = static_cast<uint8_t>(session->transport_feedback_fmt);
    // Written after the body for two reasons: the length is known only now, and in standard mode
    // this puts the session's SSRCs over the first 8 bytes of the body.
    pjmedia_rtcp_build_fb_header(session, kind, length, buffer);
    *size = length;
    session->transport_feedback.sent_loss_ratio = loss_ratio;
    rtcp_ema_float(&session->transport_feedback.sent_loss_ratio_average, loss_ratio, session->params.plr_ema_alpha);
    // Reached only when a packet was built, so failed attempts don't count as sent bytes.
    session->stat.rtcp.transport_feedback_bytes_sent += static_cast<uint32_t>(length);
    return PJ_SUCCESS;
}

void parse_rtcp_tf(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading&)
{
    // Counted before parsing, so packets that can't be read are in the sum as well.
    session->stat.rtcp.transport_feedback_bytes_received += static_cast<uint32_t>(packet.size());
    // The packets of the last feedback are given up here, and a failure below leaves an empty
    // list.
    session->transport_feedback.packet_count = 0;
    tfb_times times;
    const pj_status_t status =
        session->standard_mode
            ? tfb_parse_chunk(packet.subspan(STANDARD_BODY_AT), session->transport_feedback.packets,
                              &session->transport_feedback.packet_count)
            : tfb_parse_rtcp(packet.subspan(RTCP_FB_HEADER_SIZE), session->transport_feedback.packets,
                             &session->transport_feedback.packet_count, &times);
    // Packets without room are left out.
    if (status != PJ_SUCCESS && status != PJ_ETOOSMALL) {
        PJ_LOG(2, session->name, "Failed to parse a transport feedback. %d", status);
        rtcp_log_fb_pkt(session, packet, "unable to parse transport feedback");
        session->transport_feedback.packet_count = 0;
        return;
    }
    // Standard feedback carries no times, and `times` is left unfilled in that mode.
    if (!session->standard_mode)
        rtcp_take_feedback_times(session, times.own_time, times.echo, times.delay);
}

// ---- for the relay ----

pj_status_t hbh_srtp_prepare_rtcp_header(uint8_t* packet, size_t length)
{
    constexpr uint8_t EXTENDED = 0x10;  // marks extended reports
    if (!packet || length < RTCP_HEADER_SIZE)
        return pj_invalid_arg();
    // Clears the dialect's mark and leaves the version, the padding bit and the low four bits of
    // the count.
    packet[0] &= static_cast<uint8_t>(~EXTENDED);
    // Puts one fixed SSRC in place of the sender's. The change is made in the caller's buffer, and
    // the original SSRC isn't kept.
    write_be32(packet + 4, PJMEDIA_HBH_SSRC);
    return PJ_SUCCESS;
}
