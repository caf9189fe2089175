/// What earlier calls left on disk.

#include <pjmedia/call_history.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <span>

#include <pj/hash.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/sync.h>
#include <pj/time.h>

#include "client_storage.h"

namespace {

// ---- kinds of records ----

/// One number of a record, and its name in the file.
template <class Record>
struct record_field {
    const char* name;
    uint32_t Record::*member;
};

template <class Record>
struct record_kind {
    const char* key;
    std::span<const record_field<Record>> fields;
};

constexpr record_field<ko_call_participants_record> PARTICIPANTS_FIELDS[] = {
    {"call_participants_identifier", &ko_call_participants_record::identifier},
    {"call_participants_num", &ko_call_participants_record::count},
};
constexpr record_kind<ko_call_participants_record> PARTICIPANTS = {"call_participant", PARTICIPANTS_FIELDS};

constexpr record_field<ko_call_transport_record> TRANSPORT_FIELDS[] = {
    {"call_self_ip_str_hashed", &ko_call_transport_record::self_ip_hash},
    {"call_peer_ip_str_hashed", &ko_call_transport_record::peer_ip_hash},
    {"video_tx_bitrate", &ko_call_transport_record::video_tx_bitrate},
    {"video_rx_bitrate", &ko_call_transport_record::video_rx_bitrate},
    {"call_avg_rtt", &ko_call_transport_record::avg_rtt},
    {"video_tx_pkt_loss_pct", &ko_call_transport_record::video_tx_loss},
};
constexpr record_kind<ko_call_transport_record> TRANSPORT = {"one_on_one_call_transport", TRANSPORT_FIELDS};

constexpr record_field<ko_detailed_transport_record> DETAILED_FIELDS[] = {
    {"call_self_ip_str_hashed", &ko_detailed_transport_record::self_ip_hash},
    {"call_peer_ip_str_hashed", &ko_detailed_transport_record::peer_ip_hash},
    {"p2p_enabled", &ko_detailed_transport_record::is_p2p},
    {"video_tx_bitrate", &ko_detailed_transport_record::video_tx_bitrate},
    {"video_rx_bitrate", &ko_detailed_transport_record::video_rx_bitrate},
    {"call_avg_rtt", &ko_detailed_transport_record::avg_rtt},
    {"call_min_rtt", &ko_detailed_transport_record::min_rtt},
    {"call_max_rtt", &ko_detailed_transport_record::max_rtt},
    {"video_tx_pkt_loss_pct", &ko_detailed_transport_record::video_tx_loss},
};
constexpr record_kind<ko_detailed_transport_record> DETAILED = {"detailed_transport_record", DETAILED_FIELDS};

// ---- what both histories do with their store ----

pj_status_t open_store(pj_pool_t* pool, const char* directory, const char* name, ko_storage** out)
{
    const char* const path = pj_str_util_path_join(pool, directory, name);
    if (!path)
        return PJ_ENOMEM;
    if (const pj_status_t status = ko_storage_create(pool, path, out))
        return status;
    if (const pj_status_t status = ko_storage_load(*out))
        PJ_LOG(3, "ko_voip_history", "ko_storage_load failed (common reason: file does not exist), status: %d", status);
    return PJ_SUCCESS;
}

template <class Record>
bool read_record(const ko_storage_record& stored, const record_kind<Record>& kind, Record* out)
{
    for (const record_field<Record>& field : kind.fields) {
        const pj_str_t* const text = ko_storage_get_attr(&stored, field.name);
        if (!text || std::from_chars(text->ptr, text->ptr + text->slen, out->*field.member).ec != std::errc())
            return false;
    }
    return true;
}

/// The newest record that matches, and how many do. Those that can't be read go.
template <class Record, class Matches>
const ko_storage_record* find_newest(ko_storage* store, const record_kind<Record>& kind, Matches matches, Record* out,
                                     uint32_t* count)
{
    const ko_storage_record* newest = nullptr;
    *count = 0;
    for (ko_storage_record* each : pj_list_items<ko_storage_record>(ko_storage_get_records(store))) {
        Record record;
        if (pj_str_view(each->key) != kind.key)
            continue;
        if (!read_record(*each, kind, &record)) {
            ko_storage_del_record(each);
            continue;
        }
        if (!matches(record))
            continue;
        ++*count;
        if (newest && pj_time_val_less(each->time, newest->time))
            continue;
        newest = each;
        *out = record;
    }
    return newest;
}

uint32_t count_records(ko_storage* store, const char* key)
{
    uint32_t count = 0;
    for (const ko_storage_record* each : pj_list_items<ko_storage_record>(ko_storage_get_records(store)))
        count += pj_str_view(each->key) == key;
    return count;
}

void delete_oldest(ko_storage* store, const char* key)
{
    ko_storage_record* oldest = nullptr;
    for (ko_storage_record* each : pj_list_items<ko_storage_record>(ko_storage_get_records(store)))
        if (pj_str_view(each->key) == key && (!oldest || pj_time_val_less(each->time, oldest->time)))
            oldest = each;
    ko_storage_del_record(oldest);
}

/// Adds a record. Of its kind the newest ones stay.
template <class Record>
pj_status_t add_record(ko_storage* store, const record_kind<Record>& kind, const Record& record, uint32_t max_count)
{
    for (uint32_t count = count_records(store, kind.key); count > 0 && count >= max_count; --count)
        delete_oldest(store, kind.key);
    if (max_count == 0)
        return PJ_SUCCESS;
    ko_storage_record* const added = ko_storage_add_record(store, kind.key);
    if (!added)
        return PJ_ENOMEM;
    for (const record_field<Record>& field : kind.fields) {
        char text[12];
        pj_utoa(record.*field.member, text);
        if (const pj_status_t status = ko_storage_add_attr(store, added, field.name, text)) {
            ko_storage_del_record(added);
            return status;
        }
    }
    return PJ_SUCCESS;
}

}  // namespace

