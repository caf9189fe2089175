/// Parity packets.

#include <pjmedia/rtp_fec.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

#include <pj/log.h>
#include <pj/status.h>

#include "testing/test_pool.h"

/// The input is a row of packets, each behind a byte that tells its kind and length. What is rebuilt is an RTP packet.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    pj_log_set_log_func(nullptr);
    const auto on_recovered = [](void*, uint8_t* packet, size_t length) {
        // The length is checked first, so that `packet[0]` exists. The top two bits hold the RTP
        // version.
        if (length < PJMEDIA_RTP_HEADER_SIZE || packet[0] >> 6 != 2)
            std::abort();
        // Writing over the whole length brings to light a length that is larger than the buffer.
        std::fill_n(packet, length, uint8_t{0});
        // Both answers of a callback get their turn: 16 bytes are ignored, 20 are taken.
        return length % 8 == 0 ? PJ_EIGNORED : PJ_SUCCESS;
    };
    test_pool pool;
    pjmedia_rtp_fec_receiver* receiver = nullptr;
    pjmedia_rtp_fec_receiver_create(pool, {}, on_recovered, nullptr, &receiver);

    for (const uint8_t* const end = data + size; data != end;) {
        // The top bit tells parity from media, the other seven give the length: 0x8C is a parity
        // packet of 12 bytes, 0x0C a media packet of 12.
        const uint8_t kind_and_length = *data++;
        const bool is_parity = kind_and_length & 0x80;
        const size_t length = std::min<size_t>(kind_and_length & 0x7F, end - data);
        std::vector<uint8_t> bytes(data, data + length);
        data += length;
        if (!is_parity) {
            pjmedia_rtp_fec_receiver_add_media_packet(receiver, bytes.data(), length);
            continue;
        }
        pjmedia_rtp_header header = {};
        // Parity packets of different lengths thus get different sequence numbers.
        header.seq[1] = static_cast<uint8_t>(length);
        pjmedia_rtp_packet packet;
        packet.header = &header;
        byte_cursor_init(&packet.payload, bytes.data(), length);
        pjmedia_rtp_fec_receiver_add_fec_packet(receiver, packet);
    }
    return 0;
}
