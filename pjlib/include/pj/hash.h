#pragma once

/// A hash table in a pool. Keys are bytes or terminated texts and are copied; values are pointers of the user's.
///
/// The owner of a table serialises its use.

#include <pj/types.h>

/// As the length of a key: the key is a zero-terminated text.
constexpr uint32_t PJ_HASH_KEY_STRING = 0xFFFFFFFF;

struct pj_hash_entry;

struct pj_hash_table_t {
    pj_hash_entry** buckets = nullptr;
    uint32_t count = 0;  ///< entries
    uint32_t mask = 0;   ///< number of buckets, a power of two, minus 1
};

struct pj_hash_iterator_t {
    uint32_t bucket = 0;
    pj_hash_entry* entry = nullptr;
};

/// A table with at least `size` buckets, or none when the pool is exhausted.
pj_hash_table_t* pj_hash_create(pj_pool_t* pool, uint32_t size);

/// Carries the hash `start` on over the key's bytes.
uint32_t pj_hash_calc(uint32_t start, const void* key, uint32_t key_length);

/// The value of the key, or none. `hash` may be none; when it points to 0 it receives the key's hash, and any other
/// value there is taken for the key's hash, which saves computing it.
void* pj_hash_get(const pj_hash_table_t* table, const void* key, uint32_t key_length, uint32_t* hash);

/// Stores a value, or removes the key when the value is none. Only a new key needs a pool; PJ_ENOMEM when it is
/// exhausted, and the table stays as it was.
pj_status_t pj_hash_set(pj_pool_t* pool, pj_hash_table_t* table, const void* key, uint32_t key_length, uint32_t* hash,
                        void* value);

/// Walks the table, in no useful order:
///
///     pj_hash_iterator_t buffer;
///     for (auto* it = pj_hash_first(table, &buffer); it; it = pj_hash_next(table, it))
///         use(pj_hash_this(table, it));
///
/// The entry at the iterator may be removed on the way.
pj_hash_iterator_t* pj_hash_first(const pj_hash_table_t* table, pj_hash_iterator_t* iterator);
pj_hash_iterator_t* pj_hash_next(const pj_hash_table_t* table, pj_hash_iterator_t* iterator);
void* pj_hash_this(const pj_hash_table_t* table, const pj_hash_iterator_t* iterator);
