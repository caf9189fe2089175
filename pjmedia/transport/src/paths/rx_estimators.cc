/// The estimators of what is received learn when packets take another path.

#include <algorithm>
#include <span>

#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/bwe.h>

#include "network_record.h"

namespace {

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
