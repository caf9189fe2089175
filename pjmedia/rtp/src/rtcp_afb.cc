/// Feedback of the application, and the packet types of the system's own.

#include <pjmedia/rtcp_feedback.h>

#include <algorithm>
#include <bit>
#include <limits>
#include <memory>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/sync.h>

#include "peer.pb-c.h"
#include "relay.pb-c.h"
#include "rtcp_packets.h"
#include "rtcp_seq_list.h"

namespace {

/// Clears the buffer and writes what all feedback of the application begins with.
pj_status_t begin_afb(const pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size, size_t length,
                      const rtcp_kind& kind)
{
    // The letters serve as the packet's name here. On failure no header is written and the caller
    // gets the status.
    const pj_status_t status = rtcp_begin_packet(session, buffer, size, length, kind.letters);
    if (status != PJ_SUCCESS)
        return status;
    pjmedia_rtcp_build_common_header(session->sender, kind, kind.format, length, buffer);
    // The four letters go without a terminating zero, and what is specific to the kind follows
    // directly after them.
    std::copy_n(kind.letters, 4, buffer + RTCP_FB_HEADER_SIZE);
    return PJ_SUCCESS;
}

/// True when the packet is at least that long.
bool check_size(const pjmedia_rtcp_session* session, std::span<const uint8_t> packet, size_t size, const char* name)
{
    if (packet.size() >= size)
        return true;
    PJ_LOG(1, session->name, "%s pkt length too small: %zu", name, packet.size());
    return false;
}

int32_t to_sample(uint32_t bitrate)
{
    // Samples are signed, so a rate such as 3000000000 is cut to 2147483647 and doesn't turn
    // negative.
    return static_cast<int32_t>(std::min<uint32_t>(bitrate, std::numeric_limits<int32_t>::max()));
}

// The common end of the three ways in which a peer's estimate arrives. The latest one replaces the
// former, whichever packet type brought it, and the flag tells whether it was a probe.
void take_peer_estimate(pjmedia_rtcp_session* session, uint32_t bitrate, bool is_probe)
{
    session->stat.peer.rx_estimate = bitrate;
    session->stat.peer.rx_estimate_is_probe = is_probe;
    rtcp_add_sample(&session->stat.tx.remb, to_sample(bitrate));
}

}  // namespace

// ---- estimates of the receiving side ----

namespace {

// Three bytes from here hold 6 bits of exponent and 18 bits of mantissa. The byte before them is
// the number of SSRCs.
constexpr size_t REMB_BITRATE_AT = 17;
constexpr size_t REMB_SSRCS_AT = 20;
constexpr int REMB_MANTISSA_BITS = 18;
constexpr uint32_t REMB_MAX_MANTISSA = (1 << REMB_MANTISSA_BITS) - 1;
constexpr uint32_t REMB_MAX_EXPONENT = 14;  ///< more doesn't fit into 32 bits

/// Among clients, the first byte of the bit rate has its two parts the other way round.
constexpr int REMB_OWN_ROTATION = 2;

// Halves the rate until it fits into the mantissa: 1000000 becomes 250000 with exponent 2,
// together 0x0BD090. The bits shifted out are lost, so the rate is rounded down. The largest
// 32-bit rate needs exponent 14, which the decoder still accepts.
uint32_t remb_encode_exp_mantissa(uint32_t bitrate)
{
    uint32_t exponent = 0;
    for (; bitrate > REMB_MAX_MANTISSA; bitrate >>= 1)
        exponent++;
    return exponent << REMB_MANTISSA_BITS | bitrate;
}

bool remb_decode_exp_mantissa(const pjmedia_rtcp_session* session, uint32_t value, uint32_t* bitrate)
{
    const uint32_t exponent = value >> REMB_MANTISSA_BITS;
    // The field has room for exponents up to 63. Shifting by more than 14 could push bits out at
    // the top and yield a far smaller rate.
    if (exponent > REMB_MAX_EXPONENT) {
        PJ_LOG(2, session->name, "RTCP FB REMB ignoring because exponent %u is too big", exponent);
        return false;
    }
    *bitrate = (value & REMB_MAX_MANTISSA) << exponent;
    return true;
}

}  // namespace

