/// Brings the result of an allocation to the encoders, to the uplink's estimator, and to who schedules the streams.

#include <algorithm>

#include <ko/params/sfu.h>
#include <ko/participant_list.h>
#include <ko/stopwatch.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/event.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/rate_control_state.h>
#include <pjmedia/ts_logger.h>
#include <pjmedia/vid_rate_control.h>
#include <pjmedia/vid_stream.h>

#include "bitrate_controller.h"
#include "stream_scheduling.h"

namespace {

// Fits a fresh allocation to the former one, hands the rate of each stream to its encoder's rate
// control, and tells the streams to whoever schedules them. The rates run down from apply_rates():
// it counts them for statistics, has each running stream updated from the reports of its
// subscribers, and may clamp the uplink estimate to the sum of what the encoders took. Fitting and
// publishing are entries of their own; both change the result in place. What must last from one
// step to the next, such as the loss of each stream, lives in the controller.
constexpr char SENDER[] = "ko_trov_sfu_bitrate_controller";

// ---- fitting a result to the former one ----

/// Most of the subscribers would change their stream, though only the order of the two is another one.
bool is_flipped(const ko_bwa_result& former, const ko_bwa_result& result)
{
    // Each subscriber votes: minus one if he stays in his stream, plus one if he was in the other.
    // Those who were in neither don't count, and a tie is no flip. From {2, 3} and {4} to {4} and
    // {2, 3} gives 3, so the streams are flipped; if only 3 moves over, it is -1. The index 1 -
    // stream needs exactly two streams.
    int32_t moved = 0;
    for (size_t stream = 0; stream < BWA_MAX_STREAMS; stream++) {
        for (const uint16_t pid : result.streams[stream].get_subscribers()) {
            if (has_subscriber(former.streams[stream], pid))
                moved--;
            else if (has_subscriber(former.streams[1 - stream], pid))
                moved++;
        }
    }
    return moved > 0;
}

// ---- the encoders ----

/// The peers who get the stream may need another one than before: some settings hold for a while.
bool has_new_subscribers(const sfu_step& step, size_t stream)
{
    const ko_bwa_result* kept = step.media.last_bwa_result;
    if (!step.media.sfu_mode || group_call_connected_count(step.group) <= 2)
        return false;
    // Without a former result everybody counts as new.
    if (!kept)
        return true;
    const pj_timestamp& added = kept->streams[stream].subscribers_added_time;
    // A clock that doesn't run means that nobody was added lately. An age equal to the limit is
    // already outside the window.
    return ko_stopwatch_is_running(added) && ko_stopwatch_elapsed_ms(added) < step.sfu.change_vid_rc_after_simulcast_ms;
}

/// What the rate control goes by: the reports of those peers who get the stream.
pj_status_t fill_report(const sfu_step& step, int32_t stream_id, const ko_bwa_stream& stream, rc_rtcp_report* out)
{
    // Has to come first: the peers' figures below replace any round trip and loss it leaves in the
    // report.
    if (const pj_status_t status = process_video_rtcp_rr(step.context, stream_id, out, {}))
        return status;
    sfu_peer_stats peers;
    ko_trov_sfu_aggregate_peer_loss(step.session, step.sfu.mcs_params, stream.get_subscribers(),
                                    &step.controller.video_loss[stream_id], &peers);
    out->rtt = peers.rtt;
    out->rtt_average = peers.rtt_average;
    out->min_rtt_average = peers.min_rtt_average;
    out->loss = peers.loss;
    out->loss_average = peers.loss_average;

    ko_trov_mcs_stats own;
    ko_trov_mcs_get_stats(step.session, &own);
    // A negative estimate would turn into some four billion as an unsigned number, so it counts as
    // 0.
    out->remote_estimate = static_cast<uint32_t>(std::max(own.uplink.remote.last, 0));
    out->sfu.uplink_estimate = static_cast<uint32_t>(std::max(own.uplink.combined.last, 0));
    // The report takes bps: 500 kbps become 500000.
    out->sfu.allocation = stream.kbps * 1000;
    out->sfu.after_simulcast_schedule = has_new_subscribers(step, static_cast<size_t>(stream_id));
    return PJ_SUCCESS;
}

void log_target(const ko_trov_sfu_bitrate_controller& controller, int32_t stream_id, uint32_t kbps)
{
    if (!controller.ts_logger)
        return;
    const pj_timestamp now = pj_now();
    ko_ts_logger_log_event(controller.ts_logger, KO_TS_SFU_VIDEO_TARGET_KBPS, controller.ts_register_ids[stream_id],
                           now, static_cast<int32_t>(kbps), true);
}

pj_status_t update_encoder(const sfu_step& step, const participant_media& self, int32_t stream_id,
                           const ko_bwa_stream& stream, const rc_call_state& state, uint32_t* total)
{
    const participant_vid_stream_slot& slot = self.vid_stream_slot[stream_id];
    // A stream that can't be updated now is no error: the caller goes on with the next one, and
    // the total stays as it is.
    if (!stream.is_used() || !slot.vid_stream || !pjmedia_vid_stream_is_running(slot.vid_stream) ||
        group_call_count_stream_id(step.group, stream_id) < 1)
        return PJ_SUCCESS;
    rc_rtcp_report report;
    if (const pj_status_t status = fill_report(step, stream_id, stream, &report)) {
        PJ_LOG(4, SENDER, "%s: Error in get_update_rc_data_for_group_call for stream %d: %d", __func__, stream_id,
               status);
        return status;
    }
    log_target(step.controller, stream_id, stream.kbps);
    // Compared in bps and strictly: a rate equal to the threshold gives false.
    vrc_set_value(slot.rate_control,
                  stream.kbps * 1000 < step.allocation().video_bwa_params.bwa_bandwidth_threshold_for_lqvm);

    vrc_step_result found;
    // A negative return is only logged. It adds nothing to the total, and the next stream still
    // gets its turn.
    const int32_t bitrate = ko_vid_rate_control_update(slot.rate_control, slot.vid_stream, self.audio_stream,
                                                       step.context, &report, state, &found);
    if (bitrate >= 0)
        *total += static_cast<uint32_t>(bitrate);
    else
        PJ_LOG(2, SENDER, "Warning: ko_vid_rate_control_update_video_encode_bitrate on stream %d is skipped",
               stream_id);
    return PJ_SUCCESS;
}

void reset_rate_counters(ko_group_call* group)
{
    for (const ko_participant_snapshot& participant : ko_participants_of(group)) {
        for (participant_vid_stream_slot& slot : participant.media->vid_stream_slot) {
            if (slot.vid_stream)
                pjmedia_vid_stream_reset_rc_counters(slot.vid_stream);
        }
    }
}

// ---- statistics ----

void count_rates(const ko_bwa_result& result, ko_bitrate_controller_stats* stats)
{
    const int32_t lq = find_lq_stream(result);
    const int32_t hq = find_hq_stream(result);
    if (lq < 0)
        return;
    const auto lq_kbps = static_cast<int32_t>(result.streams[lq].kbps);
    running_stat_add(&stats->target_kbps, lq_kbps);
    if (hq < 0)
        return;
    // Signed, so that the difference below is negative rather than huge if this rate is the lower
    // one.
    const auto hq_kbps = static_cast<int32_t>(result.streams[hq].kbps);
    running_stat_add(&stats->hq_target_kbps, hq_kbps);
    running_stat_add(&stats->hq_lq_difference_kbps, hq_kbps - lq_kbps);
}

}  // namespace

