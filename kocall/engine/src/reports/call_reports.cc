/// Reports how a call went: when it is over, and whenever a segment of it is.

#include "reports/call_reports.h"

#include <cmath>
#include <memory>
#include <utility>

#include <ko/field_stats_manager.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/sfu_report.h>

#include "reports/call_report.h"
#include "reports/field_stats_merge.h"
#include "reports/time_series_archive.h"
#include "state/call_terms.h"
#include "state/call_times.h"
#include "state/engine_state.h"
#include "state/group_call.h"

namespace {

// Turns the state of a call into rows and hands them to the field stats manager, when the call
// ends or a segment does. A group call gets one row for each connected peer and then one for this
// side, each made from the whole row so far and the previous one. A call between two is instead
// merged into up to two records, without and with video, which are kept on this side's participant
// until they are sent. The application may end the call while it gets a row, so after each send in
// a report that is not the last the code asks the watch before it goes on. Only then do the
// counters start anew for the next segment.
constexpr char SENDER[] = "ko_call";

/// Values of the column field_stats_row_type.
enum row_type : int32_t { ROW_OF_BOTH = 1, ROW_OF_SELF = 2, ROW_OF_PEER = 3 };

/// Made when there is something to keep: it is large. None when the pool is exhausted.
participant_field_stats* get_field_stats(const ko_call_ctx* ctx, ko_call_participant* participant)
{
    // The memory comes from the pool of the call and is not freed singly. When the allocation
    // fails the pointer stays null, and the next call tries again.
    if (!participant->field_stats)
        participant->field_stats = pj_pool_new<participant_field_stats>(ctx->pool);
    return participant->field_stats;
}

/// The other one of a call between two, also when that one has left it already.
ko_call_participant* find_only_peer(const ko_call_ctx* ctx)
{
    ko_call_participant* found = nullptr;
    // The first peer is taken in any case, and a later one replaces it only if that one is in the
    // call. With one that has left and then one that is present, the present one is found.
    for (ko_call_participant* participant : ko_participants(ctx->group_call))
        if (!participant->info.is_self && (!found || participant_is_in_call(participant)))
            found = participant;
    return found;
}

void send_row(ko_call_ctx* ctx, const field_stats_record& row, bool is_last)
{
    const field_stats_report report = {.data_type = kFieldStatsCall, .is_last = is_last, .record = &row};
    // The manager may drop the row when it samples. Its answer is not looked at, so a dropped row
    // counts as sent here.
    field_stats_manager_send_row(ctx->field_stats, ctx, report);
}

// ---- group calls: a row for each participant and segment ----

/// Room for the rows of one report: a single one is too large for the stack.
struct segment_rows {
    field_stats_record whole;  ///< from the beginning of the call
    field_stats_record segment;
    // Serves as the previous row for a participant that has no record of one.
    const field_stats_record nothing;
};

pj_status_t fill_group_call_segment_field_stats(ko_call_ctx* ctx, ko_call_participant* participant, bool is_last,
                                                segment_rows* rows)
{
    using enum fs_column;
    const bool is_self = participant->info.is_self;
    const bool has_media = ctx->outcome.result == kCallResultConnected && ctx->state == kCallStateCallActive;
    // A peer without media gets no row, and that is a success, so that the loop over the
    // participants goes on. This side's row is made in any case.
    if (!is_self && !has_media)
        return PJ_SUCCESS;
    field_stats_record& row = rows->whole;
    if (const pj_status_t status = ko_call_get_field_stats(ctx, is_self ? participant : nullptr,
                                                           is_self ? nullptr : participant, is_last, &row)) {
        PJ_LOG(2, SENDER, "Couldn't get field stats. Skip submission");
        return status;
    }
    fs_add_field_stat(row, field_stats_row_type, is_self ? ROW_OF_SELF : ROW_OF_PEER);
    fs_add_field_stat(row, group_call_is_group_call_invitee, ctx->group.is_invitee);
    fs_add_field_stat(row, group_call_segment_idx, ctx->group.segment_index);
    fs_add_field_stat(row, group_call_is_last_segment, is_last);

    // The last report allocates nothing, as no later segment would read it. So stats may be null
    // here, as it also is when the pool is exhausted, and each use below allows for that.
    participant_field_stats* const stats = is_last ? participant->field_stats : get_field_stats(ctx, participant);
    field_stats_record& segment = rows->segment;
    field_stats_make_segment(segment, row, stats ? stats->previous : rows->nothing);
    if (is_self && (ctx->outcome.result == kCallResultConnected || ctx->state == kCallStateCallActive)) {
        // Adds the time of this segment only if more than two were connected. With 30000 ms so far
        // and a segment of 20000 ms, three participants make it 50000 and two leave it at 30000.
        const double group_ms =
            (stats ? stats->group_ms : 0) + (segment.num_connected_participants > 2 ? segment.call_t : 0);
        fs_add_field_stat(segment, group_call_total_call_t_since_call_start, row.call_t);
        fs_add_field_stat(segment, group_call_total_p3_call_t_since_call_start, group_ms);
        if (stats)
            stats->group_ms = group_ms;
    }
    // Must follow the making of the segment, which still needs the old previous row. The whole row
    // is kept, not the segment.
    if (stats && !is_last)
        stats->previous = row;
    // Only this side's row can end the call's statistics. report_group_segment sends it after
    // those of the peers.
    send_row(ctx, segment, is_last && is_self);
    return PJ_SUCCESS;
}

/// What two had kept for the end of their call before others came: the group's rows begin after it.
pj_status_t send_rows_of_two(ko_call_ctx* ctx, participant_field_stats& stats, bool is_last)
{
    const ko_call_watch call(ctx);
    for (field_stats_record*& merged : stats.merged) {
        // The slot is emptied before the row is sent, so the row cannot go out a second time if
        // the application's handling of it leads back here or the loop is left early.
        if (const field_stats_record* row = std::exchange(merged, nullptr))
            send_row(ctx, *row, false);
        if (!is_last && call.is_over())
            return KO_ECALL_NOT_ACTIVE;
    }
    return PJ_SUCCESS;
}

pj_status_t report_group_segment(ko_call_ctx* ctx, bool is_last)
{
    ko_call_participant* const self = call_get_self(ctx);
    if (!self)
        return PJ_EBUG;
    const ko_call_watch call(ctx);
    // One pair of records serves all participants in turn, as ko_call_get_field_stats clears the
    // whole row each time.
    const auto rows = std::make_unique<segment_rows>();
    ctx->group.is_first_segment = false;
    if (participant_field_stats* const stats = self->field_stats) {
        if (const pj_status_t status = send_rows_of_two(ctx, *stats, is_last))
            return status;
    }
    // The last report raises the index before its rows are made: with 2 here, they carry 3. Other
    // reports use the index as it stands.
    if (is_last)
        ctx->group.segment_index++;
    for (ko_call_participant* participant : ko_participants(ctx->group_call)) {
        if (participant->info.is_self || !participant_is_connected(participant))
            continue;
        // A failure for one peer ends the report, and this side's row is then not sent.
        if (const pj_status_t status = fill_group_call_segment_field_stats(ctx, participant, is_last, rows.get()))
            return status;
        if (!is_last && call.is_over())
            return KO_ECALL_NOT_ACTIVE;
    }
    return fill_group_call_segment_field_stats(ctx, self, is_last, rows.get());
}

// ---- calls between two: a row for the time without video, and one for that with it ----

pj_status_t prepare_participant_field_stats(ko_call_ctx* ctx, bool is_last)
{
    const ko_call_participant* const self = call_get_self(ctx);
    ko_call_participant* const peer = find_only_peer(ctx);
    if (!self || !peer) {
        PJ_LOG(2, SENDER,
               "Call ending without valid self_participant or peer_participant. Skipping field stats reporting.");
        return PJ_EBUG;
    }
    const ko_call_watch call(ctx);
    const auto& slots = peer->media->vid_stream_slot;
    const bool has_video = ctx->video.is_enabled && (slots[0].vid_stream || slots[1].vid_stream);
    // The interval that is still open is merged first, into the record with or without video as
    // the streams are now. The rows sent below then include it.
    if (const pj_status_t status = ko_call_save_field_stats_for_1_to_1_call(ctx, peer, has_video)) {
        PJ_LOG(2, SENDER, "Couldn't merge field stats. Skip submission");
        return status;
    }
    // Not null here: the save above succeeds only if it found or made this record.
    participant_field_stats& stats = *self->field_stats;
    // The save has just set this to false, so it can be raised only after it. The next merge is
    // told by it that the streams went on.
    stats.has_same_streams = true;
    for (const bool video : {false, true}) {
        if (!stats.merged[video])
            continue;
        // The row with video goes second and is the last one if it exists. If there was only
        // sound, the row without video is marked as last.
        const bool is_last_row = is_last && (video || !stats.merged[true]);
        if (!is_last_row)
            ctx->group.is_first_segment = false;
        send_row(ctx, *stats.merged[video], is_last_row);
        if (!is_last && call.is_over())
            return KO_ECALL_NOT_ACTIVE;
    }
    return PJ_SUCCESS;
}

// ---- the next segment ----

/// The application may go on showing the call in a small picture: that counts from now on.
void clear_pip_info(ko_call_ctx* ctx)
{
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    ctx->pip.count = 0;
    ctx->pip.total_ms = 0;
    // fill_pip adds the time since this moment to the total. If it stayed at the old start, the
    // part already reported would be counted again in the next segment.
    if (ctx->pip.is_on)
        ctx->pip.since = pj_now();
    PJ_LOG(3, SENDER, "pip_mode: cleared pip_info");
}

}  // namespace

