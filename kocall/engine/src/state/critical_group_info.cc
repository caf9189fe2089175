/// What a group update changes beside the participants: parameters, the key, relays, and the media that depend on them.

#include <span>

#include <ko/call_events.h>
#include <ko/voip_params.h>
#include <ko/voip_settings.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_pictures.h>
#include <pjmedia/call_rates.h>
#include <pjmedia/call_streams.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_pipeline.h>
#include <pjmedia/participant_media.h>

#include "records/video_codecs.h"
#include "signaling/message_makers.h"
#include "signaling/relays.h"
#include "state/audio_video_switch.h"
#include "state/call_media.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/group_housekeeping.h"
#include "state/group_info.h"
#include "state/screen_share.h"

namespace {

// Applies what a group update brings besides its participant list. call_update_critical_group_info
// goes in a fixed order: device pids, call parameters, key, relays, and then the streams if the
// call is active. The parameters step records in stream_changes which streams must be made anew,
// and the media step acts on it. Several steps send events that may end the call;
// KO_ECALL_NOT_ACTIVE then travels up and stops the work on a context that is no longer this
// call's. call_update_for_known_relays is the short way, which leaves parameters and media alone.
constexpr char SENDER[] = "ko_call";

void update_device_pids(ko_call_ctx* ctx, const call_group_info& group)
{
    // An update older than the group's state may only fill gaps. With the group at 7, update 5
    // gives a pid to a device that has none but doesn't replace one already known.
    const bool is_old = group.transaction_id < ctx->group_call->transaction_id;
    for (const group_participant_info& entry : std::span(group.participants).first(group.participant_count)) {
        ko_call_participant* participant = call_find_participant(ctx, entry.jid);
        if (!participant_is_connected(participant) || (is_old && participant->device.pid != KO_NO_PID))
            continue;
        for (const group_device_info& device : std::span(entry.devices).first(entry.device_count)) {
            if (ko_jid_equal(participant->device.jid, device.jid))
                update_pid_for_device_info(&participant->device, device.pid);
            // The device in use and the participant's list of devices are separate records, so the
            // pid goes into both. With no devices listed there is nothing to look up.
            device_info* listed =
                participant->device_count ? participant_find_device(participant, device.jid) : nullptr;
            if (listed)
                update_pid_for_device_info(listed, device.pid);
        }
    }
}

/// Which streams must be made anew for the parameters to have effect.
struct stream_changes {
    bool audio = false;
    bool video = false;
};

pj_status_t apply_voip_params(ko_call_ctx* ctx, const ko_voip_params* params, stream_changes* changes)
{
    if (!params || params->text_size == 0)
        return PJ_SUCCESS;  // the message brought none: those in use stay
    const bool video = ctx->video.is_enabled;
    // Emptied before the new text is stored, so that nothing of the earlier parameters remains
    // beside it.
    voip_settings_store_clear(ctx->voip_settings, !video);
    pj_status_t status = store_raw_voip_params_for_role(ctx->voip_settings, video, params, true);
    if (status == PJ_SUCCESS)
        status = update_voip_params_in_use(ctx, video, true, &changes->audio, &changes->video);
    if (status != PJ_SUCCESS)
        return status;
    // In these states the new parameters are in use, but the application isn't told.
    if (ctx->state == kCallStateNone || ctx->state == kCallStateRejoining)
        return PJ_SUCCESS;
    // The application may end the call while it handles the event. The error then keeps the
    // callers from going on with the key, relays and streams.
    const ko_call_watch call(ctx);
    const int32_t is_video_call = video;
    ko_call_send_event<KO_EVENT_UPDATE_VOIP_SETTINGS>(ctx, &is_video_call);
    return call.is_over() ? KO_ECALL_NOT_ACTIVE : PJ_SUCCESS;
}

/// With relays, the service picks one participant who makes the group's new key. It has the number of the group
/// information that asked for it, and the others take one with a higher number only: under a number that has a key
/// there is no other.
pj_status_t rekey(ko_call_ctx* ctx, const call_group_info& group)
{
    // A key with number 4 and an update 5 that asks for a new one: pending, and a key goes out
    // under 5. The same update again, once the key has number 5, does nothing. An update that asks
    // for none also clears a pending request.
    ctx->key.is_rekey_pending = group.rekey && group.transaction_id > ctx->key.transaction_id;
    return ctx->key.is_rekey_pending ? make_and_send_rekey_msg(ctx, group.transaction_id) : PJ_SUCCESS;
}

// ---- media ----

/// A peer that is new knows nothing about this side yet.
void greet_new_peer(ko_call_ctx* ctx)
{
    // Relies on restart_media having checked that there is a self participant. Pictures are turned
    // only if a capture port exists and the orientation could be refreshed; the status goes out in
    // either case.
    if (call_get_self(ctx)->media->vid_stream_slot[0].capture_port &&
        refresh_capture_video_orientation(ctx) == PJ_SUCCESS)
        turn_own_pictures(&ctx->context);
    broadcast_call_status(ctx);
}

// Two still connected: the orientation is told again. No peer left, and the settings let a group
// wait alone: the streams go. With more than two connected nothing is done.
void go_on_without_peer(ko_call_ctx* ctx)
{
    if (call_has_two_connected(ctx))
        refresh_self_video_orientation(ctx);
    else if (call_count_connected_peers(ctx) == 0 && app_settings_group_lonely_wait_enabled(ctx->app_settings))
        destroy_streams(&ctx->context);
}

pj_status_t renew_streams(ko_call_ctx* ctx, const stream_changes& streams, bool has_other_peers)
{
    // Video is taken down for a change of audio too, and before it. Below they are made in the
    // opposite order, audio first, and video only if audio succeeded.
    if (ctx->video.is_enabled && (streams.audio || streams.video))
        disconnect_and_destroy_video_stream(&ctx->context, false);
    if (streams.audio)
        disconnect_and_destroy_audio_stream(&ctx->context);
    if (has_other_peers)
        schedule_and_send_simulcast_stream_subscription(&ctx->context);

    // These make only what is missing.
    pj_status_t status = create_and_connect_audio_stream(&ctx->context);
    if (status == PJ_SUCCESS && ctx->video.is_enabled)
        status = create_and_connect_video_stream(&ctx->context);
    return status;
}

pj_status_t restart_media(ko_call_ctx* ctx, const critical_group_changes& changes, const stream_changes& streams)
{
    const ko_call_participant* self = call_get_self(ctx);
    if (!self)
        return pj_invalid_arg(PJ_EBUG);

    // Watches the call across the whole method: starting streams, the event and the greeting may
    // each end it, so it is asked after each of them.
    const ko_call_watch call(ctx);
    pj_status_t status = PJ_SUCCESS;
    // A change of the media itself starts the streams as a whole and tells the application the own
    // video state; otherwise only the streams that need it are renewed.
    if (changes.media) {
        status = start_stream(ctx);
        if (call.is_over())
            return KO_ECALL_NOT_ACTIVE;
        ko_call_send_event<KO_EVENT_SELF_VIDEO_STATE_CHANGED>(ctx, &self->info.video_state);
    } else {
        status = renew_streams(ctx, streams, changes.peer_connected || changes.peer_left);
    }
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;

    // When one peer came and another left in the same update, only the greeting is done.
    // follow_change_of_peers below still gets both flags.
    if (changes.peer_connected)
        greet_new_peer(ctx);
    else if (changes.peer_left)
        go_on_without_peer(ctx);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    follow_change_of_peers(&ctx->context, changes.peer_connected, changes.peer_left);
    // A failure to make the streams is returned only here, so that the work for the peers is done
    // in spite of it.
    return status;
}

/// The call has media already.
pj_status_t update_running_media(ko_call_ctx* ctx, const critical_group_changes& changes, const stream_changes& streams)
{
    const pj_status_t status = restart_media(ctx, changes, streams);
    // Only the end of the call stops the update. After another error the steps below still run,
    // and the error is returned at the end.
    if (status == KO_ECALL_NOT_ACTIVE)
        return status;
    if (ctx->voip_params->media.sfu.enable_hbh_srtp) {
        create_and_setup_hbh_srtp(&ctx->context);
    }
    if (!ctx->voip_params->media.enable_rx_subscription)
        handle_video_subscriptions_for_all_peers(ctx);
    if (ctx->video.is_enabled && call_count_connected_participants(ctx) > 1 &&
        ctx->voip_params->media.vid_rc.update_dyn_video_settings)
        call_update_video_rate_control_for_group(&ctx->context);
    return status;
}

// An active call gets false here, since restart_media already deals with orientation when peers
// come and go. After sending the accept it is told in any case, in the other listed states only to
// a peer that has just connected.
bool tells_orientation(const ko_call_ctx* ctx, bool peer_connected)
{
    if (!ctx->video.is_enabled)
        return false;
    switch (ctx->state) {
        case kCallStateAcceptSent:
            return true;
        case kCallStateCalling:
        case kCallStateLink:
        case kCallStateConnectedLonely:
            return peer_connected;
        default:
            return false;
    }
}

}  // namespace

