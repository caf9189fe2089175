#pragma once

/// The record of the network transport. Its files share it; who else uses the transport goes through
/// pjmedia/transport_p2p.h.
///
/// Each part of the transport declares what the others call in a header of its folder:
/// - transport_worker.h: the worker thread and its events
/// - relays/relays.h: binding, measuring and electing relays
/// - packets/sending.h: slots, sockets, and the way of a packet out
/// - paths/direct_paths.h: candidates, checks and the selected pair
/// - paths/alt_network.h: the device's second network
/// - paths/network_state.h: what comes in, how good the network is, and what was sent
/// - probing/probing.h: bandwidth estimates before media flow

#include <atomic>

#include <ko/mutex.h>
#include <ko/stopwatch.h>
#include <pj/sync.h>
#include <pj/timer.h>
#include <pjmedia/stream_subscription.h>
#include <pjmedia/transport.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/ts_logger.h>
#include <pjmedia/utils/sliding_window.h>

#include "moment.h"
#include "packets/traffic_counters.h"
#include "paths/active_sock.h"
#include "paths/alt_af_controller.h"
#include "relays/relay_records.h"

constexpr size_t KO_P2P_KEY_SIZE = 16;
constexpr size_t KO_HBH_KEY_SIZE = 32;
constexpr size_t KO_MAX_CONNECTIONS = 5;
constexpr size_t KO_SEND_SLOTS = 8;

struct ko_alt_network;
struct ko_direct_paths;
struct ko_early_pictures;
struct ko_network_state;
struct ko_relay_state;
struct ko_send_slots;
struct ko_traffic_shaper;
struct ko_transport_active_sock;
struct ko_transport_worker;
struct ko_trov_mcs;

/// Sockets on one network interface of the device. The first connection carries the call.
struct transport_connection {
    ko_transport_active_sock* sockets[KO_TRANSPORT_PROTOCOLS] = {};  ///< under `send_mutex`
    pj_sockaddr bound_address;                                       ///< under `alt_network_mutex`

    // Under `alt_network_mutex`: which share of the sends went well, lately.

    float send_success = 0;
    bool has_sent = false;
    moment is_failing;  ///< since when too few did
};

/// Where packets go now. Replaced as a whole under `send_mutex`, so that senders wait for no other.
struct transport_route {
    bool is_started = false;
    bool is_relay_active = false;
    int32_t protocol = kTransportProtocolUDP;
    int32_t relay = -1;         ///< index of the elected relay
    pj_sockaddr relay_address;  ///< without a family: none is elected
    int32_t pair = -1;          ///< selected direct path; -1: packets go through the relay
    pj_sockaddr peer_address;   ///< of that pair
    uint32_t mtu = 0;
    uint8_t hbh_key[KO_HBH_KEY_SIZE] = {};  ///< signs what goes to the relay
    uint32_t hbh_key_length = 0;
    uint32_t hbh_tag_length = 0;  ///< 0: packets bear no tag
    ko_transport_call_state call;
};

/// What senders need of the options: a copy under `send_mutex`.
struct transport_send_options {
    ko_scrambler_params scrambler;
    uint32_t scrambler_value = 0;  ///< where its sequence stands
    bool fails_without_relay = false;
    bool checks_rtcp_length = false;
    bool is_half_duplex = false;
    bool has_trov = false;  ///< packets travel behind media-control messages
    bool reserves_trov = false;
    bool reports_on_audio = false;
    int32_t trov_seq_scheme = 0;
    uint32_t report_interval_ms = 0;
    uint32_t fast_report_interval_ms = 0;
    bool sends_rollover_counter = false;
    bool tracks_bitrate = false;
    uint32_t bitrate_log_interval_ms = 0;
    uint64_t cellular_limit_bytes = 0;  ///< over a cellular network that is not the device's first; 0: none
};

/// Ports under which relays saw this client.
struct reflexive_ports {
    pj_sockaddr first;  ///< the first address that one told; the ports are those at it
    uint16_t lowest = 0;
    uint16_t highest = 0;
    moment last_allocate;  ///< cleared by who has looked at the ports
};

