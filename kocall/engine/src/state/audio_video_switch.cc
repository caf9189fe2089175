/// Changes between an audio and a video call.

#include "state/audio_video_switch.h"

#include <ko/call_api.h>
#include <ko/call_events.h>
#include <ko/voip_params.h>
#include <ko/voip_settings.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_network.h>
#include <pjmedia/call_pictures.h>
#include <pjmedia/call_rates.h>
#include <pjmedia/early_bandwidth.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_context.h>
#include <pjmedia/media_pauses.h>
#include <pjmedia/media_pipeline.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/tone_playback.h>

#include "records/video_codecs.h"
#include "reports/call_reports.h"
#include "signaling/message_makers.h"
#include "state/call_media.h"
#include "state/call_terms.h"
#include "state/call_times.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/media_checks.h"
#include "state/network_restart.h"
#include "state/pending_call.h"

namespace {

// Moves a call between audio and video: it checks the video states of both sides, rebuilds the
// streams with the parameters of the other kind, and tells the peer and the application. The
// user's wishes arrive in the call_video functions, which run do_video_upgrade or
// do_video_downgrade, or only send or withdraw a request. Streams are destroyed before the
// parameters change and made afterwards, because some values are taken over only at creation.
// Steps that may end the call are followed by a question to a watch that was made before them.
constexpr char SENDER[] = "ko_call_media";

pj_status_t log_failure(const char* what, const char* step, pj_status_t status)
{
    PJ_LOG(1, SENDER, "%s Exit with status %d, failed to %s", what, status, step);
    return status;
}

void tell_self_state(ko_call_ctx* ctx, ko_video_state state)
{
    ko_call_send_event<KO_EVENT_SELF_VIDEO_STATE_CHANGED>(ctx, &state);
}

/// The one with whom this side goes from audio to video or back. None, and logged, when that is not possible now.
struct switch_parties {
    // Self and peer may be used only when this is PJ_SUCCESS; otherwise both are null.
    pj_status_t status;
    ko_call_participant* self = nullptr;
    ko_call_participant* peer = nullptr;
};
switch_parties find_switch_parties(const ko_call_ctx* ctx, const char* operation)
{
    if (const pj_status_t status = check_audio_video_switch_and_log(ctx, nullptr, true, operation))
        return {status};
    ko_call_participant* peer = call_get_peer_participant(ctx);
    return peer ? switch_parties{PJ_SUCCESS, call_get_self(ctx), peer} : switch_parties{pj_invalid_arg(PJ_EBUG)};
}

void stop_initial_bwe(ko_call_ctx* ctx)
{
    if (ctx->voip_params->media.init_bwe.enabled_for_video_upgrade)
        stop_measuring_bandwidth(&ctx->context, true);
}

// ---- from audio to video ----

/// The streams are made anew with the parameters of that kind of call. What they had is not kept.
void use_voip_params(ko_call_ctx* ctx, bool video)
{
    // Forced, so that it also takes effect when this type is already in use, instead of ending in
    // PJ_EEXISTS.
    apply_voip_settings(ctx, video, true);
    // Has to follow the call above, which copies the stored SFU values in and notes the change
    // against them. The next activation then compares with the cleared values.
    ctx->voip_params->media.sfu = {};
}

pj_status_t rebuild_for_video(ko_call_ctx* ctx, ko_call_participant* self, ko_call_participant* peer)
{
    const ko_call_watch call(ctx);
    // The audio stream is replaced too, although only video is added: it takes over values such as
    // bwe_impl only when it is made.
    if (const pj_status_t status = disconnect_and_destroy_audio_stream(&ctx->context))
        return log_failure("do_video_upgrade", "disconnect_and_destroy_audio_stream", status);

    set_call_video_enabled(ctx, true);
    use_voip_params(ctx, true);
    // From here on the peer's request can no longer be seen in its state, which is why
    // do_video_upgrade notes it beforehand.
    self->info.video_state = peer->info.video_state = kVideoStateEnabled;
    tell_self_state(ctx, kVideoStateEnabled);
    // The application may end the call while it handles the event; then no stream may be made any
    // more.
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    schedule_and_send_simulcast_stream_subscription(&ctx->context);

    // A failure from here on is handled by do_video_upgrade, which gives the upgrade up and tells
    // the peer.
    if (const pj_status_t status = create_and_connect_audio_stream(&ctx->context))
        return log_failure("ko_call_video_upgrade", "create_and_connect_audio_stream", status);
    if (const pj_status_t status = create_and_connect_video_stream(&ctx->context))
        return log_failure("ko_call_video_upgrade", "recreate_and_connect_video_stream", status);
    return PJ_SUCCESS;
}

/// Video goes over the device's first network only.
pj_status_t leave_alternative_network(ko_call_ctx* ctx)
{
    // On the first network there is nothing to restart, and the upgrade simply goes on.
    if (!get_call_network(ctx->media).is_other_network)
        return PJ_SUCCESS;
    const pj_status_t status = restart_network_internal(ctx);
    return status == PJ_SUCCESS
               ? status
               : log_failure("ko_call_video_upgrade", "restart network to use default interface", status);
}

void begin_new_segment(ko_call_ctx* ctx)
{
    // Both directions end here once their streams are rebuilt, so that received traffic, capture
    // pauses and timestamps of the old segment are not carried into the new one.
    forget_received_traffic(&ctx->context);
    ctx->media.capture_paused = {};
    reset_call_timestamps(ctx);
}

pj_status_t give_upgrade_up(ko_call_ctx* ctx, const ko_call_participant* self, const ko_call_participant* peer,
                            pj_status_t status)
{
    set_call_video_enabled(ctx, false);
    // Peer and application both learn of the failure as kVideoStateError, while the status that
    // caused it goes back to the caller unchanged.
    make_and_send_audio_video_switch_msg(ctx, kVideoStateError, self->device.video_orientation, peer);
    {
        // The lock covers only the timestamp and is released before the event goes to the
        // application.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->times.last_active_start = {};
    }
    tell_self_state(ctx, kVideoStateError);
    return status;
}

// ---- from video to audio ----

/// What the video did so far is kept for the reports.
void save_video_segment(ko_call_ctx* ctx)
{
    const ko_call_participant* self = call_get_self(ctx);
    // Has to run while the streams still exist: only peers with a video stream in slot 0 get their
    // statistics saved.
    for (ko_call_participant* peer : ko_participants(ctx->group_call)) {
        if (peer != self && participant_is_in_call(peer) && peer->media->vid_stream_slot[0].vid_stream)
            ko_call_save_field_stats_for_1_to_1_call(ctx, peer, true);
    }
    ko_global_media_context_update_last_active_video_segment(&ctx->context, pj_now());

    // In a group call the peer is null and the mark stays as it was. In a call of two, both an
    // audio and a video stream must exist for the segment to count.
    const ko_call_participant* peer = ctx->group.is_group_call ? nullptr : call_get_two_party_peer(ctx);
    if (peer && peer->media->audio_stream && peer->media->vid_stream_slot[0].vid_stream)
        ctx->video.had_segment = true;
}

pj_status_t rebuild_for_audio(ko_call_ctx* ctx)
{
    constexpr char OPERATION[] = "ko_call_video_downgrade";
    if (const pj_status_t status = disconnect_and_destroy_audio_stream(&ctx->context))
        return log_failure(OPERATION, "destroy_and_disconnect_audio_stream", status);
    // Cleared before the parameters are applied, because note_group_media_changes looks at it:
    // left true, it would switch always_update_audio_stream on for the audio call.
    ctx->media.sfu_mode = false;
    use_voip_params(ctx, false);
    if (const pj_status_t status = create_and_connect_audio_stream(&ctx->context))
        return log_failure(OPERATION, "create_and_connect_audio_stream", status);
    return PJ_SUCCESS;
}

/// Of a wish for video that came to nothing.
struct upgrade_end {
    ko_video_state state;
    // A pointer to a member, so that one mapping serves both the rejects and the cancels of the
    // call.
    int32_t ko_call_upgrade_ends::*count;
};
upgrade_end upgrade_end_of(int32_t reason, ko_video_state by_user, ko_video_state by_timeout)
{
    // Every reason other than 0 and 2 counts as a timeout. For a rejection, 0 gives
    // kVideoStateUpgradeReject, 2 gives kVideoStateError, and 1 or 7 gives
    // kVideoStateUpgradeRejectByTimeout.
    switch (reason) {
        case 0:
            return {by_user, &ko_call_upgrade_ends::by_user};
        case 2:
            return {kVideoStateError, &ko_call_upgrade_ends::by_error};
        default:
            return {by_timeout, &ko_call_upgrade_ends::by_timeout};
    }
}

}  // namespace

