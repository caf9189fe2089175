/// What the peers' messages about their video do to the call, and the codecs that both sides have.

#include <algorithm>
#include <memory>
#include <utility>

#include <ko/call_events.h>
#include <ko/call_message.h>
#include <ko/voip_settings.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_rates.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_pauses.h>
#include <pjmedia/tone_playback.h>

#include "records/participant_devices.h"
#include "records/video_codecs.h"
#include "signaling/message_makers.h"
#include "state/audio_video_switch.h"
#include "state/call_media.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/media_checks.h"

namespace {

// Carries out the peers' video messages and keeps the codecs both sides share. A handler first
// asks whether the call may change now, then weighs the own video_state against the message, and
// from there grants video, goes back to audio or just pauses and resumes the peer's picture. The
// codec fields in ctx->media must be filled from the message before do_video_upgrade, which gets
// nothing but the context. A request that comes too early is parked in ctx->video.early_request
// and run again later. Events and media changes may end the call, so code that goes on after them
// asks a ko_call_watch first.
constexpr char SENDER[] = "ko_call_media";

// The event gets the address of this function's own copy of the state, which is gone once the
// function returns.
void tell_peer_state(ko_call_ctx* ctx, ko_video_state state)
{
    ko_call_send_event<KO_EVENT_PEER_VIDEO_STATE_CHANGED>(ctx, &state);
}

/// With the camera on or off.
bool has_video(const ko_call_ctx* ctx)
{
    // A paused or stopped own camera counts as video. An own wish that is still unanswered does
    // not, so an accept that comes in that state goes on to the upgrade.
    const ko_video_state own = call_get_self(ctx)->info.video_state;
    return own != kVideoStateDisabled && own != kVideoStateUpgradeRequest;
}

/// This side has no video that a peer's could go with.
bool is_without_video(const ko_call_ctx* ctx, const char* operation)
{
    if (has_video(ctx))
        return false;
    PJ_LOG(4, SENDER, "%s unexpected video state message while video is not enabled.", operation);
    return true;
}

// Goes to this one peer, with the own orientation. The callers here drop the status: a failed send
// does not hold up the change of state.
pj_status_t answer(ko_call_ctx* ctx, const ko_call_participant* peer, ko_video_state state)
{
    return make_and_send_audio_video_switch_msg(ctx, state, call_get_self(ctx)->device.video_orientation, peer);
}

// ---- the peer's device and its codecs ----

void take_screen_size(ko_call_ctx* ctx, ko_call_participant* peer, const signaling_video_info& video)
{
    // A size with either side 0 counts as not given, and the last known one stays. So 0 by 1280
    // changes nothing, not even the height.
    if (video.screen_width == 0 || video.screen_height == 0)
        return;
    // Kept twice, for the call and for the participant; the two must change together.
    ctx->media.device.peer_screen_width = peer->device.screen_width = video.screen_width;
    ctx->media.device.peer_screen_height = peer->device.screen_height = video.screen_height;
}

// The orientation is taken even when the message has no usable screen size.
void take_device(ko_call_ctx* ctx, ko_call_participant* peer, const signaling_video_info& video)
{
    take_screen_size(ctx, peer, video);
    peer->device.video_orientation = video.device_orientation;
}

// Derived from codec_mask, so it has to run after the mask has been set.
void note_vp8(call_media_state& media)
{
    media.peer_has_vp8 = (media.codec_mask & KO_VIDEO_CODEC_VP8) != 0;
}

// A message without a list leaves the codecs agreed before as they are. Unlike take_offered_video,
// this goes on whatever apply_vid_codec_list returns; the request handler looks at codec_mask
// afterwards.
void take_decoders(ko_call_ctx* ctx, ko_call_participant* peer, const signaling_video_info& video)
{
    if (video.vid_dec[0]) {
        apply_vid_codec_list(&ctx->media, video.vid_dec);
        set_vid_dec_capability_str(&peer->device, video.vid_dec);
        PJ_LOG(4, SENDER, "Gcall_codec_nego: Adding Peer %s vid_dec %s based on video state message", peer->log_text,
               video.vid_dec);
    }
    note_vp8(ctx->media);
}

/// Offers of old clients don't tell what they can decode.
void fall_back_to_vp8(ko_call_ctx* ctx, ko_call_participant* peer)
{
    PJ_LOG(3, SENDER, "No dec in outer video tag.  Falling back to VP8 only");
    set_vid_dec_capability_str(&peer->device, "VP8");
    // The mask is set directly, as there is no list to work it out from. The peer_has_vp8 flag has
    // to follow by hand, because note_vp8 is not called here.
    ctx->media.codec_mask = KO_VIDEO_CODEC_VP8;
    ctx->media.peer_has_vp8 = true;
    // Overwrites priorities left from an earlier list with the lowest value, as this offer brings
    // none.
    std::ranges::fill(ctx->media.dec_priority, INT32_MIN);
    set_call_video_enabled(ctx, true);
}

// Has three outcomes. A list that can't be applied leaves the call as it was, with video neither
// switched on nor off. A list with no codec in common is noted for the peer, but video is switched
// off. With a common codec the peer's device is taken too, and video is switched on.
void take_offered_video(ko_call_ctx* ctx, ko_call_participant* peer, const signaling_video_info& video)
{
    if (apply_vid_codec_list(&ctx->media, video.vid_dec) != PJ_SUCCESS)
        return;
    set_vid_dec_capability_str(&peer->device, video.vid_dec);
    PJ_LOG(4, SENDER, "Gcall_codec_nego: Setting vid dec capability for peer %s to %s based on offer", peer->log_text,
           video.vid_dec);
    const bool has_common_codec = ctx->media.codec_mask != 0;
    if (has_common_codec) {
        take_device(ctx, peer, video);
        note_vp8(ctx->media);
    }
    set_call_video_enabled(ctx, has_common_codec);
}

// ---- changes of one participant ----

void stop_rendering(ko_call_ctx* ctx, ko_call_participant* peer, ko_video_state state)
{
    // A repeated message stops here, so peer_camera_off_count counts changes and not messages:
    // paused, paused, stopped adds 2.
    if (peer->info.video_state == state)
        return;
    peer->info.video_state = state;
    set_peer_video_render_paused(participant_snapshot_of(peer), true);
    ctx->media.peer_camera_off_count++;
    // Comes last, because the application may end the call during the event; the peer is not
    // touched after it.
    tell_peer_state(ctx, state);
}

void show_peer(ko_call_ctx* ctx, ko_call_participant* peer)
{
    // Already shown: the application gets no second event.
    if (peer->info.video_state == kVideoStateEnabled)
        return;
    peer->info.video_state = kVideoStateEnabled;
    set_peer_video_render_paused(participant_snapshot_of(peer), false);
    tell_peer_state(ctx, kVideoStateEnabled);
}

void turn_picture(ko_call_ctx* ctx, ko_call_participant* peer, ko_device_orientation orientation)
{
    if (peer->device.video_orientation == orientation)
        return;
    // Stored before the calls below, which find the peer's new orientation through the participant
    // and not through an argument.
    peer->device.video_orientation = orientation;
    set_render_scale_type_for_participant(&ctx->context, participant_snapshot_of(peer),
                                          call_get_self(ctx)->device.video_orientation);
    // Needs both the setting and exactly the case that call_has_two_connected describes; otherwise
    // the rate control stays as it is.
    if (ctx->app_settings.follow_peer_orientation && call_has_two_connected(ctx))
        call_update_video_rate_control_for_group(&ctx->context);
    ko_call_send_event<KO_EVENT_PEER_DISPLAY_ORIENTATION_CHANGED>(ctx, peer->user_jid);
}

// True when neither side has video or asks for it, so there is nothing to take back. A wish on
// either side already makes it false.
bool is_only_audio(const ko_call_ctx* ctx, const ko_call_participant* peer, ko_video_state state)
{
    if (call_get_self(ctx)->info.video_state != kVideoStateDisabled || peer->info.video_state != kVideoStateDisabled)
        return false;
    PJ_LOG(3, SENDER, "ignore video state %s, there is neither video nor a wish for it.", ko_video_state_name(state));
    return true;
}

/// The wish for video, or the video itself, is over. When the peer takes a wish back, it may have been granted by now:
/// he learns that this side has gone back. Who has ended the video or refused it knows, and may have asked for a new
/// one: older clients would take an answer for one to that.
pj_status_t go_back_to_audio(ko_call_ctx* ctx, ko_call_participant* peer, ko_video_state state)
{
    // Read before do_video_downgrade, which may change the own state.
    const bool had_part = call_get_self(ctx)->info.video_state != kVideoStateDisabled;
    const ko_call_watch call(ctx);
    const pj_status_t status = do_video_downgrade(ctx);
    // The peer must not be used once the call is over, so neither the answer nor the event goes
    // out.
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    const bool is_last_word =
        state == kVideoStateDisabled || state == kVideoStateUpgradeReject || state == kVideoStateUpgradeRejectByTimeout;
    // With the own camera on and a wish taken back, the peer is told kVideoStateDisabled. If the
    // own state was kVideoStateDisabled already, or the message was a refusal, nothing is sent.
    if (had_part && !is_last_word)
        answer(ctx, peer, kVideoStateDisabled);
    // The application learns the state from the message, even if the downgrade failed; the failure
    // goes to the caller.
    tell_peer_state(ctx, state);
    return status;
}

/// The peer wants video, and this side can have it: the user is asked.
pj_status_t ask_user(ko_call_ctx* ctx, ko_call_participant* peer)
{
    peer->info.video_state = kVideoStateUpgradeRequest;  // first: until he agrees, no stream may start
    set_call_video_enabled(ctx, true);
    const ko_call_watch call(ctx);
    call_setup_video_preview(ctx, nullptr, ctx->identities.call_id);
    // The preview may end the call. The tone and the question to the user must not follow then.
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    PJ_LOG(3, SENDER, "handle_peer_video_request_upgrade Starting self preview as a part of video upgrade.");
    tone_playback_manager_start_tone(ctx->media.tones, kToneTypeVideoUpgradeRequest);
    tell_peer_state(ctx, kVideoStateUpgradeRequest);
    return PJ_SUCCESS;
}

void take_offered_params(ko_call_ctx* ctx, const video_state_message& message)
{
    // Parameters of another media type are left out. The `true` picks the video set, the same one
    // that the request handler looks up afterwards.
    if (message.voip_params_type == kMediaTypeVideo)
        store_voip_params_of_peer(ctx->voip_settings, true, message.voip_params);
}

}  // namespace

