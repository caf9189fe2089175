// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pjmedia/rate_control.h>

// clang-format off

// rate_control.h
void aud_rc_copy_config(call_media_state&, const ko_rc_params&) {}
void aud_rc_reset_rule_states(call_media_state&, pj_pool_t*, uint32_t) {}
void vrc_copy_config(ko_vid_rate_control*, const ko_vid_rc_params&) {}
void vrc_apply_params(ko_vid_rate_control*, pj_pool_t*, const ko_media_params&) {}
void vqm_apply_params(ko_vid_quality_manager*, const ko_media_params&) {}
pj_status_t ko_vid_rate_control_create(pj_pool_t*, int32_t, ko_vid_rate_control**) { return PJ_SUCCESS; }
pj_status_t ko_vid_quality_manager_create(pj_pool_t*, const ko_media_params&, ko_vid_quality_manager**) { return PJ_SUCCESS; }
ko_vid_rate_control* ko_vid_quality_manager_get_rate_control(ko_vid_quality_manager*, int32_t) { return nullptr; }
void vqm_pause_video_dl(ko_vid_quality_manager*) {}
void vqm_pause_video_ul(ko_vid_quality_manager*) {}
void vqm_clear_streams(ko_vid_quality_manager*) {}
void ko_rate_control_init(call_media_state&, pjmedia_stream*, const ko_rc_params&, bool) {}
void aud_bitrate_controller_set_ts_logger(call_media_state&, ko_ts_logger*) {}
void vqm_set_user_enabled(ko_vid_quality_manager*, bool) {}
