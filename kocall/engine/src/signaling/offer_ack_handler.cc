/// The service has taken an offer: it names the relays, and the devices that the offer did not reach. The caller's
/// sound and tones begin here.

#include <algorithm>
#include <span>

#include <ko/ids.h>
#include <ko/pool_holder.h>
#include <ko/voip_params.h>
#include <ko/voip_settings.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/early_bandwidth.h>
#include <pjmedia/history_hints.h>
#include <pjmedia/media_pipeline.h>
#include <pjmedia/sound_device.h>
#include <pjmedia/tone_playback.h>

#include "signaling/app_events.h"
#include "signaling/call_setup.h"
#include "signaling/message_handlers.h"
#include "signaling/relays.h"
#include "state/call_media.h"
#include "state/call_outcome.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/group_info.h"
#include "state/message_buffer.h"

namespace {

constexpr char SENDER[] = "ko_call_signaling";
constexpr uint32_t SOME_REFUSED = 207;  ///< as the error of an offer that reached others

// This lets a callee take acknowledgements for people he called in himself, and tells a refusal
// whether there are invitations to take back.
bool has_invited_others(const ko_call_ctx* ctx)
{
    return ctx->group_call->invitee_count > 0 || ctx->group_call->reinvitation_count > 0;
}

// ---- devices that the offer did not reach ----

/// Somebody's desktop may ring while his phone is off.
bool is_out_of_reach(const ko_call_participant& participant, const offer_ack_message& ack)
{
    const std::span devices(participant.devices, participant.device_count);
    // Device by device is looked at only for a partly refused offer with a known device list;
    // otherwise the user himself must be named. The empty list has to be sorted out here, because
    // all_of is true for an empty range and would declare him out of reach.
    if (ack.error_code != SOME_REFUSED || devices.empty())
        return jid_list_contains(ack.errors, participant.user_jid);
    // One device that isn't named is enough to keep the invitation. With a phone and a desktop and
    // only the phone among the errors, the user still counts as reached.
    return std::ranges::all_of(
        devices, [&](const ko_jid* jid) { return jid_list_contains(ack.errors, jid); }, &device_info::jid);
}

/// They can get another offer.
void reset_invitations(ko_call_ctx* ctx, const offer_ack_message& ack, call_group_info* group)
{
    // When a member of the call is himself among the errors, the refusal is taken to be about the
    // whole offer, and each open invitation of this side is reset.
    const bool concerns_all = jid_list_contains_call_member(ctx, ack.errors);
    for (group_participant_info& entry : std::span(group->participants).first(group->participant_count)) {
        // The entries were filled from this same call by call_get_group_info in
        // change_invitations, so each one is looked up among the call's own participants.
        ko_call_participant* participant = call_find_participant(ctx, entry.jid);
        ko_call_participant_info& info = participant->info;
        // Only those whom this side called and who are still being called are touched. Whoever has
        // moved to another state meanwhile keeps it, even if the errors name him.
        if (!info.is_invited_by_self || info.state != kParticipantStateOutgoing ||
            !(concerns_all || is_out_of_reach(*participant, ack)))
            continue;
        // Somebody who was rung again goes back to being invited and stays in the list, while
        // somebody newly added becomes invalid. The two cases are counted apart, as are the
        // invitations themselves.
        if (info.is_rering_pending) {
            info.is_rering_pending = false;
            entry.state = kParticipantStateInvited;
            ctx->group_call->refused_reinvitation_count++;
        } else {
            entry.state = kParticipantStateInvalid;
            ctx->group_call->refused_invitee_count++;
        }
        PJ_LOG(4, SENDER, "handle_offer_nack: reset group call invite state for %s %s",
               entry.state == kParticipantStateInvited ? "reringing" : "adding", participant->log_text);
    }
}

/// Of those whom this side has called. KO_ECALL_NOT_ACTIVE when nobody is left, and the call ended.
template <class Change>
pj_status_t change_invitations(ko_call_ctx* ctx, Change change)
{
    // The group info is too much of a passing thing for the call's own pool. It lives in a pool
    // that the holder releases on each way out, so nothing may keep a pointer into it.
    const ko_pool_holder pool(ko_call_engine().pool_factory, "voip_signaling_handle_offer_nack", 256, 256);
    auto* group = pool.get() ? pj_pool_new<call_group_info>(pool.get()) : nullptr;
    if (!group) {
        PJ_LOG(1, SENDER, "handle_offer_nack: cannot allocate pool for xmpp_group_info");
        return PJ_ENOMEM;
    }
    const ko_call_watch call(ctx);
    // The change works on a snapshot of the present participants, and call_update_participants
    // then applies it like a list from the service. Participant states are therefore changed
    // through one path.
    call_get_group_info(ctx, {}, group);
    change(group);
    const pj_status_t status = call_update_participants(ctx, *group, kCallMessageOfferNack, nullptr, nullptr);
    // If the update ended the call, there is no group left to tell about. The watch is asked once
    // more afterwards, because the application may end the call while it handles this event.
    if (status != KO_ECALL_NOT_ACTIVE)
        ko_call_send_event<KO_EVENT_GROUP_INFO_CHANGED>(ctx);
    return call.is_over() ? KO_ECALL_NOT_ACTIVE : status;
}

/// KO_ECALL_NOT_ACTIVE when nobody is left, and the call ended.
pj_status_t handle_offer_nack(ko_call_ctx* ctx, const offer_ack_message& ack)
{
    constexpr uint32_t FINAL_CODES[] = {304, 400};  ///< of a group that the service knows

    const offer_ack_error_list& errors = ack.errors;
    // The count comes from the message and sets the length of the spans below, so it must not
    // exceed the array.
    if (errors.count == 0 || errors.count > std::size(errors.entries))
        return pj_invalid_arg(PJ_EIGNORED);
    PJ_LOG(3, SENDER, "handle_offer_nack: call offer to %s is nacked by server. NACKed participants are",
           ko_jid_short_for_log(ack.target_jid_text));
    for (const offer_ack_error_entry& entry : std::span(errors.entries).first(errors.count))
        PJ_LOG(3, SENDER, "Error jid: %s, error code: %u", ko_jid_short_for_log(entry.raw_jid), entry.code);

    const ko_call_participant* self = call_get_self(ctx);
    if (!self)
        return pj_invalid_arg(PJ_EBUG);
    // The call itself is refused only with its first offer: the others go to single users whom this side calls in.
    const ko_call_participant* invitee = call_find_participant(ctx, ack.target_user_jid);
    // An invitee of this side is a person added to the call; a refusal that concerns him must not
    // be noted as the refusal of the call.
    const bool is_invitation = invitee && invitee->info.is_invited_by_self;
    // Three things must hold: the call is still being created, there is an error code, and the
    // target is nobody whom this side invited. A refusal for a third person called in later
    // therefore leaves the outcome alone.
    if (self->info.state == kParticipantStateCreating && ack.error_code != 0 && !is_invitation) {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->outcome.offer_nack_code = ack.error_code;
    }
    const ko_call_watch call(ctx);
    ko_call_send_event<KO_EVENT_CALL_OFFER_NACK_RECEIVED>(ctx, &errors);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    // Such a code about a group created on the server leaves the invitations as they are.
    const bool is_final = ctx->group.is_created_on_server && std::ranges::count(FINAL_CODES, ack.error_code) > 0;
    if (!has_invited_others(ctx) || is_final)
        return PJ_SUCCESS;

    // The status matters to take_acknowledgement: anything but success stops the handling of the
    // acknowledgement there.
    return change_invitations(ctx, [&](call_group_info* group) { reset_invitations(ctx, ack, group); });
}

// ---- the participants ----

void note_acknowledgement(ko_call_ctx* ctx)
{
    {
        // The lock covers the outcome and the counter, and is released before the event, so the
        // application is not called while the mutex is held.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        // Only the result that says no acknowledgement came is replaced; a result that was set for
        // another reason stays.
        if (ctx->outcome.result == kCallResultCallOfferAckNotReceived)
            set_call_result(ctx, kCallResultMissedNoReceipt);
        // Each acknowledgement uses up one sent offer. handle_offer_ack relies on this count to
        // tell duplicates.
        ctx->signaling.outstanding_offers--;
    }
    ko_call_send_event<KO_EVENT_CALL_OFFER_ACK_RECEIVED>(ctx);
}

/// Whom the service knew as called then, and no longer names: until now this side took it for not knowing yet. Who has
/// been called again since is not meant.
bool has_turned_invitation_down(const ko_call_participant& participant, const call_group_info& then)
{
    const auto entries = std::span(then.participants).first(then.participant_count);
    // Suppose the call is at transaction 8, the late acknowledgement carries 6 and he was invited
    // after 5. Then 6 > 5, the old list names him, and he is still outgoing here, so he has turned
    // the call down. If he was called again after 7, 6 > 7 fails and the new invitation stays.
    return participant.info.is_invited_by_self && participant.info.state == kParticipantStateOutgoing &&
           then.transaction_id > participant.invited_after && std::ranges::any_of(entries, [&](const auto& entry) {
               return ko_jid_equal(entry.jid, participant.user_jid);
           });
}

pj_status_t forget_old_invitations(ko_call_ctx* ctx, const call_group_info& then)
{
    // The participants are searched first, so that the usual case takes no pool, makes no update
    // and sends no event.
    bool have_gone = false;
    for (const ko_call_participant* participant : ko_participants(ctx->group_call))
        have_gone |= has_turned_invitation_down(*participant, then);
    if (!have_gone)
        return PJ_SUCCESS;
    return change_invitations(ctx, [&](call_group_info* group) {
        // The test is made again for each entry of the snapshot, and only those who match are
        // ended; the others go back into the call with the state they had.
        for (group_participant_info& entry : std::span(group->participants).first(group->participant_count))
            if (has_turned_invitation_down(*call_find_participant(ctx, entry.jid), then))
                entry.state = kParticipantStateTerminated;
    });
}

// An acknowledgement that is as old as the present list or older is not applied. With the call at
// transaction 8, one with 8 or 6 only clears old invitations, and one with 9 replaces the list.
pj_status_t update_participants(ko_call_ctx* ctx, const offer_ack_message& ack)
{
    // Updates may have overtaken it, also in a group that is down to two: who has left meanwhile doesn't come back.
    if (call_is_group(ctx) && ctx->group_call->transaction_id >= ack.group_info.transaction_id)
        return forget_old_invitations(ctx, ack.group_info);
    // All four are needed: a group call, video, relays in the acknowledgement to measure, and a
    // transport to do it with.
    const bool measures_first =
        ctx->group.is_group_call && ctx->video.is_enabled && ack.relay_info.relays.count > 0 && ctx->media.transport;
    if (measures_first)
        PJ_LOG(3, SENDER, "Enable one side int bwe for group call");
    // It is set in both cases, so a value from an earlier list does not linger, and it is set
    // before the update, which gets the relay info only when measuring comes first.
    set_measures_relay_first(&ctx->context, measures_first);
    const pj_status_t status = call_update_participants(ctx, ack.group_info, kCallMessageOfferAck, nullptr,
                                                        measures_first ? &ack.relay_info : nullptr);
    // The keys are looked at only after the participants were updated, since a key belongs to one
    // of them.
    if (status == PJ_SUCCESS)
        process_early_rekey(ctx);  // a key that can't be used keeps no call from going on
    return status;
}

// ---- the caller's first acknowledgement ----

void apply_settings(ko_call_ctx* ctx, const offer_ack_message& ack)
{
    // These two are taken over even when the acknowledgement brings no voip parameters, so they
    // stand before the early return.
    ctx->signaling.fieldstat = ack.fieldstat;
    ctx->ts_log = ack.relay_info.ts_log;
    if (ack.voip_params_count == 0)
        return;
    // In a group call no single peer decides the settings, so the selection gets null instead of a
    // device.
    const ko_call_participant* peer = ctx->group.is_group_call ? nullptr : call_get_peer_participant(ctx);
    const bool video = ctx->video.is_enabled;
    // Storing, selecting and applying build on each other, and the first failure skips the rest.
    // Nothing is returned: a call can go on with the settings it has, so the failure is only
    // logged.
    pj_status_t status = store_multiple_voip_settings(ctx->voip_settings, ack.voip_params, ack.voip_params_count);
    if (status == PJ_SUCCESS)
        status = voip_settings_store_select(ctx->voip_settings, video, peer ? peer->device.jid : nullptr);
    if (status == PJ_SUCCESS)
        status = apply_voip_settings(ctx, video, true);
    if (status != PJ_SUCCESS)
        PJ_LOG(2, SENDER, "handle_offer_ack: the voip settings stay as they are, error %d", status);
}

// A device that the service does not list gets KO_NO_PID, which reach_peer writes over whatever
// the device had before.
uint16_t find_pid(const group_participant_info& user, const ko_jid* device)
{
    for (const group_device_info& candidate : std::span(user.devices).first(user.device_count)) {
        if (ko_jid_equal(candidate.jid, device))
            return candidate.pid;
    }
    return KO_NO_PID;
}

// This is for calls that were not created as a group on the server. The pids are assigned before
// the relays are set up and the binds start.
pj_status_t reach_peer(ko_call_ctx* ctx, const offer_ack_message& ack)
{
    // The user may have called somebody else in already.
    ko_call_participant* peer = call_find_participant(ctx, ctx->identities.peer_user);
    if (!peer)
        return pj_invalid_arg(PJ_EBUG);
    for (device_info& device : std::span(peer->devices, peer->device_count))
        device.pid = find_pid(ack.peer, device.jid);
    // Without a device list the peer is known by one device only, which is kept in a field of its
    // own and would be missed by the loop above.
    if (peer->device_count == 0)
        peer->device.pid = find_pid(ack.peer, peer->device.jid);

    if (ctx->voip_params->media.sfu.enable_trov_sfu) {
        ko_media_pipeline_init_sfu(&ctx->context);
    }
    init_voip_history(&ctx->context, describe_participants(ctx));
    return setup_relays_and_start_binds(ctx, ack.relay_info);
}

pj_status_t open_sound(ko_call_ctx* ctx)
{
    // The call may end while the sound device is being set up. That is asked before the status, so
    // no audio error is reported for a call that is already gone.
    const ko_call_watch call(ctx);
    const pj_status_t status = setup_audio_device(&ctx->context);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    if (status != PJ_SUCCESS)
        ko_call_send_event<KO_EVENT_AUDIO_INIT_ERROR>(ctx, &status);
    return status;
}

// The caller's waiting tone. Where no tone is wanted the result is success, because start_calling
// returns it as the result of the whole start.
pj_status_t play_ringback(ko_call_ctx* ctx)
{
    enum ringback_mode { AT_ONCE = 1, AFTER_PREACCEPT = 2 };

    // A group call counts as belonging to a group when it has a link or a group's jid. Only such
    // calls depend on the setting for group tones; a group call made by picking people rings
    // without it.
    const bool belongs_to_group = ctx->link.token[0] || ctx->identities.group;
    // Somebody may have answered already, and a ringback over a connected call would be wrong;
    // without a tone manager there is nothing to play with.
    if (is_call_connected_state(ctx->state) || !ctx->media.tones ||
        (ctx->group.is_group_call && belongs_to_group && !ctx->app_settings.enable_group_call_tones))
        return PJ_SUCCESS;
    switch (ctx->voip_params->ringback_mode) {
        case AT_ONCE:
            return tone_playback_manager_start_tone(ctx->media.tones, kToneTypeRingback);
        case AFTER_PREACCEPT:
            // In this mode a different tone tells that the offer is on its way. If it can't be
            // started, the ringback takes its place, so that the caller does not wait in silence.
            if (tone_playback_manager_start_tone(ctx->media.tones, kToneTypeOfferSent) == PJ_SUCCESS)
                return PJ_SUCCESS;
            return tone_playback_manager_start_tone(ctx->media.tones, kToneTypeRingback);
        // Any other value of the parameter means no tone, and that is no error.
        default:
            return PJ_SUCCESS;
    }
}

// The order matters: the sampling rates are fixed first, then the settings are applied, then the
// audio pipeline is configured under them, then the peer is reached, and the tone starts last
// because it needs the open sound device. The first failure, except in the settings, stops the
// rest.
pj_status_t start_calling(ko_call_ctx* ctx, const offer_ack_message& ack)
{
    // This is set before anything can fail, so that a later acknowledgement does not start the
    // call a second time. handle_offer_ack also reads it to decide whether waiting messages can be
    // handled.
    ctx->audio.is_set_up = true;
    const auto rate = static_cast<int32_t>(ack.voip_params->audio_sampling_rate);
    // No sound is possible without a sampling rate, so this failure is reported as fatal to the
    // media, unlike one in the settings below.
    if (const pj_status_t status = init_audio_device_sampling_rates(ctx, rate); status != PJ_SUCCESS) {
        report_media_failure(ctx, kCallFatalAudioRatesFailed, KO_EVENT_NO_AUDIO_SAMPLING_RATE);
        return status;
    }
    apply_settings(ctx, ack);

    pj_status_t status = configure_audio_pipeline_sampling_rates(&ctx->context);
    if (status != PJ_SUCCESS)
        return status;
    // A call created as a group on the server has no single peer whose devices and relays are to
    // be set up here.
    if (!ctx->group.is_created_on_server)
        status = reach_peer(ctx, ack);
    if (status == PJ_SUCCESS)
        status = open_sound(ctx);
    return status == PJ_SUCCESS ? play_ringback(ctx) : status;
}

// It deals first with refusals, then with the participants, then with the caller's start.
// KO_ECALL_NOT_ACTIVE means that the call ended on the way, which handle_offer_ack does not treat
// as an error.
pj_status_t take_acknowledgement(ko_call_ctx* ctx, const offer_ack_message& ack)
{
    const ko_call_watch call(ctx);
    const call_group_info& group = ack.group_info;
    // Errors don't mean that all is lost: a partly refused offer goes on below like an accepted
    // one.
    if (ack.errors.count > 0) {
        if (const pj_status_t status = handle_offer_nack(ctx, ack); status != PJ_SUCCESS)
            return status;
        // Between two, some of the peer's devices may be out of reach while others ring.
        const bool reached_others = ack.error_code == SOME_REFUSED && !ctx->group.is_group_call;
        // For a group it takes a list of participants and a code of 0 or 207. Between two, 207
        // alone is enough to go on, while 400 with an empty list stops here.
        const bool reached_members =
            group.participant_count > 0 && (ack.error_code == 0 || ack.error_code == SOME_REFUSED);
        if (!reached_others && !reached_members) {
            PJ_LOG(3, SENDER, "handle_offer_ack: received complete offer nack, stop");
            return PJ_SUCCESS;
        }
    }
    set_call_joinable(ctx, ctx->group.is_joinable || ack.is_joinable, group.participant_count > 0, &group);
    // Both the joinable state and the event can lead to the end of the call, so the watch is asked
    // before the acknowledgement is noted and again after it.
    if (!call.is_over())
        note_acknowledgement(ctx);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    if (const pj_status_t status = update_participants(ctx, ack); status != PJ_SUCCESS)
        return status;

    // Later ones answer invitations, also when a call between two stayed what it was.
    const bool has_started =
        ctx->audio.is_set_up || !ctx->is_caller || (ctx->group.is_group_call && ctx->state == kCallStateCallActive);
    // The first start belongs to the caller alone and happens once. A call by link does not start
    // here either; its participants have been updated and that is all.
    if (has_started || ctx->link.token[0])
        return PJ_SUCCESS;
    const pj_status_t status = start_calling(ctx, ack);
    // If the call ended during the start, whatever error came with it is of no interest and gives
    // way to KO_ECALL_NOT_ACTIVE.
    return call.is_over() ? KO_ECALL_NOT_ACTIVE : status;
}

}  // namespace

