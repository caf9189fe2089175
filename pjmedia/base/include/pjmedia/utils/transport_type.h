#pragma once

/// How packets travel, and the names of it.

#include <cstdint>

enum transport_type : int32_t {
    TRANSPORT_TYPE_NONE = 0,
    TRANSPORT_TYPE_P2P = 1,
    TRANSPORT_TYPE_UDP_RELAY = 2,
    TRANSPORT_TYPE_TCP_RELAY = 3,
    TRANSPORT_TYPE_MIXED = 4,  ///< only as a combination of two types
};

/// "peer", "udp relay", "tcp relay" or "none".
const char* transport_type_short_name(int32_t type);

/// "UDP" for 0, "TCP" for 1, else "Undefined".
const char* transport_protocol_name(int32_t protocol);

/// One type for a call that sends and receives by these two: mixed when both are set and differ, else the first.
transport_type combine_transport_types(const transport_type* first, const transport_type* second);
