// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <ko/call_api.h>
#include <pj/status.h>

#include "reports/call_reports.h"
#include "signaling/history_hints.h"
#include "signaling/transport_events.h"
#include "state/call_media.h"
#include "state/network_restart.h"
#include "state/screen_share.h"

// clang-format off

// Media of the call
// Stands for the first relay that answers: from then on the call counts as active.
pj_status_t start_transport_media_and_stream(ko_call_ctx* ctx)
{
    if (ctx->relays.relays.count > 0)
        mark_call_active(ctx);
    return PJ_SUCCESS;
}
pj_status_t start_stream(ko_call_ctx*) { return PJ_SUCCESS; }
pj_status_t recreate_and_connect_audio_stream(ko_call_ctx*) { return PJ_SUCCESS; }
pj_status_t stop_transport_media(ko_call_ctx*) { return PJ_SUCCESS; }
pj_status_t destroy_traffic_shaper(ko_call_ctx*) { return PJ_SUCCESS; }
void update_stream_info_after_network_change(ko_call_ctx*) {}
pj_status_t call_update_video_rate_control_for_group(ko_call_ctx*) { return PJ_SUCCESS; }
void apply_flow_control_to_video_streams(ko_call_ctx*) {}
pj_status_t ko_call_aud_dev_refresh() { return PJ_SUCCESS; }

// Reports
pj_status_t prepare_ko_call_fieldstats(ko_call_ctx*, ko_report_reason) { return PJ_SUCCESS; }
void prepare_ko_joinable_call_fieldstats(ko_call_ctx*, ko_joinable_report_reason) {}
pj_status_t fill_group_call_segment_field_stats(ko_call_ctx*, ko_call_participant*, bool) { return PJ_SUCCESS; }
pj_status_t ko_call_save_field_stats_for_1_to_1_call(ko_call_ctx*, ko_call_participant*, bool) { return PJ_SUCCESS; }
void clear_pip_info(ko_call_ctx*) {}
pj_status_t ko_call_get_overall_stats(char*, size_t) { return KO_ECALL_NOT_ACTIVE; }

// The network path
pj_status_t ko_call_restart_network(ko_call_ctx*) { return PJ_SUCCESS; }
pj_status_t restart_network_internal(ko_call_ctx*, bool) { return PJ_SUCCESS; }
void maybe_switch_to_alternative_network(ko_call_ctx*, int32_t) {}
pj_status_t get_and_check_stream_stats(ko_call_ctx*) { return PJ_SUCCESS; }

// Shared screens
pj_status_t start_peer_screen_share_and_notify(ko_call_ctx*, ko_call_participant*, int32_t, int32_t) { return PJ_SUCCESS; }
pj_status_t stop_peer_screen_share_and_notify(ko_call_ctx*, ko_call_participant*, int32_t) { return PJ_SUCCESS; }
pj_status_t stop_self_screen_share_and_notify(ko_call_ctx*, int32_t, bool) { return PJ_SUCCESS; }
void handle_video_subscriptions_for_all_peers(ko_call_ctx*) {}
void refresh_video_subscription_stats(ko_call_ctx*) {}

// Earlier calls
pj_status_t maybe_process_history_based_bwe(ko_call_ctx*) { return PJ_SUCCESS; }
void init_voip_history(ko_call_ctx*) {}
void save_call_history(ko_call_ctx*) {}

// Events of the network transport
int transport_p2p_cb(transport_p2p_event, const void*, void*) { return 0; }
