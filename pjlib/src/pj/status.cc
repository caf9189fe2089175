/// Finds the texts of status codes, and counts failed checks.

#include <pj/status.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <mutex>

namespace {

// Turns status codes into text, maps OS errors into the status range, and counts failed checks.
// pj_strerror tries success, the OS error range, the built-in texts and then the ranges added
// through pj_register_strerror, and ends with a generic "unknown" text. pj_status_from_os adds the
// offset that pj_strerror takes off again, and both directions share one socket table. The
// counters are separate: hits count only while counting is switched on, and a listener can hear of
// each hit that carries a text short enough for its record.
constexpr pj_status_t FIRST_RUNTIME_STATUS = 70000;

struct runtime_text {
    pj_status_t status;
    const char* text;
};

constexpr runtime_text RUNTIME_TEXTS[] = {
#define PJ_STATUS(code, name, text) {code, text},
#include <pj/status_codes.def>
#undef PJ_STATUS
};

/// Socket errors have numbers of our own, the same on every platform.
struct socket_error {
    int code;
    int platform_errno;  ///< 0: this platform has no such error
    const char* text;
};

// Searched by `code` to find a text and by `platform_errno` to find a code. The first match wins,
// which matters on platforms where two errno names share one number.
constexpr socket_error SOCKET_ERRORS[] = {
    {10004, EINTR, "Interrupted system call (WSAEINTR)"},
    {10009, EBADF, "Bad file number (WSAEBADF)"},
    {10013, EACCES, "Permission denied (WSAEACCES)"},
    {10014, EFAULT, "Bad address (WSAEFAULT)"},
    {10022, EINVAL, "Invalid argument (WSAEINVAL)"},
    {10024, EMFILE, "Too many open sockets (WSAEMFILE)"},
    {10035, EWOULDBLOCK, "Operation would block (WSAEWOULDBLOCK)"},
    {10036, EINPROGRESS, "Operation now in progress (WSAEINPROGRESS)"},
    {10037, EALREADY, "Operation already in progress (WSAEALREADY)"},
    {10038, ENOTSOCK, "Socket operation on non-socket (WSAENOTSOCK)"},
    {10039, EDESTADDRREQ, "Destination address required (WSAEDESTADDRREQ)"},
    {10040, EMSGSIZE, "Message too long (WSAEMSGSIZE)"},
    {10041, EPROTOTYPE, "Protocol wrong type for socket (WSAEPROTOTYPE)"},
    {10042, ENOPROTOOPT, "Bad protocol option (WSAENOPROTOOPT)"},
    {10043, EPROTONOSUPPORT, "Protocol not supported (WSAEPROTONOSUPPORT)"},
    {10044, ESOCKTNOSUPPORT, "Socket type not supported (WSAESOCKTNOSUPPORT)"},
    {10045, EOPNOTSUPP, "Operation not supported on socket (WSAEOPNOTSUPP)"},
    {10046, EPFNOSUPPORT, "Protocol family not supported (WSAEPFNOSUPPORT)"},
    {10047, EAFNOSUPPORT, "Address family not supported (WSAEAFNOSUPPORT)"},
    {10048, EADDRINUSE, "Address already in use (WSAEADDRINUSE)"},
    {10049, EADDRNOTAVAIL, "Can't assign requested address (WSAEADDRNOTAVAIL)"},
    {10050, ENETDOWN, "Network is down (WSAENETDOWN)"},
    {10051, ENETUNREACH, "Network is unreachable (WSAENETUNREACH)"},
    {10052, ENETRESET, "Net connection reset (WSAENETRESET)"},
    {10053, ECONNABORTED, "Software caused connection abort (WSAECONNABORTED)"},
    {10054, ECONNRESET, "Connection reset by peer (WSAECONNRESET)"},
    {10055, ENOBUFS, "No buffer space available (WSAENOBUFS)"},
    {10056, EISCONN, "Socket is already connected (WSAEISCONN)"},
    {10057, ENOTCONN, "Socket is not connected (WSAENOTCONN)"},
    {10058, ESHUTDOWN, "Can't send after socket shutdown (WSAESHUTDOWN)"},
    {10059, ETOOMANYREFS, "Too many references, can't splice (WSAETOOMANYREFS)"},
    {10060, ETIMEDOUT, "Connection timed out (WSAETIMEDOUT)"},
    {10061, ECONNREFUSED, "Connection refused (WSAECONNREFUSED)"},
    {10062, ELOOP, "Too many levels of symbolic links (WSAELOOP)"},
    {10063, ENAMETOOLONG, "File name too long (WSAENAMETOOLONG)"},
    {10064, EHOSTDOWN, "Host is down (WSAEHOSTDOWN)"},
    {10065, EHOSTUNREACH, "No route to host (WSAEHOSTUNREACH)"},
    {10066, ENOTEMPTY, "Directory not empty (WSAENOTEMPTY)"},
    {10067, 0, "Too many processes (WSAEPROCLIM)"},
    {10068, EUSERS, "Too many users (WSAEUSERS)"},
    {10069, EDQUOT, "Disc quota exceeded (WSAEDQUOT)"},
    {10070, ESTALE, "Stale NFS file handle (WSAESTALE)"},
    {10071, EREMOTE, "Too many levels of remote in path (WSAEREMOTE)"},
    {10091, 0, "Network system is unavailable (WSASYSNOTREADY)"},
    {10092, 0, "Winsock version out of range (WSAVERNOTSUPPORTED)"},
    {10093, 0, "WSAStartup not yet called (WSANOTINITIALISED)"},
    {10101, 0, "Graceful shutdown in progress (WSAEDISCON)"},
    {11001, 0, "Host not found (WSAHOST_NOT_FOUND)"},
    {11004, 0, "No host data of that type was found (WSANO_DATA)"},
};

struct error_space {
    int64_t first;
    int64_t end;  ///< exclusive
    pj_strerror_func func;

