/// Datagrams that reach the network transport during a call over a relay: from the relay, a peer or a stranger.

#include <algorithm>
#include <vector>

#include <ko/callbacks.h>
#include <pj/log.h>
#include <pj/sock.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/transport.h>
#include <pjmedia/transport_options.h>
#include <pjmedia/transport_p2p.h>

#include "pjmedia/transport/src/packets/receiving.h"
#include "testing/test_pool.h"

namespace {

constexpr char PEER[] = "2@@";
constexpr uint16_t PORT = 9;  ///< nobody listens there

/// Whatever is random is zero: then answers can be the right ones.
void set_callbacks()
{
    foundation_callbacks callbacks;
    callbacks.random_bytes = [](void* bytes, size_t size, void*) {
        std::fill_n(static_cast<uint8_t*>(bytes), size, uint8_t{0});
        return pj_status_t{PJ_SUCCESS};
    };
    callbacks.derive_sfu_key = [](const uint8_t*, size_t, const uint8_t*, size_t, const char*, size_t, uint8_t* out,
                                  size_t length, void*) {
        std::fill_n(out, length, uint8_t{0});
        return pj_status_t{PJ_SUCCESS};
    };
    foundation_set_callbacks(&callbacks);
}

void tell_relay(transport_p2p* transport)
{
    relay_access access;
    access.transaction_id = 0;
    access.relays.count = access.token_count = 1;
    access.relays.entries[0].endpoints[0] = {.ipv4 = pj_htonl(0x7F000001), .ipv4_port = pj_htons(PORT)};
    access.tokens[0].length = 1;
    const transport_peer_info peer = {.jid_text = PEER, .pid = 1, .ssrcs = {.audio = {.media = 1}, .video = {}}};
    const uint8_t secret[16] = {};
    ko_transport_set_relay_info(
        transport,
        {.access = &access, .peers = &peer, .peer_count = 1, .hbh_master_key = secret, .hbh_master_salt = secret});
    const char* const jid = PEER;
    ko_transport_set_connected_peers(transport, &jid, 1, false);
}

transport_p2p* begin_call()
{
    pj_log_set_log_func(nullptr);
    set_callbacks();
    static test_pool& pool = *new test_pool;  // the transport's thread goes on to the end
    pjmedia_endpt* endpoint = nullptr;
    pjmedia_endpt_create(pool.factory(), nullptr, 0, &endpoint);
    transport_p2p* transport = nullptr;
    ko_transport_p2p_create({.endpoint = endpoint, .is_caller = true}, &transport);
    static transport_p2p_options options;
    options.sfu.enable_trov_sfu = options.sfu.enable_trov_roc_attr = options.sfu.enable_hbh_srtp = true;
    options.keep_early_rtcp = true;
    ko_transport_p2p_apply_options(transport, options);
    ko_transport_create_trov_mcs(transport);
    tell_relay(transport);
    ko_transport_p2p_gather_local_candidates(transport);

    pjmedia_transport* base = ko_transport_p2p_base(transport);
    const pjmedia_transport_user user = {
        .rtp_cb = [](void*, uint8_t*, size_t, uint8_t, uint32_t) {},
        .rtcp_cb = [](void*, uint8_t*, size_t size, bool, uint32_t) { return size; },
    };
    base->op->attach(base, &user, 0, 0, nullptr);
    base->op->media_start(base);
    return transport;
}

}  // namespace

/// Each datagram begins with its length, in steps of 4, and with who sends it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static transport_p2p* const transport = begin_call();
    static ko_transport_active_sock* const sock = transport->connections[0].sockets[kTransportProtocolUDP];
    while (size > 2) {
        const size_t length = std::min<size_t>(4 * data[0] + data[1] / 64, size - 2);
        const pj_sockaddr source = {
            .family = PJ_AF_INET, .port = pj_htons(PORT), .ipv4 = pj_htonl(0x7F000001 + data[1] % 3u)};
        std::vector<uint8_t> datagram(data + 2, data + 2 + length);
        ko_transport_on_data(sock, datagram.data(), length, source);
        data += 2 + length;
        size -= 2 + length;
    }
    return 0;
}
