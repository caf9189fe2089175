#pragma once

/// Audio streams: one that sends the own voice to all peers, and one for each peer, whose voice it plays.
///
/// They are made, set up and destroyed under the stream mutex. Their ports are used by the conference bridge, which
/// needs none of the engine's mutexes. Whatever is asked of them here may be asked from any thread.

#include <pj/types.h>
#include <pjmedia/stream_stat.h>

struct ko_afb_module;
struct ko_media_params;
struct ko_trov_mcs;
struct ko_ts_logger;
struct pjmedia_codec_param;
struct pjmedia_codec_stat;
struct pjmedia_endpt;
struct pjmedia_event;
struct pjmedia_jbuf_state;
struct pjmedia_port;
struct pjmedia_rtcp_session;
struct pjmedia_rtcp_setting;
struct pjmedia_stream;
struct pjmedia_stream_info;
struct pjmedia_transport;
struct rbwe;
struct tfb_receive_state;
struct tfb_send_buffer;

/// Parts of a stream's settings; any combination.
enum pjmedia_stream_update_flags : uint32_t {
    PJMEDIA_STREAM_UPDATE_SSRCS = 0x1,
    PJMEDIA_STREAM_UPDATE_NACK = 0x2,
    PJMEDIA_STREAM_UPDATE_MTU = 0x8,
    PJMEDIA_STREAM_UPDATE_FEC = 0x10,
    PJMEDIA_STREAM_UPDATE_SFU = 0x40,
    PJMEDIA_STREAM_UPDATE_FEEDBACK = 0x80,  ///< statistics by the peer's bandwidth
    PJMEDIA_STREAM_UPDATE_TS_LOGGER = 0x100,
    PJMEDIA_STREAM_UPDATE_JITTER_BUFFER = 0x200,
    PJMEDIA_STREAM_UPDATE_SPEAKER = 0x400,
    PJMEDIA_STREAM_UPDATE_ALL = 0x800,  ///< works only while clock rate and frame length stay
    PJMEDIA_STREAM_UPDATE_QUALITY_SCORE = 0x1000,
    PJMEDIA_STREAM_UPDATE_LEVELS = 0x2000,  ///< history of levels, silence, capping and reports of loss
    PJMEDIA_STREAM_UPDATE_HBH_NACK = 0x4000,
};

// ---- making and destroying; see stream_info.h ----

/// Without a pool the stream makes one. The transport is that to which all streams of the call attach.
pj_status_t pjmedia_stream_create(pjmedia_endpt* endpoint, pj_pool_t* pool, const pjmedia_stream_info& info,
                                  pjmedia_transport* transport, pjmedia_stream** out);
/// Its port is off the bridge, and no video stream takes sound from it any more. Waits for what still runs, with the
/// stream mutex given up.
pj_status_t pjmedia_stream_destroy(pjmedia_stream* stream);

/// `parts` are pjmedia_stream_update_flags. PJ_EBUG, and nothing changes, when the stream would need to be made anew.
pj_status_t pjmedia_stream_update_info(pjmedia_stream* stream, const pjmedia_stream_info& info, uint32_t parts);
void pjmedia_stream_copy_info(const pjmedia_stream* stream, pjmedia_stream_info* out);
void pjmedia_stream_set_ts_logger(pjmedia_stream* stream, ko_ts_logger* logger);

/// The port that the conference bridge connects.
pj_status_t pjmedia_stream_get_port(pjmedia_stream* stream, pjmedia_port** out);
const char* pjmedia_stream_get_name(const pjmedia_stream* stream);

// ---- running; `dirs` is a pjmedia_dir ----

pj_status_t pjmedia_stream_start(pjmedia_stream* stream);
pj_status_t pjmedia_stream_pause(pjmedia_stream* stream, uint32_t dirs);
pj_status_t pjmedia_stream_resume(pjmedia_stream* stream, uint32_t dirs);
/// The participant is muted: silence goes out.
pj_status_t pjmedia_stream_mute(pjmedia_stream* stream);
pj_status_t pjmedia_stream_unmute(pjmedia_stream* stream);
/// Events that are for the stream which sends, mostly from the peers.
pj_status_t pjmedia_stream_handle_event(pjmedia_stream* stream, const pjmedia_event* event);
/// The relay holds the peer's sound back. `last_seq` is the last packet before that.
void pjmedia_stream_capping_pause(pjmedia_stream* stream, uint16_t last_seq);

// ---- RTCP: each session belongs to a peer's stream and to the own one ----

