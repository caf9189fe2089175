// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pjmedia/media_pipeline.h>
#include <pjmedia/sfu_bitrate_controller.h>

// clang-format off

// sfu_bitrate_controller.h
void ko_trov_sfu_bitrate_controller_reset_server_clock(ko_trov_sfu_bitrate_controller*) {}
pj_status_t ko_trov_sfu_compute_bwa(ko_system_context*, bool) { return PJ_SUCCESS; }
pj_status_t ko_trov_sfu_check_server_bwa_fallback(ko_system_context*) { return PJ_SUCCESS; }
pj_status_t ko_trov_sfu_rate_control_update_audio_encode_bitrate(ko_system_context*) { return PJ_SUCCESS; }

// media_pipeline.h
pj_status_t ko_media_pipeline_init_sfu(ko_system_context*) { return PJ_SUCCESS; }
void send_stream_subscription_request(ko_system_context*) {}
pj_status_t schedule_and_send_simulcast_stream_subscription(ko_system_context*) { return PJ_SUCCESS; }
void set_peer_video_render_paused(const ko_participant_snapshot&, bool) {}
pj_status_t pause_video_stream(ko_system_context*, uint32_t, bool, ko_video_state) { return PJ_SUCCESS; }
pj_status_t call_resume_video(ko_system_context*, uint32_t, bool, ko_video_state) { return PJ_SUCCESS; }
void pause_video_stream_for_participant(ko_group_call*, uint32_t) {}
void resume_video_stream_for_participant(ko_group_call*, uint32_t) {}
