// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/transport_p2p.h>

#include "packets/sending.h"
#include "paths/alt_network.h"
#include "paths/direct_paths.h"
#include "paths/local_candidates.h"
#include "paths/network_state.h"
#include "relays/relays.h"
#include "transport_worker.h"

// clang-format off

// What is created here is only there.
struct ko_transport_worker {};

// transport_p2p.h
pj_status_t ko_transport_set_relay_info(transport_p2p*, const transport_relay_info&) { return PJ_SUCCESS; }
void ko_transport_set_connected_peers(transport_p2p*, const char* const*, size_t, bool) {}
pj_status_t ko_transport_p2p_start_relay_binds(transport_p2p*) { return PJ_SUCCESS; }
pj_status_t ko_transport_unbind_relays(transport_p2p*) { return PJ_SUCCESS; }
bool ko_transport_set_relay_address_family(transport_p2p*, uint16_t) { return false; }
pj_status_t ko_transport_p2p_handle_server_elected_relay(transport_p2p*, const pj_sockaddr&) { return PJ_SUCCESS; }
ko_relay_latency ko_relay_latency_decode(uint32_t) { return {}; }
pj_status_t set_remote_relay_latencies(transport_p2p*, const char*, int32_t, const transport_relay_latency*, size_t) { return PJ_SUCCESS; }
bool ko_transport_prepare_batched_relay_latencies(transport_p2p*, bool) { return false; }
pj_status_t ko_transport_take_batched_relay_latencies(transport_p2p*, transport_latency_batch*) { return PJ_SUCCESS; }
pj_status_t ko_transport_p2p_gather_local_candidates(transport_p2p*) { return PJ_SUCCESS; }
void ko_transport_handle_peer_transport_protocol_event(transport_p2p*, const char*, int32_t) {}
bool ko_transport_has_server_relay_election(transport_p2p*) { return false; }
void ko_transport_add_anomaly(transport_p2p*, ko_transport_anomaly) {}
bool ko_transport_uses_xpop_relay(transport_p2p*) { return false; }

// transport_p2p_state.h
const pjmedia_transport_op TRANSPORT_P2P_OPERATIONS = {};

// paths/local_candidates.h
pj_status_t ko_transport_get_active_sock_addr(transport_p2p*, pj_sockaddr*) { return PJ_ENOTFOUND; }
void transport_close_socket(transport_p2p*, size_t, int32_t) {}
reflexive_ports& transport_reflexive_ports(transport_p2p*) { static reflexive_ports ports; return ports; }

// packets/sending.h
size_t ko_packet_overhead(const pj_sockaddr&) { return 0; }
void ko_transport_release_send_slot(transport_p2p*, ko_send_slot*) {}
ko_send_slot* ko_transport_get_send_slot(transport_p2p*) { return nullptr; }
pj_status_t ko_transport_send_packet(transport_p2p*, size_t, int32_t, ko_send_slot*, size_t, const pj_sockaddr&) { return PJ_SUCCESS; }
void ko_transport_count_sent(transport_p2p*, transport_traffic_kind, size_t, const pj_sockaddr&) {}
transport_route transport_get_route(transport_p2p* transport) { const pj_mutex_guard lock(transport->send_mutex); return transport->route; }
void ko_transport_init_relay_sock_callbacks(ko_transport_active_sock_cb*) {}
pj_status_t transport_send_standalone_trov(transport_p2p*, const trov_msg&, const pj_sockaddr&) { return PJ_SUCCESS; }
bool ko_transport_is_rtcp(const uint8_t*, size_t) { return false; }
bool ko_transport_is_video_packet(transport_p2p*, const uint8_t*, size_t) { return false; }

// relays/relays.h
uint32_t ko_relay_latency_encode(const transport_p2p*, const relay_latency&) { return 0; }
const pj_sockaddr* transport_relay_address(const transport_p2p*, int32_t) { return nullptr; }
pj_status_t transport_bind_relay(transport_p2p*, int32_t, int32_t, relay_bind_options) { return PJ_SUCCESS; }
void transport_rebind_used_relays(transport_p2p*, bool, bool) {}
pj_status_t transport_bind_used_relays(transport_p2p*, relay_bind_options) { return PJ_SUCCESS; }
pj_status_t ko_transport_send_relay_ping(transport_p2p*, const pj_sockaddr&, size_t, size_t) { return PJ_SUCCESS; }
void transport_update_used_relays(transport_p2p*) {}

// transport_worker.h
void ko_transport_post_event(transport_p2p*, transport_p2p_event, const void*, size_t) {}
pj_timer_heap_t* transport_get_timers(transport_p2p*) { return nullptr; }
void transport_wake_worker(transport_p2p*) {}
pj_status_t ko_transport_worker_create(transport_p2p* transport, ko_transport_worker** out) { *out = pj_pool_new<ko_transport_worker>(transport->pool); return *out ? PJ_SUCCESS : PJ_ENOMEM; }
void ko_transport_worker_destroy(ko_transport_worker*) {}
