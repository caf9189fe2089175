/// Direct paths to the peer: the addresses of both sides, and when to look for a path again after one was lost.

#include <algorithm>

#include <ko/net.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/transport_options.h>

#include "../address_text.h"
#include "../packets/sending.h"
#include "../relays/relays.h"
#include "alt_network.h"
#include "checklist.h"
#include "local_candidates.h"
#include "network_state.h"

namespace {

// Keeps the peer's candidates and decides when a direct path may be tried. Candidates told by the
// peer and those learnt from checks share one fixed list; a new address either updates a known
// entry or takes a place, and then pairs are made with it. Pairs point into that list, so entries
// are changed or reused where they stand. When a direct path is lost, the pairs go back to waiting
// and P2P may be given up until time or a network change allows another try. The candidate lists
// and pairs are changed under `list_mutex`.
constexpr char SENDER[] = "ko_transport.cc";

void log_candidate(const char* what, const ko_candidate& candidate)
{
    PJ_LOG(3, SENDER, "%s candidate: addr=%s pri=%d is_host=%d pred=%d", what, address_text(candidate.address).text,
           candidate.priority, candidate.is_host, candidate.is_port_predicting);
}

bool is_in_use(transport_p2p* transport, const ko_candidate& remote)
{
    // Compares pointers, not addresses: a pair refers to the very entry in the list.
    return std::ranges::any_of(transport->direct_paths->list(), [&](const ko_cand_pair& pair) {
        return pair.remote == &remote && pair.state == kPairSucceeded;
    });
}

/// The same address, or one whose port may have moved. A path that works keeps its port: only checks tell of a better
/// one.
ko_candidate* find_remote_candidate(transport_p2p* transport, const pj_sockaddr& address)
{
    auto& known = transport->candidates.remote;
    // The whole list is searched for an exact match first. With ports 4000 and 5000 known on one
    // host, 5000 must find its own entry, not the first one with that host.
    for (ko_candidate& candidate : known)
        if (pj_sockaddr_cmp(&candidate.address, &address) == 0)
            return &candidate;
    if (transport->options->tp.enable_port_predicting)
        for (ko_candidate& candidate : known)
            if (ko_sockaddr_equal_addr(&candidate.address, &address) && !is_in_use(transport, candidate))
                return &candidate;
    return nullptr;
}

void update_remote_candidate(transport_p2p* transport, ko_candidate& known, const ko_candidate& candidate)
{
    // The pairs see the new address at once, as they point to this entry.
    known.address = candidate.address;
    // Once the peer has told the address himself, it stays told, and a later check can't make it
    // replaceable again.
    known.is_learnt &= candidate.is_learnt;
    // The flag is only ever set here; a later candidate without it doesn't take it back.
    if (transport->options->tp.enable_port_predicting && candidate.is_port_predicting) {
        known.is_port_predicting = true;
        log_candidate("Update remote candidate with port predicting:", known);
    }
    // The address may have changed above nonetheless. Only a new priority concerns the pairs.
    if (known.priority == candidate.priority) {
        PJ_LOG(2, SENDER, "Skipping duplicate remote candidate");
        return;
    }
    known.priority = candidate.priority;
    ko_p2p_update_cand_pair_priority(transport, &known);
}

/// An address that only a check told, unless packets go there. So whoever sends the peer's checks again, from many
/// ports, drives out nothing but his own.
bool makes_room(const transport_p2p* transport, const ko_candidate& candidate)
{
    // The selected index is tested first because it is negative while no pair is selected.
    const int32_t selected = transport->selected_pair;
    return candidate.is_learnt && (selected < 0 || transport->direct_paths->pairs[selected].remote != &candidate);
}

/// A place in the list for a new address; none when it is full.
ko_candidate* find_place(transport_p2p* transport)
{
    auto& known = transport->candidates.remote;
    // The place still holds old contents; the caller must fill it before making pairs with it.
    if (known.count < KO_MAX_CANDIDATES)
        return &known[known.count++];
    // Runs from the last entry to the first; testing before the decrement keeps the unsigned index
    // from running below zero.
    for (size_t i = known.count; i-- > 0;) {
        if (!makes_room(transport, known[i]))
            continue;
        ko_direct_paths& paths = *transport->direct_paths;
        // Pairs with the old entry must go before its place is used for another address, or they
        // would silently point to the new one. With 6 pairs of which 2 refer to it, 4 remain,
        // moved together in their order.
        paths.pair_count -= std::ranges::remove(paths.list(), &known[i], &ko_cand_pair::remote).size();
        // Removing pairs shifts the indexes of those behind them, so the selection is made anew.
        update_best_cand_pair(transport);
        return &known[i];
    }
    return nullptr;
}

/// Asked after a path was lost.
bool may_retry(const transport_p2p* transport)
{
    // Any other mode, such as 1, gives no retry here once P2P was given up.
    enum : int32_t { AFTER_TIME = 2, AFTER_NETWORK_CHANGE = 3, AFTER_EITHER = 4 };
    const ko_direct_paths& paths = *transport->direct_paths;
    const ko_relay_election_params& re = transport->options->re;
    const int32_t mode = re.p2p_retry_mode;
    const uint32_t age = paths.given_up.age_ms();
    if ((mode == AFTER_TIME || mode == AFTER_EITHER) && age >= re.p2p_retry_timeout) {
        PJ_LOG(3, SENDER, "Enabling P2P back after %u ms, threshold is %u ms", age, re.p2p_retry_timeout);
        return true;
    }
    if ((mode == AFTER_NETWORK_CHANGE || mode == AFTER_EITHER) && paths.has_network_changed) {
        PJ_LOG(3, SENDER, "Enabling P2P back after network change");
        return true;
    }
    return false;
}

/// Pairs that worked are checked anew, perhaps later.
void reset_p2p(transport_p2p* transport)
{
    ko_direct_paths& paths = *transport->direct_paths;
    // Only the first loss starts the waiting time; resetting again while given up doesn't prolong
    // it. The network change is forgotten, so only a later one counts for a retry. Mode 0 doesn't
    // give up at all.
    if (transport->options->re.p2p_retry_mode != 0 && !paths.is_given_up) {
        paths.is_given_up = true;
        paths.given_up.mark();
        paths.has_network_changed = false;
    }
    // Failed pairs stay failed, and waiting ones need nothing.
    for (ko_cand_pair& pair : paths.list()) {
        if (pair.state != kPairInProgress && pair.state != kPairSucceeded)
            continue;
        pair.state = kPairWaiting;
        pair.is_triggered = false;
        pair.timeouts = 0;
        std::ranges::fill(pair.checks, ko_transaction_id{});  // late answers prove nothing
    }
    update_best_cand_pair(transport);
}

}  // namespace

