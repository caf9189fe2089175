/// Takes memory from blocks that are freed together.

#include <pj/pool.h>
#include <pj/status.h>

#include <bit>
#include <cstdlib>
#include <cstring>

#include "pj/object_name.h"

namespace {

constexpr size_t PAGE_SIZE = 4096;
constexpr size_t SMALLEST_GROWTH_BLOCK = 128;
/// What a growth block needs beyond the memory asked for: its header, and some slack.
constexpr size_t BLOCK_ALLOWANCE = sizeof(pj_pool_block) + 8;
/// What precedes the data of a first block that holds its pool's record.
constexpr size_t FIRST_BLOCK_HEADERS = sizeof(pj_pool_block) + sizeof(pj_pool_t);
static_assert(sizeof(pj_pool_block) % 8 == 0 && FIRST_BLOCK_HEADERS % 8 == 0, "data areas start aligned");

// ---- where blocks come from ----

void* take_block_memory(pj_pool_factory* factory, size_t size)
{
    if (factory->policy == PJ_POOL_POLICY_ON_BUF)
        return nullptr;  // its one block is there from the start
    if (factory->on_block_alloc && !factory->on_block_alloc(factory, size))
        return nullptr;
    void* memory = std::malloc(size);
    if (!memory && factory->on_block_free)
        factory->on_block_free(factory, size);
    return memory;
}

void free_block(pj_pool_factory* factory, pj_pool_block* block)
{
    if (factory->policy == PJ_POOL_POLICY_ON_BUF)
        return;
    if (factory->on_block_free)
        factory->on_block_free(factory, static_cast<size_t>(block->end - reinterpret_cast<unsigned char*>(block)));
    std::free(block);
}

// ---- blocks ----

/// Whole pages, or a power of two below one. 0 when the size is too large to be rounded.
size_t round_block_size(size_t size)
{
    if (size <= PAGE_SIZE)
        return size < SMALLEST_GROWTH_BLOCK ? SMALLEST_GROWTH_BLOCK : std::bit_ceil(size);
    return (size + PAGE_SIZE - 1) & ~(PAGE_SIZE - 1);
}

/// Makes the memory a block whose data area starts after `headers` bytes.
pj_pool_block* make_block(void* memory, size_t size, size_t headers)
{
    auto* start = static_cast<unsigned char*>(memory);
    auto* block = new (memory) pj_pool_block;
    block->buf = block->cur = start + headers;
    block->end = start + size;
    return block;
}

/// Adds a growth block in front, where allocations look first.
pj_pool_block* grow(pj_pool_t* pool, size_t size)
{
    const size_t rounded = round_block_size(size);
    const size_t capacity = pool->capacity.load(std::memory_order_relaxed);
    if (rounded < size || capacity + rounded < capacity) {
        pj_invalid_arg();
        return nullptr;
    }
    void* memory = take_block_memory(pool->factory, rounded);
    if (!memory)
        return nullptr;
    pj_pool_block* block = make_block(memory, rounded, sizeof(pj_pool_block));
    pool->capacity.store(capacity + rounded, std::memory_order_relaxed);
    pj_list_push_front(&pool->block_list, block);
    return block;
}

// ---- pools ----

void init_pool(pj_pool_t* pool, pj_pool_factory* factory, const char* name, pj_pool_block* first, size_t size,
               size_t increment_size)
{
    pj_list_init(pool);
    pj_format_object_name(pool->name, sizeof(pool->name), name, "", pool);
    pool->factory = factory;
    pool->increment_size = increment_size;
    pool->capacity.store(size, std::memory_order_relaxed);
    pj_list_init(&pool->block_list);
    pj_list_push_front(&pool->block_list, first);
}

/// Makes a pool whose record and first data share the memory.
pj_pool_t* make_pool_in_block(pj_pool_factory* factory, const char* name, void* memory, size_t size,
                              size_t increment_size)
{
    pj_pool_block* first = make_block(memory, size, FIRST_BLOCK_HEADERS);
    auto* pool = new (first + 1) pj_pool_t;
    init_pool(pool, factory, name, first, size, increment_size);
    return pool;
}

}  // namespace

pj_pool_t* pj_pool_create(pj_pool_factory* factory, const char* name, size_t initial_size, size_t increment_size)
{
    return factory->create_pool(factory, name, initial_size, increment_size);
}

void pj_pool_release(pj_pool_t* pool)
{
    pool->factory->release_pool(pool->factory, pool);
}

