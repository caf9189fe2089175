/// The network transport: what it counted, copied for reports.

#include <algorithm>
#include <span>

#include <pj/status.h>
#include <pjmedia/transport_options.h>
#include <pjmedia/transport_stats.h>

#include "paths/checklist.h"
#include "paths/network_record.h"
#include "relays/relay_state.h"

namespace {

// No value means that one of the two moments hasn't come, which differs from 0. An end before the
// start gives 0, because the unsigned difference would wrap to a huge number: from 500 to 300 is
// reported as 0.
std::optional<uint32_t> elapsed_ms(const moment& start, const moment& end)
{
    if (!start.is_set() || !end.is_set())
        return std::nullopt;
    const pj_timestamp from = start.time(), to = end.time();
    return to.u64 > from.u64 ? pj_elapsed_msec(&from, &to) : 0;
}

/// What the service recommended, against what became of it.
void check_recommendation(transport_p2p* transport)
{
    // Without an election by the server there is no recommendation to judge, and the flags stay as
    // they are.
    const relay_election& election = transport->relay_state->election;
    if (!election.is_by_server)
        return;
    // A reference, since this check writes into the lasting figures although it runs as part of a
    // query. The flags are ORed in, so asking repeatedly changes nothing more, and a flag stays
    // set after its cause has gone, until ko_transport_reset_stats clears it.
    uint32_t& errors = transport->relay_state->figures.anomalies;
    // A negative index means none; it has to be sorted out before the next branch uses it to reach
    // into the relay list.
    if (election.recommended < 0)
        errors |= KO_RELAY_ERROR_NONE_RECOMMENDED;
    else if (!transport->relays[election.recommended].is_allocated)
        errors |= KO_RELAY_ERROR_RECOMMENDED_UNBOUND;
}

ko_transport_relay_stats get_relay_stats(transport_p2p* transport)
{
    const ko_mutex_guard lock(transport->relay_api_mutex);
    // Has to come before the figures are copied, or a flag found now would be missing from
    // `stats.errors` until the next query. It relies on the lock taken above.
    check_recommendation(transport);
    const ko_relay_state& state = *transport->relay_state;
    ko_transport_relay_stats stats;
    stats.count = static_cast<uint32_t>(transport->relays.count);
    for (const transport_relay& relay : transport->relays) {
        // Adding the flag counts the relays that have it set.
        stats.xpop_count += relay.is_xpop;
        stats.pings += relay.ping_count;
        stats.pongs += relay.ping_answers;
        stats.last_answer.u64 = std::max(stats.last_answer.u64, relay.last_ping_answer.time().u64);
        // Pings and answers above are summed over all relays; what follows concerns bound ones
        // only. One bound relay is enough for `is_bound`.
        if (!relay.is_allocated)
            continue;
        stats.is_bound = true;
        // The worst relay counts, not the sum: bound relays with 1, 4 and 2 retries give 4. Only
        // binds over the protocol in use are looked at.
        stats.bind_retries = std::max(stats.bind_retries, relay.binds[transport->protocol].retries);
    }
    stats.xpop_errors = state.figures.xpop_errors;
    stats.errors = state.figures.anomalies;
    stats.bind_errors = state.figures.alloc_errors;
    stats.other_elections = state.figures.other_elections;
    stats.failovers = state.figures.failovers;
    stats.tcp_sockets = transport->traffic.tcp_sockets;
    stats.changes_to_udp = state.figures.changes_to_udp;
    stats.socket_errors = transport->traffic.socket_errors;
    // When there is no address for the elected index, `stats.elected` keeps its initial value.
    if (const pj_sockaddr* elected = transport_relay_address(transport, transport->elected_relay))
        stats.elected = *elected;
    // The spans that begin with `first_binds_started` share one origin and can be compared: bound
    // after 120 and recommended after 80 means that the recommendation came 40 ms before the first
    // bind succeeded. A step that hasn't happened yet leaves its span without a value.
    stats.bound_ms = elapsed_ms(state.figures.first_binds_started, state.figures.first_bound);
    stats.elected_ms = elapsed_ms(state.figures.first_binds_started, state.figures.elected);
    stats.told_to_elected_ms = elapsed_ms(state.figures.first_latencies_told, state.figures.first_elected);
    stats.recommended_ms = elapsed_ms(state.figures.first_binds_started, state.figures.recommended);
    stats.recommended_to_elected_ms = elapsed_ms(state.figures.recommended, state.figures.first_elected);
    stats.first_other_family_answer_ms =
        elapsed_ms(state.figures.first_binds_started, state.figures.first_other_family_answer);
    stats.other_family_pings = state.figures.other_family_pings;
    stats.subscriptions_sent = state.figures.subscriptions_sent;
    stats.rebinds = state.figures.rebinds;
    stats.resets = state.figures.resets;
    stats.last_rebind = state.figures.last_rebind.time();
    stats.last_reset = state.binding.last_failover.time();
    return stats;
}

// Takes no lock, unlike the functions around it. The counters are read one after another while
// traffic may go on, so they needn't add up exactly.
ko_transport_traffic_stats get_traffic_stats(const transport_p2p* transport)
{
    const transport_traffic& traffic = transport->traffic;
    // Sent traffic is counted by kind, and binds are one kind with bytes and packets; for received
    // binds there is a byte counter of its own.
    const transport_traffic_count& binds = traffic.tx[kTrafficBind];
    return {.tx_bytes = traffic.tx_bytes,
            .rx_bytes = traffic.rx_bytes,
            .rx = {traffic.rx_from_current_relay, traffic.rx_from_other_relay, traffic.rx_without_relay},
            .rx_unknown_source = traffic.rx_unknown_source,
            .source_changes = traffic.source_changes,
            .tx_trov_overhead = traffic.tx_trov_overhead,
            .rx_trov_overhead = traffic.rx_trov_overhead,
            .tag_failures = traffic.tag_failures,
            .tx_tag_failures = traffic.tx_tag_failures,
            .stale_hbh_packets = traffic.stale_hbh_packets,
            .tx_bind_bytes = binds.bytes,
            .tx_binds = binds.packets,
            .rx_bind_bytes = traffic.rx_bind_bytes,
            .no_free_slot = traffic.no_free_slot};
}

ko_transport_path_stats get_path_stats(transport_p2p* transport)
{
    const ko_mutex_guard lock(transport->list_mutex);
    const ko_direct_paths& direct = *transport->direct_paths;
    const ko_network_state& network = *transport->network_state;
    // The gap reported below is the distance between the highest and the lowest port seen: 40000
    // and 40012 give 12, a single port gives 0.
    const reflexive_ports& ports = transport->candidates.seen_ports;
    ko_transport_path_stats stats = {
        .p2p_successes = direct.successes,
        .p2p_failovers = direct.failovers,
        .p2p_failovers_of_peer = direct.followed_peer,
        .last_p2p_failover = direct.last_failover.time(),
        .port_gap = static_cast<uint32_t>(ports.highest - ports.lowest),
        .used_ipv4 = transport->relay_state->figures.family_choices[0],
        .used_ipv6 = transport->relay_state->figures.family_choices[1],
        .bound_address_mismatches = network.bound_mismatches,
        .is_receiving = network.is_receiving,
        .rx_stopped = network.rx_stopped,
        .rx_stopped_ms = static_cast<uint32_t>(network.total_rx_stopped_ms),
    };
    // The total alone would leave out a pause that is still going on. With 3000 ms in the total
    // and a stopwatch at 500 ms, 3500 is reported; the stored total isn't changed, so the next
    // query doesn't count the 500 twice.
    if (ko_stopwatch_is_running(network.rx_stopped))
        stats.rx_stopped_ms += ko_stopwatch_elapsed_ms(network.rx_stopped);
    return stats;
}

std::optional<ko_transport_socket_stats> get_socket_stats(transport_p2p* transport)
{
    const pj_mutex_guard lock(transport->send_mutex);
    // Read once into a local, because the protocol is atomic and may change meanwhile: the socket
    // chosen and the `is_tcp` reported must belong together.
    const int32_t protocol = transport->protocol;
    ko_transport_active_sock* const sock = transport->connections[0].sockets[protocol];
    // The first connection may have no socket for this protocol; no value then tells the caller
    // so, instead of a row of zeros.
    if (!sock)
        return std::nullopt;
    const ko_transport_active_sock_stats stats = ko_transport_active_sock_get_stats(sock, false);
    return ko_transport_socket_stats{.is_tcp = protocol == kTransportProtocolTCP,
                                     .connect_attempts = stats.mean_connect_attempts,
                                     .connect_ms = stats.mean_connect_ms,
                                     .last_connect_status = stats.last_connect_status,
                                     .writes_dispatched = stats.queue.completed,
                                     .writes_queued = stats.queue.queued,
                                     .oldest_wait_ms = stats.queue.oldest_age_msec,
                                     .total_wait_ms = stats.queue.wait_total_msec,
                                     .os_errors = stats.os_errors};
}

}  // namespace

