/*
 * Messages are taken apart by a reader that walks over bytes it does not own, and put together by
 * functions that append to the caller's vector. A failed read leaves a lasting mark, so a caller
 * can read several fields and ask `has_failed()` once at the end.
 */
#pragma once

/// Reading and writing the bytes of messages, most significant first.

#include <cstdint>
#include <span>
#include <string>
#include <vector>

using bytes = std::vector<uint8_t>;
using byte_view = std::span<const uint8_t>;

/// Behind the end it reads zeros.
class byte_reader {
public:
    explicit byte_reader(byte_view data) : rest_(data) {}

    // Four bytes at most fit; with more, the first ones are shifted out.
    uint32_t number(int byte_count)
    {
        uint32_t value = 0;
        for (const uint8_t byte : take(static_cast<size_t>(byte_count)))
            value = value << 8 | byte;
        return value;
    }
    byte_view take(size_t size)
    {
        if (size > rest_.size()) {
            // Nothing is consumed: with 3 bytes left, `take(4)` is empty, yet `take(2)` still
            // works.
            has_failed_ = true;
            size = 0;
        }
        const byte_view taken = rest_.first(size);
        rest_ = rest_.subspan(size);
        return taken;
    }
    byte_view rest() const { return rest_; }
    bool has_failed() const { return has_failed_; }

private:
    byte_view rest_;
    bool has_failed_ = false;
};

// `data` must not lie within `out` itself.
inline void append(bytes* out, byte_view data)
{
    out->insert(out->end(), data.begin(), data.end());
}
inline void append_number(bytes* out, uint64_t value, int byte_count)
{
    // 0x1234 in two bytes gives 0x12, 0x34; higher bits are cut off.
    while (byte_count-- > 0)
        out->push_back(static_cast<uint8_t>(value >> 8 * byte_count));
}

/// From digits in pairs.
inline bytes from_hex(const std::string& text)
{
    bytes out;
    // A last digit without a partner is ignored.
    for (size_t i = 0; i + 1 < text.size(); i += 2)
        out.push_back(static_cast<uint8_t>(std::stoul(text.substr(i, 2), nullptr, 16)));
    return out;
}
