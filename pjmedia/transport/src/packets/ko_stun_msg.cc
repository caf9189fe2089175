/// Writes and reads the parts of messages to and from relays and peers.

#include "ko_stun_msg.h"

#include <algorithm>
#include <cstring>
#include <functional>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjlib-util/hmac_sha1.h>

namespace {

constexpr char SENDER[] = "ko_stun_msg.cc";

constexpr size_t LENGTH_AT = 2;
constexpr size_t COOKIE_AT = 4;
constexpr size_t ID_AT = 8;
using id_bytes = std::span<const uint8_t, std::tuple_size_v<ko_transaction_id>>;

size_t padded(size_t length)
{
    return (length + 3) & ~size_t{3};
}

/// Adds an attribute whose value is all 0. Returns the place of the value, or none.
uint8_t* add_attr(byte_cursor* message, ko_stun_attr_type type, size_t length)
{
    const size_t size = KO_STUN_ATTR_HEADER_SIZE + padded(length);
    uint8_t* attr = byte_cursor_ptr(message);
    if (length > UINT16_MAX || byte_cursor_skip(message, size) != PJ_SUCCESS)
        return nullptr;
    std::memset(attr, 0, size);
    write_be16(attr, type);
    write_be16(attr + 2, static_cast<uint16_t>(length));
    return attr + KO_STUN_ATTR_HEADER_SIZE;
}

// ---- addresses ----

// The value of an address: 0, family, port, address.
constexpr size_t FAMILY_AT = 1;
constexpr size_t PORT_AT = 2;
constexpr size_t ADDRESS_AT = 4;
constexpr uint8_t FAMILY_IPV4 = 1;
constexpr uint8_t FAMILY_IPV6 = 2;
constexpr size_t IPV4_SIZE = 4;
constexpr size_t IPV6_SIZE = 16;

/// Port and address travel XORed with this, since some routers change every address of theirs that they find in a
/// packet. Groups of four bytes of the id come in reverse: so relays have it.
std::array<uint8_t, IPV6_SIZE> address_mask(id_bytes id)
{
    std::array<uint8_t, IPV6_SIZE> mask;
    write_be32(mask.data(), KO_STUN_COOKIE);
    for (size_t at = 0; at < id.size(); at += 4)
        std::ranges::reverse_copy(id.subspan(at, 4), &mask[4 + at]);
    return mask;
}

void copy_masked(const uint8_t* from, std::span<const uint8_t> mask, uint8_t* to)
{
    std::transform(mask.begin(), mask.end(), from, to, std::bit_xor());
}

// ---- protection ----

void make_digest(std::span<const uint8_t> message, std::span<const uint8_t> key, uint8_t* digest)
{
    pj_hmac_sha1(message.data(), message.size(), key.data(), key.size(), digest);
}

pj_str_t text_of_digest(const uint8_t* digest)
{
    return pj_str_of({reinterpret_cast<const char*>(digest), PJ_SHA1_DIGEST_SIZE});
}

void set_length(byte_cursor* message)
{
    write_be16(message->base + LENGTH_AT, static_cast<uint16_t>(message->position - KO_STUN_HEADER_SIZE));
}

/// Over all that the message holds by now.
bool add_stun_attr_message_integrity_s(byte_cursor* message, std::span<const uint8_t> key)
{
    const std::span<const uint8_t> protected_part(message->base, message->position);
    uint8_t* digest = add_attr(message, KO_STUN_MESSAGE_INTEGRITY, PJ_SHA1_DIGEST_SIZE);
    if (!digest)
        return false;
    set_length(message);
    make_digest(protected_part, key, digest);
    return true;
}

}  // namespace

// ---- writing ----

bool ko_stun_write_header(byte_cursor* message, ko_stun_type type, ko_stun_cookie cookie, const ko_transaction_id& id)
{
    uint8_t* header = byte_cursor_ptr(message);
    if (byte_cursor_skip(message, KO_STUN_HEADER_SIZE) != PJ_SUCCESS)
        return false;
    write_be16(header, type);
    write_be16(header + LENGTH_AT, 0);
    write_be32(header + COOKIE_AT, cookie);
    std::ranges::copy(id, header + ID_AT);
    return true;
}

bool ko_stun_add_binary_attr(byte_cursor* message, ko_stun_attr_type type, std::span<const uint8_t> value)
{
    uint8_t* out = add_attr(message, type, value.size());
    if (out)
        std::ranges::copy(value, out);
    return out;
}

bool add_stun_attr_uint16(byte_cursor* message, ko_stun_attr_type type, uint16_t value)
{
    uint8_t* out = add_attr(message, type, sizeof value);
    if (out)
        write_be16(out, value);
    return out;
}

bool ko_stun_add_padding_attr(byte_cursor* message, size_t length)
{
    return add_attr(message, KO_STUN_PADDING, length);
}

bool ko_stun_add_client_stats_attr(byte_cursor* message, transport_type type)
{
    const uint8_t value[4] = {static_cast<uint8_t>(type)};
    return ko_stun_add_binary_attr(message, KO_STUN_CLIENT_STATS, value);
}

size_t ko_stun_xor_address_attr_size(const pj_sockaddr& address)
{
    return KO_STUN_ATTR_HEADER_SIZE + ADDRESS_AT + (address.family == PJ_AF_INET ? IPV4_SIZE : IPV6_SIZE);
}

