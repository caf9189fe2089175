#pragma once

/// Video streams: up to two that send the own pictures to all peers, and one for each peer, whose pictures it gives to
/// a renderer.
///
/// They are made, set up and destroyed under the stream mutex. Their ports are used by the clocks of the video ports,
/// which need none of the engine's mutexes. Whatever is asked of them here may be asked from any thread.

#include <pjmedia/stream.h>
#include <pjmedia/types.h>
#include <pjmedia/vid_pause_type.h>
#include <pjmedia/vid_stream_stat.h>

struct ko_vid_encoder_params;
struct ko_vid_rc_params;
struct ko_vid_stream_params;
struct pjmedia_flow_control;
struct pjmedia_format;
struct pjmedia_rtcp_stat;
struct pjmedia_rtp_fec_setting;
struct pjmedia_vid_codec_param;
struct pjmedia_vid_stream;
struct pjmedia_vid_stream_info;
struct plrh_stats;
struct rc_encoder_report;
struct vid_stream_carried_stat;

// ---- making and destroying; see vid_stream_info.h ----

/// Without a pool the stream makes one. The transport is that to which all streams of the call attach.
pj_status_t pjmedia_vid_stream_create(pjmedia_endpt* endpoint, pj_pool_t* pool, const pjmedia_vid_stream_info& info,
                                      pjmedia_transport* transport, pjmedia_vid_stream** out);
/// Nobody finds the stream any more, its port is disconnected, and its RTCP sessions are taken off. Waits for what
/// still runs, with the stream mutex given up.
pj_status_t pjmedia_vid_stream_destroy(pjmedia_vid_stream* stream);

/// Parts of a stream's settings; any combination.
enum pjmedia_vid_stream_update_flags : uint32_t {
    PJMEDIA_VID_STREAM_UPDATE_GROUP = 0x1,
    PJMEDIA_VID_STREAM_UPDATE_MTU = 0x2,
    PJMEDIA_VID_STREAM_UPDATE_SFU = 0x10,
    PJMEDIA_VID_STREAM_UPDATE_SSRCS = 0x20,
    PJMEDIA_VID_STREAM_UPDATE_SIMULCAST = 0x40,
    PJMEDIA_VID_STREAM_UPDATE_FEEDBACK = 0x80,   ///< the loss helper, and statistics by the peer's bandwidth
    PJMEDIA_VID_STREAM_UPDATE_REQUESTS = 0x100,  ///< how often key frames are asked for; the time-series logger
    PJMEDIA_VID_STREAM_UPDATE_HBH_NACK = 0x400,
};
pj_status_t pjmedia_vid_stream_update_info(pjmedia_vid_stream* stream, const pjmedia_vid_stream_info& info,
                                           uint32_t parts);
void pjmedia_vid_stream_copy_info(const pjmedia_vid_stream* stream, pjmedia_vid_stream_info* out);
void pjmedia_vid_stream_set_ts_logger(pjmedia_vid_stream* stream, ko_ts_logger* logger);

// ---- running ----

/// The port that a video port connects; `dir` is the stream's own.
pj_status_t pjmedia_vid_stream_get_channel_port(pjmedia_vid_stream* stream, pjmedia_dir dir, pjmedia_port** out);
/// Ends all pauses. A stream is made paused.
pj_status_t pjmedia_vid_stream_start(pjmedia_vid_stream* stream);
/// `type` is one bit of vid_pause_type. The stream runs while there is none.
pj_status_t pjmedia_vid_stream_pause_with_type(pjmedia_vid_stream* stream, uint32_t type);
/// The first picture that a resumed stream sends is a key frame.
pj_status_t pjmedia_vid_stream_resume_with_type(pjmedia_vid_stream* stream, uint32_t type);
/// With kVidPauseTypeChannel. It ends by itself at that time, unless it is 0.
pj_status_t pjmedia_vid_stream_pause_channel(pjmedia_vid_stream* stream, pj_timestamp auto_resume_at);
pj_status_t pjmedia_vid_stream_resume_channel(pjmedia_vid_stream* stream);
bool pjmedia_vid_stream_is_running(const pjmedia_vid_stream* stream);
uint32_t pjmedia_vid_stream_get_pause_type(const pjmedia_vid_stream* stream);
/// A peer's pictures are shown, or not: its stream tells it.
void pjmedia_vid_stream_set_capture_active(pjmedia_vid_stream* stream, bool is_paused);

