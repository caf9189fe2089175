/// The network transport: what others ask it.

#include <algorithm>
#include <span>
#include <utility>

#include <ko/ids.h>
#include <ko/net.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/transport_options.h>
#include <pjmedia/utils/transport_type.h>

#include "paths/checklist.h"
#include "relays/relay_state.h"
#include "transport_p2p_state.h"

namespace {

// Log lines from here carry the same sender name as those of transport_time_log.cc, so one filter
// finds both.
constexpr char SENDER[] = "ko_transport.cc";

// The family is tested first, so the tests after it see nothing but IP addresses, and a record
// without an IP family counts as not public.
bool is_public(const pj_sockaddr& address)
{
    return pj_is_ip_family(address.family) && !ko_sockaddr_is_any(&address) && !ko_sockaddr_is_private(&address) &&
           !ko_sockaddr_is_link_local(&address);
}

/// Of the candidates the last one, since those that servers told come behind the host's own.
pj_status_t get_public_address(std::span<const ko_candidate> candidates, const pj_sockaddr& fallback, const char* who,
                               pj_sockaddr* out)
{
    // Walking the list backwards makes the first hit the last public one: of a private candidate
    // and two public ones behind it, the second public one is taken.
    const auto last_public = std::find_if(candidates.rbegin(), candidates.rend(),
                                          [](const ko_candidate& candidate) { return is_public(candidate.address); });
    // The answer gets weaker step by step: a public candidate, then the fallback if it holds an
    // address, then the last candidate although it isn't public. PJ_SUCCESS therefore doesn't
    // promise a public address.
    if (last_public != candidates.rend())
        *out = last_public->address;
    else if (pj_is_ip_family(fallback.family) && pj_sockaddr_has_addr(&fallback))
        *out = fallback;
    else if (!candidates.empty())
        *out = candidates.back().address;
    else {
        // Reached only with an empty list and no usable fallback, which is why the count in the
        // text is a fixed 0. `out` stays as the caller left it.
        PJ_LOG(1, SENDER, "%s: ko_transport_get_public_addr error: cannot get public address, nc: 0", who);
        return PJ_ENOTFOUND;
    }
    return PJ_SUCCESS;
}

/// The packets of one direction, and those of the other one that had no relay.
int32_t type_of_most_packets(const transport_p2p* transport, uint32_t direct, uint32_t relayed, uint32_t other_direct)
{
    const float threshold = transport->options->tp.transport_stats_p2p_threshold;
    const uint32_t all = direct + relayed;
    // The share must exceed the threshold, not just meet it: at 0.5, 60 direct and 40 relayed
    // packets count as direct, 50 and 50 don't. `all > 0` keeps 0 / 0 out of the comparison. The
    // second half lets the other direction decide where no relay was used: 0 direct, 0 relayed and
    // 3 direct the other way still give P2P.
    const bool is_direct = (all > 0 && static_cast<float>(direct) / static_cast<float>(all) > threshold) ||
                           (relayed == 0 && other_direct > 0);
    if (is_direct)
        return TRANSPORT_TYPE_P2P;
    // This is also the answer while nothing has been counted in either direction; unlike
    // type_of_path, this function has no TRANSPORT_TYPE_NONE.
    return transport->protocol == kTransportProtocolTCP ? TRANSPORT_TYPE_TCP_RELAY : TRANSPORT_TYPE_UDP_RELAY;
}

// Judges by the state of the paths instead of by counts. A pair from 0 up means a direct path and
// wins even while a relay is active.
int32_t type_of_path(const transport_p2p* transport, int32_t pair)
{
    if (pair >= 0)
        return TRANSPORT_TYPE_P2P;
    if (!transport->is_relay_active)
        return TRANSPORT_TYPE_NONE;
    return transport->protocol == kTransportProtocolTCP ? TRANSPORT_TYPE_TCP_RELAY : TRANSPORT_TYPE_UDP_RELAY;
}

}  // namespace

ko_trov_mcs* ko_transport_get_trov_mcs(transport_p2p* transport)
{
    return transport->trov_mcs;
}

uint32_t ko_transport_get_first_rx_ssrc(transport_p2p* transport)
{
    return transport->received.first_ssrc;
}

// ---- peers ----

transport_peer* transport_find_peer(transport_p2p* transport, std::string_view jid_text)
{
    // The result points into the list itself, so it holds only as long as the caller keeps the
    // lock it searched under.
    for (transport_peer& peer : transport->peers)
        if (jid_text == peer.jid_text)
            return &peer;
    return nullptr;
}

// With a null `jid_text` the question is about all peers together, and the poorest medium among
// them is the answer; with a text it is about that one peer.
ko_network_medium ko_transport_get_peer_network_medium(transport_p2p* transport, const char* jid_text)
{
    const ko_mutex_guard lock(transport->relay_api_mutex);
    if (jid_text) {
        if (const transport_peer* peer = transport_find_peer(transport, jid_text))
            return peer->network_medium;
        PJ_LOG(2, SENDER, "get network medium: unknown peer id");
        return kNetworkMediumNone;
    }
    // Their numbers rise with their worth, and none is the highest.
    ko_network_medium medium = kNetworkMediumNone;
    // Starting from the highest number, the minimum yields to the first peer with a lower one.
    // Without peers the start value is returned, so an empty list reads as kNetworkMediumNone.
    for (const transport_peer& peer : transport->peers)
        medium = std::min(medium, peer.network_medium);
    return medium;
}

