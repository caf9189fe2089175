/// Reads, prints and compares socket addresses.

#include <pj/sockaddr.h>

#include <arpa/inet.h>

#include <algorithm>
#include <cstring>

#include <pj/addr_resolv.h>
#include <pj/status.h>
#include <pj/string.h>

#include "sock_native.h"

namespace {

constexpr uint32_t ALL_BITS_SET = 0xFFFFFFFF;
constexpr size_t MAX_HOST_LENGTH = 127;
constexpr size_t MAX_IPV4_LENGTH = 15;

pj_sockaddr any_address(uint16_t family, uint16_t port)
{
    pj_sockaddr address;
    address.family = family;
    address.port = port;
    return address;
}

/// Digits of a value up to 65535; none are 0.
bool read_port(std::string_view digits, uint16_t* port)
{
    uint32_t value = 0;
    for (const char digit : digits) {
        if (digit < '0' || digit > '9')
            return false;
        value = value * 10 + static_cast<uint32_t>(digit - '0');
        if (value > 65535)
            return false;
    }
    *port = static_cast<uint16_t>(value);
    return true;
}

}  // namespace

// ---- texts of bare addresses ----

bool pj_inet_aton(std::string_view text, uint32_t* address)
{
    *address = ALL_BITS_SET;
    if (text.empty()) {
        pj_invalid_arg();
        return false;
    }
    if (text.size() > MAX_IPV4_LENGTH)
        return false;

    char buffer[MAX_IPV4_LENGTH + 1];
    return pj_text_to_native(text, buffer) && inet_pton(AF_INET, buffer, address) == 1 && *address != ALL_BITS_SET;
}

uint32_t pj_inet_addr(std::string_view text)
{
    uint32_t address;
    pj_inet_aton(text, &address);
    return address;
}

const char* pj_inet_ntoa(uint32_t address)
{
    static thread_local char buffer[MAX_IPV4_LENGTH + 1];
    return inet_ntop(AF_INET, &address, buffer, sizeof(buffer));
}

pj_status_t pj_inet_pton(int family, std::string_view text, void* address)
{
    if (!pj_is_ip_family(family))
        return pj_invalid_arg(PJ_EAFNOTSUP);
    if (text.empty() || !address)
        return pj_invalid_arg();

    if (family == PJ_AF_INET)
        std::memcpy(address, &ALL_BITS_SET, sizeof(ALL_BITS_SET));
    if (text.size() >= PJ_INET6_ADDRSTRLEN)
        return PJ_ENAMETOOLONG;

    char buffer[PJ_INET6_ADDRSTRLEN];
    const bool is_address =
        pj_text_to_native(text, buffer) && inet_pton(pj_family_to_native(family), buffer, address) == 1;
    return is_address ? PJ_SUCCESS : PJ_EUNKNOWN;
}

pj_status_t pj_inet_ntop(int family, const void* address, char* buffer, size_t size)
{
    if (!address || !buffer || size == 0)
        return pj_invalid_arg();

    buffer[0] = '\0';
    if (!pj_is_ip_family(family))
        return pj_invalid_arg(PJ_EAFNOTSUP);
    if (size < (family == PJ_AF_INET ? MAX_IPV4_LENGTH + 1 : PJ_INET6_ADDRSTRLEN))
        return PJ_ETOOSMALL;

    inet_ntop(pj_family_to_native(family), address, buffer, static_cast<socklen_t>(size));
    return PJ_SUCCESS;
}

// ---- accessors ----

const void* pj_sockaddr_get_addr(const pj_sockaddr* address)
{
    switch (address->family) {
        case PJ_AF_INET:
            return &address->ipv4;
        case PJ_AF_INET6:
            return address->ipv6;
        default:
            pj_invalid_arg();
            return nullptr;
    }
}

int pj_sockaddr_get_addr_len(const pj_sockaddr* address)
{
    switch (address->family) {
        case PJ_AF_INET:
            return sizeof(address->ipv4);
        case PJ_AF_INET6:
            return sizeof(address->ipv6);
        default:
            pj_invalid_arg();
            return 0;
    }
}

