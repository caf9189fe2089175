/// Extensions with feedback for the peer. Each has its own schedule.

#include <algorithm>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/time.h>
#include <pjmedia/rtp_extenders.h>

#include "rtp_ext_kinds.h"

namespace {

// Writes feedback for the peer into RTP header extensions and reads what the peer sent. Setters
// store values in an extender, and its table of operations turns them into bytes: the length step
// decides whether the element is due and how long it is, the build step fills it, and the update
// step writes what depends on the time of sending. An element that is not due answers PJ_EIGNORED.
// The parsers go the other way, from a byte cursor into the shared info, where flags tell which
// values arrived. Lengths are settled before the bytes are written, so later changes to an
// extender must fit the room already given.
constexpr char SENDER[] = "rtp_ext";

/// A time of 0 means that it never happened.
bool has_happened(const pj_timestamp& time)
{
    return time.u64 != 0;
}

// ---- fast ramp ----

struct fast_ramp_extender : pjmedia_rtp_extender {
    // Fills the bytes in the build step too. The update step writes them again with a newer time.
    bool write_at_build = false;
    bool with_rate = false;
    // Time then counts from the zero timestamp instead of the reference, and a bit in the element
    // tells the peer so.
    bool own_clock = false;
    uint8_t state_a = 0;  ///< 2 bits, like the next
    uint8_t state_b = 0;
    uint8_t stop = 0;   ///< 3 bits
    uint16_t rate = 0;  ///< 13 bits
    // Added to the time since the reference, and unused with the own clock.
    uint32_t offset_ms = 0;
    pj_timestamp reference;
    static const pjmedia_rtp_ext_op OP;
};

constexpr uint16_t MAX_RAMP_RATE = 0x1FFF;

pj_status_t fast_ramp_get_len(pjmedia_rtp_extender* ext, size_t* length)
{
    *length = static_cast<fast_ramp_extender*>(ext)->with_rate ? 4 : 2;
    return ext->enabled ? PJ_SUCCESS : PJ_EIGNORED;
}

pj_status_t fast_ramp_update(pjmedia_rtp_extender* ext, const pjmedia_rtp_header*, uint8_t* data, size_t length)
{
    if (length < 2)
        return PJ_EBUG;
    const auto* ramp = static_cast<fast_ramp_extender*>(ext);
    const pj_timestamp zero, current = pj_now();
    // Rounded to the nearest step below: 100 ms gives 108 >> 4 = 6, which the peer reads as 96 ms.
    // The field wraps after 2048 steps, about 33 seconds, and the wrapped 0 is sent as 1.
    const uint64_t msec = ramp->own_clock ? pj_elapsed_msec64(&zero, &current)
                                          : pj_elapsed_msec64(&ramp->reference, &current) + ramp->offset_ms;
    // 11 bits in steps of 16 ms. A zero would mean that there is no time.
    const auto time = std::max<uint64_t>((msec + 8) >> 4 & 0x7FF, 1);
    // From the top: two bits, two bits, one clock bit and 11 bits of time. States 2 and 1 with the
    // own clock and time 5 give 0x9805.
    write_be16(data, static_cast<uint16_t>(ramp->state_a << 14 | ramp->state_b << 12 | ramp->own_clock << 11 | time));
    // The rate may have been switched on after two bytes were reserved. It then waits for the next
    // packet.
    if (ramp->with_rate && length >= 4)
        write_be16(data + 2, static_cast<uint16_t>(ramp->stop << 13 | ramp->rate));
    return PJ_SUCCESS;
}

pj_status_t fast_ramp_build(pjmedia_rtp_extender* ext, const pjmedia_rtp_header* header, uint8_t* data, size_t length,
                            size_t)
{
    const bool at_once = static_cast<fast_ramp_extender*>(ext)->write_at_build;
    return at_once ? fast_ramp_update(ext, header, data, length) : PJ_SUCCESS;
}

const pjmedia_rtp_ext_op fast_ramp_extender::OP = {RTP_SIG_FAST_RAMP, PJMEDIA_RTP_EXT_FAST_RAMP, fast_ramp_get_len,
                                                   fast_ramp_build, fast_ramp_update};

pj_status_t parse_fast_ramp(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    // A kind that was not agreed on is left unread.
    if (!info->accept_fast_ramp)
        return PJ_EIGNORED;
    uint8_t bytes[2];
    if (byte_cursor_read(data, bytes, 2) != PJ_SUCCESS)
        return PJ_EINVAL;
    const uint16_t word = read_be16(bytes);
    info->ramp_state_a = word >> 14;
    info->ramp_state_b = word >> 12 & 3;
    info->ramp_has_clock = word >> 11 & 1;
    // Steps go back to milliseconds, so a time field of 5 becomes 80.
    info->ramp_time_ms = (word & 0x7FF) * 16;

    // The second word is optional. Without it, stop and rate are set to 0 and the element is still
    // valid.
    const uint16_t rate_word = byte_cursor_read(data, bytes, 2) == PJ_SUCCESS ? read_be16(bytes) : 0;
    info->ramp_stop = rate_word >> 13;
    info->ramp_rate = rate_word & MAX_RAMP_RATE;
    // Set only after the first word was read, so a truncated element does not raise it.
    info->flags |= PJMEDIA_RTP_HAS_PROBING;
    return PJ_SUCCESS;
}

// ---- fast REMB ----

struct fast_remb_extender : pjmedia_rtp_extender {
    // Used for the log only.
    bool is_video = false;
    uint32_t bitrate = 0;
    bool pending = false;  ///< sent without waiting for the interval
    pj_timestamp sent_at;
    static const pjmedia_rtp_ext_op OP;

