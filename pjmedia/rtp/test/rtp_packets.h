#pragma once

/// Packets as a stream makes them.

#include <cstring>
#include <vector>

#include <pjmedia/rtp.h>

/// The next packet of the session, as it is sent.
inline std::vector<uint8_t> make_rtp_packet(pjmedia_rtp_session& session, const std::vector<uint8_t>& payload)
{
    const void* header = nullptr;
    size_t header_length = 0;
    pjmedia_rtp_get_header_size(&session);
    pjmedia_rtp_encode_rtp(&session, -1, false, payload.size(), 0, &header, &header_length);
    std::vector<uint8_t> packet(header_length);
    std::memcpy(packet.data(), header, header_length);
    packet.insert(packet.end(), payload.begin(), payload.end());
    pjmedia_rtp_update_header_ext(&session, packet.data(), packet.size());
    return packet;
}

inline std::vector<uint8_t> bytes_of(const byte_cursor& cursor)
{
    return {cursor.base, cursor.base + cursor.length};
}
