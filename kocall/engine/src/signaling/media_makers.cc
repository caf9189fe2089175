/// Makes the messages about sound and pictures: changes between audio and video, the camera, the shared screen.

#include <memory>

#include <ko/voip_params.h>
#include <ko/voip_settings.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/participant_media.h>

#include "records/message_records.h"
#include "records/video_codecs.h"
#include "signaling/message_fields.h"
#include "signaling/message_makers.h"
#include "stanzas/outgoing_stanza.h"
#include "state/group_call.h"

namespace {

// Builds the messages about video state, flow control and screen sharing from the state of the
// call and hands them to ko_call_send_signaling_message. Each maker checks its conditions first
// and returns a status without sending if they don't hold. Video states are split between two
// makers: one negotiates a switch with a single device, the other reports enabled, paused or
// stopped to the call. Flow control also keeps numbers with the participants, to know who still
// has to be told.
constexpr char SENDER[] = "ko_call_signaling";

/// Changes of what the peers may send are told at once only when they must send less.
constexpr uint32_t FLOW_CONTROL_INTERVAL_MS = 20'000;

void fill_video_state(const ko_call_ctx* ctx, const ko_call_participant& self, ko_video_state state,
                      int32_t orientation, video_state_message* message)
{
    message->state = state;
    message->video.device_orientation = static_cast<ko_device_orientation>(orientation);
    message->video.codec_scheme = ctx->media.codec_scheme;
    pj_strncpy_status(message->video.vid_dec, sizeof message->video.vid_dec, self.device.vid_dec);
}

/// The screen and the codecs of this side, for a peer that is to choose one.
void offer_own_video(const ko_call_ctx* ctx, const ko_call_participant& self, video_state_message* message)
{
    // Filling the description may overwrite the orientation that fill_video_state has set, so it
    // is saved and put back. That function must therefore have run before.
    const ko_device_orientation orientation = message->video.device_orientation;
    fill_video_description(ctx, self, &message->video);
    message->video.device_orientation = orientation;
}

bool is_switch_state(ko_video_state state)
{
    // Enabled, paused and stopped are left out on purpose of this list:
    // make_and_send_video_state_msg takes those.
    switch (state) {
        case kVideoStateDisabled:
        case kVideoStateUpgradeRequest:
        case kVideoStateUpgradeAccept:
        case kVideoStateUpgradeReject:
        case kVideoStateUpgradeRejectByTimeout:
        case kVideoStateUpgradeCancel:
        case kVideoStateUpgradeCancelByTimeout:
        case kVideoStateError:
            return true;
        default:
            return false;
    }
}

/// Which parameters the service is to send along, because the call will need them. None when they are there.
ko_media_type missing_voip_params(const ko_call_ctx* ctx, ko_video_state state)
{
    // A request needs the video parameters and a return to audio needs the audio ones. Other
    // states, accepting included, ask for nothing.
    if (state == kVideoStateUpgradeRequest && !voip_settings_store_get_active(ctx->voip_settings, true))
        return kMediaTypeVideo;
    if (state == kVideoStateDisabled && !voip_settings_store_get_active(ctx->voip_settings, false))
        return kMediaTypeAudio;
    return kMediaTypeNone;
}

}  // namespace

// ---- flow control ----

