/// Chooses the relay that is best for everybody in the call.

#include <algorithm>
#include <span>
#include <utility>

#include <ko/ids.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/transport_options.h>

#include "../address_text.h"
#include "../packets/sending.h"
#include "../transport_worker.h"
#include "relay_state.h"

namespace {

// Elects the relay that carries this client's packets, either from latencies that it and its peers
// have measured or on the word of the service. A relay is rated from the view of one sender, and
// the winner goes through use_relay, which settles the protocol, to set_elected_relay, which
// writes the route and the channel. The peers' choices come from the same rating, as they tell
// where their packets will arrive. Activation is a separate, last step. update_best_relays and
// transport_elect_by_server take no lock themselves; the entry points here hold theirs while
// calling them.
constexpr char SENDER[] = "ko_transport.cc";
constexpr uint32_t BOTH_PROTOCOLS = 3;  ///< of `transport_protocol_policy`
// No peer index reaches this value, so it can stand for this client wherever a chooser is passed.
constexpr size_t SELF = SIZE_MAX;

// ---- who measured what ----

using latency_pair = relay_latency[KO_TRANSPORT_PROTOCOLS];

/// The protocol over which the relay was reached, UDP before TCP; -1: none.
int32_t protocol_of(const latency_pair& latencies)
{
    // The position in the array is the protocol number, and the first valid entry wins even if the
    // other is faster: UDP at 90 ms and TCP at 60 ms give UDP.
    const auto valid = std::ranges::find_if(latencies, &relay_latency::is_valid);
    return valid == std::end(latencies) ? -1 : static_cast<int32_t>(valid - latencies);
}

const latency_pair& latencies_of(const transport_relay& relay, size_t who)
{
    return who == SELF ? relay.own_latencies : relay.peer_latencies[who];
}

struct relay_rating {
    int32_t relay = -1;
    int32_t measurements = 0;
    int32_t over_udp = 0;
    int32_t latency_of_chooser = 0;
    int32_t sum = 0;
};

// Counts this client and the connected peers, but only if the chooser itself has reached the
// relay; otherwise measurements stays 0 and find_best_relay drops it. Own 40 ms and 60 ms from one
// connected peer give measurements 2 and sum 100.
relay_rating rate(const transport_p2p* transport, int32_t index, size_t chooser)
{
    const transport_relay& relay = transport->relays[index];
    relay_rating rating = {.relay = index};
    const auto add = [&](const latency_pair& latencies) {
        const int32_t protocol = protocol_of(latencies);
        if (protocol < 0)
            return;
        rating.measurements++;
        rating.over_udp += protocol == kTransportProtocolUDP;
        rating.sum += latencies[protocol].ms;
    };
    const latency_pair& own = latencies_of(relay, chooser);
    if (protocol_of(own) < 0)
        return rating;
    rating.latency_of_chooser = own[protocol_of(own)].ms;
    for (size_t i = 0; i < transport->peers.count; i++)
        if (transport->peers[i].is_connected)
            add(relay.peer_latencies[i]);
    add(relay.own_latencies);
    return rating;
}

// Each test is strict, so on a tie the relay that comes earlier in the list stays the best.
bool is_better(const transport_p2p* transport, const relay_rating& rating, const relay_rating& best)
{
    enum { LOCAL_CLOCK_AND_ELECTION = 2, SERVER_CLOCK_AND_LOCAL_ELECTION = 3 };
    // This goes first because sums over different numbers of parties can't be compared: two at 50
    // ms make 100, three at 40 ms make 120, though each of the three is nearer.
    if (rating.measurements != best.measurements)
        return rating.measurements > best.measurements;
    if (transport->options->tp.transport_protocol_policy == BOTH_PROTOCOLS && rating.over_udp != best.over_udp)
        return rating.over_udp > best.over_udp;
    // With these two sources only the chooser's latency decides: 30 ms for it and 90 for the other
    // side beat 50 and 50. With any other source the second relay wins, as 100 is less than 120.
    const int32_t source = transport->options->re.timestamp_source;
    return source == LOCAL_CLOCK_AND_ELECTION || source == SERVER_CLOCK_AND_LOCAL_ELECTION
               ? rating.latency_of_chooser < best.latency_of_chooser
               : rating.sum < best.sum;
}

// Both are -1 when no relay qualifies. If there is a best one but no other candidate, alternate
// repeats it, so checking best is enough.
struct relay_choice {
    int32_t best = -1;
    int32_t alternate = -1;
};

/// The best relay for the packets that the chooser sends. One that only one side has reached is none.
relay_choice find_best_relay(const transport_p2p* transport, size_t chooser)
{
    relay_rating best;
    int32_t alternate = -1;
    for (int32_t i = 0; i < static_cast<int32_t>(transport->relays.count); i++) {
        const relay_rating rating = rate(transport, i, chooser);
        // While no peer is marked as connected, this client's own measurement is the only one, and
        // no relay is found for it.
        if (rating.measurements < 2)
            continue;
        const bool is_new_best = best.relay < 0 || is_better(transport, rating, best);
        // An alternate must have been reached by as many as the best, so a relay with more
        // measurements voids it. It is the first such relay to lose a comparison, not the
        // runner-up: if only latency differs, 80, 100 and 60 ms give best 2 and alternate 1.
        if (rating.measurements > best.measurements)
            alternate = -1;
        else if (!is_new_best && alternate < 0 && rating.measurements == best.measurements)
            alternate = i;
        if (is_new_best)
            best = rating;
    }
    return {best.relay, alternate < 0 ? best.relay : alternate};
}

// ---- the elected relay ----

/// The keys between this client and the relay hold for these two addresses.
void store_elected_relay(transport_p2p* transport, const pj_sockaddr& address, const pj_sockaddr& reflexive)
{
    transport_hbh_channel& channel = transport->hbh_channel;
    // An unset family means that no relay was stored before; the first one is no change and asks
    // for no new keys.
    const bool is_other = channel.relay.family != PJ_AF_UNSPEC && pj_sockaddr_cmp(&channel.relay, &address) != 0;
    if (is_other)
        PJ_LOG(3, SENDER, "%s: best relay changed from, addr: %s, to addr: %s", __func__,
               address_text(channel.relay).text, address_text(address).text);
    // Only raised here, so electing the same relay again doesn't drop a need that is still open.
    channel.needs_keys |= is_other;
    channel.relay = address;
    if (reflexive.family != PJ_AF_UNSPEC)
        channel.reflexive = reflexive;
}

// Without an address for the relay only the index is stored; route, figures and channel stay as
// they were.
void set_elected_relay(transport_p2p* transport, int32_t index)
{
    transport->elected_relay = index;
    const pj_sockaddr* address = transport_relay_address(transport, index);
    if (!address)
        return;
    // A copy from before the update; read afterwards, the route would be compared with itself.
    const pj_sockaddr before = transport_get_route(transport).relay_address;
    const bool is_other = pj_sockaddr_cmp(&before, address) != 0;
    transport_update_route(transport, [&](transport_route& route) {
        route.relay = index;
        route.relay_address = *address;
    });
    relay_figures& figures = transport->relay_state->figures;
    if (is_other)
        figures.elected.mark();
    if (!figures.first_elected.is_set())
        figures.first_elected.mark();
    if (is_other)
        PJ_LOG(3, SENDER, "set elected relay addr to %s addr: %s", transport->protocol == 0 ? "UDP" : "TCP",
               address_text(*address).text);
    if (transport->trov_mcs && transport->options->sfu.enable_trov_sfu)
        ko_trov_mcs_on_relay_elected(transport->trov_mcs, is_other);
    store_elected_relay(transport, *address, transport->relays[index].reflexive);
}

/// From the peer's relay to this client's one, and on to it.
void update_absolute_rtt(transport_p2p* transport, size_t peer_index)
{
    enum { LOCAL_CLOCK = 1, LOCAL_CLOCK_AND_ELECTION = 2 };
    transport_peer& peer = transport->peers[peer_index];
    if (peer.best_tx_relay < 0) {
        peer.absolute_rtt_ms = 0;
        return;
    }
    // Not -1 if best_tx_relay is fresh from find_best_relay, which picks only relays that the
    // chooser has a valid latency for. The elected relay must be set by now, too.
    const int32_t protocol = protocol_of(transport->relays[peer.best_tx_relay].peer_latencies[peer_index]);
    const transport_relay& elected = transport->relays[transport->elected_relay];
    const relay_latency& of_peer = elected.peer_latencies[peer_index][protocol];
    if (!of_peer.is_valid())
        return;
    const relay_latency& own = elected.own_latencies[protocol];
    const int32_t source = transport->options->re.timestamp_source;
    // Added only if both figures are absolute and the source is one of these two: 40 ms and 30 ms
    // give 70. Otherwise the result is 0, as for a peer without a relay.
    const bool is_absolute =
        of_peer.is_absolute && own.is_absolute && (source == LOCAL_CLOCK || source == LOCAL_CLOCK_AND_ELECTION);
    const int32_t rtt = is_absolute ? of_peer.ms + own.ms : 0;
    if (rtt != peer.absolute_rtt_ms)
        PJ_LOG(3, SENDER, "Absolute RTT for '%s' updated: %dms", ko_jid_short_for_log(peer.jid_text), rtt);
    peer.absolute_rtt_ms = rtt;
}

/// Packets go to that relay, over UDP unless only TCP leads there now. What was measured earlier says nothing about
/// that.
void use_relay(transport_p2p* transport, int32_t index)
{
    const transport_relay& relay = transport->relays[index];
    // Silence counts against UDP only while UDP is in use, so from TCP a bound UDP is tried again.
    const bool is_udp_silent =
        transport->protocol == kTransportProtocolUDP && transport_is_way_silent(transport, relay);
    if (transport->options->tp.transport_protocol_policy == BOTH_PROTOCOLS) {
        if (relay.binds[kTransportProtocolUDP].is_bound && !is_udp_silent)
            set_best_transport_protocol(transport, kTransportProtocolUDP);
        else if (relay.binds[kTransportProtocolTCP].is_bound)
            set_best_transport_protocol(transport, kTransportProtocolTCP);
    }
    set_elected_relay(transport, index);
}

// The order matters: update_absolute_rtt reads the relay that use_relay has elected, and the used
// relays are derived from the new best_tx_relay of each peer.
void elect_by_latencies(transport_p2p* transport, int32_t index)
{
    use_relay(transport, index);
    for (size_t i = 0; i < transport->peers.count; i++) {
        transport_peer& peer = transport->peers[i];
        peer.best_tx_relay = find_best_relay(transport, i).best;
        update_absolute_rtt(transport, i);
        PJ_LOG(3, SENDER, "Best relay with '%s': idx tx, %d, rx: %d", ko_jid_short_for_log(peer.jid_text), index,
               peer.best_tx_relay);
    }
    transport_update_used_relays(transport);
}

}  // namespace

