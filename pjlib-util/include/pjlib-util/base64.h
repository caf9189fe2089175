#pragma once

/// Base64 with the alphabet of RFC 4648.

#include <pj/types.h>

/// The six bits that a character stands for, or -1.
int pj_base64_char_value(char character);

/// Decodes `input` and skips characters outside the alphabet, such as line breaks.
///
/// `length` holds the room of `output` and receives the number of bytes written. PJ_ETOOSMALL when the room is below
/// three quarters of the input without its trailing "=".
pj_status_t pj_base64_decode(const pj_str_t* input, uint8_t* output, size_t* length);
