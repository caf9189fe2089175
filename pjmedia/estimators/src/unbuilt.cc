// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/loss_recovery.h>

// clang-format off

// What is created here is only there.
struct ko_pkt_loss_recovery_helper {};

// loss_recovery.h
pj_status_t ko_pkt_loss_recovery_helper_create(pj_pool_t* pool, ko_pkt_loss_recovery_helper** out) { *out = pj_pool_new<ko_pkt_loss_recovery_helper>(pool); return *out ? PJ_SUCCESS : PJ_ENOMEM; }
void plrh_set_config(ko_pkt_loss_recovery_helper*, const ko_plrh_config&) {}
plrh_loss_class plrh_take_packet(ko_pkt_loss_recovery_helper*, const plrh_packet&) { return PLRH_LOSS_UNKNOWN; }
void plrh_add_nacks(ko_pkt_loss_recovery_helper*, uint16_t, uint16_t, const pj_timestamp&) {}
pj_timestamp plrh_get_nack_time(const ko_pkt_loss_recovery_helper*, uint16_t) { return {}; }
void plrh_process_rtt(ko_pkt_loss_recovery_helper*, uint32_t) {}
plrh_rtt_stats plrh_get_rtt_stats(const ko_pkt_loss_recovery_helper*) { return {}; }
void plrh_set_rc_dyn(ko_pkt_loss_recovery_helper*, bool, const pj_timestamp&) {}
plrh_stats plrh_get_stats(const ko_pkt_loss_recovery_helper*, const pj_timestamp&) { return {}; }
void plrh_reset_stats(ko_pkt_loss_recovery_helper*, const pj_timestamp&) {}