// ---- the change itself ----

void restart_initial_bwe(ko_call_ctx* ctx)
{
    if (ctx->voip_params->media.init_bwe.enabled_for_video_upgrade)
        start_measuring_bandwidth(&ctx->context);
}

pj_status_t do_video_upgrade(ko_call_ctx* ctx)
{
    PJ_LOG(3, SENDER, "do_video_upgrade ENTER");
    // Stopped before any check, so the request tone ends even when the upgrade goes no further.
    tone_playback_manager_stop_tone(ctx->media.tones, kToneTypeVideoUpgradeRequest);
    ko_call_participant* self = call_get_self(ctx);
    // A repeated upgrade ends here, before anything is counted or torn down.
    if (self->info.video_state == kVideoStateEnabled)
        return PJ_SUCCESS;
    ko_call_participant* peer = call_get_peer_participant(ctx);
    if (!peer)
        return pj_invalid_arg(PJ_EBUG);
    // Read now, because rebuild_for_video sets the peer's state to enabled. True means that the
    // peer asked and is owed the accept message.
    const bool is_answer = peer->info.video_state == kVideoStateUpgradeRequest;
    const ko_call_watch call(ctx);
    ctx->video.upgrades_done++;
    // Saved before the rebuild destroys the audio stream of the segment that ends.
    ko_call_save_field_stats_for_1_to_1_call(ctx, peer, false);

    // A failure is kept instead of returned at once: the bandwidth measurement is stopped in
    // either case, and the failure has to pass through give_upgrade_up.
    pj_status_t status = rebuild_for_video(ctx, self, peer);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    stop_initial_bwe(ctx);
    if (status == PJ_SUCCESS)
        status = leave_alternative_network(ctx);
    // Asked again after the possible network restart, since the context and both participants are
    // used below.
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    if (status != PJ_SUCCESS)
        return give_upgrade_up(ctx, self, peer, status);

    // Only the side that was asked sends the accept message; the other one just refreshes its own
    // orientation.
    if (is_answer) {
        refresh_capture_video_orientation(ctx);
        status =
            make_and_send_audio_video_switch_msg(ctx, kVideoStateUpgradeAccept, self->device.video_orientation, peer);
    } else {
        status = refresh_self_video_orientation(ctx);
    }
    // Runs even when the message could not be sent, because the streams are already rebuilt. The
    // caller still gets the status of the sending.
    begin_new_segment(ctx);
    return status;
}

