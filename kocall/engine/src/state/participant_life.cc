/// Makes and destroys participants.

#include "state/participant_life.h"

#include <algorithm>

#include <ko/ids.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjlib-util/wipe.h>
#include <pjmedia/call_streams.h>
#include <pjmedia/media_workers.h>
#include <pjmedia/participant_media.h>

#include "records/message_records.h"
#include "records/participant_devices.h"
#include "reports/field_stats_merge.h"
#include "state/call_log.h"
#include "state/call_outcome.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/group_call.h"

namespace {

// Keeps the participant records of a call in slots that come from the group's pool and are used
// again. Creating one looks for a duplicate, takes a free slot, fills it and only then counts it;
// destroying one ends its media, clears its keys and sent offer and, unless the record is kept,
// empties the slot. Both functions that set up a whole call ensure the self participant before
// they make peers. The slots, the count and the self pointer of the group belong together and rely
// on the stream mutex.
constexpr char SENDER[] = "ko_call";

// ---- slots ----

ko_call_participant* add_slot(ko_group_call* group)
{
    // Both parts must be there before the slot is counted, so a failed allocation leaves the slot
    // list as it was.
    auto* media = pj_pool_new<participant_media>(group->pool);
    auto* participant = media ? pj_pool_new<ko_call_participant>(group->pool) : nullptr;
    if (!participant) {
        PJ_LOG(1, SENDER, "Failed to allocate Participant [%u]", group->slot_count);
        return nullptr;
    }
    participant->media = media;
    group->slots[group->slot_count++] = participant;
    PJ_LOG(4, SENDER, "Total number of Allocated Call Participants: %u", group->slot_count);
    return participant;
}

void clear_slot(ko_call_participant* participant)
{
    // These pointers outlive the participant: the memory stays with the slot, and the reset below
    // would lose it. The media and the statistics are emptied as well, while what offer_place
    // points to isn't touched here.
    participant_media* media = participant->media;
    participant_field_stats* field_stats = participant->field_stats;
    offer_message* offer_place = participant->offer_place;
    *media = {};
    *participant = {};
    participant->media = media;
    participant->offer_place = offer_place;
    if (field_stats)
        *field_stats = {};
    participant->field_stats = field_stats;
}

/// A record whose participant left the call without being destroyed is free too, once that is done.
ko_call_participant* take_free_slot(ko_call_ctx* ctx)
{
    ko_group_call* group = ctx->group_call;
    for (size_t i = 0; i < KO_MAX_PARTICIPANTS; i++) {
        // A new slot is made only when the existing ones are all taken: with two slots in use, i =
        // 2 adds a third. A failed allocation ends in the same report as a full call.
        ko_call_participant* participant = i < group->slot_count ? group->slots[i] : add_slot(group);
        if (!participant)
            break;
        // The self record is passed over even when it isn't in the call, as group->self still
        // points to it.
        if (participant_is_in_call(participant) || participant == group->self)
            continue;
        // Finishes a record that was left behind, and does nothing to an empty slot. The call may
        // have ended meanwhile, so on failure no fatal event is sent for it.
        if (ko_call_group_destroy_participant(ctx, participant, false) != PJ_SUCCESS)
            return nullptr;
        PJ_LOG(4, SENDER, "Found free participant slot %zu", i);
        return participant;
    }
    PJ_LOG(3, SENDER, "ko_call_group_create_participant failed: no empty slot");
    if (ctx->app_settings.report_setup_errors)
        send_call_fatal_event(ctx, kCallFatalNoParticipantSlot);
    return nullptr;
}

uint32_t next_order_id(const ko_group_call* group)
{
    // Starting from 1, the first peer gets 2; with 2 and 5 in use the next is 6. Gaps are not
    // filled, which keeps a newcomer behind those who are there.
    uint32_t largest = 1;
    for (const ko_call_participant* participant : ko_participants(group))
        largest = std::max(largest, participant->info.order_id);
    return largest + 1;
}

// ---- parts of a new participant ----

bool set_devices(ko_group_call* group, ko_call_participant* participant, const ko_call_participant_jid* jid)
{
    // Without a list the one device comes from the raw JID, which fill_participant must have
    // copied in before.
    if (!jid)
        return ko_jid_create_device_from_raw(group->pool, &participant->device.jid, participant->info.device_raw_jid) ==
               PJ_SUCCESS;

    if (jid->device_count == 0 || jid->device_count > KO_MAX_PARTICIPANT_DEVICES) {
        pj_invalid_arg();
        return false;
    }
    participant->privacy_token = jid->privacy_token;
    // A single device is kept in device.jid alone; the list and its count stay empty.
    if (jid->device_count == 1)
        return ko_jid_clone(group->pool, &participant->device.jid, jid->devices[0]) == PJ_SUCCESS;

    participant->devices =
        static_cast<device_info*>(pj_pool_calloc(group->pool, jid->device_count, sizeof(device_info)));
    if (!participant->devices)
        return false;
    for (size_t i = 0; i < jid->device_count; i++) {
        device_info* entry = new (&participant->devices[i]) device_info;
        if (ko_jid_clone(group->pool, &entry->jid, jid->devices[i]) != PJ_SUCCESS)
            return false;
    }
    // Set after the last clone, so that the count doesn't cover entries that weren't filled. The
    // first device also serves as the participant's main one and shares its JID with the list.
    participant->device_count = jid->device_count;
    participant->device.jid = participant->devices[0].jid;
    return true;
}

bool set_up_self(ko_call_ctx* ctx, ko_call_participant* self)
{
    const ko_screen_size screen = ko_call_engine().screen_size;
    self->device.screen_width = screen.width;
    self->device.screen_height = screen.height;
    self->device.capability = voip_capabilities_of_self(ctx->app_settings);
    self->info.is_audio_video_switch_supported = true;
    self->info.is_audio_video_switch_enabled = ctx->app_settings.audio_video_switch;
    return create_own_rate_controls(&ctx->context, self->media) == PJ_SUCCESS;
}

/// The user calls one of its own other devices: the call's peer is who really answers.
bool update_peer_of_call_to_oneself(ko_call_ctx* ctx, const ko_call_participant* peer)
{
    ko_call_identities& who = ctx->identities;
    // The count is still 1 while the first peer is being made, as a participant isn't counted
    // until it is complete. Later peers leave the identities alone.
    if (ctx->group_call->participant_count != 1 || !who.self_user || !ko_jid_equal(who.self_user, who.peer_user))
        return true;

    PJ_LOG(3, SENDER, "ko_call_group_create_participant updating peer jid to: %s", peer->log_text);
    const ko_jid* peer_user = nullptr;
    // Made before the lock and before any change, so a failure leaves the call's identities as
    // they were.
    if (ko_call_user_jid_from_string(ctx->group_call->pool, &peer_user, peer->info.device_raw_jid) != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "ko_call_group_create_participant failed: create peer user jid from peer device raw jid");
        return false;
    }
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    std::ranges::copy(peer->info.device_raw_jid, who.peer_jid_text);
    std::ranges::copy(peer->info.device_raw_jid, who.peer_device_jid_text);
    who.peer_user = who.initial_peer_user = peer_user;
    return true;
}

