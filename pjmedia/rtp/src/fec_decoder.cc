/// Rebuilds lost packets from parity packets.

#include "fec_decoder.h"

#include <bit>
#include <cstring>

#include <pj/big_endian.h>
#include <pj/log.h>

#include "fec_parity.h"

namespace fec {
namespace {

// Keeps the latest media packets and, for each parity packet, the XOR sum of the packets it still
// lacks. Media that arrives is taken out of those sums, and parity that arrives has the media
// already here taken out of its own. Either way rebuild() then looks for sums with a single packet
// left, which is that packet. Rebuilt packets join the media list marked as due, help to rebuild
// others, and wait there for first_due(). Both lists are bounded, so a new entry in a full one
// pushes out the oldest.
constexpr char SENDER[] = "webrtc_fec.c";

/// Parity for packets so far from those that arrive belongs to an earlier round of the sequence numbers.
constexpr uint16_t STALE_DISTANCE = 0x4000;

constexpr size_t MAX_REBUILT_SIZE = 1488;

// The shorter way around the 16-bit circle: for 2 and 65535 the differences are 3 and 65533, so
// the result is 3.
uint16_t distance(uint16_t a, uint16_t b)
{
    return std::min(static_cast<uint16_t>(a - b), static_cast<uint16_t>(b - a));
}

/// The bit of a number in a mask that begins with `base_seq`, 0 when the mask does not reach it.
packet_mask bit_of(uint16_t seq, uint16_t base_seq)
{
    // The cast wraps: number 1 with base 65534 gives index 3, while a number before the base gives
    // a huge index and so no bit.
    const auto index = static_cast<uint16_t>(seq - base_seq);
    return index < MAX_PACKETS ? mask_bit(index) : 0;
}

/// Returns the header's size, 0 when the packet does not hold it and the parity it announces.
size_t read_header(uint16_t seq, const uint8_t* payload, size_t size, parity_header* header)
{
    const bool has_long_mask = size > 0 && payload[0] & LONG_MASK_BIT;
    const size_t header_size = has_long_mask ? LONG_HEADER_SIZE : SHORT_HEADER_SIZE;
    if (size < header_size) {
        PJ_LOG(3, SENDER,
               "StartPacketRecovery: The FEC packet %d is truncated %zu: it does not contain enough room for its own "
               "header.",
               seq, size);
        return 0;
    }
    // A short header fills 14 of the 18 bytes. The last four mask bytes keep the zeros they were
    // initialised with, so the caller can read the mask in one way for both forms.
    std::memcpy(header, payload, header_size);
    const size_t parity_length = read_be16(header->parity_length);
    if (parity_length > size - header_size) {
        PJ_LOG(3, SENDER, "StartPacketRecovery: Incorrect protection length %zu, dropping FEC packet %d.",
               parity_length, seq);
        return 0;
    }
    return header_size;
}

}  // namespace

void decoder::add_media(const void* packet, size_t size)
{
    const uint16_t seq = read_be16(static_cast<const uint8_t*>(packet) + 2);
    // A jump of more than 48 from the newest number of a full list is taken as a new run of
    // numbers, and nothing of the old one is kept to mix with it.
    if (media_.size() == MAX_PACKETS && distance(seq, media_[MAX_PACKETS - 1].seq) > MAX_PACKETS)
        reset();
    if (media_.contains(seq))
        return;

    media_packet& media = media_.insert(seq);
    std::memcpy(media.data, packet, size);
    media.size = size;
    // Records are used again after they were erased, so an old mark may still be set.
    media.is_due = false;
    take_out(media);
    rebuild();
}

void decoder::add_parity(uint16_t seq, uint32_t media_ssrc, const uint8_t* payload, size_t size)
{
    parity_header header;
    const size_t header_size = read_header(seq, payload, size, &header);
    if (header_size == 0)
        return;

    const uint16_t base_seq = read_be16(header.base_seq);
    // The first mask byte lands in the highest bits, as mask_bit() counts; the low 16 bits stay
    // empty because a mask has 48 at most.
    const packet_mask mask = packet_mask{read_be16(header.mask)} << 48 | packet_mask{read_be32(header.mask + 2)} << 16;
    packet_mask missing = mask;
    for (const media_packet* media : media_)
        missing &= ~bit_of(media->seq, base_seq);
    // Nothing to rebuild, or the same parity again, which would otherwise stand in the list twice.
    if (missing == 0 || parity_.contains(seq))
        return;

    parity_packet& parity = parity_.insert(seq);
    parity.media_ssrc = media_ssrc;
    parity.base_seq = base_seq;
    parity.missing = missing;
    // The record may hold an older sum. Bytes behind the new parity have to be zero, since longer
    // media may be added over them.
    parity.sum = {};
    parity.sum.data[0] = header.first;
    parity.sum.data[1] = header.marker_and_type;
    std::memcpy(parity.sum.data + 2, header.length, sizeof(header.length));
    std::memcpy(parity.sum.data + 4, header.timestamp, sizeof(header.timestamp));
    std::memcpy(parity.sum.data + RTP_HEADER_SIZE, payload + header_size, read_be16(header.parity_length));
    // Here `mask` counts and not `missing`: the packets that are present are the ones to take out.
    for (const media_packet* media : media_) {
        if (mask & bit_of(media->seq, base_seq))
            add_to(&parity.sum, *media);
    }
    rebuild();
}

// The list is in sequence order, so the first match is the oldest. The record may be overwritten
// by the next packet that is added, media or parity.
decoder::media_packet* decoder::first_due()
{
    const auto due =
        std::find_if(media_.begin(), media_.end(), [](const media_packet* media) { return media->is_due; });
    return due == media_.end() ? nullptr : *due;
}

void decoder::reset()
{
    media_.clear();
    parity_.clear();
}

/// Takes a packet that is there now out of all parity that lacked it.
void decoder::take_out(const media_packet& media)
{
    // Runs backwards so that erasing an entry moves only those already visited.
    for (size_t i = parity_.size(); i-- > 0;) {
        parity_packet& parity = parity_[i];
        const packet_mask bit = bit_of(media.seq, parity.base_seq);
        if (parity.missing & bit) {
            parity.missing &= ~bit;
            add_to(&parity.sum, media);
        } else if (distance(media.seq, parity.base_seq) >= STALE_DISTANCE) {
            parity_.erase(i);
        }
    }
}

/// Each packet that is rebuilt may leave other parity with a single one missing.
void decoder::rebuild()
{
    for (size_t i = 0; i < parity_.size();) {
        const parity_packet& parity = parity_[i];
        if (std::popcount(parity.missing) > 1) {
            ++i;
            continue;
        }
        // The reference stays good after this: the record keeps its place until something is
        // inserted into `parity_`, and rebuild_from() inserts into `media_` only.
        parity_.erase(i);
        // Starts over because the new packet may have changed entries already passed. If A lacks 5
        // and 6 and B lacks 6, A is skipped, B yields 6, and then A can yield 5.
        if (parity.missing != 0 && rebuild_from(parity))
            i = 0;
    }
}

/// Rebuilds the only packet that is missing.
bool decoder::rebuild_from(const parity_packet& parity)
{
    // The highest bit stands for the base itself. With base 65534 and three zeros ahead of the
    // bit, the number is 65537, which wraps to 1.
    const auto seq = static_cast<uint16_t>(parity.base_seq + std::countl_zero(parity.missing));
    const size_t size = read_be16(parity.sum.data + 2) + RTP_HEADER_SIZE;
    if (size > MAX_REBUILT_SIZE) {
        PJ_LOG(3, SENDER,
               "FinishPacketRecovery: The recovered packet %d had a length %zu larger than a typical IP packet, and is "
               "thus dropped",
               seq, size);
        return false;
    }
    PJ_LOG(4, SENDER, "RecoverPacket: recovering media %d from FEC seq %d", seq, parity.seq);

    media_packet& media = media_.insert(seq);
    std::memcpy(media.data, parity.sum.data, size);
    // Drops the two top bits, which in the sum can hold the long mask flag: 0x50 becomes 0x10,
    // then 0x90.
    media.data[0] = (media.data[0] & FIRST_BYTE_SUM) | 0x80;  // RTP version 2
    // Overwrites the length, which has been read into `size` by now.
    write_be16(media.data + 2, seq);
    write_be32(media.data + 8, parity.media_ssrc);
    media.size = size;
    media.is_due = true;
    take_out(media);
    return true;
}

}  // namespace fec
