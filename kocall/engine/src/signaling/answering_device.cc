/// Finds the device that answered, and takes over what its messages tell of it.

#include "signaling/answering_device.h"

#include <ko/ids.h>
#include <ko/voip_settings.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/call_network.h>
#include <pjmedia/early_bandwidth.h>
#include <pjmedia/media_api.h>

#include "records/participant_devices.h"
#include "records/shown_jid.h"
#include "records/video_codecs.h"
#include "signaling/message_handlers.h"
#include "signaling/message_makers.h"
#include "signaling/offer_resend.h"
#include "signaling/transport_setup.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/network_restart.h"
#include "state/participant_keys.h"

namespace {

constexpr char SENDER[] = "ko_call_signaling";

const char* reason_for_others(call_message_type source)
{
    switch (source) {
        case kCallMessageAccept:
            return "accepted_elsewhere";
        case kCallMessageReject:
            return "rejected_elsewhere";
        default:
            return "";
    }
}

void name_callee_device(ko_call_ctx* ctx, const ko_jid* device)
{
    const char* text = ko_jid_get_user_jid_text(device)->ptr;
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->signaling.is_callee_device_determined = true;
        pj_strncpy_status(ctx->identities.peer_device_jid_text, KO_JID_TEXT_SIZE, text);
        pj_strncpy_status(ctx->identities.peer_jid_text, KO_JID_TEXT_SIZE, text);
    }
    PJ_LOG(4, SENDER, "Determine accepted callee device is %.*s", SHOWN(device));
    set_measuring_device(&ctx->context, text);
}

/// The parameters that the service chose for this device come into use. Without them the call goes on as it is.
void use_settings_of_device(ko_call_ctx* ctx, const ko_jid* device)
{
    pj_status_t status = voip_settings_store_select(ctx->voip_settings, ctx->video.is_enabled, device);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "caller_determine_callee_device_jid: select active raw voip params failed %d", status);
    status = handle_peer_voip_settings(ctx);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "caller_determine_callee_device_jid: handle_peer_voip_settings failed %d", status);
}

void begin_with_device(ko_call_ctx* ctx, const ko_jid* device)
{
    if (const pj_status_t status = make_and_send_transport_msg(ctx); status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Error sending local candidates to peer, status: %d", status);
    connect_to_device(&ctx->context, ko_jid_get_user_jid_text(device)->ptr);
    send_stream_subscription_request(&ctx->context);
}

}  // namespace

// ---- which device ----

device_info* find_called_device(ko_call_participant* peer, const ko_jid* device)
{
    device_info* found = participant_find_device(peer, device);
    return found && ko_jid_equal(found->jid, device) ? found : nullptr;
}

offer_destination* find_offer_destination(ko_call_participant* peer, const ko_jid* device)
{
    offer_message* offer = peer->sent_offer;
    if (!offer || !device)
        return nullptr;
    if (offer->destination_count > 0)
        return find_destination(offer, device);
    // It went to the user's only device. Of several, the primary one is left when the others have gone.
    const bool is_called =
        peer->device_count > 0 ? ko_jid_device_is_primary(device) : ko_jid_equal(device, peer->device.jid);
    return is_called ? offer->destinations : nullptr;
}

pj_status_t caller_determine_callee_device_jid(ko_call_ctx* ctx, const ko_jid* jid, call_message_type source)
{
    // Once the call has got a key of a group, the service tells who answered, even when only two are left.
    if (!jid || ctx->group.is_group_call || ctx->key.transaction_id > 0)
        return PJ_EIGNORED;
    if (!ctx->is_caller)
        return pj_invalid_arg(PJ_EIGNORED);
    if (ctx->signaling.is_callee_device_determined) {
        PJ_LOG(4, SENDER, "Callee device %s was already determined, ignore %.*s",
               ko_jid_short_for_log(ctx->identities.peer_device_jid_text), SHOWN(jid));
        return PJ_EIGNORED;
    }
    // A device that was not called has no key, and would only cut the others off.
    ko_call_participant* peer = call_get_peer_participant(ctx);
    const device_info* device = peer ? find_called_device(peer, jid) : nullptr;
    const offer_destination* destination = device ? find_offer_destination(peer, jid) : nullptr;
    if (!destination)
        return pj_invalid_arg(PJ_EBUG);

    name_callee_device(ctx, device->jid);
    const bool is_other_device = !ko_jid_equal(peer->device.jid, device->jid);
    participant_set_device(peer, is_other_device ? *device : peer->device);
    if (peer->device_count > 0)
        make_and_send_terminate_msg(ctx, reason_for_others(source), peer->device.jid);
    if (source != kCallMessageAccept)
        return PJ_SUCCESS;

    if (is_other_device || !ctx->signaling.is_preaccept_received)
        use_settings_of_device(ctx, peer->device.jid);
    begin_with_device(ctx, peer->device.jid);
    return call_update_participant_keys(ctx, destination->e2e_key, peer->sent_offer->e2e_key_length, ctx->key.version);
}

