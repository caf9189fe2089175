// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <ko/voip_params.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/audio_rate_control.h>
#include <pjmedia/link_quality.h>
#include <pjmedia/rate_control_state.h>
#include <pjmedia/vid_rate_control.h>

// clang-format off

struct ko_vid_quality_manager { ko_vid_rate_control* rate_controls[KO_VIDEO_STREAMS] = {}; };

// rate_control.h
void aud_rc_copy_config(call_media_state&, const ko_rc_params&) {}
void aud_rc_reset_rule_states(call_media_state&, pj_pool_t*, uint32_t) {}
void vqm_apply_params(ko_vid_quality_manager*, const ko_media_params&) {}
pj_status_t ko_vid_quality_manager_create(pj_pool_t* pool, const ko_media_params&, ko_vid_quality_manager** out)
{
    *out = pj_pool_new<ko_vid_quality_manager>(pool);
    for (int32_t i = 0; *out && i < KO_VIDEO_STREAMS; i++)
        ko_vid_rate_control_create(pool, i, &(*out)->rate_controls[i]);
    return *out ? PJ_SUCCESS : PJ_ENOMEM;
}
ko_vid_rate_control* ko_vid_quality_manager_get_rate_control(ko_vid_quality_manager* manager, int32_t stream_id) { return manager->rate_controls[stream_id]; }
void vqm_pause_video_dl(ko_vid_quality_manager*) {}
void vqm_pause_video_ul(ko_vid_quality_manager*) {}
void vqm_clear_streams(ko_vid_quality_manager*) {}
void ko_rate_control_init(call_media_state&, pjmedia_stream*, const ko_rc_params&, bool) {}
void aud_bitrate_controller_set_ts_logger(call_media_state&, ko_ts_logger*) {}
void vqm_set_user_enabled(ko_vid_quality_manager*, bool) {}
void process_audio_rtcp_rr(ko_system_context*, uint32_t, bool) {}
pj_status_t process_rtcp_rr_for_participant(ko_system_context*, int32_t, sender_bwe_update_source) { return PJ_SUCCESS; }
pj_status_t ko_vid_quality_manager_process_rtcp_remb_for_video(ko_vid_quality_manager*, ko_system_context*, int32_t, sender_bwe_update_source) { return PJ_SUCCESS; }


// audio_rate_control.h
uint32_t combine_rtcp_rc_stats(ko_system_context*, int32_t, bool, bool, rc_combined_stats*) { return 0; }
void aud_rc_smooth_loss(ko_system_context*, const rc_combined_stats&, uint32_t, uint32_t) {}
void aud_rc_update(ko_system_context*, uint32_t, const rc_combined_stats&) {}
bool target_bitrate_for_aud_stream(ko_system_context*, uint32_t, uint32_t, const running_stat&, pjmedia_codec_param*) { return false; }
pj_status_t aud_bitrate_allocate(ko_system_context*, const rc_combined_stats&, pjmedia_codec_param*) { return PJ_SUCCESS; }
uint32_t aud_rc_get_last_target(const call_media_state&) { return 0; }
void aud_rc_set_video_reserve(call_media_state&, int32_t) {}

// link_quality.h
pj_status_t ko_vid_lqm_create(pj_pool_t*, ko_vid_lqm** out, int32_t) { *out = nullptr; return PJ_SUCCESS; }
void ko_vid_lqm_reset(ko_vid_lqm*) {}
vqm_uplink_stats vqm_take_uplink_stats(ko_vid_quality_manager*) { return {}; }
void vqm_update_audio_lqm(ko_vid_quality_manager*, int32_t, std::span<const rc_peer_rr_summary>) {}
void vqm_process_video_rr_summaries(ko_vid_quality_manager*, ko_system_context*, int32_t, std::span<const rc_peer_rr_summary>, sender_bwe_update_source) {}
pj_status_t ko_vid_state_manager_process_rtcp_remb_for_video(ko_vid_quality_manager*, ko_system_context*, int32_t) { return PJ_SUCCESS; }
