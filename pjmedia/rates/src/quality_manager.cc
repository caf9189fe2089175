/// Pauses the own pictures while the network can't carry them and the sound.

#include <pjmedia/quality_manager.h>

#include <ko/stopwatch.h>
#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/vid_rate_control.h>
#include <pjmedia/vid_stream.h>

#include "link_quality.h"
#include "video_rtcp_handlers.h"

namespace {

// Watches how well the links to the peers carry the own pictures, and pauses a stream or lowers
// its quality when too many are poor and its rate is already low. With an RTCP event,
// vid_disable_unpause first tells whether it counts now and may end a pause; then the rate control
// runs, and vid_disable_check_ul judges the links and may begin a pause. Audio judgements, kept
// once for the whole call, can hold back the end of a real pause. Periodic events drive the timed
// return, while the call or the user can end a real pause sooner.
constexpr char SENDER[] = "ko_vid_quality_manager";
// Ten hours, as one hour is 3,600,000 ms. The pause call needs an end time, and this one is far
// enough off for the rules here to act first.
constexpr uint32_t LONGEST_PAUSE_MS = 36'000'000;  ///< the stream ends it then, whatever happens here
constexpr uint32_t BELOW_MIN_BEFORE_PAUSE_MS = 2000;

// PAUSED stops the channel and keeps RTCP events from the rate control. SIMULATED changes only the
// bookkeeping here, and LOW_QUALITY switches a mode of the rate control; during these two, events
// are still processed.
enum class pause_state { NONE, PAUSED, SIMULATED, LOW_QUALITY };

/// One of the own streams.
struct watched_stream {
    // Cleared together with watched, so that the judgement and the time it covers begin with the
    // same report.
    ko_vid_lqm uplink;
    ko_stopwatch watched;    ///< since the first report that counted
    ko_stopwatch below_min;  ///< while the pictures take hardly more than they must
    pause_state state = pause_state::NONE;
    // Has a meaning only while the state isn't NONE.
    pj_timestamp paused_at;
    // Zero until the first resume. vid_disable_unpause measures from here how long reports are to
    // be ignored.
    pj_timestamp resumed_at;
    vqm_uplink_stats stats;
};

struct vqm_config {
    uint32_t rtcp_ignore_time_ms_after_res = 0;
    bool simulate_vpause = false;
    bool use_vid_low_q = false;
    bool report_aud_lqm_stats = false;
    int32_t aud_lqm_stats_calc_min_kbps = 0;
    int16_t num_vp_afb_after_pause = 0;
};

}  // namespace

// Keeps a pointer to the own media and reads rate controls, targets and streams through it at each
// use, so that media must live as long as the manager.
struct ko_vid_quality_manager {
    vqm_config config;
    participant_media* self = nullptr;
    watched_stream streams[KO_VIDEO_STREAMS];
    ko_vid_lqm audio_uplink;
    lqm_counts audio;  ///< as last found
    // Holds back the timed end of a real pause. The milder pauses and vid_disable_resume don't ask
    // for it.
    bool is_off_by_user = false;

    const participant_vid_stream_slot& slot(int32_t id) const { return self->vid_stream_slot[id]; }
    const ko_vid_rc_params& params(int32_t id) const { return vrc_get_config(slot(id).rate_control); }
    int64_t target(int32_t id) const { return vrc_get_last_target(slot(id).rate_control); }
};