pj_status_t send_flow_control_msg(ko_call_ctx* ctx)
{
    const int32_t protocol = ctx->voip_params->fc_proto;  // 1: group calls, 2: every call
    ko_call_participant* self = call_get_self(ctx);
    if (!self || !(protocol == 2 || (protocol == 1 && call_is_group(ctx))))
        return PJ_ENOTSUP;

    // This side's record holds the newest limit and its number, and each peer's record holds the
    // number last sent to him.
    participant_flow_control& own = self->media->flow_control;
    bool is_needed = false;
    bool is_urgent = false;
    for (const ko_call_participant* peer : ko_participants(ctx->group_call)) {
        if (peer == self || !participant_is_connected(peer))
            continue;
        const int32_t told = peer->media->flow_control.sent_transaction_id;
        // With transaction 7 and urgent transaction 5, a peer told 4 makes the message urgent, one
        // told 6 makes it merely needed, and one told 7 needs nothing.
        is_urgent |= told < own.urgent_transaction_id;
        is_needed |= is_urgent || told < own.transaction_id;
    }
    if (!is_needed)
        return PJ_EIGNORED;
    // The first message and urgent ones pass. A lesser change 10 seconds after the last message
    // gets PJ_ETOOMANY; as nothing is marked as sent, a later call still finds it needed and sends
    // the limit of that time.
    if (!is_urgent && ko_stopwatch_is_running(own.last_sent) &&
        ko_stopwatch_elapsed_ms(own.last_sent) < FLOW_CONTROL_INTERVAL_MS)
        return PJ_ETOOMANY;

    own.last_sent = pj_now();
    // Somebody who connects later keeps his older number, which makes the next call find a message
    // needed.
    for (ko_call_participant* participant : ko_participants(ctx->group_call)) {
        if (participant_is_connected(participant))
            participant->media->flow_control.sent_transaction_id = own.transaction_id;
    }
    flow_control_message message;
    message_target_jid(ctx, kCallMessageFlowControl, &message);
    message.transaction_id = own.transaction_id;
    message.bitrate = static_cast<int32_t>(own.limit.bitrate);
    message.width = own.limit.max_width;
    message.fps = own.limit.frame_rate;
    PJ_LOG(4, SENDER, "send_flow_control_msg transaction id: %d", message.transaction_id);
    return ko_call_send_signaling_message(ctx, message);
}

// ---- video ----

pj_status_t make_and_send_audio_video_switch_msg(ko_call_ctx* ctx, ko_video_state state, int32_t orientation,
                                                 const ko_call_participant* target)
{
    if (!is_switch_state(state)) {
        PJ_LOG(1, SENDER, "Unexpected video_state %s for audio video switch msg", ko_video_state_name(state));
        return pj_invalid_arg(PJ_EBUG);
    }
    const ko_call_participant* self = call_get_self(ctx);
    if (!self || !participant_is_in_call(target))
        return pj_invalid_arg(PJ_EBUG);

    // The record holds a whole set of parameters.
    const auto message = std::make_unique<video_state_message>();
    // A switch is settled with one device of the target, so the message is addressed to it.
    message_target_jid(ctx, kCallMessageVideoState, message.get(), target->info.device_raw_jid);
    fill_video_state(ctx, *self, state, orientation, message.get());
    if (state == kVideoStateUpgradeRequest)
        fill_platform_feature_masks(ctx);
    // Whoever asks or accepts shows what this side can decode. The other states don't need it.
    if (state == kVideoStateUpgradeRequest || state == kVideoStateUpgradeAccept)
        offer_own_video(ctx, *self, message.get());
    message->voip_params_type = missing_voip_params(ctx, state);
    return ko_call_send_signaling_message(ctx, *message);
}

pj_status_t make_and_send_video_state_msg(ko_call_ctx* ctx, ko_video_state state, int32_t orientation)
{
    // One connected participant means that there is nobody to tell. This is checked before the
    // state, so even an unexpected state is then merely ignored.
    if (call_count_connected_participants(ctx) <= 1) {
        PJ_LOG(3, SENDER, "make_and_send_video_state_msg skip sending video msg in lonely state");
        return PJ_EIGNORED;
    }
    if (state != kVideoStateEnabled && state != kVideoStatePaused && state != kVideoStateStopped) {
        PJ_LOG(1, SENDER, "Unexpected video_state %s for general video state msg", ko_video_state_name(state));
        return pj_invalid_arg(PJ_EBUG);
    }
    const ko_call_participant* self = call_get_self(ctx);
    if (!self)
        return pj_invalid_arg(PJ_EBUG);

    const auto message = std::make_unique<video_state_message>();
    message_target_jid(ctx, kCallMessageVideoState, message.get());
    fill_video_state(ctx, *self, state, orientation, message.get());
    return ko_call_send_signaling_message(ctx, *message);
}

pj_status_t make_and_send_screen_share_msg(ko_call_ctx* ctx, int32_t state)
{
    screen_share_message message;
    message_target_jid(ctx, kCallMessageScreenShare, &message);
    // The state goes out as given, without a check here.
    message.state = state;
    message.version = ctx->app_settings.screen_share_version;
    return ko_call_send_signaling_message(ctx, message);
}
