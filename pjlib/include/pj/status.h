#pragma once

/// Status codes, the registry of their texts, and the counters that failed checks leave behind.

#include <pj/types.h>

enum : pj_status_t {
#define PJ_STATUS(code, name, text) name = code,
#include <pj/status_codes.def>
#undef PJ_STATUS
    PJ_ENOTREADY = 70025,  ///< what the operation needs is not there yet; has no text of its own
};

/// First status of the operating system's errors: the status is this plus the error's number.
constexpr pj_status_t PJ_ERRNO_START_SYS = 120000;
/// Spaces of 50,000 codes that other rooms register begin here.
constexpr pj_status_t PJ_ERRNO_START_USER = 170000;
constexpr pj_status_t PJ_ERRNO_SPACE_SIZE = 50000;

/// Socket errors that callers compare with. The numbers are the system's own and do not follow the platform's errno.
constexpr pj_status_t PJ_STATUS_WOULD_BLOCK = PJ_ERRNO_START_SYS + 10035;
constexpr pj_status_t PJ_STATUS_IN_PROGRESS = PJ_ERRNO_START_SYS + 10036;
constexpr pj_status_t PJ_STATUS_MESSAGE_TOO_LONG = PJ_ERRNO_START_SYS + 10040;
constexpr pj_status_t PJ_STATUS_CONNECTION_RESET = PJ_ERRNO_START_SYS + 10054;
constexpr pj_status_t PJ_STATUS_CONNECTION_REFUSED = PJ_ERRNO_START_SYS + 10061;

// ---- error spaces ----

/// Writes the text of `status` into the buffer and returns it.
using pj_strerror_func = pj_str_t (*)(pj_status_t status, char* buffer, size_t size);

/// Adds a range of codes with its texts. The same registration twice is harmless; at most 10 ranges.
pj_status_t pj_register_strerror(pj_status_t first, int32_t count, pj_strerror_func func);

/// Text of any status. The result points into the buffer; `size` is at least 1. A text of another room's space may fill
/// the buffer without a terminator, so print it with its length.
pj_str_t pj_strerror(pj_status_t status, char* buffer, size_t size);

/// Text of a system error number (see pj_status_from_os). Returns its length.
int pj_platform_strerror(int32_t os_error, char* buffer, size_t size);

/// True for a status that carries an operating-system or socket error.
bool pj_status_is_os_error(pj_status_t status);

/// Status of an `errno` value. Socket errors get the system's own numbers (10035 and so on), whatever the platform's.
/// An errno of 0 after a failed call gives -1.
pj_status_t pj_status_from_os(int os_errno);

/// Status of the calling thread's last socket error, PJ_SUCCESS when there was none.
pj_status_t pj_get_netos_error();

// ---- counters of failed checks ----

enum pj_error_counter : int32_t {
    PJ_COUNTER_ASSERTIONS = 0,     ///< failed argument checks
    PJ_COUNTER_MEDIA_CONTROL = 1,  ///< media-control messages that could not be built or read
    PJ_COUNTER_ERROR_LINES = 2,    ///< log lines at level 1
    PJ_COUNTER_UNUSED = 3,
    PJ_COUNTER_COUNT = 4,
};

struct pj_error_counter_record {
    int32_t index = 0;
    char text[100] = {};
    int32_t value = 0;
};

using pj_error_counter_callback = void (*)(void* user_data, const pj_error_counter_record* record);

/// Counts one event. With a text of at most 99 characters the callback is told too.
void pj_error_counter_hit(int32_t index, const char* text, int32_t value);

/// Switches counting on (from zero) or off. Off at start.
void pj_error_counter_enable(bool on);

/// Both stay in use until they are replaced; there is no way back to none.
void pj_error_counter_set_callback(pj_error_counter_callback callback, void* user_data);

/// Copies the four counters and sets them to zero. PJ_ENOTSUP while counting is off.
pj_status_t pj_error_counter_take(uint32_t out[PJ_COUNTER_COUNT]);

/// What an operation returns when an argument is invalid: counts the failed check and hands the status on.
inline pj_status_t pj_invalid_arg(pj_status_t status = PJ_EINVAL)
{
    pj_error_counter_hit(PJ_COUNTER_ASSERTIONS, nullptr, -1);
    return status;
}
