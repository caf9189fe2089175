/// SHA-1 (FIPS 180-4).

#include <pjlib-util/sha1.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include <pjlib-util/wipe.h>

namespace {

// Hashes data of any length in blocks of 64 bytes. Updates gather bytes in the context's buffer
// and mix each full block into the five state words; the final call pads through the same update
// path and writes the state out as the digest. A context is initialized first, and again after the
// final call, which wipes it.
uint32_t read_big_endian(const uint8_t* bytes)
{
    // Widening before the shift matters: a byte promoted to int would overflow when its top bit
    // moves into the sign.
    return uint32_t{bytes[0]} << 24 | uint32_t{bytes[1]} << 16 | uint32_t{bytes[2]} << 8 | uint32_t{bytes[3]};
}

void write_big_endian(uint8_t* bytes, uint32_t value)
{
    for (int i = 0; i < 4; ++i)
        bytes[i] = static_cast<uint8_t>(value >> (24 - 8 * i));
}

void hash_block(uint32_t state[5], const uint8_t* block)
{
    uint32_t words[80];
    for (int t = 0; t < 16; ++t)
        words[t] = read_big_endian(block + 4 * t);
    for (int t = 16; t < 80; ++t)
        words[t] = std::rotl(words[t - 3] ^ words[t - 8] ^ words[t - 14] ^ words[t - 16], 1);

    uint32_t a = state[0], b = state[1], c = state[2], d = state[3], e = state[4];
    // One step shifts the five working variables along; the four loops differ in the mixing
    // function and the constant.
    const auto round = [&](uint32_t mixed, uint32_t constant, uint32_t word) {
        const uint32_t next = std::rotl(a, 5) + mixed + e + constant + word;
        e = d;
        d = c;
        c = std::rotl(b, 30);
        b = a;
        a = next;
    };
    for (int t = 0; t < 20; ++t)
        round((b & c) | (~b & d), 0x5A827999, words[t]);
    for (int t = 20; t < 40; ++t)
        round(b ^ c ^ d, 0x6ED9EBA1, words[t]);
    for (int t = 40; t < 60; ++t)
        round((b & c) | (b & d) | (c & d), 0x8F1BBCDC, words[t]);
    for (int t = 60; t < 80; ++t)
        round(b ^ c ^ d, 0xCA62C1D6, words[t]);

    // The old state is added to the result, so every block depends on those before it.
    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
    state[4] += e;
    pj_wipe(words, sizeof words);  // they hold the key when this is the first block of an HMAC
}

}  // namespace

void pj_sha1_init(pj_sha1_context* context)
{
    *context = {.state = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0}};
}

void pj_sha1_update(pj_sha1_context* context, const void* data, size_t length)
{
    const auto* bytes = static_cast<const uint8_t*>(data);
    while (length > 0) {
        // The fill level follows from the total length, so the buffer needs no counter of its own.
        const size_t filled = context->length % PJ_SHA1_BLOCK_SIZE;
        const size_t count = std::min(length, PJ_SHA1_BLOCK_SIZE - filled);
        std::memcpy(context->buffer + filled, bytes, count);
        context->length += count;
        bytes += count;
        length -= count;
        // A full block is hashed at once, so between calls the buffer holds at most 63 bytes.
        if (filled + count == PJ_SHA1_BLOCK_SIZE)
            hash_block(context->state, context->buffer);
    }
}

void pj_sha1_final(pj_sha1_context* context, uint8_t digest[PJ_SHA1_DIGEST_SIZE])
{
    // A one bit, zeros, and the length in bits fill the last block.
    constexpr size_t length_offset = PJ_SHA1_BLOCK_SIZE - 8;
    static constexpr uint8_t padding[PJ_SHA1_BLOCK_SIZE] = {0x80};
    // Taken before the padding, because the updates below raise the length.
    const uint64_t bit_count = context->length * 8;
    const size_t filled = context->length % PJ_SHA1_BLOCK_SIZE;
    // Pads up to byte 56 of a block. With 3 bytes filled that takes 53; with 60 it takes 120 - 60
    // = 60 and runs into another block. The most is 64, for 56 filled bytes, which is just what
    // the array holds.
    pj_sha1_update(context, padding, (filled < length_offset ? length_offset : length_offset + 64) - filled);

    uint8_t length_bytes[8];
    write_big_endian(length_bytes, static_cast<uint32_t>(bit_count >> 32));
    write_big_endian(length_bytes + 4, static_cast<uint32_t>(bit_count));
    // These eight bytes complete the block, so this update hashes it.
    pj_sha1_update(context, length_bytes, sizeof length_bytes);

    for (int i = 0; i < 5; ++i)
        write_big_endian(digest + 4 * i, context->state[i]);
    pj_wipe(context, sizeof *context);
}
