// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pjmedia/bwe.h>
#include <pjmedia/conference.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/sfu_bitrate_controller.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/vid_port.h>
#include <pjmedia/vid_stream.h>

#include <pj/pool.h>
#include <pjmedia/hbh_srtp_relay.h>
#include <pjmedia/transport_srtp.h>
#include <pjmedia/ts_logger.h>
#include "pjmedia/transport/rtcp_packets.h"

// clang-format off

// The media endpoint
pjmedia_endpt* ko_global_media_context_get_endpt() { return nullptr; }
void pjmedia_endpt_create_exit_events(pjmedia_endpt*) {}
void pjmedia_endpt_set_poll_timeout(pjmedia_endpt*, uint32_t) {}

// Sound
void pjmedia_conf_set_mix_limits(pjmedia_conf*, const ko_media_params&) {}
pj_status_t update_audio_stream_info(ko_system_context*, participant_media*, uint32_t) { return PJ_SUCCESS; }
void pjmedia_stream_set_jbuf_params(pjmedia_stream*, const ko_media_params&) {}

// Pictures
void pjmedia_vid_port_set_frame_interval(pjmedia_vid_port*, int32_t) {}
void pjmedia_vid_port_set_size_check(pjmedia_vid_port*, bool) {}
void pjmedia_vid_port_set_enable_av_sync_dtx_check(pjmedia_vid_port*, bool) {}
void pjmedia_vid_port_set_enable_av_sync_dtx_check_paused(pjmedia_vid_port*, bool) {}
void pjmedia_vid_port_set_start_clock_on_connect(pjmedia_vid_port*, bool) {}
void pjmedia_vid_port_set_capture_locking(pjmedia_vid_port*, bool) {}
void pjmedia_vid_stream_update_codec_masks(pjmedia_vid_stream*, uint32_t, uint32_t) {}
void pjmedia_vid_stream_update_codec_params(pjmedia_vid_stream*, const ko_vid_rc_params&, bool) {}
void pjmedia_vid_stream_update_stream_params(pjmedia_vid_stream*, const ko_vid_rc_params::stream_params&) {}

// The network transport
bool ko_transport_has_network_activity(transport_p2p*) { return false; }
void ko_transport_set_rte_address(transport_p2p*, const pj_sockaddr&) {}
void ko_transport_enable_rx_subscription(transport_p2p*, bool) {}
void ko_transport_allow_alt_network(transport_p2p*, bool) {}
void ko_transport_configure_initial_bwe(transport_p2p*, const ko_media_params&, const ko_initial_bwe_switches&) {}
void ko_transport_configure_one_side_bwe(transport_p2p*, const ko_media_params&, const ko_initial_bwe_switches&) {}
uint16_t ko_addr_family_for_ip_version(int32_t, const pj_sockaddr&) { return PJ_AF_INET; }

// Bandwidth and rates
void apply_delay_based_bwe_switches(const ko_bwe_params&) {}
void aud_rc_copy_config(call_media_state&, const ko_rc_params&) {}
void aud_rc_reset_rule_states(call_media_state&, pj_pool_t*, uint32_t) {}
void vrc_copy_config(ko_vid_rate_control*, const ko_vid_rc_params&) {}
void vrc_apply_params(ko_vid_rate_control*, pj_pool_t*, const ko_media_params&) {}
void vqm_apply_params(ko_vid_quality_manager*, const ko_media_params&) {}
void ko_trov_sfu_bitrate_controller_reset_server_clock(ko_trov_sfu_bitrate_controller*) {}

// Received RTCP feedback
void parse_rtcp_nack(pjmedia_rtcp_session*, std::span<const uint8_t>) {}
void parse_rtcp_nack_with_seq(pjmedia_rtcp_session*, std::span<const uint8_t>) {}
void parse_rtcp_pli_with_seq(pjmedia_rtcp_session*, std::span<const uint8_t>) {}
pj_status_t parse_rtcp_fir(pjmedia_rtcp_session*, std::span<const uint8_t>) { return PJ_SUCCESS; }
pj_status_t parse_rtcp_rpsi(pjmedia_rtcp_session*, std::span<const uint8_t>) { return PJ_SUCCESS; }
pj_status_t parse_rtcp_stream_pause(pjmedia_rtcp_session*, std::span<const uint8_t>) { return PJ_SUCCESS; }
pj_status_t parse_rtcp_cc(pjmedia_rtcp_session*, std::span<const uint8_t>) { return PJ_SUCCESS; }
pj_status_t parse_rtcp_tf(pjmedia_rtcp_session*, std::span<const uint8_t>) { return PJ_SUCCESS; }
void parse_rtcp_afb(pjmedia_rtcp_session*, std::span<const uint8_t>) {}
void parse_rtcp_remb(pjmedia_rtcp_session*, std::span<const uint8_t>) {}
void parse_rtcp_remb_probe(pjmedia_rtcp_session*, std::span<const uint8_t>) {}

