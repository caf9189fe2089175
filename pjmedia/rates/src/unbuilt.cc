// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <ko/voip_params.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/audio_rate_control.h>
#include <pjmedia/rate_control_state.h>
#include <pjmedia/vid_rate_control.h>

// clang-format off

// rate_control.h
void aud_rc_copy_config(call_media_state&, const ko_rc_params&) {}
void aud_rc_reset_rule_states(call_media_state&, pj_pool_t*, uint32_t) {}
void ko_rate_control_init(call_media_state&, pjmedia_stream*, const ko_rc_params&, bool) {}
void aud_bitrate_controller_set_ts_logger(call_media_state&, ko_ts_logger*) {}
void process_audio_rtcp_rr(ko_system_context*, uint32_t, bool) {}

// audio_rate_control.h
uint32_t combine_rtcp_rc_stats(ko_system_context*, int32_t, bool, bool, rc_combined_stats*) { return 0; }
void aud_rc_smooth_loss(ko_system_context*, const rc_combined_stats&, uint32_t, uint32_t) {}
void aud_rc_update(ko_system_context*, uint32_t, const rc_combined_stats&) {}
bool target_bitrate_for_aud_stream(ko_system_context*, uint32_t, uint32_t, const running_stat&, pjmedia_codec_param*) { return false; }
pj_status_t aud_bitrate_allocate(ko_system_context*, const rc_combined_stats&, pjmedia_codec_param*) { return PJ_SUCCESS; }
uint32_t aud_rc_get_last_target(const call_media_state&) { return 0; }
void aud_rc_set_video_reserve(call_media_state&, int32_t) {}
