#pragma once

/// Numbers in packets: network order, at any address.

#include <cstdint>

inline uint16_t read_be16(const uint8_t* bytes)
{
    return static_cast<uint16_t>(bytes[0] << 8 | bytes[1]);
}
inline uint32_t read_be24(const uint8_t* bytes)
{
    return uint32_t{bytes[0]} << 16 | uint32_t{bytes[1]} << 8 | bytes[2];
}
inline uint32_t read_be32(const uint8_t* bytes)
{
    return uint32_t{bytes[0]} << 24 | read_be24(bytes + 1);
}
inline uint64_t read_be64(const uint8_t* bytes)
{
    return uint64_t{read_be32(bytes)} << 32 | read_be32(bytes + 4);
}

inline void write_be16(uint8_t* bytes, uint16_t value)
{
    bytes[0] = static_cast<uint8_t>(value >> 8);
    bytes[1] = static_cast<uint8_t>(value);
}
/// The lower 24 bits.
inline void write_be24(uint8_t* bytes, uint32_t value)
{
    bytes[0] = static_cast<uint8_t>(value >> 16);
    write_be16(bytes + 1, static_cast<uint16_t>(value));
}
inline void write_be32(uint8_t* bytes, uint32_t value)
{
    bytes[0] = static_cast<uint8_t>(value >> 24);
    write_be24(bytes + 1, value);
}
inline void write_be64(uint8_t* bytes, uint64_t value)
{
    write_be32(bytes, static_cast<uint32_t>(value >> 32));
    write_be32(bytes + 4, static_cast<uint32_t>(value));
}
