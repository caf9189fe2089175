/// What protecting a packet costs.

#include <cstring>

#include <pj/big_endian.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/transport_srtp.h>
#include <srtp2/srtp.h>

#include "testing/bench/bench.h"

namespace {

constexpr uint32_t SSRC = 0x1234;
constexpr int PACKET_SIZE = 1200;
constexpr uint8_t KEY[PJMEDIA_SRTP_KEY_LENGTH] = {1, 2, 3};

/// Hands what is sent to whoever attached.
struct loopback : pjmedia_transport {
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
            user.rtp_cb(user.user_data, packet, size, 96, SSRC);
            return PJ_SUCCESS;
        },
};

/// The next packet of a stream.
void make_packet(uint8_t* packet)
{
    static uint16_t seq = 0;
    packet[0] = 0x80;
    write_be16(packet + 2, ++seq);
    write_be32(packet + 8, SSRC);
}

srtp_t make_session(srtp_ssrc_type_t direction)
{
    uint8_t key[sizeof KEY];
    std::memcpy(key, KEY, sizeof KEY);
    srtp_policy_t policy = {};
    policy.ssrc.type = direction;
    policy.key = key;
    srtp_crypto_policy_set_aes_cm_128_hmac_sha1_32(&policy.rtp);
    srtp_crypto_policy_set_rtcp_default(&policy.rtcp);
    srtp_t session = nullptr;
    srtp_create(&session, &policy);
    return session;
}

}  // namespace

/// Both protect a packet and unprotect it again.
BENCH(srtp)
{
    pj_caching_pool factory;
    pj_caching_pool_init(&factory, PJ_POOL_POLICY_MALLOC, 0);
    pjmedia_endpt* endpoint = nullptr;
    pjmedia_endpt_create(&factory, nullptr, 0, &endpoint);
    loopback network;
    network.op = &LOOPBACK_OPERATIONS;
    pjmedia_transport* transport = nullptr;
    pjmedia_transport_srtp_create(endpoint, &network, nullptr, {}, &transport, nullptr);
    const srtp_crypto cryptos[] = {
        {.direction = SRTP_OUTGOING, .key = KEY, .participant = "self", .ssrcs = {SSRC}, .ssrc_count = 1},
        {.direction = SRTP_INCOMING, .key = KEY, .participant = "peer", .ssrcs = {SSRC}, .ssrc_count = 1},
    };
    pjmedia_transport_srtp_start(transport, cryptos);
    const pjmedia_transport_user user = {.rtp_cb = [](void*, uint8_t*, size_t, uint8_t, uint32_t) {}};
    transport->op->attach(transport, &user, 96, SSRC, nullptr);

    alignas(4) uint8_t packet[PACKET_SIZE + SRTP_MAX_TRAILER_LEN] = {};
    const auto through_transport = [&] {
        make_packet(packet);
        transport->op->send_rtp(transport, packet, PACKET_SIZE, 0);
    };
    srtp_t sender = make_session(ssrc_any_outbound);
    srtp_t receiver = make_session(ssrc_any_inbound);
    const auto through_library = [&] {
        make_packet(packet);
        int size = PACKET_SIZE;
        srtp_protect(sender, packet, &size);
        srtp_unprotect(receiver, packet, &size);
    };

    constexpr int64_t ROUNDS = 50'000;
    constexpr double NANOSECONDS = 1e9;
    const double library = NANOSECONDS / bench_nanoseconds(through_library, ROUNDS);
    const double ours = NANOSECONDS / bench_nanoseconds(through_transport, ROUNDS);
    transport_srtp_stats stats;
    pjmedia_transport_srtp_get_stats(transport, &stats);
    if (stats.rx_accepted_packets == stats.tx_packets)
        bench_report("SRTP, packets of 1,200 bytes", ours, bench_at_least, 0.85 * library, "per s");

    srtp_dealloc(sender);
    srtp_dealloc(receiver);
    transport->op->destroy(transport);
    pj_caching_pool_destroy(&factory);
}