    // Half-open: a space with first 5 and end 8 holds 5, 6 and 7.
    bool holds(int64_t status) const { return status >= first && status < end; }
    bool operator==(const error_space&) const = default;
};

constexpr size_t MAX_ERROR_SPACES = 10;

// Entries are only added: readers need no lock, they see an entry once the count covers it.
std::mutex registering;
error_space error_spaces[MAX_ERROR_SPACES];
std::atomic<size_t> error_space_count{0};

struct error_listener {
    pj_error_counter_callback callback = nullptr;
    void* user_data = nullptr;
};

std::atomic<bool> counting{false};
std::atomic<uint32_t> counters[PJ_COUNTER_COUNT];
std::mutex listener_mutex;
error_listener listener;  ///< guarded by listener_mutex

// Null means "not a built-in code", which sends pj_strerror on to the registered spaces.
const char* runtime_text_of(pj_status_t status)
{
    for (const runtime_text& each : RUNTIME_TEXTS) {
        if (each.status == status)
            return each.text;
    }
    return nullptr;
}

/// What snprintf wrote of a text that needs `length` characters.
int written_length(int length, size_t size)
{
    // snprintf returns the length it needed, not what fitted: 20 characters for a buffer of 8
    // become 7, the eighth byte being the terminator. `size` must be at least 1, as 0 would give
    // -1.
    return std::min(length, static_cast<int>(size) - 1);
}

}  // namespace

// ---- error spaces ----

pj_status_t pj_register_strerror(pj_status_t first, int32_t count, pj_strerror_func func)
{
    if (first == 0 || count <= 0 || !func)
        return pj_invalid_arg();

    std::lock_guard lock(registering);
    // Relaxed is enough here, since the count is only changed under the mutex held now.
    const size_t used = error_space_count.load(std::memory_order_relaxed);
    // Tested before the search for an equal entry, so with a full table even a repeated
    // registration gets PJ_ETOOMANY.
    if (used == MAX_ERROR_SPACES)
        return pj_invalid_arg(PJ_ETOOMANY);
    if (first < PJ_ERRNO_START_USER)
        return pj_invalid_arg(PJ_EEXISTS);

    // Added up in 64 bits, because a range near the top of the 32-bit numbers may end beyond them:
    // 2147483000 + 1000 is more than 2147483647.
    const error_space added{first, int64_t{first} + count, func};
    for (size_t i = 0; i < used; ++i) {
        // Registering the same range with the same function again succeeds without a second entry.
        // The same range with another function gets PJ_EEXISTS.
        if (error_spaces[i].holds(added.first) || error_spaces[i].holds(added.end - 1))
            return error_spaces[i] == added ? PJ_SUCCESS : PJ_EEXISTS;
    }
    error_spaces[used] = added;
    // The release store comes after the entry is written and pairs with the acquire load in
    // pj_strerror. In the other order a reader could call a half-written entry.
    error_space_count.store(used + 1, std::memory_order_release);
    return PJ_SUCCESS;
}

pj_str_t pj_strerror(pj_status_t status, char* buffer, size_t size)
{
    int length = 0;
    if (status == PJ_SUCCESS) {
        length = std::snprintf(buffer, size, "Success");
    } else if (status >= PJ_ERRNO_START_SYS && status < PJ_ERRNO_START_USER) {
        length = pj_platform_strerror(status - PJ_ERRNO_START_SYS, buffer, size);
    } else if (const char* text = runtime_text_of(status)) {
        // The text goes through "%s" so that a percent sign in it is not taken for a format.
        length = std::snprintf(buffer, size, "%s", text);
    } else {
        const size_t count = error_space_count.load(std::memory_order_acquire);
        for (size_t i = 0; i < count; ++i) {
            // The registered function fills the buffer itself, and its result is returned as it
            // is, without the clipping below.
            if (error_spaces[i].holds(status))
                return error_spaces[i].func(status, buffer, size);
        }
        const bool in_runtime_range = status >= FIRST_RUNTIME_STATUS && status < PJ_ERRNO_START_SYS;
        length = std::snprintf(buffer, size, in_runtime_range ? "Unknown pjlib error %d" : "Unknown error %d", status);
    }
    return {buffer, written_length(length, size)};
}

