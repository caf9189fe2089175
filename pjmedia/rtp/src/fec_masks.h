#pragma once

#include "fec_encoder.h"

namespace webrtc2016 {

/// Writes one mask for each of `rows` parity packets; there are at least as many media packets. Together they protect
/// every packet.
void fec_make_masks(fec_pattern pattern, size_t packets, size_t rows, fec_mask* masks);

}  // namespace webrtc2016
