#pragma once

/// What the application does with calls. Every operation takes the engine's mutexes itself, and may run on any thread.
///
/// KO_ECALL_NOT_INITIALIZED before voip_init(), and KO_ECALL_NOT_ACTIVE without a call or while it ends, unless more is
/// told. Failures of a call's set-up come as events too.

#include <ko/call_events.h>
#include <ko/call_message.h>

// ---- calls ----

struct ko_call_start_request {
    const ko_call_participant_jid* const* participants = nullptr;
    size_t participant_count = 0;  ///< 1 to 31
    char call_id[KO_CALL_ID_SIZE] = {};
    bool has_video = false;
    const ko_jid* group = nullptr;  ///< that the call is made from; none: no group
    char scheduled_call_id[KO_CALL_ID_SIZE] = {};
};
/// KO_ECALL_ALREADY_STARTED while there is a call.
pj_status_t ko_call_start(const ko_call_start_request* request);

/// PJ_SUCCESS also when it was accepted before. In a video call with the camera on.
pj_status_t ko_call_accept();
/// In a video call without the camera it counts as stopped, or as paused.
pj_status_t ko_call_accept_asymmetric_2(bool camera_on, bool camera_stopped);

/// "busy", "enc" and others; empty: the user does not want to talk.
pj_status_t ko_call_reject(const char* reason);
/// How far a device is that can't read the key of its offers.
struct ko_offer_retry {
    uint32_t count = 0;
    uint32_t registration = 0;
};
/// Turns an offer away that never became a call. `creator` may be none; `retry` counts with the reason "enc" only.
pj_status_t ko_call_reject_without_call_ctx(const char* call_id, bool is_group, const ko_jid* peer_device,
                                            const ko_jid* creator, const char* reason, const ko_offer_retry& retry);
pj_status_t ko_call_reject_without_call_ctx_from_raw_jids(const char* call_id, bool is_group, const char* peer_device,
                                                          const char* creator, const char* reason,
                                                          const ko_offer_retry& retry);
pj_status_t ko_call_resend_offer_on_decryption_failure(const ko_jid* device, const char* call_id);

/// `ended_by_me` goes into the call's record; with 0 the peers are not told.
pj_status_t ko_call_end(int32_t ended_by_me);

// ---- stanzas that came in; KO_ECALL_NOT_ACTIVE while a call ends ----

pj_status_t ko_call_handle_incoming_xmpp_offer(const ko_xmpp_msg_args* args, const ko_xmpp_offer_extra* extra);
pj_status_t ko_call_handle_incoming_xmpp_msg(const ko_xmpp_msg_args* args);
pj_status_t ko_call_handle_incoming_xmpp_receipt(const ko_xmpp_msg_args* args);
pj_status_t ko_call_handle_incoming_xmpp_ack(const ko_xmpp_ack_args* args);

/// What an offer says, for whoever only wants to look at it. The JIDs are in the caller's pool.
struct ko_offer_summary {
    const ko_jid* caller = nullptr;  ///< the user
    char call_id[KO_CALL_ID_SIZE] = {};
    uint32_t video_count = 0;
    voip_capability capability;
    ko_participant_list participants;
    bool upload_fieldstat = false;
    const ko_jid* group_jid = nullptr;
    bool is_joinable = false;
    char link_token[KO_LINK_TOKEN_SIZE] = {};
    char scheduled_call_id[KO_CALL_ID_SIZE] = {};
    ko_silence_reason silence_reason = kSilenceReasonNone;
};
pj_status_t ko_call_parse_xmpp_offer(pj_pool_t* pool, const ko_xmpp_msg_args* args, ko_offer_summary* out);

// ---- during a call ----

pj_status_t ko_call_mute(bool muted);
/// PJ_SUCCESS after an offer went out.
pj_status_t ko_call_invite_to_group_call(const ko_call_participant_jid* participant);
/// Another call of the peer began or ended.
pj_status_t ko_call_peer_call_interrupted(const char* peer_raw_jid, bool interrupted, int32_t interruption_type);
pj_status_t ko_call_send_rekey_request(const ko_jid* device, uint32_t retry_count);
pj_status_t ko_call_send_rekey_request_from_raw_jid(const char* device_raw_jid, uint32_t retry_count);
/// The user of the device has a new identity, or the device is gone.
pj_status_t ko_call_notify_device_identity_changed(const ko_jid* device);

/// Also without a call. `mtu` in bytes; `force` starts the network path anew without a change.
pj_status_t ko_call_update_network_medium_2(ko_network_medium medium, int32_t mtu, bool force);
/// Also without a call.
pj_status_t ko_call_process_pip_mode_change(bool is_on);
/// Looks anew which audio devices there are. Also without a call.
pj_status_t ko_call_aud_dev_refresh();

// The sound device, which the engine also lets start anew by itself when it fails. KO_ECALL_NO_AUDIO_STREAM while the
// call has none yet.

/// Nobody is heard until it is started, here or at the peers, who take that for an outage after half a minute.
/// `closes_device` gives it back to others; otherwise it stands still.
pj_status_t ko_call_aud_stream_stop(bool closes_device);
/// After a stop that closed it, only with `opens_device`.
pj_status_t ko_call_aud_stream_start(bool opens_device);
/// Closes the device and opens it again.
pj_status_t ko_call_aud_stream_restart();

// ---- video ----

pj_status_t ko_call_video_request_upgrade();
pj_status_t ko_call_video_cancel_upgrade(int32_t reason);
pj_status_t ko_call_video_reject_upgrade(int32_t reason);
/// Accepts the peer's wish.
pj_status_t ko_call_video_upgrade_asymmetric(bool camera_on);
pj_status_t ko_call_video_turn_camera_off();
pj_status_t ko_call_video_turn_camera_on();

/// `parts` are ko_video_parts. The camera itself can go on while its pictures are not sent.
pj_status_t ko_call_video_stream_pause(uint32_t parts, bool stops_camera);
pj_status_t ko_call_video_stream_resume(uint32_t parts, bool starts_camera);

/// Windows are the application's own objects.
pj_status_t ko_call_video_set_render_hwnd_md(const ko_jid* user, void* window);
pj_status_t ko_call_setup_video_preview(void* window);
pj_status_t ko_call_setup_video_preview_for_call(void* window, const char* call_id);
/// Also without a call.
pj_status_t ko_call_set_screen_size(uint32_t width, uint32_t height);
