#pragma once

/// The record of the network transport. Its files share it; who else uses the transport goes through
/// pjmedia/transport_p2p.h.

#include <atomic>

#include <ko/mutex.h>
#include <ko/stopwatch.h>
#include <pj/sync.h>
#include <pj/timer.h>
#include <pjmedia/transport.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/ts_logger.h>

constexpr size_t KO_MAX_TRANSPORT_PEERS = 31;
constexpr size_t KO_P2P_KEY_SIZE = 16;
constexpr size_t KO_TRANSACTION_ID_SIZE = 12;

struct ko_traffic_shaper;

struct transport_peer {
    char jid_text[80] = {};
    uint16_t pid = KO_NO_PID;
    ko_device_ssrcs ssrcs;
    int32_t best_tx_relay = -1;  ///< index of the relay elected for what goes to the peer
    ko_network_medium network_medium = kNetworkMediumNone;
    int32_t protocol = kTransportProtocolUDP;  ///< as the peer told it
    bool is_connected = false;                 ///< only these count when a relay is elected
};

/// A relay and this client's standing with it.
struct transport_relay {
    std::atomic<bool> is_allocated{false};  ///< it has let this client in, since the last reset
};

struct transport_p2p : pjmedia_transport {
    pj_pool_t* pool = nullptr;
    transport_p2p_setting setting;
    std::atomic<bool> is_destroying{false};

    // Taken in this order, and never while a callback of the user runs. All are recursive.

    ko_mutex* rx_mutex = nullptr;             ///< what comes from relays and peers
    ko_mutex* list_mutex = nullptr;           ///< candidates and their pairs, sockets, sending
    ko_mutex* relay_api_mutex = nullptr;      ///< relays, their election, subscriptions, peers
    ko_mutex* relay_context_mutex = nullptr;  ///< standing with the relays, batched latencies, the selected pair
    ko_mutex* alt_network_mutex = nullptr;    ///< the second network, and whether sockets can still send
    pj_mutex_t* stats_mutex = nullptr;        ///< taken last, for single values

    transport_p2p_options options;  ///< replaced under the first four mutexes; any of them is enough to read
    uint8_t scrambler_key[4] = {};  ///< the same
    std::atomic<bool> is_p2p_allowed{false};
    std::atomic<uint32_t> payload_types{0};  ///< packed like those of the setting; 0: the engine's own ranges

    // ---- relays and peers, under `relay_api_mutex` ----

    transport_peer peers[KO_MAX_TRANSPORT_PEERS];
    size_t peer_count = 0;
    transport_relay relays[KO_MAX_RELAYS];
    size_t relay_count = 0;
    int32_t elected_relay = -1;
    std::atomic<int32_t> relay_transaction_id{-1};         ///< of the relay information; above 0 in group calls
    uint8_t transaction_id[KO_TRANSACTION_ID_SIZE] = {};   ///< of the last request to a relay
    std::atomic<int32_t> protocol{kTransportProtocolUDP};  ///< ko_transport_protocol
    uint16_t relay_address_family = PJ_AF_INET;
    std::atomic<bool> has_rx_subscription{false};  ///< relays send only the streams that were asked for

    // ---- direct paths, under `list_mutex` ----

    ko_candidate local_candidates[KO_MAX_CANDIDATES];
    size_t local_candidate_count = 0;
    ko_candidate remote_candidates[KO_MAX_CANDIDATES];
    size_t remote_candidate_count = 0;
    pj_sockaddr rte_address;                      ///< this client's, as the service sees it
    std::atomic<int32_t> selected_pair{-1};       ///< -1: packets go through a relay
    std::atomic<uint32_t> p2p_activity_count{0};  ///< checks of direct paths that were answered
    uint8_t p2p_key[KO_P2P_KEY_SIZE] = {};        ///< of the peer
    uint8_t p2p_peer_key[KO_P2P_KEY_SIZE] = {};   ///< the own one

    // ---- the worker ----

    pj_sem_t* wake = nullptr;           ///< posted for whatever the worker is to see at once
    pj_timer_heap_t* timers = nullptr;  ///< polled by the worker
    pj_event_t* media_ready = nullptr;  ///< the streams are there; packets for them may wait for it

    // ---- traffic ----

    std::atomic<uint64_t> tx_bytes{0};
    std::atomic<uint64_t> rx_bytes{0};
    pj_sockaddr last_tx_address;  ///< under `stats_mutex`, like the next one
    pj_sockaddr last_rx_address;

    ko_stopwatch latencies_told;  ///< running since the first message about relay latencies; under `stats_mutex`

    ko_ts_logger* ts_logger = nullptr;  ///< under `stats_mutex`, like its registers
    int32_t ts_registers[KO_TS_EVENT_COUNT] = {};

    // ---- helpers ----

    ko_traffic_shaper* traffic_shaper = nullptr;  ///< the call's, or none: what is sent again counts there too
    ko_packet_cache* packet_cache = nullptr;
    pj_initial_bwe* initial_bwe = nullptr;
    ko_one_side_bwe* one_side_bwe = nullptr;
    std::atomic<bool> uses_one_side_bwe{false};  ///< in place of the other one, in this call
};

/// Holds the four mutexes that guard the state as a whole.
class transport_lock_all {
public:
    explicit transport_lock_all(const transport_p2p* transport)
        : rx_(transport->rx_mutex),
          list_(transport->list_mutex),
          relay_api_(transport->relay_api_mutex),
          relay_context_(transport->relay_context_mutex)
    {
    }

private:
    ko_mutex_guard rx_;
    ko_mutex_guard list_;
    ko_mutex_guard relay_api_;
    ko_mutex_guard relay_context_;
};

inline bool transport_is_group_call(const transport_p2p* transport)
{
    return transport->relay_transaction_id > 0;
}
/// None when the transport doesn't know that peer. Under `relay_api_mutex`.
transport_peer* transport_find_peer(transport_p2p* transport, std::string_view jid_text);

/// What streams and the transports above call.
extern const pjmedia_transport_op TRANSPORT_P2P_OPERATIONS;

// ---- the helpers that live as long as the transport, in its pool; destroying none does nothing ----

pj_status_t pj_initial_bwe_create(transport_p2p* transport, pj_initial_bwe** out);
void pj_initial_bwe_destroy(pj_initial_bwe* bwe);

pj_status_t ko_one_side_bwe_create(transport_p2p* transport, ko_one_side_bwe** out);
void ko_one_side_bwe_destroy(ko_one_side_bwe* bwe);

pj_status_t ko_packet_cache_create(pj_pool_t* pool, ko_packet_cache** out);
void ko_packet_cache_destroy(ko_packet_cache* cache);
void ko_packet_cache_configure(ko_packet_cache* cache, const ko_transport_params& params);
