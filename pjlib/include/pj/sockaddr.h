#pragma once

/// Socket addresses of IPv4 and IPv6: the record, its texts and its accessors. See addr_resolv.h for names and for the
/// addresses of this machine.

#include <bit>

#include <pj/types.h>

/// Address families. The numbers are the system's own: they go into messages and statistics, whatever the platform's.
enum pj_address_family : uint16_t {
    PJ_AF_UNSPEC = 0,
    PJ_AF_INET = 2,
    PJ_AF_INET6 = 23,
};

/// IPv4 or IPv6: only these have addresses.
constexpr bool pj_is_ip_family(int family)
{
    return family == PJ_AF_INET || family == PJ_AF_INET6;
}

/// An IPv4 or IPv6 address with its port. What a family does not use stays 0.
struct pj_sockaddr {
    uint16_t family = PJ_AF_UNSPEC;
    uint16_t port = 0;  ///< network order
    uint32_t ipv4 = 0;  ///< network order. IPv6: the platform's flow information
    uint8_t ipv6[16] = {};
    uint32_t scope_id = 0;  ///< IPv6: interface of a link-local address, host order
};
static_assert(sizeof(pj_sockaddr) == 28);

/// Lengths of the two forms, as the socket operations take them.
constexpr int PJ_SOCKADDR_IN_SIZE = 16;
constexpr int PJ_SOCKADDR_IN6_SIZE = 28;

/// Room for the text of any address, and of any address with brackets and port. Both count the terminator.
constexpr size_t PJ_INET6_ADDRSTRLEN = 46;
constexpr size_t PJ_SOCKADDR_STRLEN = PJ_INET6_ADDRSTRLEN + std::string_view("[]:65535").size();

// ---- byte order ----

constexpr uint16_t pj_htons(uint16_t value)
{
    return std::endian::native == std::endian::big ? value : __builtin_bswap16(value);
}
constexpr uint32_t pj_htonl(uint32_t value)
{
    return std::endian::native == std::endian::big ? value : __builtin_bswap32(value);
}
constexpr uint16_t pj_ntohs(uint16_t value)
{
    return pj_htons(value);
}
constexpr uint32_t pj_ntohl(uint32_t value)
{
    return pj_htonl(value);
}

// ---- texts of bare addresses ----

/// Reads "a.b.c.d" into network order. False, with all bits set, for anything else and for 255.255.255.255.
bool pj_inet_aton(std::string_view text, uint32_t* address);
/// The same as a value: all bits set when the text is no address.
uint32_t pj_inet_addr(std::string_view text);
/// The text stays valid until the thread's next call.
const char* pj_inet_ntoa(uint32_t address);

/// Reads an address of the family into 4 or 16 bytes.
pj_status_t pj_inet_pton(int family, std::string_view text, void* address);
/// Needs 16 bytes of room for IPv4 and 46 for IPv6, however short the text: PJ_ETOOSMALL.
pj_status_t pj_inet_ntop(int family, const void* address, char* buffer, size_t size);

// ---- accessors ----
//
// An address that is neither IPv4 nor IPv6 is a failed check.

/// The 4 or 16 bytes of the address itself, or none.
const void* pj_sockaddr_get_addr(const pj_sockaddr* address);
int pj_sockaddr_get_addr_len(const pj_sockaddr* address);
/// PJ_SOCKADDR_IN_SIZE, PJ_SOCKADDR_IN6_SIZE or 0.
int pj_sockaddr_get_len(const pj_sockaddr* address);
/// Host order; 65535 for other families.
uint16_t pj_sockaddr_get_port(const pj_sockaddr* address);
pj_status_t pj_sockaddr_set_port(pj_sockaddr* address, uint16_t port);
/// True when the address is not all zero.
bool pj_sockaddr_has_addr(const pj_sockaddr* address);

/// Orders by family, then address, then port.
int pj_sockaddr_cmp(const pj_sockaddr* a, const pj_sockaddr* b);
void pj_sockaddr_cp(pj_sockaddr* dst, const pj_sockaddr* src);
/// Copies the address without the port, between addresses of one family.
void pj_sockaddr_copy_addr(pj_sockaddr* dst, const pj_sockaddr* src);

/// IPv4 setters. Both values are in host order.
void pj_sockaddr_in_set_addr(pj_sockaddr* address, uint32_t value);
void pj_sockaddr_in_set_port(pj_sockaddr* address, uint16_t port);

// ---- making and reading ----
//
// A text that is no numeric address is resolved as a name, which may block for seconds. An empty one is the
// any-address.

pj_status_t pj_sockaddr_init(int family, pj_sockaddr* address, std::string_view text, uint16_t port);
pj_status_t pj_sockaddr_in_init(pj_sockaddr* address, std::string_view text, uint16_t port);
/// Sets the family and the address, and leaves the port.
pj_status_t pj_sockaddr_set_str_addr(int family, pj_sockaddr* address, std::string_view text);
pj_status_t pj_sockaddr_in_set_str_addr(pj_sockaddr* address, std::string_view text);

/// Reads "HOST", "HOST:PORT" or "[IPV6]:PORT". With PJ_AF_UNSPEC the text tells the family. `options` is 0.
pj_status_t pj_sockaddr_parse(int family, uint32_t options, std::string_view text, pj_sockaddr* address);
/// The same without making an address of it: `host` points into the text.
pj_status_t pj_sockaddr_parse2(int family, uint32_t options, std::string_view text, std::string_view* host,
                               uint16_t* port, int* parsed_family);

enum pj_sockaddr_print_flag : uint32_t {
    PJ_SOCKADDR_PRINT_PORT = 1,
    PJ_SOCKADDR_PRINT_BRACKETS = 2,  ///< around IPv6 addresses
};

/// Writes the address and returns the buffer; PJ_SOCKADDR_STRLEN bytes hold any. An address that has no text leaves it
/// empty.
char* pj_sockaddr_print(const pj_sockaddr* address, char* buffer, size_t size, uint32_t flags);
