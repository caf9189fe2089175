#pragma once

/// Socket addresses and texts as the platform's calls take them. The layouts of the addresses agree; only the number of
/// the IPv6 family differs.

#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstring>

#include <pj/sockaddr.h>

/// Large enough for both families.
using pj_native_sockaddr = sockaddr_in6;
static_assert(sizeof(pj_native_sockaddr) == sizeof(pj_sockaddr));

/// No family of the platform for anything but IPv4 and IPv6: its calls then fail.
inline int pj_family_to_native(int family)
{
    switch (family) {
        case PJ_AF_INET:
            return AF_INET;
        case PJ_AF_INET6:
            return AF_INET6;
        default:
            return 0xFFFF;
    }
}

inline pj_native_sockaddr pj_sockaddr_to_native(const pj_sockaddr& address)
{
    auto native = std::bit_cast<pj_native_sockaddr>(address);
    native.sin6_family = static_cast<sa_family_t>(pj_family_to_native(address.family));
    return native;
}

/// Gives an empty address when there is none, or one of another family.
inline pj_sockaddr pj_sockaddr_from_native(const void* native, socklen_t length)
{
    pj_sockaddr address;
    std::memcpy(static_cast<void*>(&address), native, std::min<size_t>(length, sizeof(address)));
    switch (address.family) {
        case AF_INET:
            address.family = PJ_AF_INET;
            return address;
        case AF_INET6:
            address.family = PJ_AF_INET6;
            return address;
        default:
            return {};
    }
}

/// Copies a text and terminates it; the buffer has room for that. False when there is a zero byte in the text: the
/// platform would take its beginning for the whole.
inline bool pj_text_to_native(std::string_view text, char* buffer)
{
    buffer[text.copy(buffer, text.size())] = '\0';
    return text.find('\0') == text.npos;
}