pj_status_t handle_offer_ack(ko_call_ctx* ctx, const offer_ack_message& message)
{
    PJ_LOG(3, SENDER, "Handle MESSAGE OfferAck call_id: %s with relay information (num_relays %d, transaction_id %d)",
           message.call_id, message.relay_info.relays.count, message.relay_info.transaction_id);
    // A callee sends offers only when he calls others in. Without such invitations an
    // acknowledgement can't be meant for him.
    if (!ctx->is_caller && !has_invited_others(ctx)) {
        PJ_LOG(1, SENDER, "handle_offer_ack: call offer ack for a non-group call is received on callee side, ignoring");
        return PJ_EIGNORED;
    }
    // This comes before the check for duplicates, so a repeated acknowledgement still passes on
    // what it says about the devices.
    send_sync_devices_event(ctx, message);
    // After one offer the count is 1. The first acknowledgement lowers it to 0, and a second one
    // finds 0 and is ignored, so that it can't disturb the running call.
    if (ctx->signaling.outstanding_offers <= 0) {
        PJ_LOG(4, SENDER, "handle_offer_ack: received a duplicate call offer ack, ignore");
        return PJ_EIGNORED;
    }

    const pj_status_t status = take_acknowledgement(ctx, message);
    if (status == KO_ECALL_NOT_ACTIVE)
        return PJ_SUCCESS;  // the call ended, as it should
    // Some have waited for the call to begin, and answers for the fate of an invitation.
    if (status == PJ_SUCCESS && ctx->audio.is_set_up)
        message_buffer_process_buffered_messages(ko_call_engine().message_buffer, ctx, message.call_id,
                                                 ko_call_engine().message_handler);
    // An ignored message is no failure of the setup and must not be reported as one; the report
    // below is for real errors.
    if (status == PJ_SUCCESS || status == PJ_EIGNORED)
        return status;
    PJ_LOG(1, SENDER, "handle_offer_ack: error %d", status);
    report_setup_failure(ctx, KO_SETUP_ERROR_HANDLE_PREACCEPT_FAILED, KO_EVENT_HANDLE_OFFER_ACK_FAILED);
    return status;
}
