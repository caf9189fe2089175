/// Calls that come in.

#include <algorithm>

#include <ko/call_events.h>
#include <ko/pool_holder.h>
#include <ko/voip_params.h>
#include <ko/voip_settings.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjlib-util/wipe.h>
#include <pjmedia/call_network.h>
#include <pjmedia/early_bandwidth.h>
#include <pjmedia/history_hints.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_context.h>
#include <pjmedia/media_pipeline.h>

#include "records/message_records.h"
#include "records/participant_devices.h"
#include "records/video_codecs.h"
#include "signaling/app_events.h"
#include "signaling/call_accept.h"
#include "signaling/call_end.h"
#include "signaling/call_setup.h"
#include "signaling/message_handlers.h"
#include "signaling/message_makers.h"
#include "signaling/reject_maker.h"
#include "signaling/relays.h"
#include "signaling/transport_setup.h"
#include "state/audio_video_switch.h"
#include "state/call_media.h"
#include "state/call_state.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/group_info.h"
#include "state/message_buffer.h"
#include "state/own_side.h"
#include "state/participant_keys.h"
#include "state/pending_call.h"
#include "state/timer_entries.h"

namespace {

constexpr char SENDER[] = "ko_call_signaling";

// An offer between two carries no participant list. The whole handling of offers splits on this
// test.
bool is_group_offer(const offer_message& offer)
{
    return offer.group_info.participant_count > 0;
}

// A deferred offer may come without video entries, so the media type of the group decides for it.
// For an ordinary offer only the entries count.
bool has_video(const offer_message& offer)
{
    return offer.video_count > 0 || (offer.is_deferred_joinable && offer.group_info.media_type == kMediaTypeVideo);
}

// ---- taking an offer over ----

/// The call keeps a copy, and names its peer by it. Under the call-info mutex.
pj_status_t keep_offer(ko_call_ctx* ctx, const offer_message& offer)
{
    // The copy comes from the call's pool, so it lasts as long as the call. The peer's jids below
    // point into this copy and not into the message that is being handled.
    auto* copy = static_cast<offer_message*>(call_info_clone(ctx->pool, &offer, sizeof offer));
    if (!copy)
        return PJ_ENOMEM;
    // The earlier offer held key material, so it is wiped before the pointer to it is lost. This
    // waits until the new copy exists: when memory runs out, the call still has its former offer.
    if (offer_message* before = ctx->signaling.received_offer)
        pj_wipe(before, sizeof *before);
    ctx->signaling.received_offer = copy;

    ko_call_identities& who = ctx->identities;
    std::ranges::copy(copy->target_jid_text, who.peer_jid_text);
    std::ranges::copy(copy->target_jid_text, who.peer_device_jid_text);
    who.peer_user = who.initial_peer_user = copy->target_user_jid;
    ctx->group.is_deferred_joinable = copy->is_deferred_joinable;
    return PJ_SUCCESS;
}

pj_status_t set_identities(ko_call_ctx* ctx, const offer_message& offer)
{
    // One lock covers the whole change, so that other threads do not see the new peer together
    // with the old creator. keep_offer relies on it being held.
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    if (const pj_status_t status = keep_offer(ctx, offer))
        return status;
    const offer_message& kept = *ctx->signaling.received_offer;
    ko_call_identities& who = ctx->identities;
    // If the offer names no creator, the device that sent it is taken as one; handle_offer has
    // made sure that there is such a device.
    who.creator_device = kept.call_creator ? kept.call_creator : kept.target_device_jid;
    if (const pj_status_t status = ko_jid_user_from_device(ctx->pool, &who.creator_user, who.creator_device))
        return status;
    who.group = kept.group_jid;
    if (ctx->app_settings.enable_scheduled_id)
        std::ranges::copy(kept.scheduled_id, who.scheduled_call_id);
    ctx->peer.device_class = kept.device_class;
    ctx->signaling.fieldstat = kept.fieldstat;
    // switch_to_call_of_peer stores the id before it hands the offer over. A match means that this
    // user was calling the same peer and is to be connected without ringing.
    ctx->is_switched = std::string_view(kept.call_id) == ko_call_engine().switched_call_id;
    return PJ_SUCCESS;
}

// The identities come first, because later steps refer to the kept offer and the peer. A failure
// in here ends the call without a reject message to the caller.
pj_status_t begin_call(ko_call_ctx* ctx, const offer_message& offer)
{
    if (const pj_status_t status = set_identities(ctx, offer))
        return status;
    set_call_video_enabled(ctx, has_video(offer));
    ctx->video.was_enabled_at_start = has_video(offer);
    set_call_joinable(ctx, offer.is_joinable, false, &offer.group_info);
    PJ_LOG(3, SENDER, "client_options from offer, self_bad_asn: %d, user_rating_interval: %d, upload_fieldstat: %d",
           offer.fieldstat.self_bad_asn, offer.fieldstat.user_rating_interval, offer.fieldstat.upload_fieldstat);
    return create_p2p_transport(ctx);
}

// ---- what the offer says ----

struct offer_outcome {
    pj_status_t status = PJ_SUCCESS;
    const char* reject_reason = nullptr;  ///< may be empty; none: the caller is not told
};

// It logs the failure and builds the outcome in one step. The default reason is empty but not
// null, so the caller does get a reject; who wants silence must return an outcome with a null
// reason instead.
offer_outcome refused(const char* what, pj_status_t status, const char* reason = "")
{
    PJ_LOG(1, SENDER, "process_offer: %s, error %d", what, status);
    return {status, reason};
}

pj_status_t take_participants(ko_call_ctx* ctx, const offer_message& offer)
{
    // More than two means that the list holds others besides the caller and this user. A list of
    // exactly two with video and relays does not measure first.
    const bool measures_relays_first =
        offer.group_info.participant_count > 2 && ctx->video.is_enabled && offer.relay_info.relays.count > 0;
    if (measures_relays_first)
        PJ_LOG(3, SENDER, "Enable one side int bwe for group call");
    set_measures_relay_first(&ctx->context, measures_relays_first);
    return call_update_participants(ctx, offer.group_info, kCallMessageOffer, offer.voip_params,
                                    measures_relays_first ? &offer.relay_info : nullptr);
}

/// None when the caller or this user does not take part.
ko_call_participant* take_peer(ko_call_ctx* ctx, const offer_message& offer)
{
    // The link token is kept only when heartbeats are configured; otherwise the call goes on as if
    // it had none.
    if (ctx->app_settings.heartbeat_interval_sec > 0 && offer.group_info.link_token[0]) {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        std::ranges::copy(offer.group_info.link_token, ctx->link.token);
    }
    // This works only after take_participants has filled the list, because the peer is looked for
    // among the participants.
    ko_call_participant* peer = call_find_participant(ctx, offer.target_user_jid);
    if (!peer || !call_get_self(ctx))
        return nullptr;
    ctx->peer.platform = peer->device.platform = offer.peer_platform;
    std::ranges::copy(offer.peer_app_version, ctx->peer.app_version);
    return peer;
}

pj_status_t take_voip_settings(ko_call_ctx* ctx, const offer_message& offer)
{
    // The settings go by the video that the offer really contains, not by has_video, which also
    // counts the media type of a deferred group call.
    const bool video = offer.video_count > 0;
    const pj_status_t status = store_raw_voip_params_for_role(ctx->voip_settings, video, offer.voip_params, false);
    return status == PJ_SUCCESS ? apply_voip_settings(ctx, video, true) : status;
}

pj_status_t choose_video_codecs(ko_call_ctx* ctx, const offer_message& offer)
{
    // An offer without video entries switches the video off, and there are no codecs to agree on.
    if (offer.video_count == 0) {
        set_call_video_enabled(ctx, false);
        return PJ_SUCCESS;
    }
    fill_platform_feature_masks(ctx);
    return update_video_info(ctx);
}

// The participants must be known before this point, since the history is set up from their
// description. It is in place when the relays are set up and the binds start.
pj_status_t prepare_network(ko_call_ctx* ctx, const offer_message& offer)
{
    init_voip_history(&ctx->context, describe_participants(ctx));
    maybe_enable_webrtc_compatibility_markers(ctx);
    return setup_relays_and_start_binds(ctx, offer.relay_info);
}

// These steps need a single peer, so group offers don't come here. Each failure decides what the
// caller is told: a named reason, an empty one, or nothing at all.
offer_outcome process_offer_of_one(ko_call_ctx* ctx, const offer_message& offer, ko_call_participant* peer)
{
    call_update_participant_device_capabilities(false, &peer->device, offer.capability);
    update_pid_for_device_info(&peer->device, offer.relay_info.peer_pid);
    // process_offer skips the storing of keys when there is none, and the missing key is refused
    // here with its own reason.
    if (offer.e2e_key_length == 0) {
        PJ_LOG(1, SENDER, "process_offer: No raw e2e in offer");
        return {PJ_EIGNORED, "no-raw-e2e"};
    }
    // Only the rates that both sides support remain. If this side has the bits 0110 and the offer
    // 0011, 0010 is left; with 1100 and 0011 nothing is left, and the call is refused.
    ctx->audio.rates &= offer.audio_rates;
    if (ctx->audio.rates == 0)
        return {PJ_EBUG, "unsupported-audio-caps"};

    set_remote_candidates(ctx, offer.candidates);
    note_peer_network(&ctx->context, offer.target_jid_text, offer.network_medium);
    PJ_LOG(4, SENDER, "Received offer, #candidates: %d, audio_caps: %d", offer.candidates.count, offer.audio_rates);

    // The settings must be applied before the codecs are chosen and before the SFU parameter is
    // read below, because they may change both.
    if (const pj_status_t status = take_voip_settings(ctx, offer))
        return {status, ""};
    if (const pj_status_t status = choose_video_codecs(ctx, offer)) {
        PJ_LOG(1, SENDER, "process_offer: update_video_info failed");
        // With a null reason the call ends without a reject message, unlike the failures handled
        // by refused.
        return {status, nullptr};
    }
    if (const pj_status_t status = set_transport_p2p_keys(ctx))
        return refused("set_transport_p2p_keys failed", status);
    if (ctx->voip_params->media.sfu.enable_trov_sfu) {
        if (const pj_status_t status = ko_media_pipeline_init_sfu(&ctx->context))
            return refused("initialize sfu components failed", status);
    }
    if (const pj_status_t status = prepare_network(ctx, offer))
        return refused("handle_relay_info failed", status);

    ctx->peer.wants_test_bucket = offer.metadata.is_present;
    participant_set_test_bucket(peer, offer.metadata.test_bucket);
    create_or_update_ts_logger(ctx, offer.relay_info.ts_log, false, true);
    return {};
}

// Steps common to all offers come first: codecs, participants, keys, peer. A group offer is
// finished after that, while an offer between two goes on with process_offer_of_one.
offer_outcome process_offer(ko_call_ctx* ctx, const offer_message& offer)
{
    ctx->group.is_invitee = is_group_offer(offer);
    if (ctx->video.is_enabled) {
        if (const pj_status_t status = init_video_codecs())
            return refused("failed to init_video_codecs", status, "failed-init-video-codecs");
    }
    if (const pj_status_t status = take_participants(ctx, offer))
        return refused("failed to call_update_participants", status);
    // The key is stored after the participants are in the list, since it belongs to one of them.
    // An offer received here has its key in the first destination.
    if (!is_group_offer(offer) && offer.e2e_key_length > 0) {
        if (const pj_status_t status = call_update_participant_keys(ctx, offer.destinations[0].e2e_key,
                                                                    offer.e2e_key_length, offer.e2e_key_version))
            return refused("failed to call_update_participant_keys", status);
    }
    ko_call_participant* peer = take_peer(ctx, offer);
    if (!peer)
        return {pj_invalid_arg(PJ_EBUG), nullptr};
    if (!is_group_offer(offer))
        return process_offer_of_one(ctx, offer, peer);

    // The transaction of the offer is kept apart from the group's running one, which moves on with
    // later updates.
    ctx->group_call->offer_transaction_id = offer.group_info.transaction_id;
    if (ctx->video.is_enabled)
        group_codec_nego_log(ctx);
    return {};
}

// ---- ringing ----

void enter_received_state(ko_call_ctx* ctx, const offer_message& offer)
{
    // The state is entered without an event, because the call is accepted right after and the
    // application is told of the switch instead.
    if (ctx->is_switched) {
        change_call_state_no_event(ctx, kCallStateReceivedCall);
    } else if (offer.is_deferred_joinable) {
        // The application may end the call when it hears of the new state, and then no lobby timer
        // may be started for it.
        const ko_call_watch call(ctx);
        ctx->group.is_rejoin = true;
        change_call_state(ctx, kCallStateRejoining);
        if (!call.is_over())
            schedule_lobby_timer(ctx);
    } else {
        change_call_state(ctx, kCallStateReceivedCall);
    }
}

pj_status_t answer_offer(ko_call_ctx* ctx, const offer_message& offer)
{
    // enter_received_state can call the application, so the call is checked before any message
    // goes out for it.
    const ko_call_watch call(ctx);
    enter_received_state(ctx, offer);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;  // the application ended it when it was told
    const std::string_view peer = ko_jid_get_redacted(offer.target_user_jid);
    const std::string_view creator = ko_jid_get_redacted(ctx->identities.creator_device);
    PJ_LOG(4, SENDER,
           "Incoming call offer, call_id: %s, peer_jid: %.*s (has_video_in_offer: %d, has_video: %d), creator_jid: "
           "%.*s, peer_platform: %d, is_linked_group_call %d, is_scheduled_call: %d",
           offer.call_id, static_cast<int>(peer.size()), peer.data(), offer.video_count > 0, ctx->video.is_enabled,
           static_cast<int>(creator.size()), creator.data(), offer.peer_platform, ctx->identities.group != nullptr,
           ctx->identities.scheduled_call_id[0] != '\0');
    // Who enters a lobby announces that, and does not signal a ringing phone to the caller.
    return offer.is_deferred_joinable ? make_and_send_lobby_msg(ctx) : make_and_send_preaccept_msg(ctx);
}

void finish_offer(ko_call_ctx* ctx)
{
    {
        // The lock is released before the event below, and covers just the time stamp and the
        // reading of it.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->times.offer_handled = pj_now();
        PJ_LOG(4, SENDER, "handle_offer: handle incoming call offer takes %u ms",
               pj_elapsed_msec(&ctx->times.call_start, &ctx->times.offer_handled));
    }
    // The network medium is set from the global media context before the application hears of the
    // offer, so a quick accept finds it in place.
    set_network_medium(ctx, ko_global_media_context_get().network_medium, ko_global_media_context_get().mtu, false);
    if (!ctx->is_switched)  // that one is answered at once, and nobody is to be called
        ko_call_send_event<KO_EVENT_CALL_OFFER_RECEIVED>(ctx);
}

offer_outcome take_offer(ko_call_ctx* ctx, const offer_message& offer)
{
    // The outcome holds a status and no reason here, so the call ends without a word to the
    // caller. The same goes for a failure of answer_offer.
    if (const pj_status_t status = begin_call(ctx, offer))
        return {status};
    // From here on the kept copy is used, as the pointers held by the call refer to that one.
    const offer_message& kept = *ctx->signaling.received_offer;
    const offer_outcome outcome = process_offer(ctx, kept);
    return outcome.status == PJ_SUCCESS ? offer_outcome{answer_offer(ctx, kept)} : outcome;
}

/// Ends the call that could not begin.
void give_up(ko_call_ctx* ctx, const char* reject_reason)
{
    // The end of a call is told only when there was one.
    if (ctx->state == kCallStateNone)
        change_call_state_no_event(ctx, kCallStateReceivedCall);
    // Null and the empty string differ here: null ends the call silently, while an empty reason
    // still sends a reject.
    if (reject_reason)
        reject_and_end_current_call(ctx, reject_reason);
    else
        end_current_call(ctx);
}

}  // namespace

