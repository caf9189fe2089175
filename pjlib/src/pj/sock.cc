/// Sockets of the system.

#include <pj/sock.h>

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include <pj/status.h>

#include "sock_native.h"

namespace {

pj_status_t result_of(int outcome)
{
    return outcome < 0 ? pj_status_from_os(errno) : PJ_SUCCESS;
}

/// A host that has closed its standard streams gets their numbers for new sockets. Callers take 0 for "no socket", and
/// what anyone prints would go out through 1 and 2.
int move_off_standard_streams(int descriptor)
{
    if (descriptor < 0 || descriptor > STDERR_FILENO)
        return descriptor;
    const int moved = fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    const int error = errno;
    close(descriptor);
    errno = error;
    return moved;
}

/// Takes over a new descriptor, or reports why there is none.
pj_status_t hand_out(int descriptor, pj_sock_t* out)
{
    *out = move_off_standard_streams(descriptor);
    return result_of(*out);
}

/// The platform gets no more than the record holds; whether that suffices for the family is for it to say.
socklen_t native_length(int length)
{
    return static_cast<socklen_t>(std::clamp(length, 0, PJ_SOCKADDR_IN6_SIZE));
}

void store_address(const pj_native_sockaddr& native, socklen_t length, pj_sockaddr* address, int* address_length)
{
    *address = pj_sockaddr_from_native(&native, length);
    *address_length = static_cast<int>(length);
}

/// 0 for a socket that has been closed.
int type_of(pj_sock_t sock)
{
    int type = 0;
    int length = sizeof(type);
    pj_sock_getsockopt(sock, PJ_SOL_SOCKET, PJ_SO_TYPE, &type, &length);
    return type;
}

/// For a failed send or receive: whether to do it again. A datagram socket that is connected reports here that an
/// earlier datagram was refused, once, instead of doing what it was asked to.
bool should_retry(pj_sock_t sock)
{
    if (errno != ECONNREFUSED)
        return errno == EINTR;
    const bool is_datagram = type_of(sock) == PJ_SOCK_DGRAM;
    errno = ECONNREFUSED;
    return is_datagram;
}

/// Without a destination the connected peer gets the data.
pj_status_t send_data(pj_sock_t sock, const void* data, int64_t* length, uint32_t flags,
                      const pj_native_sockaddr* destination, socklen_t destination_length)
{
    if (!data || !length || *length < 0)
        return pj_invalid_arg();

    ssize_t count;
    do
        count = sendto(sock, data, static_cast<size_t>(*length), static_cast<int>(flags) | MSG_NOSIGNAL,
                       reinterpret_cast<const sockaddr*>(destination), destination_length);
    while (count < 0 && should_retry(sock));

    if (count < 0)
        return pj_status_from_os(errno);
    *length = count;
    return PJ_SUCCESS;
}

}  // namespace

// ---- making and naming ----

pj_status_t pj_sock_socket(int family, int type, int protocol, pj_sock_t* out)
{
    if (!out)
        return pj_invalid_arg();

    const pj_status_t status = hand_out(socket(pj_family_to_native(family), type | SOCK_CLOEXEC, protocol), out);
    // Else an IPv4 socket could not have the same port.
    if (status == PJ_SUCCESS && family == PJ_AF_INET6) {
        const int on = 1;
        pj_sock_setsockopt(*out, PJ_SOL_IPV6, PJ_IPV6_V6ONLY, &on, sizeof(on));
    }
    return status;
}

pj_status_t pj_sock_close(pj_sock_t sock)
{
    // The platform keeps a socket open, and its peer waiting, while another thread polls it.
    shutdown(sock, SHUT_RDWR);
    return close(sock) < 0 && errno != EINTR ? pj_status_from_os(errno) : PJ_SUCCESS;
}

pj_status_t pj_sock_bind(pj_sock_t sock, const pj_sockaddr* address, int length)
{
    if (!address || length < PJ_SOCKADDR_IN_SIZE)
        return pj_invalid_arg();
    const auto native = pj_sockaddr_to_native(*address);
    return result_of(bind(sock, reinterpret_cast<const sockaddr*>(&native), native_length(length)));
}

