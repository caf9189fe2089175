/// The networks that the device and the peers are on, and how good the way to the relay is.

#include <algorithm>
#include <span>

#include <ko/ids.h>
#include <ko/net.h>
#include <pj/addr_resolv.h>
#include <pj/log.h>
#include <pj/time.h>
#include <pjmedia/transport_options.h>

#include "../address_text.h"
#include "../packets/sending.h"
#include "../relays/relays.h"
#include "../transport_worker.h"
#include "alt_network.h"
#include "local_candidates.h"
#include "network_record.h"

namespace {

// Keeps what is known of the device's and the peers' networks, finds out whether the host still
// sends from the address it had, and grades the way to the relay. A medium set from outside is
// stored in the shared network state, where the health check reads it. The address check compares
// the host's present address or its interfaces with what the sockets were made for, and asks for a
// restart by an event when they differ. Both checks limit their own rate, so they may be called
// more often than they do work.
constexpr char SENDER[] = "ko_transport.cc";
constexpr uint32_t ADDRESS_CHECK_MS = 1000;

/// For the time-series log: from which network to which.
int32_t medium_change_code(ko_network_medium from, ko_network_medium to)
{
    // The place in this table is the logged code, so the order of the rows must stay. Wifi to
    // cellular gives 3, for instance.
    constexpr struct {
        ko_network_medium from;
        ko_network_medium to;
    } codes[] = {
        {kNetworkMediumNone, kNetworkMediumWifi},     {kNetworkMediumNone, kNetworkMediumCellular},
        {kNetworkMediumWifi, kNetworkMediumNone},     {kNetworkMediumWifi, kNetworkMediumCellular},
        {kNetworkMediumCellular, kNetworkMediumNone}, {kNetworkMediumCellular, kNetworkMediumWifi},
    };
    // A change that the table lacks, such as wifi to wifi, leaves the search at the end and gives
    // 6.
    const auto code =
        std::ranges::find_if(codes, [&](const auto& entry) { return entry.from == from && entry.to == to; });
    return static_cast<int32_t>(code - codes);
}

/// The elected relay's pings and the estimate of what can be sent decide.
network_health compute_health(const transport_p2p* transport, const ko_transport_call_state& call)
{
    // Asked before anything else: old relay pings could still look good after the network has
    // gone.
    if (transport->network_state->medium == kNetworkMediumNone)
        return kNetworkHealthNoNetwork;
    // An election that has not happened leaves a negative index, which must not reach the array
    // below.
    if (transport->elected_relay < 0 || call.send_estimate == 0)
        return kNetworkHealthMeasuring;
    const transport_relay& relay = transport->relays[transport->elected_relay];
    if (!relay.is_allocated)
        return kNetworkHealthMeasuring;

    const ko_transport_params& tp = transport->options->tp;
    const uint32_t threshold_kbps =
        call.is_sending_video ? tp.net_health_video_bwe_threshold_kbps : tp.net_health_audio_bwe_threshold_kbps;
    // The estimate is in bits and the threshold in kilobits: with 50, an estimate above 50000 is
    // very good whatever the pings say.
    if (tp.enable_network_health_monitor_bwe && call.send_estimate > threshold_kbps * 1000)
        return kNetworkHealthVeryGood;
    // A latency of 0 counts as 1, so a limit of 0 in the parameters lets nothing pass.
    const int32_t latency = std::max(static_cast<int32_t>(relay.average_latency), 1);
    // Goes from the best level down, and the first one whose limits hold wins. Each level has two
    // sets of limits, and loss and latency must both fit the same set. VeryPoor is what remains,
    // so its own limits are not read.
    for (int32_t health = kNetworkHealthVeryGood; health > kNetworkHealthVeryPoor; health--) {
        if ((relay.ping_loss <= tp.net_health_max_ping_loss_1[health] &&
             latency <= tp.net_health_max_ping_latency_1[health]) ||
            (relay.ping_loss <= tp.net_health_max_ping_loss_2[health] &&
             latency <= tp.net_health_max_ping_latency_2[health]))
            return static_cast<network_health>(health);
    }
    return kNetworkHealthVeryPoor;
}

/// No interface has the address that the call's socket is bound to.
bool is_bound_address_gone(transport_p2p* transport)
{
    pj_sockaddr bound;
    // Without an address there is nothing to compare; it counts as still there, so a missing
    // socket alone causes no restart.
    if (ko_transport_get_active_sock_addr(transport, &bound) != PJ_SUCCESS) {
        PJ_LOG(2, SENDER, "can't get_active_sockaddr()");
        return false;
    }
    if (pj_is_interface_address(bound))
        return false;
    PJ_LOG(2, SENDER, "bound socket has wrong IP address: %s", address_text(bound).text);
    return true;
}

}  // namespace

// ---- networks ----

