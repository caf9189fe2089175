// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/transport_p2p.h>

#include "packets/sending.h"
#include "paths/alt_network.h"
#include "paths/direct_paths.h"
#include "paths/local_candidates.h"
#include "paths/network_state.h"
#include "probing/probing.h"
#include "relays/relays.h"
#include "transport_worker.h"

// clang-format off

// What is created here is only there.
struct pj_initial_bwe {};
struct ko_one_side_bwe {};
struct ko_direct_paths {};
struct ko_alt_network {};
struct ko_transport_worker {};

// transport_p2p.h
void ko_transport_allow_alt_network(transport_p2p*, bool) {}
void ko_transport_configure_initial_bwe(transport_p2p*, const ko_media_params&, const ko_initial_bwe_switches&) {}
void ko_transport_configure_one_side_bwe(transport_p2p*, const ko_media_params&, const ko_initial_bwe_switches&) {}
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
size_t ko_transport_p2p_get_local_candidates(transport_p2p*, ko_candidate*, size_t) { return 0; }
pj_status_t ko_transport_p2p_gather_local_candidates(transport_p2p*) { return PJ_SUCCESS; }
void ko_transport_p2p_clear_local_candidates(transport_p2p*) {}
pj_status_t ko_transport_p2p_add_remote_candidates(transport_p2p*, const ko_candidate*, size_t) { return PJ_SUCCESS; }
void ko_transport_reset_p2p(transport_p2p*) {}
void ko_transport_set_network_medium(transport_p2p*, ko_network_medium, int32_t) {}
void ko_transport_handle_network_change(transport_p2p*) {}
void ko_transport_handle_peer_network_medium_event(transport_p2p*, const char*, int32_t) {}
void ko_transport_handle_peer_transport_protocol_event(transport_p2p*, const char*, int32_t) {}
void ko_transport_handle_stream_pause_event(transport_p2p*, const char*, bool) {}
void ko_transport_reset_rx_traffic_state(transport_p2p*) {}
bool ko_transport_is_on_alt_network(transport_p2p*) { return false; }
int32_t ko_transport_get_tx_transport_type(transport_p2p*, bool) { return 0; }
int32_t ko_transport_get_rx_transport_type(transport_p2p*, bool) { return 0; }
void ko_transport_restart_initial_bwe(transport_p2p*) {}
pj_status_t pj_initial_bwe_restart(pj_initial_bwe*, transport_p2p*) { return PJ_SUCCESS; }
bool pj_initial_bwe_get_result(pj_initial_bwe*, pj_initial_bwe_result*) { return false; }
pj_status_t pj_initial_bwe_stop(pj_initial_bwe*) { return PJ_SUCCESS; }
void pj_initial_bwe_set_init_bitrate(pj_initial_bwe*, int32_t) {}
void pj_initial_bwe_clear_group_update(pj_initial_bwe*) {}
pj_status_t ko_one_side_bwe_start_probing(ko_one_side_bwe*, transport_p2p*) { return PJ_SUCCESS; }
pj_status_t ko_one_side_bwe_stop_probing(ko_one_side_bwe*, transport_p2p*) { return PJ_SUCCESS; }
pj_status_t ko_one_side_bwe_set_active_peer(ko_one_side_bwe*, const char*) { return PJ_SUCCESS; }
pj_status_t ko_one_side_bwe_set_peer_initial_bandwidth(ko_one_side_bwe*, const char*, uint32_t, uint32_t, bool) { return PJ_SUCCESS; }
bool ko_one_side_bwe_get_result(ko_one_side_bwe*, transport_relay_latency*) { return false; }
int64_t ko_transport_get_pkt_rx_timestamp_usec(const void*) { return -1'000'000; }
bool ko_transport_has_server_relay_election(transport_p2p*) { return false; }
void ko_transport_add_anomaly(transport_p2p*, ko_transport_anomaly) {}
bool ko_transport_uses_xpop_relay(transport_p2p*) { return false; }
void ko_transport_reset_initial_bwe(transport_p2p*) {}
void ko_one_side_bwe_reset(ko_one_side_bwe*) {}

// transport_p2p_state.h
const pjmedia_transport_op TRANSPORT_P2P_OPERATIONS = {};
pj_status_t pj_initial_bwe_create(transport_p2p* transport, pj_initial_bwe** out) { *out = pj_pool_new<pj_initial_bwe>(transport->pool); return *out ? PJ_SUCCESS : PJ_ENOMEM; }
void pj_initial_bwe_destroy(pj_initial_bwe*) {}
pj_status_t ko_one_side_bwe_create(transport_p2p* transport, ko_one_side_bwe** out) { *out = pj_pool_new<ko_one_side_bwe>(transport->pool); return *out ? PJ_SUCCESS : PJ_ENOMEM; }
void ko_one_side_bwe_destroy(ko_one_side_bwe*) {}