pj_status_t do_video_downgrade(ko_call_ctx* ctx)
{
    PJ_LOG(4, SENDER, "do_video_downgrade ENTER");
    tone_playback_manager_stop_tone(ctx->media.tones, kToneTypeVideoUpgradeRequest);
    stop_initial_bwe(ctx);
    // Noted before the stream is destroyed, as it decides below whether the audio stream has to be
    // rebuilt as well.
    const bool had_stream = call_get_self_video_stream(ctx) != nullptr;
    PJ_LOG(3, SENDER, "ko_call_video_downgrade self video state is %s video stream started %d",
           ko_video_state_name(call_get_self(ctx)->info.video_state), had_stream);
    if (had_stream)
        ctx->video.downgrades_done++;
    // Must come before the video stream is destroyed, since it looks for that stream.
    save_video_segment(ctx);

    if (const pj_status_t status = disconnect_and_destroy_video_stream(&ctx->context, true))
        return log_failure("ko_call_video_downgrade", "disconnect_and_destroy_video_stream", status);
    set_call_video_enabled(ctx, false);
    // Without a video stream of its own this side keeps its audio stream untouched, and no new
    // segment begins.
    if (!had_stream)
        return KO_ECALL_VIDEO_NOT_ENABLED;

    if (const pj_status_t status = rebuild_for_audio(ctx))
        return status;
    begin_new_segment(ctx);
    return PJ_SUCCESS;
}

// ---- the user's wishes ----

