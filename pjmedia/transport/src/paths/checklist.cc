/// Direct paths to the peer: the list of pairs, and which of them is in use.

#include "checklist.h"

#include <algorithm>
#include <utility>

#include <ko/net.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pjmedia/transport_options.h>

#include "../address_text.h"
#include "../packets/sending.h"
#include "network_record.h"

namespace {

// Keeps the candidate pairs sorted by priority and picks from them the path that packets take. A
// new or reranked candidate leads to pairs being added or rescored, then to a stable sort, then to
// update_best_cand_pair(), which takes the first pair that has succeeded or else the relay.
// Failing a pair and clearing the list end in that same function. The choice is written to
// `selected_pair` and to the route. Sorting moves pairs, so an index into the list holds only
// until the next sort, and callers have to keep `list_mutex` for as long as they use one.
constexpr char SENDER[] = "ko_p2p.cc";

void set_priority(ko_cand_pair& pair)
{
    // The lower priority weighs most, and swapping the two sides gives the same number. Priorities
    // 2 and 1 give 1 * 256 + 2 = 258, 2 and 2 give 514, 4 and 2 give 516.
    const auto [low, high] = std::minmax<int32_t>({pair.local->priority, pair.remote->priority});
    pair.priority = low * 256 + high;
}

void add_cand_pair(transport_p2p* transport, ko_candidate* local, ko_candidate* remote)
{
    if (local->address.family != remote->address.family) {
        PJ_LOG(4, SENDER, "p2p add_cand_pair: refused candidate pair due to protocol mismatch");
        return;
    }
    if (pj_sockaddr_cmp(&local->address, &remote->address) == 0) {
        PJ_LOG(4, SENDER, "p2p add_cand_pair: identical local and remote candidates");
        return;
    }
    // Asked with `is_sending` false, so having no network at the moment doesn't keep a pair off
    // the list.
    if (is_private_pair_barred(transport, *local, *remote, false)) {
        PJ_LOG(2, SENDER, "p2p add_cand_pair: skip candidate pair due to private addr disabling");
        return;
    }
    ko_direct_paths& paths = *transport->direct_paths;
    // The slot may still hold a pair from before ko_p2p_clear_pairs(), which resets only the
    // count, so its state and remembered checks are wiped here. pair_up() has made sure that there
    // is room.
    ko_cand_pair& pair = paths.pairs[paths.pair_count++] = {};
    pair.local = local;
    pair.remote = remote;
    set_priority(pair);
    PJ_LOG(3, SENDER,
           "add_cand_pair: Added p2p candidate pair, (lcand,%s, rcand,%s), priority,%d, total num_cand_pairs,%zu",
           address_text(local->address).text, address_text(remote->address).text, pair.priority, paths.pair_count);
}

// An insertion sort, highest priority first: each pair is rotated to just before the first one
// with a lower priority. With 514, 258 and a new 516 at the end, the new pair goes to the front; a
// new 514 would land between the two. `selected_pair` may be out of date until
// update_best_cand_pair() has run.
void sort_pairs(transport_p2p* transport)
{
    const std::span<ko_cand_pair> pairs = transport->direct_paths->list();
    // In place, and pairs of one priority keep their order: what is selected stays so.
    for (auto pair = pairs.begin(); pair != pairs.end(); ++pair)
        std::rotate(std::ranges::upper_bound(pairs.begin(), pair, pair->priority, std::ranges::greater{},
                                             &ko_cand_pair::priority),
                    pair, pair + 1);
    PJ_LOG(4, SENDER, "P2P Candidate pair checklist (sorted):");
    for (const ko_cand_pair& pair : pairs)
        PJ_LOG(4, SENDER, "%zd: Local: %s, Remote: %s, priority: 0x%x", &pair - pairs.data(),
               address_text(pair.local->address).text, address_text(pair.remote->address).text, pair.priority);
}

void pair_up(transport_p2p* transport, std::span<ko_candidate> locals, std::span<ko_candidate> remotes, const char* who)
{
    // Tested for the whole batch before a pair is added, and locals that aren't hosts count too,
    // though they get no pair. With 96 pairs in the list, 5 locals and 1 remote would make 101, so
    // none is added.
    if (locals.size() * remotes.size() + transport->direct_paths->pair_count > KO_MAX_CAND_PAIRS) {
        PJ_LOG(1, SENDER, "Error: Too many P2P cand pairs in %s.", who);
        return;
    }
    for (ko_candidate& remote : remotes)
        for (ko_candidate& local : locals)
            if (local.is_host)
                add_cand_pair(transport, &local, &remote);
    sort_pairs(transport);
    update_best_cand_pair(transport);
}

/// Where packets go from now on; index -1 is the relay.
void select_pair(transport_p2p* transport, int32_t index, const pj_sockaddr& peer_address)
{
    {
        const ko_mutex_guard lock(transport->relay_context_mutex);
        // Needs the old `selected_pair`, so it comes before the assignment. Only a move from the
        // relay to a pair counts: -1 to 0 adds one, 0 to 2 adds nothing.
        transport->direct_paths->successes += index >= 0 && transport->selected_pair < 0;
        transport->selected_pair = index;
    }
    transport_update_route(transport, [&](transport_route& route) {
        route.pair = index;
        route.peer_address = peer_address;
    });
}

}  // namespace

