#pragma once

/// Numbers from texts, whatever the process's locale.
///
/// Integers may have white space and a sign in front. They are decimal, hexadecimal after "0x", octal after "0", or
/// binary when the text ends in "b". They are cut to their width: 300 reads as 44 in 8 bits. What follows a number is
/// ignored, except after binary digits.
///
/// Each returns true and writes `out` when there was a number to read.

#include <string>

#include <pj/types.h>

bool ko_parse_int8(int8_t* out, const std::string& text);
bool ko_parse_uint8(uint8_t* out, const std::string& text);
bool ko_parse_int16(int16_t* out, const std::string& text);
bool ko_parse_uint16(uint16_t* out, const std::string& text);
bool ko_parse_int32(int32_t* out, const std::string& text);
bool ko_parse_uint32(uint32_t* out, const std::string& text);
bool ko_parse_uint64(uint64_t* out, const std::string& text);
bool ko_parse_float(float* out, const std::string& text);
