/// Records that outlive the process.

#include "client_storage.h"

#include <algorithm>
#include <charconv>
#include <cinttypes>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <memory>
#include <string>
#include <utility>

#include <pj/disk.h>
#include <pj/file.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjlib-util/crc32.h>
#include <pjlib-util/json.h>

// Keeps keyed records with named texts in memory and carries them to and from one file. A load
// reads the file through pj_disk_run, compares the CRC-32 in its first line, parses the JSON
// behind it and appends a record per object. A save builds the same form from the list in a
// temporary pool and then replaces the file. Changes stay in memory until ko_storage_save, and
// ko_storage_load first drops the records held so far. Replaced or deleted texts and records keep
// their memory until the store's pool goes.
struct ko_storage {
    pj_pool_t* pool = nullptr;
    const char* path = nullptr;
    pj_list records;
};

namespace {

constexpr char SENDER[] = "ko_voip_client_storage";
// Counts the CRC line, too. It limits both directions: what may be read and what may be saved.
constexpr int64_t MAX_FILE_SIZE = 128'000;
constexpr uint32_t LONGEST_WAIT_MS = 2000;  ///< for the disk
constexpr char ROOT_NAME[] = "KO_STORAGE_ROOT_NODE";
constexpr char TIME_NAME[] = "KO_STORAGE_TIMESTAMP";

// Linked into the `attributes` of one record through its pj_list base, so a node can't be in two
// lists at once.
struct storage_attribute : pj_list {
    pj_str_t name;
    pj_str_t value;
};

// Walks the list from the front, so the first one wins should a loaded record hold a name twice.
storage_attribute* find_attribute(const ko_storage_record* record, std::string_view name)
{
    for (storage_attribute* each : pj_list_items<storage_attribute>(&record->attributes))
        if (pj_str_view(each->name) == name)
            return each;
    return nullptr;
}

// Doesn't look for an attribute of the same name: ko_storage_add_attr does that beforehand,
// read_record takes the members as they come. The node is linked after both texts are copied, so a
// failure leaves the record unchanged.
pj_status_t append_attribute(ko_storage* store, ko_storage_record* record, std::string_view name,
                             std::string_view value)
{
    auto* const added = pj_pool_new<storage_attribute>(store->pool);
    if (!added || !pj_strdup_with_null(store->pool, &added->name, name) ||
        !pj_strdup_with_null(store->pool, &added->value, value))
        return PJ_ENOMEM;
    pj_list_push_back(&record->attributes, added);
    return PJ_SUCCESS;
}

// ---- reading ----

/// A clock that was ahead once must not leave records that seem the newest for years.
pj_time_val read_time(std::string_view text)
{
    // Stays 0 if the text is no number or exceeds 64 bits, as from_chars then leaves its target
    // alone. Such a record dates from 1970.
    uint64_t ms = 0;
    std::from_chars(text.data(), text.data() + text.size(), ms);
    // "1700000000123" becomes 1,700,000,000 seconds and 123 milliseconds.
    const pj_time_val time = {static_cast<int32_t>(ms / 1000), static_cast<int32_t>(ms % 1000)};
    pj_time_val now;
    pj_gettimeofday(&now);
    // The range test uses `ms` itself, because seconds beyond INT32_MAX have already been cut by
    // the cast into `time`.
    return ms / 1000 > INT32_MAX || pj_time_val_less(now, time) ? now : time;
}

/// Up to the first member that is no text.
void read_record(ko_storage* store, const pj_json_elem& element)
{
    // Costs just this element; read_text goes on with the next one.
    if (element.type != PJ_JSON_OBJ) {
        PJ_LOG(1, SENDER, "ko_convert_json_elem_to_storage_elem : Parsing invalid json object elem, type:%u",
               element.type);
        return;
    }
    // Keys aren't compared, so two elements with the same key give two records.
    ko_storage_record* const record = ko_storage_add_record(store, pj_str_view(element.name));
    if (!record)
        return;
    pj_time_val time;
    for (const pj_json_elem* member : pj_list_items<pj_json_elem>(&element.children)) {
        if (member->type != PJ_JSON_STRING) {
            PJ_LOG(1, SENDER, "ko_convert_json_elem_to_storage_elem : Parsing invalid json string elem, type:%u",
                   member->type);
            // The record stays in the store with the attributes read so far, and with the time
            // that ko_storage_add_record gave it.
            return;
        }
        if (pj_str_view(member->name) == TIME_NAME)
            time = read_time(pj_str_view(member->str));
        else
            append_attribute(store, record, pj_str_view(member->name), pj_str_view(member->str));
    }
    record->time = time;
}

pj_status_t read_text(ko_storage* store, char* text, size_t size)
{
    // The first line feed ends the CRC. Later ones belong to the JSON.
    char* const line_end = static_cast<char*>(std::memchr(text, '\n', size));
    if (!line_end) {
        PJ_LOG(1, SENDER, "ko_storage_load : CRC reading failed, status:%d", PJ_EINVAL);
        return PJ_EINVAL;
    }
    uint32_t crc = 0;
    std::from_chars(text, line_end, crc);
    char* const json = line_end + 1;
    size_t rest = static_cast<size_t>(text + size - json);
    // Covers each byte behind that line feed, just as write_text computes it before it puts the
    // CRC line in front.
    const uint32_t real_crc = pj_crc32_calc(json, rest);
    if (crc != real_crc) {
        PJ_LOG(1, SENDER, "ko_storage_load : CRC check failed calc_crc:%u read_crc:%u", real_crc, crc);
        // No error for the caller, who goes on with an empty store. A missing line feed or JSON
        // that can't be parsed is reported as one.
        return PJ_SUCCESS;
    }
    const pj_json_elem* const root = pj_json_parse(store->pool, json, &rest, nullptr);
    if (!root || root->type != PJ_JSON_OBJ) {
        PJ_LOG(1, SENDER, "ko_storage_load : JSON parsing failed, status:%d", PJ_EBUG);
        return PJ_EBUG;
    }
    for (const pj_json_elem* element : pj_list_items<pj_json_elem>(&root->children))
        read_record(store, *element);
    return PJ_SUCCESS;
}

pj_status_t read_file(const std::string& path, std::string* content)
{
    std::ifstream file(path, std::ios::binary);
    if (!file) {
        PJ_LOG(3, SENDER, "ko_storage_load : File %s does not exist status:%d. Moving on.", path.c_str(), PJ_EINVAL);
        return PJ_EINVAL;
    }
    // Its size could already be that of another one: other processes replace the file, too.
    content->resize(MAX_FILE_SIZE + 1);
    // Asking for one byte more than allowed tells a file at the limit from a larger one: 128,000
    // bytes pass, while any larger file leaves 128,001 here.
    content->resize(static_cast<size_t>(file.read(content->data(), MAX_FILE_SIZE + 1).gcount()));
    if (content->size() > MAX_FILE_SIZE) {
        PJ_LOG(1, SENDER, "ko_storage_load : File %s exceeds max limit of %d bytes. Deleting the file.", path.c_str(),
               static_cast<int>(MAX_FILE_SIZE));
        pj_file_delete(path.c_str());
        return PJ_ETOOBIG;
    }
    // A file within the limit ends before the requested count, which sets eofbit and failbit. So
    // badbit alone tells of a failed read.
    return file.bad() ? PJ_EUNKNOWN : PJ_SUCCESS;
}

// ---- writing ----

bool add_text(pj_pool_t* pool, pj_json_elem* parent, const pj_str_t& name, const pj_str_t& value)
{
    auto* const element = pj_pool_new<pj_json_elem>(pool);
    if (!element)
        return false;
    pj_json_elem_string(element, &name, &value);
    pj_json_elem_add(parent, element);
    return true;
}

bool add_record_element(pj_pool_t* pool, pj_json_elem* root, const ko_storage_record& record)
{
    auto* const element = pj_pool_new<pj_json_elem>(pool);
    // Comes from the pool of the tree, so the text lives as long as the elements. The 32 bytes
    // have room for the 20 digits of the largest 64-bit number and the final zero.
    auto* const time = static_cast<char*>(pj_pool_alloc(pool, 32));
    if (!element || !time)
        return false;
    pj_json_elem_obj(element, &record.key);
    pj_json_elem_add(root, element);
    // Widened before the multiplication, which would overflow 32 bits: 1,700,000,000 seconds and
    // 123 milliseconds give "1700000000123", which read_time splits again.
    std::snprintf(time, 32, "%" PRIu64,
                  static_cast<uint64_t>(record.time.sec) * 1000 + static_cast<uint64_t>(record.time.msec));
    bool is_complete = add_text(pool, element, pj_str_of(TIME_NAME), pj_str_of(time));
    // After one failure the `&&` skips the remaining attributes; write_json then gives up the
    // whole text.
    for (const storage_attribute* each : pj_list_items<storage_attribute>(&record.attributes))
        is_complete = is_complete && add_text(pool, element, each->name, each->value);
    return is_complete;
}

pj_status_t write_json(const ko_storage* store, pj_pool_t* pool, std::string* json)
{
    auto* const root = pj_pool_new<pj_json_elem>(pool);
    if (!root)
        return PJ_ENOMEM;
    const pj_str_t name = pj_str_of(ROOT_NAME);
    pj_json_elem_obj(root, &name);
    for (const ko_storage_record* record : pj_list_items<ko_storage_record>(&store->records))
        if (!add_record_element(pool, root, *record))
            return PJ_ENOMEM;

    // Goes in as the room in the buffer and comes back as the length written, to which the string
    // is then cut.
    size_t size = MAX_FILE_SIZE;
    json->resize(size);
    if (const pj_status_t status = pj_json_write(root, json->data(), &size)) {
        PJ_LOG(1, SENDER, "ko_storage_save : JSON writing to buffer failed, status:%d", status);
        return status;
    }
    json->resize(size);
    return PJ_SUCCESS;
}

/// The whole content of the file.
pj_status_t write_text(const ko_storage* store, std::string* text)
{
    // A pool for this one save, since the tree would otherwise stay in the store's pool and make
    // it grow with each save. `json` owns its characters and so outlives the release.
    pj_pool_t* const pool = pj_pool_create(store->pool->factory, "ko_storage_save", 4096, 4096);
    if (!pool)
        return PJ_ENOMEM;
    std::string json;
    const pj_status_t status = write_json(store, pool, &json);
    pj_pool_release(pool);
    if (status)
        return status;
    *text = std::to_string(pj_crc32_calc(json.data(), json.size())) + '\n' + json;
    // Checked again because the CRC line adds up to 11 bytes: 127,995 bytes of JSON pass
    // write_json, but make 128,006 with a CRC of ten digits.
    return text->size() > MAX_FILE_SIZE ? PJ_ETOOBIG : PJ_SUCCESS;
}

}  // namespace