    const char* stream() const { return is_video ? "V" : "A"; }
};

pj_status_t fast_remb_get_len(pjmedia_rtp_extender* ext, size_t* length)
{
    const auto* remb = static_cast<fast_remb_extender*>(ext);
    *length = 4;
    // Neither a forced bitrate nor an elapsed interval overrides these two conditions.
    if (!remb->enabled || remb->bitrate == RTP_EXT_NO_BITRATE)
        return PJ_EIGNORED;
    // The first one goes out at once. After that an interval of 1000 ms is over at 1001 ms, unless
    // a forced bitrate is pending.
    const bool due = remb->pending || !has_happened(remb->sent_at) || pj_msec_since(remb->sent_at) > remb->interval_ms;
    return due ? PJ_SUCCESS : PJ_EIGNORED;
}

pj_status_t fast_remb_build(pjmedia_rtp_extender* ext, const pjmedia_rtp_header*, uint8_t* data, size_t, size_t)
{
    auto* remb = static_cast<fast_remb_extender*>(ext);
    PJ_LOG(4, SENDER, "EXT HDR: sending fast REMB bitrate %u, stream: %s", remb->bitrate, remb->stream());
    write_be32(data, remb->bitrate);
    // The interval restarts as soon as the bytes are written, and a forced request is used up with
    // them.
    remb->sent_at = pj_now();
    remb->pending = false;
    return PJ_SUCCESS;
}

// There is no update step, because the bitrate does not depend on the time of sending. The
// signature is shared with the fast receiver report, and the kind tells them apart.
const pjmedia_rtp_ext_op fast_remb_extender::OP = {RTP_SIG_FAST_FEEDBACK, PJMEDIA_RTP_EXT_FAST_REMB, fast_remb_get_len,
                                                   fast_remb_build, nullptr};

pj_status_t parse_fast_remb(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    if (!info->accept_fast_remb)
        return PJ_EIGNORED;
    uint8_t bytes[4];
    if (byte_cursor_read(data, bytes, 4) != PJ_SUCCESS)
        return PJ_EINVAL;
    info->fast_remb = read_be32(bytes);
    info->flags |= PJMEDIA_RTP_HAS_FEEDBACK;
    return PJ_SUCCESS;
}

// ---- fast receiver report ----

/// What a report holds, in the order in which it follows the first byte.
enum fast_rr_part : uint8_t {
    FAST_RR_TIMES = 4,    ///< LSR and DLSR, 4 bytes each
    FAST_RR_LOSSES = 2,   ///< fraction, 1 byte, and total, 3 bytes
    FAST_RR_BITRATE = 1,  ///< 3 bytes
};

struct fast_rr_extender : pjmedia_rtp_extender {
    // The gap that even a forced report must keep from the one before.
    uint32_t forced_min_interval_ms = 0;
    bool forced = false;
    // Gathers what the setters supplied since the last report, and is also the first byte sent.
    // The values themselves outlive a report, but go out again only when their bit is set anew.
    uint8_t parts = 0;  ///< fast_rr_part
    rtp_last_sr last_sr;
    uint8_t loss = 0;
    uint32_t total_lost = 0;
    uint32_t bitrate = 0;
    pj_timestamp sent_at;
    static const pjmedia_rtp_ext_op OP;

