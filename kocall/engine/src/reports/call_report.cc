/// Makes one row of statistics: the columns of the call, then those of this side, then those of the peer.

#include "reports/call_report.h"

#include <algorithm>

#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/sfu_report.h>
#include <pjmedia/ts_logger.h>

#include "state/call_terms.h"
#include "state/call_times.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/screen_share.h"

namespace {

// Builds a statistics row by copying what the call-info mutex guards into a call_report, then
// running the fill steps on that copy and on the live context. The columns of the call come first,
// and those of this side and of the peer follow only if that participant was given. The order
// matters: the step for this side writes its audio times into the report, and the step for the
// peer may replace the call result that the header wrote. A step that finds no media stops early
// without failing the row.
constexpr char SENDER[] = "ko_field_stats";

// ---- the call ----

void fill_header(const call_report& report)
{
    const ko_call_ctx& ctx = *report.ctx;
    field_stats_record& row = *report.row;
    pj_strncpy_status(row.owner.call_random_id, sizeof row.owner.call_random_id, ctx.identities.random_id);
    pj_strncpy_status(row.owner.test_bucket, sizeof row.owner.test_bucket, ctx.test_bucket);
    // Both are needed: a logger that exists and the parameter that enables it. Otherwise the id
    // stays as the cleared row had it.
    if (ctx.media.ts_logger && ctx.voip_params->media.enable_client_ts_logger)
        pj_strncpy_status(row.owner.ts_log_participant_id, sizeof row.owner.ts_log_participant_id,
                          ko_ts_logger_get_uuid(ctx.media.ts_logger));

    fs_set_field_stat_value(row.call_side, ctx.is_caller ? 1 : 2, "call_side(is_caller)");
    // This is the result from the copy in the report. fill_peer can overwrite it in the row later,
    // and ctx is not changed by that.
    fs_set_field_stat_value(row.call_result, report.outcome.result, "call_result");
    fs_set_field_stat_value(row.num_connected_participants, call_count_connected_participants(&ctx),
                            "num_connected_participants");
}

void fill_simulcast_switch_field_stats(const call_report& report)
{
    report.add(fs_column::switch_to_simulcast, report.ctx->sfu_switches.to_simulcast);
    report.add(fs_column::switch_to_non_simulcast, report.ctx->sfu_switches.from_simulcast);
}

void fill_common(const call_report& report)
{
    using enum fs_column;
    const ko_call_ctx& ctx = *report.ctx;
    const ko_call_group_state& group = ctx.group;
    // The header must come first, because it counts the connected participants into the row and
    // the column below takes its value from there, so the two cannot differ.
    fill_header(report);
    report.add(fs_text::prev_call_test_bucket, ctx.previous_test_bucket);
    report.add(num_connected_participants, report.row->num_connected_participants);
    report.add(max_connected_participants, group.max_connected);
    if (group.is_group_call) {
        report.add_unless_zero(joinable_during_call, group.was_joinable);
        report.add_unless_zero(is_rejoin, group.is_rejoin);
        report.add_unless_zero(is_link_join, group.is_link_join);
        report.add_unless_zero(is_linked_group_call, ctx.identities.group != nullptr);
        report.add_unless_zero(lonely_t, get_total_connected_lonely_duration_ms(&ctx));
    }
    // An empty token means that the call did not come from a link, and then none of these columns
    // is added.
    if (ctx.link.token[0]) {
        report.add(is_from_call_link, 1);
        report.add_unless_zero(is_call_creator, call_is_self_creator(&ctx));
        report.add_unless_zero(is_link_creator, link_is_self_creator(&ctx));
    }
    fill_simulcast_switch_field_stats(report);
    report.add(voip_params_compressed_size, ctx.voip_params->compressed_size);
    report.add(voip_params_uncompressed_size, ctx.voip_params->text_size);
}

// ---- this side ----

void fill_pip(const call_report& report)
{
    using enum fs_column;
    const ko_call_pip_state& pip = report.pip;
    // total_ms holds the finished periods, so one still running is added here. With 4000 ms
    // finished and the picture on for 1500 ms, the column gets 5500. The start time is read only
    // while the mode is on, and the factor 1.0 makes the sum a floating-point one, which does not
    // wrap as 32-bit milliseconds would.
    const uint32_t running_ms = pip.is_on ? ko_stopwatch_elapsed_ms(pip.since) : 0;
    report.add(call_pip_mode_t, pip.total_ms + 1.0 * running_ms);
    report.add(call_enter_pip_mode_count, pip.count);
}

/// The time that a stopped sound device takes from the call.
void note_audio_times(call_report& report)
{
    // Works from the copied times, so the sums and the stop that may still be running belong to
    // the same moment. A running stop counts towards both the call and the segment. With 60000 ms
    // active, 5000 ms stopped before and a stop running for 3000 ms, the call has 8000 ms stopped
    // and 52000 ms active.
    const ko_call_times& times = report.times;
    const bool is_stopped = ko_stopwatch_is_running(times.audio_stopped);
    const uint32_t stopped_now = is_stopped ? ko_stopwatch_elapsed_ms(times.audio_stopped) : 0;
    const uint32_t stopped = static_cast<uint32_t>(times.audio_stopped_ms) + stopped_now;
    // A stop that is still running may have begun before the segment did, so its time is cut to
    // the length of the segment. Without that the subtraction in the log line below would wrap.
    const uint32_t segment_stopped =
        std::min(static_cast<uint32_t>(times.segment_audio_stopped_ms) + stopped_now, report.segment_ms);
    // The values are unsigned: the smaller of the two is taken off, so that more stopped than
    // active time gives 0 and not a huge number.
    const uint32_t active = report.active_ms - std::min(stopped, report.active_ms);
    if (stopped != 0)
        PJ_LOG(
            3, SENDER,
            "call duration %d ms, segment duration %d ms, audio stopped time %d ms, audio active time %d ms, segment "
            "audio stopped time %d ms, segment audio active time %d ms",
            report.active_ms, report.segment_ms, stopped, active, segment_stopped, report.segment_ms - segment_stopped);
    // The two fields cover different spans: the active time is that of the whole call, the stopped
    // time only that of the segment.
    report.audio_active_ms = active;
    report.audio_stopped_ms = segment_stopped;
}

void fill_mute_requests(const call_report& report)
{
    using enum fs_column;
    const ko_call_mute_state& mute = report.ctx->mute;
    report.add(self_mute_success_count, mute.self_mute_success_count);
    report.add(self_unmute_after_mute_req_count, mute.self_unmute_after_mute_req_count);
    report.add(reject_mute_req_count, mute.reject_mute_req_count);
    report.add(mute_req_already_muted_count, mute.mute_req_already_muted_count);
    report.add(peers_mute_succ_count, mute.peers_mute_succ_count);
    report.add(peers_rejected_mute_req_count, mute.peers_rejected_mute_req_count);
    report.add(mute_req_timeouts_count, mute.mute_req_timeouts_count);
}

/// Also for a call that never had media.
void fill_setup(const call_report& report)
{
    // Nothing here depends on is_connected, since fill_self calls this before it looks at that.
    fill_media_self_field_stats(report);
    if (report.ctx->voip_params->get_pip_stats)
        fill_pip(report);
    fill_network_field_stats(report);
    fill_own_setup_columns(report);
}

void fill_self(call_report& report)
{
    using enum fs_column;
    const ko_call_ctx& ctx = *report.ctx;
    fill_setup(report);
    // A call that did not connect keeps its setup columns and gets none of those below.
    if (!report.is_connected)
        return;
    report.add(switch_to_sfu, ctx.sfu_switches.to_sfu);
    report.add(switch_to_non_sfu, ctx.sfu_switches.from_sfu);

    // Must precede the media columns: until this has run, the audio times in the report have only
    // their initial values.
    note_audio_times(report);
    // On failure the row keeps what it has so far. The status goes no further, and
    // ko_call_get_field_stats still returns success.
    if (fill_own_media_columns(report) != PJ_SUCCESS)
        return;
    fill_sound_field_stats(report);
    fill_video_switch_field_stats(report);
    report.add(call_p2p_disabled, is_p2p_disabled(&ctx));
    report.add(hbh_key_inconsistency_cnt, ctx.relays.hbh_key_mismatches);
    fill_voip_history_field_stats(report);
    if (ctx.group.is_group_call)
        fill_mute_requests(report);
    PJ_LOG(4, SENDER, "voip-call/ko_call_get_self_field_stats ending. connected = %d, call result = %s",
           report.is_connected, call_result_name(report.outcome.result));
}

// ---- the peer ----

void fill_peer_identity(const call_report& report)
{
    field_stats_owner& owner = report.row->owner;
    pj_strncpy_status(owner.peer_id, sizeof owner.peer_id, report.peer.jid_text);
    PJ_LOG(3, SENDER, "set peer_jid to %s", report.peer.log_text);
}

void fill_peer(const call_report& report)
{
    const ko_call_ctx& ctx = *report.ctx;
    // Stricter than is_connected, which is satisfied by either of the two: here the result must be
    // connected and the call still active. Otherwise the row gets nothing about the peer, not even
    // its id.
    if (report.outcome.result != kCallResultConnected || ctx.state != kCallStateCallActive)
        return;
    fill_peer_identity(report);
    fs_set_field_stat_value(report.row->call_t, report.active_ms, "call_t");
    fill_media_peer_field_stats(report);
    if (const char* bucket = report.peer.participant->test_bucket; bucket[0])
        report.add(fs_text::call_peer_test_bucket, bucket);
    // While a rekey is pending its duration is not taken, and without an audio stream from the
    // peer there is none to report.
    if (report.peer.media->audio_stream && !ctx.key.is_rekey_pending)
        report.add_unless_zero(fs_column::rekey_time, ctx.key.rekey_ms);
    // Only the row is marked. The outcome in the report and in ctx stays connected, so later rows
    // start again from that and are judged anew.
    if (!fill_peer_media_columns(report)) {
        PJ_LOG(4, SENDER,
               "call is accepted but not receiving any audio or video data, mark the call as "
               "ACCEPTED_BUT_NOT_CONNECTED");
        fs_set_field_stat_value(report.row->call_result, kCallResultAcceptedButNotConnected, "call_result");
    }
}

// ---- both ----

call_report begin_report(ko_call_ctx* ctx, ko_call_participant* self, ko_call_participant* peer, bool is_last,
                         field_stats_record* row)
{
    call_report report;
    report.ctx = ctx;
    report.context = &ctx->context;
    report.row = row;
    // Either participant may be null, and its snapshot then keeps the initial values of
    // call_report. The fill step for that side is not run either.
    if (self)
        report.self = participant_snapshot_of(self);
    if (peer)
        report.peer = participant_snapshot_of(peer);
    report.now = pj_now();
    report.is_last = is_last;
    report.is_video_call = ctx->video.is_enabled;
    report.ip_version_switches = ctx->relays.ip_version_switches;
    if (ctx->identities.peer_device_jid_text[0])
        report.peer_device = ctx->identities.peer_device_jid_text;
    ko_system_context_get_call_info(&ctx->context, &report.call);
    {
        // All of these are copied under one lock, so that result, times and durations agree with
        // each other. The fill steps can then read them without holding the mutex.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        report.outcome = ctx->outcome;
        report.times = ctx->times;
        report.network = ctx->network;
        report.pip = ctx->pip;
        report.active_ms = get_total_active_call_duration_ms(ctx);
    }
    // Taken from the copy and not from ctx, as the lock is no longer held here.
    report.offer_sent = report.times.offer_sent;
    report.accept_requested = report.times.accept_requested;
    report.last_ack = report.times.last_ack;
    report.network_changed = report.network.medium_changed;
    const pj_timestamp& segment_start = report.times.last_active_start;
    // A start of zero means that no active segment has begun. Its length is then 0, where
    // measuring from zero would give a meaningless, very long time.
    report.segment_ms = segment_start.u64 != 0 ? pj_elapsed_msec(&segment_start, &report.now) : 0;
    // Either is enough, so a call that was connected but has left the active state still gets the
    // columns of this side.
    report.is_connected = report.outcome.result == kCallResultConnected || ctx->state == kCallStateCallActive;
    return report;
}

}  // namespace

pj_status_t ko_call_get_field_stats(ko_call_ctx* ctx, ko_call_participant* self, ko_call_participant* peer,
                                    bool is_last, field_stats_record* row)
{
    // The row is cleared before the state is checked, so a caller that gets KO_ECALL_NOT_ACTIVE
    // holds an empty row and not the values of an earlier one.
    PJ_LOG(4, SENDER, "voip-call/ko_call_get_field_stats");
    *row = {};
    if (ctx->state == kCallStateNone) {
        PJ_LOG(3, SENDER, "voip-call/ko_call_get_field_stats call_ctx->call_state %d", ctx->state);
        return KO_ECALL_NOT_ACTIVE;
    }
    // Comes before the report is begun and any column is filled, so that the row is made from the
    // refreshed numbers.
    refresh_video_subscription_stats(ctx);

    call_report report = begin_report(ctx, self, peer, is_last, row);
    fill_common(report);
    if (self)
        fill_self(report);
    if (peer)
        fill_peer(report);
    return PJ_SUCCESS;
}
