/// What participants tell about themselves, and ask of others: sound, video, limits, a shared screen.

#include <ko/call_api.h>
#include <ko/voip_settings.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_rates.h>
#include <pjmedia/call_streams.h>
#include <pjmedia/participant_media.h>

#include "records/message_records.h"
#include "records/shown_jid.h"
#include "signaling/message_handlers.h"
#include "signaling/message_makers.h"
#include "state/audio_video_switch.h"
#include "state/call_outcome.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/own_side.h"
#include "state/peer_interruption.h"
#include "state/pending_call.h"
#include "state/screen_share.h"

namespace {

// Takes in what the other participants say about their sound, battery, interruptions, video,
// limits and shared screens, and turns it into changes of their records, events for the
// application and calls into the media code. Most handlers look the sender up with peer_of first.
// Mute, interruption and video messages are then compared with the times in told_msec, so that a
// late one cannot undo a newer one; limits are ordered by a transaction id instead. An event can
// make the application end the call. Steps that go on after one therefore ask a ko_call_watch
// first, and must not touch the context's call, the participant or the message once it says that
// the call is over.
constexpr char SENDER[] = "ko_call_signaling";
// A report with this mute state is refused as invalid. A request to mute is dealt with before that
// check, so it may carry it.
constexpr uint8_t NOT_TOLD = 255;  ///< in the states of mute messages

/// None for somebody who is not in the call, and for other devices of this user.
ko_call_participant* peer_of(const ko_call_ctx* ctx, const call_message_header& message)
{
    ko_call_participant* participant = call_find_participant(ctx, message.target_user_jid);
    return participant && !participant->info.is_self ? participant : nullptr;
}

/// `latest` is when the sender told the last thing of this kind.
bool is_overtaken(const call_message_header& message, uint64_t* latest)
{
    // Without a time of sending there is nothing to compare: the message counts as current, and
    // `latest` stays as it was.
    if (message.sent_msec == 0)
        return false;
    // Only a message that passes moves `latest` on. With 5000 in it, a message sent at 4200 is
    // dropped, the log says 800 ms and 5000 stays; one sent at 5600 passes and leaves 5600. Asking
    // therefore changes the record, so ask once for a message, and only when it will be acted on.
    if (was_sent_before(message, *latest)) {
        PJ_LOG(3, SENDER, "ignore %s that was sent %u ms before the last one", call_message_type_name(message.type),
               static_cast<uint32_t>(*latest - message.sent_msec));
        return true;
    }
    *latest = message.sent_msec;
    return false;
}

// These three describe the camera itself; the other states are steps of asking for video and
// answering, or its end. Camera states may be repeated, may be stored before a group participant
// is connected, and bring the codecs to agree on.
bool tells_camera(ko_video_state state)
{
    return state == kVideoStateEnabled || state == kVideoStatePaused || state == kVideoStateStopped;
}

/// Wishes for video and their answers change what the next one means: of those that come twice, or after a later one,
/// only the last counts.
bool is_overtaken_about_video(const video_state_message& message, ko_told_times* told)
{
    // Has to be worked out before is_overtaken runs, which writes the time of this message into
    // told->video; after that each message with a time would seem to be of the same moment.
    const bool is_same_moment = message.sent_msec != 0 && message.sent_msec == told->video;
    // Whoever agrees with his camera off tells both at once.
    const bool was_known = message.state == kVideoStateUpgradeAccept && tells_camera(told->video_state);
    // Say all are sent at 7000. Stopped after UpgradeAccept passes, for it adds the camera state.
    // UpgradeAccept after Stopped is dropped, because the camera state already implied it. A
    // second UpgradeRequest is dropped too, while a second Enabled passes.
    const bool comes_again = message.state == told->video_state && !tells_camera(message.state);
    if (is_overtaken(message, &told->video) || (is_same_moment && (was_known || comes_again)))
        return true;
    // Only a state that counts is remembered, so a dropped message cannot influence how the next
    // one is judged. A message without a time of sending is remembered here as well, although
    // told->video keeps the older moment.
    told->video_state = message.state;
    return false;
}

// ---- sound ----

void set_muted(ko_call_ctx* ctx, ko_call_participant* participant, bool is_muted)
{
    // The record changes before the event goes out, so an application that looks during the event
    // finds the new value. The event is sent even when the value is the same as before, and
    // callers must not use the participant after it without asking whether the call is over.
    participant->info.is_muted = is_muted;
    const ko_participant_flag_event event = {participant->user_jid, is_muted};
    ko_call_send_event<KO_EVENT_MUTE_STATE_CHANGED>(ctx, &event);
}

/// Somebody wants this user to be quiet.
pj_status_t handle_mute_request(ko_call_ctx* ctx, const ko_call_participant* requester)
{
    constexpr uint32_t PROTECTION_MS = 5000;

    if (!ctx->group.is_created_on_server) {
        PJ_LOG(2, SENDER, "handle_mute_v2: ignore mute request in 1:1 call");
        return PJ_EIGNORED;
    }
    const pj_status_t status = ko_call_mute_self(ctx, true, requester);
    if (status == KO_ECALL_NOT_ACTIVE)
        return PJ_SUCCESS;  // the application ended the call when it was told
    // The requester gets an answer even when muting fails: the state that holds now. If that is
    // "not muted", handle_mute_report on his side clears the pending request and reports it as
    // failed.
    if (status != PJ_SUCCESS) {
        const ko_call_participant* self = call_get_self(ctx);
        return self ? make_and_send_mute_v2_msg(ctx, self->info.is_muted, requester) : PJ_EIGNORED;
    }
    // The moment lies 5000 ms ahead: muted at 20.0 s, it is 25.0 s. It is set only after muting
    // has worked, so a failed request leaves an earlier moment alone.
    ctx->mute.muted_by_peer_until = pj_now();
    pj_timestamp_add_msec(&ctx->mute.muted_by_peer_until, PROTECTION_MS);
    ctx->mute.self_mute_success_count++;
    return PJ_SUCCESS;
}

// First settles the request that this user may have sent to the participant, then records the
// reported state. A report counts as the answer whatever made the participant send it.
void handle_mute_report(ko_call_ctx* ctx, ko_call_participant* participant, bool is_muted)
{
    const ko_call_watch call(ctx);
    if (participant->info.is_mute_request_pending) {
        // Cleared before the event, so that neither a later report nor anything done during the
        // event counts the same request twice.
        participant->info.is_mute_request_pending = false;
        if (is_muted) {
            ctx->mute.peers_mute_succ_count++;
        } else {
            ctx->mute.peers_rejected_mute_req_count++;
            ko_call_send_event<KO_EVENT_MUTE_REQUEST_FAILED>(ctx, participant->user_jid);
        }
    }
    // The event above may have ended the call, and the participant with it.
    if (!call.is_over())
        set_muted(ctx, participant, is_muted);
}

// ---- limits ----

uint16_t limit_of(int32_t value)
{
    // Anything that does not fit becomes 0 instead of being cut off: 640 stays 640, while -1, 0,
    // 65535 and 70000 all give 0. A plain cast would turn 70000 into 4464.
    return value >= 1 && value <= 65534 ? static_cast<uint16_t>(value) : 0;
}

// ---- shared screens ----

/// One screen at a time.
pj_status_t start_peer_screen_share(ko_call_ctx* ctx, ko_call_participant* sharer, const screen_share_message& message)
{
    // A repeated start succeeds without effect; the version in the second message is not taken
    // over.
    if (sharer->info.is_sharing_screen) {
        PJ_LOG(3, SENDER, "handle_screen_share request ignored already started");
        return PJ_SUCCESS;
    }
    const ko_call_watch call(ctx);
    const int32_t own_version = ctx->app_settings.screen_share_version;
    // The own share always gives way to the peer's. The number is 1 when the peer's version is
    // higher than the own one, else 2: with own version 1, a message of version 2 gives 1 and one
    // of version 1 gives 2.
    stop_self_screen_share_and_notify(ctx, message.version > own_version ? 1 : 2, true);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    if (call_is_group(ctx)) {
        const bool is_supported = app_settings_group_screen_share_supported(ctx->app_settings);
        // Another peer's share is stopped before the check for support below, so it ends even when
        // the new one is not taken up. The number passed on tells the two cases apart.
        if (ko_call_participant* other = call_get_screen_sharing_peer(ctx))
            stop_peer_screen_share_and_notify(ctx, other, is_supported ? 2 : 1);
        // Sharer and message are used again below, so the call has to be asked about after each
        // stop that notifies.
        if (call.is_over())
            return KO_ECALL_NOT_ACTIVE;
        if (!is_supported) {
            PJ_LOG(3, SENDER, "handle_screen_share screenshare not supported in group calls request=%d", message.state);
            return PJ_SUCCESS;
        }
    }
    return start_peer_screen_share_and_notify(ctx, sharer, message.version, 0);
}

}  // namespace

