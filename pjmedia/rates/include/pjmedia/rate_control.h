#pragma once

/// Rate controls: they make what a stream sends fit what the network carries.

#include <pjmedia/sender_bwe.h>

struct ko_media_params;
struct ko_rc_params;
struct ko_system_context;
struct ko_ts_logger;
struct ko_vid_rate_control;
struct ko_vid_rc_params;
struct participant_media;
struct pjmedia_stream;
struct pjmedia_vid_codec_param;

// ---- audio; what it keeps is part of the call's media state ----

/// Others of the call's parameters came into use: the rules begin anew.
void aud_rc_apply_params(ko_system_context* context);
/// The own stream starts with the codec settings that the parameters ask for. `for_webrtc`: the peers speak WebRTC.
void ko_rate_control_init(ko_system_context* context, pjmedia_stream* stream, bool for_webrtc);
/// The parameters of the audio rate control after their rules; those in use until it has worked on them.
const ko_rc_params& get_effective_rc_params(ko_system_context* context);
/// Whether sound may travel behind pictures, by the rules of the audio rate control. `peers_without_video`: those that
/// don't take the own video; 0 for a peer's media. PJ_ECANCELLED when it never does.
pj_status_t update_audio_piggyback_video_state(ko_system_context* context, participant_media* media, bool is_self,
                                               size_t peers_without_video);
/// Nothing happens when it has one.
void aud_bitrate_controller_set_ts_logger(ko_system_context* context, ko_ts_logger* logger);

// ---- video; these live in the pool ----

/// For one of the own two video streams.
pj_status_t ko_vid_rate_control_create(pj_pool_t* pool, int32_t stream_id, ko_vid_rate_control** out);

/// Copies the configuration that the rules start from.
void vrc_copy_config(ko_vid_rate_control* rate_control, const ko_vid_rc_params& config);
/// The rules begin anew. The detectors of loss and of audio in trouble get their settings.
void vrc_apply_params(ko_vid_rate_control* rate_control, const ko_media_params& params);

/// Chooses codec, size, rate and settings with which an own video stream begins. `param` has the codec's defaults.
void rc_init_video_encoder_settings(ko_system_context* context, int32_t stream_id, uint32_t bitrate,
                                    pjmedia_vid_codec_param* param);

// ---- steps of the controls, under the stream mutex ----

/// Which of the own two video streams the sender of a packet gets, so that its reports are about that one; -1: nobody
/// is known by that SSRC.
int32_t get_peer_stream_index_by_ssrc(ko_system_context* context, uint32_t ssrc, bool is_video);
/// The own voice follows the peer's report, or the time alone.
void process_audio_rtcp_rr(ko_system_context* context, uint32_t ssrc, bool is_periodic);
/// A peer told what it can receive: all own streams follow.
void process_rtcp_remb(ko_system_context* context, uint32_t peer_ssrc, bool is_video);
/// The relay told which peers' sound it holds back.
void process_rtcp_stream_pause(ko_system_context* context);
/// The report is about one of the own two video streams. Nothing happens where the server shares the bandwidth out, nor
/// without the stream. In calls with a quality manager of the application's, quality_manager.h has this and the next.
pj_status_t process_rtcp_rr_for_participant(ko_system_context* context, int32_t stream_id,
                                            sender_bwe_update_source source);
/// The same after a peer told its own estimate, or the most that it wants: the link is not looked at.
pj_status_t process_rtcp_remb_for_participant(ko_system_context* context, int32_t stream_id);
