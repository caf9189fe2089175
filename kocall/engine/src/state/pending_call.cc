/// A second call, while it waits for the end of the first.

#include "state/pending_call.h"

#include <algorithm>
#include <span>
#include <utility>

#include <ko/call_events.h>
#include <ko/ids.h>
#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/list.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjlib-util/wipe.h>
#include <pjmedia/tone_playback.h>

#include "records/message_records.h"
#include "signaling/app_events.h"
#include "signaling/reject_maker.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/message_buffer.h"

namespace {

// Keeps one further incoming call while the present one goes on. The offer makes a record in
// `waiting`, and that offer and the later messages are copied into the record's pool in the order
// they came. When the first call is over, the record is taken out and its messages go through the
// engine's message handler as if they had just arrived. A reject or a terminate ends the wait
// instead: it sets `result`, tells the application, and then releases the record, in that order.
constexpr char SENDER[] = "ko_call";
/// More than any call has before it is answered.
constexpr size_t MOST_MESSAGES = 200;

// Events take the address of their value, so these have to be objects with static lifetime.
constexpr int32_t CALL_WAITS = 1;
constexpr int32_t CALL_WAITS_NO_LONGER = 4;

// The list links are the base class, so an entry can be in one list at a time. The length is kept
// for wiping the copy and for handing it to the message handler.
struct buffered_message : pj_list {
    call_message_header* message = nullptr;
    size_t length = 0;
};

/// Lives in its own pool, with the messages.
struct pending_call {
    // Owns this struct too: after the pool is released, the record must not be touched.
    pj_pool_t* pool = nullptr;
    char call_id[KO_CALL_ID_SIZE] = {};
    char caller_text[KO_JID_TEXT_SIZE] = {};
    // Cloned into the pool, or null if the offer names no creator.
    const ko_jid* creator = nullptr;
    // At least 1 once the record is filled, and it does not count this user. More than 1 makes it
    // a group for the reject message.
    uint32_t participant_count = 0;
    char participants[KO_MAX_PARTICIPANTS][KO_JID_TEXT_SIZE] = {};  ///< the caller first
    bool has_video = false;
    ko_call_log_result result = kCallLogInvalid;  ///< none while it waits
    // Null for a call between two, for a group call without a group jid, and when the own call is
    // made from the same group.
    const ko_jid* group = nullptr;
    bool is_joinable_group = false;
    char link_token[KO_LINK_TOKEN_SIZE] = {};
    char scheduled_id[KO_CALL_ID_SIZE] = {};
    pj_list messages;  ///< buffered_message, the offer first
    size_t message_count = 0;
};

/// Guarded by the stream mutex.
pending_call* waiting = nullptr;

/// Messages may hold keys.
void release(pending_call* call)
{
    // Has to come before the release, which gives the memory back without clearing it.
    for (const buffered_message* entry : pj_list_items<buffered_message>(&call->messages))
        pj_wipe(entry->message, entry->length);
    pj_pool_release(call->pool);
}

void clear_pending_call(ko_call_ctx* ctx)
{
    // `waiting` is emptied before the record is released, so it never points into a pool that is
    // gone.
    if (pending_call* call = std::exchange(waiting, nullptr))
        release(call);
    if (ctx->media.tones)
        tone_playback_manager_stop_tone(ctx->media.tones, kToneTypeIncomingPendingCall);
}

/// False also while the application is told that the call is over. It may do anything then.
bool still_waits()
{
    // The result is set before the events go out. If the application rejects the call from inside
    // such an event, it is refused here, and the record is not released while it is still in use.
    return waiting && waiting->result == kCallLogInvalid;
}

const offer_message* buffered_offer(const pending_call& call)
{
    // Finds the first offer, also after repeated ones were added behind it. There is none just
    // when the very first could not be buffered.
    for (const buffered_message* entry : pj_list_items<buffered_message>(&call.messages))
        if (entry->message->type == kCallMessageOffer)
            return static_cast<const offer_message*>(entry->message);
    return nullptr;
}

pj_status_t buffer_message(pending_call* call, const call_message_header* message, size_t length)
{
    if (call->message_count == MOST_MESSAGES)
        return PJ_ETOOMANY;
    PJ_LOG(4, SENDER, "Buffer message for pending call type:%s caller:%s id:%s", call_message_type_name(message->type),
           ko_jid_short_for_log(message->target_jid_text), message->call_id);
    // Entry and copy both lie in the call's pool, so the caller may drop its message afterwards.
    // If either can't be made, the list stays unchanged.
    auto* entry = pj_pool_new<buffered_message>(call->pool);
    call_message_header* copy = entry ? call_info_clone(call->pool, message, length) : nullptr;
    if (!copy)
        return PJ_ENOMEM;
    entry->message = copy;
    entry->length = length;
    pj_list_push_back(&call->messages, entry);
    call->message_count++;
    return PJ_SUCCESS;
}

/// The service, this user's other devices, and those who are in the call. Of these only the caller takes it back.
bool may_speak(const ko_call_ctx* ctx, const pending_call& call, const call_message_header& message)
{
    // Messages from the service pass before the offer is looked at.
    if (is_from_service(message))
        return true;
    const offer_message* offer = buffered_offer(call);
    const ko_jid* sender = message.target_user_jid;
    if (!offer || !sender)
        return false;
    const auto members = std::span(offer->group_info.participants).first(offer->group_info.participant_count);
    // Example: A calls B and this user. A terminate from A, or from this user's own devices, ends
    // the wait, while one from B is ignored. Other messages from B are buffered.
    return ko_jid_equal(sender, offer->target_user_jid) || ko_jid_equal(sender, ctx->identities.self_user) ||
           (message.type != kCallMessageTerminate &&
            std::ranges::any_of(members, [&](const auto& member) { return ko_jid_equal(sender, member.jid); }));
}

// ---- a call begins to wait ----

void copy_text(char (&out)[KO_JID_TEXT_SIZE], const ko_jid* jid)
{
    // Without a jid the text stays as it was, which is empty for the callers here.
    if (jid)
        pj_strncpy_status(out, sizeof out, jid->raw_text.ptr);
}

void fill_participants(const ko_call_ctx* ctx, const offer_message& offer, pending_call* call)
{
    const call_group_info& group = offer.group_info;
    for (uint32_t i = 0; i < group.participant_count; i++) {
        const ko_jid* user = group.participants[i].jid;
        // This user takes no slot, so the count is that of the others.
        if (!user || ko_jid_equal(user, ctx->identities.self_user))
            continue;
        copy_text(call->participants[call->participant_count], user);
        // Brings the caller to the front. With B, A, C in the offer and A calling, slot 1 gets A
        // and is swapped with slot 0, which gives A, B, C. If the caller comes first, the slot is
        // swapped with itself.
        if (ko_jid_equal(user, offer.target_user_jid))
            std::swap(call->participants[0], call->participants[call->participant_count]);
        call->participant_count++;
    }
    // An offer between two lists no participants, so the caller alone makes a count of 1.
    if (call->participant_count == 0)
        copy_text(call->participants[call->participant_count++], offer.target_user_jid);
}

/// The group that the own call is made from can't have a second one: the new call goes on without it.
bool names_own_group(const ko_call_ctx* ctx, const offer_message& offer)
{
    return offer.group_info.participant_count > 0 && offer.group_jid && ctx->state != kCallStateCalling &&
           ko_jid_equal(offer.group_jid, ctx->identities.group);
}

pj_status_t fill_call(ko_call_ctx* ctx, const offer_message& offer, pending_call* call)
{
    // Whether it is a group depends on the listed participants, not on the group jid.
    const bool is_group = offer.group_info.participant_count > 0;
    std::ranges::copy(offer.call_id, call->call_id);
    std::ranges::copy(offer.target_jid_text, call->caller_text);
    call->has_video = offer.video_count > 0;
    call->is_joinable_group = is_group && offer.is_joinable;
    if (app_settings_group_lonely_wait_enabled(ctx->app_settings))
        std::ranges::copy(offer.group_info.link_token, call->link_token);
    if (ctx->app_settings.enable_scheduled_id)
        std::ranges::copy(offer.scheduled_id, call->scheduled_id);
    fill_participants(ctx, offer, call);

    if (offer.call_creator) {
        // The offer belongs to whoever passed it in, so its jid is cloned to outlive it.
        if (const pj_status_t status = ko_jid_clone(call->pool, &call->creator, offer.call_creator)) {
            PJ_LOG(1, SENDER, "handle_pending_call_offer failed to create call_creator_device_jid for pending call");
            return status;
        }
    }
    if (!is_group || !offer.group_jid || names_own_group(ctx, offer))
        return PJ_SUCCESS;
    return ko_jid_clone(call->pool, &call->group, offer.group_jid);
}

pj_status_t create_call(ko_call_ctx* ctx, const offer_message& offer)
{
    pj_pool_t* pool = pj_pool_create(ko_call_engine().pool_factory, "pending_call", 1000, 1000);
    if (!pool)
        return PJ_ENOMEM;
    auto* call = pj_pool_new<pending_call>(pool);
    // Without a record, release() can't be used, and the pool goes back directly.
    if (!call) {
        pj_pool_release(pool);
        return PJ_ENOMEM;
    }
    call->pool = pool;
    // Must be done before fill_call: if that fails, release() walks the list.
    pj_list_init(&call->messages);
    const pj_status_t status = fill_call(ctx, offer, call);
    // Published when it is complete, so a half-filled record is never seen as a waiting call.
    if (status == PJ_SUCCESS)
        waiting = call;
    else
        release(call);
    return status;
}

pj_status_t handle_offer_of_pending_call(ko_call_ctx* ctx, const offer_message& offer)
{
    // Remembered now, because `waiting` is set afterwards in both cases. A repeated offer is
    // buffered, but the record keeps what it took from the first.
    const bool is_new = !waiting;
    if (is_new) {
        if (const pj_status_t status = create_call(ctx, offer))
            return status;
    }
    ctx->pending.calls++;

    const pj_status_t status = buffer_message(waiting, &offer, sizeof offer);
    if (status != PJ_SUCCESS) {
        // A call without its offer could not be taken up later, so it is dropped. If just a repeat
        // failed to fit, the call goes on waiting.
        if (!buffered_offer(*waiting))
            clear_pending_call(ctx);
        return status;
    }
    if (names_own_group(ctx, offer)) {
        // The list is circular, so `prev` of its head is the copy that was just added. The group
        // is removed from that copy, and the offer that was passed in stays as it is.
        auto* last = static_cast<buffered_message*>(waiting->messages.prev);
        static_cast<offer_message*>(last->message)->group_jid = nullptr;
        const ko_call_watch call(ctx);
        if (is_new)
            ko_call_send_event<KO_EVENT_LINKED_GROUP_CALL_DOWNGRADED>(ctx);
        if (call.is_over())
            return PJ_SUCCESS;  // the application ended it, and the other call has come in
    }
    if (ctx->media.tones)
        tone_playback_manager_start_tone(ctx->media.tones, kToneTypeIncomingPendingCall);
    ko_call_send_event<KO_EVENT_CALL_WAITING_STATE_CHANGED>(ctx, &CALL_WAITS);
    return PJ_SUCCESS;
}

/// The caller gave up, or another device of this user has dealt with the call.
void handle_terminate_of_pending_call(ko_call_ctx* ctx, const call_message_header* terminate)
{
    // The cast relies on the caller, which sends just messages of type kCallMessageTerminate here.
    if (is_answered_elsewhere(*static_cast<const terminate_message*>(terminate)))
        message_buffer_settle_call(ko_call_engine().message_buffer, terminate->call_id);
    PJ_LOG(4, SENDER, "handle_pending_call_terminate: Sending call missed event. Clearing pending call with id:%s",
           waiting->call_id);
    // Set before any event, so still_waits() is already false while the application is told.
    waiting->result = kCallLogMissed;
    ctx->pending.terminated++;
    if (const offer_message* offer = buffered_offer(*waiting)) {
        message_buffer_refuse_call(ko_call_engine().message_buffer, offer->group_info.participant_count > 0,
                                   offer->call_id);
        send_call_missed_event(ctx, *offer);
    }
    ko_call_send_event<KO_EVENT_CALL_WAITING_STATE_CHANGED>(ctx, &CALL_WAITS_NO_LONGER);
    if (waiting->is_joinable_group)
        send_joinable_call_log_update_for_message(ctx, terminate);
    // Comes last: the events and the log update above still read the record and its offer, and
    // pending_call_fill_info can report the result during them.
    clear_pending_call(ctx);
}

// Without a participant the answer is no.
bool is_upgrade_requested(const ko_call_participant* participant)
{
    return participant && participant->info.video_state == kVideoStateUpgradeRequest;
}

}  // namespace