pj_status_t handle_offer(ko_call_ctx* ctx, const offer_message& offer)
{
    PJ_LOG(3, SENDER,
           "Handle MESSAGE Offer call_id: %s (joinable: %s, has_video: %d, peer_platform: %d) with relay information "
           "(num_relays %d, transaction_id %d)",
           offer.call_id, offer.is_joinable ? "true" : "false", has_video(offer), offer.peer_platform,
           offer.relay_info.relays.count, offer.relay_info.transaction_id);
    if (!offer.target_user_jid || !offer.target_device_jid)
        return pj_invalid_arg();
    // This is checked before init_call_ctx, so there is no call to end yet. A reject is sent and
    // nothing else is left behind.
    if (offer.group_info.participant_count > KO_MAX_SHOWN_PARTICIPANTS) {
        PJ_LOG(1, SENDER, "handle_offer: group call size exceeds maximum, rejecting call");
        make_and_send_reject_msg(ctx, "group_size_exceed", reject_target_of(offer));
        return PJ_EINVAL;
    }

    // The alternative identity is used only between two, when the caller shows himself by a LID.
    const bool use_alternative_identity = !is_group_offer(offer) && ko_jid_is_lid(offer.target_user_jid);
    if (const pj_status_t status = init_call_ctx(ctx, offer.call_id, use_alternative_identity)) {
        end_current_call(ctx);
        return status;
    }
    // The watch begins after init_call_ctx, so it follows the new call. An end from within the
    // steps below is seen, and give_up is not run for a call that is already over.
    const ko_call_watch call(ctx);
    const offer_outcome outcome = take_offer(ctx, offer);
    if (outcome.status != PJ_SUCCESS) {
        if (!call.is_over())
            give_up(ctx, outcome.reject_reason);
        return outcome.status;
    }
    finish_offer(ctx);
    // Messages for this call may have come before its offer. They are handled last, when the
    // participants, keys and transport exist, and only if the application has not ended the call
    // in the event before.
    if (!call.is_over() && message_buffer_is_enabled(ko_call_engine().message_buffer))
        message_buffer_process_buffered_messages(ko_call_engine().message_buffer, ctx, offer.call_id,
                                                 ko_call_engine().message_handler);
    return PJ_SUCCESS;
}

