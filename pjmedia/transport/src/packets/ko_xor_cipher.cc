/// Scrambles datagrams, and reads them again.

#include "ko_xor_cipher.h"

#include <atomic>
#include <cstring>

#include <ko/callbacks.h>
#include <ko/params/scrambler.h>
#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/status.h>

namespace {

constexpr char SENDER[] = "ko_xor_cipher.c";
constexpr size_t WORD = sizeof(uint32_t);
constexpr size_t MIN_HEADER = 4 * WORD;
constexpr uint32_t LOG_BRAKE = 128;

uint32_t next(const ko_scrambler_params& params, uint32_t x)
{
    return x * params.p1 + params.p2;
}

/// Scrambles and unscrambles with the numbers from `x` on. Returns the first that was not used.
uint32_t apply_sequence(uint8_t* bytes, size_t length, const ko_scrambler_params& params, uint32_t x)
{
    for (; length >= WORD; bytes += WORD, length -= WORD, x = next(params, x))
        write_be32(bytes, read_be32(bytes) ^ x);
    if (length == 0)
        return x;
    uint8_t last[WORD];
    write_be32(last, x);
    for (size_t i = 0; i < length; i++)
        bytes[i] ^= last[i];
    return next(params, x);
}

}  // namespace

pj_status_t ko_xor_cipher_init_state(uint32_t* state)
{
    const foundation_callbacks* host = foundation_get_callbacks();
    uint32_t value = 0;
    if (!host->random_bytes || host->random_bytes(&value, sizeof value, host->user_data) != PJ_SUCCESS)
        return pj_invalid_arg();
    *state = value;
    return PJ_SUCCESS;
}

size_t ko_xor_cipher_header_length(const ko_scrambler_params& params, uint32_t x)
{
    return MIN_HEADER + WORD * (next(params, x) & 3);
}

size_t ko_xor_cipher_encrypt(uint32_t* state, uint8_t* buffer, size_t capacity, size_t payload_length,
                             const ko_scrambler_params& params)
{
    uint32_t x = *state;
    const size_t header_length = ko_xor_cipher_header_length(params, x);
    if (capacity < header_length || capacity - header_length < payload_length)
        return 0;

    std::memmove(buffer + header_length, buffer, payload_length);
    for (size_t at = 0; at < header_length; at += WORD, x = next(params, x))
        write_be32(buffer + at, x);
    *state = apply_sequence(buffer + header_length, payload_length, params, x);
    return header_length + payload_length;
}

size_t ko_xor_cipher_decrypt(uint8_t* buffer, size_t length, size_t payload_length, const ko_scrambler_params& params)
{
    if (length < MIN_HEADER)
        return 0;
    uint32_t x = read_be32(buffer);
    const size_t header_length = ko_xor_cipher_header_length(params, x);
    if (length < header_length || length - header_length < payload_length)
        return 0;
    for (size_t at = 0; at < header_length; at += WORD, x = next(params, x))
        if (read_be32(buffer + at) != x)
            return 0;
    apply_sequence(buffer + header_length, payload_length ? payload_length : length - header_length, params, x);
    return header_length;
}

void ko_transport_xor_decrypt_rx(const ko_scrambler_params& params, uint8_t** data, size_t* size)
{
    static std::atomic<uint32_t> count{0};
    const size_t header_length = params.enabled ? ko_xor_cipher_decrypt(*data, *size, 0, params) : 0;
    if (header_length == 0)
        return;
    *data += header_length;
    *size -= header_length;
    if (++count % LOG_BRAKE == 0)
        PJ_LOG(3, SENDER, "successfully decrypted rx data with xor cipher of %zu bytes", *size);
}
