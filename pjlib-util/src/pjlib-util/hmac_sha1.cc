/// HMAC-SHA1 (RFC 2104), which leaves no key behind.

#include <pjlib-util/hmac_sha1.h>

#include <cstring>

#include <pjlib-util/wipe.h>

// Computes a keyed digest in two nested SHA-1 runs. Init feeds the key under the inner pad into
// the first run and keeps the key under the outer pad for later; updates add the message; final
// hashes the inner digest behind the outer pad. A context needs init again after final, which
// wipes it.
void pj_hmac_sha1_init(pj_hmac_sha1_context* context, const void* key, size_t key_length)
{
    uint8_t block[PJ_SHA1_BLOCK_SIZE] = {};
    // A key longer than 64 bytes is replaced by its 20-byte digest. Shorter ones keep their bytes,
    // and zeroes fill the block either way.
    if (key_length > sizeof block) {
        pj_sha1_init(&context->inner);
        pj_sha1_update(&context->inner, key, key_length);
        pj_sha1_final(&context->inner, block);
    } else if (key_length > 0) {
        std::memcpy(block, key, key_length);
    }

    for (size_t i = 0; i < sizeof block; ++i) {
        context->outer_pad[i] = block[i] ^ 0x5c;
        block[i] ^= 0x36;
    }
    // Needed also after a long key, whose hashing used up this same context.
    pj_sha1_init(&context->inner);
    pj_sha1_update(&context->inner, block, sizeof block);
    pj_wipe(block, sizeof block);
}

void pj_hmac_sha1_update(pj_hmac_sha1_context* context, const void* data, size_t length)
{
    pj_sha1_update(&context->inner, data, length);
}

void pj_hmac_sha1_final(pj_hmac_sha1_context* context, uint8_t digest[PJ_SHA1_DIGEST_SIZE])
{
    pj_sha1_final(&context->inner, digest);

    pj_sha1_context outer;
    pj_sha1_init(&outer);
    pj_sha1_update(&outer, context->outer_pad, sizeof context->outer_pad);
    // The caller's digest serves as scratch space: it holds the inner result until the outer one
    // overwrites it.
    pj_sha1_update(&outer, digest, PJ_SHA1_DIGEST_SIZE);
    pj_sha1_final(&outer, digest);
    pj_wipe(context, sizeof *context);
}

void pj_hmac_sha1(const void* input, size_t length, const void* key, size_t key_length,
                  uint8_t digest[PJ_SHA1_DIGEST_SIZE])
{
    pj_hmac_sha1_context context;
    pj_hmac_sha1_init(&context, key, key_length);
    pj_hmac_sha1_update(&context, input, length);
    pj_hmac_sha1_final(&context, digest);
}
