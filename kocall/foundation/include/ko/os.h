#pragma once

/// The process's first error, and a bounded wait for counters that other threads lower.

#include <atomic>
#include <initializer_list>

#include <pj/types.h>

/// Codes of errors that are worth a look in the field. Each report of a call carries the first one.
enum ko_first_error : int32_t {
    KO_FIRST_ERROR_NONE = 0,
    KO_FIRST_ERROR_LOCK_REENTERED = 101,
    KO_FIRST_ERROR_LOCK_FAILED = 102,
    KO_FIRST_ERROR_UNLOCK_FAILED = 103,
    KO_FIRST_ERROR_NOT_LOCKED = 105,
    KO_FIRST_ERROR_DESTROYED_TWICE = 106,
    KO_FIRST_ERROR_DESTROY_MISMATCH = 107,
    KO_FIRST_ERROR_SLOT_TAKEN = 108,
    KO_FIRST_ERROR_CREATE_FAILED = 109,
    KO_FIRST_ERROR_DESTROY_FAILED = 110,
    KO_FIRST_ERROR_WRONG_MUTEX = 111,
    KO_FIRST_ERROR_NOT_OWNER = 112,
    KO_FIRST_ERROR_LOCK_ORDER = 113,
    KO_FIRST_ERROR_UNLOCK_ORDER = 114,
    KO_FIRST_ERROR_DESTROYED_LOCKED = 115,
    KO_FIRST_ERROR_STILL_HELD = 117,
    KO_FIRST_ERROR_WAIT_TIMED_OUT = 200,
    KO_FIRST_ERROR_ENCODE_TIME = 300,      ///< an encoder finished before it started
    KO_FIRST_ERROR_RTT_NORMALISED = 400,   ///< a round-trip time was cut to its bound
    KO_FIRST_ERROR_MEDIA_PIPELINE = 500,   ///< the transport's media pipeline was not ready in time
    KO_FIRST_ERROR_SOCKET_CREATION = 600,  ///< an active socket could not be created
};

/// Keeps the code unless there is one already.
void ko_os_set_first_error(int32_t code);
/// Returns the code and clears it.
int32_t ko_os_take_first_error();

/// Waits, in steps of 16 ms, until all counters are 0. Returns how many are not when the time is over. Whoever lowers a
/// counter does so with release order (the default) after its last access to what the counter protects.
uint32_t ko_os_wait_until_all_zero(std::initializer_list<const std::atomic<int32_t>*> counters, uint32_t timeout_ms);
