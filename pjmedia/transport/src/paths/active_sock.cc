/// Makes the sockets of the transport, and sends and receives over UDP.

#include "active_sock.h"

#include <algorithm>
#include <utility>

#include <ko/net.h>
#include <ko/params/socket.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/random.h>
#include <pj/status.h>
#include <pjmedia/endpoint.h>

#include "active_sock_state.h"

namespace {

// Builds the record of one socket and passes its calls on: to the TCP tunnel when there is one,
// otherwise to a UDP socket that the endpoint's ioqueue serves. For UDP, creation picks a port,
// binds, registers with the ioqueue, adjusts the buffers and only then starts to receive. Arriving
// datagrams and finished sends return through two callbacks, which find the record in the user
// data and stay silent once `is_closed` is set. Sends that fail at once are counted in the record
// and joined with the ioqueue's own counts when statistics are asked for.
constexpr char SENDER[] = "ko_transport_active_sock";
constexpr size_t UDP_BUFFER_SIZE = 4096;
constexpr uint32_t MAX_PORT_TRIES = 20;

// Hands the status through unchanged, so a call can be wrapped where its result is tested.
pj_status_t logged(pj_status_t status, const char* operation)
{
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "%s failed: status = %d", operation, status);
    return status;
}

/// A socket that is bound to the address.
pj_status_t open_socket(pj_socket_type type, const pj_sockaddr& address, pj_sock_t* out)
{
    pj_sock_t sock;
    if (const pj_status_t status = logged(pj_sock_socket(address.family, type, 0, &sock), "pj_sock_socket"))
        return status;
    // An IPv6 socket on the any-address can also carry IPv4 once the IPv6-only option is off. A
    // failure is only logged, since the socket still works for IPv6.
    if (address.family == PJ_AF_INET6 && ko_sockaddr_is_any(&address))
        if (const pj_status_t status = pj_sock_turn_off_ipv6_only(sock))
            PJ_LOG(2, SENDER, "pj_sock_turn_off_ipv6_only failed with %d", status);
    const pj_status_t status = logged(pj_sock_bind(sock, &address, pj_sockaddr_get_len(&address)), "pj_sock_bind");
    // The handle is handed out only after a successful bind. After a failure the caller's variable
    // still holds PJ_INVALID_SOCKET, which the port loop in open_udp() relies on to try again.
    if (status == PJ_SUCCESS)
        *out = sock;
    else
        pj_sock_close(sock);
    return status;
}

}  // namespace

pj_status_t ko_create_active_sock_connection_with_qos_and_type(const ko_transport_active_sock* owner, pj_pool_t* pool,
                                                               const pj_sockaddr& address,
                                                               const pj_activesock_cb& callbacks, void* user_data,
                                                               pj_sock_t* sock, pj_activesock_t** out)
{
    const bool is_tcp = owner->setting.protocol == kTransportProtocolTCP;
    const pj_socket_type type = is_tcp ? PJ_SOCK_STREAM : PJ_SOCK_DGRAM;
    // A socket that was passed in skips creation and binding, so `address` has no effect on it.
    if (*sock == PJ_INVALID_SOCKET)
        if (const pj_status_t status = open_socket(type, address, sock))
            return status;

    // A worker in a callback waits for mutexes whose holders send: it must not keep the socket meanwhile.
    const pj_activesock_cfg config = {
        .concurrency = 1, .whole_data = false, .max_loop = owner->config.asock_max_packets_per_loop};
    const pj_status_t status =
        logged(pj_activesock_create(pool, *sock, type, &config, pjmedia_endpt_get_ioqueue(owner->setting.endpoint),
                                    &callbacks, user_data, out),
               "pj_activesock_create");
    if (status != PJ_SUCCESS) {
        // The handle is reset in the same step as the close. Nobody can then use or close it a
        // second time, and the next try in open_udp() opens a fresh socket instead of taking this
        // one for a given one.
        pj_sock_close(std::exchange(*sock, PJ_INVALID_SOCKET));
        return status;
    }
    constexpr int32_t ON = 1;
    // Without this option Nagle's algorithm could hold back a small frame until earlier data are
    // acknowledged, which delays media. The connection works without it, so a failure is no reason
    // to give up.
    if (is_tcp && pj_sock_setsockopt(*sock, PJ_SOL_TCP, PJ_TCP_NODELAY, &ON, sizeof ON) != PJ_SUCCESS)
        PJ_LOG(2, SENDER, "Warning: TCP_NODELAY setting failed");
    // What the system has taken holds up all that comes later.
    constexpr int32_t MOST_UNSENT = 8192;
    // The socket counts as writable only while its unsent data are below this limit. A longer
    // backlog then stays with the sender instead of in the system's buffer. Failure is again only
    // logged.
    if (is_tcp && pj_sock_setsockopt(*sock, PJ_SOL_TCP, PJ_TCP_NOTSENT_LOWAT, &MOST_UNSENT, sizeof MOST_UNSENT))
        PJ_LOG(2, SENDER, "Warning: TCP_NOTSENT_LOWAT setting failed");
    return PJ_SUCCESS;
}