    size_t length() const
    {
        // With all parts this is 1 + 8 + 4 + 3 = 16 bytes, and with times and losses 13. Without
        // any part it is the first byte alone.
        return 1 + (parts & FAST_RR_TIMES ? 8 : 0) + (parts & FAST_RR_LOSSES ? 4 : 0) +
               (parts & FAST_RR_BITRATE ? 3 : 0);
    }
};

pj_status_t fast_rr_get_len(pjmedia_rtp_extender* ext, size_t* length)
{
    const auto* report = static_cast<fast_rr_extender*>(ext);
    *length = report->length();
    if (!report->enabled)
        return PJ_EIGNORED;
    // The first report does not wait for either interval.
    if (!has_happened(report->sent_at))
        return PJ_SUCCESS;
    const uint32_t elapsed = pj_msec_since(report->sent_at);
    // A forced report is due when its gap is reached, a regular one only when its interval is
    // exceeded. With 100 and 1000 ms that is at 100 and at 1001 ms.
    const bool due = report->forced ? elapsed >= report->forced_min_interval_ms : elapsed > report->interval_ms;
    return due ? PJ_SUCCESS : PJ_EIGNORED;
}

/// Since the last sender report, in 1/65536 s.
uint32_t delay_since(const rtp_last_sr& last_sr)
{
    // An LSR of 0 stands for no sender report yet, and the delay is 0 along with it, as in RTCP.
    if (last_sr.lsr == 0)
        return 0;
    const pj_timestamp current = pj_now();
    // The product needs 64 bits and comes before the division to keep the fraction. A delay of 1.5
    // s is 1500000 us and gives 98304.
    return static_cast<uint32_t>(static_cast<uint64_t>(pj_elapsed_usec_double(&last_sr.arrival, &current)) * 65536 /
                                 1'000'000);
}

/// Only now, because it tells how much time passed.
pj_status_t fast_rr_update(pjmedia_rtp_extender* ext, const pjmedia_rtp_header*, uint8_t* data, size_t length)
{
    auto* report = static_cast<fast_rr_extender*>(ext);
    // Parts that came after the header was built wait for the next packet.
    if (report->length() > length)
        return PJ_ETOOSMALL;

    // Taken once, so that the packet and the log show the same delay.
    const uint32_t dlsr = delay_since(report->last_sr);
    *data++ = report->parts;
    if (report->parts & FAST_RR_TIMES) {
        write_be32(data, report->last_sr.lsr);
        write_be32(data + 4, dlsr);
        data += 8;
    }
    if (report->parts & FAST_RR_LOSSES) {
        data[0] = report->loss;
        write_be24(data + 1, report->total_lost);
        data += 4;
    }
    // A bitrate that does not fit in 24 bits is sent as the largest that does.
    if (report->parts & FAST_RR_BITRATE)
        write_be24(data, std::min<uint32_t>(report->bitrate, 0xFFFFFF));

    // The upper 16 bits of the delay are whole seconds and the lower ones a fraction: 98304 is
    // logged as 1s:500ms.
    PJ_LOG(4, SENDER,
           "EXT HDR: sending fast RR bitrate %u, loss_perc: %u, total_loss:%u, lsr: %u, dlsr: %u (%us:%03ums)",
           report->bitrate, report->loss, report->total_lost, report->last_sr.lsr, dlsr, dlsr >> 16,
           (dlsr & 0xFFFF) * 1000 >> 16);
    // Reached only after the report was written. When the room was too small, the parts and the
    // forced mark remain for the next packet.
    report->sent_at = pj_now();
    report->forced = false;
    report->parts = 0;
    return PJ_SUCCESS;
}

// There is no build step. The update step writes the whole element, because the delay has to be
// fresh.
const pjmedia_rtp_ext_op fast_rr_extender::OP = {RTP_SIG_FAST_FEEDBACK, PJMEDIA_RTP_EXT_FAST_RR, fast_rr_get_len,
                                                 nullptr, fast_rr_update};

pj_status_t parse_fast_rr(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    if (!info->accept_fast_rr)
        return PJ_EIGNORED;
    uint8_t bytes[8];
    if (byte_cursor_read(data, &info->fast_rr_parts, 1) != PJ_SUCCESS)
        return PJ_EINVAL;
    // Raised before the parts are read, so a truncated report returns PJ_EINVAL with the flag set.
    // Go by the status first.
    info->flags |= PJMEDIA_RTP_HAS_FEEDBACK;
    // The parts follow in the order in which fast_rr_update writes them, and each is read only if
    // its bit is set. Other bits stay visible in fast_rr_parts, but no bytes are read for them.
    if (info->fast_rr_parts & FAST_RR_TIMES) {
        if (byte_cursor_read(data, bytes, 8) != PJ_SUCCESS)
            return PJ_EINVAL;
        info->fast_rr_lsr = read_be32(bytes);
        info->fast_rr_dlsr = read_be32(bytes + 4);
    }
    if (info->fast_rr_parts & FAST_RR_LOSSES) {
        if (byte_cursor_read(data, bytes, 4) != PJ_SUCCESS)
            return PJ_EINVAL;
        info->fast_rr_loss = bytes[0];
        info->fast_rr_total_lost = read_be24(bytes + 1);
    }
    if (info->fast_rr_parts & FAST_RR_BITRATE) {
        if (byte_cursor_read(data, bytes, 3) != PJ_SUCCESS)
            return PJ_EINVAL;
        info->fast_rr_bitrate = read_be24(bytes);
    }
    return PJ_SUCCESS;
}

// ---- long-term references ----

/// The first byte of the extended form. What it announces follows in this order.
enum ltr_flag : uint8_t {
    LTR_HAS_INDEX = 0x01,
    LTR_HAS_SECOND = 0x02,
    LTR_HAS_ID = 0x04,
    LTR_HAS_RTP_SEQ = 0x08,
    LTR_MORE_FLAGS = 0x80,  ///< another byte of flags follows
};
/// Marks the second field in the short form.
constexpr uint8_t LTR_SECOND_BIT = 0x80;

struct ltr_index_extender : pjmedia_rtp_extender {
    // Presence and value have setters of their own, so a value can be stored while its field is
    // switched off.
    struct field {
        bool present = false;
        uint8_t value = 0;
    };
    struct pair {
        bool pending = false;
        uint8_t ltr_id = 0;
        uint16_t rtp_seq = 0;
    };