/// For pjmedia_rtcp_registrar_register().
void pjmedia_stream_get_rtcp_setting(const pjmedia_stream* stream, pjmedia_rtcp_setting* out);
/// `peer` is the peer's stream, when `stream` is the own one. PJ_ETOOMANY when there is no room.
pj_status_t pjmedia_stream_associate_rtcp_session(pjmedia_stream* stream, pjmedia_rtcp_session* session,
                                                  pjmedia_stream* peer);
/// PJ_EIGNORED when there is none with that peer. Comes before the peer's stream is destroyed, and that before the
/// session is unregistered.
pj_status_t pjmedia_stream_dissociate_rtcp_session(pjmedia_stream* stream, const char* peer_name);
/// Which of the stream's sessions is with that peer; -1: none.
int32_t pjmedia_stream_find_rtcp_session(const pjmedia_stream* stream, const char* peer_name);
/// JID text of the peer in a session, or of whom a stream plays. It lives as long as the session or stream. None when
/// there is no such session.
const char* pjmedia_stream_get_peer_raw_jid(const pjmedia_stream* stream, size_t index);
/// 1 to 30,000 ms between reports.
pj_status_t pjmedia_stream_set_rtcp_interval(pjmedia_stream* stream, uint32_t msec);
pj_status_t pjmedia_stream_send_rtcp_bye(pjmedia_stream* stream, const char* reason);
/// Transport-wide feedback about all that came since the last one.
pj_status_t pjmedia_stream_send_rtcp_tf(pjmedia_stream* stream);
/// The share of packets that are missing in what comes, when it is only counted.
void pjmedia_stream_set_rtcp_tfb_stat(pjmedia_stream* stream, float loss_ratio);
void pjmedia_stream_set_tfb(pjmedia_stream* stream, tfb_receive_state* receive_state, tfb_send_buffer* send_buffer);
/// Asks the peer to estimate afresh.
void send_bwe_reset(pjmedia_stream* stream);
/// What this side asks of the peer.
pj_status_t pjmedia_stream_set_flow_control_params(pjmedia_stream* stream, uint32_t bitrate);
/// Whether the peer said that the call is over, and whether that is because it could not be set up there.
bool rtcp_bye_ko_call_terminated(const pjmedia_stream* stream, bool* is_setup_error);

/// Times of the way to a peer and back, in microseconds.
struct pjmedia_peer_times {
    uint32_t last_rtt = 0;
    uint32_t average_rtt = 0;
    uint32_t max_rtt = 0;
    uint32_t jitter = 0;
};
/// In a call through the server of a group, the session with it knows them better than the stream's own reports.
pj_status_t pjmedia_stream_associate_trov_media_control_session(pjmedia_stream* stream, ko_trov_mcs* session);
ko_trov_mcs* pjmedia_stream_get_trov_media_control_session(const pjmedia_stream* stream);

// ---- what the rate control and the engine set ----

/// Takes over frames per packet and silence detection, and hands the rest to the codec.
pj_status_t pjmedia_stream_modify_codec(pjmedia_stream* stream, const pjmedia_codec_param& param);
/// As the stream was made; the bitrates too.
const pjmedia_codec_param* pjmedia_stream_get_codec_param(const pjmedia_stream* stream);
uint32_t pjmedia_stream_get_frames_per_packet(const pjmedia_stream* stream);
/// How the jitter buffer treats silence.
void pjmedia_stream_set_jbuf_params(pjmedia_stream* stream, const ko_media_params& params);
/// The buffer holds enough to let a lost packet come once more, unless that takes longer than `most_ms`.
pj_status_t pjmedia_stream_set_jbuf_min_delay(pjmedia_stream* stream, uint32_t rtt_ms, uint32_t most_ms);
pj_status_t pjmedia_stream_set_jbuf_discard_pct(pjmedia_stream* stream, int32_t percent);
void pjmedia_stream_set_nack_params(pjmedia_stream* stream, uint32_t algo_mask, uint32_t max_jb_delay,
                                    bool disable_retransmit, bool discarded_frames);
void pjmedia_stream_enable_sending_fec(pjmedia_stream* stream, bool enabled);
/// `ratio`: parity packets for each packet of sound.
pj_status_t pjmedia_stream_set_fec_params(pjmedia_stream* stream, float ratio, uint8_t min_packets,
                                          uint8_t max_packets);
/// Each packet goes out once more after that time; 0: none does.
void pjmedia_stream_set_rtx_resend_interval(pjmedia_stream* stream, uint32_t msec);
void pjmedia_stream_set_fast_ramp_enabled(pjmedia_stream* stream, bool enabled);
/// Where the estimate of what comes in is told: in packet headers, unless those of pictures carry it, and in RTCP.
/// With `send_levels` the headers tell how loud the voice is.
void pjmedia_stream_set_dtx_params(pjmedia_stream* stream, bool fast_remb, bool video_has_remb, bool send_levels,
                                   bool disable_remb);