/// The elected relay, and this client as it sees it: the keys between the two hold for these addresses.
struct transport_hbh_channel {
    pj_sockaddr relay;
    pj_sockaddr reflexive;
    bool needs_keys = false;  ///< one of them has changed
};

struct transport_p2p : pjmedia_transport {
    pj_pool_t* pool = nullptr;
    transport_p2p_setting setting;
    std::atomic<bool> is_destroying{false};

    // Taken in this order, and never while a callback of the user runs. All are recursive.

    ko_mutex* rx_mutex = nullptr;             ///< what comes from relays and peers
    ko_mutex* list_mutex = nullptr;           ///< candidates and their pairs, sockets
    ko_mutex* relay_api_mutex = nullptr;      ///< relays, their election, subscriptions, peers
    ko_mutex* relay_context_mutex = nullptr;  ///< standing with the relays, batched latencies, the selected pair
    ko_mutex* alt_network_mutex = nullptr;    ///< the second network, and whether sockets can still send
    pj_mutex_t* stats_mutex = nullptr;        ///< for single values; nothing is taken under it
    /// Taken last by whoever sends: slots, sockets, route, options and the scrambler. Sockets are closed outside it.
    pj_mutex_t* send_mutex = nullptr;

    transport_p2p_options options;  ///< replaced under the first four mutexes; any of them is enough to read
    std::atomic<bool> is_p2p_allowed{false};
    std::atomic<uint32_t> payload_types{0};  ///< packed like those of the setting; 0: the engine's own ranges

    // ---- relays and peers, under `relay_api_mutex` ----

    transport_peer peers[KO_MAX_TRANSPORT_PEERS];
    size_t peer_count = 0;
    transport_relay relays[KO_MAX_RELAYS];
    size_t relay_count = 0;
    int32_t elected_relay = -1;
    int32_t recommended_relay = -1;
    bool has_server_election = false;
    bool uses_xpop = false;
    std::atomic<bool> is_relay_active{false};
    moment relay_active_since;
    std::atomic<int32_t> relay_transaction_id{-1};  ///< of the relay information; above 0 in group calls
    ko_transaction_id transaction_id = {};  ///< of the last request to a relay; the next one takes ko_stun_next_tid()
    ko_transaction_id base_transaction_id = {};  ///< the same when `relay_transaction_id` changed last
    uint8_t mi_key[24] = {};                     ///< of messages to and from relays
    uint32_t mi_key_length = 0;
    std::atomic<int32_t> protocol{kTransportProtocolUDP};  ///< ko_transport_protocol
    uint16_t relay_address_family = PJ_AF_INET;
    uint32_t family_choices[2] = {};                     ///< how often IPv4 and IPv6 were chosen
    std::atomic<bool> has_rx_subscription{false};        ///< relays send only the streams that were asked for
    ko_stream_subscription_request stream_subscription;  ///< goes with binds
    ko_transport_alt_af_controller alt_af_controller;
    transport_hbh_channel hbh_channel;
    ko_relay_state* relay_state = nullptr;  ///< what only the files in relays/ use

    // ---- direct paths, under `list_mutex` ----

    ko_candidate local_candidates[KO_MAX_CANDIDATES];
    size_t local_candidate_count = 0;
    ko_candidate remote_candidates[KO_MAX_CANDIDATES];
    size_t remote_candidate_count = 0;
    reflexive_ports seen_ports;
    int32_t candidate_generation = 0;             ///< rises when the transport is reset: newer candidates come first
    pj_sockaddr rte_address;                      ///< this client's, as the service sees it
    std::atomic<int32_t> selected_pair{-1};       ///< -1: packets go through a relay
    std::atomic<uint32_t> p2p_activity_count{0};  ///< checks of direct paths that were answered
    uint8_t p2p_key[KO_P2P_KEY_SIZE] = {};        ///< of the peer: signs what is sent to him
    uint8_t p2p_peer_key[KO_P2P_KEY_SIZE] = {};   ///< the own one: he signs with it
    ko_direct_paths* direct_paths = nullptr;      ///< what only the checks use

    // ---- sockets and sending ----

