/// Makes the messages that answer an offer or end a call.

#include <memory>

#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/early_bandwidth.h>

#include "records/message_records.h"
#include "records/video_codecs.h"
#include "signaling/message_fields.h"
#include "signaling/message_makers.h"
#include "stanzas/outgoing_stanza.h"
#include "state/call_log.h"
#include "state/call_summary.h"
#include "state/group_call.h"

namespace {

constexpr char SENDER[] = "ko_call_signaling";

/// The relay that was tried while the user made up his mind, and what it carries.
void add_relay_latency(ko_call_ctx* ctx, accept_message* accept)
{
    transport_relay_latency relay;
    if (get_measured_relay(&ctx->context, &relay))
        accept->relay_latency = {signaling_address_of(relay.address), relay.latency, relay.tx_bitrate,
                                 relay.rx_bitrate};
}

}  // namespace

// ---- preaccept and accept ----

pj_status_t make_and_send_preaccept_msg(ko_call_ctx* ctx)
{
    const ko_call_participant* self = call_get_self(ctx);
    const ko_call_participant* peer = call_find_participant(ctx, ctx->identities.peer_user);
    if (!self || !peer)
        return pj_invalid_arg(PJ_EBUG);

    preaccept_message preaccept;
    message_target_jid(ctx, kCallMessagePreaccept, &preaccept);
    preaccept.audio_rates = ctx->audio.rates;
    PJ_LOG(4, SENDER, "Sending preaccept, audio_caps: 0x%X", preaccept.audio_rates);
    if (ctx->video.is_enabled)
        fill_video_description(ctx, *self, &preaccept.video);
    preaccept.e2e_key_version = ctx->key.version;
    preaccept.capability = fill_capability_field(*self, capability_version_of(peer->device));
    PJ_LOG(4, SENDER, "Sending preaccept (voip_capability.version: %d):", preaccept.capability.version);

    const pj_status_t status = ko_call_send_signaling_message(ctx, preaccept);
    if (status == PJ_SUCCESS)
        return PJ_SUCCESS;
    PJ_LOG(1, SENDER, "Could not send preaccept, status: %d", status);
    return PJ_ESOCKETSTOP;
}

pj_status_t make_and_send_accept_msg(ko_call_ctx* ctx)
{
    ko_system_context_stream_mutex_is_held();
    const ko_call_participant* self = call_get_self(ctx);
    // A group talks on when the one who called has gone.
    if (!self || (!call_is_group(ctx) && !call_find_participant(ctx, ctx->identities.peer_user)))
        return pj_invalid_arg(PJ_EBUG);

    auto* accept = pj_pool_new<accept_message>(ctx->pool);
    if (!accept) {
        PJ_LOG(1, SENDER, "Accept allocation error");
        return PJ_ENOMEM;
    }
    message_target_jid(ctx, kCallMessageAccept, accept);
    accept->e2e_key_version = ctx->key.version;
    accept->audio_rates = ctx->audio.rates;
    accept->network_medium = get_network_medium_of_interface(ctx);
    get_local_candidates(ctx, &accept->candidates);
    if (ctx->peer.wants_test_bucket && ctx->voip_params->abtest_bucket[0]) {
        accept->metadata.is_present = true;
        pj_strncpy_status(accept->metadata.test_bucket, sizeof accept->metadata.test_bucket,
                          ctx->voip_params->abtest_bucket);
    }
    if (ctx->video.is_enabled) {
        refresh_capture_video_orientation(ctx);
        fill_video_description(ctx, *self, &accept->video);
        add_relay_latency(ctx, accept);
    }
    if (ctx->group.is_deferred_joinable)
        accept->capability = fill_capability_field(*self, capability_version_of(self->device));
    PJ_LOG(4, SENDER, "Sending accept (voip_capability.version: %d):", accept->capability.version);

    PJ_LOG(4, SENDER, "Sending accept, #candidates: %d, audio_caps: %d", accept->candidates.count, accept->audio_rates);
    const pj_status_t status = ko_call_send_signaling_message(ctx, *accept);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Could not send accept, status: %d", status);
    return status;
}

