/// Registers the texts of this room's status codes.

#include <pjlib-util/errors.h>

#include <algorithm>
#include <cstdio>

// Gives the library's status codes readable texts, by registering their range together with the
// function that formats them.
pj_status_t pjlib_util_init()
{
    return pj_register_strerror(PJLIB_UTIL_ERRNO_START, PJ_ERRNO_SPACE_SIZE, pjlib_util_strerror);
}

pj_str_t pjlib_util_strerror(pj_status_t status, char* buffer, size_t size)
{
    const int length = status == PJLIB_UTIL_EINJSON
                           ? std::snprintf(buffer, size, "Invalid JSON document (PJLIB_UTIL_EINJSON)")
                           : std::snprintf(buffer, size, "Unknown pjlib-util error %d", status);
    // snprintf returns the length of the uncut text. In a buffer of 10 bytes only 9 characters fit
    // before the terminator.
    return {buffer, std::min<int64_t>(length, static_cast<int64_t>(size) - 1)};
}