    field a;
    field b;
    // Selects the form with a leading byte of flags. The pair can be sent only in that form.
    bool extended = false;
    pair outgoing;
    // Kept for the getter only and not written to packets.
    pair incoming;
    static const pjmedia_rtp_ext_op OP;
};

pj_status_t ltr_index_get_len(pjmedia_rtp_extender* ext, size_t* length)
{
    const auto* ltr = static_cast<ltr_index_extender*>(ext);
    *length = ltr->a.present + ltr->b.present;
    // One byte for the flags, and three for the id and the sequence number. With field a and a
    // pending pair that makes 1 + 1 + 3 = 5.
    if (ltr->extended)
        *length += 1 + (ltr->outgoing.pending ? 3 : 0);
    // The short form can be empty, and is then left out. The extended form has at least its flags.
    return ltr->enabled && *length ? PJ_SUCCESS : PJ_EIGNORED;
}

pj_status_t ltr_index_build(pjmedia_rtp_extender* ext, const pjmedia_rtp_header*, uint8_t* data, size_t, size_t)
{
    const auto* ltr = static_cast<ltr_index_extender*>(ext);
    if (!ltr->extended) {
        // Each byte of the short form carries 7 bits of value, and the top bit tells the fields
        // apart. A value of 5 is sent as 0x05 for a and as 0x85 for b.
        if (ltr->a.present)
            *data++ = ltr->a.value & ~LTR_SECOND_BIT;
        if (ltr->b.present)
            *data = ltr->b.value | LTR_SECOND_BIT;
        return PJ_SUCCESS;
    }

    // The id and the sequence number are announced together or not at all.
    const int pair_flags = ltr->outgoing.pending ? LTR_HAS_ID | LTR_HAS_RTP_SEQ : 0;
    *data++ =
        static_cast<uint8_t>((ltr->a.present ? LTR_HAS_INDEX : 0) | (ltr->b.present ? LTR_HAS_SECOND : 0) | pair_flags);
    if (ltr->a.present)
        *data++ = ltr->a.value;
    if (ltr->b.present)
        *data++ = ltr->b.value;
    // Sending does not clear the pair. It is repeated in later packets until
    // ltr_index_extender_clear removes it.
    if (ltr->outgoing.pending) {
        *data = ltr->outgoing.ltr_id;
        write_be16(data + 1, ltr->outgoing.rtp_seq);
    }
    return PJ_SUCCESS;
}

const pjmedia_rtp_ext_op ltr_index_extender::OP = {RTP_SIG_LTR_INDEX, PJMEDIA_RTP_EXT_LTR_INDEX, ltr_index_get_len,
                                                   ltr_index_build, nullptr};

pj_status_t parse_short_ltr_index(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    const size_t length = byte_cursor_remaining(data);
    // There is at most one byte for each of the two fields.
    if (length < 1 || length > 2)
        return PJ_EINVAL;
    for (uint8_t byte = 0; byte_cursor_read(data, &byte, 1) == PJ_SUCCESS;) {
        const uint8_t value = byte & ~LTR_SECOND_BIT;
        // The fields are known by this bit and not by their place, so they may come in either
        // order or alone. If both bytes have the same mark, the later one wins.
        if (byte & LTR_SECOND_BIT) {
            info->ltr_second = value;
            info->flags |= PJMEDIA_RTP_HAS_LTR_SECOND;
        } else {
            info->ltr_index = value;
            info->flags |= PJMEDIA_RTP_HAS_LTR_INDEX;
        }
    }
    return PJ_SUCCESS;
}

pj_status_t parse_extended_ltr_index(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    uint8_t flags = 0;
    if (byte_cursor_read(data, &flags, 1) != PJ_SUCCESS)
        return PJ_EINVAL;
    // Further bytes of flags are skipped, up to the first without the top bit. They stand before
    // all fields: 0x81, 0x00, 0x07 is an index of 7.
    for (uint8_t more = flags; more & LTR_MORE_FLAGS;) {
        if (byte_cursor_read(data, &more, 1) != PJ_SUCCESS)
            return PJ_EINVAL;
    }

    // The first byte of flags already names the fields, so all 8 bits here are value and no mask
    // is applied.
    if (flags & LTR_HAS_INDEX) {
        if (byte_cursor_read(data, &info->ltr_index, 1) != PJ_SUCCESS)
            return PJ_EINVAL;
        info->flags |= PJMEDIA_RTP_HAS_LTR_INDEX;
    }
    if (flags & LTR_HAS_SECOND) {
        if (byte_cursor_read(data, &info->ltr_second, 1) != PJ_SUCCESS)
            return PJ_EINVAL;
        info->flags |= PJMEDIA_RTP_HAS_LTR_SECOND;
    }
    if (flags & LTR_HAS_ID) {
        if (byte_cursor_read(data, &info->ltr_id, 1) != PJ_SUCCESS)
            return PJ_EINVAL;
        // The id and the sequence number have marks of their own outside the common flags, and
        // either can come without the other.
        info->has_ltr_id = true;
    }
    if (flags & LTR_HAS_RTP_SEQ) {
        uint8_t bytes[2];
        if (byte_cursor_read(data, bytes, 2) != PJ_SUCCESS)
            return PJ_EINVAL;
        info->ltr_rtp_seq = read_be16(bytes);
        info->has_ltr_rtp_seq = true;
    }
    return PJ_SUCCESS;
}

// ---- stream subscription ----

/// Of a container's element, which holds 16 bytes at most.
constexpr uint8_t SSRCS_PER_PACKET = 3;

struct stream_subscription_extender : pjmedia_rtp_extender {
    // The request is repeated in packets from this moment until the interval is over.
    pj_timestamp updated_at;
    rtp_stream_subscription request;
    uint16_t version = 0;  ///< of the first SSRCs. Those that find no room follow under the next one.
    /// What the next packet carries.
    uint8_t data[3 + 4 * SSRCS_PER_PACKET] = {};
    static const pjmedia_rtp_ext_op OP;