pj_status_t ko_call_save_field_stats_for_1_to_1_call(ko_call_ctx* ctx, ko_call_participant* peer, bool video)
{
    ko_call_participant* const self = call_get_self(ctx);
    if (!self || !peer)
        return pj_invalid_arg();
    PJ_LOG(4, SENDER, "ko_call_save_field_stats_for_1_to_1_call for %s, video_segment %d", peer->log_text, video);
    participant_field_stats* const stats = get_field_stats(ctx, self);
    if (!stats)
        return PJ_ENOMEM;
    const auto row = std::make_unique<field_stats_record>();
    // Never asked for as the last row, even at the end of the call: the row is only merged here,
    // and send_row marks the last one when it goes out.
    if (const pj_status_t status = ko_call_get_field_stats(ctx, self, peer, false, row.get()))
        return status;
    fs_add_field_stat(*row, fs_column::field_stats_row_type, ROW_OF_BOTH);

    // A previous row without call_t counts as no previous row. This must be read before previous
    // is replaced below.
    const bool is_first = std::isnan(stats->previous.call_t);
    // A reference, so that a newly allocated record is kept in stats for later saves and for
    // sending.
    field_stats_record*& merged = stats->merged[video];
    if (!merged && !(merged = pj_pool_new<field_stats_record>(ctx->pool)))
        return PJ_ENOMEM;
    // The first row is taken whole, as there is nothing to compare it with. Later ones are merged
    // against previous, which is shared by both records: after a time with sound only, the first
    // row with video is still measured from the row before it.
    if (is_first)
        *merged = *row;
    else
        field_stats_merge_segment(*merged, *row, stats->previous, stats->has_same_streams);
    stats->previous = *row;
    stats->has_same_streams = false;

    begin_media_interval(&ctx->context);
    return PJ_SUCCESS;
}

