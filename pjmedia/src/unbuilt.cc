// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pjmedia/bwe.h>
#include <pjmedia/codec.h>
#include <pjmedia/errors.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_pipeline.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/sfu_bitrate_controller.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/vid_port.h>
#include <pjmedia/vid_stream.h>

#include <pj/pool.h>
#include <pjmedia/audio_health.h>
#include <pjmedia/transport_splitter.h>
#include <pjmedia/ts_logger.h>
#include "pjmedia/transport/transport_p2p_state.h"

// clang-format off

// Sound
pj_status_t update_audio_stream_info(ko_system_context*, participant_media*, uint32_t) { return PJ_SUCCESS; }
// Parameters have no names because none is read, which also avoids warnings about unused ones.
// Once a function is defined in another source file, its line here has to go, or the linker finds
// two definitions.
void pjmedia_stream_set_jbuf_params(pjmedia_stream*, const ko_media_params&) {}

// Pictures
participant_media_summary summarise_participant_media(const participant_media&) { return {}; }
int32_t pjmedia_vid_stream_get_info_setting(const pjmedia_vid_stream*) { return 0; }
// The event is accepted and dropped; success only means that the caller may go on.
pj_status_t pjmedia_vid_stream_afb_add_event(pjmedia_vid_stream*, int32_t, double) { return PJ_SUCCESS; }
void pjmedia_vid_stream_update_codec_masks(pjmedia_vid_stream*, uint32_t, uint32_t) {}
void pjmedia_vid_stream_update_codec_params(pjmedia_vid_stream*, const ko_vid_rc_params&, bool) {}
void pjmedia_vid_stream_update_stream_params(pjmedia_vid_stream*, const ko_vid_rc_params::stream_params&) {}

// The network transport
void ko_transport_allow_alt_network(transport_p2p*, bool) {}
void ko_transport_configure_initial_bwe(transport_p2p*, const ko_media_params&, const ko_initial_bwe_switches&) {}
void ko_transport_configure_one_side_bwe(transport_p2p*, const ko_media_params&, const ko_initial_bwe_switches&) {}

// Bandwidth and rates
void apply_delay_based_bwe_trials(const ko_bwe_params&) {}
void aud_rc_copy_config(call_media_state&, const ko_rc_params&) {}
// The pool is not used, so a call costs no memory however often it is repeated.
void aud_rc_reset_rule_states(call_media_state&, pj_pool_t*, uint32_t) {}
void vrc_copy_config(ko_vid_rate_control*, const ko_vid_rc_params&) {}
void vrc_apply_params(ko_vid_rate_control*, pj_pool_t*, const ko_media_params&) {}
void vqm_apply_params(ko_vid_quality_manager*, const ko_media_params&) {}
void ko_trov_sfu_bitrate_controller_reset_server_clock(ko_trov_sfu_bitrate_controller*) {}

// Time series
pj_status_t ko_ts_logger_register_event(ko_ts_logger*, ko_ts_event, int32_t, int32_t* id) { *id = -1; return PJ_SUCCESS; }
// Looks at no argument, so the id of -1 that registering hands out is accepted here.
pj_status_t ko_ts_logger_log_event(ko_ts_logger*, ko_ts_event, int32_t, pj_timestamp, int32_t, bool) { return PJ_SUCCESS; }
// A string literal, not null: callers can read it without a check, and must not free it.
const char* ko_ts_logger_get_uuid(const ko_ts_logger*) { return ""; }
void ko_ts_logger_flush_event(ko_ts_logger*, ko_ts_event, int32_t) {}

