#pragma once

/// Where somebody is reached.

#include <array>
#include <compare>
#include <cstdint>

struct endpoint {
    int connection = 0;  ///< a TCP connection; 0: the address, over UDP
    bool is_ipv6 = false;
    std::array<uint8_t, 16> ip = {};  ///< of IPv4 the first four
    uint16_t port = 0;

    auto operator<=>(const endpoint&) const = default;
};