/// Events that are for the stream which sends, mostly from the peers. PJ_EUNKNOWN for others.
pj_status_t pjmedia_vid_stream_handle_event(pjmedia_vid_stream* stream, const pjmedia_event* event);
/// Once a second for the own stream: tells the peers how their pictures arrive, also while the camera is off.
void pjmedia_vid_stream_on_second(pjmedia_vid_stream* stream);

// ---- RTCP: each session belongs to a peer's stream and to the own one ----

/// For pjmedia_rtcp_registrar_register().
void pjmedia_vid_stream_get_rtcp_setting(const pjmedia_vid_stream* stream, pjmedia_rtcp_setting* out);
/// `peer` is the peer's stream, when `stream` is the own one. PJ_ETOOMANY when there is no room.
pj_status_t pjmedia_vid_stream_associate_rtcp_session(pjmedia_vid_stream* stream, pjmedia_rtcp_session* session,
                                                      pjmedia_vid_stream* peer);
/// PJ_EIGNORED when there is none with that peer. Comes before either stream is destroyed, and that before the session
/// is unregistered.
pj_status_t pjmedia_vid_stream_dissociate_rtcp_session(pjmedia_vid_stream* stream, const char* peer_name);
/// Which of the stream's sessions is with that peer; -1: none.
int32_t pjmedia_vid_stream_find_rtcp_session(const pjmedia_vid_stream* stream, const char* peer_name);
size_t pjmedia_vid_stream_get_rtcp_session_count(const pjmedia_vid_stream* stream);
pjmedia_rtcp_session* pjmedia_vid_stream_get_rtcp_session(const pjmedia_vid_stream* stream, size_t index);
/// JID text of the peer in a session, or of whom a stream shows. It lives as long as the session or stream. None when
/// there is no such session.
const char* pjmedia_vid_stream_get_peer_raw_jid(const pjmedia_vid_stream* stream, size_t index);
/// Transport-wide feedback about all that came since the last one.
pj_status_t pjmedia_vid_stream_send_rtcp_tf(pjmedia_vid_stream* stream);
void pjmedia_vid_stream_set_tfb(pjmedia_vid_stream* stream, tfb_receive_state* receive_state,
                                tfb_send_buffer* send_buffer);
/// The share of packets that are missing in what comes, when it is only counted.
pj_status_t pjmedia_vid_stream_set_rtcp_tfb_stat(pjmedia_vid_stream* stream, float loss_ratio);
/// What this side asks of its peers, and what a peer asked of this side.
pj_status_t set_and_send_flow_control_params(pjmedia_vid_stream* stream, const pjmedia_flow_control& limit);
pj_status_t pjmedia_vid_stream_set_peer_flow_control_params(pjmedia_vid_stream* stream,
                                                            const pjmedia_flow_control& limit);
/// No peer is to get this stream.
void pjmedia_vid_stream_set_rtcp_remote_flag(pjmedia_vid_stream* stream, bool unwanted);
/// Whether the peer's reports tell enough for a rate control.
bool pjmedia_vid_stream_rr_drives_rate_control(const pjmedia_vid_stream* stream);
pj_status_t pjmedia_vid_stream_associate_trov_media_control_session(pjmedia_vid_stream* stream, ko_trov_mcs* session);
ko_trov_mcs* pjmedia_vid_stream_get_trov_media_control_session(const pjmedia_vid_stream* stream);
/// Microseconds to the peer of a session.
pjmedia_peer_times pjmedia_vid_stream_get_peer_times(const pjmedia_vid_stream* stream, size_t index);

// ---- what the rate control and the engine set ----

/// In force from the next picture. `bandwidth`, in bits per second, is what it was chosen for.
pj_status_t pjmedia_vid_stream_set_enc_format(pjmedia_vid_stream* stream, const pjmedia_format& format,
                                              const ko_vid_encoder_params& encoder_param, int32_t bandwidth,
                                              bool shows_screen = false);
