#pragma once

/// Domains of the messaging service's addresses. Stand-ins: set them to those of the service in use.

#include <string_view>

/// Server of a user's address.
inline constexpr std::string_view KO_SERVICE_USER_DOMAIN = "user.example";
/// Server of a group's address: four characters.
inline constexpr std::string_view KO_SERVICE_GROUP_DOMAIN = "room";
