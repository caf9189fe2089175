#pragma once

#include "../transport_p2p_state.h"
#include "probe_link.h"

/// The estimators' way through the transport. Takes `relay_api_mutex` for each step.
class transport_probe_link final : public probe_link {
public:
    explicit transport_probe_link(transport_p2p* transport) : transport_(transport) {}

    bool is_group_call() override;
    int32_t elected_relay() override;
    bool is_usable(int32_t relay) override;
    size_t overhead(int32_t relay) override;

    pj_status_t send_probe(int32_t relay, std::span<const uint8_t> packet) override;
    pj_status_t send_bind(int32_t relay, ko_transaction_id* id) override;

    int32_t any_relay() override;
    pj_status_t send_large_ping(int32_t relay, uint32_t size, ko_transaction_id* id) override;
    pj_status_t send_ping_for_large_answer(int32_t relay, uint32_t size, ko_transaction_id* id) override;
    void tell_bitrates(int32_t relay, uint32_t tx_bitrate, uint32_t rx_bitrate) override;
    pj_status_t find_earlier_bitrate(uint32_t* out) override;

    /// Fills in address and latency. False when the relay can't be reached.
    bool describe(int32_t relay, transport_relay_latency* out);

private:
    /// Sends what `build` writes, which returns the length, or 0 when it can't.
    template <class Build>
    pj_status_t send(int32_t relay, Build build);

    transport_p2p* transport_;
};
