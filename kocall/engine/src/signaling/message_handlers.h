#pragma once

/// What the messages of peers and service do to the call: one handler for each kind. The dispatch has validated sender
/// and call. Under the API and the stream mutex. A handler may end the call.

#include <ko/call_ctx.h>
#include <ko/call_message.h>

// ---- offers and their answers ----

/// A call comes in.
pj_status_t handle_offer(ko_call_ctx* ctx, const offer_message& message);
/// While there is another call.
pj_status_t handle_call_offer_in_active_call(ko_call_ctx* ctx, const offer_message& message);
/// While the user waits to join the same call.
pj_status_t handle_call_offer_in_lobby(ko_call_ctx* ctx, const offer_message& message);
pj_status_t handle_offer_ack(ko_call_ctx* ctx, const offer_ack_message& message);

/// The call that this side made is answered.
pj_status_t handle_preaccept(ko_call_ctx* ctx, const preaccept_message& message);
pj_status_t handle_accept(ko_call_ctx* ctx, const accept_message& message);
pj_status_t handle_reject(ko_call_ctx* ctx, const reject_message& message);
/// Another device of this user answers a call that came in.
pj_status_t handle_callee_accept(ko_call_ctx* ctx, const accept_message& message);
pj_status_t handle_callee_reject(ko_call_ctx* ctx, const reject_message& message);
pj_status_t handle_accept_receipt(ko_call_ctx* ctx);
pj_status_t handle_accept_ack(ko_call_ctx* ctx, const accept_ack_message& message);

// ---- the running call ----

pj_status_t handle_terminate(ko_call_ctx* ctx, const terminate_message& message);
pj_status_t handle_transport(ko_call_ctx* ctx, const transport_message& message);
pj_status_t handle_relay_latency(ko_call_ctx* ctx, const relay_latency_message& message);
pj_status_t handle_call_relay(ko_call_ctx* ctx, const call_relay_message& message);
pj_status_t handle_group_update(ko_call_ctx* ctx, const group_update_message& message);
pj_status_t handle_enc_rekey(ko_call_ctx* ctx, const rekey_message& message);
pj_status_t handle_flow_control(ko_call_ctx* ctx, const flow_control_message& message);
pj_status_t handle_mute(ko_call_ctx* ctx, const mute_message& message);
pj_status_t handle_mute_v2(ko_call_ctx* ctx, const mute_v2_message& message);
pj_status_t handle_notify(ko_call_ctx* ctx, const notify_message& message);
pj_status_t handle_interruption(ko_call_ctx* ctx, const interruption_message& message);
pj_status_t handle_video_state(ko_call_ctx* ctx, const video_state_message& message);
pj_status_t handle_video_state_ack(ko_call_ctx* ctx, const video_state_ack_message& message);
pj_status_t handle_screen_share(ko_call_ctx* ctx, const screen_share_message& message);

// ---- acknowledgements of the service ----

pj_status_t handle_link_create_ack(ko_call_ctx* ctx, const link_create_ack_message& message);
pj_status_t handle_link_query_ack(ko_call_ctx* ctx, const link_query_ack_message& message);
pj_status_t handle_link_join_ack(ko_call_ctx* ctx, const link_join_ack_message& message);
pj_status_t handle_lobby_ack(ko_call_ctx* ctx, const lobby_ack_message& message);
pj_status_t handle_heartbeat_ack(ko_call_ctx* ctx, const error_ack_message& message);
pj_status_t handle_remove_user_ack(ko_call_ctx* ctx, const remove_user_ack_message& message);
pj_status_t handle_screen_share_ack(ko_call_ctx* ctx, const error_ack_message& message);

// ---- steps that several handlers share ----

/// The device through which the callee answers is known: from now on only that one counts. `source` is the kind of
/// message that told.
pj_status_t caller_determine_callee_device_jid(ko_call_ctx* ctx, const ko_jid* device, call_message_type source);
/// The same from the first packet, by its SSRC. Takes the stream mutex.
void caller_determine_accepted_callee_id_by_ssrc(ko_call_ctx* ctx, uint32_t ssrc);
/// Puts the parameters that the service sent for the peer's device into use.
pj_status_t handle_peer_voip_settings(ko_call_ctx* ctx);
/// After an update: takes the key that came before it, if there is one.
pj_status_t process_early_rekey(ko_call_ctx* ctx);
/// The time-series log that the service asks for.
void create_or_update_ts_logger(ko_call_ctx* ctx, const ts_log_identity& identity, bool is_new_segment,
                                bool take_identity);
