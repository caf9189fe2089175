#pragma once

/// Wall-clock time in UTC, and intervals from a monotonic counter. An interval is never negative.

#include <pj/types.h>

/// Calendar fields in UTC.
struct pj_parsed_time {
    int32_t wday = 0;  ///< 0 is Sunday
    int32_t day = 0;   ///< 1 to 31
    int32_t mon = 0;   ///< 0 to 11
    int32_t year = 0;
    int32_t sec = 0;
    int32_t min = 0;
    int32_t hour = 0;
    int32_t msec = 0;
};

/// Seconds since 1970-01-01 UTC.
pj_status_t pj_gettimeofday(pj_time_val* tv);
/// The same clock in microseconds.
int64_t pj_gettimeofday_usec();
pj_status_t pj_time_decode(const pj_time_val* tv, pj_parsed_time* parsed);
/// Brings the milliseconds below a second, with the sign of the seconds.
void pj_time_val_normalize(pj_time_val* tv);

/// True when `a` is earlier than `b`; both are normalised.
inline bool pj_time_val_less(const pj_time_val& a, const pj_time_val& b)
{
    return a.sec != b.sec ? a.sec < b.sec : a.msec < b.msec;
}

pj_status_t pj_get_timestamp(pj_timestamp* ts);
pj_timestamp pj_now();
/// Ticks per second.
pj_status_t pj_get_timestamp_freq(pj_timestamp* freq);

/// Ticks from start to stop; may be negative.
double pj_timestamp_diff_double(const pj_timestamp* start, const pj_timestamp* stop);
double pj_elapsed_msec_double(const pj_timestamp* start, const pj_timestamp* stop);
double pj_elapsed_usec_double(const pj_timestamp* start, const pj_timestamp* stop);
uint32_t pj_elapsed_msec(const pj_timestamp* start, const pj_timestamp* stop);
uint32_t pj_elapsed_usec(const pj_timestamp* start, const pj_timestamp* stop);
uint64_t pj_elapsed_msec64(const pj_timestamp* start, const pj_timestamp* stop);
pj_time_val pj_elapsed_time(const pj_timestamp* start, const pj_timestamp* stop);
/// From then until now.
uint32_t pj_msec_since(const pj_timestamp& start);

void pj_timestamp_add_msec(pj_timestamp* ts, uint32_t msec);
/// Returns the ticks that were subtracted.
uint64_t pj_timestamp_sub_msec(pj_timestamp* ts, uint32_t msec);

/// Monotonic time since some fixed moment.
pj_status_t pj_gettickcount(pj_time_val* tv);
