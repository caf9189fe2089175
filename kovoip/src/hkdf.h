#pragma once

/// Keys derived from a secret.

#include <cstdint>
#include <span>

/// HKDF (RFC 5869) with HMAC-SHA-256. False when the output is longer than 8,160 bytes, the library fails, or
/// the process ends. Any thread.
bool hkdf_sha256(std::span<const uint8_t> input, std::span<const uint8_t> info, std::span<const uint8_t> salt,
                 std::span<uint8_t> out);

/// HMAC with SHA-256. False when the library fails, or the process ends. Any thread.
bool hmac_sha256(std::span<const uint8_t> key, std::span<const uint8_t> message, std::span<uint8_t, 32> out);