pj_status_t call_video_request_upgrade(ko_call_ctx* ctx)
{
    const auto [status, self, peer] = find_switch_parties(ctx, "call_video_request_upgrade");
    if (status != PJ_SUCCESS)
        return status;
    // Only a side without video can ask, so a second request while one is pending fails here.
    if (self->info.video_state != kVideoStateDisabled) {
        PJ_LOG(3, SENDER, "call_video_request_upgrade failed, self video state is %s",
               ko_video_state_name(self->info.video_state));
        return KO_ECALL_INVALID_VIDEO_STATE;
    }
    set_call_video_enabled(ctx, true);
    // Both sides wished for video at the same time. The peer's request serves as its agreement, so
    // do_video_upgrade answers with an accept instead of a request going out.
    if (peer->info.video_state == kVideoStateUpgradeRequest) {
        PJ_LOG(3, SENDER, "call_video_request_upgrade both sides try to upgrade to video call");
        return do_video_upgrade(ctx);
    }
    PJ_LOG(3, SENDER, "call_video_request_upgrade sending kVideoStateUpgradeRequest");
    self->info.video_state = kVideoStateUpgradeRequest;  // first: until the peer agrees, no stream may start
    restart_initial_bwe(ctx);
    const ko_call_watch call(ctx);
    // The watch is asked after the preview and again after the pending call: if the call ended in
    // the first step, the pending call is left alone, and in either case no request is sent.
    call_setup_video_preview(ctx, nullptr, ctx->identities.call_id);
    if (!call.is_over())
        maybe_reject_pending_call(ctx);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    ctx->video.upgrades_requested++;
    const pj_status_t sent =
        make_and_send_audio_video_switch_msg(ctx, kVideoStateUpgradeRequest, self->device.video_orientation, peer);
    // The application hears of the request even when the sending failed; the caller gets that
    // status.
    tell_self_state(ctx, kVideoStateUpgradeRequest);
    return sent;
}

pj_status_t call_video_accept_upgrade(ko_call_ctx* ctx)
{
    const auto [status, self, peer] = find_switch_parties(ctx, "call_video_accept_upgrade");
    if (status != PJ_SUCCESS)
        return status;
    // Only a request of the peer can be accepted. Streams, accept message and new segment are all
    // left to do_video_upgrade.
    if (peer->info.video_state == kVideoStateUpgradeRequest)
        return do_video_upgrade(ctx);
    PJ_LOG(3, SENDER, "call_video_accept_upgrade peer video state is %s", ko_video_state_name(peer->info.video_state));
    return KO_ECALL_INVALID_VIDEO_STATE;
}

pj_status_t call_video_reject_upgrade(ko_call_ctx* ctx, int32_t reason)
{
    const auto [status, self, peer] = find_switch_parties(ctx, "call_video_reject_upgrade");
    if (status != PJ_SUCCESS)
        return status;
    if (peer->info.video_state != kVideoStateUpgradeRequest) {
        PJ_LOG(3, SENDER, "call_video_reject_upgrade peer video state is %s",
               ko_video_state_name(peer->info.video_state));
        return KO_ECALL_INVALID_VIDEO_STATE;
    }
    // When this side has no video stream yet, KO_ECALL_VIDEO_NOT_ENABLED comes back. That is no
    // reason to stop, so the result is not looked at and the rejection still goes out.
    do_video_downgrade(ctx);
    const upgrade_end end = upgrade_end_of(reason, kVideoStateUpgradeReject, kVideoStateUpgradeRejectByTimeout);
    // The member access binds first: end.count picks the counter, and the pointer is then applied
    // to rejects. Reason 2 thus raises rejects.by_error.
    ctx->video.rejects.*end.count += 1;
    make_and_send_audio_video_switch_msg(ctx, end.state, self->device.video_orientation, peer);
    tell_self_state(ctx, end.state);
    return PJ_SUCCESS;
}

pj_status_t call_video_cancel_upgrade(ko_call_ctx* ctx, int32_t reason)
{
    const auto [status, self, peer] = find_switch_parties(ctx, "call_video_cancel_upgrade");
    if (status != PJ_SUCCESS)
        return status;
    // Only this side's own pending request can be cancelled; video that is already enabled is not
    // touched by this.
    if (self->info.video_state != kVideoStateUpgradeRequest) {
        PJ_LOG(3, SENDER, "call_video_cancel_upgrade self video state is %s",
               ko_video_state_name(self->info.video_state));
        return KO_ECALL_INVALID_STATE;
    }
    stop_initial_bwe(ctx);
    // Unlike a downgrade, this does not rebuild the audio stream, since a request that is still
    // pending has not replaced it.
    if (const pj_status_t destroyed = disconnect_and_destroy_video_stream(&ctx->context, true))
        return log_failure("call_video_cancel_upgrade", "disconnect_and_destroy_video_stream", destroyed);
    set_call_video_enabled(ctx, false);
    const upgrade_end end = upgrade_end_of(reason, kVideoStateUpgradeCancel, kVideoStateUpgradeCancelByTimeout);
    ctx->video.cancels.*end.count += 1;
    make_and_send_audio_video_switch_msg(ctx, end.state, self->device.video_orientation, peer);
    tell_self_state(ctx, end.state);
    return PJ_SUCCESS;
}