// ---- questions ----

bool pending_call_exists()
{
    // Also true while the end of the call is being announced, unlike still_waits().
    return waiting != nullptr;
}

bool pending_call_matches(const char* call_id)
{
    // Compares the text, not the pointer; call_id must not be null.
    return waiting && std::string_view(waiting->call_id) == call_id;
}

bool pending_call_is_video()
{
    return waiting && waiting->has_video;
}

bool pending_call_should_handle(const ko_call_ctx* ctx, const offer_message& offer)
{
    if (!ctx->voip_params->enable_pending_call || !is_call_connected_state(ctx->state))
        return false;
    // Between two, a wish for video that is still open on either side keeps a second call from
    // waiting.
    if (!call_is_group(ctx) &&
        (is_upgrade_requested(call_get_self(ctx)) || is_upgrade_requested(call_get_peer_participant(ctx))))
        return false;
    // There is room for one call. While it waits, an offer passes just with the same call id, as a
    // repeat.
    return !waiting || pending_call_matches(offer.call_id);
}

void pending_call_fill_info(const ko_call_ctx* ctx, ko_call_waiting_info* info)
{
    *info = {};
    // The info stays empty if nothing waits, and also if the waiting call has the id of the
    // present one.
    if (!waiting || pending_call_matches(ctx->identities.call_id))
        return;
    const pending_call& call = *waiting;
    info->type = 1;
    std::ranges::copy(call.call_id, info->call_id);
    info->peer_count = static_cast<int32_t>(call.participant_count);
    // Copies the whole table with its unused slots, so both arrays must have the same layout.
    std::memcpy(info->peer_raw_jids, call.participants, sizeof info->peer_raw_jids);
    info->video_enabled = info->call_log_info.video_enabled = call.has_video;
    // True after reject_pending_call. A terminate sets kCallLogMissed, which leaves this false.
    info->is_ended_by_self = call.result == kCallLogRejected;
    info->call_log_info.result = call.result;
    info->call_log_info.caller_status = 1;
    std::ranges::copy(call.caller_text, info->call_log_info.initial_peer_raw_jid);
    info->is_joinable_group = call.is_joinable_group;
    copy_text(info->group_raw_jid, call.group);
    std::ranges::copy(call.link_token, info->link_token);
    std::ranges::copy(call.scheduled_id, info->scheduled_call_id);
}

