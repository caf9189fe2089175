/// What protecting a packet costs.

#include <ko/params/transport_srtp.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/endpoint.h>

#include "testing/bench/bench.h"
#include "testing/bench/srtp_library.h"

namespace {

/// Hands what is sent to whoever attached.
struct loopback : pjmedia_transport {
    // There is room for one user; attaching again replaces it.
    pjmedia_transport_user user;
};

constexpr pjmedia_transport_op LOOPBACK_OPERATIONS = {
    .attach =
        [](pjmedia_transport* self, const pjmedia_transport_user* user, uint8_t, uint32_t, int*) {
            static_cast<loopback*>(self)->user = *user;
            return PJ_SUCCESS;
        },
    .send_rtp2 =
        [](pjmedia_transport* self, uint8_t* packet, size_t size, uint32_t, int) {
            const pjmedia_transport_user& user = static_cast<loopback*>(self)->user;
            // Delivers within the call that sends, so one send through the transport covers both
            // protecting and unprotecting. The payload type and the SSRC are fixed, as nothing
            // here reads the header.
            user.rtp_cb(user.user_data, packet, size, 96, BENCH_SSRC);
            return PJ_SUCCESS;
        },
};

}  // namespace

/// Both protect a packet and unprotect it again.
BENCH(srtp)
{
    pj_caching_pool factory;
    pj_caching_pool_init(&factory, PJ_POOL_POLICY_MALLOC, 0);
    pjmedia_endpt* endpoint = nullptr;
    pjmedia_endpt_create(&factory, nullptr, 0, &endpoint);
    // The transport under test sends through this object, which therefore has to live until that
    // transport is destroyed.
    loopback network;
    network.op = &LOOPBACK_OPERATIONS;
    pjmedia_transport* transport = nullptr;
    pjmedia_transport_srtp_create(endpoint, &network, nullptr, {}, &transport, nullptr);
    bench_start_srtp(transport);
    const pjmedia_transport_user user = {.rtp_cb = [](void*, uint8_t*, size_t, uint8_t, uint32_t) {}};
    transport->op->attach(transport, &user, 96, BENCH_SSRC, nullptr);

    // Protecting appends its tag in place, hence the room behind the packet.
    alignas(4) uint8_t packet[BENCH_PACKET_SIZE + SRTP_MAX_TRAILER_LEN] = {};
    const auto through_transport = [&] {
        bench_make_packet(packet);
        transport->op->send_rtp(transport, packet, BENCH_PACKET_SIZE, 0);
    };
    // A session of libsrtp for any SSRC works in one direction, so it takes two.
    srtp_t sender = bench_make_srtp_session(ssrc_any_outbound);
    srtp_t receiver = bench_make_srtp_session(ssrc_any_inbound);
    const auto through_library = [&] {
        // The packet is made anew in each round, on both sides of the comparison, so its cost is
        // part of both results.
        bench_make_packet(packet);
        // Protecting raises the size by the tag, and unprotecting needs that raised size to find
        // it.
        int size = BENCH_PACKET_SIZE;
        srtp_protect(sender, packet, &size);
        srtp_unprotect(receiver, packet, &size);
    };

    constexpr int64_t ROUNDS = 50'000;
    constexpr double NANOSECONDS = 1e9;
    // Turns the time of one round into rounds per second, 2000 ns into 500,000, so more is better
    // and the bound below is a lower one.
    const double library = NANOSECONDS / bench_nanoseconds(through_library, ROUNDS);
    const double ours = NANOSECONDS / bench_nanoseconds(through_transport, ROUNDS);
    transport_srtp_stats stats;
    pjmedia_transport_srtp_get_stats(transport, &stats);
    // A packet that is refused costs less than one that is decrypted, so the speed is reported
    // only if all that were sent were accepted.
    if (stats.rx_accepted_packets == stats.tx_packets)
        bench_report("SRTP, packets of 1,200 bytes", ours, bench_at_least, 0.85 * library, "per s");

    srtp_dealloc(sender);
    srtp_dealloc(receiver);
    // Goes before the factory, from which the endpoint behind it was made.
    transport->op->destroy(transport);
    pj_caching_pool_destroy(&factory);
}