    bool is_split() const { return request.count > SSRCS_PER_PACKET; }
};

pj_status_t stream_subscription_get_len(pjmedia_rtp_extender* ext, size_t* length)
{
    // The bytes are composed here and only copied in the build step. Length and content then
    // belong to the same half of the request, even if the time passes the middle in between.
    auto* subscription = static_cast<stream_subscription_extender*>(ext);
    if (!subscription->enabled)
        return PJ_EIGNORED;
    const uint32_t age_ms = pj_msec_since(subscription->updated_at);
    // The request has been repeated for its full time. The extender switches itself off until the
    // next update.
    if (age_ms > subscription->interval_ms) {
        subscription->enabled = false;
        return PJ_EIGNORED;
    }

    // A receiver acts on each version once, so both parts get half of the time.
    const rtp_stream_subscription& request = subscription->request;
    // For five SSRCs held for 1000 ms, the first three go out up to 500 ms, and the other two
    // after that up to 1000 ms.
    const bool is_rest = subscription->is_split() && age_ms > subscription->interval_ms / 2;
    const uint8_t first = is_rest ? SSRCS_PER_PACKET : 0;
    // The second part is capped at three as well.
    const uint8_t count = std::min<uint8_t>(request.count - first, SSRCS_PER_PACKET);
    uint8_t* data = subscription->data;
    data[0] = static_cast<uint8_t>((request.subscribe ? 0x80 : 0) | count);
    // The rest counts as the next version, because under the same one the receiver would take it
    // for a repeat. The cast lets the number wrap from 65535 to 0.
    write_be16(data + 1, static_cast<uint16_t>(subscription->version + is_rest));
    for (uint8_t i = 0; i < count; ++i)
        write_be32(data + 3 + 4 * i, request.ssrc[first + i]);
    *length = 3 + 4 * count;
    return PJ_SUCCESS;
}

pj_status_t stream_subscription_build(pjmedia_rtp_extender* ext, const pjmedia_rtp_header*, uint8_t* data,
                                      size_t length, size_t)
{
    // A reference keeps the type of the array, so that sizeof below gives its 15 bytes and not the
    // size of a pointer.
    const auto& bytes = static_cast<stream_subscription_extender*>(ext)->data;
    std::copy_n(bytes, std::min(length, sizeof(bytes)), data);
    return PJ_SUCCESS;
}

const pjmedia_rtp_ext_op stream_subscription_extender::OP = {
    RTP_SIG_STREAM_SUBSCRIPTION, PJMEDIA_RTP_EXT_STREAM_SUBSCRIPTION, stream_subscription_get_len,
    stream_subscription_build, nullptr};

// ---- loss info ----

struct loss_info_extender : pjmedia_rtp_extender {
    static constexpr uint8_t MAX_RUN = 0x0F;

    pj_timestamp sent_at;
    uint8_t loss_fraction = 0;
    uint8_t longest_loss_run = 0;
    static const pjmedia_rtp_ext_op OP;
};

pj_status_t loss_info_get_len(pjmedia_rtp_extender* ext, size_t* length)
{
    auto* info = static_cast<loss_info_extender*>(ext);
    if (!info->enabled || pj_msec_since(info->sent_at) < info->interval_ms)
        return PJ_EIGNORED;
    // The interval restarts here, because the update step does not touch the extender. Asking for
    // the length a second time for one packet would find it not due.
    info->sent_at = pj_now();
    *length = 2;
    return PJ_SUCCESS;
}

pj_status_t loss_info_update(pjmedia_rtp_extender* ext, const pjmedia_rtp_header*, uint8_t* data, size_t length)
{
    if (length < 2)
        return PJ_EBUG;
    const auto* info = static_cast<loss_info_extender*>(ext);
    // The run has four bits, so a loss of 20 packets in a row is sent as 15. The upper four bits
    // stay 0.
    data[0] = std::min(info->longest_loss_run, loss_info_extender::MAX_RUN);
    data[1] = info->loss_fraction;
    return PJ_SUCCESS;
}

const pjmedia_rtp_ext_op loss_info_extender::OP = {RTP_SIG_LOSS_INFO, PJMEDIA_RTP_EXT_LOSS_INFO, loss_info_get_len,
                                                   nullptr, loss_info_update};

}  // namespace

// ---- fast ramp ----

pj_status_t fast_ramp_extender_create(pj_pool_t* pool, bool write_at_build, pjmedia_rtp_extender** out)
{
    fast_ramp_extender ramp;
    ramp.write_at_build = write_at_build;
    return rtp_extender_create(pool, ramp, out);
}

