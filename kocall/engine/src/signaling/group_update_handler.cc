/// Who is in a group call, and the keys of its members.

#include <algorithm>
#include <span>

#include <pj/log.h>
#include <pj/status.h>

#include "records/message_records.h"
#include "reports/call_reports.h"
#include "signaling/app_events.h"
#include "signaling/call_end.h"
#include "signaling/call_progress.h"
#include "signaling/message_handlers.h"
#include "signaling/message_makers.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/group_housekeeping.h"
#include "state/group_info.h"
#include "state/own_side.h"

namespace {

// Applies what a group update says about participants, relays and parameters to the current call,
// or ends the call when the update calls for it. The handler at the bottom sorts updates into too
// early, empty, out of date, too full and new, and hands a new one to apply_update. The
// transaction id in ctx->group_call separates old from new. Applying an update may end the call,
// so a ko_call_watch is asked between steps, and KO_ECALL_NOT_ACTIVE carries that outcome up to
// the handler.
constexpr char SENDER[] = "ko_call_signaling";

// ---- group updates ----

/// Such an update brings relays, parameters and perhaps the wish for a new key.
bool is_critical(const group_update_message& message)
{
    // The relay count is the sole mark of a critical update. Without relays, the parameters and
    // fieldstat of the message are left unused.
    return message.relay_info.relays.count > 0;
}

/// The link's token lets anyone join: four characters of it are enough for a log line.
void log_update(const group_update_message& message)
{
    const call_group_info& group = message.group_info;
    if (!is_critical(message)) {
        PJ_LOG(3, SENDER, "Handle MESSAGE GroupUpdate call_id: %s (count: %u, transaction_id: %d, media_type: %s)",
               message.call_id, group.participant_count, group.transaction_id, media_type_name(group.media_type));
        return;
    }
    PJ_LOG(3, SENDER,
           "Handle MESSAGE CriticalGroupUpdate call_id: %s (count: %u, transaction_id: %d, rekey: %d, media_type: %s, "
           "relay_transaction_id: %d, connected_limit: %d, link_token: %.4s, self_bad_asn: %d, user_rating_interval: "
           "%d, upload_fieldstat: %d)",
           message.call_id, group.participant_count, group.transaction_id, group.rekey,
           media_type_name(group.media_type), message.relay_info.transaction_id, group.connected_limit,
           group.link_token, message.fieldstat.self_bad_asn, message.fieldstat.user_rating_interval,
           message.fieldstat.upload_fieldstat);
}

bool is_too_large(const call_group_info& group)
{
    // Entries that are not connected don't count: 33 connected ones are too many, 32 with others
    // still being called are not. The caller must have checked participant_count against the array
    // first, because first() does not.
    constexpr ptrdiff_t MAX_CONNECTED = 32;
    const auto entries = std::span(group.participants).first(group.participant_count);
    return std::ranges::count(entries, kParticipantStateConnected, &group_participant_info::state) > MAX_CONNECTED;
}

void end_call_as_told(ko_call_ctx* ctx)
{
    // The watch has to exist before the event goes out: if the call ends while the event is
    // handled, it must not be ended a second time.
    const ko_call_watch call(ctx);
    ko_call_send_event<KO_EVENT_CALL_TERMINATE_RECEIVED>(ctx);
    if (!call.is_over())
        end_current_call(ctx);
}

void leave_call_that_is_full(ko_call_ctx* ctx)
{
    PJ_LOG(1, SENDER, "handle_group_update: group call size exceeds maximum, terminate call");
    make_and_send_terminate_msg(ctx, "group_size_exceed");
    {
        // The reason is set before the call is ended, and the block gives the mutex back before
        // the event is sent.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->outcome.end_reason = kCallEndReasonCallIsFull;
    }
    end_call_as_told(ctx);
}

void tell_joinable_change(ko_call_ctx* ctx, const group_update_message& message)
{
    if (ctx->app_settings.joinable_log_option != 0)
        set_call_joinable(ctx, ctx->group.is_joinable, true, &message.group_info);
    else
        send_joinable_call_log_update_for_message(ctx, &message);
}

/// A call that is reached through a link gets its identity from the service.
pj_status_t take_identity_of_link_call(ko_call_ctx* ctx, const group_update_message& message)
{
    // The id "default" stands until the service has named the call. An empty token is refused
    // first, so that it can't match a context without a link.
    const std::string_view token = message.group_info.link_token;
    if (token.empty() || token != ctx->link.token || std::string_view(ctx->identities.call_id) != "default")
        return PJ_SUCCESS;
    const pj_status_t status = copy_call_id_and_creator_jid_to_ctx(ctx, message);
    if (status != PJ_SUCCESS)
        PJ_LOG(2, SENDER, "handle_group_update: failed to fill call_id or creator_jid, error: %d", status);
    return status;
}

pj_status_t apply_update(ko_call_ctx* ctx, const group_update_message& message)
{
    if (const pj_status_t status = take_identity_of_link_call(ctx, message); status != PJ_SUCCESS)
        return status;
    const ko_call_watch call(ctx);
    // A plain update leaves the values of the last critical one in place.
    if (is_critical(message))
        ctx->signaling.fieldstat = message.fieldstat;
    if (call_check_group_segment_change(ctx, message))
        prepare_ko_call_fieldstats(ctx, kReportBecomesGroupCall);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;

    group_info_changes changes;
    const pj_status_t status =
        call_update_participants(ctx, message.group_info, kCallMessageGroupUpdate,
                                 is_critical(message) ? message.voip_params : nullptr, &message.relay_info, &changes);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    // Time and number are taken over even if the update failed. The dispatcher compares this time
    // with that of early reports, to tell news from what is already settled.
    ctx->group_call->update_msec = message.sent_msec;
    // The number of an update from the other side never keeps out what the service says next.
    if (!is_from_service(message))
        ctx->group_call->transaction_id = 0;
    if (status != PJ_SUCCESS)
        return status;
    if (ctx->group.is_joinable && changes.is_participant_new)
        tell_joinable_change(ctx, message);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    if (is_critical(message))
        create_or_update_ts_logger(ctx, message.relay_info.ts_log, true, true);
    if (changes.is_leaving_tone_played && !ctx->group.is_group_call && ctx->pip.is_on)
        set_pip_mode(ctx, true);
    return post_process_group_info(ctx);
}

/// Its relays may be newer than those in use all the same.
void apply_obsolete_update(ko_call_ctx* ctx, const group_update_message& message)
{
    const char* kind = is_critical(message) ? "critical" : "";
    PJ_LOG(4, SENDER,
           "handle_group_update: received obsolete %s group update message with transaction id %d, current %d", kind,
           message.group_info.transaction_id, ctx->group_call->transaction_id);
    if (is_critical(message)) {
        ctx->signaling.late_critical_updates++;
        // The relays have a number of their own. With group id 7 against a current 9, but relay id
        // 4 against 3, the critical part is still applied as long as a peer is connected.
        if (message.relay_info.transaction_id > ctx->relays.transaction_id && call_count_connected_peers(ctx) > 0) {
            const pj_status_t status = call_update_critical_group_info(
                ctx, message.group_info, message.voip_params, &message.relay_info, kCallMessageGroupUpdate, {});
            if (status != KO_ECALL_NOT_ACTIVE)
                post_process_group_info(ctx);
            return;
        }
        // Counted as dropped, although relays that are already known may still be updated from it.
        ctx->signaling.dropped_critical_updates++;
        if (call_count_connected_peers(ctx) > 0)
            call_update_for_known_relays(ctx, message.group_info);
    }
    PJ_LOG(2, SENDER, "handle_group_update: dropping obsolete %s group update message", kind);
}

}  // namespace