// ---- messages ----

pj_status_t handle_pending_call_message(ko_call_ctx* ctx, const call_message_header* message, size_t length)
{
    if (!ctx->voip_params->enable_pending_call)
        return KO_ECALL_ALREADY_STARTED;
    // An offer's call id is not compared here. Whether it may come in at all is what
    // pending_call_should_handle answers.
    if (message->type == kCallMessageOffer)
        return handle_offer_of_pending_call(ctx, static_cast<const offer_message&>(*message));
    if (!pending_call_matches(message->call_id))
        return KO_ECALL_PENDING_CALL_ID_MISMATCH;
    if (!may_speak(ctx, *waiting, *message)) {
        PJ_LOG(3, SENDER, "ignore %s from a user who is not in the pending call, call_id: %s, peer_jid: %s",
               call_message_type_name(message->type), message->call_id, ko_jid_short_for_log(message->target_jid_text));
        return PJ_EIGNORED;
    }
    // A terminate is acted on at once; the rest is kept for when the call is taken up.
    if (message->type != kCallMessageTerminate)
        return buffer_message(waiting, message, length);
    handle_terminate_of_pending_call(ctx, message);
    return PJ_SUCCESS;
}

pj_status_t maybe_process_pending_call_messages(ko_call_ctx* ctx)
{
    if (!still_waits())
        return PJ_SUCCESS;
    // Taken out first: a message may end the new call at once, which comes back here.
    pending_call* call = std::exchange(waiting, nullptr);

    // From here on this function owns the record, and every way out of the loop leads to the
    // release below.
    pj_status_t status = PJ_SUCCESS;
    for (const buffered_message* entry : pj_list_items<buffered_message>(&call->messages)) {
        const call_message_header& message = *entry->message;
        const char* type = call_message_type_name(message.type);
        const char* caller = ko_jid_short_for_log(message.target_jid_text);
        PJ_LOG(4, SENDER, "Handle buffered message for pending call type:%s caller:%s id:%s", type, caller,
               message.call_id);
        // The messages run in the order they came, with the offer first, since the later ones
        // depend on the call it sets up.
        status = ko_call_engine().message_handler(ctx, &message, entry->length);
        // An ignored message does not stop the others, and does not show in the returned status.
        if (status == PJ_EIGNORED) {
            PJ_LOG(3, SENDER, "Handle buffered message for pending call type:%s caller:%s id:%s is IGNORED", type,
                   caller, message.call_id);
            status = PJ_SUCCESS;
        } else if (status != PJ_SUCCESS) {
            PJ_LOG(1, SENDER,
                   "Error while processing buffered message for pending call type:%s caller:%s id:%s, status: %d", type,
                   caller, message.call_id, status);
            // After a real failure the remaining messages are not handled. They are wiped with the
            // record.
            break;
        }
    }
    // Marked just if the call that is running now is the one that waited: the messages may have
    // ended it, or failed to start it.
    if (is_call_ongoing(ctx) && std::string_view(ctx->identities.call_id) == call->call_id)
        ctx->is_from_pending = true;
    release(call);
    return status;
}

