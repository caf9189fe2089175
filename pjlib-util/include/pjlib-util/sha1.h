#pragma once

/// SHA-1 (FIPS 180-4). Only fit as the inside of HMAC-SHA1.

#include <cstddef>
#include <cstdint>

constexpr size_t PJ_SHA1_DIGEST_SIZE = 20;
constexpr size_t PJ_SHA1_BLOCK_SIZE = 64;

struct pj_sha1_context {
    uint32_t state[5] = {};
    uint64_t length = 0;                      ///< bytes hashed so far
    uint8_t buffer[PJ_SHA1_BLOCK_SIZE] = {};  ///< begin of the next block
};

void pj_sha1_init(pj_sha1_context* context);
void pj_sha1_update(pj_sha1_context* context, const void* data, size_t length);
/// Writes the digest and wipes the context.
void pj_sha1_final(pj_sha1_context* context, uint8_t digest[PJ_SHA1_DIGEST_SIZE]);
