/// The process's clock, in the units of those who pace packets and of NTP.

#include <pjmedia/utils/real_time_clock.h>

#include <pj/time.h>

namespace {

/// From 1900-01-01 to 1970-01-01.
constexpr int64_t NTP_EPOCH_OFFSET_SECONDS = 2'208'988'800;

constexpr int64_t MICROSECONDS_PER_SECOND = 1'000'000;

}  // namespace

ntp_time ntp_time_from_system(const system_time& time)
{
    // Scales the microseconds to units of 1/2^32 second, with 0.5 added to round to nearest:
    // 500000 becomes 2147483648. Even 999999 stays below 2^32, so the cast cannot overflow.
    const double fraction = static_cast<double>(time.microseconds) / MICROSECONDS_PER_SECOND * 0x1p32 + 0.5;
    return {static_cast<uint32_t>(time.seconds + NTP_EPOCH_OFFSET_SECONDS), static_cast<uint32_t>(fraction)};
}

int64_t ntp_milliseconds_from_system(const system_time& time)
{
    // Rounds to the nearest millisecond. From 999500 microseconds on this adds a full 1000, which
    // carries into the next second.
    return (time.seconds + NTP_EPOCH_OFFSET_SECONDS) * 1000 + (time.microseconds + 500) / 1000;
}

int64_t real_time_clock::milliseconds() const
{
    return microseconds() / 1000;
}

int64_t real_time_clock::microseconds() const
{
    // Serves as the origin, so the result is the time elapsed since timestamp zero and not a
    // calendar time.
    const pj_timestamp zero;
    const pj_timestamp now = pj_now();
    return static_cast<int64_t>(pj_elapsed_usec_double(&zero, &now));
}

ntp_time real_time_clock::current_ntp_time() const
{
    return ntp_time_from_system(current_system_time());
}

int64_t real_time_clock::current_ntp_milliseconds() const
{
    return ntp_milliseconds_from_system(current_system_time());
}

system_time real_time_clock::current_system_time() const
{
    // One reading is split into both parts, so seconds and microseconds belong to the same
    // instant.
    const int64_t now = pj_gettimeofday_usec();
    return {now / MICROSECONDS_PER_SECOND, static_cast<int32_t>(now % MICROSECONDS_PER_SECOND)};
}

real_time_clock* real_time_clock_instance()
{
    static constinit real_time_clock clock;
    return &clock;
}