// ---- UDP ----

namespace {

// Returning true keeps the reading going. A failed receive is therefore skipped without ending
// reception, and the owner is not told of it.
bool on_udp_data(pj_activesock_t* asock, void* data, size_t size, const pj_sockaddr* source, int, pj_status_t status)
{
    auto* sock = static_cast<ko_transport_active_sock*>(pj_activesock_get_user_data(asock));
    if (status == PJ_SUCCESS && !sock->is_closed)
        sock->setting.callbacks.on_data_recvfrom(sock, static_cast<uint8_t*>(data), size, *source);
    return true;
}

bool on_udp_sent(pj_activesock_t* asock, pj_ioqueue_op_key_t* op_key, int64_t sent)
{
    auto* sock = static_cast<ko_transport_active_sock*>(pj_activesock_get_user_data(asock));
    // This callback is optional, unlike on_data_recvfrom, which creation insists on.
    if (!sock->is_closed && sock->setting.callbacks.on_data_sent)
        sock->setting.callbacks.on_data_sent(sock, op_key, sent);
    return true;
}

constexpr pj_activesock_cb UDP_CALLBACKS = {.on_data_recvfrom = on_udp_data, .on_data_sent = on_udp_sent};

/// Tries random ports of the preferred range, then takes any. A socket that was given has its port.
pj_status_t open_udp(ko_transport_active_sock* sock, pj_sock_t* out)
{
    // Each try works on its own copy of the local address, so the port in `setting` stays as the
    // caller gave it.
    const auto open = [sock, out](uint32_t port) {
        pj_sockaddr address = sock->setting.local_address;
        pj_sockaddr_set_port(&address, static_cast<uint16_t>(port));
        return ko_create_active_sock_connection_with_qos_and_type(sock, sock->pool, address, UDP_CALLBACKS, sock, out,
                                                                  &sock->udp);
    };
    const ko_socket_params& config = sock->config;
    const uint32_t first = config.udp_pref_min_port;
    // Both ends count: 5000 to 5009 gives 10 ports. A maximum below the minimum leaves a range of
    // 1, which is the minimum port alone.
    const uint32_t range = config.udp_pref_max_port >= first ? config.udp_pref_max_port - first + 1 : 1;
    // The smallest of the three limits wins: 50 retries over 10 ports make 10 tries. The picks are
    // random and may repeat, so 10 tries need not touch all 10 ports.
    const uint32_t tries = std::min({uint32_t{config.udp_pref_port_retries}, range, MAX_PORT_TRIES});
    // A given socket is valid from the start and skips the loop. After a failed try the handle is
    // invalid again, so the loop goes on.
    for (uint32_t i = 0; i < tries && *out == PJ_INVALID_SOCKET; i++)
        if (open(first + pj_rand() % range) == PJ_SUCCESS)
            return PJ_SUCCESS;
    // Port 0 lets the system choose. For a given socket this call only registers it with the
    // ioqueue.
    return open(0);
}

/// Buffers only grow.
void set_buffer_size(pj_sock_t sock, uint16_t option, const char* name, uint32_t wanted)
{
    int32_t size = 0;
    int length = sizeof size;
    pj_status_t status = pj_sock_getsockopt(sock, PJ_SOL_SOCKET, option, &size, &length);
    PJ_LOG(4, SENDER, "cur %s (before set): %d (ret: %d)", name, size, status);
    const auto target = static_cast<int32_t>(std::min<uint32_t>(wanted, INT32_MAX));
    // A wanted size of 0 leaves the system's default alone, and so does a current size that could
    // not be read.
    if (wanted > 0 && status == PJ_SUCCESS && size < target) {
        status = pj_sock_setsockopt(sock, PJ_SOL_SOCKET, option, &target, sizeof target);
        PJ_LOG(4, SENDER, "target %s: %d (ret: %d)", name, target, status);
        // Read back because the system may grant a size other than the one asked for.
        status = pj_sock_getsockopt(sock, PJ_SOL_SOCKET, option, &size, &length);
    }
    PJ_LOG(3, SENDER, "cur %s: %d (ret: %d)", name, size, status);
}

pj_status_t create_udp(ko_transport_active_sock* sock)
{
    pj_sock_t socket = sock->setting.sock;
    // Whichever step failed, the socket is closed by now, the given one included, so only the
    // record is left to clean up.
    if (const pj_status_t status = open_udp(sock, &socket))
        return status;
    set_buffer_size(socket, PJ_SO_RCVBUF, "sobuf_rcv_size", sock->config.udp_sobuf_rcv_size);
    set_buffer_size(socket, PJ_SO_SNDBUF, "sobuf_snd_size", sock->config.udp_sobuf_snd_size);
    int length = sizeof sock->address;
    // Asks for the real address, since the port may have been picked at random or by the system.
    pj_sock_getsockname(socket, &sock->address, &length);
    // Comes last because a worker may deliver a datagram as soon as reading starts, and the
    // callback can then already ask for the bound address.
    return pj_activesock_start_recvfrom(sock->udp, sock->pool, UDP_BUFFER_SIZE, 0);
}

}  // namespace