void ko_transport_set_network_medium(transport_p2p* transport, ko_network_medium medium, int32_t mtu)
{
    PJ_LOG(3, SENDER, "Set transport_p2p::network_medium %s, mtu=%u", network_medium_name(medium), mtu);
    const ko_mutex_guard lock(transport->list_mutex);
    // The old medium is read here, so this has to come before the new one is stored. It logs a
    // call with an unchanged medium too.
    ko_transport_log_ts_event(transport, KO_TS_NET_MEDIUM_SWITCH, pj_now(),
                              medium_change_code(transport->network_state->medium, medium));
    transport->network_state->medium = medium;
    transport_update_route(transport, [&](transport_route& route) { route.mtu = static_cast<uint32_t>(mtu); });
    const ko_transport_params& tp = transport->options->tp;
    // Another network may offer other address families, so the next gathering may ask over both
    // again, unless that is wanted only at the start of a call.
    if (tp.enable_parallel_af_check && !tp.run_parallel_af_only_at_call_start && medium != kNetworkMediumNone)
        transport->network_state->may_check_families = true;
    // Mismatches counted on the former network say nothing about this one.
    transport->network_state->bound_mismatches = 0;
}

// True only when a known peer's medium really changed; an unknown peer and a repeated event both
// give false.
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

pj_sockaddr transport_find_way_out(const transport_p2p* transport, uint16_t family)
{
    const uint16_t other = ko_other_addr_family(family);
    // The other family is of use only if some relay has an address in it, be it the primary or the
    // alternate.
    const bool may_change_over = std::ranges::any_of(transport->relays, [other](const transport_relay& relay) {
        return std::ranges::any_of(relay.addresses, [other](const relay_address_pair& addresses) {
            return addresses.primary.family == other || addresses.alternate.family == other;
        });
    });
    pj_sockaddr address;
    // The wanted family comes first. If IPv6 has no default interface and a relay has an IPv4
    // address, the IPv4 default is returned.
    if (pj_getdefaultipinterface(family, &address) == PJ_SUCCESS ||
        (may_change_over && pj_getdefaultipinterface(other, &address) == PJ_SUCCESS))
        return address;
    return {};
}

bool ko_transport_has_host_moved(transport_p2p* transport)
{
    // transport_check_address calls this with the mutex held already, so it must be one that a
    // thread can take twice.
    const ko_mutex_guard lock(transport->list_mutex);
    pj_sockaddr& then = transport->network_state->way_out;
    const bool had_one = then.family != PJ_AF_UNSPEC;
    // Asks in the family of the remembered address, or in the one in use when none is remembered.
    const pj_sockaddr now = transport_find_way_out(transport, had_one ? then.family : transport->families.in_use);
    if (now.family == PJ_AF_UNSPEC)
        then = {};  // whatever comes next is another network, also with the same address
    // Having no way out is not a move yet; the move shows once there is one again. The new address
    // is not stored here, so the answer stays true until someone else updates way_out.
    return now.family != PJ_AF_UNSPEC && !ko_sockaddr_equal_addr(&now, &then);
}

void transport_check_address(transport_p2p* transport)
{
    const ko_mutex_guard lock(transport->list_mutex);
    ko_network_state& state = *transport->network_state;
    if (state.last_address_check.is_within_ms(ADDRESS_CHECK_MS))
        return;
    state.last_address_check.mark();
    const bool is_gone = is_bound_address_gone(transport);
    // Adds 1 or 0. It counts also when the default address decides about the restart below.
    state.bound_mismatches += is_gone;
    // The application may not tell, or too early. An old address may still be there: a VPN only takes the packets.
    if (transport->network_state->is_on_default ? ko_transport_has_host_moved(transport) : is_gone)
        ko_transport_post_event<kTransportRestartEvent>(transport);
}

// ---- health ----

void transport_check_network_health(transport_p2p* transport)
{
    // Indexed by network_health, so the order must follow the values of that enum.
    constexpr const char* names[] = {"Measuring", "NoNetwork", "VeryPoor", "Poor", "Average", "Good", "VeryGood"};
    ko_network_state& state = *transport->network_state;
    const ko_transport_params& tp = transport->options->tp;
    // Must be read before the mark below, which would hide that this is the first time.
    const bool is_first = !state.health_computed.is_set();
    // The longer of the two times holds: with an interval of 1000 ms and a stay time of 5000 ms
    // for the present level, that level is kept for 5 seconds.
    if (state.health_computed.is_within_ms(
            std::max(tp.net_health_status_interval_ms, tp.net_health_stay_time_ms[state.health])))
        return;
    state.health_computed.mark();
    const network_health health = compute_health(transport, transport_get_route(transport).call);
    // The first result is reported even if it equals the initial Measuring.
    if (is_first || health != state.health) {
        if (tp.enable_post_net_health_status_to_cb_queue)
            ko_transport_post_event<kNetworkHealthChanged>(transport, health);
        PJ_LOG(3, SENDER, "network health status changed from %s to %s", names[state.health], names[health]);
        state.health = health;
    }
    // Logged for each computation, also when the level stayed the same.
    ko_transport_log_ts_event(transport, KO_TS_NET_HEALTH_LEVEL, pj_now(), health);
}
