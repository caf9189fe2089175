#pragma once

/// Finding the participants of a call, and what they are asked. ko/participants.h has the records, participant_life.h
/// makes and destroys them.
///
/// Everything here runs under the stream mutex.

#include <ko/call_ctx.h>
#include <pjmedia/call_history.h>

#include "state/call_terms.h"

// ---- finding; none when there is no such participant ----

inline ko_call_participant* call_get_self(const ko_call_ctx* ctx)
{
    return ctx->group_call && participant_in_use(ctx->group_call->self) ? ctx->group_call->self : nullptr;
}
ko_call_participant* call_find_participant(const ko_call_ctx* ctx, const ko_jid* user);
ko_call_participant* call_find_participant_in_call(const ko_call_ctx* ctx, const ko_jid* user);
/// The other one of a call between two; counts a failed check in group calls.
ko_call_participant* call_get_peer_participant(const ko_call_ctx* ctx);
/// The other one while exactly two are connected.
ko_call_participant* call_get_two_party_peer(const ko_call_ctx* ctx);
/// The connected peer that shares its screen.
ko_call_participant* call_get_screen_sharing_peer(const ko_call_ctx* ctx);

uint32_t call_count_connected_participants(const ko_call_ctx* ctx);
uint32_t call_count_connected_peers(const ko_call_ctx* ctx);
/// Who was called and has not answered.
uint32_t call_count_ringing_peers(const ko_call_ctx* ctx);
bool call_has_two_connected(const ko_call_ctx* ctx);
/// More than two were connected at some time, and two are now.
bool call_is_group_with_two_connected(const ko_call_ctx* ctx);
bool call_is_1_to_1_connected(const ko_call_ctx* ctx);
/// Pictures may flow. That isn't so while one side only asks for them, and the other one hasn't answered.
bool call_has_video(const ko_call_ctx* ctx);
/// Somebody who is more than invited is in another call.
bool call_any_active_participant_interrupted(const ko_call_ctx* ctx);

/// For the history. Nobody needs to know each other: the same people give the same record.
ko_call_participants_record describe_participants(const ko_call_ctx* ctx);

// ---- streams; none when there is none ----

pjmedia_stream* call_get_self_audio_stream(const ko_call_ctx* ctx);
pjmedia_vid_stream* call_get_self_video_stream(const ko_call_ctx* ctx, int32_t index = 0);
pjmedia_stream* call_get_peer_audio_stream(const ko_call_ctx* ctx);
pjmedia_vid_stream* call_get_peer_video_stream(const ko_call_ctx* ctx);

// ---- one participant ----

/// What media code gets of it. Not valid without a participant.
ko_participant_snapshot participant_snapshot_of(ko_call_participant* participant);
/// The device of that JID; a participant with one device has only that one.
device_info* participant_find_device(ko_call_participant* participant, const ko_jid* device);
/// An offer of this user's rings, and may go out again.
bool participant_is_outgoing_with_offer(const ko_call_participant* participant);
/// 1 to 127 (loudest); 0 when the participant is silent, not connected, or below the threshold.
int32_t participant_get_audio_level(const ko_call_participant* participant, uint8_t threshold);
/// Peers only.
void participant_set_test_bucket(ko_call_participant* participant, std::string_view bucket);
