#pragma once

/// Sockets. The families, options and errors of this layer are the system's own numbers; nothing above it sees the
/// platform's.
///
/// Lengths of data are read as room or size and become the count that was moved; an error leaves them alone. Lengths of
/// addresses are only written: there is always room for a whole record. Calls that a signal interrupts go on.
///
/// Flags are the exception: they go to the platform as they are. The system itself gives 0.

#include <pj/sockaddr.h>

/// A descriptor, never 0: callers take 0 for "no socket".
using pj_sock_t = int;

constexpr pj_sock_t PJ_INVALID_SOCKET = -1;

enum pj_socket_type : int {
    PJ_SOCK_STREAM = 1,
    PJ_SOCK_DGRAM = 2,
};

enum pj_option_level : uint16_t {
    PJ_SOL_TCP = 6,
    PJ_SOL_UDP = 17,
    PJ_SOL_IPV6 = 41,
    PJ_SOL_SOCKET = 0xFFFF,
};

/// Options, each with its level. All values are 32-bit integers.
enum pj_socket_option : uint16_t {
    PJ_SO_REUSEADDR = 4,        ///< PJ_SOL_SOCKET
    PJ_SO_SNDBUF = 0x1001,      ///< PJ_SOL_SOCKET, bytes
    PJ_SO_RCVBUF = 0x1002,      ///< PJ_SOL_SOCKET, bytes
    PJ_SO_TYPE = 0x1008,        ///< PJ_SOL_SOCKET, read only: pj_socket_type
    PJ_TCP_NODELAY = 1,         ///< PJ_SOL_TCP
    PJ_TCP_USER_TIMEOUT = 18,   ///< PJ_SOL_TCP, ms: so long may data be without an answer
    PJ_TCP_NOTSENT_LOWAT = 25,  ///< PJ_SOL_TCP, bytes: so much may wait in the system
    PJ_IPV6_V6ONLY = 27,        ///< PJ_SOL_IPV6
};

/// Makes a blocking socket that child processes do not inherit. IPv6 sockets carry IPv6 only until
/// pj_sock_turn_off_ipv6_only().
pj_status_t pj_sock_socket(int family, int type, int protocol, pj_sock_t* out);
/// Also ends the waits of other threads on this socket. Who waits for a datagram gets an error.
pj_status_t pj_sock_close(pj_sock_t sock);

pj_status_t pj_sock_bind(pj_sock_t sock, const pj_sockaddr* address, int length);
/// PJ_STATUS_WOULD_BLOCK when a non-blocking socket goes on connecting. It then becomes writable, and
/// pj_sock_get_error() tells the outcome.
pj_status_t pj_sock_connect(pj_sock_t sock, const pj_sockaddr* address, int length);
/// The peer's address is optional.
pj_status_t pj_sock_accept(pj_sock_t sock, pj_sock_t* out, pj_sockaddr* address, int* address_length);
pj_status_t pj_sock_getsockname(pj_sock_t sock, pj_sockaddr* address, int* address_length);

/// A datagram longer than the buffer is PJ_STATUS_MESSAGE_TOO_LONG. That an earlier datagram was refused is no error of
/// this one: datagram sockets never report it.
pj_status_t pj_sock_recv(pj_sock_t sock, void* buffer, int64_t* length, uint32_t flags);
pj_status_t pj_sock_recvfrom(pj_sock_t sock, void* buffer, int64_t* length, uint32_t flags, pj_sockaddr* address,
                             int* address_length);
pj_status_t pj_sock_send(pj_sock_t sock, const void* data, int64_t* length, uint32_t flags);
pj_status_t pj_sock_sendto(pj_sock_t sock, const void* data, int64_t* length, uint32_t flags,
                           const pj_sockaddr* address, int address_length);

pj_status_t pj_sock_setsockopt(pj_sock_t sock, uint16_t level, uint16_t option, const void* value, int length);
pj_status_t pj_sock_getsockopt(pj_sock_t sock, uint16_t level, uint16_t option, void* value, int* length);
pj_status_t pj_sock_set_nonblocking(pj_sock_t sock);
/// Takes the socket's pending error, such as that of a connect that failed; 0 when there is none.
pj_status_t pj_sock_get_error(pj_sock_t sock);
/// Lets an IPv6 socket carry IPv4 too, with IPv4-mapped addresses.
pj_status_t pj_sock_turn_off_ipv6_only(pj_sock_t sock);
/// Not built for this platform: PJ_ENOTSUP.
pj_status_t pj_sock_set_qos_type(pj_sock_t sock, int type);

// ---- waiting for several sockets ----

constexpr size_t PJ_FD_SET_CAPACITY = 64;

/// Sockets of any number, at most 64 of them.
struct pj_fd_set_t {
    size_t count = 0;  ///< counts also those that found no room
    size_t used = 0;   ///< filled entries of `sockets`
    pj_sock_t sockets[PJ_FD_SET_CAPACITY] = {};
};

void PJ_FD_ZERO(pj_fd_set_t* set);
void PJ_FD_SET(pj_sock_t sock, pj_fd_set_t* set);
void PJ_FD_CLR(pj_sock_t sock, pj_fd_set_t* set);
bool PJ_FD_ISSET(pj_sock_t sock, const pj_fd_set_t* set);
size_t PJ_FD_COUNT(const pj_fd_set_t* set);

/// Waits until sockets are ready and leaves only those in the sets. Each set is optional, `width` is not used, and no
/// timeout waits without limit. Returns how many are ready, or -1 (see pj_get_netos_error()). A socket that
/// failed, or could not connect, stays in all its sets.
int pj_sock_select(int width, pj_fd_set_t* read_set, pj_fd_set_t* write_set, pj_fd_set_t* exception_set,
                   const pj_time_val* timeout);