uint32_t ko_history_hash(const char* text)
{
    return pj_hash_calc(0, text, PJ_HASH_KEY_STRING);
}

// ---- the call history ----

struct ko_voip_history {
    pj_mutex_t* mutex = nullptr;
    ko_storage* store PJ_GUARDED_BY(mutex) = nullptr;
    ko_voip_history_stats stats PJ_GUARDED_BY(mutex);
    bool has_new_participants PJ_GUARDED_BY(mutex) = false;  ///< that aren't on disk yet
    bool has_new_transport PJ_GUARDED_BY(mutex) = false;
};

pj_status_t ko_voip_history_create(pj_pool_t* pool, const char* directory, ko_voip_history** out) PJ_UNCHECKED
{
    if (!pool || !directory || !out)
        return pj_invalid_arg();
    auto* const history = pj_pool_new<ko_voip_history>(pool);
    if (!history)
        return PJ_ENOMEM;
    if (const pj_status_t status = open_store(pool, directory, "ko_voip_history.json", &history->store))
        return status;
    if (const pj_status_t status = pj_mutex_create_recursive(pool, "ko_voip_history-mutex", &history->mutex))
        return status;
    history->stats.loaded_count = static_cast<uint32_t>(pj_list_size(ko_storage_get_records(history->store)));
    *out = history;
    return PJ_SUCCESS;
}

pj_status_t ko_voip_history_get_call_redial_status(ko_voip_history* history,
                                                   const ko_call_participants_record& participants,
                                                   uint32_t max_interval, ko_redial_status* out)
{
    *out = KO_REDIAL_UNKNOWN;
    const pj_mutex_guard lock(history->mutex);
    ko_call_participants_record last;
    uint32_t count = 0;
    const ko_storage_record* const found = find_newest(
        history->store, PARTICIPANTS, [](const auto&) { return true; }, &last, &count);
    if (!found)
        return PJ_ENOTFOUND;
    pj_time_val now;
    pj_gettimeofday(&now);
    const int64_t ms = (int64_t{now.sec} - found->time.sec) * 1000 + now.msec - found->time.msec;
    const bool is_recent = ms >= 0 && ms / 1000 <= max_interval;
    const bool is_same = last.identifier == participants.identifier && last.count == participants.count;
    *out = is_recent && is_same ? KO_REDIAL : KO_NO_REDIAL;
    return PJ_SUCCESS;
}

pj_status_t ko_voip_history_add_participants(ko_voip_history* history, const ko_call_participants_record& record,
                                             uint32_t max_count)
{
    const pj_mutex_guard lock(history->mutex);
    history->stats.participant_count = count_records(history->store, PARTICIPANTS.key);
    history->has_new_participants = true;
    return add_record(history->store, PARTICIPANTS, record, max_count);
}

pj_status_t ko_voip_history_add_transport(ko_voip_history* history, const ko_call_transport_record& record,
                                          uint32_t max_count)
{
    const pj_mutex_guard lock(history->mutex);
    history->has_new_transport = true;
    return add_record(history->store, TRANSPORT, record, max_count);
}