void update_pid_for_device_info(device_info* device, uint16_t pid)
{
    // An update without a pid doesn't erase a known one, and an unchanged pid isn't logged again.
    if (pid == KO_NO_PID || pid == device->pid)
        return;
    const std::string_view name = ko_jid_get_redacted(device->jid);
    PJ_LOG(3, SENDER, "update_pid_for_device_info: setting device %.*s pid (%d->%d)", static_cast<int>(name.size()),
           name.data(), device->pid, pid);
    device->pid = pid;
}

pj_status_t apply_group_relay_info(ko_call_ctx* ctx, const signaling_relay_info* relay_info)
{
    if (!relay_info || relay_info->relays.count == 0)
        return PJ_SUCCESS;
    // The pipeline must be ready before the binds to the relays start; if it fails, the relays
    // aren't set up.
    if (ctx->voip_params->media.sfu.enable_trov_sfu) {
        if (const pj_status_t status = ko_media_pipeline_init_sfu(&ctx->context); status != PJ_SUCCESS)
            return status;
    }
    if (ctx->relays.relays.count > 0)
        relay_list_equals(ctx->relays.relays, relay_info->relays);  // logs what is new
    const pj_status_t status = setup_relays_and_start_binds(ctx, *relay_info);
    // PJ_EIGNORED is no failure here: it leads to the subscription request below and counts as
    // success. Any other result, success included, is returned as it is.
    if (status != PJ_EIGNORED)
        return status;
    // They came with an acknowledgement, before this side knew all who are to get its streams.
    send_stream_subscription_request(&ctx->context);
    return PJ_SUCCESS;
}

