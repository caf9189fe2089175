// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/rate_control.h>

// clang-format off

// What is created here is only there.
struct ko_vid_rate_control {};
struct ko_vid_quality_manager {};

// rate_control.h
void aud_rc_copy_config(call_media_state&, const ko_rc_params&) {}
void aud_rc_reset_rule_states(call_media_state&, pj_pool_t*, uint32_t) {}
void vrc_copy_config(ko_vid_rate_control*, const ko_vid_rc_params&) {}
void vrc_apply_params(ko_vid_rate_control*, pj_pool_t*, const ko_media_params&) {}
void vqm_apply_params(ko_vid_quality_manager*, const ko_media_params&) {}
pj_status_t ko_vid_rate_control_create(pj_pool_t* pool, int32_t, ko_vid_rate_control** out) { *out = pj_pool_new<ko_vid_rate_control>(pool); return *out ? PJ_SUCCESS : PJ_ENOMEM; }
pj_status_t ko_vid_quality_manager_create(pj_pool_t* pool, const ko_media_params&, ko_vid_quality_manager** out) { *out = pj_pool_new<ko_vid_quality_manager>(pool); return *out ? PJ_SUCCESS : PJ_ENOMEM; }
ko_vid_rate_control* ko_vid_quality_manager_get_rate_control(ko_vid_quality_manager*, int32_t) { static ko_vid_rate_control both; return &both; }
void vqm_pause_video_dl(ko_vid_quality_manager*) {}
void vqm_pause_video_ul(ko_vid_quality_manager*) {}
void vqm_clear_streams(ko_vid_quality_manager*) {}
void ko_rate_control_init(call_media_state&, pjmedia_stream*, const ko_rc_params&, bool) {}
void aud_bitrate_controller_set_ts_logger(call_media_state&, ko_ts_logger*) {}
void vqm_set_user_enabled(ko_vid_quality_manager*, bool) {}
void process_audio_rtcp_rr(ko_system_context*, uint32_t, bool) {}
pj_status_t process_rtcp_rr_for_participant(ko_system_context*, int32_t, sender_bwe_update_source) { return PJ_SUCCESS; }
pj_status_t ko_vid_quality_manager_process_rtcp_remb_for_video(ko_vid_quality_manager*, ko_system_context*, int32_t, sender_bwe_update_source) { return PJ_SUCCESS; }