void fast_ramp_extender_set_mode(pjmedia_rtp_extender* ext, bool enabled, bool with_rate)
{
    auto* ramp = rtp_extender_as<fast_ramp_extender>(ext);
    // The setter has no result, so the status is dropped and nothing is changed.
    if (!ramp)
        return void(pj_invalid_arg());
    ramp->enabled = enabled;
    // This changes the length of the element from the next length step on.
    ramp->with_rate = with_rate;
}

void fast_ramp_extender_set_state(pjmedia_rtp_extender* ext, uint8_t a, uint8_t b)
{
    auto* ramp = rtp_extender_as<fast_ramp_extender>(ext);
    if (!ramp)
        return void(pj_invalid_arg());
    // Cut to two bits, so that a larger value cannot spill into the neighbouring fields of the
    // word.
    ramp->state_a = a & 3;
    ramp->state_b = b & 3;
}

void fast_ramp_extender_set_timing(pjmedia_rtp_extender* ext, bool own_clock, uint32_t offset_ms,
                                   const pj_timestamp* reference)
{
    auto* ramp = rtp_extender_as<fast_ramp_extender>(ext);
    if (!ramp)
        return void(pj_invalid_arg());
    ramp->own_clock = own_clock;
    ramp->offset_ms = offset_ms;
    // Without a new reference the old one stays.
    if (reference)
        ramp->reference = *reference;
}

void fast_ramp_extender_set_rate(pjmedia_rtp_extender* ext, uint8_t stop, uint16_t rate)
{
    auto* ramp = rtp_extender_as<fast_ramp_extender>(ext);
    if (!ramp)
        return void(pj_invalid_arg());
    ramp->stop = stop & 7;
    // The rate is limited while stop is cut to its three bits: 9000 becomes 8191, but a stop of 9
    // becomes 1.
    ramp->rate = std::min(rate, MAX_RAMP_RATE);
}

pj_status_t rtp_ext_register_fast_ramp()
{
    // The signature and kind are those of the extender's own table, so that both directions agree.
    return rtp_ext_register_parser(RTP_SIG_FAST_RAMP, PJMEDIA_RTP_EXT_FAST_RAMP, parse_fast_ramp);
}

// ---- fast REMB ----

pj_status_t fast_remb_extender_create(pj_pool_t* pool, uint32_t send_interval_ms, bool is_video,
                                      pjmedia_rtp_extender** out)
{
    fast_remb_extender remb;
    remb.interval_ms = send_interval_ms;
    remb.is_video = is_video;
    PJ_LOG(4, SENDER, "EXT_HDR: fast_remb_extender_create, stream: %s", remb.stream());
    return rtp_extender_create(pool, remb, out);
}

void fast_remb_extender_set_enable(pjmedia_rtp_extender* ext, bool enable)
{
    auto* remb = rtp_extender_as<fast_remb_extender>(ext);
    if (!remb)
        return void(pj_invalid_arg());
    if (remb->enabled != enable)
        PJ_LOG(4, SENDER, "EXT_HDR: setting fast REMB enable from %d to %d, stream: %s", remb->enabled, enable,
               remb->stream());
    remb->enabled = enable;
}

pj_status_t fast_remb_extender_set_bitrate(pjmedia_rtp_extender* ext, uint32_t bitrate, bool force)
{
    auto* remb = rtp_extender_as<fast_remb_extender>(ext);
    if (!remb)
        return pj_invalid_arg();
    // RTP_EXT_NO_BITRATE stops the sending, even while a forced request is pending.
    remb->bitrate = bitrate;
    // A later call without force does not take back a request that is still waiting.
    remb->pending |= force;
    return PJ_SUCCESS;
}

pj_status_t rtp_ext_register_fast_remb()
{
    return rtp_ext_register_parser(RTP_SIG_FAST_FEEDBACK, PJMEDIA_RTP_EXT_FAST_REMB, parse_fast_remb);
}

// ---- fast receiver report ----

pj_status_t fast_rr_extender_create(pj_pool_t* pool, uint32_t send_interval_ms, uint32_t forced_min_interval_ms,
                                    pjmedia_rtp_extender** out)
{
    PJ_LOG(4, SENDER, "EXT_HDR: fast_rr_extender_created");
    fast_rr_extender report;
    report.interval_ms = send_interval_ms;
    report.forced_min_interval_ms = forced_min_interval_ms;
    return rtp_extender_create(pool, report, out);
}

void fast_rr_extender_set_enable(pjmedia_rtp_extender* ext, bool enable)
{
    auto* report = rtp_extender_as<fast_rr_extender>(ext);
    if (!report)
        return void(pj_invalid_arg());
    if (report->enabled != enable)
        PJ_LOG(4, SENDER, "EXT_HDR: setting fast_rr enable from %d to %d", report->enabled, enable);
    report->enabled = enable;
}