/// Everything but the count: a participant that could not be completed leaves nothing behind.
bool fill_participant(ko_call_ctx* ctx, ko_call_participant* participant, const ko_jid* user, const ko_jid* device,
                      const ko_call_participant_jid* jid, ko_participant_state state)
{
    ko_call_participant_info& info = participant->info;
    // The raw JID goes first: the log text, the device set-up and the call to oneself read it from
    // here.
    pj_strncpy_status(info.device_raw_jid, sizeof info.device_raw_jid, device->raw_text.ptr);
    pj_strncpy_status(participant->log_text, sizeof participant->log_text, ko_jid_short_for_log(info.device_raw_jid));
    participant->user_jid = user;
    ko_jid_copy_from(&info.jid, user);
    info.state = state;
    if (is_in_call_log(ctx, user))
        participant->absent_msec = ctx->group_call->update_msec;
    info.video_state = ctx->video.is_enabled ? kVideoStateEnabled : kVideoStateDisabled;
    info.is_video_subscribed = true;
    participant->media->vid_stream_slot[0].is_wanted = true;
    if (participant_is_ringing(participant))
        participant->ring_start = pj_now();

    // Compared by device and not by user, so another device of the same user isn't taken for this
    // one.
    info.is_self = ko_jid_equal(device, ctx->identities.self_device);
    if (info.is_self) {
        if (!set_up_self(ctx, participant))
            return false;
    } else {
        info.order_id = next_order_id(ctx->group_call);
        if (!update_peer_of_call_to_oneself(ctx, participant))
            return false;
    }
    if (!set_devices(ctx->group_call, participant, jid))
        return false;
    if (call_generate_device_ssrcs_for_participant(participant, ctx->identities.call_id) != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "Error generating multi-device ssrcs for participant %s", participant->log_text);
        return false;
    }
    return true;
}

}  // namespace