pj_status_t ko_direct_paths_create(transport_p2p* transport, ko_direct_paths** out)
{
    *out = pj_pool_new<ko_direct_paths>(transport->pool);
    return *out ? PJ_SUCCESS : PJ_ENOMEM;
}

void update_cand_pairs_with_local(transport_p2p* transport, ko_candidate* local)
{
    pair_up(transport, {local, 1}, transport->candidates.remote, __func__);
}

void update_cand_pairs_with_remote(transport_p2p* transport, ko_candidate* remote)
{
    pair_up(transport, transport->candidates.local, {remote, 1}, __func__);
}

void ko_p2p_update_cand_pair_priority(transport_p2p* transport, const ko_candidate* remote)
{
    for (ko_cand_pair& pair : transport->direct_paths->list()) {
        // Compared by pointer: the caller must pass the entry in the candidate list itself, not a
        // copy of it.
        if (pair.remote != remote)
            continue;
        const int32_t before = pair.priority;
        set_priority(pair);
        PJ_LOG(3, SENDER, "Updated priority of P2P cand pair, %d -> %d", before, pair.priority);
    }
    // Left until after the loop, since moving pairs during it could make it skip some or visit
    // them twice.
    sort_pairs(transport);
    update_best_cand_pair(transport);
}

void update_best_cand_pair(transport_p2p* transport)
{
    ko_direct_paths& paths = *transport->direct_paths;
    // The list is sorted best first, so the first success found is the best one.
    const auto best = std::ranges::find(paths.list(), kPairSucceeded, &ko_cand_pair::state);
    const bool may_use = transport->direct_paths->is_allowed && !paths.is_given_up;
    if (!may_use)
        PJ_LOG(3, SENDER, "update_best_cand_pair: p2p disabled");
    const bool is_direct = may_use && best != paths.list().end();
    const pj_sockaddr before = transport_get_route(transport).peer_address;
    const pj_sockaddr now = is_direct ? best->remote->address : pj_sockaddr{};
    // Done even if the path stays the same, because the pair's index may have changed.
    select_pair(transport, is_direct ? static_cast<int32_t>(best - paths.list().begin()) : -1, now);
    // Other pairs may have moved the selected one in the list: that is the same path.
    if (before.family == now.family && (!is_direct || pj_sockaddr_cmp(&before, &now) == 0))
        return;
    if (is_direct) {
        PJ_LOG(3, SENDER, "Highest priority p2p cand pair idx: %d", transport->selected_pair.load());
        // Both moments restart at the switch, so that their age isn't counted from an earlier
        // path.
        transport->received.last_from_selected_pair.mark();
        transport->received.pair_selected.mark();
    }
    transport_notify_path_change(transport);
}

// Several pairs may share a remote address; the one returned is the first, which has the highest
// priority.
int32_t ko_p2p_find_pair(const transport_p2p* transport, const pj_sockaddr& source)
{
    const std::span<ko_cand_pair> pairs = transport->direct_paths->list();
    const auto pair = std::ranges::find_if(
        pairs, [&](const ko_cand_pair& entry) { return pj_sockaddr_cmp(&entry.remote->address, &source) == 0; });
    return pair == pairs.end() ? -1 : static_cast<int32_t>(pair - pairs.begin());
}

void ko_p2p_fail_pair(transport_p2p* transport, int32_t pair)
{
    const std::span<ko_cand_pair> pairs = transport->direct_paths->list();
    // A negative result of ko_p2p_find_pair() may be passed on as it is. The sign is tested first,
    // as the cast would turn -1 into a huge index.
    if (pair < 0 || static_cast<size_t>(pair) >= pairs.size())
        return;
    pairs[pair].state = kPairFailed;
    update_best_cand_pair(transport);
}

void ko_p2p_clear_pairs(transport_p2p* transport)
{
    transport->direct_paths->pair_count = 0;
    // With an empty list no pair can be found, so this puts the route back to the relay.
    update_best_cand_pair(transport);
}

bool is_private_pair_barred(const transport_p2p* transport, const ko_candidate& local, const ko_candidate& remote,
                            bool is_sending)
{
    // Bits of the mode: not on Wifi, not on cellular networks.
    const int32_t mode = transport->options->tp.disable_p2p_on_local_net_mode;
    // Both addresses must be private for the mode to matter. Mode 0 bars nothing, not even sending
    // without a network.
    if (mode == 0 || !ko_sockaddr_is_private(&local.address) || !ko_sockaddr_is_private(&remote.address))
        return false;
    const ko_network_medium medium = transport->network_state->medium;
    // Mode 1 bars the pair on Wifi, 2 on cellular networks, 3 on both. Without a network, each
    // nonzero mode bars sending but not adding.
    const bool is_barred = (medium == kNetworkMediumNone && is_sending) ||
                           (medium == kNetworkMediumWifi && (mode == 1 || mode == 3)) ||
                           (medium == kNetworkMediumCellular && (mode == 2 || mode == 3));
    if (is_barred)
        PJ_LOG(2, SENDER, "Found private candidate pair (%s, %s) and skip %s pair on %s network",
               address_text(local.address).text, address_text(remote.address).text,
               is_sending ? "sending to" : "adding", network_medium_name(medium));
    return is_barred;
}