pj_status_t fast_rr_extender_set_send_interval(pjmedia_rtp_extender* ext, uint32_t interval_ms)
{
    auto* report = rtp_extender_as<fast_rr_extender>(ext);
    if (!report)
        return pj_invalid_arg();
    if (report->interval_ms != interval_ms)
        PJ_LOG(4, SENDER, "fast_rr_ext send_interval_ms updated (%u)ms -> (%u)ms", report->interval_ms, interval_ms);
    report->interval_ms = interval_ms;
    return PJ_SUCCESS;
}

pj_status_t fast_rr_extender_set_lsr(pjmedia_rtp_extender* ext, const rtp_last_sr& last_sr, bool force)
{
    auto* report = rtp_extender_as<fast_rr_extender>(ext);
    if (!report)
        return pj_invalid_arg();
    report->last_sr = last_sr;
    // Parts add up over several calls until a report takes them all. A newer value replaces one
    // not yet sent.
    report->parts |= FAST_RR_TIMES;
    report->forced |= force;
    return PJ_SUCCESS;
}

pj_status_t fast_rr_extender_set_lsr_loss(pjmedia_rtp_extender* ext, const rtp_last_sr& last_sr, uint8_t loss,
                                          uint32_t total_lost, bool force)
{
    const pj_status_t status = fast_rr_extender_set_lsr(ext, last_sr, force);
    if (status != PJ_SUCCESS)
        return status;
    // The call above has already checked the type, so a plain cast is enough.
    auto* report = static_cast<fast_rr_extender*>(ext);
    report->loss = loss;
    report->total_lost = total_lost;
    report->parts |= FAST_RR_LOSSES;
    return PJ_SUCCESS;
}

pj_status_t fast_rr_extender_set_report(pjmedia_rtp_extender* ext, const rtp_last_sr& last_sr, uint8_t loss,
                                        uint32_t total_lost, uint32_t bitrate, bool force)
{
    const pj_status_t status = fast_rr_extender_set_lsr_loss(ext, last_sr, loss, total_lost, force);
    // Without a bitrate the report still goes out with times and losses, and the result is a
    // success.
    if (status != PJ_SUCCESS || bitrate == RTP_EXT_NO_BITRATE)
        return status;
    auto* report = static_cast<fast_rr_extender*>(ext);
    report->bitrate = bitrate;
    report->parts |= FAST_RR_BITRATE;
    return PJ_SUCCESS;
}

pj_status_t rtp_ext_register_fast_rr()
{
    return rtp_ext_register_parser(RTP_SIG_FAST_FEEDBACK, PJMEDIA_RTP_EXT_FAST_RR, parse_fast_rr);
}

// ---- long-term references ----

pj_status_t ltr_index_extender_create(pj_pool_t* pool, pjmedia_rtp_extender** out)
{
    PJ_LOG(4, SENDER, "EXT_HDR: ltr_index_extender_create");
    return rtp_extender_create(pool, ltr_index_extender(), out);
}

void ltr_index_extender_set_enable(pjmedia_rtp_extender* ext, bool enable)
{
    // This switches field a alone. Whether the element is sent at all is up to
    // ltr_index_extender_set_frame.
    if (auto* ltr = rtp_extender_as<ltr_index_extender>(ext))
        ltr->a.present = enable;
}

void ltr_index_extender_set_field_a(pjmedia_rtp_extender* ext, uint8_t value)
{
    if (auto* ltr = rtp_extender_as<ltr_index_extender>(ext))
        ltr->a.value = value;
}

void ltr_index_extender_set_flags(pjmedia_rtp_extender* ext, bool enable)
{
    if (auto* ltr = rtp_extender_as<ltr_index_extender>(ext))
        ltr->b.present = enable;
}

void ltr_index_extender_set_field_b(pjmedia_rtp_extender* ext, uint8_t value)
{
    if (auto* ltr = rtp_extender_as<ltr_index_extender>(ext))
        ltr->b.value = value;
}

void ltr_index_extender_set_frame(pjmedia_rtp_extender* ext, bool extended, bool switch1, bool switch2)
{
    if (auto* ltr = rtp_extender_as<ltr_index_extender>(ext)) {
        ltr->extended = extended;
        // Either switch is enough to have the element sent with the coming packets.
        ltr->enabled = switch1 || switch2;
    }
}

void ltr_index_extender_set(pjmedia_rtp_extender* ext, uint8_t ltr_id, uint16_t rtp_seq, bool outgoing)
{
    // Replaces the pair of one direction as a whole and marks it as pending. The other direction
    // is untouched.
    if (auto* ltr = rtp_extender_as<ltr_index_extender>(ext))
        (outgoing ? ltr->outgoing : ltr->incoming) = {true, ltr_id, rtp_seq};
}

void ltr_index_extender_clear(pjmedia_rtp_extender* ext, bool outgoing)
{
    if (auto* ltr = rtp_extender_as<ltr_index_extender>(ext))
        (outgoing ? ltr->outgoing : ltr->incoming) = {};
}

bool ltr_index_extender_get(pjmedia_rtp_extender* ext, uint8_t* ltr_id, uint16_t* rtp_seq, bool outgoing)
{
    // Starts out empty, so an extender of another type yields zeros and false, and both outputs
    // are written in any case.
    ltr_index_extender::pair pair;
    if (auto* ltr = rtp_extender_as<ltr_index_extender>(ext))
        pair = outgoing ? ltr->outgoing : ltr->incoming;
    *ltr_id = pair.ltr_id;
    *rtp_seq = pair.rtp_seq;
    return pair.pending;
}