namespace {

bool is_stream(int32_t id)
{
    return id >= 0 && id < KO_VIDEO_STREAMS;
}

/// More than so many percent of the peers have a poor link, those with a good one counted against them.
int64_t poor_excess(const lqm_counts& counts, int32_t percent)
{
    // Widened to signed 64 bits first, so that more good than poor peers give a negative number.
    // With 4 peers, 3 poor, 1 good and 40 percent it is (3 - 1) * 100 - 4 * 40 = 40, above the
    // threshold. With 50 percent it is 0, exactly on it: enough to begin a pause, but not to hold
    // back the end of one.
    return (int64_t{counts.poor} - counts.good) * 100 - int64_t{counts.peers} * percent;
}

// ---- the end of a pause ----

void end_pause(watched_stream* stream)
{
    // Must run while paused_at still belongs to this pause. The total takes in finished pauses
    // only; vqm_take_uplink_stats adds the present one to its copy.
    stream->stats.paused_ms += ko_stopwatch_elapsed_ms(stream->paused_at);
    stream->state = pause_state::NONE;
}

pj_status_t resume_stream(ko_vid_quality_manager* manager, int32_t id)
{
    // On failure the state and paused_at stay, so the pause time goes on counting and the next
    // periodic event can try again.
    if (const pj_status_t status = pjmedia_vid_stream_resume_channel(manager->slot(id).vid_stream))
        return status;
    end_pause(&manager->streams[id]);
    manager->streams[id].resumed_at = pj_now();
    return PJ_SUCCESS;
}

// Ends a real pause by time. With a reenable timer of 10 s and a longest pause of 60 s, nothing
// happens at 5 s; at 20 s the stream resumes unless the audio links are poor; from 60 s on it
// resumes even then. While the user has video off, none of this applies.
void vid_disable_try_resume(ko_vid_quality_manager* manager, int32_t id)
{
    watched_stream& stream = manager->streams[id];
    const ko_vid_rc_params& params = manager->params(id);
    const uint32_t paused_ms = ko_stopwatch_elapsed_ms(stream.paused_at);
    if (manager->is_off_by_user || paused_ms < params.ul_vid_reenable_timer_s * 1000)
        return;
    const lqm_counts& audio = manager->audio;
    // Without judged peers there is nothing that speaks against resuming.
    if (audio.peers > 0 && poor_excess(audio, params.ul_aud_issue_thresh) > 0 &&
        paused_ms < params.ul_vid_max_pause_time_s * 1000) {
        PJ_LOG(3, SENDER, "Vid_disable_%u: Not re-enabling audio LQM poor (act: %u, poor: %u, good: %u, time: %u)", id,
               audio.peers, audio.poor, audio.good, paused_ms);
        return;
    }
    PJ_LOG(3, SENDER, "Vid_disable_%u: Attempting to resume vid stream", id);
    if (const pj_status_t status = resume_stream(manager, id)) {
        stream.stats.failed_resumes++;
        PJ_LOG(1, SENDER, "Vid_disable_%u: Failed to resume vid stream error %d", id, status);
        return;
    }
    stream.stats.resumes++;
}

/// A pause that only seems to be one, or pictures of low quality.
void end_milder_pause(ko_vid_quality_manager* manager, int32_t id)
{
    watched_stream& stream = manager->streams[id];
    const bool is_low_quality = stream.state == pause_state::LOW_QUALITY;
    PJ_LOG(3, SENDER, "Vid_dis_%u: Video unpaused. Low Vid Q %d", id, is_low_quality);
    stream.stats.resumes++;
    end_pause(&stream);
    // The links are judged afresh, and may_pause demands the full watching time again before the
    // next pause.
    stream.uplink = {};
    stream.watched = {};
    // Only low quality changed what was sent. A simulated pause therefore starts no time in which
    // reports are ignored.
    if (is_low_quality) {
        vrc_set_vqm_low_quality(manager->slot(id).rate_control, false);
        stream.resumed_at = pj_now();
    }
}

// ---- the begin of one ----

/// Whether the pictures have taken as little as they can for a while.
void note_target(ko_vid_quality_manager* manager, int32_t id)
{
    const ko_vid_rc_params& params = manager->params(id);
    // With a min_target_bitrate of 100000 and an offset of 20 the bound is 120000: a target of
    // 119999 lets the watch run, 120000 clears it. A single higher target thus makes the wait
    // begin again, and may_pause sees only unbroken time.
    if (manager->target(id) < params.min_target_bitrate + int64_t{params.ul_vid_min_kbps_offset} * 1000)
        ko_stopwatch_start(&manager->streams[id].below_min);
    else
        manager->streams[id].below_min = {};
}

/// Counts and logs why not.
bool may_pause(ko_vid_quality_manager* manager, int32_t id)
{
    watched_stream& stream = manager->streams[id];
    const ko_vid_rc_params& params = manager->params(id);
    const auto rate = static_cast<int32_t>(manager->target(id));
    // Above this rate the rate control still has room to go down, which is tried before a pause.
    // With a limit of 150 kbps a target of 150001 is refused, while 150000 goes on to the next
    // check.
    if (rate > params.ul_vid_disable_min_kbps * 1000) {
        stream.stats.refused_for_high_rate++;
        PJ_LOG(3, SENDER, "Vid_disable_%u: UL issue detected, not disabling waiting for sending rate %d to decrease",
               id, rate);
        return false;
    }
    // A watch that isn't running means the last target was at or above the bound of note_target.
    // Both cases count as a rate that is too high, like the check before.
    if (!ko_stopwatch_is_running(stream.below_min) ||
        ko_stopwatch_elapsed_ms(stream.below_min) < BELOW_MIN_BEFORE_PAUSE_MS) {
        stream.stats.refused_for_high_rate++;
        PJ_LOG(3, SENDER,
               "Vid_disable_%u: UL issue detected, not disabling due to Hyst for sending rate %d to be less than min",
               id, rate);
        return false;
    }
    const uint32_t watched_ms = ko_stopwatch_elapsed_ms(stream.watched);
    // Keeps a few early reports from pausing the stream. The watch is cleared by each real pause,
    // so this is also the least distance between a resume and the next pause.
    if (watched_ms < params.ul_vid_disable_start_min_time_s * 1000) {
        stream.stats.refused_as_too_early++;
        PJ_LOG(3, SENDER, "Vid_disable_%u: UL issue detected, not disabling not enough time since last %u", id,
               watched_ms);
        return false;
    }
    return true;
}

bool pause_stream(ko_vid_quality_manager* manager, int32_t id)
{
    watched_stream& stream = manager->streams[id];
    PJ_LOG(3, SENDER, "Vid_disable_%u: UL issue detected, disabling video", id);
    pj_timestamp end = pj_now();
    pj_timestamp_add_msec(&end, LONGEST_PAUSE_MS);
    // On failure the watches and the judgement stay, so the next poor report can try again without
    // a new wait.
    if (const pj_status_t status = pjmedia_vid_stream_pause_channel(manager->slot(id).vid_stream, end)) {
        stream.stats.failed_pauses++;
        PJ_LOG(1, SENDER, "Vid_disable_%u: UL issue detected, but failed to pause video error %d", id, status);
        return false;
    }
    // Nothing gathered before the pause may count after it, when the links can be quite different.
    stream.watched = {};
    stream.uplink = {};
    stream.below_min = {};
    return true;
}

void begin_pause(ko_vid_quality_manager* manager, int32_t id)
{
    watched_stream& stream = manager->streams[id];
    // Simulation goes before low quality when both are configured, and neither touches the
    // channel.
    if (manager->config.simulate_vpause) {
        PJ_LOG(3, SENDER, "Vid_disable_%u: UL issue detected, simulating vid pause", id);
        stream.state = pause_state::SIMULATED;
    } else if (manager->config.use_vid_low_q) {
        PJ_LOG(3, SENDER, "Vid_disable_%u: UL issue detected, entering low quality video mode", id);
        vrc_set_vqm_low_quality(manager->slot(id).rate_control, true);
        stream.state = pause_state::LOW_QUALITY;
    } else if (pause_stream(manager, id)) {
        stream.state = pause_state::PAUSED;
    } else {
        // The channel still runs: the state stays NONE, and no pause is counted or timed.
        return;
    }
    stream.paused_at = pj_now();
    stream.stats.pauses++;
    // Tested before the cast, which would turn a negative number into a huge count.
    if (manager->config.num_vp_afb_after_pause > 0)
        pjmedia_vid_stream_count_vid_pause(manager->slot(id).vid_stream,
                                           static_cast<uint32_t>(manager->config.num_vp_afb_after_pause));
}

void vid_disable_check_ul(ko_vid_quality_manager* manager, int32_t id, const lqm_counts& counts)
{
    const ko_vid_rc_params& params = manager->params(id);
    watched_stream& stream = manager->streams[id];
    if (!params.enable_ul_vid_disable)
        return;
    stream.stats.is_checked = true;
    note_target(manager, id);
    // The test for peers is needed: with none, poor_excess gives 0, which would pass as reaching
    // the threshold. may_pause is asked before the state, so its refusals are counted and logged
    // during a milder pause too. Starting only from NONE keeps paused_at of a running pause from
    // being overwritten.
    if (counts.peers > 0 && poor_excess(counts, params.ul_vid_disable_thresh) >= 0 && may_pause(manager, id) &&
        stream.state == pause_state::NONE)
        begin_pause(manager, id);
}

/// Links are looked at only while the pictures take little.
bool is_target_low(const ko_vid_quality_manager& manager, int32_t id)
{
    return manager.target(id) <= int64_t{manager.params(id).ul_lqm_calc_min_kbps} * 1000;
}

}  // namespace