// ---- sound ----

pj_status_t handle_mute(ko_call_ctx* ctx, const mute_message& message)
{
    // Shares told_msec.mute with handle_mute_v2, so an older message of one kind cannot undo a
    // newer one of the other. Unlike there, a pending request to mute is not settled, and an
    // unknown or late sender still gives success.
    PJ_LOG(3, SENDER, "Handle MESSAGE Mute call_id: %s (muted: %d)", message.call_id, message.is_muted);
    ko_call_participant* participant = peer_of(ctx, message);
    if (participant && !is_overtaken(message, &participant->told_msec.mute))
        set_muted(ctx, participant, message.is_muted);
    return PJ_SUCCESS;
}

// One message kind with two uses: with request state 1 the sender wants this user muted, otherwise
// he reports his own state.
pj_status_t handle_mute_v2(ko_call_ctx* ctx, const mute_v2_message& message)
{
    ko_call_participant* participant = peer_of(ctx, message);
    if (!participant)
        return PJ_EIGNORED;
    PJ_LOG(3, SENDER, "Handle MESSAGE MuteV2 call_id: %s (request_state: %d, mute_state: %d)", message.call_id,
           message.request_state, message.mute_state);
    // Requests are not compared with told_msec.mute and do not change it, since they say nothing
    // about the sender's own sound.
    if (message.request_state == 1)
        return participant_is_connected(participant) ? handle_mute_request(ctx, participant) : PJ_EIGNORED;
    if (message.request_state == 0 || message.mute_state == NOT_TOLD) {
        PJ_LOG(1, SENDER, "handle_mute_v2 invalid input request_state %d mute_state %d", message.request_state,
               message.mute_state);
        return pj_invalid_arg();
    }
    if (is_overtaken(message, &participant->told_msec.mute))
        return PJ_EIGNORED;
    // State 1 means muted; every other value that gets here counts as not muted.
    handle_mute_report(ctx, participant, message.mute_state == 1);
    return PJ_SUCCESS;
}

