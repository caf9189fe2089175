/// RTP sessions: headers of packets that go, and the order of those that come.

#include <pjmedia/rtp.h>

#include <algorithm>
#include <cmath>

#include <pj/log.h>
#include <pj/random.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/errors.h>

namespace {

// Builds RTP headers for outgoing packets, takes incoming ones apart and tracks their order, with
// a session record as the shared state. To send, pjmedia_rtp_get_header_size asks the extender for
// its length and leaves signature and word count in the session's header template;
// pjmedia_rtp_encode_rtp then completes that template and hands out a pointer to it, and
// pjmedia_rtp_update_header_ext rewrites late values in the finished packet. To receive, both
// decode functions run the same steps with different strictness, and pjmedia_rtp_session_update2
// judges the sequence number. A second extender turns the session's single one into a container.
constexpr char SENDER[] = "rtp.c";

constexpr uint8_t VERSION_MASK = 0xC0;
constexpr uint8_t VERSION_2 = 0x80;
constexpr size_t EXT_HEADER_SIZE = 4;

/// The fixed part with the contributing sources.
size_t fixed_size(const pjmedia_rtp_header* header)
{
    // The low four bits of the first byte count the sources, 4 bytes each: 0x82 has two and adds 8
    // bytes.
    return PJMEDIA_RTP_HEADER_SIZE + 4 * (header->first & 0x0F);
}

// Low byte first, the order in which pjmedia_rtp_get_header_size stores a signature. The word
// count next to it is big-endian, so the two must not be read alike.
uint16_t read_signature(const uint8_t* bytes)
{
    return static_cast<uint16_t>(bytes[0] | bytes[1] << 8);
}

// ---- extenders ----

/// Gives the session a container in place of its extender, which moves into it.
pj_status_t wrap_extender(pjmedia_rtp_session* session, pj_pool_t* pool, uint16_t signature)
{
    const pjmedia_rtp_remap& remap = session->remap;
    uint8_t transport_seq_num_id = PJMEDIA_RTP_EXT_TRANSPORT_SEQ_NUM;
    if (remap.enabled)
        transport_seq_num_id = static_cast<uint8_t>(remap.transport_seq_num_id);
    pjmedia_rtp_extender* multi = nullptr;
    const pj_status_t status = rtp_ext_multi_create(pool, signature, transport_seq_num_id, &multi);
    if (status != PJ_SUCCESS)
        return status;
    // Callers come here only while the extender is not a container itself, which rtp_ext_multi_add
    // would refuse. It goes in first and so stands first in the packet. Without an extender the
    // container starts out empty.
    if (session->extender)
        rtp_ext_multi_add(multi, session->extender);
    session->extender = multi;
    return PJ_SUCCESS;
}

// ---- receiving ----

/// The bit in pjmedia_rtp_session::ext_flags for each kind that a packet carried.
constexpr struct {
    uint32_t info_flag;
    pjmedia_rtp_ext_id id;
} RECEIVED_KINDS[] = {
    {PJMEDIA_RTP_HAS_AUDIO_LEVEL, PJMEDIA_RTP_EXT_AUDIO_LEVEL},
    {PJMEDIA_RTP_HAS_OFFSET, PJMEDIA_RTP_EXT_TIME_OFFSET},
    {PJMEDIA_RTP_HAS_FRAME_INFO, PJMEDIA_RTP_EXT_FRAME_INFO},
    {PJMEDIA_RTP_HAS_AUDIO_PIGGYBACK, PJMEDIA_RTP_EXT_AUDIO_PIGGYBACK},
    {PJMEDIA_RTP_HAS_PROBING, PJMEDIA_RTP_EXT_PROBING},
    {PJMEDIA_RTP_HAS_CRC, PJMEDIA_RTP_EXT_CRC},
    {PJMEDIA_RTP_HAS_LTR_INDEX, PJMEDIA_RTP_EXT_LTR_INDEX},
    {PJMEDIA_RTP_HAS_INITIAL_BANDWIDTH, PJMEDIA_RTP_EXT_INITIAL_BANDWIDTH},
    {PJMEDIA_RTP_HAS_SUBSCRIPTION, PJMEDIA_RTP_EXT_STREAM_SUBSCRIPTION},
};

uint32_t received_kinds(const pjmedia_rtp_ext_info* info)
{
    uint32_t kinds = 0;
    for (const auto& kind : RECEIVED_KINDS) {
        // Ids count from 1, so the kind with id 3 sets bit 2.
        if (info->flags & kind.info_flag)
            kinds |= 1u << (kind.id - 1);
    }
    return kinds;
}

// Strict decoding fails on an extension that its reader rejects and on padding that cannot be
// trimmed, and it takes a piggyback offset of 0 literally. Tolerant decoding carries on in these
// cases.
enum class strictness { tolerant, strict };

/// Splits what follows the header. An offset that lies outside of it leaves the payload whole.
void split_payload(byte_cursor* cursor, const pjmedia_rtp_ext_info* info, strictness mode, pjmedia_rtp_packet* out)
{
    const size_t length = byte_cursor_remaining(cursor);
    size_t payload_length = length;
    // With 1200 bytes left and an offset of 1000, the payload gets 1000 bytes and the piggyback
    // 200. An offset of 0 means an empty payload in strict mode, while tolerant mode ignores it
    // and leaves the piggyback empty.
    if (info->flags & PJMEDIA_RTP_HAS_AUDIO_PIGGYBACK && (info->piggyback_offset || mode == strictness::strict))
        payload_length = std::min<size_t>(info->piggyback_offset, length);
    byte_cursor_split(cursor, &out->payload, payload_length);
    byte_cursor_split(cursor, &out->piggyback, length - payload_length);
}

// Moves the cursor past header and extension, then cuts the rest into payload and piggyback. `out`
// is cleared first, and its header points into the packet's own bytes, so it is valid only as long
// as they are. The header is set before the version check, so a failed call can leave it filled
// in.
pj_status_t decode(pjmedia_rtp_session* session, byte_cursor* cursor, pjmedia_rtp_ext_info* info, strictness mode,
                   pjmedia_rtp_packet* out)
{
    *out = {};
    if (byte_cursor_remaining(cursor) < PJMEDIA_RTP_HEADER_SIZE)
        return PJMEDIA_RTP_EINLEN;
    const auto* header = reinterpret_cast<const pjmedia_rtp_header*>(byte_cursor_ptr(cursor));
    out->header = header;
    if ((header->first & VERSION_MASK) != VERSION_2)
        return PJMEDIA_RTP_EINVER;
    // The size check above covers only the fixed part; the contributing sources can still reach
    // beyond the end of the packet.
    if (byte_cursor_skip(cursor, fixed_size(header)) != PJ_SUCCESS)
        return PJMEDIA_RTP_EINLEN;

    if (header->first & PJMEDIA_RTP_EXTENSION_BIT) {
        // An extension that does not fit fails in both modes, because then nobody knows where the
        // payload begins. If only its content is bad, the cursor already stands behind it and a
        // tolerant caller still gets the payload. In that case, and for packets without an
        // extension, ext_flags keeps its earlier value.
        const pj_status_t status = pjmedia_rtp_ext_read_header(cursor, info);
        if (status == PJ_SUCCESS)
            session->ext_flags = received_kinds(info);
        else if (status == PJ_ETOOSMALL || mode == strictness::strict)
            return PJMEDIA_RTP_EINLEN;
        else
            PJ_LOG(3, SENDER, "pjmedia_rtp_decode_rtp failed to parse rtp extension header of data length:%zu",
                   info->consumed);
    }

    split_payload(cursor, info, mode, out);
    const size_t payload_length = out->payload.length;
    // The last payload byte tells how many bytes to drop, itself included. An empty payload has no
    // such byte to look at.
    if (header->first & PJMEDIA_RTP_PADDING_BIT && payload_length > 0) {
        const uint8_t padding = out->payload.base[payload_length - 1];
        if (byte_cursor_trim_end(&out->payload, padding) != PJ_SUCCESS && mode == strictness::strict)
            return PJMEDIA_RTP_EINLEN;
    }
    return PJ_SUCCESS;
}

}  // namespace

