/// Tells the application what messages brought.

#include "signaling/app_events.h"

#include <algorithm>
#include <span>

#include <ko/pool_holder.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>

#include "records/message_records.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/message_buffer.h"

namespace {

constexpr char SENDER[] = "ko_call_signaling";

/// The call is full: nothing changes for others who want to join.
constexpr uint32_t LOBBY_IS_FULL = 462;

}  // namespace

void send_call_missed_event(ko_call_ctx* ctx, const offer_message& offer)
{
    if (!message_buffer_settle_call(ko_call_engine().message_buffer, offer.call_id))
        return;
    PJ_LOG(4, SENDER, "send_call_missed_event begin");
    const ko_pool_holder pool(ko_call_engine().pool_factory, "call_missed_event", 128, 128);
    if (!pool.get()) {
        PJ_LOG(4, SENDER, "send_call_missed_event failed to create pool");
        return;
    }

    ko_call_missed_event event;
    const pj_status_t status = group_info_to_participant_list(pool.get(), &event.participants, offer.group_info);
    if (status == PJ_SUCCESS) {
        pj_strncpy_status(event.call_id, sizeof event.call_id, offer.call_id);
        event.caller = offer.target_user_jid;
        event.peer_platform = offer.peer_platform;
        pj_strncpy_status(event.peer_app_version, sizeof event.peer_app_version, offer.peer_app_version);
        event.is_video_call = offer.video_count > 0;
        event.call_wakeup_source = offer.extra.call_wakeup_source;
        event.is_joinable_group = offer.is_joinable && offer.group_info.participant_count > 2;
        event.group = offer.group_jid;
        event.elapsed_since_offer = offer.elapsed_msec;
        event.offer_time = offer.epoch_msec;
        pj_strncpy_status(event.test_bucket, sizeof event.test_bucket, offer.voip_params->abtest_bucket);
        pj_strncpy_status(event.scheduled_id, sizeof event.scheduled_id, offer.scheduled_id);
        event.silence_reason = offer.silence_reason;
        ko_call_send_event<KO_EVENT_CALL_MISSED>(ctx, &event);
    } else {
        PJ_LOG(1, SENDER, "send_call_missed_event failed to convert group info %d", status);
    }
}

void send_call_reject_received_event(ko_call_ctx* ctx, const ko_jid* sender, const char* call_id, const char* reason)
{
    PJ_LOG(4, SENDER, "send_call_reject_received_event begin");
    ko_call_reject_event event;
    pj_strncpy_status(event.call_id, sizeof event.call_id, call_id);
    event.sender = sender;
    pj_strncpy_status(event.reason, sizeof event.reason, reason);
    ko_call_send_event<KO_EVENT_CALL_REJECT_RECEIVED>(ctx, &event);
}

void send_call_user_removed_event(ko_call_ctx* ctx, const ko_jid* removed, const ko_jid* remover)
{
    const ko_user_removed_event event = {removed, remover};
    ko_call_send_event<KO_EVENT_USER_REMOVED>(ctx, &event);
}

void send_remove_user_failed_event(ko_call_ctx* ctx, const char* call_id, uint32_t error_code, const ko_jid* user)
{
    ko_server_error_event event;
    pj_strncpy_status(event.call_id, sizeof event.call_id, call_id);
    event.code = error_code;
    event.jid = user;
    ko_call_send_event<KO_EVENT_REMOVE_USER_NACK_RECEIVED>(ctx, &event);
}

