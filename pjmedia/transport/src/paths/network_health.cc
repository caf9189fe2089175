/// The networks that the device and the peers are on, and how good the way to the relay is.

#include <algorithm>
#include <span>

#include <ko/ids.h>
#include <ko/net.h>
#include <pj/addr_resolv.h>
#include <pj/log.h>
#include <pj/time.h>

#include "../address_text.h"
#include "../packets/sending.h"
#include "../relays/relays.h"
#include "../transport_worker.h"
#include "alt_network.h"
#include "local_candidates.h"
#include "network_record.h"

namespace {

constexpr char SENDER[] = "ko_transport.cc";
constexpr uint32_t BOUND_CHECK_MS = 2000;

/// For the time-series log: from which network to which.
int32_t medium_change_code(ko_network_medium from, ko_network_medium to)
{
    constexpr struct {
        ko_network_medium from;
        ko_network_medium to;
    } codes[] = {
        {kNetworkMediumNone, kNetworkMediumWifi},     {kNetworkMediumNone, kNetworkMediumCellular},
        {kNetworkMediumWifi, kNetworkMediumNone},     {kNetworkMediumWifi, kNetworkMediumCellular},
        {kNetworkMediumCellular, kNetworkMediumNone}, {kNetworkMediumCellular, kNetworkMediumWifi},
    };
    const auto code =
        std::ranges::find_if(codes, [&](const auto& entry) { return entry.from == from && entry.to == to; });
    return static_cast<int32_t>(code - codes);
}

/// The elected relay's pings and the estimate of what can be sent decide.
network_health compute_health(const transport_p2p* transport, const ko_transport_call_state& call)
{
    if (transport->network_medium == kNetworkMediumNone)
        return kNetworkHealthNoNetwork;
    if (transport->elected_relay < 0 || call.send_estimate == 0)
        return kNetworkHealthMeasuring;
    const transport_relay& relay = transport->relays[transport->elected_relay];
    if (!relay.is_allocated)
        return kNetworkHealthMeasuring;

    const ko_transport_params& tp = transport->options.tp;
    const uint32_t threshold_kbps =
        call.is_sending_video ? tp.net_health_video_bwe_threshold_kbps : tp.net_health_audio_bwe_threshold_kbps;
    if (tp.enable_network_health_monitor_bwe && call.send_estimate > threshold_kbps * 1000)
        return kNetworkHealthVeryGood;
    const int32_t latency = std::max(static_cast<int32_t>(relay.average_latency), 1);
    for (int32_t health = kNetworkHealthVeryGood; health > kNetworkHealthVeryPoor; health--) {
        if ((relay.ping_loss <= tp.net_health_max_ping_loss_1[health] &&
             latency <= tp.net_health_max_ping_latency_1[health]) ||
            (relay.ping_loss <= tp.net_health_max_ping_loss_2[health] &&
             latency <= tp.net_health_max_ping_latency_2[health]))
            return static_cast<network_health>(health);
    }
    return kNetworkHealthVeryPoor;
}

/// The host sends from another address now, perhaps from one of the other family.
bool has_host_moved(transport_p2p* transport, const pj_sockaddr& bound)
{
    pj_sockaddr now;
    if (pj_getdefaultipinterface(bound.family, &now) == PJ_SUCCESS)
        return !ko_sockaddr_equal_addr(&now, &bound);
    if (pj_getdefaultipinterface(ko_other_addr_family(bound.family), &now) != PJ_SUCCESS)
        return false;
    const ko_mutex_guard lock(transport->relay_api_mutex);
    return std::ranges::any_of(std::span(transport->relays, transport->relay_count), [](const transport_relay& relay) {
        return pj_is_ip_family(relay.addresses[kTransportProtocolUDP].alternate.family);
    });
}

}  // namespace

// ---- networks ----

