/// Which packets of a block each parity packet protects.

#include "fec_masks.h"

#include <algorithm>
#include <bit>

namespace fec {
namespace {

/// Masks for blocks where they do better than the rules below, without their 40 low bits.
struct picked_masks {
    mask_pattern pattern;
    size_t packets;
    size_t rows;
    packet_mask masks[4];
};
constexpr picked_masks PICKED[] = {
    {mask_pattern::random, 2, 2, {0xC00000, 0x800000}},
    {mask_pattern::random, 3, 2, {0xC00000, 0xA00000}},
    {mask_pattern::random, 3, 3, {0xC00000, 0xA00000, 0x600000}},
    {mask_pattern::random, 4, 2, {0xC00000, 0xB00000}},
    {mask_pattern::random, 4, 4, {0xC00000, 0xA00000, 0x300000, 0x500000}},
    {mask_pattern::random, 5, 2, {0xA80000, 0xD00000}},
    {mask_pattern::random, 12, 2, {0xECC000, 0x93B000}},
    {mask_pattern::random, 24, 4, {0x8B28B2, 0x14B14B, 0x22D22D, 0x455455}},
    {mask_pattern::bursty, 3, 2, {0xC00000, 0xA00000}},
};

/// Two losses can be repaired when some row holds only one of them. So the packets run through different shapes of
/// rows, a bit for each: every round of as many packets as there are rows turns a shape of its own once around.
packet_mask random_shape(size_t packet, size_t packets, size_t rows)
{
    // Where parity is plenty, each packet is in two rows or more: losing parity then costs little.
    const bool is_plenty = rows > 3 && packets <= 2 * rows;
    const packet_mask shape = 2 * (packet / rows) + (is_plenty ? 3 : 1);
    return shape & ((packet_mask{1} << rows) - 1);
}

}  // namespace

void make_masks(mask_pattern pattern, size_t packets, size_t rows, packet_mask* masks)
{
    for (const picked_masks& picked : PICKED) {
        if (picked.pattern == pattern && picked.packets == packets && picked.rows == rows) {
            for (size_t row = 0; row < rows; ++row)
                masks[row] = picked.masks[row] << 40;
            return;
        }
    }

    std::fill_n(masks, rows, 0);
    for (size_t packet = 0; packet < packets; ++packet) {
        packet_mask shape = pattern == mask_pattern::random ? random_shape(packet, packets, rows) : 1;
        // Neighbours are in different rows then; the first rows are chained.
        if (pattern == mask_pattern::bursty && packet + 1 < rows)
            shape |= 2;
        for (; shape != 0; shape &= shape - 1)
            masks[(packet + static_cast<size_t>(std::countr_zero(shape))) % rows] |= mask_bit(packet);
    }
}

}  // namespace fec