void parse_rtcp_afb_remb(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading&)
{
    constexpr char NAME[] = "RTCP FB REMB";
    // Makes sure that the count can be read. The second check, which depends on that count, covers
    // the list of SSRCs.
    if (!check_size(session, packet, REMB_SSRCS_AT, NAME))
        return;
    const size_t count = packet[RTCP_AFB_HEADER_SIZE];
    if (!check_size(session, packet, REMB_SSRCS_AT + 4 * count, NAME))
        return;

    for (size_t i = 0; i < count; i++) {
        // The estimate concerns us just if our own SSRC is in the list. Otherwise the packet has
        // no effect, not even on the count.
        if (read_be32(&packet[REMB_SSRCS_AT + 4 * i]) != session->sender->ssrc)
            continue;
        // Counted before decoding, so a packet with too big an exponent is included.
        rtcp_count_received(&session->stat.rtcp.remb);
        const uint8_t* field = &packet[REMB_BITRATE_AT];
        // Undoes the rotation of the builder: 0xC2 from another client becomes 0x0B again, with
        // exponent 2 in the upper 6 bits and the top of the mantissa in the lower 2. In standard
        // mode the byte is taken as it stands.
        const uint8_t first = session->standard_mode ? field[0] : std::rotl(field[0], REMB_OWN_ROTATION);
        uint32_t bitrate = 0;
        if (remb_decode_exp_mantissa(session, uint32_t{first} << 16 | read_be16(field + 1), &bitrate))
            take_peer_estimate(session, bitrate, false);
        return;
    }
}

// Writes one packet for each session that has an estimate, back to back in one buffer. They share
// the sender of the first session, and each names a single SSRC because the rates differ.
pj_status_t pjmedia_rtcp_build_rtcp_fb_remb(pjmedia_rtcp_session* const* sessions, size_t count, uint8_t* buffer,
                                            size_t* size)
{
    if (!sessions || count == 0)
        return pj_invalid_arg();
    // Sessions beyond the limit are left out without an error.
    count = std::min(count, PJMEDIA_RTCP_MAX_REPORT_BLOCKS);
    const pj_status_t status =
        rtcp_begin_packet(sessions[0], buffer, size, count * PJMEDIA_RTCP_REMB_SIZE, "rtcp_fb remb");
    if (status != PJ_SUCCESS)
        return status;

    uint8_t* out = buffer;
    for (const pjmedia_rtcp_session* session : std::span(sessions, count)) {
        if (session->stat.rx.packets == 0 || session->local_estimate == 0)
            continue;  // nothing is known yet of what this peer may send
        // A length of its own for each packet, so that the caller's size isn't taken for it. That
        // one gets the sum at the end.
        size_t length = PJMEDIA_RTCP_REMB_SIZE;
        begin_afb(sessions[0], out, &length, length, RTCP_AFB_REMB);
        out[RTCP_AFB_HEADER_SIZE] = 1;
        write_be24(out + REMB_BITRATE_AT, remb_encode_exp_mantissa(session->local_estimate));
        // Done after the three bytes are written, as just the first of them differs between the
        // two forms.
        if (!session->standard_mode)
            out[REMB_BITRATE_AT] = std::rotr(out[REMB_BITRATE_AT], REMB_OWN_ROTATION);
        write_be32(out + REMB_SSRCS_AT, session->peer_ssrc);
        out += length;
    }
    *size = static_cast<size_t>(out - buffer);
    // If no session had an estimate, this is a success with a size of 0, so the caller has to look
    // at the size too.
    return PJ_SUCCESS;
}

// ---- missing packets and the reference picture ----

namespace {

// The 16 bytes that begin such feedback and 8 of its own: two single bytes, then three 16-bit
// numbers.
constexpr size_t NPSI_SIZE = 24;

}  // namespace