// The index serves only the log. The exchange lets one caller through, so the event is posted once
// until is_relay_active is cleared.
void transport_activate_relay(transport_p2p* transport, int32_t index)
{
    if (transport->is_relay_active.exchange(true))
        return;
    transport_update_route(transport, [](transport_route& route) { route.is_relay_active = true; });
    PJ_LOG(3, SENDER, "Setting %s relay (idx: %d) to active", transport->protocol == 0 ? "UDP" : "TCP", index);
    ko_transport_post_event<kRelayConnectionCreated>(transport);
}

// An earlier election is kept: if relay 2 is elected and packets come from relay 0, relay 2
// becomes active.
void transport_elect_from_media(transport_p2p* transport, int32_t index)
{
    if (transport->is_relay_active)
        return;
    PJ_LOG(3, SENDER, "receiving packets from relay %d, implicitly make relay active", index);
    if (transport->elected_relay < 0)
        set_elected_relay(transport, index);
    transport_activate_relay(transport, transport->elected_relay);
}

// Must follow a change of best_tx_relay. 0 means unused, 1 that only paused peers send there, 2
// that at least one is not paused, in whatever order they come. Failover watches a relay that
// isn't elected only at 2.
void transport_update_used_relays(transport_p2p* transport)
{
    for (transport_relay& relay : transport->relays)
        relay.used_by_peers = 0;
    for (const transport_peer& peer : transport->peers) {
        if (peer.best_tx_relay < 0)
            continue;
        uint8_t& use = transport->relays[peer.best_tx_relay].used_by_peers;
        use = std::max<uint8_t>(use, peer.is_stream_paused ? 1 : 2);
    }
}