// Each helper takes the lock it needs and lets it go before the next one runs, so the parts may
// stem from slightly different moments.
ko_transport_stats ko_transport_get_stats(transport_p2p* transport)
{
    ko_transport_stats stats = {.relays = get_relay_stats(transport),
                                .traffic = get_traffic_stats(transport),
                                .paths = get_path_stats(transport),
                                .socket = get_socket_stats(transport),
                                .is_group_call = transport_is_group_call(transport)};
    // Taken only after the helpers have returned. get_path_stats locks the same mutex, and the
    // others take different ones, so holding it earlier would nest the locks.
    const ko_mutex_guard lock(transport->list_mutex);
    stats.is_scrambled = transport->options->xor_cipher.enabled;
    return stats;
}

std::optional<ko_transport_rx_sources> ko_transport_get_peer_rx_sources(transport_p2p* transport, const char* jid_text)
{
    // The list lookup needs `relay_api_mutex`, and the three counters belong to the receiving
    // side. Whoever needs both mutexes must take them in this order, or two threads could wait for
    // each other.
    const ko_mutex_guard rx_lock(transport->rx_mutex);
    const ko_mutex_guard lock(transport->relay_api_mutex);
    const transport_peer* peer = transport_find_peer(transport, jid_text);
    if (!peer)
        return std::nullopt;
    // The three values are copied while both locks are held, so the caller keeps no pointer into
    // the peer list.
    return ko_transport_rx_sources{peer->rx_from_current_relay, peer->rx_from_other_relay, peer->rx_without_relay};
}

void ko_transport_reset_stats(transport_p2p* transport)
{
    ko_transport_reset_rx_traffic_state(transport);
    // Flags, choices and peer counters are cleared under all locks, so a query that holds one of
    // them doesn't see them half reset. The other relay figures, such as failovers and rebinds,
    // aren't touched in this block.
    const transport_lock_all locks(transport);
    relay_figures& figures = transport->relay_state->figures;
    figures.anomalies = 0;
    figures.other_elections = 0;
    std::ranges::fill(figures.family_choices, 0);
    // The comparison serves as the index: false is 0 for IPv4, true is 1 for IPv6, as
    // get_path_stats reads them. With IPv6 in use the pair becomes 0 and 1.
    figures.family_choices[transport->families.in_use == PJ_AF_INET6] = 1;  // it stays in use
    for (transport_peer& peer : transport->peers)
        peer.rx_from_current_relay = peer.rx_from_other_relay = peer.rx_without_relay = 0;
}
