#pragma once

/// The clock that paces packets, and wall-clock time as NTP counts it: those of <pj/time.h>, in other units.

#include <cstdint>

/// Wall-clock time since 1970-01-01 UTC.
struct system_time {
    int64_t seconds = 0;
    int32_t microseconds = 0;  ///< 0 to 999,999
};

/// Wall-clock time since 1900-01-01 UTC.
struct ntp_time {
    uint32_t seconds = 0;
    uint32_t fraction = 0;  ///< in 1 / 2^32 s
};

ntp_time ntp_time_from_system(const system_time& time);
int64_t ntp_milliseconds_from_system(const system_time& time);

class real_time_clock {
public:
    // Monotonic, since some fixed moment.
    int64_t milliseconds() const;
    int64_t microseconds() const;

    ntp_time current_ntp_time() const;
    int64_t current_ntp_milliseconds() const;
    system_time current_system_time() const;
};

/// The process's clock. It lives as long as the process.
real_time_clock* real_time_clock_instance();
