/// What a packet's way through a call's transports costs beside protecting it and handing it to a socket.

#include <ko/params/transport_splitter.h>
#include <ko/params/transport_srtp.h>
#include <pj/addr_resolv.h>
#include <pj/ioqueue.h>
#include <pj/pool.h>
#include <pj/sock.h>
#include <pj/status.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/transport_options.h>
#include <pjmedia/transport_splitter.h>

#include "pjmedia/transport/src/packets/sending.h"
#include "pjmedia/transport/src/paths/local_candidates.h"
#include "testing/bench/bench.h"
#include "testing/bench/srtp_library.h"

namespace {

// Two benchmarks time a stream's packets on their way out to a socket and in from one, each beside
// a bare baseline of SRTP and plain socket calls. Both use call_transports, which stacks a
// splitter on SRTP on the network transport and takes a bench_socket's address as its relay.
// Outgoing packets enter at the top of that chain. Incoming ones are sent to the network
// transport's own address and counted in the stream's callback. A rate is reported only when no
// packet failed or went missing, and is held against 0.7 of the baseline's.
struct bench_socket {
    bench_socket()
    {
        pj_sockaddr_init(PJ_AF_INET, &address, "127.0.0.1", 0);
        pj_sock_socket(PJ_AF_INET, PJ_SOCK_DGRAM, 0, &sock);
        pj_sock_bind(sock, &address, PJ_SOCKADDR_IN_SIZE);
        int length = sizeof address;
        // Port 0 let the system choose a free port, so the address is read back before others can
        // send to it.
        pj_sock_getsockname(sock, &address, &length);
    }
    ~bench_socket() { pj_sock_close(sock); }

    // The packet is made anew each time because srtp_protect() encrypts in place and appends its
    // tag. The buffer therefore needs SRTP_MAX_TRAILER_LEN bytes beyond BENCH_PACKET_SIZE.
    void send_protected(srtp_t session, uint8_t* packet, const pj_sockaddr& to) const
    {
        bench_make_packet(packet);
        int size = BENCH_PACKET_SIZE;
        srtp_protect(session, packet, &size);
        int64_t length = size;
        pj_sock_sendto(sock, packet, &length, 0, &to, PJ_SOCKADDR_IN_SIZE);
    }

    pj_sock_t sock = PJ_INVALID_SOCKET;
    pj_sockaddr address;
};

/// The chain of a call whose relay is a socket that nobody reads.
struct call_transports {
    explicit call_transports(const pj_sockaddr& relay)
    {
        pj_caching_pool_init(&factory, PJ_POOL_POLICY_MALLOC, 0);
        // Without an ioqueue of the caller's and with 0 workers, the endpoint makes its own
        // ioqueue and no worker polls it, so transport_in has to.
        pjmedia_endpt_create(&factory, nullptr, 0, &endpoint);
        ko_transport_p2p_create({.endpoint = endpoint}, &network);
        ko_transport_p2p_apply_options(network, {});
        ko_transport_p2p_gather_local_candidates(network);
        // The route is put into its running state by hand, since no relay answers at this address.
        transport_update_route(network, [&](transport_route& route) {
            route.is_started = route.is_relay_active = true;
            route.relay = 0;
            route.relay_address = relay;
        });
        pjmedia_transport_srtp_create(endpoint, ko_transport_p2p_base(network), nullptr, {}, &srtp, nullptr);
        bench_start_srtp(srtp);
        pjmedia_transport_splitter_create(endpoint, "bench", srtp, true, nullptr, {}, &top);
        const pjmedia_transport_user user = {
            .user_data = this,
            .rtp_cb = [](void* self, uint8_t*, size_t, uint8_t,
                         uint32_t) { static_cast<call_transports*>(self)->received++; },
        };
        top->op->attach(top, &user, 96, BENCH_SSRC, &token);
    }
    // Goes from the top of the chain down. The pool factory comes last, as the endpoint's memory
    // is from it.
    ~call_transports()
    {
        top->op->detach(top, this, 96, token);
        top->op->destroy(top);
        ko_transport_p2p_destroy(network);
        pjmedia_endpt_destroy(endpoint);
        pj_caching_pool_destroy(&factory);
    }