// ---- wishes for video, and their ends ----

void take_early_video_request(ko_call_ctx* ctx)
{
    // Without a peer the request is not taken out, and stays for a later call.
    ko_call_participant* peer = ctx->video.early_request ? call_get_peer_participant(ctx) : nullptr;
    if (!peer)
        return;
    const auto request = std::make_unique<video_state_message>();
    // Emptied before the handler runs, because the handler may park the request again; clearing it
    // afterwards would lose that. Just the video part is put back: the parameters were stored when
    // the request was parked.
    request->video = *std::exchange(ctx->video.early_request, std::nullopt);
    handle_peer_video_request_upgrade(ctx, peer, *request);
}

pj_status_t handle_peer_video_request_upgrade(ko_call_ctx* ctx, ko_call_participant* peer,
                                              const video_state_message& message)
{
    const pj_status_t status = check_audio_video_switch_and_log(ctx, peer, true, "handle_peer_video_request_upgrade");
    // The peer is waiting for an answer, so these three refusals are sent to it. The status still
    // goes back to the caller below.
    if (status == KO_ECALL_NO_GROUP_VIDEO_UPGRADE || status == KO_ECALL_UPGRADE_ON_HOLD || status == PJ_EINVALIDOP)
        answer(ctx, peer, kVideoStateUpgradeReject);
    if (status == KO_ECALL_NOT_ACTIVE &&
        (ctx->state == kCallStateAcceptSent || ctx->state == kCallStateAcceptReceived)) {
        // The peer's media began a moment before the own ones.
        take_offered_params(ctx, message);
        // Holds one request: a newer one replaces it, and a downgrade message clears it.
        ctx->video.early_request = message.video;
        return PJ_SUCCESS;
    }
    if (status != PJ_SUCCESS)
        return status;

    const ko_call_participant* self = call_get_self(ctx);
    if (has_video(ctx)) {
        PJ_LOG(3, SENDER, "handle_peer_video_request_upgrade ignore kVideoStateUpgradeRequest, already in video call.");
        answer(ctx, peer, kVideoStateUpgradeAccept);  // it has taken its wish back meanwhile, and missed the first one
        // The accept alone would suggest a running camera. If the own one is paused or stopped, a
        // second message says so.
        if (self->info.video_state != kVideoStateEnabled)
            make_and_send_video_state_msg(ctx, self->info.video_state, self->device.video_orientation);
        show_peer(ctx, peer);
        return PJ_EIGNORED;
    }
    take_offered_params(ctx, message);
    // Asked after the peer's parameters were stored, so those can be the ones that make video
    // possible.
    if (!voip_settings_store_get_active(ctx->voip_settings, true)) {
        PJ_LOG(3, SENDER,
               "handle_call_video_state_changed Reject the kVideoStateUpgradeRequest because there is no voip params "
               "for video");
        answer(ctx, peer, kVideoStateError);
        return PJ_EBUG;
    }
    restart_initial_bwe(ctx);
    take_device(ctx, peer, message.video);
    fill_platform_feature_masks(ctx);
    take_decoders(ctx, peer, message.video);
    // The mask is up to date after take_decoders. An empty mask refuses the wish just when no
    // codec scheme is set either. The peer has its answer then, so the message counts as handled.
    if (ctx->media.codec_scheme == kVideoCodecSchemeNone && ctx->media.codec_mask == 0) {
        PJ_LOG(3, SENDER, "ko_call_video_upgrade reject because there is no common video codec supported");
        answer(ctx, peer, kVideoStateError);
        return PJ_SUCCESS;
    }
    // Both sides want video, so the user has agreed already and is not asked again.
    if (self->info.video_state == kVideoStateUpgradeRequest) {
        PJ_LOG(3, SENDER, "ko_call_video_upgrade both sides try to upgrade to video call");
        // So it gets an answer, should the own wish not have reached it.
        peer->info.video_state = kVideoStateUpgradeRequest;
        return do_video_upgrade(ctx);
    }
    return ask_user(ctx, peer);
}

