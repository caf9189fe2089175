#pragma once

/// The 16-bit CRC with which video encoder and decoder compare their pictures (CRC-16/XMODEM).

#include <cstddef>
#include <cstdint>

/// Sets the state to 0 and returns 0.
int crc16_ccitt_init(uint16_t* state);
void crc16_ccitt_update(uint16_t* state, const void* data, size_t length);
