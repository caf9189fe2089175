/*
 * Appends integers and byte ranges one behind the other: each put writes at a moving pointer and
 * advances it by what it wrote. The start stays fixed, so written() spans everything put so far.
 * The memory stays the caller's.
 */
#pragma once

/// Writes a record part by part, in network order, to where its size is known to fit.

#include <algorithm>
#include <span>

#include <pj/big_endian.h>

class byte_writer {
public:
    explicit byte_writer(uint8_t* out) : begin_(out), out_(out) {}

    void put8(uint8_t value) { *out_++ = value; }
    void put16(size_t value)
    {
        // Only the low 16 bits go out: 0x12345 is written as 23 45.
        write_be16(out_, static_cast<uint16_t>(value));
        out_ += 2;
    }
    void put24(size_t value)
    {
        write_be24(out_, static_cast<uint32_t>(value));
        out_ += 3;
    }
    void put32(uint32_t value)
    {
        write_be32(out_, value);
        out_ += 4;
    }
    void put64(uint64_t value)
    {
        write_be64(out_, value);
        out_ += 8;
    }
    template <class Bytes>
    void put(const Bytes& bytes)
    {
        out_ = std::ranges::copy(bytes, out_).out;
    }

    std::span<const uint8_t> written() const { return {begin_, out_}; }

private:
    uint8_t* begin_;
    uint8_t* out_;
};
