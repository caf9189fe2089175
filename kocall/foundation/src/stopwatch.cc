/// Starts, reads and stops stopwatches.

#include <ko/stopwatch.h>

#include <algorithm>
#include <limits>

#include <pj/status.h>
#include <pj/time.h>

pj_status_t ko_stopwatch_start(ko_stopwatch* watch)
{
    if (!watch)
        return pj_invalid_arg();
    return ko_stopwatch_is_running(*watch) ? PJ_SUCCESS : pj_get_timestamp(watch);
}

uint32_t ko_stopwatch_elapsed_ms(const ko_stopwatch& watch)
{
    return pj_msec_since(watch);
}

pj_status_t ko_stopwatch_stop_add(ko_stopwatch* watch, int32_t* total_ms)
{
    if (!watch || !total_ms)
        return pj_invalid_arg();
    if (!ko_stopwatch_is_running(*watch))
        return PJ_SUCCESS;
    const int64_t total = int64_t{*total_ms} + ko_stopwatch_elapsed_ms(*watch);
    *total_ms = static_cast<int32_t>(std::min<int64_t>(total, std::numeric_limits<int32_t>::max()));
    *watch = {};
    return PJ_SUCCESS;
}
