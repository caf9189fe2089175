#pragma once

/// What the two ends of forward error correction share (RFC 5109, level 0).

#include <cstddef>
#include <cstdint>

namespace webrtc2016 {

/// Packets in a block, and sequence numbers that a parity packet's mask can span.
constexpr size_t FEC_MAX_PACKETS = 48;
constexpr size_t FEC_MAX_PACKET_SIZE = 1500;
constexpr size_t FEC_RTP_HEADER_SIZE = 12;

/// What stands before the parity in a parity packet, with a mask of 2 or of 6 bytes.
constexpr size_t FEC_SHORT_HEADER_SIZE = 14;
constexpr size_t FEC_LONG_HEADER_SIZE = 18;

struct fec_packet {
    size_t size = 0;
    uint8_t data[FEC_MAX_PACKET_SIZE] = {};
};

/// Packets of a block, or sequence numbers from a first one on, which is the highest bit.
using fec_mask = uint64_t;

constexpr fec_mask fec_mask_bit(size_t index)
{
    return fec_mask{1} << (63 - index);
}

/// Adds an RTP packet to a sum, or takes it out again: the sum of a block without all packets but one is that packet.
///
/// A sum is laid out like a packet. The length of what follows the fixed header stands in the place of the sequence
/// number; number and SSRC are no part of it. It is as long as its longest packet, and zero behind that.
void fec_add(fec_packet* sum, const fec_packet& packet);

}  // namespace webrtc2016