// ---- candidates ----

size_t ko_transport_p2p_get_local_candidates(transport_p2p* transport, ko_candidate* out, size_t capacity)
{
    const ko_mutex_guard lock(transport->list_mutex);
    auto& locals = transport->candidates.local;
    if (transport->options->tp.enable_port_predicting && can_predict_ports(transport)) {
        for (ko_candidate& candidate : locals) {
            // Compares without the port, since it is the port that varies from relay to relay.
            if (!ko_sockaddr_equal_addr(&candidate.address, &transport_reflexive_ports(transport).first))
                continue;
            candidate.is_port_predicting = true;
            PJ_LOG(4, SENDER, "PORT PREDICTING: enable port predicting for cand %s",
                   address_text(candidate.address).text);
        }
    }
    // Candidates beyond the capacity are left out without an error; the return value is the number
    // copied.
    const size_t count = std::min(locals.size(), capacity);
    std::copy_n(locals.begin(), count, out);
    return count;
}

bool can_predict_ports(transport_p2p* transport)
{
    const reflexive_ports& ports = transport_reflexive_ports(transport);
    // The ports must differ, but not by more than the range. With a range of 10, 4000 to 4003 can
    // be predicted; 4000 alone and 4000 to 5000 can't.
    return ports.highest != ports.lowest &&
           ports.highest - ports.lowest <= transport->options->tp.port_predicting_range;
}

pj_status_t ko_transport_p2p_add_remote_candidates(transport_p2p* transport, const ko_candidate* candidates,
                                                   size_t count)
{
    if (!transport || !candidates || count == 0) {
        PJ_LOG(1, SENDER, "Error: Invalid candidate count: %zu", count);
        return pj_invalid_arg();
    }
    const ko_mutex_guard lock(transport->list_mutex);
    const std::span told(candidates, count);
    // Counts the entries that can't be replaced. Together with the places that the told ones need,
    // this decides about the whole batch before anything is changed. With 3 staying and 2 told,
    // one of them among the 3, the sum is 4.
    const auto staying = std::ranges::count_if(
        transport->candidates.remote, [transport](const ko_candidate& known) { return !makes_room(transport, known); });
    // One that was learnt from a check needs its place from now on, too.
    const auto added = std::ranges::count_if(told, [transport](const ko_candidate& candidate) {
        // An address that appears twice in the batch and is not known yet counts twice.
        const ko_candidate* known = find_remote_candidate(transport, candidate.address);
        return !known || makes_room(transport, *known);
    });
    if (staying + added > static_cast<ptrdiff_t>(KO_MAX_CANDIDATES)) {
        PJ_LOG(1, SENDER, "Error: Too many candidates: %td, ignore", staying + added);
        // The peer has gone to where no direct path leads: packets of his that come through a relay tell the truth.
        transport->received.pair_selected.clear();
        return PJ_ETOOMANY;
    }
    for (const ko_candidate& candidate : told)
        add_remote_candidate(transport, candidate);
    PJ_LOG(3, SENDER, "Remote candidate count now: %zu", transport->candidates.remote.count);
    return PJ_SUCCESS;
}

