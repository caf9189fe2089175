#pragma once

/// What a device of a participant is able to do.

#include <pj/types.h>

constexpr size_t KO_CAPABILITY_MASK_SIZE = 64;

/// One bit for each ability: bit k is bit k % 8 of byte k / 8.
struct ko_voip_capability {
    int32_t version = -1;  ///< highest version of abilities that the device knows; -1: it told nothing
    uint8_t mask[KO_CAPABILITY_MASK_SIZE] = {};
};

/// The same as messages carry it: the version in one byte, then, from that version down, masks with their lengths in
/// front. So an older client finds one that it knows.
struct voip_capability {
    int32_t version = -1;
    int32_t length = 0;  ///< bytes in use
    uint8_t bit_mask[KO_CAPABILITY_MASK_SIZE] = {};
};
