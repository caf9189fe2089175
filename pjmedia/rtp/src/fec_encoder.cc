/// Makes parity packets over a block of media packets.

#include "fec_encoder.h"

#include <algorithm>
#include <cstring>
#include <span>

#include <pj/big_endian.h>
#include <pj/log.h>

#include "fec_masks.h"
#include "fec_parity.h"

namespace fec {
namespace {

// Collects a block of media packets and turns it into parity packets. add() copies packets in,
// protect() checks their numbers, asks make_masks() which packets go into which row, sums up each
// row and writes it behind a header. The results are then fetched with take_parity() while
// has_parity() holds. The block stays until clear(), so that has to come before the packets of the
// next block.
constexpr char SENDER[] = "webrtc_fec.c";

/// The parity packet that protects what `sum` adds up.
void write_parity(const packet_data& sum, uint16_t base_seq, packet_mask mask, size_t header_size, packet_data* out)
{
    // The sum is as long as its longest packet, so shorter ones count as padded with zeros.
    const size_t length = sum.size - RTP_HEADER_SIZE;
    parity_header header;
    header.first = sum.data[0] & FIRST_BYTE_SUM;
    if (header_size == LONG_HEADER_SIZE)
        header.first |= LONG_MASK_BIT;
    header.marker_and_type = sum.data[1];
    write_be16(header.base_seq, base_seq);
    std::memcpy(header.timestamp, sum.data + 4, sizeof(header.timestamp));
    std::memcpy(header.length, sum.data + 2, sizeof(header.length));
    write_be16(header.parity_length, static_cast<uint16_t>(length));
    write_be16(header.mask, static_cast<uint16_t>(mask >> 48));
    write_be32(header.mask + 2, static_cast<uint32_t>(mask >> 16));

    // With the short header the copy ends after two mask bytes, and the parity follows directly.
    std::memcpy(out->data, &header, header_size);
    std::memcpy(out->data + header_size, sum.data + RTP_HEADER_SIZE, length);
    out->size = header_size + length;
}

uint16_t seq_of(const packet_data& packet)
{
    return read_be16(packet.data + 2);
}

}  // namespace

bool encoder::add(const void* packet, size_t size)
{
    if (media_count_ == MAX_PACKETS)
        return false;
    packet_data& added = media_[media_count_++];
    std::memcpy(added.data, packet, size);
    added.size = size;
    return true;
}

bool encoder::protect(mask_pattern pattern, size_t parity_packets)
{
    // Done first, so that parity of an earlier call is not handed out after a false return.
    parity_count_ = parity_taken_ = 0;
    if (media_count_ == 0 || parity_packets == 0)
        return true;

    const uint16_t base_seq = seq_of(media_[0]);
    const auto last_place = static_cast<uint16_t>(seq_of(media_[media_count_ - 1]) - base_seq);
    // Two mask bytes reach places 0 to 15. From 65530 to 8 the last place is 14 and the short
    // header does; up to 12 it is 18 and takes the long one.
    const size_t header_size = last_place < 16 ? SHORT_HEADER_SIZE : LONG_HEADER_SIZE;

    struct {
        const packet_data* packet;
        size_t place;  // in the mask that travels: numbers may have been left out
    } members[MAX_PACKETS];
    size_t member_count = 0;
    size_t next_place = 0;
    for (const packet_data& packet : std::span(media_, media_count_)) {
        const size_t place = static_cast<uint16_t>(seq_of(packet) - base_seq);
        // Numbers 100, 103, 102 have places 0, 3, 2; the last is below the 4 expected next and
        // fails. A repeated number fails likewise.
        if (place < next_place || place >= MAX_PACKETS) {
            PJ_LOG(3, SENDER, "EncodeFec: num_mask_bits < 0, return. num_media_packets %zu, num_fec_packets %zu",
                   media_count_, parity_packets);
            return false;
        }
        next_place = place + 1;
        // The parity packet must itself fit in MAX_PACKET_SIZE, so the longest media packet is
        // 1498 bytes with the short header and 1494 with the long one.
        if (header_size + packet.size - RTP_HEADER_SIZE <= MAX_PACKET_SIZE)
            members[member_count++] = {&packet, place};
        else
            PJ_LOG(3, SENDER, "EncodeFec: Media packet %zu bytes with overhead is larger than %zu.", packet.size,
                   MAX_PACKET_SIZE);
    }

    parity_count_ = std::min(parity_packets, member_count);
    packet_mask rows[MAX_PACKETS];
    make_masks(pattern, member_count, parity_count_, rows);
    for (size_t row = 0; row < parity_count_; ++row) {
        packet_data sum;
        packet_mask mask = 0;
        for (size_t i = 0; i < member_count; ++i) {
            if (rows[row] & mask_bit(i)) {
                add_to(&sum, *members[i].packet);
                // Rows count members without gaps, but the receiver counts sequence numbers. With
                // 100 and 103 in the block, member 1 sets the bit of place 3.
                mask |= mask_bit(members[i].place);
            }
        }
        write_parity(sum, base_seq, mask, header_size, &parity_[row]);
    }
    return true;
}

}  // namespace fec
