#pragma once

/// What the transport knows of its relays and of the call's peers. All of it is guarded by `relay_api_mutex`, but for
/// what is atomic, and for the addresses: those change only under the first four mutexes, so any of them is enough to
/// read them.

#include <algorithm>
#include <atomic>
#include <span>

#include <ko/media_terms.h>
#include <ko/participant_snapshot.h>
#include <pj/running_stat.h>
#include <pjmedia/relay_list.h>
#include <pjmedia/stream_subscription.h>

#include "../moment.h"
#include "../packets/transaction_id.h"

constexpr size_t KO_MAX_TRANSPORT_PEERS = 31;

// ---- latencies ----

enum relay_latency_kind : uint8_t {
    kLatencyUnknown = 0,  ///< nobody told
    kLatencyNone = 1,     ///< told to be unreachable
    kLatencyValid = 2,
};

/// How long packets take to a relay. It may be negative: the clocks of both ends are compared.
struct relay_latency {
    relay_latency_kind kind = kLatencyUnknown;
    bool is_absolute = false;  ///< there and back on this client's clock
    int32_t ms = 0;

    bool is_valid() const { return kind == kLatencyValid; }
};

// ---- requests whose answers are recognised by their transaction ids ----

/// A bind that was sent.
struct relay_bind_request {
    ko_transaction_id tid = {};
    pj_timestamp sent;
    int64_t sent_wall_ms = 0;           ///< the same in milliseconds since 1970
    bool carried_subscription = false;  ///< a subscription was due when it left
};

struct relay_ping {
    ko_transaction_id tid = {};
    pj_timestamp sent;
    bool is_fast_only = false;  ///< sent between the regular ones, for the network's health
    bool is_answered = false;
};

/// The last so many of them; `count` goes on rising.
template <class Request>
struct relay_request_ring {
    static constexpr size_t SIZE = 64;
    Request entries[SIZE];
    uint32_t count = 0;

    Request& add() { return entries[count++ % SIZE] = {}; }
    size_t held() const { return count < SIZE ? count : SIZE; }
    /// `age` 0 is the newest.
    const Request& newest(size_t age) const { return entries[(count - 1 - age) % SIZE]; }
    Request* find(const ko_transaction_id& tid);
};

/// How requests to relays are numbered and signed, and what they bear.
struct relay_requests {
    ko_transaction_id last_id = {};  ///< the next one takes ko_stun_next_tid()
    ko_transaction_id base_id = {};  ///< the same when other relay information came last
    uint8_t key[24] = {};            ///< of messages to and from relays
    uint32_t key_length = 0;
    ko_stream_subscription_request subscription;

    std::span<const uint8_t> mi_key() const { return {key, key_length}; }
};

/// The elected relay, and this client as it sees it: the keys between the two hold for these addresses.
struct transport_hbh_channel {
    pj_sockaddr relay;
    pj_sockaddr reflexive;
    bool needs_keys = false;  ///< one of them has changed
};

// ---- relays ----

/// This client's standing with a relay over one protocol.
struct relay_bind_state {
    std::atomic<bool> is_bound{false};  ///< it has let this client in
    bool alt_family_answered = false;   ///< a ping to its address of the other family came back
    uint32_t retries = 0;
    moment last_bind;
    bool sent_allocate = false;
    relay_request_ring<relay_bind_request> requests;
    bool subscription_pending = false;  ///< the relay has to learn of a stream subscription
    moment rebind;                      ///< set while a rebind has not been answered

    /// Whoever reads packets may ask meanwhile whether it is bound.
    void start_anew()
    {
        is_bound = false;
        alt_family_answered = sent_allocate = subscription_pending = false;
        retries = 0;
        requests = {};
        last_bind.clear();
        rebind.clear();
    }
};

/// Where a relay is reached over one protocol. An address without a family is none.
struct relay_address_pair {
    pj_sockaddr primary;    ///< in the call's address family
    pj_sockaddr alternate;  ///< in the other one
};

struct transport_relay {
    uint8_t relay_id = 0;
    bool is_xpop = false;
    relay_address_pair addresses[KO_TRANSPORT_PROTOCOLS];
    relay_token token;

    std::atomic<bool> is_allocated{false};  ///< it has let this client in, over any protocol, since the last reset
    relay_bind_state binds[KO_TRANSPORT_PROTOCOLS];
    moment last_rx;         ///< media or an answer to a bind
    moment unanswered;      ///< the first bind or ping after which, over the protocol in use, no answer came
    pj_sockaddr reflexive;  ///< this client's address as the relay sees it
    relay_latency own_latencies[KO_TRANSPORT_PROTOCOLS];
    bool is_latency_reported = false;
    relay_latency peer_latencies[KO_MAX_TRANSPORT_PEERS][KO_TRANSPORT_PROTOCOLS];  ///< by index of the peer
    uint8_t used_by_peers = 0;  ///< 0: by none, 1: only by peers who pause, 2: by others too

    // ---- pings ----

    relay_request_ring<relay_ping> pings;
    moment last_ping_sent;
    moment last_fast_ping;
    moment last_ping_answer;
    uint32_t ping_count = 0;  ///< regular ones
    uint32_t fast_ping_count = 0;
    uint32_t ping_answers = 0;
    running_stat ping_latency;      ///< of regular pings
    running_stat all_ping_latency;  ///< of the fast ones too
    float average_latency = 0;      ///< each new one counts half
    float ping_loss = 0;

    void note_question()
    {
        if (!unanswered.is_set())
            unanswered.mark();
    }
};

// ---- peers ----

struct transport_peer {
    char jid_text[80] = {};
    uint16_t pid = KO_NO_PID;
    ko_device_ssrcs ssrcs;
    int32_t best_tx_relay = -1;  ///< index of the relay elected for what the peer sends
    ko_network_medium network_medium = kNetworkMediumNone;
    int32_t protocol = kTransportProtocolUDP;  ///< as the peer told it
    bool is_connected = false;                 ///< only these count when a relay is elected
    bool is_stream_paused = false;
    int32_t latency_round = -1;   ///< the last one seen; -1: none
    int32_t absolute_rtt_ms = 0;  ///< through the relays of both sides; 0: not known
    bool is_elsewhere = false;    ///< his packets don't come through the relay in use

    // Bytes received from the peer, under `rx_mutex`.

    uint64_t rx_from_current_relay = 0;
    uint64_t rx_from_other_relay = 0;
    uint64_t rx_without_relay = 0;
};

template <class Request>
Request* relay_request_ring<Request>::find(const ko_transaction_id& tid)
{
    for (size_t i = 0; i < held(); i++)
        if (entries[i].tid == tid)
            return &entries[i];
    return nullptr;
}