// ---- both kinds ----

pj_status_t ko_transport_active_sock_create_with_sock(const ko_transport_active_sock_setting& setting,
                                                      ko_transport_active_sock** out)
{
    if (!setting.endpoint || !setting.config || !setting.callbacks.on_data_recvfrom || !out)
        return pj_invalid_arg();
    pj_pool_t* pool = pjmedia_endpt_create_pool(setting.endpoint, "active_sock", 8192, 4096);
    auto* sock = pool ? pj_pool_new<ko_transport_active_sock>(pool) : nullptr;
    if (!sock) {
        // Without a record there is nothing that could close the given socket later, so it is
        // closed here.
        if (setting.sock != PJ_INVALID_SOCKET)
            pj_sock_close(setting.sock);
        pj_pool_safe_release(&pool);
        return PJ_ENOMEM;
    }
    sock->pool = pool;
    sock->setting = setting;
    // A copy by value. Later code reads `config`, because the pointer that stays in `setting`
    // belongs to the caller.
    sock->config = *setting.config;
    sock->address = setting.local_address;

    const pj_status_t status =
        setting.protocol == kTransportProtocolTCP ? ko_tcp_tunnel_create(sock, &sock->tcp) : create_udp(sock);
    PJ_LOG(4, SENDER, "ko_transport_active_sock_create_with_sock finishes: status = %d", status);
    // `out` is written only on success. The close copes with a half-built record because it looks
    // at `udp` and `tcp` before it uses them.
    if (status == PJ_SUCCESS)
        *out = sock;
    else
        ko_transport_active_sock_close(sock);
    return status;
}

void ko_transport_active_sock_close(ko_transport_active_sock* sock)
{
    // Set before the sockets are closed, so that a callback starting meanwhile already stays
    // silent. The pool goes back through the endpoint at the end, because a callback that is still
    // running may be reading this record.
    sock->is_closed = true;
    if (sock->udp)
        pj_activesock_close(sock->udp);
    if (sock->tcp)
        ko_tcp_tunnel_close(sock->tcp);
    pjmedia_endpt_release_pool(sock->setting.endpoint, sock->pool);
}