// ---- the participant's device ----

pj_status_t handle_notify(ko_call_ctx* ctx, const notify_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE Notify call_id: %s (battery: %d)", message.call_id, message.battery_state);
    // Only battery state 1 reaches the application. The sender is not looked up among the
    // participants, so the event carries the address just as the message has it.
    if (message.battery_state == 1 && message.target_user_jid)
        ko_call_send_event<KO_EVENT_PEER_BATTERY_LEVEL_LOW>(ctx, message.target_user_jid);
    return PJ_SUCCESS;
}

pj_status_t handle_interruption(ko_call_ctx* ctx, const interruption_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE Interruption call_id: %s (interrupted: %d)", message.call_id, message.has_begun);
    ko_call_participant* participant = peer_of(ctx, message);
    // A sender whom peer_of does not find has no time to compare with; his message goes on to
    // set_peer_interrupted unchecked.
    if (participant && is_overtaken(message, &participant->told_msec.interruption))
        return PJ_EIGNORED;
    return set_peer_interrupted(ctx, message.target_user_jid, message.has_begun, message.interruption_type);
}

// ---- video ----

pj_status_t handle_video_state(ko_call_ctx* ctx, const video_state_message& message)
{
    PJ_LOG(3, SENDER,
           "Handle MESSAGE VideoState call_id: %s (peer_video_state: %s, peer_video_codec: %d, supported_codec: 0x%X, "
           "peer_device_orientation: %d)",
           message.call_id, ko_video_state_name(message.state), message.video.codec_scheme, message.video.enc_supported,
           message.video.device_orientation);
    ko_call_participant* participant = peer_of(ctx, message);
    if (!participant) {
        PJ_LOG(1, SENDER, "handle_video_state: cannot find participant %.*s in video state stanza",
               SHOWN(message.target_user_jid));
        return PJ_ENOTFOUND;
    }
    if (is_overtaken_about_video(message, &participant->told_msec))
        return PJ_EIGNORED;
    // Who is new says so to all, perhaps before the service has told that he is there.
    if (tells_camera(message.state) && call_is_group(ctx) && !participant_is_connected(participant)) {
        // Somebody not yet connected only gets his state and orientation noted, and only while
        // video is enabled here. No stream is started and no codec agreed on, yet the time of the
        // message already counts for later ones.
        if (ctx->video.is_enabled) {
            participant->info.video_state = message.state;
            participant->device.video_orientation = message.video.device_orientation;
        }
        return PJ_SUCCESS;
    }
    PJ_LOG(3, SENDER, "handle_video_state: %s video state %s -> %s", participant->log_text,
           ko_video_state_name(participant->info.video_state), ko_video_state_name(message.state));
    const ko_call_watch call(ctx);
    if (message.video.codec_scheme == kVideoCodecSchemeVPX)
        follow_peer_to_vp8(ctx);
    // The peer's codecs are settled before his state is acted on. Either step can end the call,
    // which is why it is asked about between them and again before the switch.
    if (!call.is_over() && tells_camera(message.state))
        agree_with_peer_about_video(ctx, participant, message.video);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    switch (message.state) {
        // A wish that is withdrawn, timed out or failed takes the same way as video switched off;
        // the handler gets the whole message and can still see which state it was.
        case kVideoStateDisabled:
        case kVideoStateUpgradeCancel:
        case kVideoStateUpgradeCancelByTimeout:
        case kVideoStateError:
            return handle_peer_video_downgrade(ctx, participant, message);
        case kVideoStateEnabled:
            return call_video_enabled_for_participant(ctx, participant, message.video);
        case kVideoStatePaused:
            return handle_peer_video_paused(ctx, participant);
        case kVideoStateUpgradeRequest:
            if (call_is_1_to_1_connected(ctx))  // in a group it is refused, and costs nobody the call that waits
                maybe_reject_pending_call(ctx);
            return handle_peer_video_request_upgrade(ctx, participant, message);
        case kVideoStateUpgradeAccept:
            return handle_peer_video_accept_upgrade(ctx, participant, message);
        case kVideoStateUpgradeReject:
        case kVideoStateUpgradeRejectByTimeout:
            return handle_peer_video_reject_upgrade(ctx, participant, message.state);
        case kVideoStateStopped:
            return handle_peer_video_stopped(ctx, participant);
        default:
            PJ_LOG(1, SENDER, "handle_video_state: unknown video state %d in video state stanza", message.state);
            return PJ_EBUG;
    }
}

