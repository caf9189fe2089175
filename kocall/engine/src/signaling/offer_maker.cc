/// Makes offers, with a key for each device.

#include <algorithm>
#include <cstring>
#include <span>

#include <ko/mutex.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjlib-util/wipe.h>

#include "records/message_records.h"
#include "records/participant_devices.h"
#include "records/video_codecs.h"
#include "signaling/message_fields.h"
#include "signaling/message_makers.h"
#include "stanzas/outgoing_stanza.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/group_info.h"

namespace {

// Builds one offer for one or several invitees, sends it and books it as sent. make_and_send_offer
// checks the first invitee, finds storage that this participant keeps, and has fill_offer fill the
// message through the helpers. Destinations and group info must be in place before copies are
// counted and keys added, since both steps read them. The offer stays reachable through the
// invitee's sent_offer, so it can go out again.
constexpr char SENDER[] = "ko_call_signaling";

/// A user with several devices gets one message for each: the service needs to know them.
pj_status_t add_destinations(ko_call_ctx* ctx, const ko_call_participant_jid& invitee, offer_message* offer)
{
    // With fewer than two devices the list stays empty; add_keys still puts the one key in slot 0.
    if (invitee.device_count < 2)
        return PJ_SUCCESS;
    for (const ko_jid* device : std::span(invitee.devices).first(invitee.device_count)) {
        // The count goes up only after the clone has worked, so a failure never leaves a counted
        // slot without its device.
        offer_destination& to = offer->destinations[offer->destination_count];
        if (const pj_status_t status = ko_jid_clone(ctx->pool, &to.device, device); status != PJ_SUCCESS)
            return status;
        offer->destination_count++;
    }
    return PJ_SUCCESS;
}

/// One description for each family of codecs that this side has.
pj_status_t add_videos(ko_call_ctx* ctx, ko_call_participant* self, offer_message* offer)
{
    refresh_capture_video_orientation(ctx);
    fill_platform_feature_masks(ctx);

    const uint32_t codecs = ctx->video.own_codecs;
    const std::pair<ko_video_codec_scheme, uint32_t> schemes[] = {
        {kVideoCodecSchemeH26X, KO_VIDEO_CODEC_H264 | KO_VIDEO_CODEC_H265},
        {kVideoCodecSchemeVPX, KO_VIDEO_CODEC_VP8 | KO_VIDEO_CODEC_VP9},
    };
    // A family with no codec of ours is left out, and so is all of H26X, H265 included, while
    // h264_allowed is off. Own codecs H265 and VP8 give two entries, H26X then VPX; with
    // h264_allowed off, VPX alone, at index 0.
    for (const auto& [scheme, members] : schemes) {
        if (!(codecs & members) || (scheme == kVideoCodecSchemeH26X && !ctx->media.h264_allowed))
            continue;
        signaling_video_info& video = offer->video[offer->video_count++];
        if (const pj_status_t status = fill_video_description(ctx, *self, &video); status != PJ_SUCCESS)
            return status;
        video.codec_scheme = scheme;
    }
    if (offer->video_count > 0) {
        set_vid_dec_capability_str(&self->device, offer->video[0].vid_dec);
        PJ_LOG(3, SENDER, "Setting vid dec capability string to %s", offer->video[0].vid_dec);
    }
    return PJ_SUCCESS;
}

/// Members of a group call get their key later, in messages of its own.
pj_status_t add_keys(const ko_call_ctx* ctx, offer_message* offer)
{
    if (offer->group_info.participant_count > 0)
        return PJ_SUCCESS;

    // The call's own key serves only when a single key is needed and it has the full size.
    // Otherwise each destination gets a generated key: three destinations take three calls, and an
    // empty list still takes one, for slot 0.
    if (ctx->key.length == KO_E2E_KEY_SIZE && offer->destination_count < 2) {
        std::memcpy(offer->destinations[0].e2e_key, ctx->key.key, KO_E2E_KEY_SIZE);
    } else {
        const size_t count = std::max<size_t>(offer->destination_count, 1);
        for (offer_destination& to : std::span(offer->destinations).first(count)) {
            const pj_status_t status = generate_raw_e2e_keys(to.e2e_key);
            if (status != PJ_SUCCESS) {
                PJ_LOG(1, SENDER, "handle_keys_on_send_offer: generate_raw_e2e_keys error %d", status);
                return status;
            }
        }
    }
    offer->e2e_key_length = KO_E2E_KEY_SIZE;
    offer->e2e_key_version = ctx->key.version;
    return PJ_SUCCESS;
}

/// How many stanzas the service makes of the offer.
int32_t count_copies(const offer_message& offer, bool is_single)
{
    if (is_single)
        return static_cast<int32_t>(offer.destination_count);
    // Users with 1, 2 and 3 devices add 0, 2 and 3, which makes 5. A single invitee with one
    // device also counts as 0 above, because the list is empty.
    size_t copies = 0;
    for (const group_participant_info& user :
         std::span(offer.group_info.participants).first(offer.group_info.participant_count))
        copies += user.device_count > 1 ? user.device_count : 0;
    return static_cast<int32_t>(copies);
}

// Expects a newly constructed message and at least one invitee. After a failure the message is
// half filled, and the caller wipes it.
pj_status_t fill_offer(ko_call_ctx* ctx, ko_call_participant* self, const char* invitee_text,
                       const ko_call_participant_jid* const* invitees, size_t count, ko_silence_reason silence_reason,
                       offer_message* offer)
{
    const bool is_single = count == 1;
    message_target_jid(ctx, kCallMessageOffer, offer, is_single ? invitee_text : ctx->group_call->call_id_text);
    offer->network_medium = get_network_medium_of_interface(ctx);
    if (ctx->video.is_enabled) {
        if (const pj_status_t status = add_videos(ctx, self, offer); status != PJ_SUCCESS)
            return status;
    }
    if (ctx->group.is_group_call) {
        // An offer to one invitee names that user as excluded and asks for connected members only;
        // an offer to several sets neither limit.
        call_get_group_info(ctx,
                            {.excluded_user = is_single ? invitee_text : nullptr,
                             .connected_only = is_single,
                             .with_capabilities = !ctx->group.is_created_on_server,
                             .with_decoders = true},
                            &offer->group_info);
    }
    if (is_single) {
        offer->uses_own_token = true;
        offer->privacy_token = invitees[0]->privacy_token;
    }

    offer->group_jid = ctx->identities.group;
    // Only a call with a scheduled id can carry silence_reason; otherwise the argument is ignored.
    if (ctx->identities.scheduled_call_id[0]) {
        pj_strncpy_status(offer->scheduled_id, sizeof offer->scheduled_id, ctx->identities.scheduled_call_id);
        if (ctx->app_settings.enable_silence_reason)
            offer->silence_reason = silence_reason;
    }

    if (is_single) {
        if (const pj_status_t status = add_destinations(ctx, *invitees[0], offer); status != PJ_SUCCESS) {
            PJ_LOG(1, SENDER, "make_and_send_offer: handle_destination_device_on_send_offer error %d", status);
            return status;
        }
    }
    // Adds to what earlier offers of this call have counted. It needs the destinations or group
    // info from above.
    ctx->signaling.offer_copies += count_copies(*offer, is_single);
    if (const pj_status_t status = add_keys(ctx, offer); status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "make_and_send_offer: handle_keys_on_send_offer error %d", status);
        return status;
    }
    offer->audio_rates = ctx->audio.rates;
    if (!ctx->group.is_group_call)
        offer->capability = fill_capability_field(*self, 1);
    return PJ_SUCCESS;
}

}  // namespace

