/// The row about a call that others can join, by link or from a group.

#include <memory>

#include <ko/field_stats_manager.h>
#include <pj/log.h>
#include <pj/time.h>

#include "reports/call_report.h"
#include "reports/call_reports.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/group_call.h"

namespace {

// Builds the one row about a joinable call and sends it. prepare_ko_joinable_call_fieldstats
// copies the call's outcome and times under the engine's mutex, and the fill functions then work
// on these copies and on the call's context without the lock. Columns that don't apply are left
// out rather than filled with a zero, so an absent value carries meaning of its own. The row is
// finished before the message that points to it is sent.
constexpr char SENDER[] = "ko_call";

void fill_lobby(const call_report& report)
{
    using enum fs_column;
    const ko_lobby_exit exit = report.outcome.lobby_exit;
    report.add(joinable_legacy_call_result, report.outcome.result);
    report.add(joinable_lobby_exit, exit);
    // The code belongs to a refusal by the service. With another exit the column stays out, so
    // that nobody takes its value for an answer.
    if (exit == kLobbyExitLobbyNack || exit == kLobbyExitAcceptNack || exit == kLobbyExitLinkQueryNack ||
        exit == kLobbyExitLinkJoinNack)
        report.add(joinable_lobby_exit_nack_code, report.outcome.lobby_nack_code);
}

void fill_participants(const call_report& report)
{
    using enum fs_column;
    // Needs a call that has its group_call; the counts below are taken from the same context.
    const ko_group_call& group = *report.ctx->group_call;
    const uint32_t connected = call_count_connected_participants(report.ctx);
    // No limit gives 0 and a limit that is reached gives 1, such as 8 connected of 8. With 5 of 8
    // the column stays unset.
    if (group.connected_limit == 0)
        report.add(joinable_is_call_full, 0);
    else if (connected >= static_cast<uint32_t>(group.connected_limit))
        report.add(joinable_is_call_full, 1);
    report.add(joinable_num_connected_peers, call_count_connected_peers(report.ctx));
    report.add(joinable_num_outgoing_ringing_peers, call_count_ringing_peers(report.ctx));
    report.add(joinable_num_invited_participants, group.participant_count);
}

void fill_answer(const call_report& report)
{
    using enum fs_column;
    const ko_call_ctx& ctx = *report.ctx;
    const ko_call_times& times = report.times;
    // The times below count from the accept, so they need both a sent accept and a stopwatch that
    // was started.
    if (!ctx.signaling.is_accept_sent || !ko_stopwatch_is_running(times.accept_requested))
        return;
    report.add(joinable_time_since_accept_ms, ko_stopwatch_elapsed_ms(times.accept_requested));
    // There are three outcomes: no update gives the flag, an update after the accept gives the
    // time between them, and one that came before it gives neither.
    if (!ctx.signaling.is_critical_group_update_received)
        report.add(joinable_group_accept_no_critical_group_update, 1);
    else if (times.critical_group_update.u64 > times.accept_requested.u64)
        report.add(joinable_group_accept_to_critical_group_update_ms,
                   pj_elapsed_msec(&times.accept_requested, &times.critical_group_update));
}

}  // namespace

void prepare_ko_joinable_call_fieldstats(ko_call_ctx* ctx, ko_joinable_report_reason reason)
{
    using enum fs_column;
    PJ_LOG(3, SENDER, "prepare_ko_joinable_call_fieldstats reason: %d", reason);
    // Owned here until the function returns; the report and the message only point to it.
    const auto row = std::make_unique<field_stats_record>();
    fs_set_field_stat_value(row->num_connected_participants, call_count_connected_participants(ctx),
                            "num_connected_participants");
    call_report report;
    report.ctx = ctx;
    report.row = row.get();
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        // Who did nothing in the lobby missed the call there.
        if (ctx->outcome.result == kCallResultMissed && ctx->outcome.lobby_exit == kLobbyExitNone)
            ctx->outcome.lobby_exit = kLobbyExitMissed;
        // Copied after the correction above, so the row tells of the missed call too. The
        // correction is made in the context itself and stays there for later readers.
        report.outcome = ctx->outcome;
        report.times = ctx->times;
    }
    const ko_call_group_state& group = ctx->group;
    fill_lobby(report);
    report.add(fs_text::joinable_call_random_id, ctx->identities.random_id);
    report.add_unless_zero(joinable_is_rejoin, group.is_rejoin);
    report.add_unless_zero(joinable_is_link_join, group.is_link_join);
    report.add_unless_zero(joinable_is_pending_call, ctx->is_from_pending);
    report.add(joinable_video_enabled, ctx->video.is_enabled);
    fill_participants(report);
    report.add_unless_zero(joinable_joinable_during_call, group.was_joinable);
    report.add_unless_zero(joinable_is_linked_group_call, ctx->identities.group != nullptr);
    report.add_unless_zero(joinable_is_from_call_link, ctx->link.token[0] != '\0');
    // The creator is looked up only when there is a link token.
    report.add_unless_zero(joinable_is_link_creator, ctx->link.token[0] && link_is_self_creator(ctx));
    report.add_unless_zero(joinable_lobby_query_while_connected, group.was_lobby_query_sent_while_connected);
    report.add_unless_zero(joinable_joinable_accept_before_lobby_ack,
                           group.is_rejoin && group.was_accepted_before_lobby_ack);
    // Concerns a rejoin alone: elsewhere a missing acknowledgement from the lobby says nothing
    // here.
    report.add_unless_zero(joinable_joinable_end_call_before_lobby_ack,
                           group.is_rejoin && !group.is_lobby_ack_received);
    fill_answer(report);

    const field_stats_report message = {.data_type = kFieldStatsJoinableCall, .record = row.get()};
    field_stats_manager_send_row(ctx->field_stats, ctx, message);
    PJ_LOG(4, SENDER, "prepare_ko_joinable_call_fieldstats done");
}