// ---- turning it away ----

pj_status_t reject_pending_call(ko_call_ctx* ctx, const char* call_id, const char* reason)
{
    // Also refuses a call whose end is being announced, though its record still exists.
    if (!still_waits() || !pending_call_matches(call_id))
        return KO_ECALL_PENDING_CALL_ID_MISMATCH;
    waiting->result = kCallLogRejected;
    ctx->pending.rejected++;
    // The arguments point into the record and its buffered offer, so the message has to be sent
    // before the record is cleared.
    const pj_status_t status = make_and_send_reject_msg(ctx, reason,
                                                        {.jid_text = waiting->caller_text,
                                                         .call_creator = waiting->creator,
                                                         .call_id = waiting->call_id,
                                                         .is_group = waiting->participant_count > 1,
                                                         .offer = buffered_offer(*waiting)});
    // The application hears of the end if the reject went out. The record is cleared either way,
    // and the caller gets the status.
    if (status == PJ_SUCCESS)
        ko_call_send_event<KO_EVENT_CALL_WAITING_STATE_CHANGED>(ctx, &CALL_WAITS_NO_LONGER);
    clear_pending_call(ctx);
    return status;
}

void maybe_reject_pending_call(ko_call_ctx* ctx)
{
    // The id lies in the record that is about to be released. It is compared once at the start of
    // reject_pending_call and not read again.
    if (still_waits())
        reject_pending_call(ctx, waiting->call_id);
}
