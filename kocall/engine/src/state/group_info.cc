/// Makes the participants of a call follow the service's group information.

#include "state/group_info.h"

#include <algorithm>
#include <span>

#include <ko/call_events.h>
#include <ko/ids.h>
#include <ko/pool_holder.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/early_bandwidth.h>
#include <pjmedia/media_api.h>
#include <pjmedia/tone_playback.h>

#include "records/participant_devices.h"
#include "records/video_codecs.h"
#include "signaling/app_events.h"
#include "signaling/call_end.h"
#include "signaling/message_makers.h"
#include "state/audio_video_switch.h"
#include "state/call_log.h"
#include "state/call_media.h"
#include "state/call_outcome.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/participant_life.h"
#include "state/screen_share.h"
#include "state/timer_entries.h"

namespace {

// Brings the participants of a call into line with a record of who is in it.
// call_update_participants() checks the whole record, lets apply_record() change, remove and
// create participants, and then draws the conclusions: common codecs, loneliness, group or not,
// relays and tones. Between the steps, info.state set to kParticipantStateInvalid marks whoever
// has to go. Events reach the application in the middle of all this and may end the call, so a
// ko_call_watch is asked after them and KO_ECALL_NOT_ACTIVE travels up to stop everything.
// call_remove_participant() uses the same path with a record of its own.
constexpr char SENDER[] = "ko_call";

/// One run of call_update_participants().
struct participants_update {
    ko_call_ctx* ctx;
    const call_group_info& group;
    bool is_from_service;  ///< records of this side tell nothing new about devices
    ko_call_watch call;
    // As it was before this record. The flag in the call may be set before the participants are
    // looked at, and some steps depend on whether this is the record that sets it.
    bool was_created_on_server;
    // Collected on the way for call_update_critical_group_info() and the tones.
    critical_group_changes changes;
    bool is_participant_new = false;
    const char* reject_reason = nullptr;  ///< of the only user that was called
};

std::span<const group_participant_info> entries_of(const call_group_info& group)
{
    // The count has to fit the array, which call_update_participants() checks before anything else
    // reads the entries.
    return std::span(group.participants).first(group.participant_count);
}

const group_participant_info* find_entry(const call_group_info& group, const ko_jid* user)
{
    for (const group_participant_info& entry : entries_of(group)) {
        if (ko_jid_equal(entry.jid, user))
            return &entry;
    }
    return nullptr;
}

bool is_in_call(const group_participant_info& entry)
{
    // An error outweighs the state: a user whom the service refuses isn't in the call, whatever
    // state the entry names.
    return entry.error_code == 0 && participant_state_in_call(entry.state);
}

// ---- before anything changes ----

/// A peer that was called on several devices takes part through the first one that is named.
bool is_device_known(ko_call_participant* participant, const group_participant_info& entry)
{
    // Reads the first device, so the entry must have one; check_devices() asks only then. With no
    // list of devices there is nothing to compare, and anything passes.
    return participant->info.is_self || participant->device_count == 0 || entry.state != kParticipantStateConnected ||
           (!entry.devices[0].error_code && participant_find_device(participant, entry.devices[0].jid));
}

/// Only users that the service refuses come without devices.
pj_status_t check_devices(const ko_call_ctx* ctx, const call_group_info& group)
{
    // Runs before the first change, so a record that fails here leaves the participants as they
    // were. It also sets the bounds that later loops over the devices rely on.
    for (const group_participant_info& entry : entries_of(group)) {
        if (entry.device_count > KO_MAX_PARTICIPANT_DEVICES)
            return pj_invalid_arg();
        if (entry.error_code)
            continue;
        ko_call_participant* participant = call_find_participant_in_call(ctx, entry.jid);
        if (entry.device_count > 0) {
            if (participant && !is_device_known(participant, entry))
                return pj_invalid_arg();
            continue;
        }
        // Here the entry has neither an error nor a device. That is accepted only for somebody who
        // isn't in the call on this side and isn't put there by the record.
        if (participant)
            return pj_invalid_arg(PJ_EBUG);
        if (is_in_call(entry))
            return pj_invalid_arg();
    }
    return PJ_SUCCESS;
}

/// True when the call became what it is for the service: an audio or a video call.
bool sync_server_audio_video_state(ko_call_ctx* ctx, const call_group_info& group)
{
    if (group.media_type == kMediaTypeNone)
        return false;
    const ko_call_watch call(ctx);
    if (!ctx->group.is_group_call) {
        const bool are_two_connected = group.participant_count == 2 &&
                                       group.participants[0].state == kParticipantStateConnected &&
                                       group.participants[1].state == kParticipantStateConnected;
        // Two connected participants keep their own idea of audio or video, whatever the record
        // says. The record counts in a call between two while somebody is still missing.
        if (are_two_connected) {
            PJ_LOG(3, SENDER,
                   "sync_server_audio_video_state: skip sync server audio/video for two connected participants call, "
                   "is_call_link=%d",
                   ctx->link.token[0] != '\0');
            return false;
        }
        // An upgrade that is still being negotiated would compete with the service's decision, so
        // it is settled first. That may end the call.
        cancel_or_reject_video_upgrade(ctx);
        if (call.is_over())
            return false;
    }

    const bool is_video = group.media_type == kMediaTypeVideo;
    if (is_video == ctx->video.is_enabled)
        return false;
    // The two sides differ at this point, so the local kind is simply the opposite of the
    // service's.
    PJ_LOG(2, SENDER, "inconsistent media state is detected, local='%s', server='%s'", is_video ? "audio" : "video",
           is_video ? "video" : "audio");
    // Both streams go while the call still has its old kind; the flag changes after that. The
    // result reaches call_update_critical_group_info() as changes.media.
    disconnect_and_destroy_video_stream(&ctx->context, !is_video);
    disconnect_and_destroy_audio_stream(&ctx->context);
    if (call.is_over())
        return false;
    set_call_video_enabled(ctx, is_video);
    // Peers are taken to send video in a video call, while self starts with its own stopped. On
    // the way to audio the states aren't touched here.
    if (is_video)
        for (ko_call_participant* participant : ko_participants(ctx->group_call))
            participant->info.video_state = participant->info.is_self ? kVideoStateStopped : kVideoStateEnabled;
    return true;
}

// ---- participants that are there already ----

/// What became of somebody who never came.
ko_participant_state explain_termination(const ko_call_participant& participant)
{
    // Somebody who rang for 39999 ms counts as called off, from 40000 ms on as timed out. No start
    // of ringing counts as timed out too, which is what call_check_unanswered_offers_if_group()
    // leaves behind when it gives up.
    constexpr uint32_t RINGING_MS = 40000;
    if (participant.info.is_call_offer_cancelled)
        return kParticipantStateCancelOffer;
    if (!participant.ring_start.u64)
        return kParticipantStateTimedout;
    return pj_msec_since(participant.ring_start) < RINGING_MS ? kParticipantStateCancelOffer
                                                              : kParticipantStateTimedout;
}

// The old state is handed in because info.state may already hold the mark kParticipantStateInvalid
// by now.
void change_state(ko_call_participant* participant, ko_participant_state old_state, ko_participant_state new_state)
{
    // Both times are taken on entering the state. A repeated record that says connected again
    // doesn't move connected_time, which decides the order shown to the application, and going
    // from one ringing state to another doesn't prolong the ringing.
    if (new_state == kParticipantStateConnected && old_state != kParticipantStateConnected)
        participant->connected_time = pj_now();
    if (participant_state_is_ringing(new_state) && !participant_state_is_ringing(old_state))
        participant->ring_start = pj_now();
    // A peer who was connected and leaves stays Terminated. The other explanations are for peers
    // who didn't get that far.
    if (new_state == kParticipantStateTerminated && old_state != kParticipantStateConnected &&
        !participant->info.is_self)
        new_state = explain_termination(*participant);
    participant->info.state = new_state;
}

void fill_devices(ko_call_ctx* ctx, ko_call_participant* participant, const group_participant_info& entry)
{
    // Asks for the new state, so this has to come after change_state().
    const bool may_replace = participant_is_connected(participant) && entry.device_count == 1;
    for (const group_device_info& device : std::span(entry.devices).first(entry.device_count))
        call_fill_participant_from_device(ctx, participant, device, may_replace);
}

pj_status_t determine_device(ko_call_participant* participant, const group_participant_info& entry)
{
    // Self needs no choice: its device is this one.
    if (!participant->info.is_self) {
        const pj_status_t status = call_determine_group_call_connected_device(participant, entry);
        if (status != PJ_SUCCESS) {
            PJ_LOG(1, SENDER, "Error determine connected device in group call %d", status);
            return status;
        }
    }
    const device_info& device = participant->device;
    PJ_LOG(4, SENDER, "device info of %s, vid_dec_mask %x, platform %s", participant->log_text, device.vid_dec_mask,
           platform_name(device.platform));
    return PJ_SUCCESS;
}

/// KO_ECALL_NOT_ACTIVE when the application ended the call.
pj_status_t tell_of_change(participants_update& update, const ko_call_participant& participant,
                           const group_participant_info& entry, ko_participant_state old_state)
{
    const ko_call_participant_info& info = participant.info;
    call_update_call_log_item(update.ctx, &participant);
    // With two entries the rejection comes from the only user called, and end_empty_call() can
    // give his reason as that of the call. The pointer leads into the record, which outlives the
    // update.
    if (info.state == kParticipantStateRejected && info.is_invited_by_self && update.group.participant_count == 2)
        update.reject_reason = entry.reason;
    if (info.state == kParticipantStateConnected && !info.is_self)
        update.changes.peer_connected = true;

    // Invalid isn't leaving: an offer that call_remove_participant() takes back ends in that state
    // and brings no event. An offer marked as cancelled stays silent as well.
    const bool has_left = !participant_state_active_not_invited(info.state) && info.state != kParticipantStateInvalid;
    if (!has_left || info.is_self || info.is_call_offer_cancelled)
        return PJ_SUCCESS;
    // Only somebody who was connected can be heard to leave; one who declined gets the event but
    // no tone.
    update.changes.peer_left = update.changes.peer_left || old_state == kParticipantStateConnected;
    ko_participant_left_event event;
    event.jid = participant.user_jid;
    event.old_state = old_state;
    event.new_state = info.state;
    if (info.state == kParticipantStateRejected)
        std::ranges::copy(entry.reason, event.reason);
    ko_call_send_event<KO_EVENT_GROUP_PARTICIPANT_LEFT>(update.ctx, &event);
    return update.call.is_over() ? KO_ECALL_NOT_ACTIVE : PJ_SUCCESS;
}

void start_heartbeat(ko_call_ctx* ctx)
{
    if (ctx->app_settings.heartbeat_interval_sec > 0 && call_is_group(ctx))
        schedule_call_timer_entry(ctx, &ctx->timers.heartbeat, 0);
}

pj_status_t apply_entry(participants_update& update, ko_call_participant* participant,
                        const group_participant_info& entry, ko_participant_state old_state)
{
    ko_call_ctx* ctx = update.ctx;
    ko_call_participant_info& info = participant->info;
    participant_set_test_bucket(participant, entry.metadata.test_bucket);
    // The state becomes Invalid, so remove_absent_participants() takes a refused peer away. None
    // of the steps for devices and events apply to him.
    if (entry.error_code) {
        info.state = kParticipantStateInvalid;
        call_update_call_log_item(ctx, participant);
        return PJ_SUCCESS;
    }

    // Comes before the devices, because both fill_devices() and determine_device() depend on
    // whether the participant is connected now.
    change_state(participant, old_state, entry.state);
    PJ_LOG(4, SENDER, "call_update_participants %s, state[%s->%s], is_invited_by_self %d, call state %s",
           participant->log_text, participant_state_name(old_state), participant_state_name(info.state),
           info.is_invited_by_self, call_state_name(ctx->state));
    if (update.is_from_service) {
        fill_devices(ctx, participant, entry);
        if (!participant_is_connected(participant))
            participant->has_hung_up = false;  // the service knows now, and he may be called again
    }
    // Compared with what change_state() made of it, which may differ from the entry: a Terminated
    // peer who rang too long is TimedOut here.
    const bool has_changed = info.state != old_state;
    if (participant_is_connected(participant)) {
        if (const pj_status_t status = determine_device(participant, entry); status != PJ_SUCCESS)
            return status;
        // Starts when self becomes connected, and also when self was connected already but the
        // service hadn't created the call before this record.
        if (info.is_self && (has_changed || !update.was_created_on_server))
            start_heartbeat(ctx);
    }
    if (has_changed) {
        if (const pj_status_t status = tell_of_change(update, *participant, entry, old_state); status != PJ_SUCCESS)
            return status;
    }
    // A peer who is no longer connected can't go on sharing his screen, and the application is
    // told of that after it has heard of the change itself.
    if (!info.is_self && old_state == kParticipantStateConnected && !participant_is_connected(participant))
        stop_peer_screen_share_and_notify(ctx, participant, 0);
    return update.call.is_over() ? KO_ECALL_NOT_ACTIVE : PJ_SUCCESS;
}

/// Two of his devices answered at once: this side heard the one first, and the service knows the other one.
bool talks_through_other_device(const ko_call_participant& peer, const group_participant_info& entry)
{
    return is_in_call(entry) && entry.state == kParticipantStateConnected &&
           !ko_jid_equal(peer.device.jid, entry.devices[0].jid);
}

/// He left, and was called in again before any list told so. What he said of himself holds no longer.
bool rings_again(const group_participant_info& entry)
{
    return is_in_call(entry) && participant_state_is_ringing(entry.state);
}

pj_status_t update_present_participants(participants_update& update)
{
    ko_call_ctx* ctx = update.ctx;
    // Everybody is marked as Invalid first and gets a real state back from his entry. Whoever
    // still has the mark at the end is destroyed by remove_absent_participants().
    for (ko_call_participant* participant : ko_participants(ctx->group_call)) {
        ko_call_participant_info& info = participant->info;
        // Self waits in the lobby while the record names only those who are in.
        if (!participant_is_in_call(participant) && !info.is_self)
            continue;
        const ko_participant_state old_state = info.state;
        // The service may not know of an offer yet that has just gone out.
        if (old_state != kParticipantStateOutgoing || !info.is_invited_by_self)
            info.state = kParticipantStateInvalid;

        const group_participant_info* entry = find_entry(update.group, participant->user_jid);
        // Missing from the record means gone, so the mark stays. A peer whom this side has just
        // called wasn't marked and keeps ringing.
        if (!entry) {
            PJ_LOG(4, SENDER,
                   "call_update_participants: %s is missing in group_info, transaction_id %d, state[%s->%s], "
                   "is_invited_by_self %d, call state %s",
                   participant->log_text, update.group.transaction_id, participant_state_name(old_state),
                   participant_state_name(info.state), info.is_invited_by_self, call_state_name(ctx->state));
            continue;
        }
        // Leaving the mark on a connected peer is what renews him: the next step destroys him, and
        // add_new_participants() finds nobody under his JID and creates him from the entry.
        if (old_state == kParticipantStateConnected && !info.is_self) {
            const bool has_other_device = talks_through_other_device(*participant, *entry);
            // Until the service has taken over the call, the device this side talked to must hear
            // from here that another one was chosen.
            if (has_other_device && !update.was_created_on_server)
                make_and_send_answered_elsewhere_msg(ctx, participant->device.jid);
            if (has_other_device || rings_again(*entry))
                continue;  // he is made anew, with other keys and streams
        }
        if (const pj_status_t status = apply_entry(update, participant, *entry, old_state); status != PJ_SUCCESS)
            return status;
    }
    return PJ_SUCCESS;
}

// ---- participants that leave ----

/// The user wanted that.
void tell_of_removal(ko_call_ctx* ctx, const ko_call_participant& participant)
{
    // The wish was fulfilled if the peer is gone without a reason of his own. If he declined or
    // timed out instead, he isn't counted as removed and no event goes out.
    const ko_participant_state state = participant.info.state;
    if (state != kParticipantStateInvalid && state != kParticipantStateTerminated) {
        PJ_LOG(1, SENDER, "call_update_participants: %s has been removed when in the unexpected %s state",
               participant.log_text, participant_state_name(state));
        return;
    }
    PJ_LOG(4, SENDER, "call_update_participants: %s has been removed", participant.log_text);
    ctx->group.removed_users++;
    send_call_user_removed_event(ctx, participant.user_jid, nullptr);
}

pj_status_t remove_absent_participants(const participants_update& update)
{
    ko_call_ctx* ctx = update.ctx;
    for (ko_call_participant* participant : ko_participants(ctx->group_call)) {
        // Somebody who is invited and was never connected keeps his slot. With a connected_time,
        // the same state means that he was here and left, and the slot is freed.
        const bool is_waited_for =
            participant->info.state == kParticipantStateInvited && !participant->connected_time.u64;
        if (participant->info.is_self || participant_is_active_not_invited(participant) || is_waited_for)
            continue;
        // The event needs the JID of the participant, so it goes out before he is destroyed. The
        // call may end in its handler, and then there is nobody left to destroy.
        if (participant->info.is_removal_requested)
            tell_of_removal(ctx, *participant);
        if (update.call.is_over())
            return KO_ECALL_NOT_ACTIVE;
        if (const pj_status_t status = ko_call_group_destroy_participant(ctx, participant, false); status != PJ_SUCCESS)
            return status;
    }
    return PJ_SUCCESS;
}

// ---- participants that are new ----

/// Devices that the service refuses are left out.
pj_status_t create_participant_jid(pj_pool_t* pool, const group_participant_info& entry, ko_call_participant_jid** out)
{
    const ko_jid* devices[KO_MAX_PARTICIPANT_DEVICES] = {};
    size_t count = 0;
    for (const group_device_info& device : std::span(entry.devices).first(entry.device_count)) {
        // The devices that remain move together: of three with the second refused, the first and
        // the third are passed on with a count of 2. check_devices() has made sure that they fit.
        if (!device.error_code)
            devices[count++] = device.jid;
    }
    if (count == 0) {
        PJ_LOG(1, SENDER, "create_participant_jid_from_xmpp_user no valid device!");
        return PJ_EINVAL;
    }
    if (ko_call_participant_jid_create2(pool, out, entry.jid, nullptr, count, devices) != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "create_participant_jid_from_xmpp_user can't create participant jid");
        return PJ_EINVAL;
    }
    return PJ_SUCCESS;
}

