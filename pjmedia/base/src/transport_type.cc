/// Names and combines the ways that packets travel.

#include <pjmedia/utils/transport_type.h>

#include <pj/status.h>

// Maps numbers to fixed names, with a fallback for unknown ones, and merges two transport types
// into one.
const char* transport_type_short_name(int32_t type)
{
    switch (type) {
        case TRANSPORT_TYPE_P2P:
            return "peer";
        case TRANSPORT_TYPE_UDP_RELAY:
            return "udp relay";
        case TRANSPORT_TYPE_TCP_RELAY:
            return "tcp relay";
        default:
            return "none";
    }
}

const char* transport_protocol_name(int32_t protocol)
{
    switch (protocol) {
        case 0:
            return "UDP";
        case 1:
            return "TCP";
        default:
            return "Undefined";
    }
}

transport_type combine_transport_types(const transport_type* first, const transport_type* second)
{
    if (!first || !second) {
        pj_invalid_arg();
        return TRANSPORT_TYPE_NONE;
    }
    // The first type decides: without it the result is none, whatever the second says.
    if (*first == TRANSPORT_TYPE_NONE)
        return TRANSPORT_TYPE_NONE;
    if (*second != TRANSPORT_TYPE_NONE && *second != *first)
        return TRANSPORT_TYPE_MIXED;
    // Here the second is none or equals the first, so the first stands, provided that it lies
    // between peer and TCP relay.
    return *first >= TRANSPORT_TYPE_P2P && *first <= TRANSPORT_TYPE_TCP_RELAY ? *first : TRANSPORT_TYPE_NONE;
}