pj_status_t handle_peer_video_accept_upgrade(ko_call_ctx* ctx, ko_call_participant* peer,
                                             const video_state_message& message)
{
    if (const pj_status_t status =
            check_audio_video_switch_and_log(ctx, peer, true, "handle_peer_video_accept_upgrade"))
        return status;
    // An accept counts while the own wish is open, and at no other time.
    if (call_get_self(ctx)->info.video_state != kVideoStateUpgradeRequest) {
        PJ_LOG(3, SENDER, "handle_peer_video_accept_upgrade ignore kVideoStateUpgradeAccept, not in requesting state.");
        if (has_video(ctx))
            show_peer(ctx, peer);
        else
            answer(ctx, peer, kVideoStateDisabled);  // the peer answers an earlier wish, and has video alone
        return PJ_EIGNORED;
    }
    // Device and codecs come first, since do_video_upgrade can find them nowhere but in the call's
    // state.
    take_device(ctx, peer, message.video);
    take_decoders(ctx, peer, message.video);
    return do_video_upgrade(ctx);
}

pj_status_t handle_peer_video_reject_upgrade(ko_call_ctx* ctx, ko_call_participant* peer, ko_video_state state)
{
    if (const pj_status_t status =
            check_audio_video_switch_and_log(ctx, peer, true, "handle_peer_video_reject_upgrade"))
        return status;
    // With audio on both sides a refusal is reported as ignored; the same case in
    // handle_peer_video_downgrade is a success.
    if (is_only_audio(ctx, peer, state))
        return PJ_EIGNORED;
    return go_back_to_audio(ctx, peer, state);  // also when an answer to an earlier wish was taken for this one's
}

