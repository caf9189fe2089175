/// Classes of addresses, and how relay addresses are packed.

#include <ko/net.h>

#include <algorithm>
#include <cstring>

#include <pj/log.h>
#include <pj/status.h>

namespace {

// Sorts socket addresses into classes by their leading bits, builds them from the raw fields of
// relays, and converts between IPv4 and IPv4-mapped IPv6. The range tests work in host order,
// while the address and port fields stay in network order, so that building and converting copy
// them unchanged. Nothing is kept between calls. The conversion by family chooses one of the two
// direct conversions, which test their input first and write the result last.
constexpr char SENDER[] = "ko_net";

// The prefix ::ffff:0:0/96; the IPv4 address fills the remaining 4 of the 16 bytes.
constexpr uint8_t V4MAPPED_PREFIX[12] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};

struct ipv4_range {
    uint32_t first;
    int prefix_bits;

    bool holds(const pj_sockaddr* address) const
    {
        return (pj_ntohl(address->ipv4) ^ first) >> (32 - prefix_bits) == 0;
    }
};

constexpr ipv4_range LINK_LOCAL_RANGE = {0xA9FE0000, 16};  // 169.254.0.0
constexpr ipv4_range LOOPBACK_RANGE = {0x7F000000, 8};     // 127.0.0.0
// IPv4 link-local addresses are not in this list; they have a test of their own.
constexpr ipv4_range PRIVATE_RANGES[] = {
    LOOPBACK_RANGE,   {0x0A000000, 8},  // 10.0.0.0
    {0x64400000, 10},                   // 100.64.0.0
    {0xAC100000, 12},                   // 172.16.0.0
    {0xC0A80000, 16},                   // 192.168.0.0
};

// Callers test for PJ_AF_INET6 first, as the bytes mean something else in other families.
bool starts_with(const pj_sockaddr* address, const uint8_t* prefix, size_t size)
{
    return std::memcmp(address->ipv6, prefix, size) == 0;
}

}  // namespace

// ---- classes ----

bool ko_sockaddr_is_private(const pj_sockaddr* address)
{
    if (address->family == PJ_AF_INET)
        return std::any_of(std::begin(PRIVATE_RANGES), std::end(PRIVATE_RANGES),
                           [&](const ipv4_range& range) { return range.holds(address); });
    // fe80 and six zero bytes, so this matches fe80::/64, which is narrower than the range of
    // ko_sockaddr_is_link_local().
    constexpr uint8_t ONLY_LINK[8] = {0xFE, 0x80};
    // The mask drops the lowest bit of the first byte, so fc and fd both match: the unique local
    // range fc00::/7.
    return address->family == PJ_AF_INET6 &&
           ((address->ipv6[0] & 0xFE) == 0xFC || starts_with(address, ONLY_LINK, sizeof(ONLY_LINK)));
}

bool ko_sockaddr_is_link_local(const pj_sockaddr* address)
{
    if (address->family == PJ_AF_INET)
        return LINK_LOCAL_RANGE.holds(address);
    // fe80::/10: only the top two bits of the second byte count, so it may be 0x80 to 0xBF.
    return address->family == PJ_AF_INET6 && address->ipv6[0] == 0xFE && (address->ipv6[1] & 0xC0) == 0x80;
}

bool ko_sockaddr_is_loopback(const pj_sockaddr* address)
{
    if (address->family == PJ_AF_INET)
        return LOOPBACK_RANGE.holds(address);
    constexpr uint8_t SELF[16] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
    constexpr size_t FIRST_IPV4_BYTE = sizeof(V4MAPPED_PREFIX);
    return address->family == PJ_AF_INET6 &&
           (starts_with(address, SELF, sizeof(SELF)) ||
            (ko_sockaddr_is_v4mapped(address) && address->ipv6[FIRST_IPV4_BYTE] == 127));
}

bool ko_sockaddr_is_any(const pj_sockaddr* address)
{
    return pj_is_ip_family(address->family) && !pj_sockaddr_has_addr(address);
}

bool ko_sockaddr_is_v4mapped(const pj_sockaddr* address)
{
    return address->family == PJ_AF_INET6 && starts_with(address, V4MAPPED_PREFIX, sizeof(V4MAPPED_PREFIX));
}

