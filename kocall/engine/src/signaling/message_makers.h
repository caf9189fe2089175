#pragma once

/// Messages that this side sends: each maker fills one from the call as it is and sends it.
///
/// Under the stream mutex. The results are those of ko_call_send_signaling_message(), unless more is told.

#include <ko/call_ctx.h>
#include <pjmedia/network_records.h>

// ---- offers ----

/// Calls these users.
pj_status_t make_and_send_offer(ko_call_ctx* ctx, const ko_call_participant_jid* const* invitees, size_t count,
                                ko_silence_reason silence_reason);
/// Notes an offer that went out, also again.
void on_offer_sent(ko_call_ctx* ctx, ko_call_participant* invitee);

// ---- answers ----

pj_status_t make_and_send_preaccept_msg(ko_call_ctx* ctx);
pj_status_t make_and_send_accept_msg(ko_call_ctx* ctx);

// ---- the end ----

/// With the reason that the call's set-up gives.
pj_status_t make_and_send_terminate_for_end_reason(ko_call_ctx* ctx);
/// Without the device `except`: the call goes on with that one.
pj_status_t make_and_send_terminate_msg(ko_call_ctx* ctx, const char* reason, const ko_jid* except = nullptr);
/// Another device of its user is in the call.
pj_status_t make_and_send_answered_elsewhere_msg(ko_call_ctx* ctx, const ko_jid* device);

// ---- the network ----

pj_status_t make_and_send_transport_msg(ko_call_ctx* ctx);
pj_status_t make_and_send_transport_protocol_msg(ko_call_ctx* ctx);
/// An address of this side that a relay saw.
pj_status_t make_and_send_reflexive_candidate_msg(ko_call_ctx* ctx, const ko_candidate& candidate);
pj_status_t make_and_send_signaling_probe(ko_call_ctx* ctx);

/// 1 to 8 relays.
pj_status_t make_and_send_relay_latency_msg(ko_call_ctx* ctx, int32_t transaction_id,
                                            const transport_relay_latency* relays, size_t count,
                                            ko_relay_latency_reason reason);

// ---- media ----

/// PJ_EIGNORED when the peers know it already, PJ_ETOOMANY when the last message is too recent.
pj_status_t send_flow_control_msg(ko_call_ctx* ctx);
/// A wish for video, or what became of it.
pj_status_t make_and_send_audio_video_switch_msg(ko_call_ctx* ctx, ko_video_state state, int32_t orientation,
                                                 const ko_call_participant* target);
/// Video that goes on, pauses or stops. PJ_EIGNORED when nobody else is connected.
pj_status_t make_and_send_video_state_msg(ko_call_ctx* ctx, ko_video_state state, int32_t orientation);
/// To everybody without a target.
pj_status_t make_and_send_mute_v2_msg(ko_call_ctx* ctx, bool muted, const ko_call_participant* target = nullptr);
/// `state`: 1 start, 2 stop.
pj_status_t make_and_send_screen_share_msg(ko_call_ctx* ctx, int32_t state);

// ---- the state of this side and of others ----

pj_status_t make_and_send_heartbeat(ko_call_ctx* ctx);
pj_status_t make_and_send_interruption_msg(ko_call_ctx* ctx, bool has_begun, int32_t interruption_type);
/// The battery is low.
pj_status_t make_and_send_notify_msg(ko_call_ctx* ctx);
pj_status_t make_and_send_peer_state_msg(ko_call_ctx* ctx, const ko_jid* user, ko_participant_state state);
/// The user waits to join.
pj_status_t make_and_send_lobby_msg(ko_call_ctx* ctx);
pj_status_t make_and_send_link_join(ko_call_ctx* ctx, uint8_t retry);

// ---- keys ----

/// A new key for everybody in the group call.
pj_status_t make_and_send_rekey_msg(ko_call_ctx* ctx, int32_t transaction_id);
/// The key in use, once more.
pj_status_t make_and_send_rekey_msg_to_peer(ko_call_ctx* ctx, const ko_call_participant* peer, uint8_t retry_count);