// ---- offers during a call ----

namespace {

/// The own call may end for this one.
bool can_replace_call(const offer_message& offer)
{
    // The timeout is in seconds and the elapsed time in milliseconds. With a timeout of 45, an
    // offer 44999 ms old still counts and one of 45000 ms does not. The factor is widened to 64
    // bits first, so that a large timeout does not overflow.
    return offer.elapsed_msec < uint64_t{offer.voip_params->caller_timeout} * 1000 && can_sender_begin_call(offer);
}

/// Both sides call each other at the same moment.
bool is_mutual_call(const ko_call_ctx* ctx, const offer_message& offer)
{
    return call_find_participant(ctx, offer.target_user_jid) && !call_is_group(ctx) && !is_group_offer(offer) &&
           (ctx->state == kCallStateCalling || ctx->state == kCallStatePreacceptReceived);
}

/// Of two such calls the one with the lower id goes on, on both sides.
bool takes_place_of_own_call(const ko_call_ctx* ctx, const offer_message& offer)
{
    // Ids are compared as text. If this side calls with "B2" and the offer has "A1", this side
    // switches; the peer sees "B2" against its own "A1" and stays. Exactly one side gives way,
    // provided both want the same media.
    return is_mutual_call(ctx, offer) && ctx->video.is_enabled == (offer.video_count > 0) &&
           std::string_view(offer.call_id) < ctx->identities.call_id && can_replace_call(offer);
}

/// The group's call that this user was about to begin has been begun by somebody else.
bool is_call_of_own_group(const ko_call_ctx* ctx, const offer_message& offer)
{
    // Only the state before calling counts. Once the own offer is under way, the offer is treated
    // like one from anybody else.
    return ctx->identities.group && offer.group_jid && ko_jid_equal(ctx->identities.group, offer.group_jid) &&
           ctx->state == kCallStatePreCalling && can_replace_call(offer);
}

// Both ids are copied by value. The event is needed after the old call has ended, when the context
// no longer holds the old id.
ko_call_switch_event switch_event(const ko_call_ctx* ctx, const offer_message& offer)
{
    ko_call_switch_event event;
    std::ranges::copy(ctx->identities.call_id, event.old_call_id);
    std::ranges::copy(offer.call_id, event.new_call_id);
    return event;
}

void log_switch(const char* what, const ko_call_switch_event& event)
{
    PJ_LOG(3, SENDER, "%s, new_call_id: %s, old call id: %s", what, event.new_call_id, event.old_call_id);
}

pj_status_t switch_to_call_of_peer(ko_call_ctx* ctx, const offer_message& offer)
{
    const ko_call_switch_event event = switch_event(ctx, offer);
    log_switch("end current call and switch to the new call", event);
    // Whoever muted himself or turned the camera off isn't heard or seen in the other call either.
    const ko_call_participant_info own = call_get_self(ctx)->info;
    make_and_send_terminate_msg(ctx, "");  // the peer may have ended its own call meanwhile, and ring for this one
    // The terminate message went out in the line before, so this end is a silent one; otherwise
    // the peer would be told twice.
    end_call_no_msg(ctx, kEndForOtherCall);

    // The id marks the call for set_identities, which then sets is_switched. It must be stored
    // before handle_offer, and it is cleared below on success and failure alike, so that a later
    // offer does not match it.
    char(&switched_call_id)[KO_CALL_ID_SIZE] = ko_call_engine().switched_call_id;
    std::ranges::copy(offer.call_id, switched_call_id);
    pj_status_t status = handle_offer(ctx, offer);
    // handle_offer can return success although the application or a buffered message has moved the
    // call on, so the state is checked before accepting.
    if (status == PJ_SUCCESS && ctx->state == kCallStateReceivedCall) {
        // This participant belongs to the new call, so it is looked up again. The mute is carried
        // over before accept_call, so the peer does not hear this user in between.
        call_get_self(ctx)->info.is_muted = own.is_muted;
        status = accept_call(ctx, own.video_state);
        if (status == PJ_SUCCESS)
            ko_call_send_event<KO_EVENT_AUTO_SWITCHED_TO_NEW_CALL>(ctx, &event);
    }
    std::ranges::fill(switched_call_id, '\0');
    return status;
}

pj_status_t join_call_of_own_group(ko_call_ctx* ctx, const offer_message& offer)
{
    const ko_call_switch_event event = switch_event(ctx, offer);
    log_switch("handle_call_offer_in_active_call: received same linked group call offer in precalling lobby", event);
    // The offer is const and has to be changed, so a copy is made. It gets a pool of its own
    // because ending the old call releases what belongs to that one; the extra 256 bytes leave
    // room for the pool's own data.
    const ko_pool_holder pool(ko_call_engine().pool_factory, "deferred_offer", sizeof offer + 256, 256);
    auto* deferred = pool.get() ? pj_pool_new<offer_message>(pool.get(), offer) : nullptr;
    if (!deferred)
        return PJ_ENOMEM;
    // This sends handle_offer down the lobby path: the call is entered as rejoining and a lobby
    // message goes out, instead of ringing for a user who already has the group's call open.
    deferred->is_deferred_joinable = true;
    // No offer had been sent in this state, so there is nobody to tell about the end.
    end_call_no_msg(ctx, kEndForOtherCall);
    ko_call_send_event<KO_EVENT_AUTO_SWITCHED_TO_NEW_CALL>(ctx, &event);
    // The application may have begun another call when it was told.
    const pj_status_t status =
        ctx->state == kCallStateNone ? handle_offer(ctx, *deferred) : handle_call_offer_in_active_call(ctx, offer);
    // The copy contains the keys of the offer, so it is wiped before the holder gives the memory
    // back.
    pj_wipe(deferred, sizeof *deferred);
    return status;
}

}  // namespace