void caller_determine_accepted_callee_id_by_ssrc(ko_call_ctx* ctx, uint32_t ssrc)
{
    const ko_stream_mutex_guard lock;
    if (ctx->is_ending)
        return;
    const device_info* device = find_device_by_ssrc(ctx, ssrc);
    const pj_status_t status =
        device ? caller_determine_callee_device_jid(ctx, device->jid, kCallMessageAccept) : PJ_ENOTFOUND;
    if (status == PJ_SUCCESS)
        apply_peer_video_params(ctx, *device);
    else if (status != PJ_EIGNORED)
        PJ_LOG(2, SENDER, "caller_determine_accepted_callee_id_by_ssrc error %d", status);
}

// ---- what it is able to do ----

pj_status_t handle_peer_audio_caps(ko_call_ctx* ctx, uint32_t rates)
{
    if (const uint32_t common = ctx->audio.rates & rates; common != 0) {
        ctx->audio.rates = common;
        return PJ_SUCCESS;
    }
    PJ_LOG(1, SENDER, "handle_peer_audio_caps: no common codec/sampling_rate is available among all participants");
    return PJ_EINVAL;
}

void handle_peer_video_params(ko_call_ctx* ctx, device_info* device, const signaling_video_info& video)
{
    PJ_LOG(4, SENDER,
           "handle_peer_video_params for %.*s, codec_scheme %d, vid_dec %s, device_orientation %d, screen size %ux%u",
           SHOWN(device->jid), video.codec_scheme, video.vid_dec, video.device_orientation, video.screen_width,
           video.screen_height);
    if (!video.is_present) {
        device->vid_dec[0] = '\0';
        device->vid_dec_mask = 0;
        return;
    }
    device->video_orientation = video.device_orientation;
    if (video.screen_width != 0 && video.screen_height != 0) {
        ctx->media.device.peer_screen_width = device->screen_width = video.screen_width;
        ctx->media.device.peer_screen_height = device->screen_height = video.screen_height;
    }
    set_vid_dec_capability_str(device, video.vid_dec);
}

void apply_peer_video_params(ko_call_ctx* ctx, const device_info& device)
{
    call_media_state& media = ctx->media;
    if (device.vid_dec[0]) {
        apply_vid_codec_list(&media, device.vid_dec);
        media.peer_has_vp8 = (media.codec_mask & KO_VIDEO_CODEC_VP8) != 0;
    } else {
        media.codec_scheme = kVideoCodecSchemeNone;
    }
    PJ_LOG(4, SENDER, "apply_peer_video_params: final video_codec_scheme %d", media.codec_scheme);
}

// ---- the parameters of the call ----

pj_status_t handle_peer_voip_settings(ko_call_ctx* ctx)
{
    const pj_status_t status = apply_voip_settings(ctx, ctx->video.is_enabled, true);
    if (status == PJ_EIGNORED)
        return PJ_SUCCESS;  // the service sent none
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "handle_peer_voip_settings: update_voip_params_in_use failed, error %d", status);
        return status;
    }
    if (!apply_transport_options(ctx))
        return PJ_SUCCESS;
    ctx->relays.ip_version_switches = 0;
    update_transport_relay_info(ctx);
    return restart_network_internal(ctx);
}