pj_status_t ko_vid_quality_manager_create(pj_pool_t* pool, const ko_media_params& params, participant_media* self,
                                          ko_vid_quality_manager** out)
{
    // The output pointer is left untouched when an argument is missing.
    if (!pool || !self || !out)
        return pj_invalid_arg();
    *out = pj_pool_new<ko_vid_quality_manager>(pool);
    if (!*out) {
        PJ_LOG(1, SENDER, "ko_vid_quality_manager_create error: %d", PJ_ENOMEM);
        return pj_invalid_arg(PJ_ENOMEM);
    }
    (*out)->self = self;
    vqm_apply_params(*out, params);
    PJ_LOG(3, SENDER, "ko_vid_quality_manager created");
    return PJ_SUCCESS;
}

void vqm_apply_params(ko_vid_quality_manager* manager, const ko_media_params& params)
{
    if (!manager)
        return;
    // Replaces the whole configuration but no stream's state. A pause that is under way ends by
    // the rules of the kind it began as, even if the flags now choose another.
    manager->config = {.rtcp_ignore_time_ms_after_res = params.rtcp_ignore_time_ms_after_res,
                       .simulate_vpause = params.simulate_vpause,
                       .use_vid_low_q = params.use_vid_low_q,
                       .report_aud_lqm_stats = params.report_aud_lqm_stats,
                       .aud_lqm_stats_calc_min_kbps = params.aud_lqm_stats_calc_min_kbps,
                       .num_vp_afb_after_pause = params.num_vp_afb_after_pause};
}