bool ko_sockaddr_equal_addr(const pj_sockaddr* a, const pj_sockaddr* b)
{
    // The copy takes over b's port, so a difference in ports can't affect the full comparison.
    pj_sockaddr same_port = *a;
    same_port.port = b->port;
    return pj_sockaddr_cmp(&same_port, b) == 0;
}

int ko_sockaddr_get_family(const pj_sockaddr* address)
{
    return address->family;
}

bool ko_sockaddr_set_port(pj_sockaddr* address, uint16_t port)
{
    return pj_is_ip_family(address->family) && pj_sockaddr_set_port(address, port) == PJ_SUCCESS;
}

// ---- raw fields of relays ----

bool ko_sockaddr_from_ipv4(pj_sockaddr* out, uint32_t address, uint16_t port)
{
    if (address == 0 || port == 0)
        return false;
    *out = {};
    out->family = PJ_AF_INET;
    // Stored as it comes, in network order; ko_sockaddr_set_port() takes host order instead.
    out->port = port;
    out->ipv4 = address;
    return true;
}

bool ko_sockaddr_from_ipv6(pj_sockaddr* out, const uint8_t address[16], uint16_t port)
{
    const bool has_address = std::any_of(address, address + 16, [](uint8_t byte) { return byte != 0; });
    if (!has_address || port == 0)
        return false;
    *out = {};
    out->family = PJ_AF_INET6;
    out->port = port;
    std::memcpy(out->ipv6, address, sizeof(out->ipv6));
    return true;
}

// ---- conversions ----

pj_status_t ko_sockaddr_v4_to_v4mapped(pj_sockaddr* out, const pj_sockaddr* in)
{
    if (!out || !in)
        return pj_invalid_arg();
    if (in->family != PJ_AF_INET) {
        PJ_LOG(2, SENDER, "src addr is not an ipv4 address");
        return PJ_EIGNORED;
    }

    // Built aside and copied at the end, so `out` may be the same object as `in`.
    pj_sockaddr mapped;
    mapped.family = PJ_AF_INET6;
    mapped.port = in->port;
    std::memcpy(mapped.ipv6, V4MAPPED_PREFIX, sizeof(V4MAPPED_PREFIX));
    std::memcpy(mapped.ipv6 + sizeof(V4MAPPED_PREFIX), &in->ipv4, sizeof(in->ipv4));
    *out = mapped;
    return PJ_SUCCESS;
}

pj_status_t ko_sockaddr_v4mapped_to_v4(pj_sockaddr* out, const pj_sockaddr* in)
{
    if (!out || !in)
        return pj_invalid_arg();
    if (in->family != PJ_AF_INET6) {
        PJ_LOG(2, SENDER, "src addr is not an ipv6 address");
        return PJ_EIGNORED;
    }
    if (!ko_sockaddr_is_v4mapped(in)) {
        char text[PJ_SOCKADDR_STRLEN];
        PJ_LOG(2, SENDER, "src addr is not an ipv4-mapped ipv6 address: %s",
               pj_sockaddr_print(in, text, sizeof(text), PJ_SOCKADDR_PRINT_PORT | PJ_SOCKADDR_PRINT_BRACKETS));
        return PJ_EIGNORED;
    }

    // Built aside for the same reason as in the opposite conversion.
    pj_sockaddr plain;
    plain.family = PJ_AF_INET;
    plain.port = in->port;
    std::memcpy(&plain.ipv4, in->ipv6 + sizeof(V4MAPPED_PREFIX), sizeof(plain.ipv4));
    *out = plain;
    return PJ_SUCCESS;
}

pj_status_t ko_sockaddr_convert_family(int family, pj_sockaddr* out, const pj_sockaddr* in)
{
    if (!out || !in)
        return pj_invalid_arg();

    const int from = in->family;
    // Stays for pairs that no branch below handles, such as a family that is neither IPv4 nor
    // IPv6.
    pj_status_t status = PJ_EINVAL;
    if (from == PJ_AF_INET && family == PJ_AF_INET6) {
        status = ko_sockaddr_v4_to_v4mapped(out, in);
    } else if (from == PJ_AF_INET6 && family == PJ_AF_INET) {
        status = ko_sockaddr_v4mapped_to_v4(out, in);
    } else if (from == family && pj_is_ip_family(family)) {
        *out = *in;
        status = PJ_SUCCESS;
    }
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "failed to convert addr from %d to %d due to %d", from, family, status);
    return status;
}
