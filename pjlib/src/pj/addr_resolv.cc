/// Asks the system for addresses of names and of this machine.

#include <pj/addr_resolv.h>

#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <span>

#include <pj/sock.h>
#include <pj/status.h>

#include "sock_native.h"

// ---- names ----

/// Copies what fits and is of a family that the system knows. Returns how many.
static uint32_t copy_results(const addrinfo* results, std::string_view name, uint32_t room, pj_addrinfo* records)
{
    // Counts only entries that are kept, so results of unknown families use up no room.
    uint32_t found = 0;
    for (const addrinfo* result = results; result && found < room; result = result->ai_next) {
        const pj_sockaddr address = pj_sockaddr_from_native(result->ai_addr, result->ai_addrlen);
        if (address.family == PJ_AF_UNSPEC)
            continue;
        pj_addrinfo& record = records[found++];
        // The assignment zeroes canon_name and the copy leaves its last byte alone, so the name
        // stays terminated. It is the name that was asked for, not one that the system returned.
        record = {.address = address};
        name.copy(record.canon_name, sizeof(record.canon_name) - 1);
    }
    return found;
}

pj_status_t pj_getaddrinfo(int family, std::string_view name, uint32_t* count, pj_addrinfo* records)
{
    const bool known_family = family == PJ_AF_UNSPEC || pj_is_ip_family(family);
    if (!known_family || name.empty() || !count || *count == 0 || !records)
        return pj_invalid_arg();

    char terminated[sizeof(records->canon_name)];
    // One byte must remain for the terminating zero that getaddrinfo() needs.
    if (name.size() >= sizeof(terminated))
        return PJ_ENAMETOOLONG;
    if (!pj_text_to_native(name, terminated))
        return PJ_ERESOLVE;

    addrinfo hints{};
    hints.ai_family = family == PJ_AF_UNSPEC ? AF_UNSPEC : pj_family_to_native(family);
    hints.ai_socktype = SOCK_RAW;  // one result for each address, not one for each protocol
    // No name has a colon, only IPv6 addresses: asking the network about a broken one would take seconds for nothing.
    if (name.find(':') != name.npos)
        hints.ai_flags = AI_NUMERICHOST;

    // The count is the room on entry and the number of filled records on return. It is zeroed
    // before the lookup, so that a failure leaves no stale value.
    const uint32_t room = *count;
    *count = 0;
    addrinfo* results = nullptr;
    if (getaddrinfo(terminated, nullptr, &hints, &results) != 0)
        return PJ_ERESOLVE;
    *count = copy_results(results, name, room, records);
    freeaddrinfo(results);
    // A lookup that succeeds but yields no address of a known family is a failure, too.
    return *count > 0 ? PJ_SUCCESS : PJ_ERESOLVE;
}

pj_str_t pj_gethostname()
{
    static char name[128];
    // Asked once, on the first call; a later change of the machine's name goes unnoticed. The
    // array starts zeroed and its last byte is never offered to the system, so even a name that
    // was cut ends properly. A failure gives an empty text.
    static const size_t length = gethostname(name, sizeof(name) - 1) == 0 ? std::strlen(name) : 0;
    return {name, static_cast<int64_t>(length)};
}

// ---- interfaces ----

/// An address on the internet, to ask the system for the route there.
static const char* public_address(int family)
{
    // Both are numeric, so using them needs no name lookup.
    return family == PJ_AF_INET ? "1.1.1.1" : "1::1";
}

/// The local address that packets to `remote` leave from.
static pj_status_t find_source(const pj_sockaddr& remote, pj_sockaddr* local)
{
    pj_sock_t sock;
    pj_status_t status = pj_sock_socket(remote.family, PJ_SOCK_DGRAM, 0, &sock);
    if (status != PJ_SUCCESS)
        return status;
    // Connecting a datagram socket sends nothing, but chooses the route.
    status = pj_sock_connect(sock, &remote, pj_sockaddr_get_len(&remote));
    int length;
    // A failed connect skips this step instead of returning, since the socket has to be closed
    // either way.
    if (status == PJ_SUCCESS)
        status = pj_sock_getsockname(sock, local, &length);
    pj_sock_close(sock);
    return status;
}

pj_status_t pj_getipinterface(int family, std::string_view destination, pj_sockaddr* interface_address,
                              bool allow_resolution, pj_sockaddr* destination_address)
{
    if (destination.empty() || !interface_address)
        return pj_invalid_arg();

    uint8_t bytes[16];
    // Only whether the text parses matters here; the bytes are dropped. Without permission to
    // resolve, a host name is not looked up, and the route to public_address() is used in its
    // place.
    const bool is_usable = allow_resolution || pj_inet_pton(family, destination, bytes) == PJ_SUCCESS;
    pj_sockaddr remote;
    pj_status_t status = pj_sockaddr_init(family, &remote, is_usable ? destination : public_address(family), 53);
    if (status == PJ_SUCCESS)
        status = find_source(remote, interface_address);
    if (status != PJ_SUCCESS)
        return status;

    if (!pj_sockaddr_has_addr(interface_address))
        return PJ_ENOTFOUND;
    // The address whose route was asked for, so it is the public one when that replaced the
    // destination.
    if (destination_address)
        *destination_address = remote;
    return PJ_SUCCESS;
}

