#pragma once

/// Socket addresses of peers and relays: their classes, and conversions between IPv4 and IPv6.
///
/// IPv4 and IPv6 work side by side: an IPv6 socket sees IPv4 peers as IPv4-mapped addresses (::ffff:a.b.c.d).

#include <pj/sockaddr.h>

// ---- classes ----
//
// Addresses of other families are in none.

/// Reachable only inside the machine or a network of its own, or behind a carrier's translator.
bool ko_sockaddr_is_private(const pj_sockaddr* address);
bool ko_sockaddr_is_link_local(const pj_sockaddr* address);
/// This machine itself, also as an IPv4-mapped address.
bool ko_sockaddr_is_loopback(const pj_sockaddr* address);
/// 0.0.0.0 or ::
bool ko_sockaddr_is_any(const pj_sockaddr* address);
bool ko_sockaddr_is_v4mapped(const pj_sockaddr* address);

/// Compares family and address; ports may differ.
bool ko_sockaddr_equal_addr(const pj_sockaddr* a, const pj_sockaddr* b);

int ko_sockaddr_get_family(const pj_sockaddr* address);
/// Host order. False for an address that is neither IPv4 nor IPv6.
bool ko_sockaddr_set_port(pj_sockaddr* address, uint16_t port);

// ---- raw fields of relays ----
//
// Address and port are in network order. When one of them is zero these return false and leave `out` alone.

bool ko_sockaddr_from_ipv4(pj_sockaddr* out, uint32_t address, uint16_t port);
bool ko_sockaddr_from_ipv6(pj_sockaddr* out, const uint8_t address[16], uint16_t port);

// ---- conversions ----
//
// They keep the port. An address that has no counterpart gives PJ_EIGNORED.

/// Makes `out` the counterpart of `in` in the family, or a copy when it has that family already.
pj_status_t ko_sockaddr_convert_family(int family, pj_sockaddr* out, const pj_sockaddr* in);
pj_status_t ko_sockaddr_v4_to_v4mapped(pj_sockaddr* out, const pj_sockaddr* in);
pj_status_t ko_sockaddr_v4mapped_to_v4(pj_sockaddr* out, const pj_sockaddr* in);