// The checks go from the special to the general: a mutual call that takes the place of the own
// one, a call of the same group, a second call that can wait, and at last the busy reject. A
// mutual call that loses the comparison of ids passes the first check and is settled further down.
pj_status_t handle_call_offer_in_active_call(ko_call_ctx* ctx, const offer_message& offer)
{
    if (takes_place_of_own_call(ctx, offer))
        return switch_to_call_of_peer(ctx, offer);
    if (is_call_of_own_group(ctx, offer))
        return join_call_of_own_group(ctx, offer);
    // The size goes along with the pointer, because the pending call handles messages of different
    // types through one function.
    if (pending_call_should_handle(ctx, offer))
        return handle_pending_call_message(ctx, &offer, sizeof offer);
    if (is_mutual_call(ctx, offer))
        message_buffer_settle_call(ko_call_engine().message_buffer, offer.call_id);  // the own call reaches the peer
    if (make_and_send_reject_msg(ctx, "busy", reject_target_of(offer)) == PJ_SUCCESS)
        ko_call_send_event<KO_EVENT_PENDING_CALL_AUTO_REJECTED>(ctx, offer.call_id);
    // This is returned whether or not the reject could be sent; a failed send only means that the
    // application gets no event about it.
    return KO_ECALL_ALREADY_STARTED;
}

