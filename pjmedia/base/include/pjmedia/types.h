#pragma once

/// The few things that every media header speaks in.

#include <pj/types.h>

/// A code of four characters, the first in the lowest byte: 'H264' is pjmedia_fourcc("H264").
constexpr uint32_t pjmedia_fourcc(const char (&text)[5])
{
    uint32_t code = 0;
    for (int i = 0; i < 4; i++)
        code |= uint32_t{static_cast<unsigned char>(text[i])} << (8 * i);
    return code;
}

/// The characters of such a code, terminated, for logs: pjmedia_fourcc_text(id).text.
struct pjmedia_fourcc_text {
    explicit constexpr pjmedia_fourcc_text(uint32_t code)
    {
        for (int i = 0; i < 4; i++)
            text[i] = static_cast<char>(code >> (8 * i) & 0xFF);
    }
    char text[5] = {};
};

/// Which way media flows through a port, a stream or a device.
enum pjmedia_dir : int32_t {
    PJMEDIA_DIR_NONE = 0,
    PJMEDIA_DIR_ENCODING = 1,
    PJMEDIA_DIR_DECODING = 2,
    PJMEDIA_DIR_BOTH = 3,
    PJMEDIA_DIR_CAPTURE = PJMEDIA_DIR_ENCODING,
    PJMEDIA_DIR_RENDER = PJMEDIA_DIR_DECODING,
};