    pj_caching_pool factory;
    pjmedia_endpt* endpoint = nullptr;
    transport_p2p* network = nullptr;
    pjmedia_transport* srtp = nullptr;
    pjmedia_transport* top = nullptr;
    int token = 0;
    int64_t received = 0;
};

}  // namespace

constexpr int64_t ROUNDS = 50'000;
constexpr double NANOSECONDS = 1e9;

BENCH(transport_out)
{
    const bench_socket sink;
    const bench_socket source;
    call_transports call(sink.address);
    srtp_t session = bench_make_srtp_session(ssrc_any_outbound);
    alignas(4) uint8_t packet[BENCH_PACKET_SIZE + SRTP_MAX_TRAILER_LEN] = {};
    // Nobody reads the sink. UDP drops what its full buffer can't take.
    const double bare = bench_nanoseconds([&] { source.send_protected(session, packet, sink.address); }, ROUNDS);
    int64_t failures = 0;
    const double ours = bench_nanoseconds(
        [&] {
            bench_make_packet(packet);
            failures += call.top->op->send_rtp(call.top, packet, BENCH_PACKET_SIZE, call.token) != PJ_SUCCESS;
        },
        ROUNDS);
    // A send that fails early may cost less than a real one, so a single failure withholds the
    // result.
    if (failures == 0)
        bench_report("packets of 1,200 bytes from a stream to the socket", NANOSECONDS / ours, bench_at_least,
                     0.7 * NANOSECONDS / bare, "per s");
    srtp_dealloc(session);
}

/// Packets come in bursts, as those of a picture do. The time that the sender takes is the same in both, and taken off.
BENCH(transport_in)
{
    const bench_socket sink;
    const bench_socket source;
    call_transports call(sink.address);
    pj_sockaddr own;
    ko_transport_get_active_sock_addr(call.network, &own);
    // Each has a sender of its own, so that it and its receiver begin with the same packet.
    srtp_t senders[3];
    for (srtp_t& sender : senders)
        sender = bench_make_srtp_session(ssrc_any_outbound);
    srtp_t receiver = bench_make_srtp_session(ssrc_any_inbound);
    alignas(4) uint8_t packet[BENCH_PACKET_SIZE + SRTP_MAX_TRAILER_LEN] = {};

    // One thread sends and then receives, so a whole burst, some 12,000 bytes, must fit the
    // receiving socket's buffer. ROUNDS / BURST makes 5,000 bursts, again 50,000 packets.
    constexpr int BURST = 10;
    const auto send_burst = [&](srtp_t session, const pj_sockaddr& to) {
        for (int i = 0; i < BURST; i++)
            source.send_protected(session, packet, to);
    };
    const double sending = bench_nanoseconds([&] { send_burst(senders[0], source.address); }, ROUNDS / BURST);
    const double bare = bench_nanoseconds(
        [&] {
            send_burst(senders[1], sink.address);
            for (int i = 0; i < BURST; i++) {
                // Holds the buffer's capacity before the call and the packet's size after it, so
                // it is set again for each packet.
                int64_t length = sizeof packet;
                pj_sockaddr from;
                int from_length = sizeof from;
                pj_sock_recvfrom(sink.sock, packet, &length, 0, &from, &from_length);
                int size = static_cast<int>(length);
                srtp_unprotect(receiver, packet, &size);
            }
        },
        ROUNDS / BURST);
    int64_t expected = 0;
    const double ours = bench_nanoseconds(
        [&] {
            send_burst(senders[2], own);
            expected += BURST;
            const pj_time_val timeout = {1, 0};
            // Goes by the count of packets, since one poll need not deliver exactly one. A second
            // without an event ends the wait, so a lost packet can't hang the benchmark; the count
            // then stays short and nothing is reported.
            while (call.received < expected &&
                   pj_ioqueue_poll(pjmedia_endpt_get_ioqueue(call.endpoint), &timeout) > 0) {
            }
        },
        ROUNDS / BURST);
    if (call.received == expected)
        bench_report("packets of 1,200 bytes from the socket to a stream", BURST * NANOSECONDS / (ours - sending),
                     bench_at_least, 0.7 * BURST * NANOSECONDS / (bare - sending), "per s");
    for (srtp_t sender : senders)
        srtp_dealloc(sender);
    srtp_dealloc(receiver);
}
