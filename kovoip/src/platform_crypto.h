#pragma once

/// The cryptographic services that the engine expects of its host: random bytes, and keys derived with HKDF and
/// HMAC-SHA-256. Any thread, several at a time.

#include <ko/callbacks.h>

/// For ko_call_register_crypto_callbacks.
extern const foundation_callbacks CRYPTO_CALLBACKS;