/// `out` becomes none when there is no place for another one.
pj_status_t create_participant(ko_call_ctx* ctx, const group_participant_info& entry, ko_call_participant** out)
{
    // Self is created with the device of this side, not with those that the record names.
    if (ko_jid_equal(entry.jid, ctx->identities.self_user)) {
        *out = ko_call_group_create_participant(ctx, ctx->identities.self_device, nullptr, entry.state);
        return PJ_SUCCESS;
    }
    ko_call_participant_jid* jid = nullptr;
    // The JID is made in the pool of the group call, so it isn't tied to the record, which may be
    // gone soon after the update.
    if (const pj_status_t status = create_participant_jid(ctx->group_call->pool, entry, &jid); status != PJ_SUCCESS)
        return status;
    *out = ko_call_group_create_participant(ctx, jid->devices[0], jid, entry.state);
    return PJ_SUCCESS;
}

pj_status_t add_participant(participants_update& update, const group_participant_info& entry, ko_call_participant** out)
{
    ko_call_ctx* ctx = update.ctx;
    // Noted before the attempt, so the caller learns of it even when creating the participant
    // fails.
    update.is_participant_new = true;
    const pj_status_t status = create_participant(ctx, entry, out);
    if (update.call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    ko_call_participant* participant = *out;
    // PJ_SUCCESS without a participant means that there was no place. The update then goes on with
    // the others.
    if (status != PJ_SUCCESS || !participant)
        return status;

    fill_devices(ctx, participant, entry);
    if (!participant_is_connected(participant))
        return PJ_SUCCESS;
    // change_state() doesn't run for somebody new, so the time of connecting and the change are
    // noted here.
    participant->connected_time = pj_now();
    update.changes.peer_connected = update.changes.peer_connected || !participant->info.is_self;
    return determine_device(participant, entry);
}

pj_status_t add_new_participants(participants_update& update)
{
    const ko_call_ctx* ctx = update.ctx;
    for (const group_participant_info& entry : entries_of(update.group)) {
        if (!is_in_call(entry))
            continue;
        // The search covers all slots, so somebody who stayed is found and gets his role alone.
        // Those whom the step before destroyed are not found and are made anew.
        ko_call_participant* participant = call_find_participant(ctx, entry.jid);
        if (!participant) {
            if (const pj_status_t status = add_participant(update, entry, &participant); status != PJ_SUCCESS)
                return status;
        }
        if (participant)
            participant->info.member_role = ctx->app_settings.enable_member_roles ? entry.member_role : 1;
    }
    return PJ_SUCCESS;
}

// ---- what follows for the call ----

void find_common_codecs(ko_call_ctx* ctx, bool has_voip_params)
{
    // Starts with all bits set, and each connected peer takes away what he can't decode: 7 and 5
    // leave 5, and own codecs of 4 leave 4. Without a connected peer, the own codecs remain.
    uint32_t common = ~0U;
    for (const ko_call_participant* participant : ko_participants(ctx->group_call)) {
        if (participant_is_connected(participant) && !participant->info.is_self)
            common &= participant->device.vid_dec_mask;
    }
    refresh_video_subscription_stats(ctx);
    if (has_voip_params)
        fill_platform_feature_masks(ctx);
    if (ctx->media.codec_scheme == kVideoCodecSchemeVPX)
        common &= ~KO_VIDEO_CODEC_H264;  // somebody couldn't decode it
    // Zero own codecs means that they aren't known, not that there are none, so the peers' mask is
    // kept instead of becoming zero.
    ctx->media.codec_mask = ctx->video.own_codecs ? common & ctx->video.own_codecs : common;
    PJ_LOG(3, SENDER, "Gcall_codec_nego: Out common codec cap is %u. Num gcall count = %d", ctx->media.codec_mask,
           ctx->group_call->participant_count);
}

bool are_peers_inactive(const ko_call_ctx* ctx)
{
    for (const ko_call_participant* participant : ko_participants(ctx->group_call)) {
        // A peer who hung up counts as inactive even while the service still lists him. Without
        // peers the answer is true.
        if (!participant->info.is_self && participant_is_active_not_invited(participant) && !participant->has_hung_up)
            return false;
    }
    return true;
}

void end_empty_call(const participants_update& update)
{
    ko_call_ctx* ctx = update.ctx;
    PJ_LOG(4, SENDER, "call_update_participants ending the call, only 1 participant left in the group");
    // The result is taken from the rejection before the peers are told, and the end reason is set
    // before the event, so the application finds it in place.
    if (update.reject_reason)
        call_result_from_reject_reason(ctx, update.reject_reason);
    make_and_send_terminate_for_end_reason(ctx);
    {
        // The block gives the mutex back before the application is called, which shouldn't happen
        // while call_info_mutex is held.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->outcome.end_reason = kCallEndReasonGroupCallEnded;
    }
    ko_call_send_event<KO_EVENT_CALL_TERMINATE_RECEIVED>(ctx);
    // The handler of the event may have ended the call already, and it must not be ended twice.
    if (!update.call.is_over())
        end_current_call(ctx);
}

/// A call without others ends, or waits for them: whoever came through a link only for so long.
pj_status_t check_loneliness(const participants_update& update)
{
    ko_call_ctx* ctx = update.ctx;
    const bool are_inactive = are_peers_inactive(ctx);
    // Alone means that there is no second participant at all, or that those there are don't take
    // part.
    const bool is_alone = ctx->group_call->participant_count < 2 || are_inactive;
    // Such a user came through a link and isn't connected yet. As long as another participant is
    // listed, even an inactive one, his call isn't ended but gets the timer below.
    const bool waits_at_link =
        ctx->link.token[0] && (ctx->state == kCallStateCalling || ctx->state == kCallStatePreacceptReceived);

    if (app_settings_group_lonely_wait_enabled(ctx->app_settings)) {
        // Waiting alone relies on the heartbeat, so a call with this setting and no interval is
        // refused.
        if (ctx->app_settings.heartbeat_interval_sec <= 0)
            return pj_invalid_arg(PJ_EBUG);
        if (is_alone)
            PJ_LOG(4, SENDER, "call_update_participants enter lonely state, all_peers_invited_not_active=%d",
                   are_inactive);
    } else if (is_alone && ctx->state != kCallStateNone && (ctx->group_call->participant_count < 2 || !waits_at_link)) {
        // The call is gone after this, so the result must stop the update even though nothing
        // failed.
        end_empty_call(update);
        return KO_ECALL_NOT_ACTIVE;
    }
    if (!waits_at_link)
        return PJ_SUCCESS;

    if (are_inactive)
        tone_playback_manager_stop_tone(ctx->media.tones, kToneTypeRingback);
    // Set anew with each record that arrives in this phase, so the time counts from the latest
    // one. The parameter is in seconds and the timer takes milliseconds: 30 becomes 30000.
    const pj_status_t status = reschedule_call_timer_entry(ctx, &ctx->timers.caller_lonely,
                                                           ctx->voip_params->caller_lonely_state_timeout_sec * 1000);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Failed to schedule_timer_entry error: %d", status);
    return status;
}

/// The first way of sharing a screen works between two only.
void stop_self_screen_share_for_v1(ko_call_ctx* ctx)
{
    // Self is used without a check, because call_update_participants() has made sure of it.
    if (!call_is_group(ctx) || app_settings_group_screen_share_supported(ctx->app_settings) ||
        !call_get_self(ctx)->info.is_sharing_screen)
        return;
    make_and_send_screen_share_msg(ctx, 2);
    stop_self_screen_share_and_notify(ctx, 0, true);
    PJ_LOG(3, SENDER, "stop_self_screen_share_for_v1 call upgrade to group call");
}

void take_only_peer(ko_call_ctx* ctx)
{
    // Needs is_group_call to be false already, as this search counts a failed check in group
    // calls. When nobody else is there, the identity of the last peer stays.
    const ko_call_participant* peer = call_get_peer_participant(ctx);
    if (!peer)
        return;
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    std::ranges::copy(peer->info.device_raw_jid, ctx->identities.peer_jid_text);
    // This is the participant's own pointer, not a copy, so it has to be set again whenever the
    // peer was made anew.
    ctx->identities.peer_user = peer->user_jid;
}

// ---- tones ----

/// What KO_EVENT_PLAY_CALL_TONE asks for.
enum call_tone : int32_t {
    TONE_JOINED = 0,
    TONE_LEFT = 1,
    TONE_FIRST_JOINED = 2,
};
constexpr uint32_t LARGEST_CALL_WITH_TONES = 8;

void play_tone(ko_call_ctx* ctx, call_tone tone)
{
    // The event takes the address of a plain int32_t, so the enumerator is put into one first.
    const int32_t number = tone;
    ko_call_send_event<KO_EVENT_PLAY_CALL_TONE>(ctx, &number);
}

void play_joining_tone(ko_call_ctx* ctx, uint32_t connected_before)
{
    const pj_timestamp now = pj_now();
    const pj_timestamp last = ctx->times.last_join;
    // One connected before means that self was waiting alone. This tone is exempt from both the
    // limit on size and the gap.
    const bool is_first = connected_before == 1;
    if (!is_first && call_count_connected_participants(ctx) > LARGEST_CALL_WITH_TONES)
        return;
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        // Moves on even when no tone follows, so a row of quick joins stays quiet. With a gap of
        // 1000 ms, joins at 0, 600 and 1200 ms give one tone, at 0.
        ctx->times.last_join = now;
    }
    if (is_first)
        play_tone(ctx, TONE_FIRST_JOINED);
    else if (!last.u64 || pj_elapsed_msec(&last, &now) > ctx->voip_params->joining_sound_gap_in_ms)
        play_tone(ctx, TONE_JOINED);
}

