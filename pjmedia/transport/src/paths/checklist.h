#pragma once

/// The checklist of direct paths: every own address with every address of the peer, the best pair first. `list_mutex`
/// is held wherever it is used.

#include <span>

#include "../packets/transaction_id.h"
#include "direct_paths.h"

constexpr size_t KO_MAX_CAND_PAIRS = 100;
constexpr size_t KO_REMEMBERED_CHECKS = 80;

enum cand_pair_state : uint8_t {
    kPairWaiting = 0,
    kPairInProgress = 1,
    kPairFailed = 2,
    kPairSucceeded = 3,  ///< the peer, and nobody else, has answered a check
};

struct ko_cand_pair {
    ko_candidate* local = nullptr;
    ko_candidate* remote = nullptr;
    int32_t priority = 0;
    cand_pair_state state = kPairWaiting;
    bool is_triggered = false;  ///< a check of the peer came this way, so the own one is due at once
    uint32_t timeouts = 0;
    pj_timestamp last_check;
    ko_transaction_id checks[KO_REMEMBERED_CHECKS] = {};  ///< a ring
    size_t next_check = 0;
};

struct ko_direct_paths {
    std::atomic<bool> is_allowed{false};
    std::atomic<bool> is_self_paused{false};
    std::atomic<uint32_t> answered_checks{0};

    ko_cand_pair pairs[KO_MAX_CAND_PAIRS];
    size_t pair_count = 0;
    std::atomic<bool> uses_signature{false};  ///< the peer writes the newer cookie, and so does this side

    // Whether to look for a direct path once more, after one was lost.

    bool is_given_up = false;
    moment given_up;
    bool has_network_changed = false;  ///< since then
    uint32_t successes = 0;            ///< times that packets went over to a direct path
    uint32_t failovers = 0;
    uint32_t followed_peer = 0;  ///< of them: the peer had gone over to the relay before
    moment last_failover;

    std::span<ko_cand_pair> list() { return {pairs, pair_count}; }
};

void update_cand_pairs_with_remote(transport_p2p* transport, ko_candidate* remote);
/// The candidate's priority is another one.
void ko_p2p_update_cand_pair_priority(transport_p2p* transport, const ko_candidate* remote);
/// Selects the best pair that works, or the relay when none does or direct paths are given up.
void update_best_cand_pair(transport_p2p* transport);

/// Takes a candidate of the peer, which may be known already.
pj_status_t add_remote_candidate(transport_p2p* transport, const ko_candidate& candidate);

/// Relays see this client at ports that lie close together: the peer may guess the next one.
bool can_predict_ports(transport_p2p* transport);

/// Two private addresses are not tried on some networks. Without a network nothing is sent between them either.
bool is_private_pair_barred(const transport_p2p* transport, const ko_candidate& local, const ko_candidate& remote,
                            bool is_sending);
