/// Looks after invitations and requests that nobody answers.

#include "state/group_housekeeping.h"

#include <algorithm>

#include <ko/call_events.h>
#include <ko/call_message.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/participant_media.h>

#include "signaling/message_makers.h"
#include "state/engine_state.h"
#include "state/group_call.h"

namespace {

// Decides whether somebody can be invited, and gives up on offers and mute requests that stay
// unanswered. The three functions for the timer each compare a stored time with now and clear it
// once it has passed, so that the same time-out isn't handled twice. The others report how the
// participants stand, tell the peers about this side, and notice when an update begins a new
// segment of statistics.
constexpr char SENDER[] = "ko_call";

// ---- invitations ----

pj_status_t check_can_invite(const ko_call_ctx* ctx, bool is_new_user)
{
    constexpr ko_call_state STATES[] = {kCallStateCalling, kCallStatePreacceptReceived, kCallStateCallActive,
                                        kCallStateConnectedLonely};
    constexpr int32_t MAX_PARTICIPANTS = KO_MAX_SHOWN_PARTICIPANTS;

    // The first check that fails gives the answer, so the order decides what the caller hears when
    // several things stand in the way. The state comes first, and the checks after it may rely on
    // a call that is running.
    if (std::ranges::find(STATES, ctx->state) == std::end(STATES) || ctx->is_ending)
        return KO_ECALL_INVALID_STATE;
    if (!ctx->voip_params->enable_group_call)
        return KO_ECALL_GROUP_CALL_NOT_ENABLED;
    // The bool adds one for somebody new. Were the limit 8, a new user would be refused with 8
    // participants and accepted with 7, while one who has a slot already could still be invited at
    // 8.
    if (ctx->group_call->participant_count + is_new_user > MAX_PARTICIPANTS)
        return KO_ECALL_CALL_FULL;
    const ko_call_participant* self = call_get_self(ctx);
    if (self && self->info.video_state == kVideoStateUpgradeRequest)
        return KO_ECALL_SWITCHING_TO_VIDEO;
    // This matters only while the call is between two: once it is a group call, somebody on hold
    // no longer prevents invitations.
    if (!ctx->group.is_group_call && call_any_active_participant_interrupted(ctx))
        return KO_ECALL_INVITE_ON_HOLD;
    if (ctx->video.is_enabled && !ctx->video.own_codecs)
        return KO_ECALL_NO_GROUP_CODEC;
    // codec_mask is what find_common_codecs() left over. At zero, this side and the peer share no
    // video codec, and a third participant couldn't change that.
    if (ctx->video.is_enabled && !ctx->group.is_group_call && !ctx->media.codec_mask)
        return KO_ECALL_NO_PEER_CODEC;
    return PJ_SUCCESS;
}

}  // namespace

// ---- invitations ----

pj_status_t call_check_can_invite_participant(const ko_call_ctx* ctx, const ko_call_participant* participant)
{
    // Somebody who has a slot can be called only from the state Invited. In another state, such as
    // ringing or connected, there is nothing to invite.
    if (participant && participant->info.state != kParticipantStateInvited)
        return KO_ECALL_USER_NOT_INVITED;
    return check_can_invite(ctx, !participant);
}

// ---- requests without an answer ----

void call_check_unanswered_offers_if_group(ko_call_ctx* ctx)
{
    constexpr uint32_t MAX_RINGING_MS = 44999;

    const ko_stream_mutex_guard lock;
    const ko_group_call* group = ctx->group_call;
    // A call between two that the service didn't create, and to which nobody was invited, has no
    // offers to look after here.
    if (ctx->is_ending || !group ||
        (!ctx->group.is_created_on_server && group->invitee_count == 0 && group->reinvitation_count == 0))
        return;
    const pj_timestamp now = pj_now();
    for (ko_call_participant* participant : ko_participants(group)) {
        if (!participant_is_ringing(participant) || participant->info.is_self || !participant->ring_start.u64)
            continue;
        // 44999 ms still passes and 45000 ms is too long.
        const uint32_t ringing_ms = pj_elapsed_msec(&participant->ring_start, &now);
        if (ringing_ms <= MAX_RINGING_MS)
            continue;
        PJ_LOG(4, SENDER, "call_check_for_unanswered_group_call_offers: %s didn't accept the call for %u ms",
               participant->log_text, ringing_ms);
        make_and_send_peer_state_msg(ctx, participant->user_jid, kParticipantStateCancelOffer);
        // Clearing the start keeps the next tick from sending the cancellation again. The state
        // stays as it is until a record changes it, and explain_termination() takes a missing
        // start for a time-out, unless the offer is marked as cancelled.
        participant->ring_start = {};
    }
}