// Overwrites the last one received. The flag at the end is raised after the fields are filled, and
// a packet that is too short changes nothing.
void parse_rtcp_afb_npsi(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading&)
{
    if (!check_size(session, packet, NPSI_SIZE, "RTCP FB NPSI"))
        return;
    pjmedia_rtcp_npsi* npsi = &session->stat.rtcp.last_npsi_received;
    npsi->seq = packet[16];
    npsi->ltr_index = packet[17];
    npsi->ltr_rtp_seq = read_be16(&packet[18]);
    // The structure is used again for each packet, so numbers from the one before have to go
    // first.
    npsi->nacks.count = 0;
    const rtcp_seq_group missing = {read_be16(&packet[20]), read_be16(&packet[22])};
    // All zero means that nothing is missing.
    if (missing.first != 0 || missing.following != 0)
        rtcp_add_seq_group(missing, &npsi->nacks);
    rtcp_count_received(&session->stat.rtcp.npsi);
    session->feedback.npsi = true;
}

pj_status_t pjmedia_rtcp_build_rtcp_npsi(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size)
{
    const pj_status_t status = begin_afb(session, buffer, size, NPSI_SIZE, RTCP_AFB_NPSI);
    if (status != PJ_SUCCESS)
        return status;
    const pjmedia_rtcp_npsi& npsi = session->stat.rtcp.last_npsi_sent;
    buffer[16] = npsi.seq;
    buffer[17] = npsi.ltr_index;
    write_be16(buffer + 18, npsi.ltr_rtp_seq);
    // With nothing missing, the cleared buffer keeps zeros in these four bytes, which the parser
    // reads as an empty list.
    if (npsi.nacks.count > 0) {
        std::span<const uint16_t> missing(npsi.nacks.seq, npsi.nacks.count);
        // The packet has room for one group. Numbers that don't fit into it are not sent.
        const rtcp_seq_group group = rtcp_take_seq_group(&missing);
        write_be16(buffer + 20, group.first);
        write_be16(buffer + 22, group.following);
    }
    return PJ_SUCCESS;
}

// ---- protocol-buffer messages ----

namespace {

// The message needs a length of its own because the packet is padded to whole 32-bit words, and
// the padding must not be parsed as part of it.
constexpr size_t MESSAGE_LENGTH_AT = 16;
constexpr size_t MESSAGE_AT = 18;

/// Reads the message in a packet with its generated functions. None, and a log line, when it is damaged.
template <class Message>
auto unpack(const pjmedia_rtcp_session* session, std::span<const uint8_t> packet,
            Message* (*read)(ProtobufCAllocator*, size_t, const uint8_t*), void (*free)(Message*, ProtobufCAllocator*),
            const char* name)
{
    // The null pointer selects the default allocator of protobuf-c, the same as for reading below.
    // The owner calls this when it goes out of scope, so callers needn't free anything, and it
    // isn't called for an empty result.
    const auto release = [free](Message* message) { free(message, nullptr); };
    std::unique_ptr<Message, decltype(release)> message(nullptr, release);
    // Two checks again: the length field must be there before it can tell how long the rest has to
    // be.
    if (!check_size(session, packet, MESSAGE_AT, name))
        return message;
    const size_t length = read_be16(&packet[MESSAGE_LENGTH_AT]);
    if (!check_size(session, packet, MESSAGE_AT + length, name))
        return message;
    message.reset(read(nullptr, length, packet.data() + MESSAGE_AT));
    if (!message)
        PJ_LOG(3, session->name, "Protobuf-c is unable to parse %s", name);
    return message;
}

pjmedia_allocated_stream allocated_stream(const Ko__Voip__BwaStream* stream)
{
    // A message field that wasn't sent is a null pointer in protobuf-c. It becomes an allocation
    // of zeros.
    if (!stream)
        return {};
    return {stream->bitrate, {stream->subscribed_pids_bitmap_0_63, stream->subscribed_pids_bitmap_64_127}};
}

}  // namespace

void parse_rtcp_afb_prst(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading&)
{
    const auto message = unpack(session, packet, ko__voip__peer_feedback__unpack,
                                ko__voip__peer_feedback__free_unpacked, "peer feedback");
    if (!message)
        return;
    // A part that is absent leaves the former value in place. A part that is present without its
    // field replaces the value by one that is not set.
    if (const auto* stats = message->video_sender_stats)
        session->feedback.peer_sender_bwe = {stats->has_sender_bwe != 0, stats->sender_bwe};
    if (const auto* video = message->video_fb_msg)
        session->feedback.peer_freeze_state = {video->has_freeze_state != 0, video->freeze_state};
    if (const auto* audio = message->aqs_stats) {
        session->stat.tx.peer_aqs = audio->aqs;
        PJ_LOG(3, session->name, "Received Peer AQS = %d", audio->aqs);
    }
}

