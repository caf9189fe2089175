#pragma once

/// Every message that the transport exchanges with relays, and with the peer about direct paths.
///
/// Builders write a whole message to the start of `out` and return its length, or 0 when they could not (they have
/// logged why). Whatever stood in the buffer before never goes out. Readers take what arrived, from its header on. What
/// several senders and receivers need besides, such as the test of a message's integrity, is in ko_stun_msg.h.

#include <atomic>
#include <optional>
#include <span>

#include <pj/sockaddr.h>
#include <pjmedia/relay_list.h>
#include <pjmedia/stream_subscription.h>

#include "ko_stun_msg.h"

/// The ping of older relays is no such message, and neither is its answer.
inline constexpr std::string_view KO_HEALTH_PING = "health";
inline constexpr std::string_view KO_HEALTH_ANSWER = "OK";

// ---- what a datagram is ----

bool ko_is_health_answer(std::span<const uint8_t> datagram);
bool ko_is_ping_response(std::span<const uint8_t> datagram);
bool ko_is_allocate_response(std::span<const uint8_t> datagram);
/// One of the three: everything else that comes from a relay is media, or about it.
bool ko_is_relay_answer(std::span<const uint8_t> datagram);
/// It has the header of a relay's message, of whatever kind. Only this test is safe where packets may look like
/// answers.
bool ko_is_relay_message(std::span<const uint8_t> datagram);

// ---- to relays ----

/// Lets a client in, or out.
struct ko_relay_request {
    ko_stun_type type = KO_STUN_ALLOCATE;
    ko_transaction_id transaction_id = {};
    pj_sockaddr relay = {};                       ///< where it goes
    std::span<const uint8_t> token = {};          ///< the client's, for that relay
    std::span<const uint8_t> integrity_key = {};  ///< empty: the request is not protected

    // Only allocate requests take these two.

    const ko_stream_subscription_request* subscription = nullptr;
    bool subscription_is_text = true;        ///< `enable_sender_subscription_attr` is off
    std::span<const uint16_t> rx_pids = {};  ///< whose video the client wants; empty: everybody's

    /// Only deallocate requests: how the client's packets went and came, with `enable_client_stats_attr`.
    std::optional<transport_type> client_stats = {};
};
size_t ko_transport_build_relay_request(const ko_relay_request& request, std::span<uint8_t> out);

/// What a relay sends back as it came.
enum ko_ping_payload : uint8_t {
    KO_PING_PAYLOAD_NONE = 0,
    KO_PING_PAYLOAD_TIME = 1,  ///< the client's time
    KO_PING_PAYLOAD_PROBE = 255,
};

/// A ping that measures more than the way.
struct ko_ping_request {
    ko_transaction_id transaction_id = {};
    ko_ping_payload payload = KO_PING_PAYLOAD_NONE;
    uint64_t payload_time = 0;                 ///< any clock
    size_t size = 0;                           ///< of the whole message, rounded up to a multiple of 4; 0: as it comes
    uint16_t response_size = 0;                ///< that the answer is to have; 0: as it comes
    std::span<const uint8_t> rtp_packet = {};  ///< carried along

    // Protect pings that have a response size or a packet.

    pj_sockaddr relay = {};
    std::span<const uint8_t> integrity_key = {};
};
size_t ko_transport_build_ping_request(const ko_ping_request& request, std::span<uint8_t> out);
/// A header alone, which the relay answers with another.
size_t ko_transport_build_plain_ping(const ko_transaction_id& id, std::span<uint8_t> out);

// ---- from relays ----

/// The answer to an allocate request. Its transaction id is tested by who knows the requests.
struct ko_allocate_response {
    ko_transaction_id transaction_id = {};
    std::optional<int32_t> error_code;  ///< such as 438; none: the client is in, and the rest counts
    pj_sockaddr mapped_address;         ///< the client's, as the relay sees it
    uint64_t server_time_ms = 0;        ///< since 1970
    std::optional<uint8_t> priority;
};
/// PJ_EINVAL when something is missing; a refusal that can be read is no failure.
pj_status_t ko_transport_read_allocate_response(std::span<const uint8_t> datagram, ko_allocate_response* out);

struct ko_ping_response {
    ko_transaction_id transaction_id = {};
    bool has_attributes = false;             ///< the answer to a plain ping has none
    std::optional<uint64_t> server_time_ms;  ///< since 1970
    ko_ping_payload payload = KO_PING_PAYLOAD_NONE;
    uint64_t payload_time = 0;  ///< as it was sent, with KO_PING_PAYLOAD_TIME
};
pj_status_t ko_transport_read_ping_response(std::span<const uint8_t> datagram, ko_ping_response* out);

// ---- between peers ----

// Their cookie is that of the relays' messages, or another one, the signature. A client changes over to it for good
// when its peer uses it: `uses_signature` is that switch.

bool is_peer_msg(std::span<const uint8_t> datagram);

size_t build_binding_request(const ko_transaction_id& id, bool uses_signature, std::span<const uint8_t> key,
                             std::span<uint8_t> out);
/// With the id of the request.
size_t build_binding_response(const ko_transaction_id& id, bool uses_signature, std::span<const uint8_t> key,
                              std::span<uint8_t> out);

struct ko_peer_message {
    ko_stun_type type = KO_STUN_PEER_REQUEST;
    ko_transaction_id transaction_id = {};
};
/// PJ_EBUG when the message is not protected with the key. Only one that is sets the switch.
pj_status_t ko_transport_read_peer_message(std::span<const uint8_t> datagram, std::span<const uint8_t> key,
                                           std::atomic<bool>* uses_signature, ko_peer_message* out);