pj_status_t handle_group_update(ko_call_ctx* ctx, const group_update_message& message)
{
    const call_group_info& group = message.group_info;
    log_update(message);
    if (ctx->state == kCallStateNone || (ctx->state == kCallStateReceivedCall && !call_is_group(ctx))) {
        PJ_LOG(2, SENDER, "handle_group_update: received group update before one to one call is active, ignore");
        return PJ_EIGNORED;
    }
    // Reset before the update is judged, so an obsolete one clears these too.
    ctx->peer.device_class = 0;
    ctx->peer.wants_test_bucket = false;
    // No participants means that the call is over. This comes before the comparison of ids, so it
    // holds whatever number the update has.
    if (group.participant_count == 0) {
        end_call_as_told(ctx);
        return PJ_SUCCESS;
    }
    if (group.participant_count > KO_MAX_PARTICIPANTS)
        return pj_invalid_arg(PJ_EBUG);
    // An equal id is a repetition: with 5 current, 5 is obsolete and 6 is new. After an update
    // from the other side the current id is 0, so 1 is enough.
    if (group.transaction_id <= ctx->group_call->transaction_id) {
        apply_obsolete_update(ctx, message);
        return PJ_EIGNORED;
    }
    // Checked after the ids, so that an old list can't end a call that has shrunk since.
    if (is_too_large(group)) {
        leave_call_that_is_full(ctx);
        return PJ_EINVAL;
    }
    const pj_status_t status = apply_update(ctx, message);
    // If the call ended while the update was applied, the message has still been dealt with, so
    // this is no error for the caller.
    return status == KO_ECALL_NOT_ACTIVE ? PJ_SUCCESS : status;
}
