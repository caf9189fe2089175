#pragma once

/// Addresses of names, and of this machine.
///
/// Whatever resolves a name may block for seconds: never call it on a media thread.

#include <pj/sockaddr.h>

struct pj_addrinfo {
    char canon_name[128] = {};
    pj_sockaddr address;
};

/// Resolves a name. `count` is the room in `records` and becomes the number found, in the resolver's order.
/// PJ_AF_UNSPEC asks for both families.
pj_status_t pj_getaddrinfo(int family, std::string_view name, uint32_t* count, pj_addrinfo* records);

/// The machine's name, read once; empty when it cannot be read.
pj_str_t pj_gethostname();

/// The local address that packets to `destination` leave from. A destination that is no numeric address is resolved
/// when allowed; otherwise a public address takes its place. `destination_address` is optional.
pj_status_t pj_getipinterface(int family, std::string_view destination, pj_sockaddr* interface_address,
                              bool allow_resolution, pj_sockaddr* destination_address);
/// The local address that packets to the internet leave from.
pj_status_t pj_getdefaultipinterface(int family, pj_sockaddr* address);

/// The default interface address of each wanted family, IPv6 first. `count` is the room and becomes the number found.
pj_status_t pj_enum_ip_interface(int family, uint32_t* count, pj_sockaddr* addresses);
/// The same for one family.
pj_status_t pj_enum_ip_interface_default(int family, uint32_t* count, pj_sockaddr* addresses);

/// All addresses of one family, on whatever interfaces are up, loopback included. `count` is the room and becomes the
/// number found.
pj_status_t pj_enum_interface_addresses(int family, uint32_t* count, pj_sockaddr* addresses);
/// This machine has that address, however many interfaces there are.
bool pj_is_interface_address(pj_sockaddr address);

/// The best local address: that from which packets leave, else one of any interface, and loopback at last. Asks nobody.
pj_status_t pj_gethostip(int family, pj_sockaddr* address);