/// Peers are told no more than this.
void pjmedia_stream_set_max_bwe_kbps(pjmedia_stream* stream, uint32_t kbps);

// ---- sound that travels behind pictures ----

void pjmedia_stream_piggyback_set_params(pjmedia_stream* stream, bool enabled, uint32_t timeout_ms);
/// Sound may travel behind video packets.
void pjmedia_stream_piggyback_set_video_enabled(pjmedia_stream* stream, bool enabled);
/// The packet that waits, for a picture to take along. `size` is the room, then the packet's length. PJ_ENOTFOUND when
/// there is none, PJ_EIGNORED when sound travels alone.
pj_status_t pjmedia_stream_get_unsent_packet_for_video(pjmedia_stream* stream, uint8_t* buffer, size_t* size);
/// A packet of the peer's that came that way.
pj_status_t audio_piggyback(pjmedia_stream* stream, uint8_t* packet, size_t size);

// ---- questions ----

/// Last measured level of what comes in, 0 (loudest) to 127 (silence); 0 also before the first.
uint8_t pjmedia_stream_get_audio_level(const pjmedia_stream* stream);
bool pjmedia_stream_is_speaker_detection_enabled(const pjmedia_stream* stream);
/// 0 while the speaker talks.
int32_t pjmedia_stream_get_speaker_status(const pjmedia_stream* stream);
bool pjmedia_stream_is_sfu(const pjmedia_stream* stream);
/// The peer judges the quality: bandwidth is set aside for sound.
bool pjmedia_stream_has_reserve_bitrate(const pjmedia_stream* stream);
rbwe* pjmedia_stream_get_bwe(const pjmedia_stream* stream);
uint32_t pjmedia_stream_get_bwe_estimate(const pjmedia_stream* stream);

// How far the sound is; pictures keep in step with it.

/// Milliseconds of the stream's own time that were played; 0: nothing yet.
uint32_t pjmedia_stream_get_playout_position_ms(const pjmedia_stream* stream);
/// The peer is silent and sends nothing.
bool pjmedia_stream_is_jbuf_in_dtx(const pjmedia_stream* stream);
bool pjmedia_stream_is_capping_paused(const pjmedia_stream* stream);
/// The same, with the time when that began.
bool pjmedia_stream_get_capping_state(const pjmedia_stream* stream, pj_timestamp* since);

// Bits per second. With several peers the first two know nothing.

/// That come in now.
uint32_t get_cur_rx_bitrate(const pjmedia_stream* stream);
uint32_t get_cur_tx_bitrate(const pjmedia_stream* stream);
/// What the stream needs, from what it sent since it was asked last.
uint32_t pjmedia_stream_get_min_send_bitrate(pjmedia_stream* stream);

// ---- statistics ----

/// PJ_ENOTFOUND without a session.
pj_status_t pjmedia_stream_get_rtcp_stat(const pjmedia_stream* stream, pjmedia_rtcp_stat* out);
pj_status_t pjmedia_stream_get_rtcp_stat_no_accumulate(const pjmedia_stream* stream, size_t index,
                                                       pjmedia_rtcp_stat* out);
/// The same, but in a call through the server of a group with the times and losses that the session with it knows.
pj_status_t ko_media_control_get_combined_aud_stat(const pjmedia_stream* stream, pjmedia_rtcp_stat* out);
/// The first with what the next stream needs to go on.
pj_status_t pjmedia_stream_get_stat(const pjmedia_stream* stream, pjmedia_stream_stat* out);
/// PJ_ENOTSUP for a stream that has no jitter buffer.
pj_status_t pjmedia_stream_get_jbuf_state(pjmedia_stream* stream, pjmedia_jbuf_state* out);
pj_status_t pjmedia_stream_get_codec_stat(pjmedia_stream* stream, uint32_t dirs, pjmedia_codec_stat* out);
pjmedia_stream_counters pjmedia_stream_get_counters(const pjmedia_stream* stream);
/// A new interval of statistics begins.
pj_status_t stream_reset_stat(pjmedia_stream* stream);
/// Losses by the peer's bandwidth; none when nobody wants to know. An event brings it up to date.
ko_afb_module* pjmedia_stream_get_afb_module(const pjmedia_stream* stream);
pj_status_t pjmedia_stream_afb_add_event(pjmedia_stream* stream, int32_t event_id, double peer_bandwidth);
/// Files with each sample of times and rates. Those that were begun at a time go on. PJ_EBUG when one of them can't be
/// written.
pj_status_t log_time_series(pjmedia_stream* stream, const char* directory, pj_timestamp begun);
pj_status_t close_time_series(pjmedia_stream* stream);
