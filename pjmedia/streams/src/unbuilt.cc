// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pjmedia/rtcp.h>
#include <pjmedia/stream.h>
#include <pjmedia/vid_stream.h>

// clang-format off

// stream.h
pj_status_t update_audio_stream_info(ko_system_context*, participant_media*, uint32_t) { return PJ_SUCCESS; }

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