pj_status_t make_and_send_link_join(ko_call_ctx* ctx, uint8_t retry)
{
    const ko_call_participant* self = call_get_self(ctx);
    if (ctx->state != kCallStateLink || !self)
        return pj_invalid_arg(PJ_EBUG);

    link_join_message join;
    message_target_jid(ctx, kCallMessageLinkJoin, &join);
    join.retry = retry;
    pj_strncpy_status(join.link_token, sizeof join.link_token, ctx->link.token);
    join.media_type = ctx->link.is_video ? kMediaTypeVideo : kMediaTypeAudio;
    join.audio_rates = ctx->audio.rates;
    join.network_medium = get_network_medium_of_interface(ctx);
    if (ctx->video.is_enabled) {
        refresh_capture_video_orientation(ctx);
        fill_video_description(ctx, *self, &join.video);
    }
    join.capability = fill_capability_field(*self, capability_version_of(self->device));
    PJ_LOG(4, SENDER, "Sending link_join (voip_capability.version: %d):", join.capability.version);

    const pj_status_t status = ko_call_send_signaling_message(ctx, join);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "make_and_send_link_join failed: %d", status);
    return status;
}

// ---- terminate ----

pj_status_t make_and_send_terminate_for_end_reason(ko_call_ctx* ctx)
{
    const ko_call_setup_error_type error = ctx->outcome.setup_error;
    const char* reason = "";
    if (error == KO_SETUP_ERROR_RELAY_BIND_FAILED)
        reason = "relay_bind_failed";
    else if (error != KO_SETUP_ERROR_NONE)
        reason = ctx->state == kCallStateCallActive ? "" : "setup_failed";
    else if (ctx->is_caller && !ctx->signaling.is_accept_received && !ctx->signaling.is_reject_received)
        reason = "timeout";
    return make_and_send_terminate_msg(ctx, reason);
}

namespace {

/// Those whom this side called and who have not answered: they need not ring any longer.
void cancel_ringing_participants(ko_call_ctx* ctx)
{
    for (ko_call_participant* participant : ko_participants(ctx->group_call)) {
        if (!participant_is_ringing(participant) || !participant->info.is_invited_by_self)
            continue;
        if (ctx->group.is_group_call && !ctx->group.is_joinable) {
            make_and_send_peer_state_msg(ctx, participant->user_jid, kParticipantStateCancelOffer);
            participant->info.is_call_offer_cancelled = true;
            participant->info.state = kParticipantStateTerminated;
        }
        call_update_call_log_item(ctx, participant);
    }
}

/// The other one of a call between two. While this side calls others in, the service may still refuse them, and so
/// knows no group.
ko_call_participant* find_only_peer(const ko_call_ctx* ctx)
{
    if (!ctx->group.is_group_call)
        return call_get_peer_participant(ctx);
    const bool began_as_group = ctx->group_call->count_at_start > 2;
    return began_as_group || ctx->group.is_created_on_server ? nullptr
                                                             : call_find_participant(ctx, ctx->identities.peer_user);
}

}  // namespace

pj_status_t make_and_send_terminate_msg(ko_call_ctx* ctx, const char* reason, const ko_jid* except)
{
    const ko_stream_mutex_guard lock;
    terminate_message terminate;
    if (reason)
        pj_strncpy_status(terminate.reason, sizeof terminate.reason, reason);

    const auto info = std::make_unique<ko_call_info>();
    const bool is_known = ko_call_get_call_info_internal(info.get(), true) == PJ_SUCCESS;
    terminate.call_duration = is_known ? static_cast<int32_t>(info->call_duration) : -1;
    terminate.audio_duration = is_known ? static_cast<int32_t>(info->audio_duration) : -1;
    terminate.video_duration = is_known ? static_cast<int32_t>(info->video_duration) : -1;

    cancel_ringing_participants(ctx);
    const ko_call_participant* peer = find_only_peer(ctx);
    if (ctx->group.is_group_call) {
        message_target_jid(ctx, kCallMessageTerminate, &terminate, ctx->group_call->call_id_text);
        const pj_status_t status = ko_call_send_signaling_message(ctx, terminate);
        if (status != PJ_SUCCESS || !peer)
            return status;
    }

    message_destinations destinations;
    const char* target = nullptr;
    if (peer && peer->device_count > 0 && ctx->state != kCallStateCallActive && !ctx->signaling.is_reject_received) {
        destinations = devices_of(*peer, except);
        target = ko_jid_get_user_jid_text(peer->user_jid)->ptr;
    }
    message_target_jid(ctx, kCallMessageTerminate, &terminate, target);
    terminate.destinations = {destinations.count, destinations.devices};
    return ko_call_send_signaling_message(ctx, terminate);
}

pj_status_t make_and_send_answered_elsewhere_msg(ko_call_ctx* ctx, const ko_jid* device)
{
    terminate_message terminate;
    message_target_jid(ctx, kCallMessageTerminate, &terminate, ko_jid_get_user_jid_text(device)->ptr);
    pj_strncpy_status(terminate.reason, sizeof terminate.reason, "accepted_elsewhere");
    return ko_call_send_signaling_message(ctx, terminate);
}