pj_status_t ko_voip_history_save(ko_voip_history* history)
{
    const pj_mutex_guard lock(history->mutex);
    for (ko_storage_record* each : pj_list_items<ko_storage_record>(ko_storage_get_records(history->store)))
        if (pj_str_view(each->key) != PARTICIPANTS.key && pj_str_view(each->key) != TRANSPORT.key)
            ko_storage_del_record(each);
    if (const pj_status_t status = ko_storage_save(history->store)) {
        PJ_LOG(1, "ko_voip_history", "%s: ko_voip_history_save error: %d", __func__, status);
        return status;
    }
    history->stats.is_participants_record_saved |= history->has_new_participants;
    history->stats.is_transport_record_saved |= history->has_new_transport;
    history->has_new_participants = history->has_new_transport = false;
    return PJ_SUCCESS;
}

pj_status_t ko_voip_history_get_last_video_tx_bitrate(ko_voip_history* history, const char* self_ip,
                                                      const char* peer_ip, uint32_t* out)
{
    if (!history || !self_ip || !out)
        return pj_invalid_arg();
    const uint32_t self_hash = ko_history_hash(self_ip), peer_hash = peer_ip ? ko_history_hash(peer_ip) : 0;
    const pj_mutex_guard lock(history->mutex);
    ko_voip_history_stats& stats = history->stats;
    ko_call_transport_record last;
    const auto matches = [&](const ko_call_transport_record& record) {
        return record.self_ip_hash == self_hash && (!peer_ip || record.peer_ip_hash == peer_hash);
    };
    const bool is_found = find_newest(history->store, TRANSPORT, matches, &last,
                                      peer_ip ? &stats.found_by_both_ips_count : &stats.found_by_self_ip_count);
    (peer_ip ? stats.has_asked_by_both_ips : stats.has_asked_by_self_ip) = true;
    if (!is_found)
        return PJ_ENOTFOUND;
    *out = (peer_ip ? stats.bitrate_by_both_ips : stats.bitrate_by_self_ip) = last.video_tx_bitrate;
    return PJ_SUCCESS;
}

ko_voip_history_stats ko_voip_history_get_stats(ko_voip_history* history)
{
    const pj_mutex_guard lock(history->mutex);
    return history->stats;
}

// ---- the detailed history ----

struct ko_calling_history {
    pj_mutex_t* mutex = nullptr;
    ko_storage* store PJ_GUARDED_BY(mutex) = nullptr;
    uint32_t max_count = 0;
};

pj_status_t ko_calling_history_create(pj_pool_t* pool, const char* directory, uint32_t max_count,
                                      ko_calling_history** out)
{
    if (!pool || !directory || max_count == 0 || !out)
        return pj_invalid_arg();
    auto* const history = pj_pool_new<ko_calling_history>(pool);
    if (!history)
        return PJ_ENOMEM;
    if (const pj_status_t status =
            open_store(pool, directory, "detailed_transport_record_record.json", &history->store))
        return status;
    history->max_count = max_count;
    *out = history;
    return pj_mutex_create_recursive(pool, "ko_calling_history-mutex", &history->mutex);
}

pj_status_t ko_calling_history_add(ko_calling_history* history, const ko_detailed_transport_record& record)
{
    const pj_mutex_guard lock(history->mutex);
    return add_record(history->store, DETAILED, record, history->max_count);
}

pj_status_t ko_calling_history_save(ko_calling_history* history)
{
    const pj_mutex_guard lock(history->mutex);
    return ko_storage_save(history->store);
}

pj_status_t ko_calling_history_get_last_min_rtt(ko_calling_history* history, const char* self_ip, const char* peer_ip,
                                                bool is_p2p, uint32_t* out)
{
    if (!history || !self_ip || !peer_ip || !out)
        return pj_invalid_arg();
    const uint32_t self_hash = ko_history_hash(self_ip), peer_hash = ko_history_hash(peer_ip);
    const pj_mutex_guard lock(history->mutex);
    ko_detailed_transport_record last;
    uint32_t count = 0;
    const auto matches = [&](const ko_detailed_transport_record& record) {
        return record.self_ip_hash == self_hash && record.peer_ip_hash == peer_hash && record.is_p2p == is_p2p;
    };
    if (!find_newest(history->store, DETAILED, matches, &last, &count))
        return PJ_ENOTFOUND;
    *out = last.min_rtt;
    return PJ_SUCCESS;
}