pj_status_t group_call_create(pj_pool_t* pool, ko_call_ctx* ctx, ko_group_call** out)
{
    if (!pool || !ctx || !out)
        return pj_invalid_arg();
    auto* group = pj_pool_new<ko_group_call>(pool);
    if (!group)
        return PJ_ENOMEM;
    group->pool = pool;
    group->call_ctx = ctx;
    pj_list_init(&group->call_logs);
    // Two slots at once, enough for a call between two. On failure the caller gets no group, and
    // what was allocated stays with the pool.
    if (!add_slot(group) || !add_slot(group))
        return PJ_ENOMEM;
    *out = group;
    return PJ_SUCCESS;
}

ko_call_participant* ko_call_group_create_participant(ko_call_ctx* ctx, const ko_jid* device,
                                                      const ko_call_participant_jid* jid, ko_participant_state state)
{
    if (!ctx || !ctx->group_call || !device || !participant_state_in_call(state)) {
        pj_invalid_arg();
        return nullptr;
    }
    if (!ko_system_context_stream_mutex_is_held())
        return nullptr;

    ko_group_call* group = ctx->group_call;
    const ko_jid* user = nullptr;
    if (ko_jid_user_from_device(group->pool, &user, device) != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "ko_call_group_create_participant failed: cannot create user jid");
        return nullptr;
    }
    // Looked for before a slot is taken, so a duplicate uses none up.
    if (call_find_participant(ctx, user)) {
        const std::string_view name = ko_jid_get_redacted(user);
        PJ_LOG(3, SENDER, "ko_call_group_create_participant failed: participant %.*s already exists",
               static_cast<int>(name.size()), name.data());
        return nullptr;
    }

    ko_call_participant* participant = take_free_slot(ctx);
    if (!participant)
        return nullptr;
    if (!fill_participant(ctx, participant, user, device, jid, state)) {
        // The participant isn't counted and group->self isn't set yet, so the group itself needs
        // no correction.
        clear_slot(participant);
        return nullptr;
    }
    group->participant_count++;
    if (participant->info.is_self)
        group->self = participant;
    call_update_call_log_item(ctx, participant);
    PJ_LOG(4, SENDER, "ko_call_group_create_participant for %s, state %s, participant count %d", participant->log_text,
           participant_state_name(state), group->participant_count);
    return participant;
}

