#pragma once

/// What the two ends of forward error correction share (RFC 5109, level 0).

#include <cstddef>
#include <cstdint>

namespace fec {

/// Packets in a block, and sequence numbers that a parity packet's mask can span.
constexpr size_t MAX_PACKETS = 48;
constexpr size_t MAX_PACKET_SIZE = 1500;
constexpr size_t RTP_HEADER_SIZE = 12;

/// What stands before the parity in a parity packet, with a mask of 2 or of 6 bytes.
constexpr size_t SHORT_HEADER_SIZE = 14;
constexpr size_t LONG_HEADER_SIZE = 18;

struct packet_data {
    size_t size = 0;
    uint8_t data[MAX_PACKET_SIZE] = {};
};

/// Packets of a block, or sequence numbers from a first one on, which is the highest bit.
using packet_mask = uint64_t;

constexpr packet_mask mask_bit(size_t index)
{
    return packet_mask{1} << (63 - index);
}

/// Adds an RTP packet to a sum, or takes it out again: the sum of a block without all packets but one is that packet.
///
/// A sum is laid out like a packet. The length of what follows the fixed header stands in the place of the sequence
/// number; number and SSRC are no part of it. It is as long as its longest packet, and zero behind that.
void add_to(packet_data* sum, const packet_data& packet);

}  // namespace fec
