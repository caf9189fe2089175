/// CRC-16/XMODEM, by a table.

#include <pjlib-util/crc16.h>

#include <array>

namespace {

// Computes a 16-bit CRC over data that may come in pieces. A table built at compile time replaces
// eight shifts per byte, and the caller's state carries the value between updates, so it must be
// initialised first.
constexpr uint16_t POLYNOMIAL = 0x1021;

/// What each byte leaves behind, most significant bit first.
constexpr auto TABLE = [] {
    std::array<uint16_t, 256> entries{};
    for (uint32_t byte = 0; byte < entries.size(); ++byte) {
        uint32_t crc = byte << 8;
        for (int bit = 0; bit < 8; ++bit)
            crc = crc & 0x8000 ? crc << 1 ^ POLYNOMIAL : crc << 1;
        // The cast drops what was shifted past 16 bits: byte 1 reaches 0x8000 after seven shifts
        // and ends as 0x1021.
        entries[byte] = static_cast<uint16_t>(crc);
    }
    return entries;
}();

}  // namespace

int crc16_ccitt_init(uint16_t* state)
{
    *state = 0;
    return 0;
}

void crc16_ccitt_update(uint16_t* state, const void* data, size_t length)
{
    const auto* bytes = static_cast<const uint8_t*>(data);
    uint16_t crc = *state;
    for (size_t i = 0; i < length; ++i)
        crc = static_cast<uint16_t>(crc << 8 ^ TABLE[(crc >> 8 ^ bytes[i]) & 0xFF]);
    *state = crc;
}