/// Adds codecs (bits of ko_video_codec) to those that the stream sends or receives. None is taken away.
void pjmedia_vid_stream_update_codec_masks(pjmedia_vid_stream* stream, uint32_t enc_mask, uint32_t dec_mask);
/// Copies the settings of encoder and decoder that no rule changes. With `apply` the codec gets them at once.
void pjmedia_vid_stream_update_codec_params(pjmedia_vid_stream* stream, const ko_vid_rc_params& params, bool apply);
void pjmedia_vid_stream_update_stream_params(pjmedia_vid_stream* stream, const ko_vid_stream_params& params);
/// The same from a rule of the rate control: the peers' streams are told what concerns them.
void pjmedia_vid_stream_set_dyn_params(pjmedia_vid_stream* stream, const ko_vid_stream_params& params);
/// What a peer's stream is told then (pjmedia_event_decoder_params).
void dec_dyn(pjmedia_vid_stream* stream, const double (&values)[8]);

enum pjmedia_vid_key_frame_reason : uint8_t {
    PJMEDIA_VID_KEY_FRAME_GENERAL = 0,
    PJMEDIA_VID_KEY_FRAME_LOSS = 1,
    PJMEDIA_VID_KEY_FRAME_FIR = 2,  ///< this and the next are never too many
    PJMEDIA_VID_KEY_FRAME_SCHEDULING = 3,
};
/// PJ_EINVALIDOP while the stream doesn't send, PJ_EBUSY when the last one was asked for a moment ago.
pj_status_t pjmedia_vid_stream_send_keyframe(pjmedia_vid_stream* stream, pjmedia_vid_key_frame_reason reason);
void pjmedia_vid_stream_enable_fec(pjmedia_vid_stream* stream, bool on);
/// `ratio`: parity packets for each packet.
pj_status_t pjmedia_vid_stream_set_fec_ratio(pjmedia_vid_stream* stream, float ratio, bool protects_key_frames,
                                             int32_t mode);
void pjmedia_vid_stream_get_fec_stat(const pjmedia_vid_stream* stream, pjmedia_rtp_fec_setting* out, bool* is_on);
void pjmedia_vid_stream_set_fast_remb_enabled(pjmedia_vid_stream* stream, bool enabled);
void pjmedia_vid_stream_set_fast_rr_params(pjmedia_vid_stream* stream, bool enabled, uint32_t interval_ms,
                                           int32_t handling_policy);
/// The own video was paused because of poor quality: so many reports tell the peers.
void pjmedia_vid_stream_count_vid_pause(pjmedia_vid_stream* stream, uint32_t reports);
/// The peers are told no higher estimate of what they may send; 0: as it is.
void pjmedia_vid_stream_set_codec_sub_type(pjmedia_vid_stream* stream, uint32_t kbps);
/// The codec changed while the stream was paused: it tells that when it goes on.
void pjmedia_vid_stream_mark_codec_switch(pjmedia_vid_stream* stream);

/// Whose sound may travel behind the pictures, or comes behind them.
void pjmedia_vid_stream_set_audio_stream(pjmedia_vid_stream* stream, pjmedia_stream* audio);
/// The peer shares its screen: other limits hold for lost packets.
void pjmedia_vid_stream_set_simulcast_flag(pjmedia_vid_stream* stream, bool shares_screen);
/// Both streams of the peer may come in from now on, or only its first.
pj_status_t pjmedia_vid_stream_handle_simulcast_upgrade(pjmedia_vid_stream* stream);
pj_status_t pjmedia_vid_stream_handle_simulcast_downgrade(pjmedia_vid_stream* stream);

// ---- questions ----

pjmedia_dir pjmedia_vid_stream_get_dir(const pjmedia_vid_stream* stream);
/// As they are now.
void pjmedia_vid_stream_get_codec_param(const pjmedia_vid_stream* stream, pjmedia_vid_codec_param* out);
/// As an own stream was told to have them: the encoder takes them over with its next picture.
void pjmedia_vid_stream_get_wanted_codec_param(const pjmedia_vid_stream* stream, pjmedia_vid_codec_param* out);
/// What an own stream encodes now; none without a stream.
ko_video_codec_scheme pjmedia_vid_stream_get_encoded_scheme(const pjmedia_vid_stream* stream);
/// Format id of what was decoded last; 0: nothing yet.
uint32_t pjmedia_vid_stream_get_codec_pt(const pjmedia_vid_stream* stream);
/// The bandwidth for which the encoder's format was chosen last. Peers are told.
int32_t pjmedia_vid_stream_get_info_setting(const pjmedia_vid_stream* stream);
bool pjmedia_vid_stream_is_ltr_active(const pjmedia_vid_stream* stream);
/// Bits per second that come in now.
uint32_t pjmedia_vid_stream_get_cur_rx_bitrate(const pjmedia_vid_stream* stream);
ko_afb_module* pjmedia_vid_stream_get_afb_module(const pjmedia_vid_stream* stream);
/// Milliseconds for which the stream ran, with those before it.
uint32_t pjmedia_vid_stream_get_total_active_time(pjmedia_vid_stream* stream);