void send_sync_devices_event(ko_call_ctx* ctx, const offer_ack_message& message)
{
    ko_sync_devices_event event;
    const auto add = [&](const group_participant_info& user) {
        const pj_str_t* raw_jid = ko_jid_get_user_jid_text(user.jid);
        if (!user.phash[0] || !raw_jid || event.count == std::size(event.entries))
            return;
        ko_sync_devices_event::entry& entry = event.entries[event.count++];
        pj_strncpy_status(entry.phash, sizeof entry.phash, user.phash);
        pj_strncpy_status(entry.user_raw_jid, sizeof entry.user_raw_jid, raw_jid->ptr);
    };

    const call_group_info& group = message.group_info;
    std::ranges::for_each(std::span(group.participants).first(group.participant_count), add);
    if (group.participant_count == 0)
        add(message.peer);
    if (event.count > 0)
        ko_call_send_event<KO_EVENT_SYNC_DEVICES>(ctx, &event);
}

// ---- the list of calls that can be joined ----

void send_update_joinable_call_log_event(ko_call_ctx* ctx, ko_joinable_log_event* event, const call_group_info* group)
{
    if (event->kind == 1 || event->kind == 2) {
        if (!group || (event->kind == 1 && !event->sender)) {
            pj_invalid_arg();
            return;
        }
        const auto users = std::span(group->participants).first(group->participant_count);
        if (event->kind == 2 && std::ranges::any_of(users, &group_participant_info::error_code)) {
            pj_invalid_arg();
            return;
        }
        for (const group_participant_info& user : users.first(std::min(users.size(), KO_MAX_SHOWN_PARTICIPANTS)))
            event->participants.entries[event->participants.count++] = {user.jid, user.state};
    }
    ko_call_send_event<KO_EVENT_UPDATE_JOINABLE_CALL_LOG>(ctx, event);
}

void set_call_joinable(ko_call_ctx* ctx, bool joinable, bool force, const call_group_info* group)
{
    if (joinable == ctx->group.is_joinable && !force)
        return;
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->group.is_joinable = joinable;
        ctx->group.was_joinable |= joinable;
    }
    if (ctx->app_settings.joinable_log_option == 0 || (!call_is_group(ctx) && !force))
        return;

    const ko_call_identities& who = ctx->identities;
    ko_joinable_log_event event;
    event.kind = joinable ? 1 : 3;
    event.subkind = joinable ? 2 : 1;
    std::ranges::copy(who.call_id, event.call_id);
    event.creator = who.creator_device;
    event.is_caller = ctx->is_caller;
    event.transaction_id = ctx->group_call ? ctx->group_call->transaction_id : -1;
    event.is_video = ctx->video.is_enabled;
    if (joinable) {
        event.sender = who.peer_user;
        event.group = who.group;
        std::ranges::copy(ctx->link.token, event.link_token);
        std::ranges::copy(who.scheduled_call_id, event.scheduled_id);
    }
    send_update_joinable_call_log_event(ctx, &event, joinable ? group : nullptr);
}

void send_joinable_call_log_update_for_message(ko_call_ctx* ctx, const call_message_header* message)
{
    ko_joinable_log_event event;
    const call_group_info* group = nullptr;
    uint32_t error_code = 0;
    switch (message->type) {
        case kCallMessageGroupUpdate:
            event.kind = 2;
            event.subkind = 2;
            group = &static_cast<const group_update_message*>(message)->group_info;
            break;
        case kCallMessageTerminate:
            if (static_cast<const terminate_message*>(message)->is_joinable ||
                !is_call_id_text(message->target_jid_text))
                return;
            event.kind = 3;
            event.subkind = 1;
            break;
        case kCallMessageHeartbeatAck:
        case kCallMessageLobbyAck:
            error_code = message->type == kCallMessageLobbyAck
                             ? static_cast<const lobby_ack_message*>(message)->error_code
                             : static_cast<const error_ack_message*>(message)->error_code;
            if (error_code == 0 || (message->type == kCallMessageLobbyAck && error_code == LOBBY_IS_FULL))
                return;
            event.kind = 3;
            event.subkind = 3;
            break;
        default:
            return;
    }
    pj_strncpy_status(event.call_id, sizeof event.call_id, message->call_id);
    event.creator = message->call_creator;
    send_update_joinable_call_log_event(ctx, &event, group);
}
