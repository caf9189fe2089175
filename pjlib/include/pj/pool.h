#pragma once

/// Memory pools: allocation is the bump of a pointer, and everything is freed at once when the pool is released.
///
/// A pool has no lock: its owner serialises allocations. What lives in a pool gets no destructor call.

#include <atomic>
#include <new>
#include <utility>

#include <pj/list.h>
#include <pj/types.h>

/// Header at the start of every block. Sizes of blocks count it.
struct pj_pool_block : pj_list {
    unsigned char* buf = nullptr;  ///< first byte of the data area
    unsigned char* cur = nullptr;  ///< next free byte, 8-byte aligned
    unsigned char* end = nullptr;  ///< one past the block's last byte
};

struct pj_pool_t : pj_list {
    char name[32] = {};
    pj_pool_factory* factory = nullptr;
    uintptr_t factory_data = 0;  ///< size class in the caching pool; 16 for none
    size_t increment_size = 0;   ///< growth block size; 0: never grows
    pj_list block_list;          ///< pj_pool_block, newest first
    /// Bytes of all blocks, headers included. Only the owner changes it, but statistics read it from elsewhere.
    std::atomic<size_t> capacity{0};
};

enum pj_pool_policy : int32_t {
    PJ_POOL_POLICY_MALLOC = 0,
    PJ_POOL_POLICY_ON_BUF = 3,  ///< the block is a buffer of the caller's
};

/// Makes pools, and gives and takes their blocks.
struct pj_pool_factory {
    int32_t policy = PJ_POOL_POLICY_MALLOC;
    pj_pool_t* (*create_pool)(pj_pool_factory*, const char* name, size_t initial_size, size_t increment_size) = nullptr;
    void (*release_pool)(pj_pool_factory*, pj_pool_t* pool) = nullptr;
    /// Logs the factory's state. The detail reads inside the pools: only while their owners rest.
    void (*dump_status)(pj_pool_factory*, bool detail) = nullptr;
    bool (*on_block_alloc)(pj_pool_factory*, size_t size) = nullptr;
    void (*on_block_free)(pj_pool_factory*, size_t size) = nullptr;
    void (*get_used_capacity)(pj_pool_factory*, size_t* total) = nullptr;
};

// ---- using pools ----

/// None when memory is short.
pj_pool_t* pj_pool_create(pj_pool_factory* factory, const char* name, size_t initial_size, size_t increment_size);
void pj_pool_release(pj_pool_t* pool);
/// Releases the pool and empties the pointer; nothing when it is empty already. The form for owners.
void pj_pool_safe_release(pj_pool_t** pool);

/// What pj_pool_alloc() does when the newest block has no room: looks through the others, then grows the pool.
void* pj_pool_allocate_find(pj_pool_t* pool, size_t size);

/// Takes 8-byte aligned memory from one block, or none.
inline void* pj_pool_alloc_from_block(pj_pool_block* block, size_t size)
{
    const size_t rounded = (size + 7) & ~size_t{7};  // 0 when nothing is asked for, and when it wraps
    if (rounded == 0 || static_cast<size_t>(block->end - block->cur) < rounded)
        return nullptr;
    void* memory = block->cur;
    block->cur += rounded;
    return memory;
}

/// Uninitialised memory, 8-byte aligned, or none. A size of 0 is a failed check.
inline void* pj_pool_alloc(pj_pool_t* pool, size_t size)
{
    void* memory = pj_pool_alloc_from_block(static_cast<pj_pool_block*>(pool->block_list.next), size);
    return memory ? memory : pj_pool_allocate_find(pool, size);
}
/// Zeroed memory, or none.
void* pj_pool_calloc(pj_pool_t* pool, size_t count, size_t element_size);

/// Makes a T in the pool, or none. Whoever needs its destructor calls it.
template <class T, class... Args>
T* pj_pool_new(pj_pool_t* pool, Args&&... args)
{
    static_assert(alignof(T) <= 8);
    void* memory = pj_pool_calloc(pool, 1, sizeof(T));
    return memory ? new (memory) T{std::forward<Args>(args)...} : nullptr;
}

/// Frees every block but the first and rewinds that one.
void pj_pool_reset(pj_pool_t* pool);

size_t pj_pool_get_capacity(const pj_pool_t* pool);
size_t pj_pool_get_used_size(const pj_pool_t* pool);
const char* pj_pool_getobjname(const pj_pool_t* pool);

// ---- pools on a buffer of the caller's ----

/// The pool lives inside the buffer and never grows.
pj_pool_t* pj_pool_create_on_buf(const char* name, void* buffer, size_t size);
void pj_pool_destroy_on_buf(pj_pool_t* pool);

// ---- for factories ----

/// The pool record lies in its own first block.
pj_pool_t* pj_pool_create_int(pj_pool_factory* factory, const char* name, size_t initial_size, size_t increment_size);
/// The pool record is the caller's.
pj_status_t pj_pool_create_in_struct(pj_pool_factory* factory, pj_pool_t* pool, const char* name, size_t initial_size,
                                     size_t increment_size);
void pj_pool_destroy_int(pj_pool_t* pool);

// ---- the caching pool ----

constexpr size_t PJ_CACHING_POOL_CLASSES = 16;
constexpr size_t PJ_CACHING_POOL_BUFFER_SIZE = 512;

/// The system's factory. It can keep released pools by size class for reuse.
struct pj_caching_pool : pj_pool_factory {
    size_t capacity = 0;      ///< bytes held in the free lists
    size_t max_capacity = 0;  ///< bound of `capacity`; 0: released pools are freed at once
    size_t used_count = 0;    ///< pools handed out
    std::atomic<size_t> used_size{0};
    std::atomic<size_t> peak_used_size{0};
    pj_list free_list[PJ_CACHING_POOL_CLASSES];
    pj_list used_list;
    alignas(8) unsigned char pool_buf[PJ_CACHING_POOL_BUFFER_SIZE] = {};
    pj_pool_t* internal_pool = nullptr;  ///< lives in `pool_buf`
    pj_lock_t* lock = nullptr;           ///< guards everything here but the two atomic sizes
    pj_pool_t* record_pool = nullptr;    ///< holds the records of this factory's pools, when there is a parent
    pj_list free_records;
};

pj_status_t pj_caching_pool_init(pj_caching_pool* caching_pool, int32_t policy, size_t max_capacity);
/// With a parent, the records of the pools lie apart from their blocks.
pj_status_t pj_caching_pool_init2(pj_caching_pool* caching_pool, int32_t policy, size_t max_capacity,
                                  pj_pool_factory* parent);
/// Destroys all pools, those still in use too.
void pj_caching_pool_destroy(pj_caching_pool* caching_pool);