// When no relay qualifies, the one elected earlier stays. A relay chosen by the service only
// passes through use_relay again, which may still switch its protocol.
void update_best_relays(transport_p2p* transport)
{
    // What the service has chosen stays, as long as it answers.
    if (transport->relay_state->election.is_by_server && transport->elected_relay >= 0)
        return use_relay(transport, transport->elected_relay);
    const relay_choice choice = find_best_relay(transport, SELF);
    if (choice.best < 0) {
        PJ_LOG(2, SENDER, "update_best_relays: no tx relays available");
        return;
    }
    int32_t index = choice.best;
    if (transport->options->re.use_alternate_relay) {
        PJ_LOG(3, SENDER, "Using alternate relay idx %d vs best relay idx %d", choice.alternate, choice.best);
        index = choice.alternate;
    }
    elect_by_latencies(transport, index);
    transport_rebind_used_relays(transport, true, false);
    // An elected relay that isn't allocated yet stays inactive, so kRelayConnectionCreated isn't
    // posted for it here.
    if (transport->relays[index].is_allocated)
        transport_activate_relay(transport, index);
}

// ---- by the service ----

void transport_elect_by_server(transport_p2p* transport, int32_t index)
{
    use_relay(transport, index);
    // Unless it is an xpop relay, all peers are taken to send through it as well, whatever their
    // latencies, and activation waits until it is allocated. An xpop relay leaves the peers'
    // entries alone and is activated at once.
    if (!transport->relays[index].is_xpop) {
        for (transport_peer& peer : transport->peers)
            peer.best_tx_relay = index;
        transport_update_used_relays(transport);
        transport_rebind_relay(transport, index, true, false);
        if (!transport->relays[index].is_allocated)
            return;
    }
    transport_activate_relay(transport, index);
}

