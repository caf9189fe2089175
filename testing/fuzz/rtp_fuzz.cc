#include <vector>

#include <pjmedia/rtp.h>

/// Splits a packet with both decoders. The first byte says which kinds the stream accepts.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const bool all_known = [] {
        rtp_ext_register_fast_ramp();
        rtp_ext_register_probing();
        rtp_ext_register_transport_seq_num();
        rtp_ext_register_fast_remb();
        return rtp_ext_register_fast_rr() == 0;
    }();
    if (size == 0 || !all_known)
        return 0;

    pjmedia_rtp_ext_info accept;
    accept.accept_ltr = data[0] & 1;
    accept.ltr_extended_form = data[0] & 2;
    accept.accept_transport_seq_num = data[0] & 4;
    accept.accept_fast_remb = data[0] & 8;
    accept.accept_fast_rr = data[0] & 16;
    accept.accept_fast_ramp = data[0] & 32;
    std::vector<uint8_t> packet(data + 1, data + size);

    pjmedia_rtp_session session;
    rtp_seq_status status;
    pjmedia_rtp_ext_info info = accept;
    pjmedia_rtp_packet out;
    if (pjmedia_rtp_decode_rtp(&session, packet.data(), packet.size(), &info, &out) == 0)
        pjmedia_rtp_session_update2(&session, out.header, &status, false);

    byte_cursor cursor;
    byte_cursor_init(&cursor, packet.data(), packet.size());
    info = accept;
    if (pjmedia_rtp_decode_rtp_cursor(&session, &cursor, &info, &out) != 0)
        return 0;
    const uint8_t* end = packet.data() + packet.size();
    for (const byte_cursor& part : {out.payload, out.piggyback}) {
        if (part.length > 0 && (part.base < packet.data() || part.base + part.length > end))
            __builtin_trap();
    }
    return 0;
}
