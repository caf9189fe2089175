#pragma once

/// Duties around a group call: invitations, and requests without an answer.

#include <ko/call_ctx.h>

struct group_update_message;

// ---- invitations; under the stream mutex ----

/// Why a user can't be invited, or PJ_SUCCESS. `participant` is none for somebody new.
pj_status_t call_check_can_invite_participant(const ko_call_ctx* ctx, const ko_call_participant* participant);

// ---- what the periodic timer looks after; these take the stream mutex ----

void call_check_unanswered_offers_if_group(ko_call_ctx* ctx);
void call_check_for_unanswered_mute_requests(ko_call_ctx* ctx);
void call_expire_second_mute_deadline(ko_call_ctx* ctx);

// ---- under the stream mutex ----

/// Also when there is no peer.
bool call_all_peers_interrupted(const ko_call_ctx* ctx);
/// Tells the peers how this side is: muted, interrupted, with video, low on battery, sharing its screen.
pj_status_t broadcast_call_status(ko_call_ctx* ctx);
/// A new segment of statistics begins with this update.
bool call_check_group_segment_change(ko_call_ctx* ctx, const group_update_message& update);