pj_status_t handle_peer_video_downgrade(ko_call_ctx* ctx, ko_call_participant* peer, const video_state_message& message)
{
    // Done before the check, which fails while the call is not active yet. Otherwise a wish that
    // was taken back in that time would be run later.
    ctx->video.early_request.reset();
    if (const pj_status_t status = check_audio_video_switch_and_log(ctx, peer, true, "handle_peer_video_downgrade"))
        return status;
    if (message.voip_params_type == kMediaTypeAudio)
        store_voip_params_of_peer(ctx->voip_settings, false, message.voip_params);
    // That was about the video before, or about a wish that was refused. The own one is still on its way.
    if (message.state == kVideoStateDisabled && call_get_self(ctx)->info.video_state == kVideoStateUpgradeRequest)
        return PJ_EIGNORED;
    return is_only_audio(ctx, peer, message.state) ? PJ_SUCCESS : go_back_to_audio(ctx, peer, message.state);
}

// ---- the peer's camera ----

void agree_with_peer_about_video(ko_call_ctx* ctx, ko_call_participant* peer, const signaling_video_info& video)
{
    // Uses the check that does not log, and leaves a side that has video already as it is.
    if (check_audio_video_switch(ctx, peer, true) != PJ_SUCCESS || has_video(ctx))
        return;
    if (call_get_self(ctx)->info.video_state == kVideoStateDisabled) {
        answer(ctx, peer, kVideoStateDisabled);
        return;
    }
    // The own state can be nothing but kVideoStateUpgradeRequest here. The peer's video settles
    // that wish just as an accept would.
    take_device(ctx, peer, video);
    take_decoders(ctx, peer, video);
    do_video_upgrade(ctx);
}