// Tells how many milliseconds the clock has run ahead of the RTP timestamps since their common
// reference. With 1040 ms elapsed and a delta of 90000 at 90000 Hz, the result is 1040 - 1000 =
// 40. Packets that are behind give positive numbers.
int16_t rtp_ts_delta_ms(const pj_timestamp* reference, uint32_t rtp_delta, uint32_t clock_rate, bool precise)
{
    pj_timestamp now;
    // Below 1000 Hz the whole ticks per millisecond used further down would be 0, a division by
    // zero.
    if (clock_rate < 1000 || pj_get_timestamp(&now) != PJ_SUCCESS)
        return 0;
    const double elapsed = pj_elapsed_msec_double(reference, &now);
    // The precise form rounds once at the end; the other one cuts both sides to whole milliseconds
    // before it subtracts.
    const double lag = precise ? std::round(elapsed - rtp_delta * 1000.0 / clock_rate)
                               : std::floor(elapsed) - rtp_delta / (clock_rate / 1000);
    const double wrap_ms = std::floor(std::ldexp(1000.0, 32) / clock_rate);  // after so long timestamps begin anew
    // A timestamp slightly before the reference arrives as a huge delta. At 90000 Hz, 900 ticks
    // before it is 4294966396, or 47721848 ms; the wrap of 47721858 ms folds this into a lag of
    // 10. What still exceeds 16 bits is clamped.
    return static_cast<int16_t>(std::clamp<double>(std::remainder(lag, wrap_ms), INT16_MIN, INT16_MAX));
}

