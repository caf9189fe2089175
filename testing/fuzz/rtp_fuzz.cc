/// RTP packets.

#include <vector>

#include <pj/log.h>
#include <pjmedia/rtp.h>

/// Splits a packet with both decoders, and reads what they found.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    pj_log_set_level(0);
    std::vector<uint8_t> packet(data, data + size);
    pjmedia_rtp_session session;
    pjmedia_rtp_packet out;
    // Call it only after a decoder has succeeded, as it relies on the header and the parts in
    // `out`.
    const auto read = [&] {
        rtp_seq_status status;
        pjmedia_rtp_session_update2(&session, out.header, &status, false);
        // Being volatile, it keeps the compiler from dropping the reads, so a part that reaches
        // beyond the packet is noticed.
        volatile uint8_t byte = 0;
        for (byte_cursor part : {out.payload, out.piggyback}) {
            for (size_t i = 0; i < part.length; ++i)
                byte = part.base[i];
        }
        return byte;
    };

    pjmedia_rtp_ext_info info;
    if (pjmedia_rtp_decode_rtp(&session, packet.data(), packet.size(), &info, &out) == 0)
        read();
    byte_cursor cursor;
    byte_cursor_init(&cursor, packet.data(), packet.size());
    // Cleared, so that the second decoder does not start with what the first one found.
    info = {};
    if (pjmedia_rtp_decode_rtp_cursor(&session, &cursor, &info, &out) == 0)
        read();
    return 0;
}
