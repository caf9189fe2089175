/// Describes a received packet for the bandwidth estimators.

#include <pjmedia/bwe.h>
#include <pjmedia/rtp.h>

// Turns an RTP timestamp into a send time in milliseconds using the clock rate, which must not be
// 0: at 90000, timestamp 180000 gives 2000 ms.
void pjmedia_rtp_fill_rx_pkt_info(const pjmedia_rtp_header* header, const pjmedia_rtp_ext_info* ext_info,
                                  uint32_t clock_rate, uint32_t size, int64_t arrival_us, rbwe_packet_info* out)
{
    uint32_t timestamp = pjmedia_rtp_timestamp(header);
    int32_t offset_ms = 0;
    if (ext_info->flags & PJMEDIA_RTP_HAS_OFFSET) {
        // This offset counts clock ticks and may wrap at 32 bits, whereas the other is added in
        // milliseconds after the division.
        timestamp += ext_info->time_offset;
        offset_ms = ext_info->short_offset;
    }
    *out = {
        .ssrc = pjmedia_rtp_ssrc(header),
        .seq = pjmedia_rtp_seq(header),
        .size = size,
        .send_time_ms = int64_t{timestamp} * 1000 / clock_rate + offset_ms,
        .arrival_time_ms = arrival_us / 1000,
    };
}
