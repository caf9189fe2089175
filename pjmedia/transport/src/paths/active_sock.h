#pragma once

/// One endpoint of the transport: a UDP socket, or the TCP connections to relays. Both carry datagrams.
///
/// TCP connections are made when the first datagram goes to a relay, and again when they were lost. Datagrams wait
/// meanwhile, and are dropped when too many do.

#include <pj/ioqueue.h>
#include <pjmedia/relay_list.h>

struct ko_socket_params;
struct ko_transport_active_sock;
struct pjmedia_endpt;

/// They run on the endpoint's workers, without a lock. None comes for a datagram that arrives after the close, but one
/// may still be running.
struct ko_transport_active_sock_cb {
    /// The data are at an address that is a multiple of 4, and may be changed.
    void (*on_data_recvfrom)(ko_transport_active_sock* sock, uint8_t* data, size_t size,
                             const pj_sockaddr& source) = nullptr;
    /// The end of a send that was pending: its operation key and its data are free again.
    void (*on_data_sent)(ko_transport_active_sock* sock, pj_ioqueue_op_key_t* op_key, int64_t sent) = nullptr;
    /// A TCP connection to that relay is there.
    void (*on_connect_complete)(ko_transport_active_sock* sock, const pj_sockaddr& remote) = nullptr;
};

struct ko_transport_active_sock_setting {
    ko_transport_protocol protocol = kTransportProtocolUDP;
    pjmedia_endpt* endpoint = nullptr;
    pj_sockaddr local_address;                 ///< to bind to
    const ko_socket_params* config = nullptr;  ///< copied
    ko_transport_active_sock_cb callbacks;
    void* user_data = nullptr;
    pj_sock_t sock = PJ_INVALID_SOCKET;  ///< UDP: one that is bound already; taken over, whatever comes of it
};

pj_status_t ko_transport_active_sock_create_with_sock(const ko_transport_active_sock_setting& setting,
                                                      ko_transport_active_sock** out);
/// From anywhere and under any lock. Pending sends are forgotten: no on_data_sent() comes for them, and they are the
/// caller's again. The record goes when no callback can still use it.
void ko_transport_active_sock_close(ko_transport_active_sock* sock);

/// PJ_EPENDING: on_data_sent() will follow, and the operation key and the data stay as they are until then. This is so
/// over UDP only; TCP keeps copies. PJ_EBUSY: the datagram was dropped.
pj_status_t ko_transport_active_sock_send(ko_transport_active_sock* sock, pj_ioqueue_op_key_t* op_key, const void* data,
                                          size_t size, const pj_sockaddr& destination);

/// How long the next datagram to that place has been waiting for the connection. Over UDP none waits here.
uint32_t ko_transport_active_sock_get_wait_ms(ko_transport_active_sock* sock, const pj_sockaddr& destination);

void* ko_transport_active_sock_get_user_data(const ko_transport_active_sock* sock);
ko_transport_protocol ko_transport_active_sock_get_protocol(const ko_transport_active_sock* sock);
/// With the port that it got. TCP: as it was set.
const pj_sockaddr& ko_transport_active_sock_get_address(const ko_transport_active_sock* sock);

struct ko_transport_active_sock_stats {
    // UDP
    uint64_t os_errors = 0;  ///< sends that the system refused
    int32_t last_os_error = 0;
    pj_ioqueue_send_stat queue;

    // TCP
    uint32_t mean_connect_attempts = 0;  ///< of a connection, in the last while
    uint32_t mean_connect_ms = 0;
    pj_status_t last_connect_status = PJ_SUCCESS;
};
ko_transport_active_sock_stats ko_transport_active_sock_get_stats(ko_transport_active_sock* sock, bool log);
