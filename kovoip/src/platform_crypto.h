#pragma once

/// The cryptographic services that the engine expects of its host: random bytes, and keys derived with HKDF and
/// HMAC-SHA-256. Any thread, several at a time.

#include <span>

#include <ko/callbacks.h>

/// For ko_call_register_crypto_callbacks.
extern const foundation_callbacks CRYPTO_CALLBACKS;

/// RFC 5869. False when the output is longer than 8,160 bytes or the library fails.
bool hkdf_sha256(std::span<const uint8_t> input, std::span<const uint8_t> info, std::span<const uint8_t> salt,
                 std::span<uint8_t> out);