void ko_trov_sfu_post_process_allocation(const sfu_allocation_params::video_allocation_settings& params,
                                         const ko_bwa_result* former, ko_bwa_result* result)
{
    for (size_t i = 0; i < BWA_MAX_STREAMS; i++) {
        ko_bwa_stream& stream = result->streams[i];
        if (!stream.enabled)
            continue;  // else its rate would grow with each result, without an end
        // The cap goes by the former rate at the same index. With a factor of 0.5 and 200 kbps
        // before, a new rate of 500 becomes 300. A new rate of 0 is lifted to the cap, and a
        // former rate of 0 sets none.
        if (params.rampup_factor > 0 && former) {
            const auto most =
                static_cast<uint32_t>((params.rampup_factor + 1) * static_cast<float>(former->streams[i].kbps));
            if (most != 0)
                stream.kbps = stream.kbps == 0 ? most : std::min(stream.kbps, most);
        }
        // An enabled stream leaves with at least 1 kbps, also when there is no former result.
        stream.kbps = std::max(stream.kbps, 1U);
    }
    // Whole streams change places, rate and subscribers together, so that most peers keep the
    // index they had.
    if (params.simulcast_flip_streams && former && result->stream_count == 2 && is_flipped(*former, *result))
        std::swap(result->streams[0], result->streams[1]);
}