pj_status_t rtp_ext_parse_ltr_index(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    if (!info->accept_ltr)
        return PJ_EIGNORED;
    // The bytes do not tell which form they have. The info must have been set to the agreed one
    // beforehand.
    return info->ltr_extended_form ? parse_extended_ltr_index(data, info) : parse_short_ltr_index(data, info);
}

pj_status_t rtp_ext_info_get_ltr_byte(const pjmedia_rtp_ext_info* info, uint8_t* index)
{
    // The output is left untouched when no index arrived.
    if (!(info->flags & PJMEDIA_RTP_HAS_LTR_INDEX))
        return PJ_EINVAL;
    *index = info->ltr_index;
    return PJ_SUCCESS;
}

pj_status_t rtp_ext_info_get_ltr_aux(const pjmedia_rtp_ext_info* info, uint8_t* second)
{
    if (!(info->flags & PJMEDIA_RTP_HAS_LTR_SECOND))
        return PJ_EINVAL;
    *second = info->ltr_second;
    return PJ_SUCCESS;
}

// ---- stream subscription ----

pj_status_t stream_subscription_extender_create(pj_pool_t* pool, uint32_t hold_ms, pjmedia_rtp_extender** out)
{
    PJ_LOG(4, SENDER, "EXT_HDR: stream_subscription_extender_create");
    stream_subscription_extender subscription;
    // The interval serves here as the time for which a request is repeated, and not as a gap
    // between packets.
    subscription.interval_ms = hold_ms;
    return rtp_extender_create(pool, subscription, out);
}

pj_status_t stream_subscription_extender_update(pjmedia_rtp_extender* ext, const rtp_stream_subscription& request)
{
    auto* subscription = rtp_extender_as<stream_subscription_extender>(ext);
    // A count beyond the array is refused before anything changes, so the running request goes on.
    if (!subscription || request.count > std::size(request.ssrc))
        return pj_invalid_arg();
    // This looks at the old request and must come before it is replaced. One with five SSRCs at
    // version 7 has also used 8, so the next is 9.
    subscription->version += subscription->is_split() ? 2 : 1;
    subscription->request = request;
    subscription->updated_at = pj_now();
    // Starts the repetition, also after an earlier request has run out.
    subscription->enabled = true;
    PJ_LOG(4, SENDER, "EXT_HDR: stream_subscription_extender_update with %d SSRCs to be %s", request.count,
           request.subscribe ? "subscribed" : "unsubscribed");
    return PJ_SUCCESS;
}

pj_status_t rtp_ext_parse_stream_subscription(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    uint8_t bytes[4];
    if (byte_cursor_read(data, bytes, 3) != PJ_SUCCESS)
        return PJ_EINVAL;
    info->subscribed = bytes[0] & 0x80;
    // The count comes from the peer and is limited to the room in the info. SSRCs beyond that are
    // left unread.
    info->subscription_count = std::min<uint8_t>(bytes[0] & 0x7F, std::size(info->subscription_ssrc));
    info->subscription_version = read_be16(bytes + 1);
    // Set before the SSRCs are read, so after PJ_EINVAL the list may be incomplete in spite of the
    // flag.
    info->flags |= PJMEDIA_RTP_HAS_SUBSCRIPTION;
    for (uint8_t i = 0; i < info->subscription_count; ++i) {
        if (byte_cursor_read(data, bytes, 4) != PJ_SUCCESS)
            return PJ_EINVAL;
        info->subscription_ssrc[i] = read_be32(bytes);
    }
    return PJ_SUCCESS;
}

// ---- loss info ----

pj_status_t loss_info_extender_create(pj_pool_t* pool, uint32_t send_interval_ms, pjmedia_rtp_extender** out)
{
    PJ_LOG(4, SENDER, "EXT_HDR: loss_info_extender_create");
    loss_info_extender info;
    info.enabled = true;
    info.interval_ms = send_interval_ms;
    // Counts creation as a sending, so the first element waits for a full interval.
    info.sent_at = pj_now();
    return rtp_extender_create(pool, info, out);
}

void loss_info_extender_set(pjmedia_rtp_extender* ext, uint8_t loss_fraction, uint8_t longest_loss_run)
{
    auto* info = rtp_extender_as<loss_info_extender>(ext);
    if (!info)
        return void(pj_invalid_arg());
    // Both values are kept and sent again at each interval until the next call.
    info->loss_fraction = loss_fraction;
    info->longest_loss_run = longest_loss_run;
}

pj_status_t rtp_ext_parse_loss_info(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    uint8_t bytes[2];
    if (byte_cursor_read(data, bytes, 2) != PJ_SUCCESS)
        return PJ_EINVAL;
    // Only the lower four bits belong to the run, so the upper ones are ignored.
    info->longest_loss_run = bytes[0] & 0x0F;
    info->loss_fraction = bytes[1];
    info->flags |= PJMEDIA_RTP_HAS_LOSS_INFO;
    return PJ_SUCCESS;
}