bool ko_stun_add_xor_address_attr(byte_cursor* message, ko_stun_attr_type type, const pj_sockaddr& address)
{
    if (!pj_is_ip_family(address.family))
        return false;
    const auto mask = address_mask(id_bytes(message->base + ID_AT, id_bytes::extent));
    const bool is_ipv4 = address.family == PJ_AF_INET;
    const std::span address_bits = std::span(mask).first(is_ipv4 ? IPV4_SIZE : IPV6_SIZE);
    uint8_t* out = add_attr(message, type, ADDRESS_AT + address_bits.size());
    if (!out)
        return false;
    out[FAMILY_AT] = is_ipv4 ? FAMILY_IPV4 : FAMILY_IPV6;
    write_be16(out + PORT_AT, pj_ntohs(address.port) ^ read_be16(mask.data()));
    copy_masked(static_cast<const uint8_t*>(pj_sockaddr_get_addr(&address)), address_bits, out + ADDRESS_AT);
    return true;
}

bool ko_stun_add_xor_relayed_address_and_integrity(byte_cursor* message, const pj_sockaddr* relayed_address,
                                                   std::span<const uint8_t> key)
{
    if (key.empty()) {
        set_length(message);
        return true;
    }
    if (relayed_address && !ko_stun_add_xor_address_attr(message, KO_STUN_XOR_RELAYED_ADDRESS, *relayed_address)) {
        PJ_LOG(1, SENDER, "failed to add xor-relayed-address.");
        return false;
    }
    if (!add_stun_attr_message_integrity_s(message, key)) {
        PJ_LOG(1, SENDER, "failed to add message-integrity.");
        return false;
    }
    return true;
}

// ---- reading ----

bool ko_stun_read_header(std::span<const uint8_t> datagram, ko_stun_type* type, ko_transaction_id* id)
{
    if (datagram.size() < KO_STUN_HEADER_SIZE)
        return false;
    *type = static_cast<ko_stun_type>(read_be16(datagram.data()));
    std::ranges::copy(datagram.subspan(ID_AT, id->size()), id->begin());
    return true;
}

uint32_t ko_stun_cookie_of(std::span<const uint8_t> datagram)
{
    return datagram.size() < KO_STUN_HEADER_SIZE ? 0 : read_be32(&datagram[COOKIE_AT]);
}

bool ko_stun_check_magic(std::span<const uint8_t> datagram)
{
    const uint32_t cookie = ko_stun_cookie_of(datagram);
    return cookie == KO_STUN_COOKIE || cookie == KO_STUN_SIGNATURE;
}

bool ko_stun_check_message_integrity(std::span<const uint8_t> message, std::span<const uint8_t> key)
{
    if (key.empty() || message.size() < KO_STUN_HEADER_SIZE + KO_STUN_INTEGRITY_SIZE)
        return false;
    uint8_t digest[PJ_SHA1_DIGEST_SIZE];
    make_digest(message.first(message.size() - KO_STUN_INTEGRITY_SIZE), key, digest);
    const pj_str_t expected = text_of_digest(digest);
    const pj_str_t found = text_of_digest(message.last(PJ_SHA1_DIGEST_SIZE).data());
    return pj_strcmp_constant_time(&expected, &found) == 0;
}

pj_status_t ko_stun_read_attrs(std::span<const uint8_t> message, std::span<ko_stun_attr> wanted)
{
    if (message.size() < KO_STUN_HEADER_SIZE)
        return PJ_ETOOSMALL;
    for (auto rest = message.subspan(KO_STUN_HEADER_SIZE); !rest.empty();) {
        if (rest.size() < KO_STUN_ATTR_HEADER_SIZE)
            return PJ_ETOOSMALL;
        const uint16_t type = read_be16(&rest[0]);
        const size_t length = read_be16(&rest[2]);
        const size_t size = KO_STUN_ATTR_HEADER_SIZE + padded(length);
        if (rest.size() < size) {
            PJ_LOG(1, SENDER, "Error reading stun attribute (%04x), %zu bytes.", type, length);
            return PJ_ETOOSMALL;
        }
        const auto attr = std::ranges::find(wanted, type, &ko_stun_attr::type);
        if (attr != wanted.end())
            attr->value = rest.subspan(KO_STUN_ATTR_HEADER_SIZE, length);
        else
            PJ_LOG(4, SENDER, "Received unexpected attribute (%04x) %zu bytes, ignored.", type, length);
        rest = rest.subspan(size);
    }
    return PJ_SUCCESS;
}

bool ko_stun_read_xor_address(std::span<const uint8_t> value, const ko_transaction_id& id, pj_sockaddr* out)
{
    if (value.size() <= FAMILY_AT)
        return false;
    const bool is_ipv4 = value[FAMILY_AT] == FAMILY_IPV4;
    const size_t address_size = is_ipv4 ? IPV4_SIZE : IPV6_SIZE;
    if ((!is_ipv4 && value[FAMILY_AT] != FAMILY_IPV6) || value.size() != ADDRESS_AT + address_size)
        return false;
    const auto mask = address_mask(id);
    *out = {};
    out->family = is_ipv4 ? PJ_AF_INET : PJ_AF_INET6;
    out->port = pj_htons(read_be16(&value[PORT_AT]) ^ read_be16(mask.data()));
    copy_masked(&value[ADDRESS_AT], std::span(mask).first(address_size),
                is_ipv4 ? reinterpret_cast<uint8_t*>(&out->ipv4) : out->ipv6);
    return true;
}