void parse_rtcp_afb_sbwa(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading&)
{
    PJ_LOG(4, session->name, "Received RTCP AFB SBWA");
    // The lock also serves as the sign of a session that talks to the relay.
    if (!session->lock)
        return;  // a peer, and not the relay
    const auto message = unpack(session, packet, ko__voip__simulcast_bwa_results__unpack,
                                ko__voip__simulcast_bwa_results__free_unpacked, "simulcast results");
    if (!message)
        return;
    // Taken after parsing, so that others wait just for the assignment. The allocation is replaced
    // as a whole, and no mix of old and new streams can be seen under the lock.
    pj_mutex_guard guard(session->lock);
    session->server_allocation = {true,
                                  message->info ? message->info->num_participants : 0,
                                  {allocated_stream(message->stream1), allocated_stream(message->stream2)}};
}

// Packs the values that are set into one message. The parts are local variables to which the
// message points, so they have to live until it is packed.
pj_status_t pjmedia_rtcp_build_rtcp_afb_prst(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size,
                                             const pjmedia_rtcp_peer_feedback* feedback)
{
    if (!feedback)
        return pj_invalid_arg();
    Ko__Voip__VideoSenderStats sender = KO__VOIP__VIDEO_SENDER_STATS__INIT;
    // Can be set in any case, because a part without a value isn't linked into the message below.
    sender.has_sender_bwe = 1;
    sender.sender_bwe = feedback->sender_bwe.value;
    Ko__Voip__VideoFeedbackMessage video = KO__VOIP__VIDEO_FEEDBACK_MESSAGE__INIT;
    video.has_freeze_state = 1;
    video.freeze_state = feedback->freeze_state.value;
    Ko__Voip__AQSStats audio = KO__VOIP__AQSSTATS__INIT;
    audio.has_aqs = 1;
    audio.aqs = feedback->aqs.value;

    Ko__Voip__PeerFeedback message = KO__VOIP__PEER_FEEDBACK__INIT;
    message.video_sender_stats = feedback->sender_bwe.is_set ? &sender : nullptr;
    message.video_fb_msg = feedback->freeze_state.is_set ? &video : nullptr;
    message.aqs_stats = feedback->aqs.is_set ? &audio : nullptr;

    const size_t length = ko__voip__peer_feedback__get_packed_size(&message);
    // Rounded up to a multiple of 4, since RTCP counts its length in 32-bit words: a message of 5
    // bytes needs 18 + 5 = 23, which makes 24.
    const pj_status_t status =
        begin_afb(session, buffer, size, (MESSAGE_AT + length + 3) / 4 * 4, RTCP_AFB_PEER_FEEDBACK);
    if (status != PJ_SUCCESS)
        return status;
    // The length without padding. For the 5 bytes above it is 5, not 6.
    write_be16(buffer + MESSAGE_LENGTH_AT, static_cast<uint16_t>(length));
    ko__voip__peer_feedback__pack(&message, buffer + MESSAGE_AT);
    return PJ_SUCCESS;
}

// ---- paused video ----

namespace {

// After the 16 bytes of the beginning come a version byte, a 16-bit state and one byte that stays
// 0 to fill the last word.
constexpr size_t VIDEO_PAUSE_SIZE = 20;
constexpr uint8_t VIDEO_PAUSE_VERSION = 1;

}  // namespace

void parse_rtcp_afb_vp(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading&)
{
    if (!check_size(session, packet, VIDEO_PAUSE_SIZE, "RTCP AFB VP"))
        return;
    // Just version 0 is refused. Higher ones are read as if they had the same layout, so a new
    // version has to keep the state where it is.
    if (packet[16] == 0) {
        PJ_LOG(3, session->name, "Received incorrect VP-AFB with version = 0");
        return;
    }
    // The flag tells that a state has arrived, as the state alone could be 0 either way.
    session->feedback.video_pause = true;
    session->feedback.video_pause_state = read_be16(&packet[17]);
}