pj_status_t ko_storage_create(pj_pool_t* pool, const char* path, ko_storage** out)
{
    if (!pool || !path || !out)
        return pj_invalid_arg();
    auto* const store = pj_pool_new<ko_storage>(pool);
    pj_str_t own_path;
    pj_strdup2_with_null(pool, &own_path, path);
    if (!store || !own_path.ptr) {
        PJ_LOG(1, SENDER, "ko_storage_create : Memory allocation for client storage failed, status:%d", PJ_ENOMEM);
        return PJ_ENOMEM;
    }
    store->pool = pool;
    store->path = own_path.ptr;
    pj_list_init(&store->records);
    *out = store;
    return PJ_SUCCESS;
}

pj_status_t ko_storage_load(ko_storage* store)
{
    // Precedes the steps that can fail, so that a failed load leaves an empty store and not the
    // former records.
    pj_list_init(&store->records);
    // The job holds its own copy of the path and a share in this buffer, so it refers to nothing
    // in the frame of this call.
    const auto content = std::make_shared<std::string>();
    const pj_status_t status = pj_disk_run(
        LONGEST_WAIT_MS, [path = std::string(store->path), content] { return read_file(path, content.get()); });
    if (status)
        return status;
    // The additional byte is zero and ends the text for the parser.
    auto* const text = static_cast<char*>(pj_pool_calloc(store->pool, content->size() + 1, 1));
    if (!text)
        return PJ_ENOMEM;
    std::ranges::copy(*content, text);
    return read_text(store, text, content->size());
}