int pj_sockaddr_get_len(const pj_sockaddr* address)
{
    switch (address->family) {
        case PJ_AF_INET:
            return PJ_SOCKADDR_IN_SIZE;
        case PJ_AF_INET6:
            return PJ_SOCKADDR_IN6_SIZE;
        default:
            pj_invalid_arg();
            return 0;
    }
}

uint16_t pj_sockaddr_get_port(const pj_sockaddr* address)
{
    if (!pj_is_ip_family(address->family)) {
        pj_invalid_arg();
        return 65535;
    }
    return pj_ntohs(address->port);
}

pj_status_t pj_sockaddr_set_port(pj_sockaddr* address, uint16_t port)
{
    if (!pj_is_ip_family(address->family))
        return pj_invalid_arg();
    address->port = pj_htons(port);
    return PJ_SUCCESS;
}

bool pj_sockaddr_has_addr(const pj_sockaddr* address)
{
    const auto* bytes = static_cast<const uint8_t*>(pj_sockaddr_get_addr(address));
    return bytes && std::any_of(bytes, bytes + pj_sockaddr_get_addr_len(address), [](uint8_t byte) { return byte; });
}

int pj_sockaddr_cmp(const pj_sockaddr* a, const pj_sockaddr* b)
{
    if (a->family != b->family)
        return a->family < b->family ? -1 : 1;

    const void* bytes = pj_sockaddr_get_addr(a);
    if (!bytes)
        return 0;
    const int order = std::memcmp(bytes, pj_sockaddr_get_addr(b), static_cast<size_t>(pj_sockaddr_get_addr_len(a)));
    return order ? order : pj_ntohs(a->port) - pj_ntohs(b->port);
}

void pj_sockaddr_cp(pj_sockaddr* dst, const pj_sockaddr* src)
{
    if (!pj_is_ip_family(src->family)) {
        pj_invalid_arg();
        return;
    }
    *dst = *src;
}

void pj_sockaddr_copy_addr(pj_sockaddr* dst, const pj_sockaddr* src)
{
    if (dst->family != src->family || !pj_is_ip_family(src->family)) {
        pj_invalid_arg();
        return;
    }
    if (src->family == PJ_AF_INET)
        dst->ipv4 = src->ipv4;
    else
        std::copy(std::begin(src->ipv6), std::end(src->ipv6), dst->ipv6);
}

void pj_sockaddr_in_set_addr(pj_sockaddr* address, uint32_t value)
{
    address->ipv4 = pj_htonl(value);
}

void pj_sockaddr_in_set_port(pj_sockaddr* address, uint16_t port)
{
    address->port = pj_htons(port);
}

// ---- making and reading ----

pj_status_t pj_sockaddr_in_set_str_addr(pj_sockaddr* address, std::string_view text)
{
    if (!address)
        return pj_invalid_arg();

    *address = any_address(PJ_AF_INET, address->port);
    if (text.size() > MAX_HOST_LENGTH) {
        address->ipv4 = ALL_BITS_SET;
        return pj_invalid_arg();
    }
    if (text.empty() || pj_inet_aton(text, &address->ipv4))
        return PJ_SUCCESS;

    pj_addrinfo found;
    uint32_t count = 1;
    const pj_status_t status = pj_getaddrinfo(PJ_AF_INET, text, &count, &found);
    if (status == PJ_SUCCESS)
        address->ipv4 = found.address.ipv4;
    return status;
}

static pj_status_t set_str_addr_ipv6(pj_sockaddr* address, std::string_view text)
{
    *address = any_address(PJ_AF_INET6, address->port);
    if (text.empty() || pj_inet_pton(PJ_AF_INET6, text, address->ipv6) == PJ_SUCCESS)
        return PJ_SUCCESS;

    pj_addrinfo found;
    uint32_t count = 1;
    const pj_status_t status = pj_getaddrinfo(PJ_AF_INET6, text, &count, &found);
    if (status == PJ_SUCCESS) {
        pj_sockaddr_copy_addr(address, &found.address);
        address->scope_id = found.address.scope_id;
    }
    return status;
}