pj_status_t pj_sock_connect(pj_sock_t sock, const pj_sockaddr* address, int length)
{
    if (!address)
        return pj_invalid_arg();
    const auto native = pj_sockaddr_to_native(*address);
    if (connect(sock, reinterpret_cast<const sockaddr*>(&native), native_length(length)) == 0)
        return PJ_SUCCESS;
    if (errno == EINPROGRESS)
        return PJ_STATUS_WOULD_BLOCK;
    if (errno != EINTR)
        return pj_status_from_os(errno);

    // The interrupted connect goes on by itself and cannot be started again.
    pollfd connecting{sock, POLLOUT, 0};
    while (poll(&connecting, 1, -1) < 0 && errno == EINTR) {
    }
    return pj_sock_get_error(sock);
}

pj_status_t pj_sock_accept(pj_sock_t sock, pj_sock_t* out, pj_sockaddr* address, int* address_length)
{
    if (!out || (address && !address_length))
        return pj_invalid_arg();

    pj_native_sockaddr native{};
    socklen_t length;
    int descriptor;
    do {
        length = sizeof(native);
        descriptor = accept4(sock, reinterpret_cast<sockaddr*>(&native), &length, SOCK_CLOEXEC);
    } while (descriptor < 0 && errno == EINTR);

    const pj_status_t status = hand_out(descriptor, out);
    if (status == PJ_SUCCESS && address)
        store_address(native, length, address, address_length);
    return status;
}

pj_status_t pj_sock_getsockname(pj_sock_t sock, pj_sockaddr* address, int* address_length)
{
    if (!address || !address_length)
        return pj_invalid_arg();

    pj_native_sockaddr native{};
    socklen_t length = sizeof(native);
    if (getsockname(sock, reinterpret_cast<sockaddr*>(&native), &length) < 0)
        return pj_status_from_os(errno);
    store_address(native, length, address, address_length);
    return PJ_SUCCESS;
}

// ---- data ----

pj_status_t pj_sock_recv(pj_sock_t sock, void* buffer, int64_t* length, uint32_t flags)
{
    pj_sockaddr sender;
    int sender_length;
    return pj_sock_recvfrom(sock, buffer, length, flags, &sender, &sender_length);
}

pj_status_t pj_sock_recvfrom(pj_sock_t sock, void* buffer, int64_t* length, uint32_t flags, pj_sockaddr* address,
                             int* address_length)
{
    if (!buffer || !length || *length < 0 || !address || !address_length)
        return pj_invalid_arg();

    pj_native_sockaddr native{};
    iovec room{buffer, static_cast<size_t>(*length)};
    msghdr message{};
    message.msg_name = &native;
    message.msg_namelen = sizeof(native);
    message.msg_iov = &room;
    message.msg_iovlen = 1;
    ssize_t count;
    do
        count = recvmsg(sock, &message, static_cast<int>(flags));
    while (count < 0 && should_retry(sock));

    if (count < 0)
        return pj_status_from_os(errno);
    if (message.msg_flags & MSG_TRUNC)
        return PJ_STATUS_MESSAGE_TOO_LONG;
    // A stream ends like this. But even an empty datagram has a sender: here another thread has closed the socket.
    if (count == 0 && message.msg_namelen == 0 && type_of(sock) != PJ_SOCK_STREAM)
        return pj_status_from_os(EBADF);
    *length = count;
    store_address(native, message.msg_namelen, address, address_length);
    return PJ_SUCCESS;
}

pj_status_t pj_sock_send(pj_sock_t sock, const void* data, int64_t* length, uint32_t flags)
{
    return send_data(sock, data, length, flags, nullptr, 0);
}

pj_status_t pj_sock_sendto(pj_sock_t sock, const void* data, int64_t* length, uint32_t flags,
                           const pj_sockaddr* address, int address_length)
{
    if (!address)
        return pj_invalid_arg();
    const auto native = pj_sockaddr_to_native(*address);
    return send_data(sock, data, length, flags, &native, native_length(address_length));
}
