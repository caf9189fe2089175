/// The factory that makes pools and keeps used ones for later.

#include <pj/lock.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>

#include <algorithm>
#include <iterator>

#include "pj/object_name.h"

namespace {

// Rounds the size of a requested pool up to a class and serves it from the released pools of that
// class, or makes a new one. A released pool goes to the free list of its class, or is destroyed
// when it is too large or the kept ones would exceed their limit. A lock guards the lists and
// counts, while the totals of allocated bytes are atomic and change without it. With a parent
// factory, the pools' records come from a separate pool and are recycled, too.
constexpr const char* SENDER = "cachpool";

/// Sizes of the first blocks. A pool that asks for more than the last has no class and is never kept.
constexpr size_t SIZE_CLASSES[PJ_CACHING_POOL_CLASSES] = {256,   512,   1024,  2048,  4096,  8192,  12288, 16384,
                                                          20480, 24576, 28672, 32768, 40960, 49152, 57344, 65536};
// Also applies to a pool that grew after its creation: release_pool() compares its whole capacity
// with this.
constexpr size_t LARGEST_KEPT_POOL = SIZE_CLASSES[PJ_CACHING_POOL_CLASSES - 1];

/// Index of the smallest class that holds the size; PJ_CACHING_POOL_CLASSES when none does.
size_t size_class_of(size_t size)
{
    // 256 gives 0, 257 gives 1 (512 bytes), 65536 gives 15, and 65537 gives 16, which stands for
    // no class.
    return static_cast<size_t>(std::lower_bound(std::begin(SIZE_CLASSES), std::end(SIZE_CLASSES), size) -
                               std::begin(SIZE_CLASSES));
}

pj_pool_t* reuse_pool(pj_caching_pool* cp, size_t size_class, const char* name, size_t increment_size)
{
    // The class is tested first, since without one the index would lie past the end of free_list.
    if (size_class == PJ_CACHING_POOL_CLASSES || pj_list_empty(&cp->free_list[size_class]))
        return nullptr;
    // release_pool() adds at the front, so the pool released last is reused first.
    auto* pool = static_cast<pj_pool_t*>(cp->free_list[size_class].next);
    pj_list_erase(pool);
    pj_format_object_name(pool->name, sizeof(pool->name), name, "", pool);
    pool->increment_size = increment_size;
    // `capacity` covers only the kept pools, and this one leaves them. The minimum keeps the
    // unsigned value from wrapping below 0.
    cp->capacity -= std::min(cp->capacity, pj_pool_get_capacity(pool));
    return pool;
}

pj_pool_t* take_record(pj_caching_pool* cp)
{
    // Takes a record that was given back, if there is one; record_pool grows only when there is
    // none.
    if (pj_list_empty(&cp->free_records))
        return pj_pool_new<pj_pool_t>(cp->record_pool);
    pj_list* record = cp->free_records.next;
    pj_list_erase(record);
    return static_cast<pj_pool_t*>(record);
}

void free_record(pj_caching_pool* cp, pj_pool_t* record)
{
    // Builds a fresh record in place, so that no field or list link of the old pool survives into
    // the next use.
    new (record) pj_pool_t;
    pj_list_push_back(&cp->free_records, record);
}

pj_pool_t* make_pool(pj_caching_pool* cp, const char* name, size_t initial_size, size_t increment_size)
{
    if (!cp->record_pool)
        return pj_pool_create_int(cp, name, initial_size, increment_size);

    pj_pool_t* record = take_record(cp);
    if (!record)
        return nullptr;
    if (pj_pool_create_in_struct(cp, record, name, initial_size, increment_size) == PJ_SUCCESS)
        return record;
    // Otherwise the record would be lost until record_pool itself is released.
    free_record(cp, record);
    return nullptr;
}

/// The pool is in no list any more.
void destroy_pool(pj_caching_pool* cp, pj_pool_t* pool)
{
    // Must come before free_record(), which overwrites the fields that describe the pool's memory.
    pj_pool_destroy_int(pool);
    if (cp->record_pool)
        free_record(cp, pool);
}

// ---- the factory's operations ----

pj_pool_t* create_pool(pj_pool_factory* factory, const char* name, size_t initial_size, size_t increment_size)
{
    auto* cp = static_cast<pj_caching_pool*>(factory);
    // A request for 300 bytes becomes 512, so that the pool can later serve any request of its
    // class. Above 65536 the size stays as asked.
    const size_t size_class = size_class_of(initial_size);
    if (size_class < PJ_CACHING_POOL_CLASSES)
        initial_size = SIZE_CLASSES[size_class];

    pj_lock_guard guard(cp->lock);
    pj_pool_t* pool = reuse_pool(cp, size_class, name, increment_size);
    if (!pool)
        pool = make_pool(cp, name, initial_size, increment_size);
    if (!pool)
        return nullptr;
    // release_pool() finds the right free list by this, so new and reused pools both get it.
    pool->factory_data = size_class;
    pj_list_push_back(&cp->used_list, pool);
    ++cp->used_count;
    return pool;
}

void release_pool(pj_pool_factory* factory, pj_pool_t* pool)
{
    if (!factory || !pool) {
        pj_invalid_arg();
        return;
    }
    auto* cp = static_cast<pj_caching_pool*>(factory);
    pj_lock_guard guard(cp->lock);
    // Compares addresses only: the memory of a pool that was released before may be gone.
    if (!pj_list_find_node(&cp->used_list, pool))
        return;
    pj_list_erase(pool);
    --cp->used_count;

    // Counts the blocks added since creation, too. With a max_capacity of 100000 and 98000 kept, a
    // pool of 4096 would make 102096 and is destroyed.
    const size_t capacity = pj_pool_get_capacity(pool);
    if (pool->factory_data == PJ_CACHING_POOL_CLASSES || capacity > LARGEST_KEPT_POOL ||
        cp->capacity + capacity > cp->max_capacity) {
        destroy_pool(cp, pool);
        return;
    }
    pj_pool_reset(pool);
    pj_list_push_front(&cp->free_list[pool->factory_data], pool);
    // Read again after the reset, which may have changed it, so that this adds what reuse_pool()
    // will later subtract.
    cp->capacity += pj_pool_get_capacity(pool);
}

void dump_status(pj_pool_factory* factory, bool detail)
{
    auto* cp = static_cast<pj_caching_pool*>(factory);
    // Held to the end, so that no pool can leave the list or be destroyed while its sizes are
    // read.
    pj_lock_guard guard(cp->lock);
    PJ_LOG(3, SENDER, " Dumping caching pool:");
    PJ_LOG(3, SENDER, "   Capacity=%zu, max_capacity=%zu, used_cnt=%zu", cp->capacity, cp->max_capacity,
           cp->used_count);
    if (!detail)
        return;

    size_t total_used = 0;
    size_t total_capacity = 0;
    PJ_LOG(3, SENDER, "  Dumping all active pools:");
    for (const pj_pool_t* pool : pj_list_items<pj_pool_t>(&cp->used_list)) {
        const size_t used = pj_pool_get_used_size(pool);
        const size_t capacity = pj_pool_get_capacity(pool);
        PJ_LOG(3, SENDER, "   %16s: %8zu of %8zu (%zu%%) used", pool->name, used, capacity, used * 100 / capacity);
        total_used += used;
        total_capacity += capacity;
    }
    // Without pools in use the total is 0 and must not become a divisor.
    if (total_capacity != 0) {
        PJ_LOG(3, SENDER, "  Total %9zu of %9zu (%zu %%) used! Memory spent on random %zu", total_used, total_capacity,
               total_used * 100 / total_capacity, size_t{0});
    }
}

// Pools grow and shrink outside the factory's lock, so these two only touch the atomic sizes.

bool on_block_alloc(pj_pool_factory* factory, size_t size)
{
    auto* cp = static_cast<pj_caching_pool*>(factory);
    // fetch_add() returns the total before the addition, so the size is added once more to get the
    // new one.
    const size_t used = cp->used_size.fetch_add(size, std::memory_order_relaxed) + size;
    size_t peak = cp->peak_used_size.load(std::memory_order_relaxed);
    // A failed exchange loads the current peak. With 700 used and a peak of 500, another thread
    // may store 800 first; the exchange then fails, and the loop ends with 800 kept.
    while (peak < used && !cp->peak_used_size.compare_exchange_weak(peak, used, std::memory_order_relaxed)) {
    }
    return true;
}

void on_block_free(pj_pool_factory* factory, size_t size)
{
    static_cast<pj_caching_pool*>(factory)->used_size.fetch_sub(size, std::memory_order_relaxed);
}

void get_used_capacity(pj_pool_factory* factory, size_t* total)
{
    auto* cp = static_cast<pj_caching_pool*>(factory);
    pj_lock_guard guard(cp->lock);
    *total = 0;
    // Pools waiting in the free lists are not part of this sum.
    for (const pj_pool_t* pool : pj_list_items<pj_pool_t>(&cp->used_list))
        *total += pj_pool_get_capacity(pool);
}

}  // namespace