// ---- reports ----

bool vid_disable_unpause(ko_vid_quality_manager* manager, int32_t id, bool is_periodic)
{
    // Without a manager or a valid stream there is no pause to respect, so the caller may go on.
    if (!manager || !is_stream(id))
        return true;
    watched_stream& stream = manager->streams[id];
    if (stream.state == pause_state::PAUSED) {
        if (is_periodic)
            vid_disable_try_resume(manager, id);
        // Also false when the stream has just been resumed: the event at hand still tells of the
        // time of the pause.
        return false;
    }
    // After a resume, reports are ignored for a while because they can still describe the paused
    // stream. With 3000 ms configured, a report 2999 ms after the resume is dropped and one at
    // 3000 ms counts. A stream never resumed has no such wait.
    if (stream.state == pause_state::NONE)
        return stream.resumed_at.u64 == 0 ||
               ko_stopwatch_elapsed_ms(stream.resumed_at) >= manager->config.rtcp_ignore_time_ms_after_res;
    // The rate control keeps working during a milder pause, so the answer is true whether or not
    // it ends here.
    if (is_periodic && ko_stopwatch_elapsed_ms(stream.paused_at) > manager->params(id).ul_vid_reenable_timer_s * 1000)
        end_milder_pause(manager, id);
    return true;
}