pj_status_t pjmedia_rtp_session_setup(pjmedia_rtp_session* session, uint8_t default_pt, uint32_t ssrc,
                                      uint16_t first_seq, const pjmedia_rtp_remap* remap)
{
    *session = {};
    // Both values are replaced by a random one. Zero also stands for "no peer yet" in peer_ssrc.
    if (ssrc == 0 || ssrc == 0xFFFFFFFF)
        ssrc = pj_rand();

    pjmedia_rtp_header& header = session->next.header;
    header.first = VERSION_2;
    header.marker_and_type = default_pt & 0x7F;
    write_be16(header.seq, first_seq);
    write_be32(header.ssrc, ssrc);

    // pjmedia_rtp_encode_rtp increments before it writes, so the first packet sent carries
    // first_seq + 1. Timestamps start from the zero that the reset left in the header.
    session->out_extended_seq = first_seq;
    session->default_pt = default_pt;
    if (remap)
        session->remap = *remap;
    session->is_set_up = true;
    return PJ_SUCCESS;
}

// ---- sending ----

size_t pjmedia_rtp_get_header_size(pjmedia_rtp_session* session)
{
    pjmedia_rtp_header_template& next = session->next;
    const pjmedia_rtp_extender* extender = session->extender;
    size_t length = 0;
    // Call this once before each pjmedia_rtp_encode_rtp, which relies on the signature and word
    // count left here. Asking for the length can change an extender: the frame info kind drops its
    // one-time skip mark. An extender that declines, or wants too much room, leaves a zero
    // signature, which means no extension.
    if (!extender || extender->op->get_len(session->extender, &length) != PJ_SUCCESS ||
        length > PJMEDIA_RTP_MAX_EXT_DATA) {
        std::fill_n(next.ext_signature, 2, 0);
        write_be16(next.ext_words, 0);
        return PJMEDIA_RTP_HEADER_SIZE;
    }
    // Extensions are measured in words of 4 bytes: a length of 5 takes 2 words, so the header
    // grows by 4 + 8 bytes.
    const size_t words = (length + 3) / 4;
    next.ext_signature[0] = static_cast<uint8_t>(extender->op->signature);
    next.ext_signature[1] = static_cast<uint8_t>(extender->op->signature >> 8);
    write_be16(next.ext_words, static_cast<uint16_t>(words));
    return PJMEDIA_RTP_HEADER_SIZE + EXT_HEADER_SIZE + 4 * words;
}