void ko_transport_set_network_medium(transport_p2p* transport, ko_network_medium medium, int32_t mtu)
{
    PJ_LOG(3, SENDER, "Set transport_p2p::network_medium %s, mtu=%u", network_medium_name(medium), mtu);
    const ko_mutex_guard lock(transport->list_mutex);
    ko_transport_log_ts_event(transport, KO_TS_NET_MEDIUM_SWITCH, pj_now(),
                              medium_change_code(transport->network_medium, medium));
    transport->network_medium = medium;
    transport_update_route(transport, [&](transport_route& route) { route.mtu = static_cast<uint32_t>(mtu); });
    const ko_transport_params& tp = transport->options.tp;
    if (tp.enable_parallel_af_check && !tp.run_parallel_af_only_at_call_start && medium != kNetworkMediumNone)
        transport->network_state->may_check_families = true;
    transport->network_state->bound_mismatches = 0;
}

bool ko_transport_handle_peer_network_medium_event(transport_p2p* transport, const char* jid_text,
                                                   ko_network_medium medium)
{
    const ko_mutex_guard lock(transport->relay_api_mutex);
    transport_peer* peer = transport_find_peer(transport, jid_text);
    if (!peer) {
        PJ_LOG(2, SENDER, "network medium event: unknown peer id");
        return false;
    }
    if (peer->network_medium == medium)
        return false;
    PJ_LOG(3, SENDER, "Peer '%s' network medium type updated: %s -> %s", ko_jid_short_for_log(jid_text),
           network_medium_name(peer->network_medium), network_medium_name(medium));
    peer->network_medium = medium;
    return true;
}

void transport_check_bound_address(transport_p2p* transport)
{
    const ko_mutex_guard lock(transport->list_mutex);
    ko_network_state& state = *transport->network_state;
    if (transport->is_parallel_af_check || state.last_bound_check.is_within_ms(BOUND_CHECK_MS))
        return;
    state.last_bound_check.mark();
    pj_sockaddr bound;
    if (ko_transport_get_active_sock_addr(transport, &bound) != PJ_SUCCESS) {
        PJ_LOG(2, SENDER, "can't get_active_sockaddr()");
        return;
    }
    pj_sockaddr addresses[20];
    uint32_t count = std::size(addresses);
    if (pj_enum_interface_addresses(bound.family, &count, addresses) != PJ_SUCCESS)
        return;
    // A socket that was made without a network is bound to the loopback interface, and one that is older than a VPN to
    // an address that packets don't leave by any more.
    const bool is_old = transport->is_on_default_network && has_host_moved(transport, bound);
    const std::span known(addresses, count);
    if (std::ranges::none_of(known, [&](const pj_sockaddr& entry) { return ko_sockaddr_equal_addr(&entry, &bound); })) {
        state.bound_mismatches++;
        PJ_LOG(2, SENDER, "bound socket has wrong IP address: %s", address_text(bound).text);
        for (const pj_sockaddr& address : known)
            PJ_LOG(2, SENDER, "network interface %zd IP address is: %s", &address - known.data(),
                   address_text(address).text);
    }
    if (is_old)  // nobody else may tell
        ko_transport_post_event(transport, kTransportRestartEvent);
}

// ---- health ----

void transport_check_network_health(transport_p2p* transport)
{
    constexpr const char* names[] = {"Measuring", "NoNetwork", "VeryPoor", "Poor", "Average", "Good", "VeryGood"};
    ko_network_state& state = *transport->network_state;
    const ko_transport_params& tp = transport->options.tp;
    const bool is_first = !state.health_computed.is_set();
    if (state.health_computed.is_within_ms(
            std::max(tp.net_health_status_interval_ms, tp.net_health_stay_time_ms[state.health])))
        return;
    state.health_computed.mark();
    const network_health health = compute_health(transport, transport_get_route(transport).call);
    if (is_first || health != state.health) {
        const int32_t value = health;
        if (tp.enable_post_net_health_status_to_cb_queue)
            ko_transport_post_event(transport, kNetworkHealthChanged, &value, sizeof value);
        PJ_LOG(3, SENDER, "network health status changed from %s to %s", names[state.health], names[health]);
        state.health = health;
    }
    ko_transport_log_ts_event(transport, KO_TS_NET_HEALTH_LEVEL, pj_now(), health);
}
