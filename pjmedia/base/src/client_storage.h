#pragma once

/// Records that outlive the process, in a file: each has a key, which names its kind, a time, and named texts.
///
///     CRC-32 of what follows, in decimal digits, and a line feed
///     "KO_STORAGE_ROOT_NODE": { KEY: { "KO_STORAGE_TIMESTAMP": milliseconds since 1970, NAME: TEXT, ... }, ... }
///
/// The owner serialises the use of a store. All of it lies in the pool.

#include <string_view>

#include <pj/list.h>
#include <pj/types.h>

struct ko_storage;

struct ko_storage_record : pj_list {
    pj_str_t key;
    pj_time_val time;  ///< of the last change
    pj_list attributes;
};

/// The file may be missing; nothing is read yet.
pj_status_t ko_storage_create(pj_pool_t* pool, const char* path, ko_storage** out);
/// A damaged file gives an empty store; the next save replaces it. One of more than 128,000 bytes is deleted.
pj_status_t ko_storage_load(ko_storage* store);
/// The file changes as a whole or not at all. PJ_ETOOBIG when the records don't fit.
pj_status_t ko_storage_save(ko_storage* store);

/// A list of ko_storage_record, in the order in which they came.
pj_list* ko_storage_get_records(ko_storage* store);
/// None when the pool is exhausted.
ko_storage_record* ko_storage_add_record(ko_storage* store, std::string_view key);
/// Replaces an attribute of that name.
pj_status_t ko_storage_add_attr(ko_storage* store, ko_storage_record* record, std::string_view name,
                                std::string_view value);
/// None when the record has no such attribute.
const pj_str_t* ko_storage_get_attr(const ko_storage_record* record, std::string_view name);
void ko_storage_del_record(ko_storage_record* record);