void pj_pool_safe_release(pj_pool_t** pool)
{
    if (pj_pool_t* released = std::exchange(*pool, nullptr))
        pj_pool_release(released);
}

void* pj_pool_allocate_find(pj_pool_t* pool, size_t size)
{
    if (size == 0) {
        pj_invalid_arg();
        return nullptr;
    }
    for (pj_pool_block* block : pj_list_items<pj_pool_block>(&pool->block_list)) {
        if (void* memory = pj_pool_alloc_from_block(block, size))
            return memory;
    }

    if (pool->increment_size == 0)
        return nullptr;
    size_t block_size = pool->increment_size;
    size_t needed = 0;
    if (__builtin_add_overflow(size, BLOCK_ALLOWANCE, &needed) ||
        (needed > block_size && __builtin_add_overflow(needed, block_size, &block_size)))
        return nullptr;
    pj_pool_block* block = grow(pool, block_size);
    return block ? pj_pool_alloc_from_block(block, size) : nullptr;
}

void* pj_pool_calloc(pj_pool_t* pool, size_t count, size_t element_size)
{
    size_t size = 0;
    if (__builtin_mul_overflow(count, element_size, &size))
        return nullptr;
    void* memory = pj_pool_alloc(pool, size);
    return memory ? std::memset(memory, 0, size) : nullptr;
}

void pj_pool_reset(pj_pool_t* pool)
{
    auto* first = static_cast<pj_pool_block*>(pool->block_list.prev);
    for (pj_pool_block* block : pj_list_items<pj_pool_block>(&pool->block_list)) {
        if (block == first)
            break;
        pj_list_erase(block);
        free_block(pool->factory, block);
    }
    first->cur = first->buf;
    pool->capacity.store(static_cast<size_t>(first->end - reinterpret_cast<unsigned char*>(first)),
                         std::memory_order_relaxed);
}

size_t pj_pool_get_capacity(const pj_pool_t* pool)
{
    return pool->capacity.load(std::memory_order_relaxed);
}

size_t pj_pool_get_used_size(const pj_pool_t* pool)
{
    size_t used = sizeof(pj_pool_t);
    for (const pj_pool_block* block : pj_list_items<pj_pool_block>(&pool->block_list))
        used += sizeof(pj_pool_block) + static_cast<size_t>(block->cur - block->buf);
    return used;
}

const char* pj_pool_getobjname(const pj_pool_t* pool)
{
    return pool->name;
}

// ---- for factories ----

pj_pool_t* pj_pool_create_int(pj_pool_factory* factory, const char* name, size_t initial_size, size_t increment_size)
{
    if (initial_size < FIRST_BLOCK_HEADERS) {
        pj_invalid_arg();
        return nullptr;
    }
    void* memory = take_block_memory(factory, initial_size);
    return memory ? make_pool_in_block(factory, name, memory, initial_size, increment_size) : nullptr;
}

pj_status_t pj_pool_create_in_struct(pj_pool_factory* factory, pj_pool_t* pool, const char* name, size_t initial_size,
                                     size_t increment_size)
{
    if (!pool || initial_size < sizeof(pj_pool_block))
        return pj_invalid_arg();
    new (pool) pj_pool_t;
    void* memory = take_block_memory(factory, initial_size);
    if (!memory)
        return PJ_ENOMEM;
    pj_pool_block* first = make_block(memory, initial_size, sizeof(pj_pool_block));
    init_pool(pool, factory, name, first, initial_size, increment_size);
    return PJ_SUCCESS;
}

void pj_pool_destroy_int(pj_pool_t* pool)
{
    pj_pool_reset(pool);
    free_block(pool->factory, static_cast<pj_pool_block*>(pool->block_list.next));  // often the record's own home
}

// ---- pools on a buffer of the caller's ----

pj_pool_t* pj_pool_create_on_buf(const char* name, void* buffer, size_t size)
{
    static pj_pool_factory buffer_factory{.policy = PJ_POOL_POLICY_ON_BUF};

    const size_t skipped = -reinterpret_cast<uintptr_t>(buffer) % 8;
    if (!buffer || size < skipped + FIRST_BLOCK_HEADERS) {
        pj_invalid_arg();
        return nullptr;
    }
    return make_pool_in_block(&buffer_factory, name, static_cast<unsigned char*>(buffer) + skipped, size - skipped, 0);
}

void pj_pool_destroy_on_buf(pj_pool_t* pool)
{
    pj_pool_destroy_int(pool);
}
