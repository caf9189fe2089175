#pragma once

/// Finds out what the ways to the relay and from it carry. The peer need not help.
///
/// One burst of large pings goes up: the relay's answers are small and tell when each ping arrived. Another of small
/// pings asks for large answers, whose arrival is timed here. Peers tell each other what they found, and video begins
/// at what the narrowest way carries.

#include <atomic>

#include <ko/params/init_bwe.h>
#include <pj/sync.h>

#include "probe_link.h"

constexpr size_t KO_MAX_PINGS_IN_BURST = 32;
constexpr size_t KO_MAX_PROBING_PEERS = 315;

enum ping_burst_state : uint8_t { kBurstIdle, kBurstSending, kBurstSent, kBurstDone };

/// The pings that measure one direction.
struct ping_burst {
    ping_burst_state state = kBurstIdle;
    struct {
        ko_transaction_id id = {};
        bool is_answered = false;
    } pings[KO_MAX_PINGS_IN_BURST];
    uint32_t sent = 0;
    uint32_t bytes_sent = 0;  ///< of pings or of the answers that they ask for, with IP and UDP headers
    pj_timestamp first_sent;
    pj_timestamp last_sent;

    uint32_t answers = 0;
    uint32_t bytes_measured = 0;
    uint64_t first_ms = 0;  ///< when the first one was received, by the clock of who received it
    uint64_t last_ms = 0;
    pj_timestamp last_answer;
    uint32_t bitrate = 0;  ///< 0: not known yet
};

/// A device of a peer. Bitrates are in bits per second; 0: it didn't tell.
struct probing_peer {
    char jid_text[80] = {};
    bool is_active = false;  ///< it is the one that takes part
    uint32_t tx_bitrate = 0;
    uint32_t rx_bitrate = 0;
};

/// How the first bitrate of video was chosen.
struct first_bitrate_choice {
    uint32_t bitrate = 0;  ///< before the bounds of the parameters
    bool is_peer_known = false;
    uint32_t lowest_peer_rx_bitrate = 0;
};

struct ko_one_side_bwe {
    transport_p2p* transport = nullptr;
    /// Guards the rest, but for the thread and what is atomic. Taken before `list_mutex` and `relay_api_mutex`.
    pj_mutex_t* mutex = nullptr;
    ko_init_bwe_params params;
    uint32_t min_bitrate = 0;  ///< of video, like the next two
    uint32_t max_bitrate = 0;
    uint32_t init_bitrate = 0;
    std::atomic<bool> is_enabled{false};
    std::atomic<bool> is_for_group{false};  ///< probes too, but tells nobody

    std::atomic<int32_t> relay{-1};
    std::atomic<bool> is_probing{false};
    ping_burst uplink;
    ping_burst downlink;
    bool has_told = false;  ///< the engine knows the downlink's bitrate
    pj_timestamp start_time;

    // ---- results, in bits per second; 0: not known ----

    uint32_t tx_bitrate = 0;
    uint32_t rx_bitrate = 0;
    probing_peer peers[KO_MAX_PROBING_PEERS];
    size_t peer_count = 0;
    first_bitrate_choice last_choice;
    uint32_t history_bitrate = 0;
    bool is_history_used = false;
    uint32_t clamped_bitrate = 0;  ///< last handed to the sender's estimator, or chosen to begin with
    bool is_clamped = false;

    // ---- "bwe_thread", which runs while this probes ----

    pj_mutex_t* thread_mutex = nullptr;  ///< for who starts and joins it; taken before `mutex`
    pj_pool_t* thread_pool = nullptr;
    pj_thread_t* thread = nullptr;
};

/// Only while it doesn't probe. PJ_EIGNORED when there is no relay.
pj_status_t one_side_bwe_begin(ko_one_side_bwe* bwe, probe_link& link) PJ_UNDER(bwe->mutex);
/// Sends what is due; ends probing when answers stay out.
void one_side_bwe_step(ko_one_side_bwe* bwe, probe_link& link) PJ_UNDER(bwe->mutex);
/// `tells`: the engine learns what was found, unless it knows.
void one_side_bwe_end(ko_one_side_bwe* bwe, probe_link& link, bool tells) PJ_UNDER(bwe->mutex);
void one_side_bwe_forget(ko_one_side_bwe* bwe) PJ_UNDER(bwe->mutex);

/// The relay received the ping at that time, in milliseconds.
void one_side_bwe_on_uplink_answer(ko_one_side_bwe* bwe, probe_link& link, const ko_transaction_id& id,
                                   uint64_t relay_ms) PJ_UNDER(bwe->mutex);
void one_side_bwe_on_downlink_answer(ko_one_side_bwe* bwe, probe_link& link, const ko_transaction_id& id, size_t size)
    PJ_UNDER(bwe->mutex);

/// None when there is no place for it.
probing_peer* one_side_bwe_find_peer(ko_one_side_bwe* bwe, const char* jid_text) PJ_UNDER(bwe->mutex);
/// What video is to begin with, by all that is known.
uint32_t ko_one_side_get_hibwe_bitrate(ko_one_side_bwe* bwe, probe_link& link) PJ_UNDER(bwe->mutex);