void call_update_for_known_relays(ko_call_ctx* ctx, const call_group_info& group)
{
    update_device_pids(ctx, group);
    send_stream_subscription_request(&ctx->context);
    rekey(ctx, group);
}

// Returns at the first step that fails, so a bad parameter text leaves the key, relays and streams
// as they were. Only for a group update with relays are the pids taken, and that before the relay
// step, which may send the stream subscriptions.
pj_status_t call_update_critical_group_info(ko_call_ctx* ctx, const call_group_info& group,
                                            const ko_voip_params* voip_params, const signaling_relay_info* relay_info,
                                            call_message_type source, const critical_group_changes& changes)
{
    const bool has_relays = relay_info && relay_info->relays.count > 0;
    // Relays without any connected peer are refused before anything has been changed.
    if (has_relays && call_count_connected_peers(ctx) == 0) {
        PJ_LOG(2, SENDER, "call_update_critical_group_info: handle critical group info with no connected peer");
        return pj_invalid_arg();
    }
    if (has_relays && source == kCallMessageGroupUpdate)
        update_device_pids(ctx, group);

    stream_changes streams;
    pj_status_t status = apply_voip_params(ctx, voip_params, &streams);
    if (status != PJ_SUCCESS) {
        PJ_LOG(2, SENDER, "call_update_participants handle voip params failed, error %d", status);
        return status;
    }
    // The call that disables the markers stands last, so it has its effect only in a server-side
    // group that this side has joined. If it changed something, both streams are made anew,
    // whatever the parameters asked for.
    if (ctx->group.is_created_on_server && has_joined(ctx) && disable_webrtc_compatibility_markers(ctx))
        streams = {.audio = true, .video = true};
    if (has_relays) {
        status = rekey(ctx, group);
        if (status != PJ_SUCCESS) {
            PJ_LOG(2, SENDER, "call_update_participants handle rekey failed, error %d", status);
            return status;
        }
        status = apply_group_relay_info(ctx, relay_info);
        if (status != PJ_SUCCESS)
            return status;
    }

    // The state is read only now, because the steps before may have changed it. A call that isn't
    // active has its streams left alone.
    if (ctx->state == kCallStateCallActive)
        status = update_running_media(ctx, changes, streams);
    // After a media error the orientation is still told, but not after the end of the call.
    if (status != KO_ECALL_NOT_ACTIVE && tells_orientation(ctx, changes.peer_connected))
        refresh_self_video_orientation(ctx);
    return status;
}
