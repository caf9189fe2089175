/// How fast counters grow, by what was the case meanwhile.

#include <algorithm>
#include <mutex>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/afb_module.h>

namespace {

// Averages how fast counters grow, separately for each event and for each range of a key that
// describes the conditions. An update compares the counters with those of the one before and adds
// the rate to the bucket of the key; a snapshot divides the sums by the time booked there.
// Descriptions and sums lie in two arrays of equal length, matched by index. Their size is fixed
// at creation, while ko_afb_module_begin() may replace the descriptions and starts from nothing.
constexpr char SENDER[] = "ko_afb_module";

struct afb_event {
    pj_timestamp last_time;  ///< 0: no update yet
    // The counters at the last update; growth is measured against them.
    double last[AFB_MAX_COUNTERS] = {};
    double rates[AFB_MAX_COUNTERS][AFB_MAX_BUCKETS] = {};  ///< added up
    double times_ms[AFB_MAX_BUCKETS] = {};
};

uint32_t bucket_of(const afb_event_desc& desc, double key)
{
    // There is one bound fewer than buckets, in ascending order. Bounds of 10 and 20 put 9 into
    // bucket 0, 10 into 1 and 25 into 2; a negative key shares the last one.
    const uint32_t last = desc.bucket_count - 1;
    if (key < 0)
        return last;
    return static_cast<uint32_t>(std::upper_bound(desc.bounds, desc.bounds + last, key) - desc.bounds);
}

bool are_valid(std::span<const afb_event_desc> descs)
{
    return std::all_of(descs.begin(), descs.end(), [](const afb_event_desc& desc) {
        // At least one bucket is needed, because bucket_of() subtracts 1 from an unsigned count.
        return desc.counter_count <= AFB_MAX_COUNTERS && desc.bucket_count >= 1 && desc.bucket_count <= AFB_MAX_BUCKETS;
    });
}

}  // namespace

struct ko_afb_module {
    std::mutex mutex;
    uint32_t scale_ms = 0;
    std::span<afb_event_desc> descs;
    std::span<afb_event> events;  ///< one for each
};

pj_status_t ko_afb_module_create(pj_pool_t* pool, uint32_t scale_ms, std::span<const afb_event_desc> descs,
                                 ko_afb_module** out)
{
    if (!pool || !out || !are_valid(descs))
        return pj_invalid_arg();
    auto* module = pj_pool_new<ko_afb_module>(pool);
    auto* events = static_cast<afb_event*>(pj_pool_calloc(pool, descs.size(), sizeof(afb_event)));
    auto* kept = static_cast<afb_event_desc*>(pj_pool_calloc(pool, descs.size(), sizeof(afb_event_desc)));
    if (!module || !events || !kept) {
        PJ_LOG(1, SENDER, "No memory available: ko_afb_module_create failed");
        return PJ_ENOMEM;
    }
    module->descs = {kept, descs.size()};
    module->events = {events, descs.size()};
    *out = module;
    // Checks once more and fills the arrays, which so far have only their size.
    return ko_afb_module_begin(module, scale_ms, descs);
}

pj_status_t ko_afb_module_begin(ko_afb_module* module, uint32_t scale_ms, std::span<const afb_event_desc> descs)
{
    // The arrays can't grow, so the number of descriptions must be that of the creation.
    if (!module || descs.size() != module->descs.size() || !are_valid(descs))
        return pj_invalid_arg();
    // Takes the mutex itself. It has to come before the lock below, as std::mutex isn't recursive.
    ko_afb_module_reset(module);
    const std::lock_guard lock(module->mutex);
    module->scale_ms = scale_ms;
    std::copy(descs.begin(), descs.end(), module->descs.begin());
    return PJ_SUCCESS;
}

pj_status_t ko_afb_module_update_counter(ko_afb_module* module, uint32_t event_id, double key,
                                         std::span<const double> counters, const pj_timestamp& now)
{
    if (!module)
        return pj_invalid_arg();
    const std::lock_guard lock(module->mutex);
    // With duplicate ids the first description wins.
    const auto found = std::find_if(module->descs.begin(), module->descs.end(),
                                    [&](const afb_event_desc& desc) { return desc.event_id == event_id; });
    if (found == module->descs.end() || counters.size() != found->counter_count) {
        PJ_LOG(3, SENDER, "Event id not found");
        return PJ_EINVAL;
    }
    afb_event& event = module->events[static_cast<size_t>(found - module->descs.begin())];
    // The first update only sets the starting point and adds nothing.
    if (event.last_time.u64 != 0) {
        const uint32_t elapsed_ms = pj_elapsed_msec(&event.last_time, &now);
        // Two updates within a millisecond would divide by 0. The old counters stay, so the growth
        // goes into the next update.
        if (elapsed_ms == 0)
            return PJ_EIGNORED;
        const uint32_t bucket = bucket_of(*found, key);
        // Books the same time however long the interval was, so each update weighs the same. At a
        // scale of 1000, 50 more in 500 ms add 100 to the rates and 1000 to the time: 0.1 per ms.
        event.times_ms[bucket] += module->scale_ms;
        for (size_t i = 0; i < counters.size(); ++i)
            event.rates[i][bucket] += module->scale_ms * (counters[i] - event.last[i]) / elapsed_ms;
    }
    std::copy(counters.begin(), counters.end(), event.last);
    event.last_time = now;
    return PJ_SUCCESS;
}

bool afb_snapshot_counters(ko_afb_module* module, size_t index, afb_event_snapshot* out)
{
    // Needs no lock, because the spans themselves are set only at creation.
    if (!module || index >= module->events.size())
        return false;
    const std::lock_guard lock(module->mutex);
    const afb_event& event = module->events[index];
    *out = {.desc = module->descs[index]};
    std::copy(std::begin(event.times_ms), std::end(event.times_ms), out->times_ms);
    for (uint32_t i = 0; i < out->desc.counter_count; ++i) {
        for (uint32_t bucket = 0; bucket < out->desc.bucket_count; ++bucket) {
            // A bucket that was never hit has no time to divide by and is left out.
            if (event.times_ms[bucket] > 0)
                out->averages[i][bucket] = event.rates[i][bucket] / event.times_ms[bucket];
        }
    }
    return true;
}

void ko_afb_module_reset(ko_afb_module* module)
{
    if (!module)
        return;
    const std::lock_guard lock(module->mutex);
    // Clearing the last time makes the next update a starting point again. The descriptions and
    // the scale remain.
    std::fill(module->events.begin(), module->events.end(), afb_event{});
}