pj_status_t add_remote_candidate(transport_p2p* transport, const ko_candidate& candidate)
{
    // A known address succeeds without a new place or new pairs, so sending the same candidates
    // again does no harm to the list.
    if (ko_candidate* known = find_remote_candidate(transport, candidate.address)) {
        update_remote_candidate(transport, *known, candidate);
        return PJ_SUCCESS;
    }
    ko_candidate* place = find_place(transport);
    if (!place)
        return PJ_ETOOMANY;
    *place = candidate;
    log_candidate("add new remote candidate:", candidate);
    // Comes after the entry is filled, as the pairs are made from its contents.
    update_cand_pairs_with_remote(transport, place);
    return PJ_SUCCESS;
}

void ko_transport_p2p_clear_local_candidates(transport_p2p* transport)
{
    PJ_LOG(3, SENDER, "Clear host candidates and activesocks");
    ko_transport_alt_network_set_state(transport, kAltNetworkIdle);
    const ko_mutex_guard lock(transport->list_mutex);
    for (const ko_transport_protocol protocol : {kTransportProtocolUDP, kTransportProtocolTCP})
        transport_close_socket(transport, 0, protocol);
    transport->connection_count = 0;
    // The pairs point to local candidates, so they are cleared along with them under the same
    // lock. Remote candidates stay.
    transport->candidates.local.count = 0;
    ko_p2p_clear_pairs(transport);
}

// ---- the path in use ----

void ko_transport_reset_p2p(transport_p2p* transport)
{
    const ko_mutex_guard lock(transport->list_mutex);
    reset_p2p(transport);
}

void transport_fall_back_to_relay(transport_p2p* transport)
{
    // Unlike ko_transport_reset_p2p, this takes no `list_mutex` of its own.
    reset_p2p(transport);
    // ko_p2p_may_try compares this count with the allowed number of failovers.
    transport->direct_paths->failovers++;
    transport->direct_paths->last_failover.mark();
    {
        // Held for the rebinding alone and released before the event is logged.
        const ko_mutex_guard lock(transport->relay_api_mutex);
        transport_rebind_used_relays(transport, true, true);
    }
    ko_transport_log_ts_event(transport, KO_TS_TRANSPORT_FAILOVER, pj_now(), 0);
}

bool ko_p2p_give_up(transport_p2p* transport)
{
    // Has to be read before the update below, which may take the selection away.
    const bool was_direct = ko_transport_has_selected_pair(transport);
    // Also stops the sending of checks and the handling of the peer's messages.
    transport->direct_paths->is_allowed = false;
    update_best_cand_pair(transport);
    return was_direct;
}

void ko_p2p_on_network_change(transport_p2p* transport)
{
    // Has an effect only in may_retry, and is cleared when P2P is given up the next time.
    transport->direct_paths->has_network_changed = true;
}

bool ko_p2p_may_try(transport_p2p* transport)
{
    ko_direct_paths& paths = *transport->direct_paths;
    if (!transport->direct_paths->is_allowed ||
        (transport->options->tp.disable_p2p_for_xpop && ko_transport_uses_xpop_relay(transport)))
        return false;
    const uint32_t max_failovers = transport->options->max_p2p_failover_attempts;
    // A limit of 0 means none. With 3, the third failover ends the tries, and neither time nor a
    // network change helps, because this is asked before may_retry.
    if (max_failovers > 0 && paths.failovers >= max_failovers) {
        paths.is_given_up = true;
        return false;
    }
    if (paths.is_given_up && !may_retry(transport))
        return false;
    // Asking changes the state: once a retry is granted, the next loss can give up again and start
    // a new waiting time.
    paths.is_given_up = false;
    return true;
}
