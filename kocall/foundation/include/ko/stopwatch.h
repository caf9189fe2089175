#pragma once

/// Stopwatches in milliseconds.

#include <pj/types.h>

/// When the watch was started; 0 while it stands.
using ko_stopwatch = pj_timestamp;

/// Starts the watch unless it runs.
pj_status_t ko_stopwatch_start(ko_stopwatch* watch);

inline bool ko_stopwatch_is_running(const ko_stopwatch& watch)
{
    return watch.u64 != 0;
}

/// Milliseconds since the start.
uint32_t ko_stopwatch_elapsed_ms(const ko_stopwatch& watch);

/// Adds the time of a running watch to the total, in milliseconds, and stops it.
pj_status_t ko_stopwatch_stop_add(ko_stopwatch* watch, int32_t* total_ms);