pj_status_t pj_sockaddr_set_str_addr(int family, pj_sockaddr* address, std::string_view text)
{
    if (!address)
        return pj_invalid_arg();
    switch (family) {
        case PJ_AF_INET:
            return pj_sockaddr_in_set_str_addr(address, text);
        case PJ_AF_INET6:
            return set_str_addr_ipv6(address, text);
        default:
            return pj_invalid_arg(PJ_EAFNOTSUP);
    }
}

pj_status_t pj_sockaddr_init(int family, pj_sockaddr* address, std::string_view text, uint16_t port)
{
    const pj_status_t status = pj_sockaddr_set_str_addr(family, address, text);
    if (address && pj_is_ip_family(family))
        address->port = pj_htons(port);
    return status;
}

pj_status_t pj_sockaddr_in_init(pj_sockaddr* address, std::string_view text, uint16_t port)
{
    return pj_sockaddr_init(PJ_AF_INET, address, text, port);
}

pj_status_t pj_sockaddr_parse2(int family, uint32_t options, std::string_view text, std::string_view* host,
                               uint16_t* port, int* parsed_family)
{
    const bool known_family = family == PJ_AF_UNSPEC || pj_is_ip_family(family);
    if (!known_family || options != 0 || !host || !port || !parsed_family)
        return pj_invalid_arg();

    const auto colons = std::count(text.begin(), text.end(), ':');
    if (family == PJ_AF_UNSPEC)
        family = colons < 2 ? PJ_AF_INET : PJ_AF_INET6;
    else if (family == PJ_AF_INET && colons > 1)
        return PJ_EINVAL;

    // What follows the host: nothing, or a colon and the port.
    std::string_view rest;
    if (family == PJ_AF_INET) {
        rest = text.substr(std::min(text.find(':'), text.size()));
        text.remove_suffix(rest.size());
    } else if (text.starts_with('[')) {
        const size_t end = text.find(']');
        if (end == text.npos)
            return PJ_EINVAL;
        rest = text.substr(end + 1);
        text = text.substr(1, end - 1);
    }

    uint16_t parsed_port = 0;
    if (!rest.empty() && (rest[0] != ':' || !read_port(rest.substr(1), &parsed_port)))
        return PJ_EINVAL;
    *host = text;
    *port = parsed_port;
    *parsed_family = family;
    return PJ_SUCCESS;
}

pj_status_t pj_sockaddr_parse(int family, uint32_t options, std::string_view text, pj_sockaddr* address)
{
    if (!address)
        return pj_invalid_arg();

    std::string_view host;
    uint16_t port;
    pj_status_t status = pj_sockaddr_parse2(family, options, text, &host, &port, &family);
    if (status != PJ_SUCCESS)
        return status;
    status = pj_sockaddr_init(family, address, host, port);
    if (status == PJ_SUCCESS || family != PJ_AF_INET6 || text.starts_with('['))
        return status;

    // Without brackets the last group may have been meant as the port.
    const size_t last_colon = text.rfind(':');
    if (last_colon == text.npos || !read_port(text.substr(last_colon + 1), &port))
        return status;
    return pj_sockaddr_init(family, address, text.substr(0, last_colon), port);
}

char* pj_sockaddr_print(const pj_sockaddr* address, char* buffer, size_t size, uint32_t flags)
{
    if (size == 0)
        return buffer;
    buffer[0] = '\0';
    const void* bytes = pj_sockaddr_get_addr(address);
    if (!bytes)
        return buffer;
    char text[PJ_INET6_ADDRSTRLEN];
    pj_inet_ntop(address->family, bytes, text, sizeof(text));

    const bool brackets = address->family == PJ_AF_INET6 && (flags & PJ_SOCKADDR_PRINT_BRACKETS);
    char port[sizeof(":65535")] = "";
    if (flags & PJ_SOCKADDR_PRINT_PORT)
        pj_ansi_snprintf(port, sizeof(port), ":%d", pj_sockaddr_get_port(address));
    pj_ansi_snprintf(buffer, size, "%s%s%s%s", brackets ? "[" : "", text, brackets ? "]" : "", port);
    return buffer;
}
