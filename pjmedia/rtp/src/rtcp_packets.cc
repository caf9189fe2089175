/// The beginnings of RTCP packets, and what their readers share.

#include "rtcp_packets.h"

#include <cstring>

#include <pj/log.h>
#include <pj/status.h>

namespace {

constexpr uint8_t VERSION_2 = 0x80;
constexpr uint8_t EXTENDED_REPORTS_BIT = 0x10;  ///< so that only four bits are left for the count

}  // namespace

// Checks everything before it writes, so a failure leaves the buffer and `size` untouched. The
// zeros matter: builders don't write their padding and unused fields.
pj_status_t rtcp_begin_packet(const pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size, size_t length,
                              const char* name)
{
    if (!session || !buffer || !size)
        return pj_invalid_arg();
    if (*size < length) {
        PJ_LOG(1, session->name, "%s buffer too small", name);
        return PJ_ETOOSMALL;
    }
    std::memset(buffer, 0, length);
    *size = length;
    return PJ_SUCCESS;
}

void pjmedia_rtcp_build_common_header(const pjmedia_rtcp_sender* sender, const rtcp_kind& kind, uint8_t count,
                                      size_t length, uint8_t* packet)
{
    const bool extended = sender->extended_reports && !sender->standard_mode;
    // A count of 15 with extended reports gives 0x9F. A higher count loses its upper bits.
    packet[0] = static_cast<uint8_t>(VERSION_2 | (extended ? EXTENDED_REPORTS_BIT : 0) | (count & 0x0F));
    packet[1] = kind.type;
    // Words less one: 20 bytes give 4. The length must be a multiple of four, or the remainder is
    // lost.
    write_be16(packet + 2, static_cast<uint16_t>(length / 4 - 1));
    write_be32(packet + 4, sender->ssrc);
}

void pjmedia_rtcp_build_fb_header(const pjmedia_rtcp_session* session, const rtcp_kind& kind, size_t length,
                                  uint8_t* packet)
{
    // In feedback the format takes the place of the count.
    pjmedia_rtcp_build_common_header(session->sender, kind, kind.format, length, packet);
    write_be32(packet + RTCP_HEADER_SIZE, session->peer_ssrc);
}