// paths/direct_paths.h
pj_status_t ko_direct_paths_create(transport_p2p* transport, ko_direct_paths** out) { *out = pj_pool_new<ko_direct_paths>(transport->pool); return *out ? PJ_SUCCESS : PJ_ENOMEM; }
void ko_direct_paths_destroy(ko_direct_paths*) {}
bool ko_p2p_may_try(transport_p2p*) { return false; }
void ko_p2p_send_checks(transport_p2p*, bool*, bool*) {}
void ko_p2p_on_peer_msg(transport_p2p*, size_t, const uint8_t*, size_t, const pj_sockaddr&) {}
int32_t ko_p2p_find_pair(const transport_p2p*, size_t, const pj_sockaddr&) { return -1; }
void update_cand_pairs_with_local(transport_p2p*, const ko_candidate*, size_t) {}
void ko_p2p_clear_pairs(transport_p2p*) {}
void ko_p2p_fail_pair(transport_p2p*, int32_t) {}
void transport_fall_back_to_relay(transport_p2p*) {}
bool ko_p2p_give_up(transport_p2p*) { return false; }

// paths/network_state.h
void transport_check_rx_traffic(transport_p2p*) {}
void transport_on_packet_received(transport_p2p*, const received_packet&) {}
void update_send_rtp_stat(transport_p2p*, const uint8_t*, size_t, bool, const pj_sockaddr&) {}
void transport_notify_path_change(transport_p2p*) {}
void transport_check_network_health(transport_p2p*) {}
void send_standalone_trov_pr_to_non_elected_relay(transport_p2p*) {}
void transport_send_bwe_configuration(transport_p2p*) {}
void transport_check_bound_address(transport_p2p*) {}

// paths/alt_network.h
pj_status_t ko_alt_network_create(transport_p2p* transport, ko_alt_network** out) { *out = pj_pool_new<ko_alt_network>(transport->pool); return *out ? PJ_SUCCESS : PJ_ENOMEM; }
void ko_alt_network_destroy(ko_alt_network*) {}
pj_status_t ko_transport_alt_network_reset(transport_p2p*) { return PJ_SUCCESS; }
void ko_transport_check_cellular_data_limit(transport_p2p*, size_t) {}
void ko_transport_count_non_def_cell_bytes(transport_p2p*, uint8_t, size_t) {}
void ko_transport_alt_network_on_pong(transport_p2p*, size_t, uint32_t) {}
void ko_transport_alt_af_controller_init(transport_p2p*) {}
void ko_transport_alt_af_controller_step(transport_p2p*) {}
bool ko_transport_alt_af_controller_may_ping(transport_p2p*, uint32_t) { return false; }
void ko_transport_alt_network_start_timer(transport_p2p*) {}
void ko_transport_alt_network_stop_timers(transport_p2p*) {}

// probing/probing.h
void pj_initial_bwe_check_delayed_probing(pj_initial_bwe*, transport_p2p*, uint32_t*) {}
bool pj_initial_bwe_is_probe_packet(const uint8_t*, size_t) { return false; }
pj_status_t pj_initial_bwe_handle_probe(pj_initial_bwe*, transport_p2p*, int32_t, const uint8_t*, size_t) { return PJ_SUCCESS; }
pj_status_t pj_initial_bwe_on_rott_response(pj_initial_bwe*, transport_p2p*, int32_t, int64_t, const ko_transaction_id&) { return PJ_SUCCESS; }
void pj_initial_bwe_forget_relays(pj_initial_bwe*) {}
bool ko_one_side_bwe_allows_probing(ko_one_side_bwe*) { return false; }
void ko_one_side_bwe_on_first_allocate(ko_one_side_bwe*, transport_p2p*) {}
pj_status_t ko_one_side_bwe_handle_ul_ping_resp_s(ko_one_side_bwe*, transport_p2p*, int32_t, const uint8_t*, size_t) { return PJ_EIGNORED; }
pj_status_t ko_one_side_bwe_handle_dl_ping_resp_s(ko_one_side_bwe*, transport_p2p*, int32_t, const uint8_t*, size_t, bool) { return PJ_EIGNORED; }
void ko_one_side_bwe_forget_relays(ko_one_side_bwe*) {}
void transport_stop_probing(transport_p2p*) {}

// transport_worker.h
pj_status_t ko_transport_worker_create(transport_p2p* transport, ko_transport_worker** out) { *out = pj_pool_new<ko_transport_worker>(transport->pool); return *out ? PJ_SUCCESS : PJ_ENOMEM; }
void ko_transport_worker_destroy(ko_transport_worker*) {}
