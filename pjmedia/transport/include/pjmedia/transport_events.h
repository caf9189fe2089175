#pragma once

/// What the network transport tells the call engine. A row of the table gives an event its number and the type of its
/// record; sender and reader take the type from there.

#include <cstddef>
#include <cstdint>
#include <type_traits>

struct ko_candidate;
struct pjmedia_event_initial_bandwidth;
struct transport_p2p;
struct transport_relay_latency_info;

struct ko_rtcp_received {
    uint32_t flags = 0;  ///< what it holds, by pjmedia_get_rtcp_flags()
    uint32_t ssrc = 0;   ///< of its sender
};

/// A peer's packets now come through the relay in use, or through it no longer.
struct transport_peer_path {
    uint32_t ssrc = 0;
    bool is_through_relay = false;
};

enum alt_network_result : int32_t {
    kDefaultNetworkIsGood = 0,
    kSwitchToAltNetwork = 1,
    kCellularLimitReached = 2,
    kDefaultNetworkIsBack = 3,  ///< the next event tells what follows
};

enum transport_p2p_event : int32_t {
#define KO_TRANSPORT_EVENT(number, name, record) name = number,
#include <pjmedia/transport_events.def>
#undef KO_TRANSPORT_EVENT
};

template <transport_p2p_event EVENT>
struct transport_event;
#define KO_TRANSPORT_EVENT(number, name, record_type) \
    template <>                                       \
    struct transport_event<name> {                    \
        using record = record_type;                   \
    };
#include <pjmedia/transport_events.def>
#undef KO_TRANSPORT_EVENT

template <transport_p2p_event EVENT>
using transport_event_record = typename transport_event<EVENT>::record;

/// On a thread of the transport's own and without a lock. False: not now, since somebody waits for that thread. What is
/// told only once then comes again when the transport goes on.
using transport_p2p_callback = bool (*)(transport_p2p_event event, const void* data, void* user_data);

/// What the callback got with an event of this kind.
template <transport_p2p_event EVENT>
const transport_event_record<EVENT>& transport_event_data(const void* data)
{
    return *static_cast<const transport_event_record<EVENT>*>(data);
}

// ---- sending ----

constexpr size_t KO_TRANSPORT_EVENT_SIZE = 64;  ///< of the longest record

/// Use the two below: they know the record.
void transport_post_event_bytes(transport_p2p* transport, transport_p2p_event event, const void* data, size_t length);

/// From any thread, under any lock: the worker hands the event to the call engine. An event that finds no room is
/// dropped and logged.
template <transport_p2p_event EVENT>
requires std::is_void_v<transport_event_record<EVENT>>
void ko_transport_post_event(transport_p2p* transport)
{
    transport_post_event_bytes(transport, EVENT, nullptr, 0);
}
template <transport_p2p_event EVENT>
void ko_transport_post_event(transport_p2p* transport, const transport_event_record<EVENT>& record)
{
    using record_type = transport_event_record<EVENT>;
    static_assert(std::is_trivially_copyable_v<record_type> && sizeof(record_type) <= KO_TRANSPORT_EVENT_SIZE);
    transport_post_event_bytes(transport, EVENT, &record, sizeof record);
}
