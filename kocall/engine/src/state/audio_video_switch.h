#pragma once

/// Changes between an audio and a video call, and the camera. Under the stream mutex.
///
/// In a call between two each side asks the other before it becomes a video call.

#include <ko/call_ctx.h>

struct video_state_message;

// ---- the change itself ----

/// Makes the streams of a video call. The peer is told that it failed, or that its wish is accepted.
pj_status_t do_video_upgrade(ko_call_ctx* ctx);
/// Makes the streams of an audio call. KO_ECALL_VIDEO_NOT_ENABLED when there was no video yet: they are as they were.
pj_status_t do_video_downgrade(ko_call_ctx* ctx);
/// Finds out, before video begins, how much the network will carry.
void restart_initial_bwe(ko_call_ctx* ctx);

// ---- the user's wishes ----

pj_status_t call_video_request_upgrade(ko_call_ctx* ctx);
pj_status_t call_video_accept_upgrade(ko_call_ctx* ctx);
pj_status_t call_video_reject_upgrade(ko_call_ctx* ctx, int32_t reason);
pj_status_t call_video_cancel_upgrade(ko_call_ctx* ctx, int32_t reason);
/// Back to audio, also for the peer.
pj_status_t call_video_downgrade(ko_call_ctx* ctx);
pj_status_t call_video_turn_camera_off(ko_call_ctx* ctx);
pj_status_t call_video_turn_camera_on(ko_call_ctx* ctx);
/// Whatever wish is open, of either side.
pj_status_t cancel_or_reject_video_upgrade(ko_call_ctx* ctx);

// ---- what a peer's VideoState message says ----

/// Once this side is connected: the peer may have asked before.
void take_early_video_request(ko_call_ctx* ctx);
pj_status_t handle_peer_video_request_upgrade(ko_call_ctx* ctx, ko_call_participant* peer,
                                              const video_state_message& message);
pj_status_t handle_peer_video_accept_upgrade(ko_call_ctx* ctx, ko_call_participant* peer,
                                             const video_state_message& message);
pj_status_t handle_peer_video_reject_upgrade(ko_call_ctx* ctx, ko_call_participant* peer, ko_video_state state);
pj_status_t handle_peer_video_downgrade(ko_call_ctx* ctx, ko_call_participant* peer,
                                        const video_state_message& message);
/// The other side of a call between two went over to VP8: its H.264 has failed, and may decode nothing any more.
void follow_peer_to_vp8(ko_call_ctx* ctx);
/// Who tells of his camera has video, and between two both have it or neither: this side follows where it has asked for
/// that, and else says that it has none. An answer may be late, lost to a later word, or meant for an earlier wish.
void agree_with_peer_about_video(ko_call_ctx* ctx, ko_call_participant* peer, const signaling_video_info& video);
pj_status_t call_video_enabled_for_participant(ko_call_ctx* ctx, ko_call_participant* peer,
                                               const signaling_video_info& video);
pj_status_t handle_peer_video_paused(ko_call_ctx* ctx, ko_call_participant* peer);
pj_status_t handle_peer_video_stopped(ko_call_ctx* ctx, ko_call_participant* peer);

// ---- others ----

/// Chooses the codecs from those of the offer that was received.
pj_status_t update_video_info(ko_call_ctx* ctx);
/// Finds out how the camera is held, and tells the peers.
pj_status_t refresh_self_video_orientation(ko_call_ctx* ctx);