// The call exists already and waits in the lobby, so there is no new setup: the offer replaces the
// kept one, newer participants are taken over, and the call starts to ring.
pj_status_t handle_call_offer_in_lobby(ko_call_ctx* ctx, const offer_message& offer)
{
    if (!offer.target_user_jid)
        return pj_invalid_arg();
    {
        // keep_offer needs the mutex, and the block ends before the calls below, which can reach
        // the application.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        if (const pj_status_t status = keep_offer(ctx, offer))
            return status;
    }
    set_call_joinable(ctx, ctx->group.is_joinable || offer.is_joinable, false, &offer.group_info);
    // Only a newer list is applied. With the group at transaction 4, an offer with 4 leaves the
    // participants alone and one with 5 updates them; the ringing follows in both cases.
    if (ctx->group_call->transaction_id < offer.group_info.transaction_id) {
        const pj_status_t status =
            call_update_participants(ctx, offer.group_info, kCallMessageOffer, offer.voip_params, nullptr);
        if (status != PJ_SUCCESS) {
            PJ_LOG(1, SENDER, "handle_call_offer_in_lobby: failed to call_update_participants, error %d", status);
            return status;
        }
    }
    // The change of state is told to the application, which may end the call at once; no preaccept
    // may go out then.
    const ko_call_watch call(ctx);
    change_call_state(ctx, kCallStateReceivedCall);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    // A failure is logged and returned, and the call stays in the received state; ending it is
    // left to the caller of this function.
    const pj_status_t status = make_and_send_preaccept_msg(ctx);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "handle_call_offer_in_lobby: failed to make_and_send_preaccept, error %d", status);
    return status;
}