pj_status_t pjmedia_rtp_encode_rtp(pjmedia_rtp_session* session, int pt, bool marker, size_t payload_length,
                                   uint32_t ts_length, const void** out_header, size_t* header_length)
{
    *out_header = nullptr;
    *header_length = 0;
    // Time moves on even when there is nothing to send. With an empty payload the call ends after
    // this, without using up a sequence number, and the caller gets no header.
    pjmedia_rtp_session_add_ts(session, ts_length);
    if (payload_length == 0)
        return PJ_SUCCESS;

    pjmedia_rtp_header_template& next = session->next;
    pjmedia_rtp_header& header = next.header;
    // A type of -1 selects the session's default. Either one goes through the remap table before
    // it is written.
    const uint8_t type = pjmedia_rtp_map_pt(session, static_cast<uint8_t>(pt == -1 ? session->default_pt : pt));
    header.marker_and_type = static_cast<uint8_t>((type & 0x7F) | (marker ? PJMEDIA_RTP_MARKER_BIT : 0));
    write_be16(header.seq, static_cast<uint16_t>(++session->out_extended_seq));
    // The template is reused, so the bit of the packet before must go. It is set again only after
    // the extension has been built.
    header.first &= ~PJMEDIA_RTP_EXTENSION_BIT;
    *out_header = &next;
    *header_length = PJMEDIA_RTP_HEADER_SIZE;

    // The signature comes from the template and not from the extender, so that it belongs to the
    // length that was measured with it.
    const uint16_t signature = read_signature(next.ext_signature);
    if (!session->extender || signature == 0)
        return PJ_SUCCESS;
    const size_t ext_length = size_t{read_be16(next.ext_words)} * 4;
    // What an earlier packet left would be read as part of this one.
    std::fill_n(next.ext_data, ext_length, 0);
    const pjmedia_rtp_ext_op* op = session->extender->op;
    // An extender without `build` leaves zeros here and fills them in later through `update`. If
    // building fails, the packet still goes out with the plain header, and header_length is then
    // smaller than the size announced before.
    if (op->build && op->build(session->extender, &header, next.ext_data, ext_length, payload_length) != PJ_SUCCESS) {
        PJ_LOG(2, SENDER, "pjmedia_rtp_encode_rtp profile_data 0x%X, failed in pjmedia_rtp_ext_build_header_ext.",
               signature);
        return PJ_SUCCESS;
    }
    header.first |= PJMEDIA_RTP_EXTENSION_BIT;
    *header_length += EXT_HEADER_SIZE + ext_length;
    return PJ_SUCCESS;
}

// Meant for the moment of sending, when values such as the level or the transport number are
// known. It works on the packet's own bytes, since the template may already hold a later packet.
// Packets without an extension are left as they are.
pj_status_t pjmedia_rtp_update_header_ext(pjmedia_rtp_session* session, uint8_t* packet, size_t length)
{
    if (!session->extender)
        return PJ_SUCCESS;
    if (length < PJMEDIA_RTP_HEADER_SIZE)
        return PJ_ETOOSMALL;
    const auto* header = reinterpret_cast<const pjmedia_rtp_header*>(packet);
    if (!(header->first & PJMEDIA_RTP_EXTENSION_BIT))
        return PJ_SUCCESS;
    const size_t data_offset = fixed_size(header) + EXT_HEADER_SIZE;
    if (length < data_offset)
        return PJ_ETOOSMALL;

    const uint8_t* ext_header = packet + data_offset - EXT_HEADER_SIZE;
    const pjmedia_rtp_ext_op* op = session->extender->op;
    // A packet built before the container changed its signature no longer matches and stays
    // unchanged.
    if (read_signature(ext_header) != op->signature || !op->update)
        return PJ_SUCCESS;
    const size_t ext_length = size_t{read_be16(ext_header + 2)} * 4;
    // The word count comes from the packet, so it is checked against the real length before an
    // extender may write there.
    if (length < data_offset + ext_length)
        return PJ_ETOOSMALL;
    return op->update(session->extender, header, packet + data_offset, ext_length);
}

void pjmedia_rtp_session_add_ts(pjmedia_rtp_session* session, uint32_t ts_length)
{
    pjmedia_rtp_header& header = session->next.header;
    // The template holds the only copy of the running timestamp. The addition wraps at 32 bits, as
    // RTP timestamps do.
    write_be32(header.timestamp, pjmedia_rtp_timestamp(&header) + ts_length);
}

// Only the three listed types are translated, and only with the remap enabled; others pass through
// unchanged.
uint8_t pjmedia_rtp_map_pt(const pjmedia_rtp_session* session, uint8_t pt)
{
    const pjmedia_rtp_remap& remap = session->remap;
    if (!remap.enabled)
        return pt;
    switch (pt) {
        case 111:
            return remap.opus_pt;
        case 97:
            return remap.h264_pt;
        case 102:
            return remap.vp8_pt;
        default:
            return pt;
    }
}

pj_status_t pjmedia_rtp_session_add_extender(pjmedia_rtp_session* session, pjmedia_rtp_extender* extender,
                                             pj_pool_t* pool)
{
    if (!session || !pool)
        return pj_invalid_arg();
    if (!extender)
        return PJ_EINVAL;
    // A single extender is used directly, without the byte per element that a container costs. The
    // second one brings the container, which takes in the first and then the new one.
    if (!session->extender) {
        session->extender = extender;
        return PJ_SUCCESS;
    }
    if (!rtp_ext_is_multi(session->extender)) {
        const pj_status_t status =
            wrap_extender(session, pool, session->remap.enabled ? PJMEDIA_RTP_SIG_RFC8285 : PJMEDIA_RTP_SIG_SWAPPED);
        if (status != PJ_SUCCESS) {
            PJ_LOG(1, SENDER, "EXT_HDR: Failed to create multiple extension header %d", status);
            return status;
        }
    }
    return rtp_ext_multi_add(session->extender, extender);
}