pj_status_t pj_getdefaultipinterface(int family, pj_sockaddr* address)
{
    return pj_getipinterface(family, public_address(family), address, false, nullptr);
}

pj_status_t pj_enum_ip_interface(int family, uint32_t* count, pj_sockaddr* addresses)
{
    const bool known_family = family == PJ_AF_UNSPEC || pj_is_ip_family(family);
    if (!known_family || !count || *count == 0 || !addresses)
        return pj_invalid_arg();

    const uint32_t room = *count;
    *count = 0;
    // Gives at most one address per family, the source of its default route. IPv6 comes first:
    // with room for one and routes for both, IPv4 is left out.
    for (const int wanted : {PJ_AF_INET6, PJ_AF_INET}) {
        const bool is_wanted = family == PJ_AF_UNSPEC || family == wanted;
        // The address is written straight into the next free entry. After a failure the count
        // stays, so the next family uses the same entry.
        if (is_wanted && *count < room && pj_getdefaultipinterface(wanted, &addresses[*count]) == PJ_SUCCESS)
            ++*count;
    }
    return *count > 0 ? PJ_SUCCESS : PJ_ENOTFOUND;
}

pj_status_t pj_enum_ip_interface_default(int family, uint32_t* count, pj_sockaddr* addresses)
{
    if (!count || *count == 0 || !addresses)
        return pj_invalid_arg();

    // Clears the entries beyond the first as well, although only the first can be filled.
    std::fill_n(addresses, *count, pj_sockaddr{});
    const pj_status_t status = pj_getdefaultipinterface(family, &addresses[0]);
    *count = status == PJ_SUCCESS ? 1 : 0;
    return status;
}

pj_status_t pj_enum_interface_addresses(int family, uint32_t* count, pj_sockaddr* addresses)
{
    if (!pj_is_ip_family(family) || !count || *count == 0 || !addresses)
        return pj_invalid_arg();

    const uint32_t room = *count;
    *count = 0;
    ifaddrs* interfaces = nullptr;
    if (getifaddrs(&interfaces) != 0)
        return pj_status_from_os(errno);
    for (const ifaddrs* entry = interfaces; entry && *count < room; entry = entry->ifa_next) {
        // An interface may be listed without an address, so the null test comes before the family.
        // Loopback addresses are not left out, so callers must expect them.
        if (!entry->ifa_addr || entry->ifa_addr->sa_family != pj_family_to_native(family) ||
            !(entry->ifa_flags & IFF_UP))
            continue;
        const socklen_t length = family == PJ_AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6);
        addresses[(*count)++] = pj_sockaddr_from_native(entry->ifa_addr, length);
    }
    // The addresses were copied out, so the list can go, also when the loop stopped early for lack
    // of room.
    freeifaddrs(interfaces);
    return *count > 0 ? PJ_SUCCESS : PJ_ENOTFOUND;
}

bool pj_is_interface_address(pj_sockaddr address)
{
    // Tries to bind a socket to the address, which the system refuses when no interface has it.
    // Only that refusal gives false; any other failure counts as true.
    pj_sock_t sock;
    if (pj_sock_socket(address.family, PJ_SOCK_DGRAM, 0, &sock) != PJ_SUCCESS)
        return true;  // nobody knows
    // With port 0 the system picks a free one, so a port in use cannot spoil the test. `address`
    // is a copy, and the caller's port stays.
    pj_sockaddr_set_port(&address, 0);
    const pj_status_t status = pj_sock_bind(sock, &address, pj_sockaddr_get_len(&address));
    pj_sock_close(sock);
    return status != pj_status_from_os(EADDRNOTAVAIL);
}

// ---- the best local address ----

namespace {

/// How far packets from that address get: the more, the better.
int reach_of(const pj_sockaddr& address)
{
    enum { THIS_MACHINE, NEIGHBOURS, BEYOND };
    const bool is_ipv4 = address.family == PJ_AF_INET;
    const uint32_t value = pj_ntohl(address.ipv4);
    if (is_ipv4 ? value >> 24 == 127 : std::memcmp(address.ipv6, &in6addr_loopback, sizeof address.ipv6) == 0)
        return THIS_MACHINE;
    const bool is_link_local =
        is_ipv4 ? value >> 16 == 0xA9FE : address.ipv6[0] == 0xFE && (address.ipv6[1] & 0xC0) == 0x80;
    return is_link_local ? NEIGHBOURS : BEYOND;
}

}  // namespace

pj_status_t pj_gethostip(int family, pj_sockaddr* address)
{
    if (!address)
        return pj_invalid_arg();
    if (!pj_is_ip_family(family))
        return pj_invalid_arg(PJ_EAFNOTSUP);

    // The machine's own name may have more to tell, but without a network a name server takes 20 s not to answer.
    pj_sockaddr found[16];
    uint32_t count = std::size(found);
    if (pj_getdefaultipinterface(family, &found[0]) == PJ_SUCCESS)
        *address = found[0];
    else if (pj_enum_interface_addresses(family, &count, found) == PJ_SUCCESS)
        *address = *std::ranges::max_element(std::span(found, count), {}, reach_of);
    else
        return pj_sockaddr_init(family, address, family == PJ_AF_INET ? "127.0.0.1" : "::1", 0);
    // The address of the default route was read from a connected socket, so it carries that
    // socket's local port.
    address->port = 0;
    return PJ_SUCCESS;
}