// ---- statistics ----

/// PJ_ENOTREADY without a session.
pj_status_t pjmedia_vid_stream_get_rtcp_stat(const pjmedia_vid_stream* stream, pjmedia_rtcp_stat* out);
pj_status_t pjmedia_vid_stream_get_rtcp_stat_no_accumulate(const pjmedia_vid_stream* stream, size_t index,
                                                           pjmedia_rtcp_stat* out);
/// What transport-wide feedback tells about both ways.
struct pjmedia_vid_feedback_stat {
    pjmedia_feedback_stat sent;  ///< how the peer receives
    float local_loss = 0;        ///< of what comes from it, from 0 to 1
    float local_loss_average = 0;
    pj_timestamp start;
    pj_timestamp last_arrival;  ///< of feedback
};
/// From the first session. PJ_ENOTREADY without one.
pj_status_t pjmedia_vid_stream_get_feedback_stat(const pjmedia_vid_stream* stream, pjmedia_vid_feedback_stat* out);
/// The first, but in a call through the server of a group with the times and losses that the session with it knows.
pj_status_t ko_media_control_get_combined_vid_stat(const pjmedia_vid_stream* stream, pjmedia_rtcp_stat* out);
/// For the next stream in its place.
void pjmedia_vid_stream_get_stat(pjmedia_vid_stream* stream, vid_stream_carried_stat* out);
pj_status_t pjmedia_vid_stream_get_stream_stat(pjmedia_vid_stream* stream, pjmedia_vid_stream_stat* out);
/// Of one codec, also when another one is in use.
pj_status_t pjmedia_vid_stream_snapshot_codec_stats(pjmedia_vid_stream* stream, uint32_t fmt_id,
                                                    pjmedia_vid_codec_stats* out);
pj_status_t pjmedia_vid_stream_get_rc_stat(pjmedia_vid_stream* stream, pjmedia_vid_rc_stat* out);
/// What the encoder of the own stream did since the stream was made.
pj_status_t pjmedia_vid_stream_get_encoder_report(pjmedia_vid_stream* stream, rc_encoder_report* out);
/// Of two streams that send the same: paused only when both are.
void pjmedia_vid_rc_stat_merge(const pjmedia_vid_rc_stat& other, pjmedia_vid_rc_stat* stat);
void pjmedia_vid_stream_reset_rc_counters(pjmedia_vid_stream* stream);
pj_status_t pjmedia_vid_stream_get_jbuf_state(pjmedia_vid_stream* stream, pjmedia_vid_jbuf_state* out);
/// What the loss helper of a peer's stream counted. It begins anew.
pj_status_t pjmedia_vid_stream_take_loss_stats(pjmedia_vid_stream* stream, plrh_stats* out);
/// A new interval of statistics begins.
pj_status_t vid_stream_reset_stat(pjmedia_vid_stream* stream);

/// Counts an event of a stream that is received.
pj_status_t pjmedia_vid_stream_afb_add_event(pjmedia_vid_stream* stream, int32_t event_id, double value);

enum pjmedia_vid_ts_event : int32_t {
    PJMEDIA_VID_TS_FREEZE_START = 0,
    PJMEDIA_VID_TS_FREEZE_END = 1,
};
/// Into the time-series log. PJ_EINVAL when the stream has none.
pj_status_t pjmedia_vid_stream_log_ts_event(pjmedia_vid_stream* stream, pjmedia_vid_ts_event event, pj_timestamp time);

/// How the stream fares with long-term references.
struct pjmedia_vid_ltr_stat {
    bool is_active = false;  ///< the peer uses them
    // While the peer switches from one of its streams to the other; 0: not yet.
    pj_timestamp window_start = {};
    pj_timestamp window_end = {};
};
pj_status_t pjmedia_vid_stream_get_ltr_stat(const pjmedia_vid_stream* stream, pjmedia_vid_ltr_stat* out);
