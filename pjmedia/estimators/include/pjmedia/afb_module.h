#pragma once

/// How fast counters grow, by what was the case meanwhile: the freezes of pictures, say, at each level of the peer's
/// bandwidth. Streams feed it, the field statistics read it. It locks itself.

#include <span>

#include <pj/types.h>

constexpr size_t AFB_MAX_COUNTERS = 20;
constexpr size_t AFB_MAX_BUCKETS = 10;

enum afb_counter_kind : int32_t {
    AFB_LOST_AND_EMPTY_FRAMES = 0,
    AFB_FREEZE_TIME = 1,
};

/// One kind of event.
struct afb_event_desc {
    uint32_t event_id = 0;
    uint32_t bucket_count = 0;
    double bounds[AFB_MAX_BUCKETS - 1] = {};  ///< upper ones; the last bucket has none
    uint32_t counter_count = 0;
    afb_counter_kind kinds[AFB_MAX_COUNTERS] = {};
};

struct afb_event_snapshot {
    afb_event_desc desc;
    double times_ms[AFB_MAX_BUCKETS] = {};                    ///< spent in each bucket
    double averages[AFB_MAX_COUNTERS][AFB_MAX_BUCKETS] = {};  ///< growth per ms
};

struct ko_afb_module;

/// One update of an event stands for `scale_ms`. PJ_EINVAL when a description has too many counters or buckets, or no
/// bucket.
pj_status_t ko_afb_module_create(pj_pool_t* pool, uint32_t scale_ms, std::span<const afb_event_desc> descs,
                                 ko_afb_module** out);
/// Forgets what it gathered, and goes on with other settings for as many kinds of events.
pj_status_t ko_afb_module_begin(ko_afb_module* module, uint32_t scale_ms, std::span<const afb_event_desc> descs);
/// `key` chooses the bucket; `counters` are all that the event has. PJ_EIGNORED within a millisecond of the last one.
pj_status_t ko_afb_module_update_counter(ko_afb_module* module, uint32_t event_id, double key,
                                         std::span<const double> counters, const pj_timestamp& now);
/// What the event of this index gathered. False behind the last one.
bool afb_snapshot_counters(ko_afb_module* module, size_t index, afb_event_snapshot* out);
void ko_afb_module_reset(ko_afb_module* module);
