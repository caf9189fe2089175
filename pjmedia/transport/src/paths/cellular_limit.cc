/// Which network the call is to use; and the limit for what goes over a cellular one that the user may not know of.

#include <pj/log.h>

#include "../payload_types.h"
#include "../transport_worker.h"
#include "alt_network_state.h"
#include "network_record.h"

namespace {

constexpr char SENDER[] = "ko_transport.cc";

/// The call runs over a cellular network, though the device is on Wifi.
bool is_on_hidden_cellular(const transport_p2p* transport)
{
    return !transport->network_state->is_on_default && transport->network_state->medium == kNetworkMediumWifi;
}

}  // namespace

void ko_transport_alt_network_reset_test(transport_p2p* transport)
{
    const ko_mutex_guard lock(transport->alt_network_mutex);
    transport->alt_network->chosen = {};
}

pj_sockaddr ko_transport_alt_network_get_chosen(transport_p2p* transport)
{
    const ko_mutex_guard lock(transport->alt_network_mutex);
    return transport->alt_network->chosen;
}

void ko_transport_check_cellular_data_limit(transport_p2p* transport, size_t bytes)
{
    if (!is_on_hidden_cellular(transport))
        return;
    ko_alt_network& network = *transport->alt_network;
    const uint64_t total = network.cell_bytes += bytes;
    uint64_t limit;
    {
        const pj_mutex_guard lock(transport->send_mutex);
        limit = transport->sending.options.cellular_limit_bytes;
    }
    if (limit == 0 || total < limit || network.is_over_limit.exchange(true))
        return;
    PJ_LOG(3, SENDER, "over non-default cellular data limit, switching back to wifi");
    ko_transport_alt_network_reset_test(transport);
    ko_transport_post_event<kAltNetworkResult>(transport, kCellularLimitReached);
}

void ko_transport_count_non_def_cell_bytes(transport_p2p* transport, uint8_t payload_type, size_t bytes)
{
    if (!is_on_hidden_cellular(transport))
        return;
    ko_alt_network& network = *transport->alt_network;
    if (is_video_payload(payload_type))
        network.video_cell_bytes += bytes;
    else if (is_audio_payload(payload_type))
        network.audio_cell_bytes += bytes;
}
