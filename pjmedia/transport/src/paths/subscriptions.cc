/// Which streams of this client the relays hand on.

#include <span>

#include <pj/log.h>
#include <pj/status.h>

#include "../relays/relays.h"
#include "network_record.h"

namespace {

constexpr char SENDER[] = "ko_transport.cc";

}  // namespace

pj_status_t ko_transport_p2p_request_stream_subscription_alloc(transport_p2p* transport,
                                                               const ko_stream_subscription_request& subscription,
                                                               bool send)
{
    PJ_LOG(3, SENDER, "%s", __func__);
    const ko_mutex_guard lock(transport->relay_api_mutex);
    transport->requests.subscription = subscription;
    for (transport_relay& relay : transport->relays) {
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
    for (int32_t relay = 0; relay < static_cast<int32_t>(transport->relays.count); relay++) {
        const pj_status_t status =
            transport_bind_relay(transport, relay, transport->protocol, {.force = true, .count = false});
        if (status == PJ_SUCCESS)
            bound++;
        else
            last_failure = status;
    }
    return bound > 0 ? last_failure : PJ_ESOCKETSTOP;
}
