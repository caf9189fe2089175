#pragma once

/// What the messaging service and its relays agree on with every client. Stand-ins: set them to those of the service in
/// use.

#include <cstdint>
#include <string_view>

/// Server of a user's address.
inline constexpr std::string_view KO_SERVICE_USER_DOMAIN = "user.example";
/// Server of a group's address: four characters.
inline constexpr std::string_view KO_SERVICE_GROUP_DOMAIN = "room";

/// The sequence that scrambles datagrams to relays: x becomes x * multiplier + addend. A parameter set can bring
/// others.
constexpr uint32_t KO_PAYLOAD_SCRAMBLER_MULTIPLIER = 1664525;
constexpr uint32_t KO_PAYLOAD_SCRAMBLER_ADDEND = 1013904223;
/// The same for the framing of TCP connections to relays.
constexpr uint32_t KO_TCP_HEADER_SCRAMBLER_MULTIPLIER = 1664525;
constexpr uint32_t KO_TCP_HEADER_SCRAMBLER_ADDEND = 1013904223;
