#pragma once

#include "fec_packet.h"

namespace fec {

/// How a parity packet begins, in network order. A sum is one of the packets that it protects.
struct parity_header {
    uint8_t first = 0;              ///< LONG_MASK_BIT, and the sum of the bits in FIRST_BYTE_SUM
    uint8_t marker_and_type = 0;    ///< sum
    uint8_t base_seq[2] = {};       ///< number that the first bit of the mask stands for
    uint8_t timestamp[4] = {};      ///< sum
    uint8_t length[2] = {};         ///< sum of the lengths behind the fixed headers
    uint8_t parity_length[2] = {};  ///< bytes behind the mask
    uint8_t mask[6] = {};           ///< without LONG_MASK_BIT only two
};
static_assert(sizeof(parity_header) == LONG_HEADER_SIZE);

constexpr uint8_t LONG_MASK_BIT = 0x40;
constexpr uint8_t FIRST_BYTE_SUM = 0x3F;

}  // namespace fec