// Brings new parameters for a one-to-one call. They are stored for the media type they belong to,
// and a call without video takes them up at once by restarting its audio stream.
pj_status_t handle_video_state_ack(ko_call_ctx* ctx, const video_state_ack_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE VideoStateAck call_id: %s", message.call_id);
    const ko_call_participant* peer = peer_of(ctx, message);
    const ko_call_participant* self = call_get_self(ctx);
    if (!peer || !self) {
        PJ_LOG(1, SENDER, "handle_video_state_ack: can not find participant %.*s in video state message",
               SHOWN(message.target_user_jid));
        return PJ_ENOTFOUND;
    }
    if (ctx->group.is_group_call) {
        PJ_LOG(1, SENDER, "handle_video_state_ack: ignore the 1:1 voip params in group call");
        return KO_ECALL_SWITCHING_TO_VIDEO;
    }
    if (message.voip_params_type == kMediaTypeNone)
        return PJ_SUCCESS;

    const bool is_for_video = message.voip_params_type == kMediaTypeVideo;
    // When storing does not succeed the handler goes on, only with nothing counted as new.
    const bool is_new =
        store_raw_voip_params_for_role(ctx->voip_settings, is_for_video, message.voip_params, false) == PJ_SUCCESS;
    const bool is_audio_only =
        self->info.video_state == kVideoStateDisabled && peer->info.video_state == kVideoStateDisabled;
    // The settings are applied only if both sides have video disabled; otherwise the parameters
    // are just stored. The last argument is true only for new audio parameters: new video
    // parameters in an audio call give false. If applying does not succeed, the running stream is
    // left alone and the message still counts as handled.
    if (!is_audio_only || apply_voip_settings(ctx, false, is_new && !is_for_video) != PJ_SUCCESS)
        return PJ_SUCCESS;
    const pj_status_t status = recreate_and_connect_audio_stream(&ctx->context);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "handle_video_state_ack: can not restart audio stream with updated voip params");
    return status;
}

