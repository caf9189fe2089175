#pragma once

#include "fec_encoder.h"

namespace fec {

/// Writes one mask for each of `rows` parity packets; there are at least as many media packets. Together they protect
/// every packet.
void make_masks(mask_pattern pattern, size_t packets, size_t rows, packet_mask* masks);

}  // namespace fec
