/// Header extensions.

#include <vector>

#include <pj/log.h>
#include <pjmedia/rtp_ext.h>

/// Reads a container of extensions. The first byte says which kinds the stream accepts.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (size == 0)
        return 0;
    pj_log_set_level(0);
    rtp_ext_register_fast_ramp();
    rtp_ext_register_probing();
    rtp_ext_register_transport_seq_num();
    rtp_ext_register_fast_remb();
    rtp_ext_register_fast_rr();

    pjmedia_rtp_ext_info info;
    // Each flag has its own bit: a first byte of 5 accepts LTR and transport sequence numbers, and
    // nothing else.
    info.accept_ltr = data[0] & 1;
    info.ltr_extended_form = data[0] & 2;
    info.accept_transport_seq_num = data[0] & 4;
    info.accept_fast_remb = data[0] & 8;
    info.accept_fast_rr = data[0] & 16;
    info.accept_fast_ramp = data[0] & 32;

    // Only whole words go in, and no more than the 16 bits of the length field can tell. An input
    // of 11 bytes gives 2 words, and its last 2 bytes are dropped.
    const size_t words = (size - 1) / 4 & 0xFFFF;
    std::vector<uint8_t> extension = {'k', 'o', static_cast<uint8_t>(words >> 8), static_cast<uint8_t>(words)};
    extension.insert(extension.end(), data + 1, data + 1 + words * 4);
    byte_cursor cursor;
    // The cursor points into the vector, which must not grow from here on.
    byte_cursor_init(&cursor, extension.data(), extension.size());
    pjmedia_rtp_ext_read_header(&cursor, &info);
    return 0;
}