pj_status_t ko_storage_save(ko_storage* store)
{
    std::string text;
    // The text is complete before the disk is touched, so a failure here leaves the file as it
    // was.
    if (const pj_status_t status = write_text(store, &text))
        return status;
    const pj_status_t status = pj_disk_run(LONGEST_WAIT_MS, [path = std::string(store->path), text = std::move(text)] {
        return pj_file_replace(path.c_str(), text);
    });
    if (status)
        PJ_LOG(1, SENDER, "ko_storage_save : JSON writing to file failed, status:%d", status);
    return status;
}

pj_list* ko_storage_get_records(ko_storage* store)
{
    return &store->records;
}

ko_storage_record* ko_storage_add_record(ko_storage* store, std::string_view key)
{
    auto* const record = pj_pool_new<ko_storage_record>(store->pool);
    if (!record || !pj_strdup_with_null(store->pool, &record->key, key)) {
        PJ_LOG(1, SENDER, "ko_storage_add_record : Memory allocation for record failed");
        return nullptr;
    }
    // The time for a new record; read_record overwrites it with the one from the file.
    pj_gettimeofday(&record->time);
    pj_list_init(&record->attributes);
    pj_list_push_back(&store->records, record);
    return record;
}

pj_status_t ko_storage_add_attr(ko_storage* store, ko_storage_record* record, std::string_view name,
                                std::string_view value)
{
    // Renewed even if the text turns out the same or its allocation fails.
    pj_gettimeofday(&record->time);
    // Reusing the node keeps the attribute's place in the list, and thus in the file.
    if (storage_attribute* const existing = find_attribute(record, name))
        return pj_strdup_with_null(store->pool, &existing->value, value) ? PJ_SUCCESS : PJ_ENOMEM;
    return append_attribute(store, record, name, value);
}

const pj_str_t* ko_storage_get_attr(const ko_storage_record* record, std::string_view name)
{
    const storage_attribute* const found = find_attribute(record, name);
    // Points into the record: a later ko_storage_add_attr with this name changes what the caller
    // sees through it.
    return found ? &found->value : nullptr;
}

void ko_storage_del_record(ko_storage_record* record)
{
    // Unlinks it from the list, no more. The file still holds the record until the next save.
    pj_list_erase(record);
}
