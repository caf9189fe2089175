#pragma once

/// The record of the network transport. Its files share it; who else uses the transport goes through
/// pjmedia/transport_p2p.h.
///
/// Each part of the transport declares what the others call in a header of its folder:
/// - transport_worker.h: the worker thread and its events
/// - relays/relays.h: binding, measuring and electing relays
/// - packets/sending.h: slots, sockets, and the way of a packet out
/// - packets/delivery.h: who takes what comes in
/// - paths/direct_paths.h: candidates, checks and the selected pair
/// - paths/alt_network.h: the device's second network
/// - paths/network_state.h: what comes in, how good the network is, and what was sent
/// - probing/probing.h: bandwidth estimates before media flow

#include <atomic>

#include <pjmedia/transport.h>
#include <pjmedia/transport_p2p.h>

#include "bounded_list.h"
#include "moment.h"
#include "packets/delivery.h"
#include "packets/sending_record.h"
#include "packets/traffic_counters.h"
#include "paths/active_sock.h"
#include "paths/alt_af_controller.h"
#include "paths/candidates.h"
#include "paths/received_traffic.h"
#include "relays/relay_records.h"
#include "transport_mutexes.h"
#include "transport_time_log.h"

constexpr size_t KO_MAX_CONNECTIONS = 5;

struct ko_alt_network;
struct ko_direct_paths;
struct ko_network_state;
struct ko_relay_state;
struct ko_transport_active_sock;
struct ko_transport_params;
struct ko_transport_worker;

/// Sockets on one network interface of the device. The first connection carries the call.
struct transport_connection {
    ko_transport_active_sock* sockets[KO_TRANSPORT_PROTOCOLS] = {};  ///< under `send_mutex`
    pj_sockaddr bound_address;                                       ///< under `alt_network_mutex`

    // Under `alt_network_mutex`: which share of the sends went well, lately.

    float send_success = 0;
    bool has_sent = false;
    moment is_failing;  ///< since when too few did
};

/// Where a part lies in a record of its own, that record tells who uses it and under which lock.
struct transport_p2p : pjmedia_transport, transport_mutexes {
    pj_pool_t* pool = nullptr;
    transport_p2p_setting setting;
    std::atomic<bool> is_destroying{false};
    transport_p2p_options* options = nullptr;  ///< filled under the first four mutexes; any of them is enough to read
    std::atomic<uint32_t> payload_types{0};    ///< packed like those of the setting; 0: the engine's own ranges

    // ---- relays and peers ----

    // Both lists are replaced under the first four mutexes: any of them is enough to look somebody up.

    bounded_list<transport_peer, KO_MAX_TRANSPORT_PEERS> peers;
    bounded_list<transport_relay, KO_MAX_RELAYS> relays;

    // Under `relay_api_mutex`, but for what is atomic.

    int32_t elected_relay = -1;
    std::atomic<bool> is_relay_active{false};
    std::atomic<int32_t> relay_transaction_id{-1};         ///< of the relay information; above 0 in group calls
    std::atomic<int32_t> protocol{kTransportProtocolUDP};  ///< ko_transport_protocol
    transport_address_families families;
    relay_requests requests;
    transport_hbh_channel hbh_channel;
    ko_relay_state* relay_state = nullptr;  ///< what the files in relays/ keep

    // ---- direct paths, under `list_mutex` ----

    transport_candidates candidates;
    direct_path_keys p2p_keys;
    std::atomic<int32_t> selected_pair{-1};   ///< -1: packets go through a relay
    ko_direct_paths* direct_paths = nullptr;  ///< what the checks keep

    // ---- packets ----

    ko_transport_active_sock_cb socket_callbacks;  ///< of all sockets
    transport_connection connections[KO_MAX_CONNECTIONS];
    std::atomic<size_t> connection_count{0};
    transport_sending sending;
    media_delivery delivery;
    received_traffic received;
    transport_traffic traffic;

    // ---- helpers ----

    ko_transport_worker* worker = nullptr;
    ko_network_state* network_state = nullptr;
    ko_alt_network* alt_network = nullptr;
    pj_initial_bwe* initial_bwe = nullptr;
    ko_one_side_bwe* one_side_bwe = nullptr;
    std::atomic<ko_trov_mcs*> trov_mcs{nullptr};  ///< media control with the relays, or none; ends with the transport
    transport_time_log time_log PJ_GUARDED_BY(stats_mutex);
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
