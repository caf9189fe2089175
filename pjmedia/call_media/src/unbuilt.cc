// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pjmedia/media_api.h>
#include <pjmedia/participant_media.h>

// clang-format off

// media_api.h
participant_media_summary summarise_participant_media(const participant_media&) { return {}; }
pj_status_t init_video_codecs() { return PJ_SUCCESS; }
pj_status_t init_video_devices() { return PJ_SUCCESS; }
pj_status_t setup_audio_device(ko_system_context*) { return PJ_SUCCESS; }
pj_status_t init_vid_capture_port(ko_system_context*, void*, int32_t, int32_t) { return PJ_SUCCESS; }
pj_status_t create_and_connect_audio_stream(ko_system_context*) { return PJ_SUCCESS; }
pj_status_t create_and_connect_video_stream(ko_system_context*) { return PJ_SUCCESS; }
pj_status_t disconnect_and_destroy_audio_stream(ko_system_context*) { return PJ_SUCCESS; }
pj_status_t disconnect_and_destroy_video_stream(ko_system_context*, bool) { return PJ_SUCCESS; }
pj_status_t restart_vid_stream_with_vpx(ko_system_context*) { return PJ_SUCCESS; }
pj_status_t disconnect_and_destroy_audio_stream_for_participant(ko_system_context*, const ko_participant_snapshot&) { return PJ_SUCCESS; }
pj_status_t disconnect_video_streams_for_participant(ko_system_context*, const ko_participant_snapshot&) { return PJ_SUCCESS; }
pj_status_t call_create_or_update_srtp_context_for_participant(ko_system_context*, const ko_participant_snapshot&) { return PJ_SUCCESS; }
pj_status_t create_and_setup_hbh_srtp(ko_system_context*) { return PJ_SUCCESS; }
pj_status_t set_render_scale_type_for_participant(ko_system_context*, const ko_participant_snapshot&, ko_device_orientation) { return PJ_SUCCESS; }
void update_video_stream_orientation(ko_system_context*) {}
void set_ts_logger_of_media(ko_system_context*, ko_ts_logger*) {}

// participant_media.h
void pjmedia_rtcp_history_clear(participant_media*) {}