/// True when somebody was heard to leave.
bool play_tones(ko_call_ctx* ctx, const critical_group_changes& changes, uint32_t connected_before)
{
    const bool may_be_joined = ctx->state == kCallStateCalling || ctx->state == kCallStatePreacceptReceived ||
                               is_call_connected_state(ctx->state);
    if (changes.peer_connected && may_be_joined)
        play_joining_tone(ctx, connected_before);
    // The count is that after the change: when one of nine leaves, eight remain and the tone is
    // heard. A joining tone may have gone out just before in the same update.
    if (!changes.peer_left || ctx->state != kCallStateCallActive ||
        call_count_connected_participants(ctx) > LARGEST_CALL_WITH_TONES)
        return false;
    play_tone(ctx, TONE_LEFT);
    return true;
}

bool is_from_service(call_message_type source)
{
    // Records from other messages, and those that this side makes with kCallMessageNone, change
    // participants but don't make the call one of the service.
    return source == kCallMessageOffer || source == kCallMessageOfferAck || source == kCallMessageGroupUpdate ||
           source == kCallMessageLobbyAck || source == kCallMessageLinkJoinAck;
}

pj_status_t apply_critical_part(participants_update& update, call_message_type source,
                                const ko_voip_params* voip_params, const signaling_relay_info* relay_info)
{
    ko_call_ctx* ctx = update.ctx;
    // The bandwidth is measured first, with the relays only.
    const bool is_measured_first =
        (source == kCallMessageOffer || source == kCallMessageOfferAck) && measures_relay_first(ctx->media);
    // With only the relays applied, the collected changes aren't passed on in this run.
    const pj_status_t status = is_measured_first ? apply_group_relay_info(ctx, relay_info)
                                                 : call_update_critical_group_info(ctx, update.group, voip_params,
                                                                                   relay_info, source, update.changes);
    if (update.call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "call_update_participants process critical group info failed, error %d", status);
    return status;
}