void call_check_for_unanswered_mute_requests(ko_call_ctx* ctx)
{
    const ko_stream_mutex_guard lock;
    pj_timestamp& deadline = ctx->mute.request_unanswered_at;
    if (!deadline.u64 || deadline.u64 >= pj_now().u64)
        return;
    // The deadline goes before the events do, so one that is set while the application handles
    // them isn't wiped out.
    deadline = {};
    const ko_call_watch call(ctx);
    for (ko_call_participant* participant : ko_participants(ctx->group_call)) {
        if (!participant->info.is_mute_request_pending || participant->info.is_muted)
            continue;
        PJ_LOG(3, SENDER, "call_check_for_unanswered_mute_requests mute response not received from %s",
               participant->log_text);
        participant->info.is_mute_request_pending = false;
        ctx->mute.mute_req_timeouts_count++;
        ko_call_send_event<KO_EVENT_MUTE_REQUEST_FAILED>(ctx, participant->user_jid);
        // The application may end the call from its handler, and the participants must not be
        // touched after that.
        if (call.is_over())
            return;
    }
}

void call_expire_second_mute_deadline(ko_call_ctx* ctx)
{
    const ko_stream_mutex_guard lock;
    // Zero means that there is no deadline. It also passes the comparison, and is then written
    // again without effect.
    if (ctx->mute.muted_by_peer_until.u64 < pj_now().u64)
        ctx->mute.muted_by_peer_until = {};
}

// ---- states of the participants ----

bool call_all_peers_interrupted(const ko_call_ctx* ctx)
{
    for (const ko_call_participant* participant : ko_participants(ctx->group_call)) {
        if (participant_is_in_call(participant) && !participant->info.is_self && !participant->info.is_interrupted)
            return false;
    }
    return true;
}

// Tells just what differs from a plain state: who isn't muted, for example, sends nothing about
// it. The results of the messages aren't looked at, so PJ_SUCCESS says that there is a self
// participant, not that the peers were reached.
pj_status_t broadcast_call_status(ko_call_ctx* ctx)
{
    const ko_call_participant* self = call_get_self(ctx);
    if (!self)
        return pj_invalid_arg(PJ_ENOTFOUND);

    const ko_call_participant_info& info = self->info;
    if (info.is_muted)
        make_and_send_mute_v2_msg(ctx, true);
    if (info.is_interrupted)
        make_and_send_interruption_msg(ctx, true, 0);

    // Enabled video is worth a message only when the picture is turned; paused or stopped video
    // always is. In either case the first slot must have a stream.
    const bool has_news_of_video = info.video_state == kVideoStatePaused || info.video_state == kVideoStateStopped ||
                                   (info.video_state == kVideoStateEnabled && info.video_orientation != 0);
    if (self->media->vid_stream_slot[0].vid_stream && has_news_of_video)
        make_and_send_video_state_msg(ctx, info.video_state, self->device.video_orientation);

    const bool has_low_battery = is_low_battery(ctx);
    if (has_low_battery)
        make_and_send_notify_msg(ctx);
    if (info.is_sharing_screen && app_settings_group_screen_share_supported(ctx->app_settings))
        make_and_send_screen_share_msg(ctx, 1);

    PJ_LOG(4, SENDER,
           "broadcast_call_status self muted %d interrupted %d video state %s video orientation %d low battery %d "
           "screenshare state %d",
           info.is_muted, info.is_interrupted, ko_video_state_name(info.video_state), info.video_orientation,
           has_low_battery, info.is_sharing_screen);
    return PJ_SUCCESS;
}

// Has to run before the update is applied. It compares the update with the relays and the
// connected participants that the call has so far, and once those have been replaced there is no
// difference to see.
bool call_check_group_segment_change(ko_call_ctx* ctx, const group_update_message& update)
{
    const signaling_relay_info& info = update.relay_info;
    // A transaction below zero counts as 0. With 4 in the call, an update with relays and
    // transaction 6 is new and makes 6 the segment's index, while 4 or less is old. The index is
    // taken over even when the call isn't active yet, though no change is reported then.
    const bool has_new_relays = info.relays.count > 0 && info.transaction_id > std::max(ctx->relays.transaction_id, 0);
    if (has_new_relays)
        ctx->group.segment_index = info.transaction_id;
    if (ctx->state != kCallStateCallActive || ctx->is_ending)
        return false;
    if (has_new_relays)
        return true;

    const call_group_info& group = update.group_info;
    const auto connected = std::count_if(
        group.participants, group.participants + group.participant_count,
        [](const group_participant_info& participant) { return participant.state == kParticipantStateConnected; });
    // Without new relays, a segment also begins when the record leaves one connected participant
    // where this side still knows two or more.
    if (connected != 1 || call_count_connected_participants(ctx) < 2)
        return false;
    ctx->group.segment_index++;
    return true;
}
