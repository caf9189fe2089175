/// Datagrams that reach the network transport during a call over a relay: from the relay, a peer or a stranger. Some
/// are answers or checks that are right but for their contents: chance alone would hardly find their marks and digests.

#include <algorithm>
#include <array>
#include <vector>

#include <ko/callbacks.h>
#include <ko/params/media.h>
#include <pj/log.h>
#include <pj/sock.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/transport.h>
#include <pjmedia/transport_options.h>
#include <pjmedia/transport_p2p.h>

#include "pjmedia/transport/src/packets/receiving.h"
#include "pjmedia/transport/src/packets/relay_messages.h"
#include "pjmedia/transport/src/paths/checklist.h"
#include "testing/test_pool.h"

namespace {

constexpr char PEER[] = "2@@";
constexpr uint16_t PORT = 9;  ///< nobody listens there
constexpr uint8_t KEY[16] = {1};

pj_sockaddr address_of(uint32_t host)
{
    return {.family = PJ_AF_INET, .port = pj_htons(PORT), .ipv4 = pj_htonl(0x7F000001 + host)};
}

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
    ko_transport_set_p2p_key(transport, KEY, sizeof KEY);
    ko_transport_set_p2p_peer_key(transport, KEY, sizeof KEY);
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
    ko_transport_configure_initial_bwe(transport, ko_media_params(), {.enabled = true, .for_video_call = true});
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

/// An answer of a relay, who tells what it must. Each attribute begins with its kind and its length, and counts
/// instead.
size_t make_answer(ko_stun_type type, const ko_transaction_id& id, std::span<const uint8_t> bytes,
                   std::span<uint8_t> out)
{
    constexpr ko_stun_attr_type ATTRIBUTES[] = {
        KO_STUN_XOR_MAPPED_ADDRESS, KO_STUN_SERVER_TIME, KO_STUN_PRIORITY,
        KO_STUN_ERROR_CODE,         KO_STUN_PADDING,     KO_STUN_REFLEXIVE_PAYLOAD};
    byte_cursor message;
    byte_cursor_init(&message, out.data(), out.size());
    ko_stun_write_header(&message, type, KO_STUN_COOKIE, id);
    ko_stun_add_xor_address_attr(&message, KO_STUN_XOR_MAPPED_ADDRESS, address_of(3));
    ko_stun_add_binary_attr(&message, KO_STUN_SERVER_TIME, std::array<uint8_t, 8>{});
    while (bytes.size() > 2) {
        const size_t length = std::min<size_t>(bytes[1], bytes.size() - 2);
        ko_stun_add_binary_attr(&message, ATTRIBUTES[bytes[0] % std::size(ATTRIBUTES)], bytes.subspan(2, length));
        bytes = bytes.subspan(2 + length);
    }
    return message.position;
}

/// The first kinds are answers and checks, of which the first byte says which request is meant. Others take the bytes
/// as they are.
std::vector<uint8_t> make_datagram(const transport_p2p* transport, size_t kind, std::span<const uint8_t> bytes)
{
    constexpr ko_stun_type ANSWERS[] = {KO_STUN_ALLOCATE_SUCCESS, KO_STUN_ALLOCATE_ERROR, KO_STUN_PING_RESPONSE,
                                        KO_STUN_SIZED_PING_RESPONSE};
    constexpr size_t REQUEST = std::size(ANSWERS), RESPONSE = REQUEST + 1;
    if (kind > RESPONSE || bytes.empty())
        return {bytes.begin(), bytes.end()};
    ko_transaction_id id = kind == RESPONSE ? transport->direct_paths->pairs[0].checks[0] : transport->requests.base_id;
    id.back() += bytes[0];
    std::vector<uint8_t> datagram(1500);
    datagram.resize(kind == REQUEST    ? build_binding_request(id, false, KEY, datagram)
                    : kind == RESPONSE ? build_binding_response(id, false, KEY, datagram)
                                       : make_answer(ANSWERS[kind], id, bytes.subspan(1), datagram));
    datagram.shrink_to_fit();  // reading beyond it is noticed
    return datagram;
}

}  // namespace

/// Each datagram begins with its length, with who sends it, and with its kind.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static transport_p2p* const transport = begin_call();
    static ko_transport_active_sock* const sock = transport->connections[0].sockets[kTransportProtocolUDP];
    while (size > 2) {
        const size_t length = std::min<size_t>(4 * data[0] + data[1] / 64, size - 2);
        const pj_sockaddr source = address_of(data[1] % 3u);
        std::vector<uint8_t> datagram = make_datagram(transport, data[1] % 64 / 3, {data + 2, length});
        ko_transport_on_data(sock, datagram.data(), datagram.size(), source);
        data += 2 + length;
        size -= 2 + length;
    }
    return 0;
}