pj_status_t ko_call_group_destroy_participant(ko_call_ctx* ctx, ko_call_participant* participant, bool keep_record)
{
    if (!ctx || !ctx->group_call)
        return pj_invalid_arg(PJ_EBUG);
    if (!ko_system_context_stream_mutex_is_held())
        return PJ_EBUG;
    // An empty slot is a success, which lets take_free_slot call this for whatever slot it finds.
    if (!participant_in_use(participant))
        return PJ_SUCCESS;

    const pj_timestamp start = pj_now();
    PJ_LOG(4, SENDER, "ko_call_group_destroy_participant '%s' Enter", participant->log_text);
    {
        // Remembered to tell afterwards whether the slot still holds the same participant:
        // clear_slot resets this pointer.
        const ko_jid* user = participant->user_jid;
        const media_workers_pause pause(&ctx->context);
        if (participant->user_jid != user)
            return KO_ECALL_NOT_ACTIVE;  // it was destroyed while the pause gave the mutexes up

        end_participant_media(&ctx->context, participant_snapshot_of(participant), !keep_record);
    }

    // Done with keep_record as well: the record may stay, but its keys and its sent offer may not.
    // The offer is wiped before its pointer is dropped, since nothing here would lead to it
    // afterwards.
    participant->keys = {};
    if (participant->sent_offer)
        pj_wipe(participant->sent_offer, sizeof *participant->sent_offer);
    participant->sent_offer = nullptr;
    if (!keep_record) {
        // Must come before clear_slot, or the group would go on naming an empty record as self. Of
        // three participants two are counted after this, while a kept record leaves the count at
        // 3.
        if (ctx->group_call->self == participant)
            ctx->group_call->self = nullptr;
        ctx->group_call->participant_count--;
        clear_slot(participant);
    }
    PJ_LOG(4, SENDER, "ko_call_group_destroy_participant Exit, elapsed %u ms", pj_msec_since(start));
    return PJ_SUCCESS;
}

pj_status_t call_ensure_self_participant(ko_call_ctx* ctx)
{
    ko_group_call* group = ctx->group_call;
    // The text is made once and kept. The connection limit is reset each time this function runs,
    // the transaction id only when nobody is there yet.
    if (!group->call_id_text[0])
        call_id_make(ctx->identities.call_id, group->call_id_text);
    group->connected_limit = 0;
    if (group->participant_count == 0) {
        group->transaction_id = 0;
        ko_call_group_create_participant(ctx, ctx->identities.self_device, nullptr,
                                         ctx->is_caller ? kParticipantStateCreating : kParticipantStateOutgoing);
    }
    // The result of the creation above isn't looked at; a missing self participant shows here,
    // whatever the reason.
    return call_get_self(ctx) ? PJ_SUCCESS : pj_invalid_arg(PJ_EUNKNOWN);
}

pj_status_t call_create_participants_for_1_to_1_call(ko_call_ctx* ctx, const ko_jid* peer_device,
                                                     const ko_call_participant_jid* peer)
{
    if (ctx->group_call->participant_count > 0)
        return PJ_SUCCESS;
    if (const pj_status_t status = call_ensure_self_participant(ctx); status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "call_create_participants_for_1_to_1_call: self participant not created");
        return status;
    }
    // The reverse of what the self participant gets: a caller is Creating and its peer Outgoing,
    // while the called side is Outgoing and its peer Creating.
    const ko_participant_state state = ctx->is_caller ? kParticipantStateOutgoing : kParticipantStateCreating;
    return ko_call_group_create_participant(ctx, peer_device, peer, state) ? PJ_SUCCESS : PJ_EUNKNOWN;
}

pj_status_t call_create_participants_for_n_way_group_call(ko_call_ctx* ctx,
                                                          const ko_call_participant_jid* const* invitees, size_t count,
                                                          ko_participant_state state)
{
    ctx->group_call->invitee_count = static_cast<int32_t>(count);
    if (const pj_status_t status = call_ensure_self_participant(ctx); status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "call_create_participants_for_n_way_group_call: self participant not created");
        return status;
    }
    for (size_t i = 0; i < count; i++) {
        // An invitee needs at least one device, as the first one names the user. One that can't be
        // made, a duplicate included, ends the loop; those made before it stay in the call.
        ko_call_participant* participant =
            ko_call_group_create_participant(ctx, invitees[i]->devices[0], invitees[i], state);
        if (!participant)
            return PJ_EUNKNOWN;
        participant->info.is_invited_by_self = ctx->is_caller;
    }
    return PJ_SUCCESS;
}
