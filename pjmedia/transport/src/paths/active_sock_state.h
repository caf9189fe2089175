#pragma once

/// What the files of the active sockets share.

#include <atomic>
#include <span>

#include <ko/params/socket.h>
#include <pj/activesock.h>

#include "active_sock.h"

struct ko_tcp_tunnel;

struct ko_transport_active_sock {
    pj_pool_t* pool = nullptr;
    ko_transport_active_sock_setting setting;
    ko_socket_params config;
    pj_sockaddr address;                 ///< where it is bound
    std::atomic<bool> is_closed{false};  ///< the owner gets no more callbacks

    // One of them, by its protocol.

    pj_activesock_t* udp = nullptr;
    ko_tcp_tunnel* tcp = nullptr;

    std::atomic<uint64_t> os_errors{0};
    std::atomic<int32_t> last_os_error{0};
};

/// Makes a socket for the active socket's protocol, binds it, and has the endpoint's workers serve it. `sock` becomes
/// that socket. One that stands there already is taken as it is; after a failure it is closed.
pj_status_t ko_create_active_sock_connection_with_qos_and_type(const ko_transport_active_sock* owner, pj_pool_t* pool,
                                                               const pj_sockaddr& address,
                                                               const pj_activesock_cb& callbacks, void* user_data,
                                                               pj_sock_t* sock, pj_activesock_t** out);

// ---- the TCP connections of an active socket, one to each relay ----

/// PJ_EINVAL when the configuration leaves no way to connect.
pj_status_t ko_tcp_tunnel_create(ko_transport_active_sock* owner, ko_tcp_tunnel** out);
void ko_tcp_tunnel_close(ko_tcp_tunnel* tunnel);
pj_status_t ko_tcp_tunnel_send(ko_tcp_tunnel* tunnel, std::span<const uint8_t> datagram,
                               const pj_sockaddr& destination);
uint32_t ko_tcp_tunnel_get_wait_ms(ko_tcp_tunnel* tunnel, const pj_sockaddr& destination);
void ko_tcp_tunnel_get_stats(ko_tcp_tunnel* tunnel, ko_transport_active_sock_stats* out);