pj_status_t pjmedia_rtcp_build_rtcp_afb_vp(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size, uint16_t state)
{
    const pj_status_t status = begin_afb(session, buffer, size, VIDEO_PAUSE_SIZE, RTCP_AFB_VIDEO_PAUSE);
    if (status != PJ_SUCCESS)
        return status;
    buffer[16] = VIDEO_PAUSE_VERSION;
    write_be16(buffer + 17, state);
    return PJ_SUCCESS;
}

// ---- the system's own packet types ----

namespace {

// These packets have no letters and no list of SSRCs, just the header and at most a rate.
constexpr size_t OWN_REMB_SIZE = RTCP_HEADER_SIZE + 4;

// Shared by the three builders below: reserves the space and writes the header. What follows the
// header is left to the caller, who must write it just after success.
pj_status_t build_own(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size, const rtcp_kind& kind,
                      size_t length, const char* name)
{
    const pj_status_t status = rtcp_begin_packet(session, buffer, size, length, name);
    if (status == PJ_SUCCESS)
        pjmedia_rtcp_build_common_header(session->sender, kind, 1, length, buffer);
    return status;
}

}  // namespace

// Unlike the feedback above, this carries the rate as a plain 32-bit number, so nothing is
// rounded.
pj_status_t pjmedia_rtcp_build_rtcp_remb(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size, uint32_t bitrate)
{
    const pj_status_t status = build_own(session, buffer, size, RTCP_REMB, OWN_REMB_SIZE, "rtcp_remb");
    if (status != PJ_SUCCESS)
        return status;
    write_be32(buffer + RTCP_HEADER_SIZE, bitrate);
    // Reached just after the packet was built, so a failed attempt appears in neither the samples
    // nor the count.
    rtcp_add_sample(&session->stat.rtcp.remb_sent_value, to_sample(bitrate));
    rtcp_count_sent(&session->stat.rtcp.remb);
    PJ_LOG(4, session->name, "Build RTCP REMB, target bitrate: %u", bitrate);
    return PJ_SUCCESS;
}

void parse_rtcp_remb(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading&)
{
    if (!check_size(session, packet, OWN_REMB_SIZE, "remb"))
        return;
    const uint32_t bitrate = read_be32(&packet[RTCP_HEADER_SIZE]);
    take_peer_estimate(session, bitrate, false);
    PJ_LOG(4, session->name, "Received RTCP REMB, target bitrate: %u", bitrate);
}

// The type alone is the message, so there is nothing to add after the header.
pj_status_t pjmedia_rtcp_build_rtcp_remb_rst(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size)
{
    return build_own(session, buffer, size, RTCP_REMB_RESET, RTCP_HEADER_SIZE, "rtcp_remb_rst");
}

// Raises a flag and leaves the estimate itself as it is. The packet's content isn't read, so no
// length has to be checked.
void parse_rtcp_remb_reset(pjmedia_rtcp_session* session, std::span<uint8_t>, const rtcp_reading&)
{
    session->feedback.remb_reset = true;
}

// Laid out like the plain REMB and told apart by its type. Building one leaves the statistics of
// sent REMBs alone.
pj_status_t pjmedia_rtcp_build_rtcp_remb_probe(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size,
                                               uint32_t bitrate)
{
    const pj_status_t status = build_own(session, buffer, size, RTCP_REMB_PROBE, OWN_REMB_SIZE, "rtcp_remb_probe");
    if (status == PJ_SUCCESS)
        write_be32(buffer + RTCP_HEADER_SIZE, bitrate);
    return status;
}

void parse_rtcp_remb_probe(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading&)
{
    if (!check_size(session, packet, OWN_REMB_SIZE, "remb probe"))
        return;
    const uint32_t bitrate = read_be32(&packet[RTCP_HEADER_SIZE]);
    // Goes the same way as a normal estimate and so also enters the samples. Just the flag lets a
    // reader tell a probed rate from a lasting one.
    take_peer_estimate(session, bitrate, true);
    PJ_LOG(4, session->name, "Received RTCP REMB Probe, probed bitrate: %ukbps", bitrate / 1000);
}