void vqm_process_video_rr_summaries(ko_vid_quality_manager* manager, int32_t id,
                                    std::span<const rc_peer_rr_summary> summaries)
{
    if (!manager || !is_stream(id))
        return;
    // Has to come before the return below: a high target must clear the below_min watch even when
    // the links aren't looked at.
    note_target(manager, id);
    if (!is_target_low(*manager, id))
        return;
    watched_stream& stream = manager->streams[id];
    // Time is counted from reports that are judged, not from the begin of the call.
    ko_stopwatch_start(&stream.watched);
    vid_disable_check_ul(manager, id, lqm_update(&stream.uplink, manager->params(id).vid_ul_lqm_params, summaries));
}

void vqm_update_audio_lqm(ko_vid_quality_manager* manager, int32_t id, std::span<const rc_peer_rr_summary> summaries)
{
    if (!manager || !is_stream(id))
        return;
    watched_stream& stream = manager->streams[id];
    const vqm_config& config = manager->config;
    const bool is_paused = stream.state == pause_state::PAUSED || stream.state == pause_state::SIMULATED;
    // Outside a pause, audio is judged only for the statistics, and only at a low video target.
    // During a real or simulated pause it is judged in any case, because vid_disable_try_resume
    // decides by it.
    const bool is_counted =
        config.report_aud_lqm_stats && manager->target(id) <= int64_t{config.aud_lqm_stats_calc_min_kbps} * 1000;
    if (!is_paused && !is_counted)
        return;
    manager->audio = lqm_update(&manager->audio_uplink, manager->params(id).aud_ul_lqm_params, summaries);
    if (!config.report_aud_lqm_stats)
        return;
    // Sums over all reports: three reports with 4 peers, one of them poor, add 12 to count and 3
    // to poor. The two sets show whether the sound got better during the pause.
    vqm_uplink_stats::judgements& judgements = is_paused ? stream.stats.while_paused : stream.stats.while_running;
    judgements.count += manager->audio.peers;
    judgements.poor += manager->audio.poor;
}

pj_status_t ko_vid_quality_manager_process_rtcp_remb_for_video(ko_vid_quality_manager* manager,
                                                               ko_system_context* context, int32_t id,
                                                               sender_bwe_update_source source)
{
    if (!manager || !context || !is_stream(id)) {
        PJ_LOG(1, SENDER,
               "ko_vid_quality_manager_process_rtcp_remb_for_video error: Null vqm (%d) or system_context (%d)",
               !manager, !context);
        return pj_invalid_arg();
    }
    const bool is_periodic = source == UPDATE_BITRATE_FROM_PERIODIC_EVENT;
    // With enable_trov_sfu the pause logic isn't even asked, so no pause ends by time there.
    if (params_of(context).sfu.enable_trov_sfu || !vid_disable_unpause(manager, id, is_periodic))
        return PJ_SUCCESS;

    // Lives on the stack and is handed on as a span. RC_MAX_PEERS entries are the least that
    // process_video_rtcp_rr accepts when the span isn't empty.
    rc_peer_rr_summary summaries[RC_MAX_PEERS];
    std::span<rc_peer_rr_summary> wanted;
    if (manager->params(id).enable_lqm_check && is_target_low(*manager, id))
        wanted = summaries;
    // Runs before the links are judged, so the check for a pause sees the target as this step
    // leaves it.
    if (const pj_status_t status = rc_run_video_step(context, id, source, wanted)) {
        // Periodic failures and PJ_EIGNORED aren't logged, but the caller gets the status all the
        // same.
        if (!is_periodic && status != PJ_EIGNORED)
            PJ_LOG(1, SENDER, "Vid_disable_%u error: error processing RR, LQM_process_RR failed with status %d", id,
                   status);
        return status;
    }
    watched_stream& stream = manager->streams[id];
    ko_stopwatch_start(&stream.watched);
    vid_disable_check_ul(manager, id, lqm_update(&stream.uplink, manager->params(id).vid_ul_lqm_params, wanted));
    return PJ_SUCCESS;
}

