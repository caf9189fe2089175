/// Blocks of one size.

#include "fixed_block_pool.h"

#include <algorithm>
#include <cstring>

#include <pj/pool.h>
#include <pj/status.h>

// Carves one stretch of pool memory into equal blocks and links the free ones into a list that
// runs through the blocks themselves. Taking a block unlinks the head and giving one back makes it
// the new head, so the block freed last goes out first. Both ways lean on the same address check:
// a returned pointer and a link read from a free block have to be the start of a block, while a
// null link ends the list.
struct fixed_block_pool {
    size_t block_size = 0;
    size_t block_count = 0;
    unsigned char* base = nullptr;
    unsigned char* free_head = nullptr;  ///< a free block starts with the address of the next one
};

namespace {

// A free block has to hold the address of the next one, so even a size of 1 takes as much as a
// pointer.
constexpr size_t MIN_BLOCK_SIZE = sizeof(void*);
constexpr size_t BLOCK_SIZE_STEP = 4;

// Blocks need not lie where a pointer may, so the addresses in them are copied.

unsigned char* next_of(const unsigned char* block)
{
    unsigned char* next;
    std::memcpy(&next, block, sizeof next);
    return next;
}

void set_next(unsigned char* block, unsigned char* next)
{
    std::memcpy(block, &next, sizeof next);
}

}  // namespace

pj_status_t fixed_block_pool_create(pj_pool_t* pool, uint32_t block_count, uint32_t block_size, fixed_block_pool** out)
{
    if (!pool || !out)
        return pj_invalid_arg();
    auto* blocks = pj_pool_new<fixed_block_pool>(pool);
    if (!blocks)
        return pj_invalid_arg(PJ_ENOMEM);

    // Rounds up to a multiple of 4: 10 becomes (10 + 3) / 4 * 4 = 12.
    const size_t rounded = (size_t{block_size} + BLOCK_SIZE_STEP - 1) / BLOCK_SIZE_STEP * BLOCK_SIZE_STEP;
    blocks->block_size = std::max(rounded, MIN_BLOCK_SIZE);
    blocks->block_count = block_count;
    if (block_count > 0)  // left as it is: clearing a dozen pictures would take milliseconds
        blocks->base = static_cast<unsigned char*>(pj_pool_alloc(pool, block_count * blocks->block_size));
    // Without blocks base is still null, so a count of 0 ends here as well.
    if (!blocks->base)
        return pj_invalid_arg(PJ_ENOMEM);

    // Linking from the last block to the first lets them go out in rising order of address.
    for (size_t i = block_count; i-- > 0;) {
        unsigned char* block = blocks->base + i * blocks->block_size;
        set_next(block, blocks->free_head);
        blocks->free_head = block;
    }
    *out = blocks;
    return PJ_SUCCESS;
}

pj_status_t fixed_block_pool_alloc(fixed_block_pool* blocks, void** out)
{
    if (!blocks || !out)
        return pj_invalid_arg();
    unsigned char* block = blocks->free_head;
    if (!block)
        return PJ_ENOMEM;
    unsigned char* next = next_of(block);
    // Checked before the head moves, so a damaged link is never followed and the list stays as it
    // was.
    if (next && !fixed_block_pool_contains(blocks, next))
        return PJ_EBUG;
    blocks->free_head = next;
    *out = block;
    return PJ_SUCCESS;
}

pj_status_t fixed_block_pool_free(fixed_block_pool* blocks, void* block)
{
    if (!blocks)
        return pj_invalid_arg();
    if (!fixed_block_pool_contains(blocks, block))
        return PJ_EINVAL;
    set_next(static_cast<unsigned char*>(block), blocks->free_head);
    blocks->free_head = static_cast<unsigned char*>(block);
    return PJ_SUCCESS;
}

bool fixed_block_pool_contains(const fixed_block_pool* blocks, const void* block)
{
    const auto address = reinterpret_cast<uintptr_t>(block);
    const auto base = reinterpret_cast<uintptr_t>(blocks->base);
    return address >= base && address < base + blocks->block_size * blocks->block_count &&
           (address - base) % blocks->block_size == 0;
}