// The network transport: its life, relays and peers
pj_status_t ko_transport_set_relay_info(transport_p2p*, const transport_relay_info&) { return PJ_SUCCESS; }
// The list of peers is neither read nor kept, so it stays entirely the caller's.
void ko_transport_set_connected_peers(transport_p2p*, const char* const*, size_t, bool) {}
pj_status_t ko_transport_p2p_start_relay_binds(transport_p2p*) { return PJ_SUCCESS; }
pj_status_t ko_transport_unbind_relays(transport_p2p*) { return PJ_SUCCESS; }
bool ko_transport_set_relay_address_family(transport_p2p*, uint16_t) { return false; }
// Nothing is remembered of the relay: ko_transport_has_server_relay_election still answers false
// afterwards.
pj_status_t ko_transport_p2p_handle_server_elected_relay(transport_p2p*, const pj_sockaddr&) { return PJ_SUCCESS; }
// The result is the same value-initialised latency for every encoded number.
ko_relay_latency ko_relay_latency_decode(uint32_t) { return {}; }
pj_status_t set_remote_relay_latencies(transport_p2p*, const char*, int32_t, const transport_relay_latency*, size_t) { return PJ_SUCCESS; }
// Goes together with the function below, which reports success but writes no batch: false here
// tells the caller that none was prepared.
bool ko_transport_prepare_batched_relay_latencies(transport_p2p*, bool) { return false; }
pj_status_t ko_transport_take_batched_relay_latencies(transport_p2p*, transport_latency_batch*) { return PJ_SUCCESS; }
// The array is not written, so a caller may read only as many entries as the returned count, which
// is none.
size_t ko_transport_p2p_get_local_candidates(transport_p2p*, ko_candidate*, size_t) { return 0; }
pj_status_t ko_transport_p2p_gather_local_candidates(transport_p2p*) { return PJ_SUCCESS; }
void ko_transport_p2p_clear_local_candidates(transport_p2p*) {}
// Candidates added here do not show up elsewhere; the array can be released right after the call.
pj_status_t ko_transport_p2p_add_remote_candidates(transport_p2p*, const ko_candidate*, size_t) { return PJ_SUCCESS; }
void ko_transport_reset_p2p(transport_p2p*) {}
void ko_transport_set_network_medium(transport_p2p*, ko_network_medium, int32_t) {}
void ko_transport_handle_network_change(transport_p2p*) {}
void ko_transport_handle_peer_network_medium_event(transport_p2p*, const char*, int32_t) {}
void ko_transport_handle_peer_transport_protocol_event(transport_p2p*, const char*, int32_t) {}
void ko_transport_handle_stream_pause_event(transport_p2p*, const char*, bool) {}
void ko_transport_reset_rx_traffic_state(transport_p2p*) {}
// Stays false even after ko_transport_allow_alt_network was called with true, as that keeps
// nothing.
bool ko_transport_is_on_alt_network(transport_p2p*) { return false; }
int32_t ko_transport_get_tx_transport_type(transport_p2p*, bool) { return 0; }
// Gives the same 0 as the function for sending, so a comparison of the two directions finds no
// difference.
int32_t ko_transport_get_rx_transport_type(transport_p2p*, bool) { return 0; }
void ko_transport_restart_initial_bwe(transport_p2p*) {}
pj_status_t pj_initial_bwe_restart(pj_initial_bwe*, transport_p2p*) { return PJ_SUCCESS; }
// The result is left unwritten and must not be read after false. A restart reports success, yet no
// result follows, so a caller must not wait in a loop for true.
bool pj_initial_bwe_get_result(pj_initial_bwe*, pj_initial_bwe_result*) { return false; }
pj_status_t pj_initial_bwe_stop(pj_initial_bwe*) { return PJ_SUCCESS; }
void pj_initial_bwe_set_init_bitrate(pj_initial_bwe*, int32_t) {}
void pj_initial_bwe_clear_group_update(pj_initial_bwe*) {}
pj_status_t ko_one_side_bwe_start_probing(ko_one_side_bwe*, transport_p2p*) { return PJ_SUCCESS; }
pj_status_t ko_one_side_bwe_stop_probing(ko_one_side_bwe*, transport_p2p*) { return PJ_SUCCESS; }
pj_status_t ko_one_side_bwe_set_active_peer(ko_one_side_bwe*, const char*) { return PJ_SUCCESS; }
pj_status_t ko_one_side_bwe_set_peer_initial_bandwidth(ko_one_side_bwe*, const char*, uint32_t, uint32_t, bool) { return PJ_SUCCESS; }
// As with the initial estimate, false leaves the output as the caller had it, even after probing
// was started with success.
bool ko_one_side_bwe_get_result(ko_one_side_bwe*, transport_relay_latency*) { return false; }