// Changes the signature of an existing container, or else wraps what the session has, even if that
// is nothing. The pool is used only for wrapping. Unlike its two callers below, this function does
// not check the session for null.
pj_status_t pjmedia_rtp_session_set_multi_ext_sig(pjmedia_rtp_session* session, pj_pool_t* pool, uint16_t signature)
{
    const char* label = signature == PJMEDIA_RTP_SIG_ZERO_RATE ? "zero_rate" : "rfc_bede";
    const bool has_multi = rtp_ext_is_multi(session->extender);
    const pj_status_t status =
        has_multi ? rtp_ext_multi_change_sig(session->extender, signature) : wrap_extender(session, pool, signature);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "%s: Failed to create multiple extension header %d", label, status);
    else
        PJ_LOG(4, SENDER, "%s: %s multiple ext header", label, has_multi ? "changed sig on" : "added");
    return status;
}

pj_status_t pjmedia_rtp_session_use_rfc_bede(pjmedia_rtp_session* session, pj_pool_t* pool)
{
    // Needs the remap, while the zero-rate form needs a session without it, so a session can use
    // only one of the two calls.
    if (!session || !session->remap.enabled)
        return pj_invalid_arg();
    return pjmedia_rtp_session_set_multi_ext_sig(session, pool, PJMEDIA_RTP_SIG_RFC8285);
}

pj_status_t pjmedia_rtp_session_use_zero_rate(pjmedia_rtp_session* session, pj_pool_t* pool)
{
    if (!session || session->remap.enabled)
        return pj_invalid_arg();
    return pjmedia_rtp_session_set_multi_ext_sig(session, pool, PJMEDIA_RTP_SIG_ZERO_RATE);
}

// ---- receiving ----

pj_status_t pjmedia_rtp_decode_rtp(pjmedia_rtp_session* session, uint8_t* packet, size_t length,
                                   pjmedia_rtp_ext_info* ext_info, pjmedia_rtp_packet* out)
{
    byte_cursor cursor;
    byte_cursor_init(&cursor, packet, length);
    // The extension info is not cleared here: readers add their flags to what the caller passes
    // in.
    return decode(session, &cursor, ext_info, strictness::tolerant, out);
}

pj_status_t pjmedia_rtp_decode_rtp_cursor(pjmedia_rtp_session* session, byte_cursor* cursor,
                                          pjmedia_rtp_ext_info* ext_info, pjmedia_rtp_packet* out)
{
    return decode(session, cursor, ext_info, strictness::strict, out);
}

void pjmedia_rtp_session_update2(pjmedia_rtp_session* session, const pjmedia_rtp_header* header, rtp_seq_status* status,
                                 bool check_pt)
{
    const uint32_t ssrc = pjmedia_rtp_ssrc(header);
    const bool is_new = session->peer_ssrc != 0 && session->peer_ssrc != ssrc;
    const uint16_t ssrc_flag = is_new ? PJMEDIA_RTP_SEQ_NEW_SSRC : 0;
    // The new source is remembered before any other check, so the change is reported once, even if
    // this packet is then turned away for its payload type.
    session->peer_ssrc = ssrc;

    if (check_pt && pjmedia_rtp_payload_type(header) != session->default_pt) {
        *status = {static_cast<uint16_t>(PJMEDIA_RTP_SEQ_BAD | PJMEDIA_RTP_SEQ_BAD_PT | ssrc_flag), 0};
        return;
    }
    const uint16_t seq_no = pjmedia_rtp_seq(header);
    const uint32_t timestamp = pjmedia_rtp_timestamp(header);
    // Until a packet has been counted, each one starts the sequence afresh. A first packet that is
    // judged bad therefore does not fix the starting point.
    if (session->received == 0)
        rtp_seq_session_start(&session->seq, seq_no, timestamp);
    rtp_seq_session_update(&session->seq, seq_no, timestamp, status);
    // A restart counts as received even when the packet is also marked bad.
    if (status->flags & PJMEDIA_RTP_SEQ_RESTARTED || !(status->flags & PJMEDIA_RTP_SEQ_BAD))
        ++session->received;
    status->flags |= ssrc_flag;
}