pj_status_t handle_flow_control(ko_call_ctx* ctx, const flow_control_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE FlowControl call_id: %s (transaction_id: %d)", message.call_id,
           message.transaction_id);
    ko_call_participant* participant = peer_of(ctx, message);
    if (!participant)
        return PJ_ENOTFOUND;
    participant_flow_control& control = participant->media->flow_control;
    // Ids have to rise: after 4, messages with 4 or 3 are ignored and 5 is taken. All three limits
    // are then replaced together, so a message that leaves one out of range resets it to 0.
    if (message.transaction_id <= control.transaction_id) {
        PJ_LOG(4, SENDER, "handle_flow_control: ignore old msg with transaction id %d <= %d", message.transaction_id,
               control.transaction_id);
        return PJ_EIGNORED;
    }
    control.transaction_id = message.transaction_id;
    control.is_received = true;
    // Tested before the cast, since -1 would become 4294967295 as an unsigned number.
    control.limit.bitrate = message.bitrate < 1 ? 0 : static_cast<uint32_t>(message.bitrate);
    control.limit.max_width = limit_of(message.width);
    control.limit.frame_rate = limit_of(message.fps);
    PJ_LOG(4, SENDER, "handle_flow_control: br=%u, fps=%u, width=%u", control.limit.bitrate, control.limit.frame_rate,
           control.limit.max_width);
    // Comes after the record is complete, because only the context is passed on and the limits
    // have to be found there.
    apply_flow_control_to_video_streams(&ctx->context);
    return PJ_SUCCESS;
}

pj_status_t handle_screen_share(ko_call_ctx* ctx, const screen_share_message& message)
{
    // Values beyond these three pass the early checks, are logged as unhandled and give success.
    enum request { NONE = 0, START = 1, STOP = 2 };

    PJ_LOG(3, SENDER, "Handle MESSAGE ScreenShare");
    if (!is_call_connected_state(ctx->state)) {
        PJ_LOG(2, SENDER, "handle_screen_share not in connected call state");
        return KO_ECALL_NOT_ACTIVE;
    }
    if (message.state == NONE) {
        PJ_LOG(1, SENDER, "handle_screen_share invalid request state");
        return PJ_EIGNORED;
    }
    if (!app_settings_screen_share_supported(ctx->app_settings)) {
        PJ_LOG(3, SENDER, "handle_screen_share screenshare not supported");
        // The application hears of a start that cannot be shown as an event with STOP. A stop
        // needs no event, as no share was taken up.
        if (message.state == START && message.target_user_jid)
            send_screen_share_event(ctx, {message.target_user_jid, STOP, message.version, 1});
        return PJ_SUCCESS;
    }
    ko_call_participant* sharer = peer_of(ctx, message);
    if (!sharer)
        return pj_invalid_arg(PJ_EIGNORED);

    const auto request = message.state;  // the message may go with the call
    if (request == START)
        start_peer_screen_share(ctx, sharer, message);
    else if (request == STOP)
        stop_peer_screen_share_and_notify(ctx, sharer, 0);
    else
        PJ_LOG(3, SENDER, "handle_screen_share screenshare unhandled request");
    PJ_LOG(3, SENDER, "handle_screen_share screenshare done request=%d", request);
    return PJ_SUCCESS;
}