// The media of a call
pj_status_t init_video_codecs() { return PJ_SUCCESS; }
pj_status_t init_video_devices() { return PJ_SUCCESS; }
pj_status_t setup_audio_device(ko_system_context*) { return PJ_SUCCESS; }
pj_status_t init_vid_capture_port(ko_system_context*, void*, int32_t, int32_t) { return PJ_SUCCESS; }
pj_status_t create_and_connect_audio_stream(ko_system_context*) { return PJ_SUCCESS; }
pj_status_t create_and_connect_video_stream(ko_system_context*) { return PJ_SUCCESS; }
// Creating and disconnecting both succeed without keeping state, so they can be called in any
// order and repeatedly.
pj_status_t disconnect_and_destroy_audio_stream(ko_system_context*) { return PJ_SUCCESS; }
pj_status_t disconnect_and_destroy_video_stream(ko_system_context*, bool) { return PJ_SUCCESS; }
pj_status_t restart_vid_stream_with_vpx(ko_system_context*) { return PJ_SUCCESS; }
pj_status_t disconnect_and_destroy_audio_stream_for_participant(ko_system_context*, const ko_participant_snapshot&) { return PJ_SUCCESS; }
pj_status_t disconnect_video_streams_for_participant(ko_system_context*, const ko_participant_snapshot&) { return PJ_SUCCESS; }
pj_status_t call_create_or_update_srtp_context_for_participant(ko_system_context*, const ko_participant_snapshot&) { return PJ_SUCCESS; }
pj_status_t create_and_setup_hbh_srtp(ko_system_context*) { return PJ_SUCCESS; }
pj_status_t set_render_scale_type_for_participant(ko_system_context*, const ko_participant_snapshot&, ko_device_orientation) { return PJ_SUCCESS; }

// Media through the service
pj_status_t ko_media_pipeline_init_sfu(ko_system_context*) { return PJ_SUCCESS; }
// Has no status to return, so a caller cannot learn from it whether a request went out.
void send_stream_subscription_request(ko_system_context*) {}
pj_status_t schedule_and_send_simulcast_stream_subscription(ko_system_context*) { return PJ_SUCCESS; }
void set_peer_video_render_paused(const ko_participant_snapshot&, bool) {}

// Audio streams
uint32_t pjmedia_stream_get_playout_position_ms(const pjmedia_stream*) { return 0; }
bool pjmedia_stream_is_jbuf_in_dtx(const pjmedia_stream*) { return false; }
bool pjmedia_stream_is_capping_paused(const pjmedia_stream*) { return false; }
pj_status_t pjmedia_codec_opus_init(pjmedia_endpt*) { return PJ_SUCCESS; }
uint32_t get_cur_rx_bitrate(const pjmedia_stream*) { return 0; }
// Writes through the pointer without a test, so it must not be null. The caller gets a
// value-initialised statistic rather than what was in its memory before.
pj_status_t pjmedia_stream_get_rtcp_stat(const pjmedia_stream*, pjmedia_rtcp_stat* out) { *out = {}; return PJ_SUCCESS; }
pj_status_t pjmedia_stream_mute(pjmedia_stream*) { return PJ_SUCCESS; }
// Muting and unmuting leave no trace, so calls need not be paired.
pj_status_t pjmedia_stream_unmute(pjmedia_stream*) { return PJ_SUCCESS; }
uint8_t pjmedia_stream_get_audio_level(const pjmedia_stream*) { return 0; }
bool pjmedia_stream_is_speaker_detection_enabled(const pjmedia_stream*) { return false; }
// Gives 1 where the getters around it give 0 or false; setting it to 0 for uniformity would change
// what callers see.
int32_t pjmedia_stream_get_speaker_status(const pjmedia_stream*) { return 1; }
void pjmedia_stream_piggyback_set_video_enabled(pjmedia_stream*, bool) {}
pj_status_t pjmedia_stream_send_rtcp_bye(pjmedia_stream*, const char*) { return PJ_SUCCESS; }

// Video streams
pj_status_t pjmedia_vid_stream_log_ts_event(pjmedia_vid_stream*, pjmedia_vid_ts_event, pj_timestamp) { return PJ_SUCCESS; }
// Unlike the RTCP statistics, the output is not written here despite the success, so the caller
// has to initialise it beforehand.
pj_status_t pjmedia_vid_stream_get_ltr_stat(const pjmedia_vid_stream*, pjmedia_vid_ltr_stat*) { return PJ_SUCCESS; }
uint32_t pjmedia_vid_stream_get_cur_rx_bitrate(const pjmedia_vid_stream*) { return 0; }
pj_status_t pjmedia_vid_stream_get_rtcp_stat(const pjmedia_vid_stream*, pjmedia_rtcp_stat* out) { *out = {}; return PJ_SUCCESS; }
void pjmedia_vid_stream_set_rtcp_remote_flag(pjmedia_vid_stream*, bool) {}

