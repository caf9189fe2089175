#pragma once

/// What the messaging service and its relays agree on with every client. Stand-ins: set them to those of the service in
/// use.

#include <cstdint>
#include <string_view>

/// Server of a user's address.
inline constexpr std::string_view KO_SERVICE_USER_DOMAIN = "user.example";
/// Server of a group's address: four characters.
inline constexpr std::string_view KO_SERVICE_GROUP_DOMAIN = "room";

/// Names by which clients tell what they run on. Messages and rules use their indexes; 0 stands for all others.
inline constexpr std::string_view KO_CLIENT_PLATFORMS[12] = {
    "unknown",   "platform1", "platform2", "platform3", "platform4",  "platform5",
    "platform6", "platform7", "platform8", "platform9", "platform10", "platform11",
};

/// The sequence that scrambles datagrams to relays: x becomes x * multiplier + addend. Parameters can bring others.
constexpr uint32_t KO_PAYLOAD_SCRAMBLER_MULTIPLIER = 1664525;
constexpr uint32_t KO_PAYLOAD_SCRAMBLER_ADDEND = 1013904223;
/// The same for the framing of TCP connections to relays.
constexpr uint32_t KO_TCP_HEADER_SCRAMBLER_MULTIPLIER = 1664525;
constexpr uint32_t KO_TCP_HEADER_SCRAMBLER_ADDEND = 1013904223;
