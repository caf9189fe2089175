/// The options of sockets.

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cerrno>

#include <pj/log.h>
#include <pj/sock.h>
#include <pj/status.h>

namespace {

struct socket_option {
    uint16_t level;
    uint16_t option;
    int native_level;
    int native_option;
};

constexpr socket_option OPTIONS[] = {
    {PJ_SOL_SOCKET, PJ_SO_REUSEADDR, SOL_SOCKET, SO_REUSEADDR},
    {PJ_SOL_SOCKET, PJ_SO_SNDBUF, SOL_SOCKET, SO_SNDBUF},
    {PJ_SOL_SOCKET, PJ_SO_RCVBUF, SOL_SOCKET, SO_RCVBUF},
    {PJ_SOL_SOCKET, PJ_SO_TYPE, SOL_SOCKET, SO_TYPE},
    {PJ_SOL_TCP, PJ_TCP_NODELAY, IPPROTO_TCP, TCP_NODELAY},
    {PJ_SOL_TCP, PJ_TCP_USER_TIMEOUT, IPPROTO_TCP, TCP_USER_TIMEOUT},
    {PJ_SOL_TCP, PJ_TCP_NOTSENT_LOWAT, IPPROTO_TCP, TCP_NOTSENT_LOWAT},
    {PJ_SOL_IPV6, PJ_IPV6_V6ONLY, IPPROTO_IPV6, IPV6_V6ONLY},
};

const socket_option* find_option(uint16_t level, uint16_t option)
{
    for (const socket_option& row : OPTIONS) {
        if (row.level == level && row.option == option)
            return &row;
    }
    return nullptr;
}

}  // namespace

pj_status_t pj_sock_setsockopt(pj_sock_t sock, uint16_t level, uint16_t option, const void* value, int length)
{
    const socket_option* known = find_option(level, option);
    if (!known)
        return pj_status_from_os(ENOPROTOOPT);
    if (setsockopt(sock, known->native_level, known->native_option, value, static_cast<socklen_t>(length)) < 0)
        return pj_status_from_os(errno);
    return PJ_SUCCESS;
}

pj_status_t pj_sock_getsockopt(pj_sock_t sock, uint16_t level, uint16_t option, void* value, int* length)
{
    if (!value || !length || *length < static_cast<int>(sizeof(int)))
        return pj_invalid_arg();
    const socket_option* known = find_option(level, option);
    if (!known)
        return pj_status_from_os(ENOPROTOOPT);

    int* number = static_cast<int*>(value);
    socklen_t size = sizeof(*number);
    if (getsockopt(sock, known->native_level, known->native_option, number, &size) < 0)
        return pj_status_from_os(errno);
    // The platform reserves and reports twice the size that was asked for.
    if (option == PJ_SO_RCVBUF || option == PJ_SO_SNDBUF)
        *number /= 2;
    *length = sizeof(*number);
    return PJ_SUCCESS;
}

pj_status_t pj_sock_set_nonblocking(pj_sock_t sock)
{
    const int flags = fcntl(sock, F_GETFL);
    if (flags < 0 || fcntl(sock, F_SETFL, flags | O_NONBLOCK) < 0)
        return pj_status_from_os(errno);
    return PJ_SUCCESS;
}

pj_status_t pj_sock_get_error(pj_sock_t sock)
{
    int error = 0;
    socklen_t size = sizeof(error);
    if (getsockopt(sock, SOL_SOCKET, SO_ERROR, &error, &size) < 0)
        error = errno;
    return error ? pj_status_from_os(error) : PJ_SUCCESS;
}

pj_status_t pj_sock_turn_off_ipv6_only(pj_sock_t sock)
{
    const int off = 0;
    return pj_sock_setsockopt(sock, PJ_SOL_IPV6, PJ_IPV6_V6ONLY, &off, sizeof(off));
}

pj_status_t pj_sock_set_qos_type(pj_sock_t, int)
{
    PJ_LOG(4, "sock_qos_dummy", "pj_sock_set_qos_type() is not implemented for this platform");
    return PJ_ENOTSUP;
}
