#pragma once

/// Events that signaling makes from messages.

#include <ko/call_ctx.h>
#include <ko/call_events.h>

struct call_message_header;
struct offer_ack_message;
struct offer_message;

/// Once for each call, and never for one whose end the user knows.
void send_call_missed_event(ko_call_ctx* ctx, const offer_message& offer);
/// `reason` may be empty.
void send_call_reject_received_event(ko_call_ctx* ctx, const ko_jid* sender, const char* call_id, const char* reason);
/// `remover` may be none.
void send_call_user_removed_event(ko_call_ctx* ctx, const ko_jid* removed, const ko_jid* remover);
void send_remove_user_failed_event(ko_call_ctx* ctx, const char* call_id, uint32_t error_code, const ko_jid* user);
void send_sync_devices_event(ko_call_ctx* ctx, const offer_ack_message& message);

// ---- the list of calls that can be joined ----

/// Fills the participants from the group information, which may be none.
void send_update_joinable_call_log_event(ko_call_ctx* ctx, ko_joinable_log_event* event, const call_group_info* group);
/// Others can join this call, or no longer. With `force` the list of calls is told again; `group` may be none.
void set_call_joinable(ko_call_ctx* ctx, bool joinable, bool force, const call_group_info* group);
/// What a Terminate, a GroupUpdate, a LobbyAck or a HeartbeatAck tells about such a call. Others tell nothing.
void send_joinable_call_log_update_for_message(ko_call_ctx* ctx, const call_message_header* message);