uint32_t ko_transport_active_sock_get_wait_ms(ko_transport_active_sock* sock, const pj_sockaddr& destination)
{
    return sock && sock->tcp ? ko_tcp_tunnel_get_wait_ms(sock->tcp, destination) : 0;
}

pj_status_t ko_transport_active_sock_send(ko_transport_active_sock* sock, pj_ioqueue_op_key_t* op_key, const void* data,
                                          size_t size, const pj_sockaddr& destination)
{
    if (!sock || !op_key || !data || !pj_is_ip_family(destination.family))
        return pj_invalid_arg();
    // The tunnel gets neither the operation key nor a part in the error counts below.
    if (sock->tcp)
        return ko_tcp_tunnel_send(sock->tcp, {static_cast<const uint8_t*>(data), size}, destination);

    auto length = static_cast<int64_t>(size);
    const pj_status_t status =
        pj_activesock_sendto(sock->udp, op_key, data, &length, 0, &destination, pj_sockaddr_get_len(&destination));
    // PJ_EPENDING is no system error and isn't counted. Taking off the base gives the system's own
    // number back: base + 101 is stored as 101.
    if (pj_status_is_os_error(status)) {
        sock->os_errors++;
        sock->last_os_error = status - PJ_ERRNO_START_SYS;
    }
    return status;
}

ko_transport_protocol ko_transport_active_sock_get_protocol(const ko_transport_active_sock* sock)
{
    return sock->setting.protocol;
}

void* ko_transport_active_sock_get_user_data(const ko_transport_active_sock* sock)
{
    return sock->setting.user_data;
}

const pj_sockaddr& ko_transport_active_sock_get_address(const ko_transport_active_sock* sock)
{
    return sock->address;
}

ko_transport_active_sock_stats ko_transport_active_sock_get_stats(ko_transport_active_sock* sock, bool log)
{
    ko_transport_active_sock_stats stats;
    // For TCP the tunnel fills in the figures, and `log` changes nothing here.
    if (sock->tcp) {
        ko_tcp_tunnel_get_stats(sock->tcp, &stats);
        return stats;
    }
    pj_ioqueue_send_stat& queue = stats.queue;
    pj_activesock_get_send_stat(sock->udp, &queue);
    // Joins errors that a send reported at once with those the ioqueue counted: 2 and 3 give 5.
    // The last error comes from the ioqueue only when the record has none of its own.
    stats.os_errors = sock->os_errors + queue.failures;
    stats.last_os_error = sock->last_os_error ? sock->last_os_error.load() : queue.last_failure;
    if (!log)
        return stats;

    // The first two values are read anew from the record, so a send that fails in between can show
    // in the log but not in the returned figures.
    const std::pair<const char*, uint64_t> lines[] = {
        {"activesock: num_send_os_error", sock->os_errors},
        {"activesock: last_send_os_error", static_cast<uint64_t>(sock->last_os_error)},
        {"ioqueue: num_async_write_queued", queue.queued},
        {"ioqueue: num_async_write_dispatched", queue.completed},
        {"ioqueue: num_write_list_started", queue.busy_periods},
        {"ioqueue: num_write_list_flushed", queue.drained},
        {"ioqueue: num_send_os_error", queue.failures},
        {"ioqueue: last_send_os_error", static_cast<uint64_t>(queue.last_failure)},
        {"ioqueue: cur_time_in_msec_async_write_waiting_in_queue", queue.oldest_age_msec},
        {"ioqueue: total_time_in_msec_async_write_queue_to_dispatch", queue.wait_total_msec},
        {"ioqueue: total_time_in_msec_write_list_start_to_flush", queue.busy_total_msec},
    };
    for (const auto& [name, value] : lines)
        PJ_LOG(3, SENDER, "%s = %llu", name, static_cast<unsigned long long>(value));
    return stats;
}