void follow_peer_to_vp8(ko_call_ctx* ctx)
{
    // Sending H.264 is inferred from two things: the codec is in the common mask, and there is an
    // own video stream.
    const bool sends_h264 = ctx->media.codec_mask & KO_VIDEO_CODEC_H264 && call_get_self_video_stream(ctx);
    if (ctx->state != kCallStateCallActive || !sends_h264)
        return;
    restart_vid_stream_with_vpx(&ctx->context);
}

pj_status_t call_video_enabled_for_participant(ko_call_ctx* ctx, ko_call_participant* peer,
                                               const signaling_video_info& video)
{
    if (const pj_status_t status = check_call_for_media_op(ctx))
        return status;
    if (ctx->state != kCallStateCallActive) {
        // Too early to render. The state is written down without an event, for when the call
        // becomes active.
        if (ctx->video.is_enabled) {
            peer->device.video_orientation = video.device_orientation;
            peer->info.video_state = kVideoStateEnabled;
        }
        const bool is_early = ctx->state == kCallStatePreacceptReceived || ctx->state == kCallStateReceivedCall;
        return is_early ? pj_status_t{PJ_EIGNORED} : pj_status_t{KO_ECALL_NOT_ACTIVE};
    }
    if (is_without_video(ctx, "call_video_enabled_for_participant"))
        return PJ_EIGNORED;

    // Changes what is known of this participant; the call's common mask stays as it is.
    if (video.vid_dec[0]) {
        set_vid_dec_capability_str(&peer->device, video.vid_dec);
        PJ_LOG(4, SENDER, "Gcall_codec_nego: Updating peer %s vid_dec_cap to %s based on video enabled message",
               peer->log_text, video.vid_dec);
    }
    const ko_call_watch call(ctx);
    show_peer(ctx, peer);
    // The event in show_peer may have ended the call, and the peer must not be used then.
    if (!call.is_over())
        turn_picture(ctx, peer, video.device_orientation);
    return PJ_SUCCESS;
}