// Success comes without an object: the pointer keeps the value the caller gave it, and should
// therefore start as null.
pj_status_t ko_vid_rate_control_create(pj_pool_t*, int32_t, ko_vid_rate_control**) { return PJ_SUCCESS; }
pj_status_t ko_vid_quality_manager_create(pj_pool_t*, const ko_media_params&, ko_vid_quality_manager**) { return PJ_SUCCESS; }
// Null whatever the manager and index are, so callers have to test the result before using it.
ko_vid_rate_control* ko_vid_quality_manager_get_rate_control(ko_vid_quality_manager*, int32_t) { return nullptr; }

// Counters that streams of a participant hand on
void pjmedia_rtcp_history_clear(participant_media*) {}

// In whole seconds this is -1, whereas a plain -1 microsecond would become 0 in an integer
// division by 1'000'000 and lose its sign.
int64_t ko_transport_get_pkt_rx_timestamp_usec(const void*) { return -1'000'000; }
bool ko_transport_has_server_relay_election(transport_p2p*) { return false; }
void ko_transport_add_anomaly(transport_p2p*, ko_transport_anomaly) {}
void ko_freeze_counts(ko_audio_health*, const int16_t*, size_t) {}
// Nothing is written to the text buffer, not even a terminator, so a caller that reads it
// afterwards has to terminate it first.
void ko_ts_logger_finish(ko_ts_logger*, uint32_t, char*, size_t) {}
bool ko_transport_uses_xpop_relay(transport_p2p*) { return false; }

// What group updates ask of media
void vqm_pause_video_dl(ko_vid_quality_manager*) {}
void vqm_pause_video_ul(ko_vid_quality_manager*) {}
void vqm_clear_streams(ko_vid_quality_manager*) {}
void ko_transport_enable_one_side_bwe(transport_p2p*, bool) {}
// Does not follow the switch above: after enabling with true it still answers false.
bool ko_transport_is_one_side_bwe_enabled(transport_p2p*) { return false; }

// What the network transport is made of
const pjmedia_transport_op TRANSPORT_P2P_OPERATIONS = {};
// The output pointer is not set. The destroy function below ignores its argument, so the pair also
// works with a pointer that stayed null.
pj_status_t pj_initial_bwe_create(transport_p2p*, pj_initial_bwe**) { return PJ_SUCCESS; }
void pj_initial_bwe_destroy(pj_initial_bwe*) {}
pj_status_t ko_one_side_bwe_create(transport_p2p*, ko_one_side_bwe**) { return PJ_SUCCESS; }
void ko_one_side_bwe_destroy(ko_one_side_bwe*) {}
// Here too no object comes back; configuring and destroying a cache accept the null that the
// caller started with.
pj_status_t ko_packet_cache_create(pj_pool_t*, ko_packet_cache**) { return PJ_SUCCESS; }
void ko_packet_cache_destroy(ko_packet_cache*) {}
void ko_packet_cache_configure(ko_packet_cache*, const ko_transport_params&) {}
pj_status_t pjmedia_transport_splitter_update_config(pjmedia_transport*, const ko_transport_splitter_params&) { return PJ_SUCCESS; }

// The beginning of media
pj_status_t pjmedia_stream_set_rtcp_interval(pjmedia_stream*, uint32_t) { return PJ_SUCCESS; }
// The call's state is passed by reference but not changed, so fields that a caller reads later
// must have got their values elsewhere.
void ko_rate_control_init(call_media_state&, pjmedia_stream*, const ko_rc_params&, bool) {}
void aud_bitrate_controller_set_ts_logger(call_media_state&, ko_ts_logger*) {}

pj_status_t pause_video_stream(ko_system_context*, uint32_t, bool, ko_video_state) { return PJ_SUCCESS; }
// Pausing and resuming both report success without recording the video state they are given.
pj_status_t call_resume_video(ko_system_context*, uint32_t, bool, ko_video_state) { return PJ_SUCCESS; }
void vqm_set_user_enabled(ko_vid_quality_manager*, bool) {}
void ko_transport_reset_initial_bwe(transport_p2p*) {}
void ko_one_side_bwe_reset(ko_one_side_bwe*) {}
void update_video_stream_orientation(ko_system_context*) {}

// The logger pointer is left alone. The logger functions in this file do not dereference theirs,
// so a null logger can be passed through all of them.
pj_status_t ko_ts_logger_create(pj_pool_t*, const ko_ts_logger_config&, ko_ts_logger**) { return PJ_SUCCESS; }
pj_status_t ko_ts_logger_update(ko_ts_logger*, const ko_ts_logger_config&, bool) { return PJ_SUCCESS; }
void set_ts_logger_of_media(ko_system_context*, ko_ts_logger*) {}
