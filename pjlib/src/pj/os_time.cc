/// Reads the clocks of the system, and reckons with times.

#include <pj/time.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <ctime>
#include <limits>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/test_clock.h>
#include <pj/time_limit.h>

// Turns the system's wall clock and its monotonic counter into times, differences and wait limits.
// Readings pass through read_clock(), which applies this shared object, so a test can stop both
// clocks or move them ahead. Differences are taken as signed and then held at 0 or above, and the
// integer forms build on the double ones. Limits store an end on the counter, and waiting code
// asks them again and again for the next stretch until it gets 0.
pj_test_clock_t pj_test_clock;

namespace {

/// The counter counts nanoseconds.
constexpr uint64_t TICKS_PER_SECOND = 1'000'000'000;
constexpr uint64_t TICKS_PER_MSEC = TICKS_PER_SECOND / 1000;
constexpr uint64_t TICKS_PER_USEC = TICKS_PER_MSEC / 1000;

/// How long a thread waits at a stretch when a test may move the clock.
constexpr std::chrono::milliseconds TEST_STRETCH{2};

/// In ns. 0 for a clock that can't be read.
uint64_t read_system_clock(clockid_t clock)
{
    timespec now;
    if (clock_gettime(clock, &now) != 0)
        return 0;
    // Widened before multiplying, so the product is reckoned in 64 bits.
    return static_cast<uint64_t>(now.tv_sec) * TICKS_PER_SECOND + static_cast<uint64_t>(now.tv_nsec);
}

/// What a clock shows while a test holds both still: they keep their distance.
uint64_t read_standing_clock(clockid_t clock, uint64_t counter)
{
    // Measured once, at the first reading of a stopped clock, and then kept. With the wall clock
    // 100 s ahead, a counter standing at 5 s shows a wall time of 105 s.
    static const uint64_t wall_clock_ahead = read_system_clock(CLOCK_REALTIME) - read_system_clock(CLOCK_MONOTONIC);
    return clock == CLOCK_REALTIME ? counter + wall_clock_ahead : counter;
}

/// The same, as far ahead as a test wants it.
uint64_t read_clock(clockid_t clock)
{
    // 0 means that the clock isn't stopped.
    const uint64_t stands_at = pj_test_clock.stands_at.load(std::memory_order_relaxed);
    const uint64_t now = stands_at ? read_standing_clock(clock, stands_at) : read_system_clock(clock);
    // A failed reading stays 0. With the test's lead added, callers would take it for a time.
    return now ? now + pj_test_clock.ahead.load(std::memory_order_relaxed) : 0;
}

// Larger values end at 4294967295, because converting a double that doesn't fit is undefined.
// Callers pass 0 or more.
uint32_t cut_to_32_bits(double value)
{
    return static_cast<uint32_t>(std::min<double>(value, std::numeric_limits<uint32_t>::max()));
}

}  // namespace

// ---- wall-clock time ----

pj_status_t pj_gettimeofday(pj_time_val* tv)
{
    if (!tv)
        return pj_invalid_arg();

    const uint64_t now = read_clock(CLOCK_REALTIME);
    if (now == 0)
        return pj_status_from_os(errno);
    tv->sec = static_cast<int32_t>(now / TICKS_PER_SECOND);
    // The rest below a millisecond is dropped: 1,234,567,890 ns gives 1 s and 234 ms.
    tv->msec = static_cast<int32_t>(now % TICKS_PER_SECOND / TICKS_PER_MSEC);
    return PJ_SUCCESS;
}

int64_t pj_gettimeofday_usec()
{
    return static_cast<int64_t>(read_clock(CLOCK_REALTIME) / TICKS_PER_USEC);
}

/// Runs for every log line, also on real-time threads: the calendar of <chrono> takes no lock, unlike gmtime_r().
pj_status_t pj_time_decode(const pj_time_val* tv, pj_parsed_time* parsed)
{
    if (!tv || !parsed)
        return pj_invalid_arg();

    using namespace std::chrono;
    const sys_seconds time{seconds{tv->sec}};
    // Rounds down, not towards zero, so times before 1970 work too: second -1 falls on 31 December
    // 1969, and the clock part is 23:59:59.
    const sys_days day = floor<days>(time);
    const year_month_day date{day};
    const hh_mm_ss clock{time - day};

    parsed->wday = static_cast<int32_t>(weekday{day}.c_encoding());
    parsed->day = static_cast<int32_t>(unsigned{date.day()});
    // Months count from 0 and weekdays from Sunday as 0, but the year is given in full: second 0
    // is day 1, month 0, year 1970, weekday 4.
    parsed->mon = static_cast<int32_t>(unsigned{date.month()}) - 1;
    parsed->year = int{date.year()};
    parsed->sec = static_cast<int32_t>(clock.seconds().count());
    parsed->min = static_cast<int32_t>(clock.minutes().count());
    parsed->hour = static_cast<int32_t>(clock.hours().count());
    // Copied as it is, so a value outside 0 to 999 has to be normalized beforehand.
    parsed->msec = tv->msec;
    return PJ_SUCCESS;
}

