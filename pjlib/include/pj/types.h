#pragma once

/// The few types that every header of the system speaks in.

#include <cstddef>
#include <cstdint>
#include <string_view>

/// Outcome of an operation: 0 is success, everything else is a code with a text (see status.h).
using pj_status_t = int32_t;

constexpr pj_status_t PJ_SUCCESS = 0;

/// Counted text. It owns nothing: the characters live in a pool, in a record or in a constant, and need not be followed
/// by a zero byte.
struct pj_str_t {
    char* ptr = nullptr;
    int64_t slen = 0;
};

/// The characters of a counted text, for comparing and for "%.*s".
inline std::string_view pj_str_view(const pj_str_t& str)
{
    return str.slen > 0 ? std::string_view(str.ptr, static_cast<size_t>(str.slen)) : std::string_view();
}

/// The other way: a counted text that is only read. It refers to the characters.
inline pj_str_t pj_str_of(std::string_view text)
{
    return {const_cast<char*>(text.data()), static_cast<int64_t>(text.size())};
}

/// A time, or a span of time.
struct pj_time_val {
    int32_t sec = 0;
    int32_t msec = 0;
};

/// A reading of the monotonic high-resolution counter, in ticks of pj_get_timestamp_freq().
struct pj_timestamp {
    uint64_t u64 = 0;
};

struct pj_pool_t;
struct pj_pool_factory;
struct pj_lock_t;
struct pj_mutex_t;
struct pj_thread_t;
