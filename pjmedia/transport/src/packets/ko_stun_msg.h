#pragma once

/// The form of the messages to and from relays and peers: a header, then attributes. All numbers are in network order.
///
///     0      2        4        8                  20
///     | type | length | cookie | transaction id   | attributes ...
///
///     0      2        4
///     | type | length | value | padding to a multiple of 4 |
///
/// The length of a message counts what stands behind its header, that of an attribute only its value. The attribute
/// MESSAGE-INTEGRITY protects all that stands before it, with a length in the header that counts it already; so it is
/// always the last one.

#include <array>
#include <span>

#include <pj/sockaddr.h>
#include <pjmedia/utils/byte_cursor.h>
#include <pjmedia/utils/transport_type.h>

#include "transaction_id.h"

/// What a message is: its first two bytes.
enum ko_stun_type : uint16_t {
    KO_STUN_PEER_REQUEST = 0x0001,
    KO_STUN_ALLOCATE = 0x0003,  ///< lets the client in, and keeps it there
    KO_STUN_PEER_RESPONSE = 0x0101,
    KO_STUN_ALLOCATE_SUCCESS = 0x0103,
    KO_STUN_ALLOCATE_ERROR = 0x0113,
    KO_STUN_DEALLOCATE = 0x0800,  ///< has no answer
    KO_STUN_PING = 0x0801,
    KO_STUN_PING_RESPONSE = 0x0802,
    KO_STUN_PROBING_ALLOCATE = 0x0803,
    KO_STUN_SIZED_PING = 0x0804,  ///< asks for an answer of a certain size
    KO_STUN_SIZED_PING_RESPONSE = 0x0805,
};

enum ko_stun_cookie : uint32_t {
    KO_STUN_COOKIE = 0x2112A442,
    KO_STUN_SIGNATURE = 0x6B6C657A,  ///< only between peers
};

enum ko_stun_attr_type : uint16_t {
    KO_STUN_MESSAGE_INTEGRITY = 0x0008,
    KO_STUN_ERROR_CODE = 0x0009,
    KO_STUN_XOR_RELAYED_ADDRESS = 0x0016,
    KO_STUN_XOR_MAPPED_ADDRESS = 0x0020,
    KO_STUN_PRIORITY = 0x0021,
    KO_STUN_SUBSCRIPTION_TEXT = 0x0022,
    KO_STUN_RELAY_TOKEN = 0x4000,
    KO_STUN_SERVER_TIME = 0x4002,
    KO_STUN_REFLEXIVE_PAYLOAD = 0x4003,  ///< comes back as it went
    KO_STUN_PADDING = 0x4004,
    KO_STUN_RTP_PACKET = 0x4005,
    KO_STUN_RESPONSE_SIZE = 0x4007,
    KO_STUN_RX_SUBSCRIPTION = 0x4021,
    KO_STUN_SUBSCRIPTION = 0x4023,
    KO_STUN_CLIENT_STATS = 0x802B,
};

constexpr size_t KO_STUN_HEADER_SIZE = 20;
constexpr size_t KO_STUN_ATTR_HEADER_SIZE = 4;
constexpr size_t KO_STUN_INTEGRITY_SIZE = 24;  ///< of the whole attribute

// ---- writing ----
//
// The cursor's buffer holds this message alone. Each part is written whole, with padding of zeros, or not at all: false
// when it finds no room.

bool ko_stun_write_header(byte_cursor* message, ko_stun_type type, ko_stun_cookie cookie, const ko_transaction_id& id);
bool ko_stun_add_binary_attr(byte_cursor* message, ko_stun_attr_type type, std::span<const uint8_t> value);
bool add_stun_attr_uint16(byte_cursor* message, ko_stun_attr_type type, uint16_t value);
/// So many zeros.
bool ko_stun_add_padding_attr(byte_cursor* message, size_t length);
bool ko_stun_add_client_stats_attr(byte_cursor* message, transport_type type);
/// Also false for an address that is neither IPv4 nor IPv6.
bool ko_stun_add_xor_address_attr(byte_cursor* message, ko_stun_attr_type type, const pj_sockaddr& address);
size_t ko_stun_xor_address_attr_size(const pj_sockaddr& address);

/// Ends the message. Without a key it stays unprotected, and the address is left out.
bool ko_stun_add_xor_relayed_address_and_integrity(byte_cursor* message, const pj_sockaddr* relayed_address,
                                                   std::span<const uint8_t> key);

// ---- reading ----

/// False for anything that is too short for a header.
bool ko_stun_read_header(std::span<const uint8_t> datagram, ko_stun_type* type, ko_transaction_id* id);
/// 0 for anything that is too short.
uint32_t ko_stun_cookie_of(std::span<const uint8_t> datagram);
/// True for both cookies.
bool ko_stun_check_magic(std::span<const uint8_t> datagram);
/// Whether the message ends with the right MESSAGE-INTEGRITY. Nobody looks at a message that should have one before
/// this test.
bool ko_stun_check_message_integrity(std::span<const uint8_t> message, std::span<const uint8_t> key);

/// An attribute that a reader wants.
struct ko_stun_attr {
    ko_stun_attr_type type;
    std::span<const uint8_t> value = {};  ///< inside the message; empty when it has no such attribute
};
/// Fills the wanted attributes and skips all others. PJ_ETOOSMALL when one reaches beyond the end of the message.
pj_status_t ko_stun_read_attrs(std::span<const uint8_t> message, std::span<ko_stun_attr> wanted);
/// False when the value is no address.
bool ko_stun_read_xor_address(std::span<const uint8_t> value, const ko_transaction_id& id, pj_sockaddr* out);
