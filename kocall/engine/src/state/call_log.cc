/// Keeps the entries that a group call leaves in the list of calls.

#include "state/call_log.h"

#include <algorithm>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>

namespace {

// Keeps one entry for each user of a group call in group->call_logs and hands the entries out as
// an array. An update takes the user's entry out, rewrites it and puts it back at an end of the
// list, so the order follows the latest updates and not who came first. The readers walk that same
// list. Entries are made from the group's pool and belong to it.
constexpr char SENDER[] = "ko_call";

ko_call_log_item* find_log_item(ko_group_call* group, const ko_jid* user)
{
    for (auto* item : pj_list_items<ko_call_log_item>(&group->call_logs)) {
        if (ko_jid_equal(item->user, user))
            return item;
    }
    return nullptr;
}

}  // namespace

void call_update_call_log_item(ko_call_ctx* ctx, const ko_call_participant* participant)
{
    // The log hangs on group_call, so a call without one has nowhere to put an entry.
    if (!ctx || !ctx->group_call || !participant) {
        pj_invalid_arg();
        return;
    }
    if (participant->info.is_self)
        return;

    ko_group_call* group = ctx->group_call;
    const ko_call_log_result result = call_log_result_from_participant_state(participant->info.state);
    ko_call_log_item* item = find_log_item(group, participant->user_jid);
    if (item && item->log.result == kCallLogConnected && result != kCallLogConnected)
        return;  // who was there once stays so in the list
    if (item) {
        // Unlinked first, because the same item is pushed again below and must not stand in the
        // list twice.
        pj_list_erase(item);
    } else {
        item = pj_pool_new<ko_call_log_item>(group->pool);
        if (!item)
            return;
        item->user = participant->user_jid;
    }
    // Also renewed for an old entry, so it names the device that the user was last seen with.
    std::ranges::copy(participant->info.device_raw_jid, item->log.raw_jid);
    item->log.result = result;

    // The list begins with whoever called this user.
    const bool is_caller = !ctx->is_caller && result == kCallLogConnected &&
                           ko_jid_equal(participant->user_jid, ctx->identities.initial_peer_user);
    if (is_caller)
        pj_list_push_front(&group->call_logs, item);
    else
        pj_list_push_back(&group->call_logs, item);
    PJ_LOG(4, SENDER, "call_update_call_log_item: added %s [%s] at %s", participant->log_text,
           call_log_result_name(result), is_caller ? "front" : "back");
}

bool is_in_call_log(const ko_call_ctx* ctx, const ko_jid* user)
{
    return find_log_item(ctx->group_call, user) != nullptr;
}

int32_t call_get_group_call_logs(ko_call_ctx* ctx, ko_group_call_log* entries, int32_t capacity)
{
    ko_group_call* group = ctx->group_call;
    if (!group || (!ctx->group.is_created_on_server && group->invitee_count == 0))
        return 0;
    // Without an array the caller learns how many entries there are, and can size one.
    if (!entries)
        return static_cast<int32_t>(pj_list_size(&group->call_logs));

    int32_t count = 0;
    // Two passes put the connected first and keep the list's order within both parts: A missed, B
    // connected, C connected gives B, C, A. With a capacity of 2, A is left out.
    for (const bool is_connected : {true, false}) {
        for (const auto* item : pj_list_items<ko_call_log_item>(&group->call_logs)) {
            if (count < capacity && (item->log.result == kCallLogConnected) == is_connected)
                entries[count++] = item->log;
        }
    }
    PJ_LOG(4, SENDER, "call_get_group_call_logs: %d call logs for group call participants", count);
    return count;
}