// Returns 1 for a direct path, 2 for a peer on UDP, 3 for one on TCP, and 0 if the peer or its
// protocol is unknown. A selected pair settles it before the peer is looked up, so 1 comes back
// even for a peer that isn't in the list.
int32_t ko_transport_get_peer_transport_type(transport_p2p* transport, const char* jid_text)
{
    if (ko_transport_has_selected_pair(transport))
        return 1;
    const ko_mutex_guard lock(transport->relay_api_mutex);
    const transport_peer* peer = transport_find_peer(transport, jid_text);
    if (!peer)
        return 0;
    return peer->protocol == kTransportProtocolUDP ? 2 : peer->protocol == kTransportProtocolTCP ? 3 : 0;
}

void ko_transport_handle_peer_transport_protocol_event(transport_p2p* transport, const char* jid_text, int32_t protocol)
{
    const ko_mutex_guard lock(transport->relay_api_mutex);
    // A string_view can't be built from null, hence the replacement text.
    transport_peer* peer = transport_find_peer(transport, jid_text ? jid_text : "");
    const bool is_known = protocol == kTransportProtocolUDP || protocol == kTransportProtocolTCP;
    // An unknown protocol value must not overwrite a known one, and a repeated event ends here
    // without a log line.
    if (!peer || !is_known || peer->protocol == protocol)
        return;
    // Logged before the assignment below, while the peer still holds its old protocol.
    PJ_LOG(3, SENDER, "Peer '%s' transport protocol updated: %s -> %s", ko_jid_short_for_log(peer->jid_text),
           transport_protocol_name(peer->protocol), transport_protocol_name(protocol));
    peer->protocol = protocol;
}

// ---- paths ----

bool ko_transport_has_selected_pair(transport_p2p* transport)
{
    return transport->selected_pair >= 0;
}

bool ko_transport_has_network_activity(transport_p2p* transport)
{
    // The answer joins direct paths and relays, which are guarded by different mutexes, so all are
    // taken at once.
    const transport_lock_all locks(transport);
    return transport->direct_paths->answered_checks > 0 ||
           std::ranges::any_of(transport->relays, &transport_relay::is_allocated);
}

bool ko_transport_has_relay_answered(transport_p2p* transport)
{
    const ko_mutex_guard lock(transport->relay_api_mutex);
    return transport->relay_state->binding.has_answer_here;
}

int32_t ko_transport_get_protocol(transport_p2p* transport)
{
    // The protocol is atomic and needs no lock. A null transport gives -1.
    return transport ? transport->protocol.load() : -1;
}

pj_status_t ko_transport_get_self_public_addr(transport_p2p* transport, pj_sockaddr* out)
{
    const ko_mutex_guard lock(transport->list_mutex);
    return get_public_address(transport->candidates.local, transport->candidates.rte_address, "self", out);
}

pj_status_t ko_transport_get_peer_public_addr(transport_p2p* transport, pj_sockaddr* out)
{
    const ko_mutex_guard lock(transport->list_mutex);
    // The peer gets an empty fallback, so an empty remote list ends in PJ_ENOTFOUND, where the
    // query for the own side can still use `rte_address`.
    return get_public_address(transport->candidates.remote, {}, "peer", out);
}

// ---- traffic ----

uint64_t ko_transport_get_tx_total_bytes(transport_p2p* transport)
{
    return transport->traffic.tx_bytes;
}

uint64_t ko_transport_get_rx_total_bytes(transport_p2p* transport)
{
    return transport->traffic.rx_bytes;
}

pj_sockaddr ko_transport_get_last_tx_addr(transport_p2p* transport)
{
    // An address is too large to be read in one step; the lock keeps the copy from mixing two
    // destinations.
    const pj_mutex_guard lock(transport->stats_mutex);
    return transport->sending.last_destination;
}

pj_sockaddr ko_transport_get_last_rx_addr(transport_p2p* transport)
{
    const pj_mutex_guard lock(transport->stats_mutex);
    return transport->received.source;
}

int32_t ko_transport_get_tx_transport_type(transport_p2p* transport, bool legacy)
{
    const ko_mutex_guard lock(transport->list_mutex);
    const transport_traffic& traffic = transport->traffic;
    // The legacy answer tells which path is selected now, the newer one which path carried most
    // packets so far. After a switch from relay to direct the two can differ until the direct
    // share passes the threshold.
    if (legacy || !transport->options->tp.enable_new_transport_stats)
        return type_of_path(transport, transport->selected_pair);
    return type_of_most_packets(transport, traffic.tx_p2p_packets, traffic.tx_relay_packets, traffic.rx_p2p_packets);
}

int32_t ko_transport_get_rx_transport_type(transport_p2p* transport, bool legacy)
{
    const ko_mutex_guard lock(transport->list_mutex);
    const transport_traffic& traffic = transport->traffic;
    // For what comes in, the pair noted with the received traffic counts, not the selected one:
    // the peer may send over another path than this side does.
    if (legacy || !transport->options->tp.enable_new_transport_stats)
        return type_of_path(transport, transport->received.over_pair);
    return type_of_most_packets(transport, traffic.rx_p2p_packets, traffic.rx_relay_packets, traffic.tx_p2p_packets);
}

// ---- helpers ----

pj_initial_bwe* ko_transport_get_initial_bwe(transport_p2p* transport)
{
    return transport->initial_bwe;
}

ko_one_side_bwe* ko_transport_get_one_side_bwe(transport_p2p* transport)
{
    return transport->one_side_bwe;
}
