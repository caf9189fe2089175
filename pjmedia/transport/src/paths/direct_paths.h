#pragma once

/// Direct paths to the peer: pairs of candidates, their checks, and the selected pair. Unless told otherwise,
/// `list_mutex` is held.

#include <span>

#include "../transport_p2p_state.h"

/// Whether direct paths may be looked for now, or again.
bool ko_p2p_may_try(transport_p2p* transport);
/// One step of the checks; each time the worker's timer runs.
void ko_p2p_send_checks(transport_p2p* transport);
/// A check or its answer, from whomever: see is_peer_msg().
void ko_p2p_on_peer_msg(transport_p2p* transport, std::span<const uint8_t> datagram, const pj_sockaddr& source);

/// Index of the pair whose peer has that address; negative when there is none.
int32_t ko_p2p_find_pair(const transport_p2p* transport, const pj_sockaddr& source);
/// A new local candidate is tried with all of the peer's.
void update_cand_pairs_with_local(transport_p2p* transport, ko_candidate* local);
/// Sockets and candidates go: so do the pairs.
void ko_p2p_clear_pairs(transport_p2p* transport);
/// Packets can't be sent on it: the next best takes its place, or the relay.
void ko_p2p_fail_pair(transport_p2p* transport, int32_t pair);

/// Packets go through the relay again, and the checks start anew.
void transport_fall_back_to_relay(transport_p2p* transport);
/// Group calls have no direct paths. True when one was in use.
bool ko_p2p_give_up(transport_p2p* transport);
/// The transport was reset for another network: a path that was given up may be there again.
void ko_p2p_on_network_change(transport_p2p* transport);