pj_status_t pj_caching_pool_init(pj_caching_pool* cp, int32_t policy, size_t max_capacity)
{
    return pj_caching_pool_init2(cp, policy, max_capacity, nullptr);
}

pj_status_t pj_caching_pool_init2(pj_caching_pool* cp, int32_t policy, size_t max_capacity, pj_pool_factory* parent)
{
    // Constructs over whatever is there without cleaning it up, so a factory in use must be
    // destroyed before it is initialised again.
    new (cp) pj_caching_pool;
    cp->policy = policy;
    cp->create_pool = create_pool;
    cp->release_pool = release_pool;
    cp->dump_status = dump_status;
    cp->on_block_alloc = on_block_alloc;
    cp->on_block_free = on_block_free;
    cp->get_used_capacity = get_used_capacity;
    cp->max_capacity = max_capacity;
    for (pj_list& list : cp->free_list)
        pj_list_init(&list);
    pj_list_init(&cp->used_list);
    pj_list_init(&cp->free_records);
    // If this fails, record_pool stays null and pools are made as they are without a parent.
    if (parent)
        cp->record_pool = pj_pool_create(parent, "pool_struct_pool", 1000, 1000);

    // This pool lies in the factory's own buffer and supplies the memory for the lock, so the
    // factory must not be moved or copied from here on.
    cp->internal_pool = pj_pool_create_on_buf("cachingpool", cp->pool_buf, sizeof(cp->pool_buf));
    return pj_lock_create_simple_mutex(cp->internal_pool, "cachingpool", &cp->lock);
}

void pj_caching_pool_destroy(pj_caching_pool* cp)
{
    if (!cp->internal_pool)
        return;  // never initialised, or destroyed already

    // The lists are walked without the lock, so no other thread may use the factory now. Pools go
    // before record_pool, since their records may lie in it.
    for (const pj_list& kept : cp->free_list) {
        for (pj_pool_t* pool : pj_list_items<pj_pool_t>(&kept)) {
            pj_list_erase(pool);
            destroy_pool(cp, pool);
        }
    }
    for (pj_pool_t* pool : pj_list_items<pj_pool_t>(&cp->used_list)) {
        PJ_LOG(4, pool->name, "Pool is not released by application, releasing now");
        pj_list_erase(pool);
        destroy_pool(cp, pool);
    }

    // A pool that is released too late still finds a lock, and an empty list.
    pj_lock_destroy(cp->lock);
    pj_lock_create_null_mutex(cp->internal_pool, "cachingpool", &cp->lock);

    // The nodes of this list lie in record_pool, so it is emptied before that memory goes.
    pj_list_init(&cp->free_records);
    pj_pool_safe_release(&cp->record_pool);
    pj_pool_destroy_on_buf(cp->internal_pool);
    cp->internal_pool = nullptr;
}
