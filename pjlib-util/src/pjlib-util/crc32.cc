/// The CRC-32 of IEEE 802.3, by a table.

#include <pjlib-util/crc32.h>

#include <array>

namespace {

/// 0x04C11DB7 with its bits reversed.
constexpr uint32_t POLYNOMIAL = 0xEDB88320;

/// What each byte leaves behind, least significant bit first.
constexpr auto TABLE = [] {
    std::array<uint32_t, 256> entries{};
    for (uint32_t byte = 0; byte < entries.size(); ++byte) {
        uint32_t crc = byte;
        for (int bit = 0; bit < 8; ++bit)
            crc = crc & 1 ? crc >> 1 ^ POLYNOMIAL : crc >> 1;
        entries[byte] = crc;
    }
    return entries;
}();

}  // namespace

void pj_crc32_init(pj_crc32_context* context)
{
    context->crc = 0;
}

uint32_t pj_crc32_update(pj_crc32_context* context, const void* data, size_t length)
{
    const auto* bytes = static_cast<const uint8_t*>(data);
    uint32_t crc = ~context->crc;
    for (size_t i = 0; i < length; ++i)
        crc = crc >> 8 ^ TABLE[(crc ^ bytes[i]) & 0xFF];
    context->crc = ~crc;
    return context->crc;
}

uint32_t pj_crc32_calc(const void* data, size_t length)
{
    pj_crc32_context context;
    return pj_crc32_update(&context, data, length);
}
