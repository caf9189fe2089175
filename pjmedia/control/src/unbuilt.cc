// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/ko_trov_mcs.h>

// clang-format off

// What is created here is only there.
struct ko_trov_mcs {};

// ko_trov_mcs.h
pj_status_t ko_trov_mcs_create(pj_pool_t* pool, ko_trov_mcs** out) { *out = pj_pool_new<ko_trov_mcs>(pool); return *out ? PJ_SUCCESS : PJ_ENOMEM; }
// Nothing to free: the record came from the caller's pool and goes with it.
void ko_trov_mcs_destroy(ko_trov_mcs*) {}
// Success without looking at the arguments; the peers aren't kept.
pj_status_t ko_trov_mcs_update_peer_participant_locked(ko_trov_mcs*, const trov_peer_info*, size_t) { return PJ_SUCCESS; }
void ko_trov_mcs_remove_all_peer_participant_locked(ko_trov_mcs*) {}
pj_status_t ko_trov_mcs_configure_dl_rbwe_bounds(ko_trov_mcs*) { return PJ_SUCCESS; }
void ko_trov_mcs_reset_self_stats(ko_trov_mcs*) {}
// False tells the caller that no report was prepared; the message isn't touched.
bool ko_trov_mcs_prepare_trov_outgoing_report(ko_trov_mcs*, uint32_t, uint16_t, trov_msg*) { return false; }
void ko_trov_mcs_prepare_standalone_report(ko_trov_mcs*, trov_msg*) {}
// A caller that asks here first won't go on to ko_trov_mcs_prepare_standalone_report, which would
// leave its message unfilled.
bool ko_trov_mcs_is_standalone_report_due(ko_trov_mcs*, uint32_t) { return false; }
// Stays false even after ko_trov_mcs_set_fast_reports was called with true, since the record has
// no fields.
bool ko_trov_mcs_is_in_fast_mode(ko_trov_mcs*) { return false; }
// The same answer as when no relay has changed lately.
uint16_t ko_trov_mcs_get_bandwidth_report_kbps(ko_trov_mcs*) { return 0; }
void ko_trov_mcs_on_relay_elected(ko_trov_mcs*, bool) {}
bool ko_trov_mcs_prepare_bwe_configuration(ko_trov_mcs*, trov_msg*) { return false; }
// Packets count as handled though nothing is read from them.
pj_status_t ko_trov_on_rtp_packet_received(ko_trov_mcs*, const trov_rx_packet&, const trov_participant_report*) { return PJ_SUCCESS; }
pj_status_t ko_trov_mcs_record_rx_packet(ko_trov_mcs*, const trov_rx_packet&, size_t, uint16_t, int64_t, bool) { return PJ_SUCCESS; }
pj_status_t ko_trov_on_uplink_msg_received(ko_trov_mcs*, const trov_msg&, uint32_t) { return PJ_SUCCESS; }
void ko_trov_mcs_inc_rx_error_count(ko_trov_mcs*) {}
void ko_trov_mcs_inc_tx_error_count(ko_trov_mcs*) {}
void ko_trov_mcs_inc_bwe_update_error_count(ko_trov_mcs*) {}
void ko_trov_mcs_inc_bwa_error_count(ko_trov_mcs*) {}
// A zero time, which is how the session code writes "never".
pj_timestamp ko_trov_mcs_get_peer_rx_time(ko_trov_mcs*, uint16_t) { return {}; }
pj_status_t ko_trov_update_dl_rbwe_locked(ko_trov_mcs*) { return PJ_SUCCESS; }
void ko_trov_mcs_calc_dl_plr(ko_trov_mcs*) {}
void ko_trov_mcs_update_self_link_bw_by_bandwidth_estimator(ko_trov_mcs*, bool) {}
// The snapshot isn't kept, not even its pid.
void ko_trov_mcs_update_self_network_info(ko_trov_mcs*, const ko_participant_snapshot&) {}
// Success here means no error, not that a bandwidth was taken over.
pj_status_t ko_trov_mcs_take_uplink_bandwidth(ko_trov_mcs*) { return PJ_SUCCESS; }
pj_status_t ko_trov_mcs_take_uplink_report(ko_trov_mcs*) { return PJ_SUCCESS; }
void ko_trov_mcs_set_fast_reports(ko_trov_mcs*, bool) {}
