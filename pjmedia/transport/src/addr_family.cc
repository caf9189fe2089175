/// Chooses between the address families of the network.

#include <pj/addr_resolv.h>
#include <pj/status.h>
#include <pjmedia/transport_p2p.h>

uint16_t ko_other_addr_family(uint16_t family)
{
    return family == PJ_AF_INET ? PJ_AF_INET6 : PJ_AF_INET;
}

bool ko_addr_family_is_available(uint16_t family)
{
    pj_sockaddr address;
    return pj_getdefaultipinterface(family, &address) == PJ_SUCCESS;
}

uint16_t ko_addr_family_for_ip_version(int32_t ip_version, const pj_sockaddr& own_address)
{
    uint16_t family = PJ_AF_INET;
    if (ip_version == kIPv6Preferred || (ip_version == kIPVersionOfAddress && own_address.family == PJ_AF_INET6))
        family = PJ_AF_INET6;
    const uint16_t other = ko_other_addr_family(family);
    // The wanted family gives way only when it has no default interface and the other one has.
    // With neither available the wanted one comes back: if IPv6 is preferred and only IPv4 is up,
    // the result is PJ_AF_INET.
    return !ko_addr_family_is_available(family) && ko_addr_family_is_available(other) ? other : family;
}