struct pjmedia_endpt { pj_pool_factory* factory; };
pj_status_t pjmedia_endpt_create(pj_pool_factory* factory, pj_ioqueue_t*, uint32_t, pjmedia_endpt** out)
{
    static pjmedia_endpt endpoint;
    endpoint.factory = factory;
    *out = &endpoint;
    return PJ_SUCCESS;
}
pj_pool_t* pjmedia_endpt_create_pool(pjmedia_endpt* endpoint, const char* name, size_t initial_size, size_t increment)
{
    return pj_pool_create(endpoint->factory, name, initial_size, increment);
}
pj_status_t pjmedia_endpt_wait_graceful_exit(pjmedia_endpt*, uint32_t) { return PJ_SUCCESS; }
pj_status_t pjmedia_endpt_atexit(pjmedia_endpt*, void (*)()) { return PJ_SUCCESS; }
// Time series
pj_status_t ko_ts_logger_register_event(ko_ts_logger*, ko_ts_event, int32_t, int32_t* id) { *id = -1; return PJ_SUCCESS; }
pj_status_t ko_ts_logger_log_event(ko_ts_logger*, ko_ts_event, int32_t, pj_timestamp, int32_t, bool) { return PJ_SUCCESS; }
void ko_ts_logger_flush_event(ko_ts_logger*, ko_ts_event, int32_t) {}
// The SRTP transport
pj_status_t pjmedia_transport_srtp_create(pjmedia_endpt*, pjmedia_transport* member, const pjmedia_srtp_setting*, const ko_transport_srtp_params&, pjmedia_transport** out, void*) { *out = member; return PJ_SUCCESS; }
pj_status_t pjmedia_transport_srtp_start(pjmedia_transport*, std::span<const srtp_crypto>) { return PJ_SUCCESS; }
pj_status_t pjmedia_transport_srtp_stop(pjmedia_transport*) { return PJ_SUCCESS; }
pj_status_t pjmedia_transport_srtp_add(pjmedia_transport*, const srtp_crypto&) { return PJ_SUCCESS; }
pj_status_t pjmedia_transport_srtp_remove(pjmedia_transport*, std::string_view) { return PJ_SUCCESS; }
void srtp_release_old_contexts(pjmedia_transport*) {}
pj_status_t pjmedia_transport_srtp_add_contexts_for_hbh_srtcp(pjmedia_transport*, const srtp_crypto&) { return PJ_SUCCESS; }
pj_status_t pjmedia_transport_srtp_delete_contexts_for_hbh_srtcp(pjmedia_transport*, bool, bool) { return PJ_SUCCESS; }
pj_status_t pjmedia_transport_srtp_reset_contexts_for_hbh_srtcp(pjmedia_transport*, const srtp_crypto&, bool, bool) { return PJ_SUCCESS; }
pj_status_t pjmedia_transport_srtp_get_roc(pjmedia_transport*, uint32_t, uint32_t* roc) { *roc = 0; return PJ_SUCCESS; }
pj_status_t pjmedia_transport_srtp_set_roc(pjmedia_transport*, uint32_t, uint32_t) { return PJ_SUCCESS; }
pj_status_t pjmedia_transport_srtp_update_trov_roc(pjmedia_transport*, uint32_t, uint32_t) { return PJ_SUCCESS; }
void pjmedia_transport_srtp_get_stats(pjmedia_transport*, transport_srtp_stats* out) { *out = {}; }
void pjmedia_transport_srtp_get_srtcp_counters(pjmedia_transport*, srtcp_counters* out) { *out = {}; }
void pjmedia_transport_srtp_reset_stats(pjmedia_transport*) {}
pj_status_t pjmedia_transport_srtp_set_ts_logger(pjmedia_transport*, ko_ts_logger*) { return PJ_SUCCESS; }
void pjmedia_transport_srtp_log_event(pjmedia_transport*, transport_srtp_event, pj_timestamp, int32_t, bool) {}
void pjmedia_transport_srtp_flush_ts_logger(pjmedia_transport*) {}
// RTCP with the relay
pj_status_t hbh_srtp_relay_init(pj_pool_t*, hbh_srtp_relay_state*) { return PJ_SUCCESS; }
void hbh_srtp_relay_cleanup(hbh_srtp_relay_state*) {}
pj_status_t derive_hbh_srtp_key(ko_hbh_keys*) { return PJ_SUCCESS; }
pj_status_t create_srtp_context_for_hbh_srtcp(pjmedia_transport*, ko_hbh_keys*) { return PJ_SUCCESS; }
pj_status_t create_and_attach_hbh_srtp_rtcp_session(pjmedia_transport*, hbh_srtp_relay_state*) { return PJ_SUCCESS; }
void detach_hbh_srtp_from_transport(pjmedia_transport*, hbh_srtp_relay_state*) {}
pj_status_t hbh_srtp_fb_subscribe(uint32_t, void*) { return PJ_SUCCESS; }
pj_status_t hbh_srtp_fb_unsubscribe(uint32_t) { return PJ_SUCCESS; }
pj_status_t hbh_srtp_get_remb(const pjmedia_rtcp_session*, uint32_t* bitrate) { *bitrate = 0; return PJ_SUCCESS; }
pjmedia_stream_pause_list* hbh_srtp_get_stream_pause_stats(pjmedia_rtcp_session*) { return nullptr; }
pj_status_t hbh_srtp_prepare_rtcp_header(uint8_t*, size_t) { return PJ_SUCCESS; }