pj_status_t cancel_or_reject_video_upgrade(ko_call_ctx* ctx)
{
    // A caller that does not hold the stream mutex, or a call that is not a connected one of two,
    // gets PJ_SUCCESS and nothing is changed.
    if (!ko_system_context_stream_mutex_is_held() || !call_is_1_to_1_connected(ctx))
        return PJ_SUCCESS;
    // Both are tried, and each checks its own side: cancelling needs a request of this side,
    // rejecting one of the peer. The one that finds no request stops at its state check. Only the
    // result of the rejection is returned.
    call_video_cancel_upgrade(ctx, 0);
    return call_video_reject_upgrade(ctx, 0);
}

pj_status_t call_video_downgrade(ko_call_ctx* ctx)
{
    const auto [status, self, peer] = find_switch_parties(ctx, "call_video_downgrade");
    if (status != PJ_SUCCESS)
        return status;
    const ko_call_watch call(ctx);
    const pj_status_t result = do_video_downgrade(ctx);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    // Peer and application are told even when the downgrade reported a failure, which the caller
    // gets afterwards.
    make_and_send_audio_video_switch_msg(ctx, kVideoStateDisabled, self->device.video_orientation, peer);
    tell_self_state(ctx, kVideoStateDisabled);
    return result;
}

// ---- the camera ----

pj_status_t call_video_turn_camera_off(ko_call_ctx* ctx)
{
    if (const pj_status_t status = check_audio_video_switch_and_log(ctx, nullptr, false, "call_video_turn_camera_off"))
        return status;
    pj_status_t status = PJ_SUCCESS;
    // Null for groups and for calls with a link token, so there the camera is only paused and the
    // call is never downgraded.
    const ko_call_participant* peer =
        call_is_group(ctx) || ctx->link.token[0] ? nullptr : call_get_peer_participant(ctx);
    if (peer && peer->info.video_state == kVideoStateStopped) {
        status = call_video_downgrade(ctx);  // then nobody sends video
    } else {
        status = pause_video_stream(&ctx->context, KO_VIDEO_PART_SENDING, true, kVideoStateStopped);
    }
    // The camera is followed only after success, here as well as when it is turned on, so a failed
    // change leaves that setting as it was.
    if (status == PJ_SUCCESS)
        follow_camera(&ctx->context, false);
    return status;
}

pj_status_t call_video_turn_camera_on(ko_call_ctx* ctx)
{
    if (const pj_status_t status = check_audio_video_switch_and_log(ctx, nullptr, false, "call_video_turn_camera_on"))
        return status;
    const pj_status_t status = call_resume_video(&ctx->context, KO_VIDEO_PART_SENDING, true, kVideoStateStopped);
    if (status == PJ_SUCCESS)
        follow_camera(&ctx->context, true);
    return status;
}

pj_status_t refresh_self_video_orientation(ko_call_ctx* ctx)
{
    ko_call_participant* self = call_get_self(ctx);
    // Without a stream in slot 0 or a started capture there is nothing to turn, and that counts as
    // success. do_video_upgrade returns this status, so an upgrade does not fail for want of a
    // running camera.
    if (!self || !self->media->vid_stream_slot[0].vid_stream || !ctx->media.capture_started)
        return PJ_SUCCESS;
    if (const pj_status_t status = refresh_capture_video_orientation(ctx))
        return status;
    turn_own_pictures(&ctx->context);
    // With a locked orientation the peer is sent no message, although the own pictures have been
    // turned by now.
    if (ctx->voip_params->media.video.lock_video_orientation)
        return PJ_SUCCESS;
    return make_and_send_video_state_msg(ctx, kVideoStateEnabled, self->device.video_orientation);
}
