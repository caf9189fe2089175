// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pjmedia/media_pipeline.h>
#include <pjmedia/sfu_bitrate_controller.h>

// clang-format off

// sfu_bitrate_controller.h
void ko_trov_sfu_bitrate_controller_reset_server_clock(ko_trov_sfu_bitrate_controller*) {}
pj_status_t ko_trov_sfu_compute_bwa(ko_system_context*, bool) { return PJ_SUCCESS; }
pj_status_t ko_trov_sfu_check_server_bwa_fallback(ko_system_context*) { return PJ_SUCCESS; }
pj_status_t ko_trov_sfu_rate_control_update_audio_encode_bitrate(ko_system_context*) { return PJ_SUCCESS; }
pj_status_t ko_trov_sfu_get_update_rc_data_for_group_call_downlink_sender_bwe(ko_system_context*, rc_rtcp_report*) { return PJ_SUCCESS; }
pj_status_t ko_trov_sfu_get_update_rc_data_for_group_call_uplink_sender_bwe(ko_system_context*, rc_rtcp_report*) { return PJ_SUCCESS; }
pj_status_t ko_trov_sfu_vid_rate_control_update_audio_video_encode_bitrate(ko_system_context*) { return PJ_SUCCESS; }
uint32_t call_audio_rx_bitrate_sum(ko_system_context*) { return 0; }
uint32_t call_video_rx_bitrate_sum(ko_system_context*) { return 0; }
uint32_t participant_media_audio_tx_bitrate(const participant_media*) { return 0; }
uint32_t participant_media_video_tx_bitrate_sum(const participant_media*) { return 0; }

// media_pipeline.h
pj_status_t ko_media_pipeline_init_sfu(ko_system_context*) { return PJ_SUCCESS; }
void send_stream_subscription_request(ko_system_context*) {}
pj_status_t schedule_and_send_simulcast_stream_subscription(ko_system_context*) { return PJ_SUCCESS; }
