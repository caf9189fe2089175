#pragma once

/// Blocks of one size, all taken at once. Handing them out and taking them back are moves of a pointer.
///
/// The pool has no lock: its owner serialises its use. It goes with the pool that it was made in.

#include <pj/types.h>

struct fixed_block_pool;

/// PJ_ENOMEM for a count of 0 too.
pj_status_t fixed_block_pool_create(pj_pool_t* pool, uint32_t block_count, uint32_t block_size, fixed_block_pool** out);
/// PJ_ENOMEM when every block is out, PJ_EBUG when someone wrote into a free block.
pj_status_t fixed_block_pool_alloc(fixed_block_pool* blocks, void** out);
/// PJ_EINVAL for what is no block of the pool. A block that is given back twice is not noticed.
pj_status_t fixed_block_pool_free(fixed_block_pool* blocks, void* block);
/// Whether this is where one of the pool's blocks starts.
bool fixed_block_pool_contains(const fixed_block_pool* blocks, const void* block);
