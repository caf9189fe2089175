/// What a datagram costs on its way through the I/O queue.

#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>

#include <pj/activesock.h>
#include <pj/log.h>

#include "testing/bench/bench.h"
#include "testing/test_pool.h"

namespace {

// Measures how many datagrams a second pass through active sockets and the I/O queue, compared
// with plain system calls on the same loopback interface. Both ways send a burst of 50 packets and
// then receive it. The queued way counts arrivals in a callback, which runs while the benchmark
// polls. It has to reach 70 percent of the plain rate.
constexpr int BURST = 50;
constexpr int64_t PACKET_SIZE = 200;
constexpr pj_time_val SOON = {1, 0};

/// A datagram socket on the loopback interface.
pj_sock_t open_socket(pj_sockaddr* address)
{
    pj_sock_t sock;
    int length;
    // Port 0 lets the system choose a free one; the address read back below tells which.
    pj_sockaddr_init(PJ_AF_INET, address, "127.0.0.1", 0);
    pj_sock_socket(PJ_AF_INET, PJ_SOCK_DGRAM, 0, &sock);
    pj_sock_bind(sock, address, PJ_SOCKADDR_IN_SIZE);
    pj_sock_getsockname(sock, address, &length);
    return sock;
}

/// Sends a burst from one socket to the other and receives it there, with nothing but system calls.
void bare_burst(pj_sock_t sender, pj_sock_t receiver)
{
    unsigned char packet[PACKET_SIZE] = {};
    sockaddr_in address;
    socklen_t length = sizeof address;
    getsockname(receiver, reinterpret_cast<sockaddr*>(&address), &length);
    for (int i = 0; i < BURST; ++i)
        sendto(sender, packet, sizeof packet, 0, reinterpret_cast<sockaddr*>(&address), length);
    // Blocks until as many datagrams have come as were sent.
    for (int i = 0; i < BURST; ++i) {
        recvfrom(receiver, packet, sizeof packet, 0, reinterpret_cast<sockaddr*>(&address), &length);
        bench_keep(packet);
    }
}

// Finds the counter in the socket's user data. Returning true keeps the socket reading.
bool count_packet(pj_activesock_t* asock, void* data, size_t, const pj_sockaddr*, int, pj_status_t)
{
    bench_keep(data);
    ++*static_cast<int*>(pj_activesock_get_user_data(asock));
    return true;
}

void queued_burst(pj_ioqueue_t* queue, pj_activesock_t* sender, const pj_sockaddr& destination, int* received)
{
    const unsigned char packet[PACKET_SIZE] = {};
    for (int i = 0; i < BURST; ++i) {
        pj_ioqueue_op_key_t op_key;
        // Set anew for each packet, since the call takes it by pointer.
        int64_t size = PACKET_SIZE;
        pj_activesock_sendto(sender, &op_key, packet, &size, 0, &destination, PJ_SOCKADDR_IN_SIZE);
    }
    // Resetting the counter after the sends loses nothing: callbacks run inside the poll, and no
    // other thread polls this queue. A poll waits one second at most, then the loop looks again.
    for (*received = 0; *received < BURST;)
        pj_ioqueue_poll(queue, &SOON);
}

}  // namespace

BENCH(udp_through_active_sockets)
{
    pj_log_set_level(3);
    pj_sockaddr address;
    const pj_sock_t bare_sender = open_socket(&address);
    const pj_sock_t bare_receiver = open_socket(&address);
    const auto bare = [&] { bare_burst(bare_sender, bare_receiver); };

    test_pool pool;
    pj_ioqueue_t* queue;
    pj_ioqueue_create(pool, 2, &queue);
    int received = 0;
    pj_activesock_cb callbacks;
    callbacks.on_data_recvfrom = count_packet;
    pj_activesock_t* sender;
    pj_activesock_t* receiver;
    pj_sockaddr destination;
    // The active sockets take over the sockets opened here, so closing them later closes these
    // too. Both share the counter, but just the receiver is started for reading.
    pj_activesock_create(pool, open_socket(&address), PJ_SOCK_DGRAM, nullptr, queue, &callbacks, &received, &sender);
    pj_activesock_create(pool, open_socket(&destination), PJ_SOCK_DGRAM, nullptr, queue, &callbacks, &received,
                         &receiver);
    pj_activesock_start_recvfrom(receiver, pool, 1500, 0);
    const auto queued = [&] { queued_burst(queue, sender, destination, &received); };

    // In turns, so that both meet the same machine.
    double bare_time = 1e99;
    // Starts out of reach, so the first run replaces it. The fastest of ten runs is the one least
    // disturbed by other work.
    double queued_time = 1e99;
    for (int run = 0; run < 10; ++run) {
        bare_time = std::min(bare_time, bench_nanoseconds(bare, 500, 1));
        queued_time = std::min(queued_time, bench_nanoseconds(queued, 500, 1));
    }
    // From nanoseconds a burst: 100,000 ns for 50 packets make 500,000 packets a second.
    const auto packets_a_second = [](double burst_time) { return BURST * 1e9 / burst_time; };
    bench_report("UDP through active sockets", packets_a_second(queued_time), bench_at_least,
                 0.7 * packets_a_second(bare_time), "packets/s");

    // The active sockets go before the queue they are registered with, and the pool goes last, at
    // the end of the scope.
    pj_activesock_close(sender);
    pj_activesock_close(receiver);
    pj_ioqueue_destroy(queue);
    pj_sock_close(bare_sender);
    pj_sock_close(bare_receiver);
}