pj_status_t ko_trov_sfu_update_video_bitrate_from_allocations(const sfu_step& step, const ko_bwa_result& result,
                                                              uint32_t* total)
{
    // Gathered apart, so that a failure leaves the caller's total untouched.
    uint32_t sum = 0;
    const participant_media* self = group_call_self_media(step.group);
    if (!self)
        return PJ_EBUG;
    rc_call_state state;
    if (const pj_status_t status = rc_state_update_from_rr(step.context, &state))
        return status;
    for (int32_t i = 0; i < result.stream_count; i++) {
        if (const pj_status_t status = update_encoder(step, *self, i, result.streams[i], state, &sum))
            return status;
    }
    // Once, after all own streams were updated, so that no update finds the counters cleared by
    // the one before. When an update fails, the counters run on.
    reset_rate_counters(step.group);
    if (total)
        *total = sum;
    return PJ_SUCCESS;
}

pj_status_t apply_rates(const sfu_step& step, const sfu_bandwidths& bandwidths, const ko_bwa_result& result)
{
    // Counted before the encoders are touched, so the rates are in the statistics even if the
    // update fails.
    count_rates(result, &step.controller.stats);
    uint32_t total = 0;
    if (const pj_status_t status = ko_trov_sfu_update_video_bitrate_from_allocations(step, result, &total))
        return status;
    // With 0 no encoder took a rate, and a clamp would press the estimate down to the voice alone.
    // Otherwise the voice is added: 900000 bps of pictures and 16 kbps of voice give 916000.
    if (total != 0 && step.sfu.mcs_params.clamp_ul_sender_bwe_with_target_bitrate) {
        total += bandwidths.audio.self_uplink_kbps * 1000;
        PJ_LOG(3, SENDER, "Clamp uplink sbwe with total_target_bitrate: %u Kbps", total / 1000);
        ko_trov_mcs_clamp_uplink(step.session, 0, total);
    }
    return PJ_SUCCESS;
}

pj_status_t ko_trov_sfu_publish_bwa_result(const sfu_step& step, ko_bwa_result* result, bool direct)
{
    // With two or fewer connected the result stays unsorted and without a time, and that counts as
    // success.
    if (!step.media.sfu_mode || group_call_connected_count(step.group) <= 2)
        return PJ_SUCCESS;
    // Sorted and stamped before it goes out, since both ways below pass on the result as it is
    // then. The caller sees the changes too.
    ko_trov_sfu_sort_bwa_result(result);
    result->result_time = pj_now();
    pj_status_t status = PJ_SUCCESS;
    // The direct way returns the scheduler's own status; the other one tells only whether the
    // event could be published.
    if (direct) {
        status = ko_media_schedule_sfu_simulcast(step.context, *result);
    } else {
        pjmedia_event event;
        pjmedia_event_init(&event, PJMEDIA_EVENT_BANDWIDTH_ALLOCATED, &result->result_time, &step.controller);
        pjmedia_event_set_data<PJMEDIA_EVENT_BANDWIDTH_ALLOCATED>(&event, *result);
        status = pjmedia_event_publish(nullptr, &step.controller, &event, PJMEDIA_EVENT_PUBLISH_POST);
    }
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Failure to publish bwa results event. Error code %d", status);
    return status;
}