pj_status_t ko_vid_state_manager_process_rtcp_remb_for_video(ko_vid_quality_manager* manager,
                                                             ko_system_context* context, int32_t id)
{
    if (!manager || !context || !is_stream(id)) {
        PJ_LOG(1, SENDER,
               "ko_vid_state_manager_process_rtcp_remb_for_video error: Null vqm (%d) or system_context (%d)", !manager,
               !context);
        return pj_invalid_arg();
    }
    // Passes false for a periodic event, so this way in respects a pause but can't end one.
    if (params_of(context).sfu.enable_trov_sfu || !vid_disable_unpause(manager, id, false))
        return PJ_SUCCESS;
    return rc_run_remb_step(context, id);
}

// ---- what happens in the call ----

void vid_disable_resume(ko_vid_quality_manager* manager, vqm_resume_reason reason)
{
    if (!manager)
        return;
    // Ends real and simulated pauses at once, without regard to timers or audio. Low quality is
    // left to its timer, and a stream that fails to resume stays PAUSED for a later try.
    for (int32_t id = 0; id < KO_VIDEO_STREAMS; id++) {
        watched_stream& stream = manager->streams[id];
        if (stream.state == pause_state::SIMULATED) {
            end_pause(&stream);
            PJ_LOG(3, SENDER, "Vid_dis_%u: Sim Video unpause reason: %d", id, reason);
        } else if (stream.state == pause_state::PAUSED) {
            if (const pj_status_t status = resume_stream(manager, id))
                PJ_LOG(1, SENDER, "Vid_disable_%u: Failed to resume vid stream error %d. reason: %d", id, status,
                       reason);
            else
                PJ_LOG(3, SENDER, "Vid_disable_%u: Resuming vid stream reason: %d", id, reason);
        }
    }
    vqm_reset_monitors(manager);
}

// Forgets the judgements of video and audio links. The pause states, the statistics and the
// below_min watch, which depends on the own target alone, are kept.
void vqm_reset_monitors(ko_vid_quality_manager* manager)
{
    if (!manager)
        return;
    for (watched_stream& stream : manager->streams) {
        stream.watched = {};
        stream.uplink = {};
    }
    manager->audio_uplink = {};
    manager->audio = {};
}

void vqm_set_user_enabled(ko_vid_quality_manager* manager, bool enabled)
{
    // Compares with the negated argument because the field stores the opposite; a repeated setting
    // does nothing.
    if (!manager || manager->is_off_by_user == !enabled)
        return;
    manager->is_off_by_user = !enabled;
    PJ_LOG(3, SENDER, "Vid_disable: user %s video", enabled ? "enabling" : "disabling");
    // Turning video off pauses nothing here: it only blocks the timed resume.
    if (!enabled)
        return;
    for (int32_t id = 0; id < KO_VIDEO_STREAMS; id++) {
        watched_stream& stream = manager->streams[id];
        stream.watched = {};
        stream.uplink = {};
        if (stream.state != pause_state::PAUSED)
            continue;
        // Counted before the attempt, so it covers failed resumes as well.
        stream.stats.ended_by_user++;
        if (const pj_status_t status = resume_stream(manager, id))
            PJ_LOG(1, SENDER, "Vid_disable_%u: Failed to resume vid stream error %d after user enabling", id, status);
    }
}

// ---- for the call's report ----

vqm_uplink_stats vqm_take_uplink_stats(ko_vid_quality_manager* manager)
{
    if (!manager)
        return {};
    // Only the first stream is reported.
    watched_stream& stream = manager->streams[0];
    vqm_uplink_stats stats = stream.stats;
    stats.is_paused = stream.state == pause_state::PAUSED || stream.state == pause_state::SIMULATED;
    if (stats.is_paused)
        stats.present_pause_ms = ko_stopwatch_elapsed_ms(stream.paused_at);
    // Added to the copy alone. With 5000 ms stored and a present pause of 2000 ms the report says
    // 7000, while 5000 stays stored; end_pause later adds the whole pause once.
    stats.paused_ms += stats.present_pause_ms;
    // The audio judgements start over with each call, so they cover the time since the last one.
    // The other counters run on through the call.
    stream.stats.while_running = stream.stats.while_paused = {};
    return stats;
}
