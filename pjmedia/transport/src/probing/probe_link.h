#pragma once

/// What the estimators ask of the transport. Tests put a simulated network in its place.

#include <pjmedia/transport_p2p.h>

#include "../packets/transaction_id.h"

class probe_link {
public:
    /// Groups have a server that measures.
    virtual bool is_group_call() = 0;
    /// The one that the call uses; -1: none yet.
    virtual int32_t elected_relay() = 0;
    /// It has let this client in, and it can be reached now.
    virtual bool is_usable(int32_t relay) = 0;
    /// What IP and UDP put in front of each datagram to the relay.
    virtual size_t overhead(int32_t relay) = 0;

    // ---- with the peer's help ----

    virtual pj_status_t send_probe(int32_t relay, std::span<const uint8_t> packet) = 0;
    /// The relay answers with its time. `id` is that of the answer.
    virtual pj_status_t send_bind(int32_t relay, ko_transaction_id* id) = 0;

    // ---- without ----

    /// The elected relay, else the first that has let this client in; -1: none.
    virtual int32_t any_relay() = 0;
    /// Sizes include IP and UDP headers.
    virtual pj_status_t send_large_ping(int32_t relay, uint32_t size, ko_transaction_id* id) = 0;
    virtual pj_status_t send_ping_for_large_answer(int32_t relay, uint32_t size, ko_transaction_id* id) = 0;
    /// The call engine hands it on to the peers.
    virtual void tell_bitrates(int32_t relay, uint32_t tx_bitrate, uint32_t rx_bitrate) = 0;
    /// Which video the last call from this client's address sent. PJ_ENOTFOUND when there was none.
    virtual pj_status_t find_earlier_bitrate(uint32_t* out) = 0;

protected:
    ~probe_link() = default;
};