int pj_platform_strerror(int32_t os_error, char* buffer, size_t size)
{
    // The socket table comes first, so 10061 reads "Connection refused (WSAECONNREFUSED)"
    // everywhere. Other numbers are looked up as errno values, and strerrordesc_np returns null
    // for those it does not know.
    for (const socket_error& each : SOCKET_ERRORS) {
        if (each.code == os_error)
            return written_length(std::snprintf(buffer, size, "%s", each.text), size);
    }
    if (const char* text = strerrordesc_np(os_error))
        return written_length(std::snprintf(buffer, size, "%s", text), size);
    return written_length(std::snprintf(buffer, size, "Win32 error code %u", static_cast<uint32_t>(os_error)), size);
}

bool pj_status_is_os_error(pj_status_t status)
{
    // The start itself is excluded, since it stands for OS error 0, which is no error. pj_strerror
    // does count it in its OS range.
    return status > PJ_ERRNO_START_SYS && status < PJ_ERRNO_START_USER;
}

pj_status_t pj_status_from_os(int os_errno)
{
    // Must come before the search: rows without a platform error hold 0, so 0 would match the
    // first of them and become 10067.
    if (os_errno == 0)
        return -1;
    if (os_errno == EPIPE)
        os_errno = ESHUTDOWN;  // what sockets really report here
    for (const socket_error& each : SOCKET_ERRORS) {
        if (each.platform_errno == os_errno)
            return PJ_ERRNO_START_SYS + each.code;
    }
    // An errno without a row keeps its own number, which pj_platform_strerror later hands to
    // strerrordesc_np.
    return PJ_ERRNO_START_SYS + os_errno;
}

pj_status_t pj_get_netos_error()
{
    // Zero is caught here because pj_status_from_os would turn it into -1. Call this right after
    // the failed call, before anything else can change errno.
    return errno == 0 ? PJ_SUCCESS : pj_status_from_os(errno);
}

// ---- counters of failed checks ----

void pj_error_counter_hit(int32_t index, const char* text, int32_t value)
{
    // `index` is used unchecked below, so the caller must keep it from 0 to PJ_COUNTER_COUNT - 1.
    if (!counting.load(std::memory_order_relaxed))
        return;
    counters[index].fetch_add(1, std::memory_order_relaxed);
    if (!text)
        return;

    pj_error_counter_record record{.index = index, .value = value};
    const size_t length = std::strlen(text);
    // A text that does not fit with its terminator is not reported at all, though the hit is
    // already counted.
    if (length >= sizeof(record.text))
        return;
    std::memcpy(record.text, text, length);

    // The listener is copied under the lock and called outside it, so a callback may set another
    // one without a deadlock. A replaced callback can therefore still be running, and its user
    // data must stay valid that long.
    error_listener told;
    {
        std::lock_guard lock(listener_mutex);
        told = listener;
    }
    if (told.callback)
        told.callback(told.user_data, &record);
}

void pj_error_counter_enable(bool on)
{
    // Switching on twice keeps the counts. Counts not taken before switching off are lost, as
    // pj_error_counter_take refuses while off and the next switching on clears them.
    if (counting.load(std::memory_order_relaxed) == on)
        return;
    if (on) {
        for (auto& counter : counters)
            counter.store(0, std::memory_order_relaxed);
    }
    counting.store(on, std::memory_order_relaxed);
}

void pj_error_counter_set_callback(pj_error_counter_callback callback, void* user_data)
{
    // Null is refused, so a listener can be replaced but not removed.
    if (!callback) {
        pj_invalid_arg();
        return;
    }
    std::lock_guard lock(listener_mutex);
    listener = {callback, user_data};
}

pj_status_t pj_error_counter_take(uint32_t out[PJ_COUNTER_COUNT])
{
    if (!out || !counting.load(std::memory_order_relaxed))
        return PJ_ENOTSUP;
    // Each exchange reads and clears in one step, so no hit falls between the two. The array as a
    // whole is not one snapshot, as hits may arrive while the loop runs.
    for (int i = 0; i < PJ_COUNTER_COUNT; ++i)
        out[i] = counters[i].exchange(0, std::memory_order_relaxed);
    return PJ_SUCCESS;
}
