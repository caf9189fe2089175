/// The texts for failures of the SRTP library.

#include <pjmedia/utils/srtp_error.h>

#include <cstdio>
#include <iterator>

// Uses the status as an index into a fixed table of texts, and formats a text with the number for
// a status that the table doesn't cover.
const char* pjmedia_srtp_strerror(int srtp_status)
{
    static constexpr const char* TEXTS[] = {
        "ok",
        "unspecified failure",
        "unsupported parameter",
        "couldn't allocate memory",
        "couldn't deallocate properly",
        "couldn't initialize",
        "can't process as much data as requested",
        "authentication failure",
        "cipher failure",
        "replay check failed (bad index)",
        "replay check failed (index too old)",
        "algorithm failed test routine",
        "unsupported operation",
        "no appropriate context found",
        "unable to perform desired validation",
        "can't use key any more",
        "error in use of socket",
        "error in use POSIX signals",
        "nonce check failed",
        "couldn't read data",
        "couldn't write data",
        "error parsing data",
        "error encoding data",
        "error while using semaphores",
        "error while using pfkey",
    };
    // Both ends are checked: the table has 25 texts, so 24 still gives the one about pfkey, while
    // -1 and 25 go on to the formatted text.
    if (srtp_status >= 0 && srtp_status < std::ssize(TEXTS))
        return TEXTS[srtp_status];

    // Static per thread, so the pointer outlives the call, but the next unknown status on the same
    // thread overwrites the text.
    thread_local char unknown[40];
    std::snprintf(unknown, sizeof unknown, "Unknown libsrtp error %d", srtp_status);
    return unknown;
}