void pj_time_val_normalize(pj_time_val* tv)
{
    // Division and remainder keep the sign, so 2 s and -1500 ms first become 1 s and -500 ms.
    tv->sec += tv->msec / 1000;
    tv->msec %= 1000;

    // Gives both parts the same sign: 1 s and -500 ms become 0 s and 500 ms, while -1 s and 500 ms
    // become 0 s and -500 ms. With 0 s a negative msec stays, as it alone carries the sign.
    if (tv->sec >= 1 && tv->msec < 0) {
        tv->sec -= 1;
        tv->msec += 1000;
    } else if (tv->sec < 0 && tv->msec > 0) {
        tv->sec += 1;
        tv->msec -= 1000;
    }
}

// ---- the counter ----

pj_status_t pj_get_timestamp(pj_timestamp* ts)
{
    if (!ts)
        return pj_invalid_arg();

    const uint64_t now = read_clock(CLOCK_MONOTONIC);
    if (now == 0)
        return pj_status_from_os(errno);
    ts->u64 = now;
    return PJ_SUCCESS;
}

pj_timestamp pj_now()
{
    pj_timestamp now;
    pj_get_timestamp(&now);
    return now;
}

pj_status_t pj_get_timestamp_freq(pj_timestamp* freq)
{
    if (!freq)
        return pj_invalid_arg();
    freq->u64 = TICKS_PER_SECOND;
    return PJ_SUCCESS;
}

double pj_timestamp_diff_double(const pj_timestamp* start, const pj_timestamp* stop)
{
    // The unsigned difference wraps when stop is earlier, and the signed type makes it negative
    // again: from 5 to 3 gives -2.
    return static_cast<double>(static_cast<int64_t>(stop->u64 - start->u64));
}

double pj_elapsed_msec_double(const pj_timestamp* start, const pj_timestamp* stop)
{
    const double msec = pj_timestamp_diff_double(start, stop) / TICKS_PER_MSEC;
    // Readings from two processors may differ a little. More than this is a mistake of the caller's.
    if (msec < -500)
        PJ_LOG(4, "os_timestamp_common", "Elapsed time %f < -500 msec", msec);
    // A negative time becomes 0, so the unsigned conversions built on this are defined.
    return msec > 0 ? msec : 0;
}

double pj_elapsed_usec_double(const pj_timestamp* start, const pj_timestamp* stop)
{
    const double usec = pj_timestamp_diff_double(start, stop) / TICKS_PER_USEC;
    return usec > 0 ? usec : 0;
}

// Stops growing after about 49 days; pj_elapsed_msec64() goes on.
uint32_t pj_elapsed_msec(const pj_timestamp* start, const pj_timestamp* stop)
{
    return cut_to_32_bits(pj_elapsed_msec_double(start, stop));
}

// Reaches its highest value after about 71 minutes.
uint32_t pj_elapsed_usec(const pj_timestamp* start, const pj_timestamp* stop)
{
    return cut_to_32_bits(pj_elapsed_usec_double(start, stop));
}

uint64_t pj_elapsed_msec64(const pj_timestamp* start, const pj_timestamp* stop)
{
    return static_cast<uint64_t>(pj_elapsed_msec_double(start, stop));
}

pj_time_val pj_elapsed_time(const pj_timestamp* start, const pj_timestamp* stop)
{
    const uint64_t msec = pj_elapsed_msec64(start, stop);
    constexpr uint64_t max_sec = std::numeric_limits<int32_t>::max();
    // 2345 ms become 2 s and 345 ms. The seconds stop at the largest int32_t instead of turning
    // negative.
    return {static_cast<int32_t>(std::min(msec / 1000, max_sec)), static_cast<int32_t>(msec % 1000)};
}

uint32_t pj_msec_since(const pj_timestamp& start)
{
    const pj_timestamp now = pj_now();
    return pj_elapsed_msec(&start, &now);
}

void pj_timestamp_add_msec(pj_timestamp* ts, uint32_t msec)
{
    // The constant has 64 bits, so even the largest msec doesn't overflow the product.
    ts->u64 += msec * TICKS_PER_MSEC;
}

uint64_t pj_timestamp_sub_msec(pj_timestamp* ts, uint32_t msec)
{
    const uint64_t ticks = msec * TICKS_PER_MSEC;
    ts->u64 -= ticks;
    // Tells the caller how many ticks were taken off.
    return ticks;
}

pj_status_t pj_gettickcount(pj_time_val* tv)
{
    if (!tv)
        return pj_invalid_arg();

    // Uses the counter, not the wall clock, so setting the system's date doesn't make it jump.
    pj_timestamp now;
    const pj_status_t status = pj_get_timestamp(&now);
    if (status != PJ_SUCCESS)
        return status;
    const pj_timestamp zero;
    *tv = pj_elapsed_time(&zero, &now);
    return PJ_SUCCESS;
}

// ---- limits ----

pj_time_limit::pj_time_limit(std::chrono::nanoseconds wait)
{
    pj_get_timestamp(&end_);
    // A negative wait counts as 0 and gives a limit that is over at once.
    end_.u64 += static_cast<uint64_t>(std::max<int64_t>(wait.count(), 0));
}

std::chrono::nanoseconds pj_time_limit::stretch() const
{
    const pj_timestamp now = pj_now();
    // Compared first, because the unsigned difference would wrap to a huge wait once the end has
    // passed.
    const std::chrono::nanoseconds left(end_.u64 > now.u64 ? end_.u64 - now.u64 : 0);
    // A short stretch lets a waiting thread notice that a test has moved the clock. Callers
    // therefore have to loop, and may take only 0 as the end.
    return pj_test_clock.is_used ? std::min<std::chrono::nanoseconds>(left, TEST_STRETCH) : left;
}
