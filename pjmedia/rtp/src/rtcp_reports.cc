/// Sender and receiver reports, what a source tells about itself, and its farewell.

#include <algorithm>
#include <cstring>

#include <pj/log.h>
#include <pj/status.h>

#include "rtcp_packets.h"

namespace {

// Writes and reads the RTCP packets with which two peers report reception, describe themselves and
// say goodbye. Reports are built in the sender's own buffer, while descriptions and farewells go
// into the caller's. Building a report block closes the loss interval of its session, so it has
// effects beyond the bytes. On the way in, a report is searched for the block about the own
// stream, checked for its number, and then read into the session's statistics as far as the length
// of the block reaches.
constexpr size_t SENDER_INFO_SIZE = 20;
// The count of blocks has 4 bits in the header.
constexpr size_t MAX_BLOCKS_OF_PACKET = 15;
// The length of a text travels in one byte.
constexpr size_t MAX_TEXT_SIZE = 255;

// A block is as long as what it ends with.
constexpr size_t BLOCK_SIZE = PJMEDIA_RTCP_REPORT_BLOCK_SIZE;
// Flow control takes bytes 32 to 39, the bitmap 40 to 43, the bitrate 44 to 47 and the number 48
// to 51. There is no other sign of which fields are present, so a new field can only go at the
// end.
constexpr size_t BLOCK_SIZE_WITH_FLOW_CONTROL = 40;
constexpr size_t BLOCK_SIZE_WITH_VSCE = 44;
constexpr size_t BLOCK_SIZE_WITH_BITRATE = 48;
constexpr size_t BLOCK_SIZE_WITH_SEQ = 52;

// Bits of the VSCE bitmap.
constexpr uint32_t VSCE_STATE_1 = 0x1;
constexpr uint32_t VSCE_STATE_2 = 0x2;
constexpr uint32_t VSCE_RANDOM_LOSS = 0x4;
constexpr uint32_t VSCE_BURSTY_LOSS = 0x8;

constexpr std::string_view BYE_CALL_TERMINATED = "KO_CALL_TERMINATED";
constexpr std::string_view BYE_SETUP_ERROR = "KO_CALL_SETUP_ERROR";

// Rounds up to a multiple of 4, as the header demands: 17 becomes 20, and 20 stays.
constexpr size_t padded(size_t length)
{
    return (length + 3) & ~size_t{3};
}

// ---- writing reports ----

void pjmedia_rtcp_build_sender_info(pjmedia_rtcp_sender* sender, uint8_t* out)
{
    uint64_t now;
    pjmedia_rtcp_get_ntp_now(sender, &now);
    // Both are NTP times of 64 bits, whole seconds in the upper half and the fraction in the
    // lower, so the difference splits the same way.
    const uint64_t since_last_packet = now - sender->last_ntp_time;
    const uint64_t seconds = since_last_packet >> 32;
    const uint64_t fraction = since_last_packet & 0xFFFFFFFF;
    // Carries the RTP time of the last packet forward to now. With a clock rate of 16000 and 1.5 s
    // gone by, `seconds` gives 16000 and the fraction 0x80000000 gives 8000, together 24000.
    const uint64_t rtp_ts = sender->last_rtp_ts + seconds * sender->clock_rate + (fraction * sender->clock_rate >> 32);
    write_be32(out, static_cast<uint32_t>(now >> 32));
    write_be32(out + 4, static_cast<uint32_t>(now));
    // Cut to 32 bits, so it wraps as RTP time does.
    write_be32(out + 8, static_cast<uint32_t>(rtp_ts));
    write_be32(out + 12, sender->sent.packets);
    write_be32(out + 16, static_cast<uint32_t>(sender->sent.octets));
    // From here on is_sr_due() says no until another packet is sent, unless `force_sr` is set.
    // Whoever needs its answer must ask before the header is built.
    sender->packets_at_last_sr = sender->sent.packets;
}

/// The part of a report before its blocks. Returns its length.
size_t build_report_header(pjmedia_rtcp_sender* sender, bool is_sr, size_t blocks, size_t block_size, uint8_t* packet)
{
    const size_t length = RTCP_HEADER_SIZE + (is_sr ? SENDER_INFO_SIZE : 0);
    // The length in the header already counts the blocks, which the caller has yet to write behind
    // it.
    pjmedia_rtcp_build_common_header(sender, is_sr ? RTCP_SR : RTCP_RR, static_cast<uint8_t>(blocks),
                                     length + blocks * block_size, packet);
    if (is_sr)
        pjmedia_rtcp_build_sender_info(sender, packet + RTCP_HEADER_SIZE);
    return length;
}

/// Before the first packet there is no RTP time to tell.
bool is_sr_due(const pjmedia_rtcp_sender& sender)
{
    // Even `force_sr` can't bring about a sender report while nothing has been sent. Otherwise one
    // is due when packets went out since the last, and a receiver report does when none did.
    return sender.sent.packets != 0 && (sender.force_sr || sender.sent.packets != sender.packets_at_last_sr);
}

// Covers the time since the last report and begins a new interval, so it may be called just once
// for each block: a second call would find nothing expected and nothing received.
uint8_t take_fraction_lost(pjmedia_rtcp_session* session)
{
    const pjmedia_loss_ring& ring = session->reception.loss_ring;
    const uint32_t expected = ring.expected - session->reception.expected_at_last_report;
    const uint32_t received = ring.received - session->reception.received_at_last_report;
    session->reception.expected_at_last_report = ring.expected;
    session->reception.received_at_last_report = ring.received;
    // The ratio from transport feedback replaces the own count. 0.25 becomes 64, and 1.0 is held
    // at 255, as 256 wouldn't fit into the byte.
    if (session->params.use_tp_fb_plr)
        return static_cast<uint8_t>(std::clamp(session->transport_feedback.sent_loss_ratio * 256, 0.0f, 255.0f));
    return rtcp_fraction_lost(expected, received);
}

/// Writes BLOCK_SIZE bytes.
void pjmedia_rtcp_build_report_block(pjmedia_rtcp_session* session, uint32_t estimate, uint8_t* block)
{
    pjmedia_rtcp_rx_stat* rx = &session->stat.rx;
    // Must precede the fraction, so that the counts it is drawn from are up to date.
    rtcp_update_lost(session);
    rx->fraction_lost = take_fraction_lost(session);
    rtcp_ema_u32(&rx->fraction_lost_average, rx->fraction_lost, session->params.plr_ema_alpha);

    // The two fields about the peer's sender report stay 0 if none has come; read_reception()
    // takes that as no round-trip time. What lies beyond BLOCK_SIZE isn't cleared.
    std::memset(block, 0, BLOCK_SIZE);
    write_be32(block, session->peer_ssrc);
    block[4] = static_cast<uint8_t>(rx->fraction_lost);
    const pjmedia_loss_ring& ring = session->reception.loss_ring;
    write_be24(block + 5, ring.expected - ring.received);
    // `cycles` counts in the upper half: 0x00020000 and a highest number of 5 give 0x00020005.
    write_be32(block + 8, (session->reception.seq.cycles & 0xFFFF0000) + session->reception.seq.max_seq);
    // Jitter is kept in sixteenths of an RTP unit for precision: 320 is sent as 20.
    write_be32(block + 12, session->reception.jitter >> 4);
    if (session->last_sr.is_set && session->last_sr.lsr != 0) {
        const pj_timestamp now = pj_now();
        // How long ago the sender report came, in 1/65536 s: half a second is 32768. An arrival
        // later than now would turn into a huge unsigned number, so it is held at 0.
        const auto since_sr = static_cast<int64_t>(now.u64 - session->last_sr.arrival.u64);
        write_be32(block + 16, session->last_sr.lsr);
        write_be32(block + 20, static_cast<uint32_t>(std::max<int64_t>(rtcp_ticks_to_units(since_sr, 65536), 0)));
    }
    // The standard block ends at 24 bytes. These two fields go beyond it, and a session in
    // standard mode doesn't read them.
    write_be32(block + 24, rx->bytes);
    write_be32(block + 28, estimate);

    pj_gettimeofday(&session->stat.rtcp.last_report_sent_time);
    // Counted when the block is built; whether the packet gets sent isn't known here.
    rtcp_count_sent(&session->stat.rtcp.reports);
}

/// A report about one session. Its only block has everything, and a number when there is one.
pj_status_t build_extended_report(pjmedia_rtcp_session* session, const pjmedia_rtcp_report_values* values,
                                  const uint32_t* seq, const void** packet, size_t* size)
{
    if (!session || !session->sender || !values || !packet || !size)
        return pj_invalid_arg();
    pjmedia_rtcp_sender* sender = session->sender;
    const size_t block_size = seq ? BLOCK_SIZE_WITH_SEQ : BLOCK_SIZE_WITH_BITRATE;
    // The packet lies in the sender's buffer, so the next report of any session with this sender
    // overwrites it. It has to be sent or copied before.
    const size_t header_size = build_report_header(sender, is_sr_due(*sender), 1, block_size, sender->report);
    uint8_t* block = sender->report + header_size;
    pjmedia_rtcp_build_report_block(session, values->estimate, block);
    // All these fields are written even when they are 0, because the block was cleared only up to
    // BLOCK_SIZE and the buffer may hold an older report.
    write_be32(block + 32, sender->flow_control.bitrate);
    write_be16(block + 36, sender->flow_control.max_width);
    write_be16(block + 38, sender->flow_control.frame_rate);
    write_be32(block + 40, values->vsce_bitmap);
    write_be32(block + 44, values->rx_bitrate);
    if (seq)
        write_be32(block + 48, *seq);
    *packet = sender->report;
    *size = header_size + block_size;
    return PJ_SUCCESS;
}

// ---- reading reports ----

/// The block about the own stream, or about its error correction: that one's SSRC is put right. A block that is alone
/// takes all the room there is.
std::span<uint8_t> find_own_block(const pjmedia_rtcp_session* session, size_t count, std::span<uint8_t> blocks)
{
    // An empty span stands for no block about the own stream; the caller can still use the
    // sender's part of the report.
    if (count == 0 || blocks.size() < BLOCK_SIZE || session->ignore_report_blocks)
        return {};
    const pjmedia_rtcp_sender& sender = *session->sender;
    // The header may claim more blocks than the packet has bytes for, so the smaller number
    // counts.
    const size_t present = std::min(count, blocks.size() / BLOCK_SIZE);
    // With several blocks each has the basic size, since nothing would tell where a longer one
    // ends. A lone block of 52 bytes is returned whole, with its extra fields.
    const size_t size = present == 1 ? blocks.size() : BLOCK_SIZE;
    for (size_t i = 0; i < present; i++) {
        const std::span<uint8_t> block = blocks.subspan(i * BLOCK_SIZE, size);
        const uint32_t ssrc = read_be32(block.data());
        if (ssrc == sender.ssrc)
            return block;
        // A peer that has heard nobody yet reports about SSRC 0. Among several blocks that is about somebody else, also
        // when there is no error correction.
        if (ssrc == sender.fec_ssrc && (ssrc != 0 || present == 1)) {
            PJ_LOG(2, session->name, "Found RR with FEC SSRC");
            write_be32(block.data(), sender.ssrc);
            return block;
        }
    }
    return {};
}

// Equal numbers are not newer. Near the end of 32 bits a small number counts as newer: 5 after
// 4294967290 does, but 5 after 1000 doesn't.
bool is_newer_report(uint32_t seq, uint32_t last_seq)
{
    constexpr uint32_t WRAP_DISTANCE = 400;
    const bool wrapped = seq < WRAP_DISTANCE && last_seq > 0xFFFFFFFF - WRAP_DISTANCE - 1;
    return seq > last_seq || wrapped;
}

/// False for a report that came before, or after a newer one.
bool accept_report_seq(pjmedia_rtcp_session* session, std::span<const uint8_t> block, uint32_t features, bool is_sr)
{
    // Too short for any extra field, or no block at all: there is nothing to compare, and what is
    // remembered of earlier numbers stays.
    if (block.size() <= BLOCK_SIZE)
        return true;
    // Needs both the agreed feature and the room, as a longer block alone doesn't prove that these
    // bytes are a number.
    const bool has_seq = (features & PJMEDIA_RTCP_RR_HAS_SEQ) && block.size() >= BLOCK_SIZE_WITH_SEQ;
    const uint32_t seq = has_seq ? read_be32(&block[48]) : 0;
    // The first numbered report is accepted whatever its number, since `has_rr_seq` is still
    // false.
    session->last_rr_was_duplicate = has_seq && session->has_rr_seq && !is_newer_report(seq, session->last_rr_seq);
    if (session->last_rr_was_duplicate) {
        PJ_LOG(3, session->name, "Ignoring RR with seq_num %u since it is dupe (has SR %d)", seq, is_sr);
        return false;
    }
    // A longer block without a number also forgets the last one, so that the next numbered report
    // starts afresh.
    session->has_rr_seq = has_seq;
    session->last_rr_seq = seq;
    return true;
}

void read_sender_info(pjmedia_rtcp_session* session, const uint8_t* info)
{
    // The middle of the NTP time, as rtcp_ntp_middle32() takes it: seconds 0x12345678 and a
    // fraction starting with 0x9ABC give 0x56789ABC. The next report block sends it back to the
    // peer.
    session->last_sr.lsr = read_be32(info) << 16 | read_be16(info + 4);
    session->last_sr.rtp_ts = read_be32(info + 8);
    // The delay told to the peer is counted from here, so it should be the packet's arrival rather
    // than the moment of parsing.
    session->last_sr.arrival = rtcp_get_now_ref(session->arrival);
    session->last_sr.is_set = true;
    session->feedback.sr = true;
}

/// How much sound was in each packet since the peer last told of new ones. In an outage the voice may change over to
/// longer packets.
void measure_packets(pjmedia_rtcp_session* session)
{
    const pjmedia_rtcp_sent& sent = session->sender->sent;
    const uint32_t packets = sent.packets - session->packets_told_of;
    const uint32_t sound = sent.sound - session->sound_told_of;
    // Without new packets or sound the former length stays, which also avoids a division by 0. Ten
    // packets with 9600 units of sound give 960.
    if (packets > 0 && sound > 0)
        session->sent_packet_length = sound / packets;
    // The marks move on even if nothing could be measured.
    session->packets_told_of = sent.packets;
    session->sound_told_of = sent.sound;
}

/// How the peer receives the own stream: the first part of every block.
void read_reception(pjmedia_rtcp_session* session, const uint8_t* block, bool ignore_peer_estimate)
{
    pjmedia_rtcp_tx_stat* tx = &session->stat.tx;
    // Kept before anything is overwritten: the growth of the loss and the highest sequence number
    // are judged against it.
    session->stat.previous_tx = *tx;
    tx->fraction_lost = block[4];
    rtcp_ema_u32(&tx->fraction_lost_average, tx->fraction_lost, session->params.plr_ema_alpha);
    tx->lost = read_be24(block + 5);
    // What had been sent, failed attempts included, when this report arrived; it gives the loss
    // figures something to be compared with.
    tx->told_of = session->sender->sent.packets + session->sender->sent.errors;
    tx->ext_highest_seq = read_be32(block + 8);
    // An unchanged number means that the peer has heard nothing new, so the interval goes on. This
    // comes before the loss period, which uses the length measured here.
    if (tx->ext_highest_seq != session->stat.previous_tx.ext_highest_seq)
        measure_packets(session);
    // Only growth makes a sample. The count may also fall, and the unsigned difference would then
    // be huge. From 7 to 10 with packets of 960 units is 2880 units, or 60 ms at 48000 a second.
    if (const uint32_t before = session->stat.previous_tx.lost; tx->lost > before)
        rtcp_add_sample(&tx->loss_period, rtcp_loss_period(session, tx->lost - before, session->sent_packet_length));
    // Comes in RTP units: 480 at a clock rate of 48000 are 10000 microseconds.
    rtcp_add_sample(&tx->jitter, rtcp_units_to_usec(read_be32(block + 12), session->clock_rate));

    const uint32_t lsr = read_be32(block + 16);
    const uint32_t dlsr = read_be32(block + 20);
    // 0 in either means that the peer has no sender report to refer to, and rtcp_add_report_rtt()
    // requires both.
    if (lsr != 0 && dlsr != 0)
        rtcp_add_report_rtt(session, lsr, dlsr);

    // In standard mode the block is taken to end here, so the peer's byte count and estimate keep
    // their former values.
    if (session->standard_mode)
        return;
    session->stat.peer.rx_bytes = read_be32(block + 24);
    if (!ignore_peer_estimate)
        session->stat.peer.rx_estimate = read_be32(block + 28);
}

void read_flow_control(pjmedia_rtcp_session* session, const uint8_t* fields, bool is_video)
{
    pjmedia_flow_control* flow_control = &session->stat.peer.flow_control;
    *flow_control = {read_be32(fields), read_be16(fields + 4), read_be16(fields + 6)};
    // For video a value beyond its limit becomes 0, each field by itself: a width of 1280 stays,
    // 1281 is dropped, and the other two are untouched. Audio keeps what was sent.
    if (is_video) {
        if (flow_control->bitrate > 1'000'000)
            flow_control->bitrate = 0;
        if (flow_control->max_width > 1280)
            flow_control->max_width = 0;
        if (flow_control->frame_rate > 30)
            flow_control->frame_rate = 0;
    }
    if (flow_control->bitrate != 0 || flow_control->max_width != 0 || flow_control->frame_rate != 0)
        PJ_LOG(4, session->name, "RR flow control params: bitrate: %u, max_width: %u, FPS: %u", flow_control->bitrate,
               flow_control->max_width, flow_control->frame_rate);
}

// Bursty loss goes before random, and the first state before the second. A bitmap of 0xD, with
// both kinds of loss and the first state, gives loss type 2 and state 1.
void read_vsce(pjmedia_rtcp_session* session, uint32_t bitmap)
{
    session->stat.peer.vsce_bitmap = bitmap;
    pjmedia_rtcp_tx_stat* tx = &session->stat.tx;
    tx->loss_type = bitmap & VSCE_BURSTY_LOSS ? 2 : bitmap & VSCE_RANDOM_LOSS ? 1 : 0;
    tx->receiver_state = bitmap & VSCE_STATE_1 ? 1 : bitmap & VSCE_STATE_2 ? 2 : 0;
}

void read_peer_bitrate(pjmedia_rtcp_session* session, uint32_t bitrate)
{
    pjmedia_rtcp_peer_stat* peer = &session->stat.peer;
    peer->rx_bitrate = bitrate;
    // Remembers when the peer last told of receiving something; a report of 0 leaves that time
    // alone.
    if (bitrate != 0)
        peer->rx_bitrate_nonzero_time = pj_now();
    // Zeros enter the filter too, so the smoothed rate can fall when the peer receives nothing.
    if (session->sender->extended_reports)
        rtcp_ema_filter_update2(&peer->rx_bitrate_filter, static_cast<float>(bitrate),
                                session->params.rx_bitrate_ema_alpha);
}

void log_report(const pjmedia_rtcp_session* session, bool is_video, bool is_extended)
{
    const pjmedia_rtcp_stat& stat = session->stat;
    // Round-trip times are kept in microseconds and shown in milliseconds; a lost fraction of 64
    // is shown as 0.25.
    PJ_LOG(3, session->name,
           "Rx RTCP RR: %c, rtt=%d, rtt_ema=%u, rtt_min_ema=%u, total lost=%u, lost ratio=%f, last_seq=%u, "
           "total received %uB, rbe %ubps",
           is_video ? 'V' : 'A', stat.rtt.normalised.total.last / 1000, stat.rtt.average / 1000,
           stat.rtt.min_average / 1000, stat.tx.lost, stat.tx.fraction_lost / 256.0, stat.tx.ext_highest_seq,
           stat.peer.rx_bytes, stat.peer.rx_estimate);
    if (is_extended)
        PJ_LOG(3, session->name, "Rx RTCP RR: cur rx bitrate: %u, VSCE bitmap: %u", stat.peer.rx_bitrate,
               stat.peer.vsce_bitmap);
}

// ---- texts ----

/// The texts of a description in the order of their types, from 1 on.
constexpr pj_str_t pjmedia_rtcp_sdes::*SDES_ITEMS[] = {
    &pjmedia_rtcp_sdes::cname,    &pjmedia_rtcp_sdes::name, &pjmedia_rtcp_sdes::email, &pjmedia_rtcp_sdes::phone,
    &pjmedia_rtcp_sdes::location, &pjmedia_rtcp_sdes::tool, &pjmedia_rtcp_sdes::note,
};

/// Writes a text behind its length. Returns the byte after it.
uint8_t* write_text(uint8_t* out, std::string_view text)
{
    *out++ = static_cast<uint8_t>(text.size());
    // No terminator follows. Callers must have checked the text against MAX_TEXT_SIZE, or its
    // length wouldn't fit the byte before it.
    return std::copy(text.begin(), text.end(), out);
}

}  // namespace

