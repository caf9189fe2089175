/// Random numbers and unique texts.

#include <cstdlib>

#include <pj/pool.h>
#include <pj/random.h>
#include <pj/status.h>

void pj_srand(uint32_t) {}

uint32_t pj_rand()
{
    return arc4random() >> 1;
}

void pj_generate_unique_string(pj_str_t* str)
{
    if (!str || !str->ptr) {
        pj_invalid_arg();
        return;
    }

    // A random (version 4) id in the order in which such ids are written.
    uint8_t id[16];
    arc4random_buf(id, sizeof id);
    id[6] = static_cast<uint8_t>((id[6] & 0x0F) | 0x40);
    id[8] = static_cast<uint8_t>((id[8] & 0x3F) | 0x80);

    char* out = str->ptr;
    for (const uint8_t byte : id) {
        *out++ = "0123456789abcdef"[byte >> 4];
        *out++ = "0123456789abcdef"[byte & 15];
    }
    str->slen = 2 * sizeof id;
}

void pj_create_unique_string(pj_pool_t* pool, pj_str_t* str)
{
    *str = {static_cast<char*>(pj_pool_alloc(pool, 32)), 0};
    if (str->ptr)
        pj_generate_unique_string(str);
}
