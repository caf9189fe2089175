// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pjmedia/rtcp.h>
#include <pjmedia/stream.h>
#include <pjmedia/vid_stream.h>

// clang-format off

// stream.h
pj_status_t update_audio_stream_info(ko_system_context*, participant_media*, uint32_t) { return PJ_SUCCESS; }
pj_status_t pjmedia_stream_get_port(pjmedia_stream*, pjmedia_port** out) { *out = nullptr; return PJ_SUCCESS; }
void pjmedia_stream_set_jbuf_params(pjmedia_stream*, const ko_media_params&) {}
uint32_t pjmedia_stream_get_playout_position_ms(const pjmedia_stream*) { return 0; }
bool pjmedia_stream_is_jbuf_in_dtx(const pjmedia_stream*) { return false; }
bool pjmedia_stream_is_capping_paused(const pjmedia_stream*) { return false; }
uint32_t get_cur_rx_bitrate(const pjmedia_stream*) { return 0; }
pj_status_t pjmedia_stream_get_rtcp_stat(const pjmedia_stream*, pjmedia_rtcp_stat* out) { *out = {}; return PJ_SUCCESS; }
pj_status_t pjmedia_stream_mute(pjmedia_stream*) { return PJ_SUCCESS; }
pj_status_t pjmedia_stream_unmute(pjmedia_stream*) { return PJ_SUCCESS; }
uint8_t pjmedia_stream_get_audio_level(const pjmedia_stream*) { return 0; }
bool pjmedia_stream_is_speaker_detection_enabled(const pjmedia_stream*) { return false; }
int32_t pjmedia_stream_get_speaker_status(const pjmedia_stream*) { return 1; }
void pjmedia_stream_piggyback_set_video_enabled(pjmedia_stream*, bool) {}
pj_status_t pjmedia_stream_send_rtcp_bye(pjmedia_stream*, const char*) { return PJ_SUCCESS; }
pj_status_t pjmedia_stream_set_rtcp_interval(pjmedia_stream*, uint32_t) { return PJ_SUCCESS; }

// vid_stream.h
int32_t pjmedia_vid_stream_get_info_setting(const pjmedia_vid_stream*) { return 0; }
pj_status_t pjmedia_vid_stream_afb_add_event(pjmedia_vid_stream*, int32_t, double) { return PJ_SUCCESS; }
void pjmedia_vid_stream_update_codec_masks(pjmedia_vid_stream*, uint32_t, uint32_t) {}
void pjmedia_vid_stream_update_codec_params(pjmedia_vid_stream*, const ko_vid_rc_params&, bool) {}
void pjmedia_vid_stream_update_stream_params(pjmedia_vid_stream*, const ko_vid_rc_params::stream_params&) {}
pj_status_t pjmedia_vid_stream_log_ts_event(pjmedia_vid_stream*, pjmedia_vid_ts_event, pj_timestamp) { return PJ_SUCCESS; }
pj_status_t pjmedia_vid_stream_get_ltr_stat(const pjmedia_vid_stream*, pjmedia_vid_ltr_stat*) { return PJ_SUCCESS; }
uint32_t pjmedia_vid_stream_get_cur_rx_bitrate(const pjmedia_vid_stream*) { return 0; }
pj_status_t pjmedia_vid_stream_get_rtcp_stat(const pjmedia_vid_stream*, pjmedia_rtcp_stat* out) { *out = {}; return PJ_SUCCESS; }
void pjmedia_vid_stream_set_rtcp_remote_flag(pjmedia_vid_stream*, bool) {}