// ---- writers ----

pj_status_t pjmedia_rtcp_build_rtcp_report(pjmedia_rtcp_session* session, const pjmedia_rtcp_report_values* values,
                                           const void** packet, size_t* size)
{
    return build_extended_report(session, values, nullptr, packet, size);
}

// The number lets the peer drop a late or repeated report, provided that it knows of the feature.
// The block grows from 48 to 52 bytes.
pj_status_t pjmedia_rtcp_build_rtcp_report_with_seq(pjmedia_rtcp_session* session,
                                                    const pjmedia_rtcp_report_values* values, uint32_t seq,
                                                    const void** packet, size_t* size)
{
    return build_extended_report(session, values, &seq, packet, size);
}

// Puts the blocks of several sessions into one compound, under the sender of the first. Like the
// other reports it lies in that sender's buffer until the next one is built.
pj_status_t pjmedia_rtcp_build_rtcp_report_multi(pjmedia_rtcp_session* const* sessions, size_t count,
                                                 const void** packet, size_t* size)
{
    if (!sessions || count == 0 || !sessions[0]->sender || !packet || !size)
        return pj_invalid_arg();
    pjmedia_rtcp_sender* sender = sessions[0]->sender;
    bool is_sr = is_sr_due(*sender);
    uint8_t* end = sender->report;
    // Sessions beyond PJMEDIA_RTCP_MAX_REPORT_BLOCKS are left out without an error.
    std::span left(sessions, std::min(count, PJMEDIA_RTCP_MAX_REPORT_BLOCKS));
    while (!left.empty()) {
        // Twenty sessions, where the limit allows them, make one packet of 15 blocks and another
        // of 5.
        const std::span reported = left.first(std::min(left.size(), MAX_BLOCKS_OF_PACKET));
        left = left.subspan(reported.size());
        // Blocks have the basic size here, as find_own_block() can recognise extra fields only in
        // a lone one.
        end += build_report_header(sender, is_sr, reported.size(), BLOCK_SIZE, end);
        for (pjmedia_rtcp_session* session : reported) {
            pjmedia_rtcp_build_report_block(session, session->local_estimate, end);
            end += BLOCK_SIZE;
        }
        // The sender's part is told once; further packets of the compound are receiver reports.
        is_sr = false;
    }
    *packet = sender->report;
    *size = static_cast<size_t>(end - sender->report);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_rtcp_build_rtcp_sdes(const pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size,
                                         const pjmedia_rtcp_sdes* description)
{
    if (!description)
        return pj_invalid_arg();
    size_t length = RTCP_HEADER_SIZE + 1;  // a zero byte ends the items
    // Measures first, so that nothing is written when a text is too long or the buffer too small.
    // The loop below must skip the same empty texts, or the length would be wrong.
    for (const auto item : SDES_ITEMS) {
        const size_t text_size = pj_str_view(description->*item).size();
        if (text_size > MAX_TEXT_SIZE)
            return pj_invalid_arg();
        length += text_size == 0 ? 0 : 2 + text_size;
    }
    // A name of 5 bytes alone needs 8 + 1 + 2 + 5 = 16, which needs no padding. The final zero and
    // any padding come from the clearing in rtcp_begin_packet().
    length = padded(length);
    if (const pj_status_t status = rtcp_begin_packet(session, buffer, size, length, "rtcp_sdes"); status != PJ_SUCCESS)
        return status;

    pjmedia_rtcp_build_common_header(session->sender, RTCP_SDES, 1, length, buffer);
    uint8_t* out = buffer + RTCP_HEADER_SIZE;
    uint8_t type = 0;
    for (const auto item : SDES_ITEMS) {
        // Counts empty texts too, because the type follows from the position: with just `cname`
        // and `tool` the types are 1 and 6.
        type++;
        if (const std::string_view text = pj_str_view(description->*item); !text.empty()) {
            *out++ = type;
            out = write_text(out, text);
        }
    }
    return PJ_SUCCESS;
}

pj_status_t pjmedia_rtcp_build_rtcp_bye(const pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size,
                                        const pj_str_t* reason)
{
    const std::string_view text = reason ? pj_str_view(*reason) : std::string_view();
    if (text.size() > MAX_TEXT_SIZE)
        return pj_invalid_arg();
    // Without a reason the header is the whole packet. A reason of 18 bytes needs 8 + 1 + 18 = 27,
    // padded to 28.
    const size_t length = padded(RTCP_HEADER_SIZE + (text.empty() ? 0 : 1 + text.size()));
    if (const pj_status_t status = rtcp_begin_packet(session, buffer, size, length, "rtcp_bye"); status != PJ_SUCCESS)
        return status;

    pjmedia_rtcp_build_common_header(session->sender, RTCP_BYE, 1, length, buffer);
    if (!text.empty())
        write_text(buffer + RTCP_HEADER_SIZE, text);
    return PJ_SUCCESS;
}

// ---- readers ----

void parse_rtcp_report(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading& reading)
{
    // One reader serves both kinds, which differ only in the sender's part before the blocks.
    const bool is_sr = packet[1] == RTCP_SR.type;
    const size_t header_size = RTCP_HEADER_SIZE + (is_sr ? SENDER_INFO_SIZE : 0);
    if (packet.size() < header_size)
        return;
    const std::span<uint8_t> block = find_own_block(session, packet[0] & 0x0F, packet.subspan(header_size));
    // Checked before anything is stored, so an outdated report can't replace the time of a newer
    // sender report either.
    if (!accept_report_seq(session, block, reading.features, is_sr))
        return;
    if (is_sr)
        read_sender_info(session, &packet[RTCP_HEADER_SIZE]);
    // A sender report without a block about the own stream still counts for its time, but not as a
    // report on reception.
    if (block.empty())
        return;

    read_reception(session, block.data(), reading.ignore_peer_estimate);
    // Audio takes these limits only if the parameter asks for it, even when the block has them.
    if (block.size() >= BLOCK_SIZE_WITH_FLOW_CONTROL &&
        (reading.is_video || session->params.fix_audio_low_data_mode_receiver_device))
        read_flow_control(session, &block[32], reading.is_video);
    if (block.size() >= BLOCK_SIZE_WITH_VSCE)
        read_vsce(session, read_be32(&block[40]));
    else
        session->stat.peer.vsce_bitmap = 0;
    if (block.size() >= BLOCK_SIZE_WITH_BITRATE)
        read_peer_bitrate(session, read_be32(&block[44]));
    log_report(session, reading.is_video, block.size() >= BLOCK_SIZE_WITH_BITRATE);

    // Reached only with an accepted block about the own stream.
    session->feedback.report = true;
    pj_gettimeofday(&session->stat.rtcp.last_report_received_time);
    rtcp_count_received(&session->stat.rtcp.reports);
}

void parse_rtcp_sdes(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading&)
{
    // The old texts point into the buffer that is filled anew below, so they must go first.
    session->peer_sdes = {};
    std::span<char> room = session->peer_sdes_text;
    std::span<const uint8_t> items = packet.subspan(RTCP_HEADER_SIZE);
    // A type of 0 ends the list, which also keeps the index `type - 1` below from going under 0.
    while (items.size() >= 2 && items[0] != 0) {
        const size_t type = items[0];
        const size_t length = items[1];
        items = items.subspan(2);
        // An item that claims more than the packet holds ends the reading; those before it are
        // kept.
        if (length > items.size())
            return;
        // Unknown types, from 8 on, and texts too long for the remaining room are passed over, and
        // a shorter one after them may still fit. Of a repeated type the last one stored wins.
        if (type <= std::size(SDES_ITEMS) && length < room.size()) {
            std::copy_n(items.begin(), length, room.begin());
            session->peer_sdes.*SDES_ITEMS[type - 1] = {room.data(), static_cast<int64_t>(length)};
            room = room.subspan(length);
        }
        // Moves on by the stated length whether or not the text was stored, or the next item would
        // be read from the middle of this one.
        items = items.subspan(length);
    }
}

void parse_rtcp_bye(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading&)
{
    // Without a reason no flag is set and nothing is logged.
    if (packet.size() < RTCP_HEADER_SIZE + 2 || packet[RTCP_HEADER_SIZE] == 0)
        return;
    // The stated length is cut to the bytes that are really there.
    const size_t length = std::min<size_t>(packet[RTCP_HEADER_SIZE], packet.size() - RTCP_HEADER_SIZE - 1);
    const std::string_view reason(reinterpret_cast<const char*>(&packet[RTCP_HEADER_SIZE + 1]), length);
    // The whole text must match. A setup error also counts as a terminated call, so it sets both
    // flags; any other reason leaves them as they were.
    if (reason == BYE_CALL_TERMINATED || reason == BYE_SETUP_ERROR) {
        session->feedback.bye_call_terminated = true;
        session->feedback.bye_setup_error = reason == BYE_SETUP_ERROR;
    }
    PJ_LOG(4, session->name, "Received RTCP BYE, reason: %.*s, rtcp_bye_ko_call_terminated: %d",
           static_cast<int>(length), reason.data(), session->feedback.bye_call_terminated);
}