/// The peer of a call between two is not in the service's group information.
pj_status_t create_only_participants(ko_call_ctx* ctx)
{
    // Participants who exist already stay as they are; an empty record says nothing about them.
    if (ctx->group_call->participant_count > 0)
        return PJ_SUCCESS;
    const ko_jid* peer = nullptr;
    const pj_status_t status =
        ko_jid_create_device_from_raw(ctx->group_call->pool, &peer, ctx->identities.peer_device_jid_text);
    return status == PJ_SUCCESS ? call_create_participants_for_1_to_1_call(ctx, peer, nullptr) : status;
}

/// Everybody comes, goes and changes as the record says.
pj_status_t apply_record(participants_update& update)
{
    // The order matters. The first step marks who has to go, the second frees their slots, and the
    // third creates whoever is missing. Creating before removing would find the old participant of
    // somebody who is to be made anew, and leave him without a successor.
    pj_status_t status = update_present_participants(update);
    if (status == PJ_SUCCESS)
        status = remove_absent_participants(update);
    if (status == PJ_SUCCESS)
        status = add_new_participants(update);
    return status;
}

}  // namespace

// Once the participants have begun to change there is no way back: on an error, what was done so
// far remains. KO_ECALL_NOT_ACTIVE means that the call is over or ending, and the caller must not
// go on with it. The changes may be none if nobody wants to know.
pj_status_t call_update_participants(ko_call_ctx* ctx, const call_group_info& group, call_message_type source,
                                     const ko_voip_params* voip_params, const signaling_relay_info* relay_info,
                                     group_info_changes* changes)
{
    if (group.participant_count > KO_MAX_PARTICIPANTS)
        return pj_invalid_arg(PJ_EBUG);
    ko_system_context_stream_mutex_is_held();
    if (ctx->is_ending)
        return KO_ECALL_NOT_ACTIVE;
    // An empty record is normal until the service has created the call. After that it is taken at
    // its word, and the peers are removed.
    if (group.participant_count == 0 && !ctx->group.is_created_on_server)
        return create_only_participants(ctx);

    pj_status_t status = check_devices(ctx, group);
    if (status != PJ_SUCCESS)
        return status;
    // Later steps use self without asking whether it exists.
    status = call_ensure_self_participant(ctx);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "call_update_participants: self participant not created");
        return status;
    }

    participants_update update{ctx, group, is_from_service(source), ko_call_watch(ctx), ctx->group.is_created_on_server,
                               {}};
    // Counted before anything moves, because the joining tone depends on how many were connected
    // when the record arrived.
    const uint32_t connected_before = call_count_connected_participants(ctx);
    if (source != kCallMessageOfferNack)
        update.changes.media = sync_server_audio_video_state(ctx, group);
    if (update.call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    // Set before the participants change. What depends on the earlier value reads
    // update.was_created_on_server instead.
    if (group.participant_count > 0 && update.is_from_service) {
        ctx->group.is_created_on_server = true;
        ctx->group_call->transaction_id = group.transaction_id;
        ctx->group_call->connected_limit = group.connected_limit;
    }

    status = apply_record(update);
    if (status == KO_ECALL_NOT_ACTIVE)
        return status;
    // Told even if the record could be applied only in part, since somebody may have been created
    // before the error.
    if (changes)
        changes->is_participant_new = update.is_participant_new;
    if (status != PJ_SUCCESS)
        return status;
    find_common_codecs(ctx, voip_params);
    status = check_loneliness(update);
    if (status != PJ_SUCCESS)
        return status;

    // Counts whoever has a slot, ringing or connected: the third one makes it a group call, and it
    // becomes a call between two again when he is gone. The steps that follow read the flag.
    ctx->group.is_group_call = ctx->group_call->participant_count > 2;
    stop_self_screen_share_for_v1(ctx);
    if (update.call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    if (!ctx->group.is_group_call)
        take_only_peer(ctx);
    status = apply_critical_part(update, source, voip_params, relay_info);
    if (status != PJ_SUCCESS)
        return status;

    const bool is_leaving_tone_played = play_tones(ctx, update.changes, connected_before);
    if (update.call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    if (changes)
        changes->is_leaving_tone_played = is_leaving_tone_played;
    // Doesn't fall when people leave, which is how call_is_group_with_two_connected() recognises a
    // call that was larger once.
    ctx->group.max_connected = std::max(ctx->group.max_connected, call_count_connected_participants(ctx));
    PJ_LOG(4, SENDER,
           "call_update_participants status %d, group count %d, is_group_call %d, group_created_on_server %d, peer_jid "
           "%s, max_connected: %u",
           status, ctx->group_call->participant_count, ctx->group.is_group_call, ctx->group.is_created_on_server,
           ko_jid_short_for_log(ctx->identities.peer_jid_text), ctx->group.max_connected);
    return PJ_SUCCESS;
}

// ---- taking an offer back ----

pj_status_t call_remove_participant(ko_call_ctx* ctx, const ko_call_participant* participant)
{
    if (!participant_is_outgoing_with_offer(participant))
        return pj_invalid_arg(PJ_EBUG);
    // The record lives in a pool of its own, which its holder releases on return. Failing to get
    // the pool and failing to get the record end in the same error.
    const ko_pool_holder pool(ko_call_engine().pool_factory, "voip_signaling_call_remove_participant", 256, 256);
    auto* group = pool.get() ? pj_pool_new<call_group_info>(pool.get()) : nullptr;
    if (!group) {
        PJ_LOG(1, SENDER, "call_remove_participant: cannot allocate pool for xmpp_group_info");
        return PJ_ENOMEM;
    }

    // The empty request leaves nobody out who is in the call, so that all the others are found
    // again in the record and stay.
    call_get_group_info(ctx, {}, group);
    const auto entries = std::span(group->participants).first(group->participant_count);
    const auto entry = std::ranges::find_if(entries, [&](const group_participant_info& candidate) {
        return ko_jid_equal(candidate.jid, participant->user_jid);
    });
    if (entry == entries.end()) {
        PJ_LOG(3, SENDER, "call_remove_participant: can not find participant %s", participant->log_text);
        return PJ_ENOTFOUND;
    }
    // The entry has to stay in the record. If it were missing, update_present_participants() would
    // take the offer for one that the service doesn't know yet, and the peer would go on ringing.
    // With Invalid he is removed.
    entry->state = kParticipantStateInvalid;
    PJ_LOG(4, SENDER, "call_remove_participant_md: set %s state to kParticipantStateInvalid", participant->log_text);

    // The participant is destroyed in here if all goes well, so the pointer must not be used
    // afterwards. If nobody else is left, the call itself may end too, and then no event goes out
    // for it.
    const pj_status_t status = call_update_participants(ctx, *group, kCallMessageNone, nullptr, nullptr);
    if (status != KO_ECALL_NOT_ACTIVE)
        ko_call_send_event<KO_EVENT_GROUP_INFO_CHANGED>(ctx);
    return status;
}