pj_status_t prepare_ko_call_fieldstats(ko_call_ctx* ctx, ko_report_reason reason)
{
    const bool is_last = reason == kReportCallEnd;
    // Nothing is sent and nothing is reset for such a call, not even the picture-in-picture
    // counts.
    if (ctx->outcome.result == kCallResultCallActiveElseWhere)
        return PJ_SUCCESS;
    PJ_LOG(3, SENDER, "prepare_ko_call_fieldstats reason: %d, call_result: %d, is_last_report: %d", reason,
           ctx->outcome.result, is_last);
    if (is_last && ctx->voip_params->media.ko_log_time_series)
        pack_call_time_series(ctx);

    const ko_call_watch call(ctx);
    // The reason alone is enough to take the group path, whatever call_is_group answers at that
    // moment.
    const bool is_group = reason == kReportBecomesGroupCall || call_is_group(ctx);
    const pj_status_t status =
        is_group ? report_group_segment(ctx, is_last) : prepare_participant_field_stats(ctx, is_last);
    // The application ended the call while it got a row, so this report must not begin a next
    // segment for it.
    if (!is_last && call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    clear_pip_info(ctx);
    // The counters restart only after a report that succeeded. After a failure they go on, while
    // the picture-in-picture counts were cleared above all the same.
    if (status == PJ_SUCCESS && !is_last) {
        begin_media_segment(&ctx->context);
        reset_call_timestamps(ctx);
    }
    return status;
}