pj_status_t handle_peer_video_paused(ko_call_ctx* ctx, ko_call_participant* peer)
{
    if (const pj_status_t status = check_call_for_media_op(ctx))
        return status;
    if (is_without_video(ctx, "handle_peer_video_paused"))
        return PJ_EIGNORED;
    stop_rendering(ctx, peer, kVideoStatePaused);
    return PJ_SUCCESS;
}

pj_status_t handle_peer_video_stopped(ko_call_ctx* ctx, ko_call_participant* peer)
{
    // In a group this asks nobody to change the call.
    const pj_status_t status = call_is_group(ctx) && is_call_connected_state(ctx->state)
                                   ? check_call_for_media_op(ctx)
                                   : check_audio_video_switch_and_log(ctx, peer, false, "handle_peer_video_stopped");
    // A call that is not active yet has nothing to pause, so the state is just kept.
    if (status == KO_ECALL_NOT_ACTIVE && ctx->video.is_enabled) {
        peer->info.video_state = kVideoStateStopped;  // known when the call becomes active
        return PJ_SUCCESS;
    }
    if (status != PJ_SUCCESS)
        return status;
    if (is_without_video(ctx, "handle_peer_video_stopped"))
        return PJ_EIGNORED;
    // Between two, video ends when both cameras are off: if the own one is stopped and the peer
    // stops too, the call goes back to audio. A paused own camera does not do this, and in a group
    // just this peer's picture stops.
    if (!call_is_group(ctx) && call_get_self(ctx)->info.video_state == kVideoStateStopped)
        return call_video_downgrade(ctx);
    stop_rendering(ctx, peer, kVideoStateStopped);
    return PJ_SUCCESS;
}

// ---- the codecs of an offer ----

pj_status_t update_video_info(ko_call_ctx* ctx)
{
    const offer_message* offer = ctx->signaling.received_offer;
    ko_call_participant* peer = offer ? call_find_participant(ctx, offer->target_user_jid) : nullptr;
    // Needs an offer from a known participant with at least one video entry.
    if (!peer || offer->video_count == 0)
        return pj_invalid_arg(PJ_EBUG);

    // The count comes from the message, so it is capped at the size of the array before the
    // search.
    const signaling_video_info* const end =
        offer->video + std::min<size_t>(offer->video_count, std::size(offer->video));
    // The first entry that names decoders decides, and later ones are not looked at. If all are
    // empty, the peer is taken to know VP8 alone.
    const signaling_video_info* video =
        std::find_if(offer->video, end, [](const signaling_video_info& entry) { return entry.vid_dec[0] != '\0'; });
    if (video != end)
        take_offered_video(ctx, peer, *video);
    else
        fall_back_to_vp8(ctx, peer);
    if (ctx->video.is_enabled)
        PJ_LOG(4, SENDER,
               "update_video_info: video enabled %d, codec_scheme: %d, own codecs: 0x%X, common codecs: 0x%X, peer "
               "video orientation: %d, peer screen size: %ux%u",
               ctx->video.is_enabled, ctx->media.codec_scheme, ctx->video.own_codecs, ctx->media.codec_mask,
               peer->device.video_orientation, peer->device.screen_width, peer->device.screen_height);
    return PJ_SUCCESS;
}
