/// Reads and writes the headers of parity packets.

#include "fec_packet.h"

#include <algorithm>

#include <pj/big_endian.h>

namespace fec {
namespace {

void xor_bytes(uint8_t* __restrict into, const uint8_t* __restrict from, size_t count)
{
    // The compiler makes vector operations of a loop whose length it knows.
    constexpr size_t CHUNK = 64;
    for (; count >= CHUNK; into += CHUNK, from += CHUNK, count -= CHUNK) {
        for (size_t i = 0; i < CHUNK; ++i)
            into[i] ^= from[i];
    }
    for (size_t i = 0; i < count; ++i)
        into[i] ^= from[i];
}

}  // namespace

void add_to(packet_data* sum, const packet_data& packet)
{
    const size_t length = packet.size - RTP_HEADER_SIZE;
    xor_bytes(sum->data, packet.data, 2);
    write_be16(sum->data + 2, static_cast<uint16_t>(read_be16(sum->data + 2) ^ length));
    xor_bytes(sum->data + 4, packet.data + 4, 4);
    xor_bytes(sum->data + RTP_HEADER_SIZE, packet.data + RTP_HEADER_SIZE, length);
    sum->size = std::max(sum->size, packet.size);
}

}  // namespace fec
