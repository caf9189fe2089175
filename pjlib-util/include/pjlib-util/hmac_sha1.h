#pragma once

/// HMAC-SHA1 (RFC 2104).

#include <pjlib-util/sha1.h>

struct pj_hmac_sha1_context {
    pj_sha1_context inner;
    uint8_t outer_pad[PJ_SHA1_BLOCK_SIZE] = {};  ///< the key under the outer pad
};

void pj_hmac_sha1_init(pj_hmac_sha1_context* context, const void* key, size_t key_length);
void pj_hmac_sha1_update(pj_hmac_sha1_context* context, const void* data, size_t length);
/// Writes the digest and wipes the context.
void pj_hmac_sha1_final(pj_hmac_sha1_context* context, uint8_t digest[PJ_SHA1_DIGEST_SIZE]);

/// All of it in one call.
void pj_hmac_sha1(const void* input, size_t length, const void* key, size_t key_length,
                  uint8_t digest[PJ_SHA1_DIGEST_SIZE]);