pj_status_t ko_transport_p2p_handle_server_elected_relay(transport_p2p* transport, const pj_sockaddr& address)
{
    if (!transport || !pj_is_ip_family(address.family))
        return pj_invalid_arg();
    const transport_lock_all locks(transport);
    ko_relay_state& state = *transport->relay_state;
    if (!state.election.is_by_server) {
        PJ_LOG(2, SENDER, "%s: server-based relay election is not enabled but received call-relay", __func__);
        state.figures.anomalies |= KO_RELAY_ERROR_NO_ELECTION;
        return PJ_EINVALIDOP;
    }
    const int32_t index = transport_find_relay(transport, address, nullptr);
    // Counted before the index is checked, so an unknown address, -1, also differs from a
    // recommended relay 2.
    state.figures.other_elections += index != state.election.recommended;
    if (index < 0) {
        state.figures.anomalies |= KO_RELAY_ERROR_UNKNOWN_ELECTED;
        PJ_LOG(2, SENDER, "%s: could not find relay (addr: %s), continue using current relay", __func__,
               address_text(address).text);
        return PJ_SUCCESS;
    }
    PJ_LOG(3, SENDER, "%s: setting elected relay (idx: %d) as active relay", __func__, index);
    transport_elect_by_server(transport, index);
    return PJ_SUCCESS;
}

bool ko_transport_has_server_relay_election(transport_p2p* transport)
{
    const ko_mutex_guard lock(transport->relay_api_mutex);
    return transport->relay_state->election.is_by_server;
}

bool ko_transport_uses_xpop_relay(transport_p2p* transport)
{
    const ko_mutex_guard lock(transport->relay_api_mutex);
    return transport->relay_state->election.uses_xpop;
}

// 0 in a group call, without peers, or when update_absolute_rtt had no absolute figures; the
// caller can't tell these apart.
int32_t ko_transport_get_relay_rtt(transport_p2p* transport)
{
    const ko_mutex_guard lock(transport->relay_api_mutex);
    return transport->peers.count > 0 && !transport_is_group_call(transport) ? transport->peers[0].absolute_rtt_ms : 0;
}

// ---- who counts ----

void ko_transport_set_connected_peers(transport_p2p* transport, const char* const* jid_texts, size_t count, bool force)
{
    const ko_mutex_guard lock(transport->relay_api_mutex);
    for (const char* jid_text : std::span(jid_texts, count)) {
        transport_peer* peer = transport_find_peer(transport, jid_text);
        // Unknown peers and those already marked are skipped, so duplicates change nothing. The
        // flag is never cleared here.
        if (!peer || std::exchange(peer->is_connected, true))
            continue;
        PJ_LOG(3, SENDER, "Set peer %s to be connected so that relay election can take this peer into account",
               ko_jid_short_for_log(jid_text));
    }
    // After the loop, so that one election sees all the new peers; it runs even if none was new.
    if (force) {
        PJ_LOG(3, SENDER, "Force a relay election when peer id is set connected");
        update_best_relays(transport);
    }
}

// The relay keeps its address in any case, the channel takes it only if it uses this relay. For
// another one it waits until set_elected_relay passes it on.
void store_server_reflexive_ip(transport_p2p* transport, int32_t index, const pj_sockaddr& reflexive)
{
    transport_relay& relay = transport->relays[index];
    relay.reflexive = reflexive;
    transport_hbh_channel& channel = transport->hbh_channel;
    const pj_sockaddr* address = transport_relay_address(transport, index);
    if (!address || pj_sockaddr_cmp(&channel.relay, address) != 0 ||
        pj_sockaddr_cmp(&channel.reflexive, &reflexive) == 0)
        return;
    // The first address to become known asks for no new keys; replacing a known one does, as the
    // keys hold for the old address.
    channel.needs_keys |= channel.reflexive.family != PJ_AF_UNSPEC;
    channel.reflexive = reflexive;
}
