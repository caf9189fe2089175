/// A hash table in a pool.

#include <pj/hash.h>
#include <pj/pool.h>
#include <pj/status.h>

#include <algorithm>
#include <bit>
#include <string_view>

struct pj_hash_entry {
    pj_hash_entry* next = nullptr;
    uint32_t hash = 0;
    uint32_t key_length = 0;
    void* value = nullptr;

    /// The copied key follows the entry.
    char* key() { return reinterpret_cast<char*>(this + 1); }
};

namespace {

constexpr size_t FEWEST_BUCKETS = 16;

std::string_view view_of(const void* key, uint32_t key_length)
{
    const auto* text = static_cast<const char*>(key);
    // The marker length means text up to its terminator. Any other length is taken as it stands,
    // so such a key may contain zero bytes.
    return key_length == PJ_HASH_KEY_STRING ? std::string_view(text) : std::string_view(text, key_length);
}

/// Takes the hash that the caller knows, or computes it and lets the caller know.
uint32_t hash_of(std::string_view key, uint32_t* known)
{
    // Zero stands for unknown, so a key that really hashes to 0 is computed again on each call. A
    // nonzero value is used as it is: it must be what pj_hash_calc gives for this key from start
    // 0, or the search may look in the wrong bucket.
    if (known && *known != 0)
        return *known;
    const uint32_t hash = pj_hash_calc(0, key.data(), static_cast<uint32_t>(key.size()));
    if (known)
        *known = hash;
    return hash;
}

/// The link that leads to the key's entry, or the empty one at the end of its bucket.
pj_hash_entry** find_link(const pj_hash_table_t* table, std::string_view key, uint32_t hash)
{
    pj_hash_entry** link = &table->buckets[hash & table->mask];
    while (*link && !((*link)->hash == hash && std::string_view((*link)->key(), (*link)->key_length) == key))
        link = &(*link)->next;
    return link;
}

/// Moves the iterator to the first entry from its bucket on.
pj_hash_iterator_t* find_entry(const pj_hash_table_t* table, pj_hash_iterator_t* iterator)
{
    for (; iterator->bucket <= table->mask; ++iterator->bucket) {
        iterator->entry = table->buckets[iterator->bucket];
        if (iterator->entry)
            return iterator;
    }
    return nullptr;
}

}  // namespace

pj_hash_table_t* pj_hash_create(pj_pool_t* pool, uint32_t size)
{
    // The count must be a power of two for the mask to reach every bucket: size 20 gives 32
    // buckets and mask 31, while size 5 gives 8, which is raised to 16. It stays fixed afterwards,
    // so more entries mean longer chains.
    const size_t count = std::max(std::bit_ceil(size_t{size}), FEWEST_BUCKETS);
    auto* table = pj_pool_new<pj_hash_table_t>(pool);
    auto** buckets = static_cast<pj_hash_entry**>(pj_pool_calloc(pool, count, sizeof(pj_hash_entry*)));
    if (!table || !buckets)
        return nullptr;
    table->buckets = buckets;
    table->mask = static_cast<uint32_t>(count - 1);
    return table;
}

uint32_t pj_hash_calc(uint32_t start, const void* key, uint32_t key_length)
{
    uint32_t hash = start;
    // For "ab" from start 0 this gives 97, then 97 * 33 + 98 = 3299, which falls into bucket 3
    // under mask 15. The cast keeps bytes above 127 from counting as negative where char is
    // signed.
    for (const char byte : view_of(key, key_length))
        hash = hash * 33 + static_cast<unsigned char>(byte);
    return hash;
}

void* pj_hash_get(const pj_hash_table_t* table, const void* key, uint32_t key_length, uint32_t* hash)
{
    const std::string_view key_view = view_of(key, key_length);
    const pj_hash_entry* entry = *find_link(table, key_view, hash_of(key_view, hash));
    // Null can only mean an absent key, since pj_hash_set stores no null value.
    return entry ? entry->value : nullptr;
}

pj_status_t pj_hash_set(pj_pool_t* pool, pj_hash_table_t* table, const void* key, uint32_t key_length, uint32_t* hash,
                        void* value)
{
    const std::string_view key_view = view_of(key, key_length);
    const uint32_t key_hash = hash_of(key_view, hash);
    pj_hash_entry** link = find_link(table, key_view, key_hash);
    if (pj_hash_entry* entry = *link) {
        // A null value removes the entry. Writing through the link serves the first entry of a
        // bucket and later ones alike.
        if (value) {
            entry->value = value;
        } else {
            *link = entry->next;
            --table->count;
        }
        return PJ_SUCCESS;
    }
    if (!value)
        return PJ_SUCCESS;

    // Only a new entry needs the pool; replacing and removing work without one.
    if (!pool)
        return pj_invalid_arg();
    void* memory = pj_pool_alloc(pool, sizeof(pj_hash_entry) + key_view.size());
    if (!memory)
        return PJ_ENOMEM;
    auto* entry = new (memory) pj_hash_entry;
    entry->hash = key_hash;
    entry->key_length = static_cast<uint32_t>(key_view.size());
    entry->value = value;
    key_view.copy(entry->key(), key_view.size());
    *link = entry;
    ++table->count;
    return PJ_SUCCESS;
}

pj_hash_iterator_t* pj_hash_first(const pj_hash_table_t* table, pj_hash_iterator_t* iterator)
{
    iterator->bucket = 0;
    return find_entry(table, iterator);
}

pj_hash_iterator_t* pj_hash_next(const pj_hash_table_t* table, pj_hash_iterator_t* iterator)
{
    iterator->entry = iterator->entry->next;
    if (iterator->entry)
        return iterator;
    // The chain is exhausted, so the search resumes one bucket further; staying would return the
    // same entries again.
    ++iterator->bucket;
    return find_entry(table, iterator);
}

void* pj_hash_this(const pj_hash_table_t*, const pj_hash_iterator_t* iterator)
{
    return iterator->entry->value;
}
