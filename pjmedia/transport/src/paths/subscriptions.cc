/// Which streams of this client the relays hand on, and who learns that packets take another path.

#include <algorithm>
#include <span>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/bwe.h>

#include "../relays/relays.h"
#include "network_record.h"

namespace {

constexpr char SENDER[] = "ko_transport.cc";
constexpr uint32_t BITRATE_WINDOW_MS = 1000;

}  // namespace

pj_status_t ko_network_state_create(transport_p2p* transport, ko_network_state** out)
{
    *out = pj_pool_new<ko_network_state>(transport->pool);
    if (!*out)
        return PJ_ENOMEM;
    for (sliding_window_meter* meter : {&(*out)->tx_audio, &(*out)->tx_video, &(*out)->tx_total})
        sliding_window_meter_init(meter, BITRATE_WINDOW_MS);
    return PJ_SUCCESS;
}

pj_status_t ko_transport_p2p_request_stream_subscription_alloc(transport_p2p* transport,
                                                               const ko_stream_subscription_request& subscription,
                                                               bool send)
{
    PJ_LOG(3, SENDER, "%s", __func__);
    const ko_mutex_guard lock(transport->relay_api_mutex);
    transport->stream_subscription = subscription;
    for (transport_relay& relay : std::span(transport->relays, transport->relay_count)) {
        for (relay_bind_state& bind : relay.binds) {
            bind.subscription_pending = true;
            // Answers to earlier binds say nothing about this one.
            for (relay_bind_request& request : bind.requests.entries)
                request.carried_subscription = false;
        }
    }
    return send ? transport_bind_all_relays(transport) : PJ_SUCCESS;
}

pj_status_t transport_bind_all_relays(transport_p2p* transport)
{
    // One that can't be reached, perhaps for want of an address, doesn't keep the others from it.
    pj_status_t last_failure = PJ_SUCCESS;
    size_t bound = 0;
    for (int32_t relay = 0; relay < static_cast<int32_t>(transport->relay_count); relay++) {
        const pj_status_t status =
            transport_bind_relay(transport, relay, transport->protocol, {.force = true, .count = false});
        if (status == PJ_SUCCESS)
            bound++;
        else
            last_failure = status;
    }
    return bound > 0 ? last_failure : PJ_ESOCKETSTOP;
}

void ko_transport_set_ssrc_list(transport_p2p* transport, rbwe* const* estimators, size_t count)
{
    if (count > KO_MAX_RX_ESTIMATORS)
        pj_invalid_arg();
    const ko_mutex_guard lock(transport->list_mutex);
    ko_network_state& state = *transport->network_state;
    state.rx_estimator_count = std::min(count, KO_MAX_RX_ESTIMATORS);
    std::copy_n(estimators, state.rx_estimator_count, state.rx_estimators);
}

void transport_notify_path_change(transport_p2p* transport)
{
    const ko_network_state& state = *transport->network_state;
    for (rbwe* estimator : std::span(state.rx_estimators, state.rx_estimator_count))
        bwe_transport_changed(estimator);
}
