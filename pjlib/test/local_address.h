#pragma once

#include <pj/sock.h>

/// Only this machine's own addresses can be bound.
inline bool is_local_address(pj_sockaddr address)
{
    pj_sock_t sock;
    if (pj_sock_socket(address.family, PJ_SOCK_DGRAM, 0, &sock) != 0)
        return false;
    address.port = 0;
    const pj_status_t status = pj_sock_bind(sock, &address, pj_sockaddr_get_len(&address));
    pj_sock_close(sock);
    return status == 0;
}

/// False for IPv6 on the many machines and containers that go without.
inline bool has_family(int family)
{
    pj_sockaddr loopback;
    pj_sockaddr_init(family, &loopback, family == PJ_AF_INET ? "127.0.0.1" : "::1", 0);
    return is_local_address(loopback);
}
