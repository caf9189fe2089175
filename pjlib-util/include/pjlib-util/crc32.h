#pragma once

/// The CRC-32 of IEEE 802.3.

#include <cstddef>
#include <cstdint>

/// Holds the finished value after every update, so updates can be chained.
struct pj_crc32_context {
    uint32_t crc = 0;
};

void pj_crc32_init(pj_crc32_context* context);
/// Returns the value of everything so far.
uint32_t pj_crc32_update(pj_crc32_context* context, const void* data, size_t length);

uint32_t pj_crc32_calc(const void* data, size_t length);