// The stream mutex must be held. Several invitees share one message, which is kept by the
// participant of the first.
pj_status_t make_and_send_offer(ko_call_ctx* ctx, const ko_call_participant_jid* const* invitees, size_t count,
                                ko_silence_reason silence_reason)
{
    const ko_call_participant_jid* first = count > 0 ? invitees[0] : nullptr;
    const pj_str_t* invitee_text =
        first ? ko_jid_get_user_jid_text(first->device_count > 0 ? first->devices[0] : first->user) : nullptr;
    // An empty list of invitees ends here too, so first is not null below.
    if (!invitee_text) {
        PJ_LOG(1, SENDER, "make_and_send_offer: invalid peer participant jid");
        return PJ_EINVAL;
    }

    ko_system_context_stream_mutex_is_held();
    ko_call_participant* self = call_get_self(ctx);
    ko_call_participant* invitee = call_find_participant_in_call(ctx, first->user);
    if (!self || !invitee || !(ctx->is_caller || call_is_group(ctx)))
        return pj_invalid_arg(PJ_EBUG);

    // Some 80 KB: whoever is called next gets the same place.
    if (!invitee->offer_place)
        invitee->offer_place = static_cast<offer_message*>(pj_pool_alloc(ctx->pool, sizeof(offer_message)));
    if (!invitee->offer_place) {
        PJ_LOG(1, SENDER, "make_and_send_offer: allocation error");
        return PJ_ENOMEM;
    }
    auto* offer = new (invitee->offer_place) offer_message;
    pj_status_t status = fill_offer(ctx, self, invitee_text->ptr, invitees, count, silence_reason, offer);
    if (status != PJ_SUCCESS) {
        // Key generation can fail after some destinations already have theirs, and the storage
        // outlives this call.
        pj_wipe(offer, sizeof *offer);
        return status;
    }

    // It may be asked for again, with the same keys.
    invitee->sent_offer = offer;
    PJ_LOG(4, SENDER, "make_and_send_offer: sending offer (len: %zu):", sizeof *offer);
    status = ko_call_send_signaling_message(ctx, *offer);
    if (status == PJ_SUCCESS)
        on_offer_sent(ctx, invitee);
    return status;
}

void on_offer_sent(ko_call_ctx* ctx, ko_call_participant* invitee)
{
    ko_system_context_stream_mutex_is_held();
    invitee->offer_resend_time = {};
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        // Repeats keep the time of the first offer, while the count below still goes up.
        if (ctx->times.offer_sent.u64 == 0)
            ctx->times.offer_sent = pj_now();
        ctx->signaling.outstanding_offers++;
    }
    // The block above has let go of call_info_mutex by now, as the application may call the engine
    // when it hears this event.
    ko_call_send_event<KO_EVENT_CALL_OFFER_SENT>(ctx);
}