    ko_transport_active_sock_cb socket_callbacks;  ///< of all sockets
    transport_connection connections[KO_MAX_CONNECTIONS];
    std::atomic<size_t> connection_count{0};
    ko_send_slots* send_slots = nullptr;  ///< KO_SEND_SLOTS of them, under `send_mutex`, like the next ones
    size_t last_send_slot = 0;
    uint32_t scrambled_count = 0;
    std::atomic<uint16_t> trov_seq{0};          ///< of the last packet behind a media-control message
    std::atomic<uint32_t> rollover_counter{0};  ///< of the last picture's packet that was sent
    moment rollover_changed;
    moment last_tx_log;
    uint32_t video_ssrcs[KO_MAX_TRANSPORT_PEERS * 2] = {};  ///< of the peers; under `send_mutex`
    size_t video_ssrc_count = 0;
    transport_route route;                ///< see transport_update_route()
    transport_send_options send_options;  ///< from `options`
    std::atomic<ko_network_medium> network_medium{kNetworkMediumNone};
    std::atomic<bool> is_on_default_network{true};  ///< the first connection has the host's default address
    std::atomic<bool> is_parallel_af_check{false};  ///< relays are asked over both address families

    // ---- receiving ----

    pjmedia_transport_user user;  ///< who takes the media; under `stats_mutex`, like the next ones
    uint32_t attach_count = 0;
    bool keeps_early_rtcp = false;
    uint8_t early_rtcp[2000] = {};  ///< the first report, while nobody is there to take it
    size_t early_rtcp_size = 0;
    std::atomic<int32_t> deliveries{0};  ///< calls of the user that run now
    std::atomic<bool> is_media_started{false};
    std::atomic<uint32_t> media_wait_ms{0};  ///< for which pictures may wait for the streams
    std::atomic<bool> are_streams_ready{false};
    ko_early_pictures* early_pictures = nullptr;  ///< those that wait
    pj_sockaddr last_relay_source;                ///< under `relay_api_mutex`

    moment last_rx;                          ///< the last datagram that counts as traffic
    moment first_rtp_rx;                     ///< no media have come yet while it isn't set
    std::atomic<uint32_t> first_rx_ssrc{0};  ///< of the first packet of all
    std::atomic<int32_t> rx_pair{-1};        ///< on which direct path the last packet came, or
    std::atomic<int32_t> rx_relay{-1};       ///< from which relay
    moment last_pair_rx;                     ///< from any direct path
    moment pair_selected;
    moment last_selected_pair_rx;               ///< from the selected one, or when it was selected
    std::atomic<bool> are_peers_paused{false};  ///< as the last peer told
    std::atomic<bool> is_self_paused{false};

    ko_transport_worker* worker = nullptr;

    // ---- traffic ----

    transport_traffic traffic;
    pj_sockaddr last_tx_address;  ///< under `stats_mutex`, like the next one
    pj_sockaddr last_rx_address;

    ko_stopwatch latencies_told;  ///< running since the first message about relay latencies; under `stats_mutex`

    ko_ts_logger* ts_logger = nullptr;  ///< under `stats_mutex`, like its registers and the time
    ko_server_time server_time;         ///< of the first relay that answered
    int32_t ts_registers[KO_TS_EVENT_COUNT] = {};

    // ---- helpers ----

    ko_traffic_shaper* traffic_shaper = nullptr;  ///< the call's, or none: what is sent again counts there too
    ko_packet_cache* packet_cache = nullptr;
    pj_initial_bwe* initial_bwe = nullptr;
    ko_one_side_bwe* one_side_bwe = nullptr;
    ko_alt_network* alt_network = nullptr;
    ko_network_state* network_state = nullptr;
    std::atomic<ko_trov_mcs*> trov_mcs{nullptr};  ///< the media-control session with the relays, or none; lives as long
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
/// A relay has told its clock: the time-series log counts from there.
void transport_tell_server_time(transport_p2p* transport, uint64_t server_time_ms, const pj_timestamp& asked);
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

// These need no end.

pj_status_t ko_direct_paths_create(transport_p2p* transport, ko_direct_paths** out);
pj_status_t ko_alt_network_create(transport_p2p* transport, ko_alt_network** out);
pj_status_t ko_network_state_create(transport_p2p* transport, ko_network_state** out);
