/// Shared screens, and whose pictures are wanted.

#include "state/screen_share.h"

#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_pictures.h>
#include <pjmedia/call_rates.h>
#include <pjmedia/participant_media.h>

#include "state/call_outcome.h"
#include "state/call_terms.h"
#include "state/group_call.h"

namespace {

// Keeps track of who shares a screen and whose video is subscribed, and carries changes to the
// media code and into events. Start and stop of a peer's screen both run through
// change_peer_sharing, which ignores repeats. Stopping the own screen raises an event even if the
// media part fails, unless nothing was shared. Subscriptions go through
// set_participant_video_subscribed, which changes the flag and measures how long it was set.
constexpr char SENDER[] = "ko_call_media";
constexpr char SIGNALING_SENDER[] = "ko_call_signaling";

// These go into the event. STOPPED_BY_FORCE is used for the own screen only.
enum : int32_t { STARTED = 1, STOPPED = 2, STOPPED_BY_FORCE = 3 };

/// What a screen shows is coded otherwise than what a camera does.
void update_rates(ko_call_ctx* ctx, const char* operation)
{
    if (!ctx->video.is_enabled || call_count_connected_participants(ctx) < 2)
        return;
    if (call_update_video_rate_control_for_group(&ctx->context) != PJ_SUCCESS)
        PJ_LOG(2, SENDER, "%s: couldn't update vid_stream settings", operation);
}

// ---- a peer's screen ----

pj_status_t change_peer_sharing(ko_call_ctx* ctx, ko_call_participant* peer, bool is_sharing, int32_t version,
                                int32_t reason)
{
    if (!ctx || !peer)
        return pj_invalid_arg();
    // A repeated start or stop succeeds without a second event, and the new version or reason is
    // dropped.
    if (peer->info.is_sharing_screen == is_sharing)
        return PJ_SUCCESS;
    PJ_LOG(3, SIGNALING_SENDER, "%s: participant %s",
           is_sharing ? "start_peer_screen_share_and_notify" : "stop_peer_screen_share_and_notify", peer->log_text);
    // Set first, so that the media calls and the event below already meet the new state.
    peer->info.is_sharing_screen = is_sharing;
    // Without a self, or if the participant is self, the media part is left out but the event
    // still goes out.
    if (const ko_call_participant* self = call_get_self(ctx); self && self != peer) {
        follow_peer_screen(&ctx->context, participant_snapshot_of(peer), self->device.video_orientation);
        if (peer->media->render_port)
            update_rates(ctx, "set_screen_content_receive_start_stop_in_vid_stream");
    }
    send_screen_share_event(ctx, {peer->user_jid, is_sharing ? STARTED : STOPPED, version, reason});
    return PJ_SUCCESS;
}

// ---- the own screen ----

pj_status_t stop_self_screen_share_in_video_ports(ko_call_ctx* ctx, ko_call_participant* self)
{
    if (ctx->state != kCallStateCallActive)
        return PJ_EINVAL;
    // Tested before the video state, so that a call without a shared screen gets PJ_EIGNORED,
    // which the caller treats as nothing to report.
    if (!self->info.is_sharing_screen)
        return PJ_EIGNORED;
    if (self->info.video_state != kVideoStateEnabled)
        return KO_ECALL_VIDEO_NOT_ENABLED;
    stop_sharing_own_screen(&ctx->context);
    self->info.is_sharing_screen = false;
    update_rates(ctx, "set_screen_share_start_stop_in_vid_stream");
    tell_server_about_self(&ctx->context);
    return PJ_SUCCESS;
}

// ---- whose pictures are wanted ----

void set_participant_video_subscribed(ko_call_ctx* ctx, ko_call_participant* participant, bool is_subscribed)
{
    const bool was_subscribed = participant->info.is_video_subscribed;
    participant->info.is_video_subscribed = is_subscribed;
    // Outside an active call only the flag changes. The times begin when
    // refresh_video_subscription_stats runs for the connected call.
    if (ctx->state != kCallStateCallActive || !participant_is_connected(participant))
        return;
    ko_subscription_stat& stat = participant->subscription;
    // A running period is closed and counted even if the flag stays set; a new one then begins
    // below. Setting the same value again therefore splits the time but adds no toggle.
    if (was_subscribed && ko_stopwatch_is_running(stat.subscribed)) {
        const auto msec = static_cast<int32_t>(ko_stopwatch_elapsed_ms(stat.subscribed));
        running_stat_add(&stat.duration, msec);
        running_stat_add(&stat.interval_duration, msec);
    }
    stat.subscribed = {};
    if (is_subscribed)
        ko_stopwatch_start(&stat.subscribed);
    stat.toggles += was_subscribed != is_subscribed;
}

void handle_peer_video_subscription(ko_call_ctx* ctx, ko_call_participant* peer)
{
    if (peer->info.is_video_subscribed)
        return;
    set_participant_video_subscribed(ctx, peer, true);
    // The peer is already marked as subscribed here. If its video isn't enabled, pictures are
    // requested only with rx_sub_vid_state_fix.
    if (!ctx->voip_params->rx_sub_vid_state_fix && peer->info.video_state != kVideoStateEnabled)
        return;
    PJ_LOG(3, SENDER, "%s: participant %s", "handle_peer_video_subscription", peer->log_text);
    begin_peer_pictures(&ctx->context, participant_snapshot_of(peer));
}

}  // namespace

pj_status_t start_peer_screen_share_and_notify(ko_call_ctx* ctx, ko_call_participant* peer, int32_t version,
                                               int32_t reason)
{
    return change_peer_sharing(ctx, peer, true, version, reason);
}

pj_status_t stop_peer_screen_share_and_notify(ko_call_ctx* ctx, ko_call_participant* peer, int32_t reason)
{
    return change_peer_sharing(ctx, peer, false, 0, reason);
}

pj_status_t stop_self_screen_share_and_notify(ko_call_ctx* ctx, int32_t reason, bool forced)
{
    ko_call_participant* self = call_get_self(ctx);
    if (!self)
        return pj_invalid_arg();
    const pj_status_t status = stop_self_screen_share_in_video_ports(ctx, self);
    // Any other failure, such as video that isn't enabled, is still reported as STOPPED_BY_FORCE,
    // and its status is returned.
    if (status == PJ_EIGNORED)
        return status;
    PJ_LOG(3, SIGNALING_SENDER, "stop_self_screen_share_and_notify: %s", self->log_text);
    send_screen_share_event(ctx, {self->user_jid, status || forced ? STOPPED_BY_FORCE : STOPPED, 0, reason});
    return status;
}

void handle_video_subscriptions_for_all_peers(ko_call_ctx* ctx)
{
    const ko_stream_mutex_guard lock;
    const ko_call_participant* self = call_get_self(ctx);
    const ko_call_watch call(ctx);
    for (ko_call_participant* peer : ko_participants(ctx->group_call)) {
        if (peer != self && participant_is_connected(peer))
            handle_peer_video_subscription(ctx, peer);
        // Asked after each peer, so that the walk stops before it touches another participant of a
        // call that ended meanwhile.
        if (call.is_over())
            return;
    }
}

void refresh_video_subscription_stats(ko_call_ctx* ctx)
{
    for (ko_call_participant* participant : ko_participants(ctx->group_call)) {
        // Passing the present value toggles nothing; it starts the stopwatch for those who are
        // subscribed.
        if (participant_is_connected(participant))
            set_participant_video_subscribed(ctx, participant, participant->info.is_video_subscribed);
    }
}
