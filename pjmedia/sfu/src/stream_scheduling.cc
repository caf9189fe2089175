/// Who gets which of the own two video streams: by default everybody the first one, later as the allocation of the
/// bandwidth tells.

#include "stream_scheduling.h"

#include <algorithm>

#include <ko/participant_list.h>
#include <ko/stopwatch.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/call_streams.h>
#include <pjmedia/event.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_pauses.h>
#include <pjmedia/media_pipeline.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/ts_logger.h>
#include <pjmedia/vid_stream.h>

#include "bitrate_controller.h"

namespace {

constexpr char SENDER[] = "ko_media_pipeline";

/// What went wrong while a result was applied; any combination. Reports have them.
enum scheduling_failure : uint32_t {
    SCHEDULING_NOT_ACTIVE = 0x01,
    SCHEDULING_INVALID_RESULT = 0x02,
    SCHEDULING_STREAMS = 0x04,
    SCHEDULING_RTCP_SESSIONS = 0x08,
    SCHEDULING_SUBSCRIPTION = 0x10,
    SCHEDULING_KEY_FRAMES = 0x20,
    SCHEDULING_ENCODERS = 0x80,
};

bool is_changed(uint32_t changes)
{
    return changes & (BWA_SUBSCRIBERS_ADDED | BWA_SUBSCRIBERS_REMOVED);
}

/// One result on its way into the streams.
class stream_schedule {
public:
    stream_schedule(ko_system_context* context, const ko_bwa_result& result)
        : context_(context),
          result_(result),
          media_(media_of(context)),
          group_(ko_system_context_get_group_call(context))
    {
    }

    pj_status_t apply();

private:
    pj_status_t check();
    bool is_possible() const;
    pj_status_t update_streams();
    pj_status_t resume_used_streams();
    void assign_peers();
    pj_status_t send_subscription();
    pj_status_t pause_unused_streams();
    void request_key_frames();
    void keep();
    void log_changes() const;
    pj_status_t fail(scheduling_failure failure, pj_status_t status);

    ko_system_context* context_;
    const ko_bwa_result& result_;
    call_media_state& media_;
    ko_group_call* group_;
    uint32_t changes_[BWA_MAX_STREAMS] = {};
    uint32_t failures_ = 0;
};

pj_status_t stream_schedule::fail(scheduling_failure failure, pj_status_t status)
{
    PJ_LOG(2, SENDER, "%s: err code %d", "simulcast_enc_update_error_stats", failure);
    failures_ |= failure;
    return status;
}

pj_status_t stream_schedule::check()
{
    if (!media_.sfu_mode)
        return fail(SCHEDULING_NOT_ACTIVE, PJ_EBUG);
    if (const pj_status_t status = ko_trov_sfu_validate_bwa_result(result_, group_)) {
        PJ_LOG(1, SENDER, "%s : BWA result is invalid", "process_stream_scheduling_cb");
        return fail(SCHEDULING_INVALID_RESULT, status);
    }
    return PJ_SUCCESS;
}

bool stream_schedule::is_possible() const
{
    const ko_call_info_view call = call_info_of(context_);
    const bool is_video_call = ko_system_context_is_video_call(context_);
    const bool is_ending = ko_system_context_is_call_ending(context_);
    if (!call.is_active || !media_.transport || !is_video_call || is_ending) {
        PJ_LOG(3, SENDER,
               "%s : Skip processing stream subscriptions. call not active: %d,  transport_active is null: %d, video "
               "not enabled %d,  call_ending = %d",
               "process_stream_scheduling_cb", !call.is_active, !media_.transport, !is_video_call, is_ending);
        return false;
    }
    const ko_video_state state = participant_snapshot_get_video_state(group_call_snapshot_self(group_));
    const bool are_few = group_call_connected_count(group_) <= 2;
    if (state != kVideoStateEnabled || are_few) {
        PJ_LOG(3, SENDER, "%s : Skip processing stream subscriptions. video_state = %d, less than 3 participants: %d",
               "process_stream_scheduling_cb", state, are_few);
        return false;
    }
    return true;
}

/// The next result is compared with this one.
void stream_schedule::keep()
{
    const pj_timestamp now = pj_now();
    ko_bwa_result kept = result_;
    for (size_t i = 0; i < BWA_MAX_STREAMS; i++) {
        if (changes_[i] & BWA_SUBSCRIBERS_ADDED)
            kept.streams[i].subscribers_added_time = now;
        else if (media_.last_bwa_result)
            kept.streams[i].subscribers_added_time = media_.last_bwa_result->streams[i].subscribers_added_time;
    }
    if (!media_.sfu_controller)
        return;
    media_.last_bwa_result = &media_.sfu_controller->kept_result;
    *media_.last_bwa_result = kept;
}

void stream_schedule::log_changes() const
{
    for (size_t i = 0; media_.ts_logger && i < result_.get_streams().size(); i++) {
        if (is_changed(changes_[i]))
            ko_ts_logger_log_event(media_.ts_logger, KO_TS_SUBSCRIPTION_UPDATE, media_.ts_register_ids[i],
                                   result_.result_time, static_cast<int32_t>(result_.streams[i].kbps), false);
    }
}

// ---- the steps, in their order ----

pj_status_t stream_schedule::resume_used_streams()
{
    const ko_participant_snapshot self = group_call_snapshot_self(group_);
    for (int32_t i = 0; i < result_.stream_count; i++) {
        const ko_bwa_stream& stream = result_.streams[i];
        participant_vid_stream_slot& slot = self.media->vid_stream_slot[i];
        if (stream.is_used()) {
            if (const pj_status_t status =
                    resume_vid_stream_and_start_port_for_participant(context_, self, i, kVidPauseTypeScheduling))
                return status;
            slot.is_wanted = true;
        }
        PJ_LOG(3, SENDER, "%s : Set self stream id = %d requested = %d num_subscribers = %d target_bitrate = %u",
               "process_stream_scheduling_cb", i, slot.is_wanted, stream.subscriber_count, stream.kbps);
    }
    return PJ_SUCCESS;
}

void stream_schedule::assign_peers()
{
    constexpr uint32_t MOST_LOGGED = 8;
    const bool is_logged = group_call_connected_count(group_) <= MOST_LOGGED;
    for (const ko_participant_snapshot& peer : ko_participants_of(group_)) {
        if (peer.is_self || !peer.is_connected)
            continue;
        const auto streams = result_.get_streams();
        const auto found =
            std::ranges::find_if(streams, [&](const auto& stream) { return has_subscriber(stream, peer.pid); });
        const int32_t stream = found == streams.end() ? -1 : static_cast<int32_t>(found - streams.begin());
        participant_snapshot_set_scheduled_stream(peer, stream);
        participant_snapshot_set_rx_simulcast_index(
            peer, stream >= 0 ? stream : participant_snapshot_get_rx_simulcast_index(peer));
        if (is_logged)
            PJ_LOG(3, SENDER,
                   "%s : Participant pid = %d, device jid = %s, subscribed to encoding stream stream_id = %d",
                   "process_stream_scheduling_cb", peer.pid, peer.log_text, stream);
    }
}

pj_status_t stream_schedule::send_subscription()
{
    const pj_status_t status = build_and_send_stream_subscription_request(context_, false);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "%s : Failed to send stream subscription request status = %d", "process_stream_scheduling_cb",
               status);
    return status;
}

pj_status_t stream_schedule::pause_unused_streams()
{
    const ko_participant_snapshot self = group_call_snapshot_self(group_);
    for (int32_t i = 0; i < KO_VIDEO_STREAMS; i++) {
        if ((i < result_.stream_count && result_.streams[i].is_used()) || !self.media->vid_stream_slot[i].vid_stream)
            continue;
        if (const pj_status_t status =
                pause_vid_stream_and_stop_port_for_participant(context_, self, i, kVidPauseTypeScheduling))
            return status;
    }
    return PJ_SUCCESS;
}

/// Whoever gets another stream than before can't decode it without one.
void stream_schedule::request_key_frames()
{
    const bool is_throttled = params_of(context_).sfu.enable_simulcast_subscription_throttle_kf;
    const participant_media* self = group_call_self_media(group_);
    for (size_t i = 0; i < BWA_MAX_STREAMS; i++) {
        const participant_vid_stream_slot& slot = self->vid_stream_slot[i];
        if (!(changes_[i] & BWA_SUBSCRIBERS_ADDED) || !slot.vid_stream ||
            !pjmedia_vid_stream_is_running(slot.vid_stream))
            continue;
        const pj_status_t status = pjmedia_vid_stream_send_keyframe(
            slot.vid_stream, is_throttled ? PJMEDIA_VID_KEY_FRAME_GENERAL : PJMEDIA_VID_KEY_FRAME_SCHEDULING);
        if (status == PJ_SUCCESS || status == PJ_EBUSY)
            continue;
        PJ_LOG(1, SENDER, "Send key-frame for enc stream %zu status = %d", i, status);
        fail(SCHEDULING_KEY_FRAMES, status);
    }
}

pj_status_t stream_schedule::update_streams()
{
    const ko_call_watch call(context_->call_ctx);
    log_changes();
    if (const pj_status_t status = resume_used_streams())
        return fail(SCHEDULING_STREAMS, status);
    assign_peers();
    pj_status_t status = create_and_connect_audio_stream(context_);
    if (status == PJ_SUCCESS)
        status = create_and_connect_video_stream(context_);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    if (status != PJ_SUCCESS)
        return fail(SCHEDULING_STREAMS, status);

    if (const std::optional step = begin_sfu_step(context_)) {
        status = ko_trov_sfu_update_video_bitrate_from_allocations(*step, result_, nullptr);
        if (status != PJ_SUCCESS) {
            PJ_LOG(2, SENDER, "%s : Failed to update the video encoding bitrate status = %d",
                   "process_stream_scheduling_cb", status);
            fail(SCHEDULING_ENCODERS, status);
        }
    }
    if ((status = remap_video_rtcp_sessions(context_)) != PJ_SUCCESS)
        return fail(SCHEDULING_RTCP_SESSIONS, status);
    if ((status = send_subscription()) != PJ_SUCCESS)
        return fail(SCHEDULING_SUBSCRIPTION, status);
    if ((status = pause_unused_streams()) != PJ_SUCCESS)
        return fail(SCHEDULING_STREAMS, status);
    request_key_frames();
    return PJ_SUCCESS;
}

pj_status_t stream_schedule::apply()
{
    pj_status_t status = check();
    if (status == PJ_SUCCESS) {
        const ko_bwa_result* former = media_.last_bwa_result;
        if (former && former->result_time.u64 >= result_.result_time.u64) {
            PJ_LOG(3, SENDER, "%s : Skip processing old bwa result. ", "process_stream_scheduling_cb");
            return PJ_SUCCESS;
        }
        if (former)
            ko_trov_sfu_compare_bwa_results(*former, result_, changes_);
        else
            std::ranges::fill(changes_, BWA_BITRATE_CHANGED | BWA_SUBSCRIBERS_ADDED);
        if (std::ranges::none_of(changes_, is_changed)) {
            keep();  // the encoders have their rates already
            return PJ_SUCCESS;
        }
        // Neither a result that can't be applied now nor one that failed is kept: the next one tries again.
        if (!is_possible())
            return PJ_SUCCESS;

        simulcast_enc_update_stats& stats = media_.simulcast_stats;
        running_stat_add(&stats.interval_ms, static_cast<int32_t>(ko_stopwatch_elapsed_ms(stats.last_update)));
        stats.last_update = pj_now();
        status = update_streams();
        if (status == KO_ECALL_NOT_ACTIVE)
            return status;
        if (status == PJ_SUCCESS)
            keep();
    }
    simulcast_enc_update_stats& stats = media_.simulcast_stats;
    (failures_ == 0 ? stats.successes : stats.failures)++;
    stats.failure_bits |= failures_;
    PJ_LOG(3, SENDER, "%s : Exit status = %d, failures = 0x%X", "process_stream_scheduling_cb", status, failures_);
    return status;
}

}  // namespace

pj_status_t ko_media_schedule_sfu_simulcast(ko_system_context* context, const ko_bwa_result& result)
{
    return stream_schedule(context, result).apply();
}

pj_status_t bandwidth_allocated_cb(const pjmedia_event* event, void* call_ctx)
{
    if (event->type != PJMEDIA_EVENT_BANDWIDTH_ALLOCATED) {
        PJ_LOG(4, SENDER, "Received unknown event %u", event->type);
        return PJ_SUCCESS;
    }
    ko_system_context context{static_cast<ko_call_ctx*>(call_ctx)};
    ko_system_context_lock_api_mutex();
    ko_system_context_lock_stream_mutex();
    const pj_status_t status = ko_system_context_is_call_ending(&context)
                                   ? PJ_SUCCESS
                                   : ko_media_schedule_sfu_simulcast(
                                         &context, pjmedia_event_get_data<PJMEDIA_EVENT_BANDWIDTH_ALLOCATED>(event));
    ko_system_context_unlock_stream_mutex();
    ko_system_context_unlock_api_mutex();
    return status;
}

// ---- participants come and go ----

namespace {

/// Everybody gets the first stream.
void schedule_default_stream_subscription(ko_system_context* context)
{
    const bool are_chosen = params_of(context).enable_rx_subscription;
    for (const ko_participant_snapshot& participant : ko_participants_of(ko_system_context_get_group_call(context))) {
        participant.media->vid_stream_slot[0].is_wanted = participant.is_video_subscribed;
        participant.media->vid_stream_slot[1].is_wanted = false;
        if (participant.is_self)
            continue;
        participant_snapshot_set_scheduled_stream(participant, are_chosen && !participant.is_video_subscribed ? -1 : 0);
        participant_snapshot_set_rx_simulcast_index(participant, 0);
    }
}

pj_status_t generate_device_ssrcs(ko_system_context* context)
{
    for (const ko_participant_snapshot& participant : ko_participants_of(ko_system_context_get_group_call(context))) {
        if (!participant.is_connected)
            continue;
        if (const pj_status_t status = ko_system_context_generate_device_ssrc(context, participant))
            return status;
    }
    return PJ_SUCCESS;
}

/// A relay that can't be told now is told with its next bind.
void tell_relays(ko_system_context* context, bool clear)
{
    if (const pj_status_t status = build_and_send_stream_subscription_request(context, clear))
        PJ_LOG(1, SENDER, "request_subscription_alloc_bind failed: %d", status);
}

/// Nobody got the first stream, maybe: it has somebody again.
void resume_first_stream(ko_system_context* context)
{
    const ko_participant_snapshot self = group_call_snapshot_self(ko_system_context_get_group_call(context));
    if (!self.valid || !self.media->vid_stream_slot[0].is_wanted)
        return;
    if (const pj_status_t status =
            resume_vid_stream_and_start_port_for_participant(context, self, 0, kVidPauseTypeScheduling))
        PJ_LOG(4, SENDER, "%s : Failed to resume vid stream and start port. stream_id %d error %d", __func__, 0,
               status);
}

/// `clear`: the relays forget what they were told, for everybody gets everything then.
pj_status_t go_back_to_default(ko_system_context* context, bool clear)
{
    schedule_default_stream_subscription(context);
    destroy_all_unused_vid_streams(context);
    tell_relays(context, clear);
    const pj_status_t status = remap_video_rtcp_sessions(context);
    resume_first_stream(context);
    media_of(context).last_bwa_result = nullptr;
    return status;
}

/// Who left is no subscriber any more, and who came is one of the first stream.
void remap_last_result(ko_system_context* context, ko_bwa_result* last)
{
    PJ_LOG(3, SENDER, "Last BWA result %s", ko_trov_sfu_format_bwa_result(*last).text);
    for (ko_bwa_stream& stream : last->get_streams())
        stream.subscriber_count = 0;
    for (const ko_participant_snapshot& peer : ko_participants_of(ko_system_context_get_group_call(context))) {
        const int32_t stream = peer.media->scheduled_stream_id;
        if (!peer.is_self && peer.is_connected && peer.media->vid_stream_slot[0].vid_stream && stream >= 0 &&
            stream < last->stream_count)
            add_subscriber(&last->streams[stream], peer.pid);
    }
    ko_trov_sfu_sort_bwa_result(last);
    PJ_LOG(3, SENDER, "Remapped BWA result %s", ko_trov_sfu_format_bwa_result(*last).text);
}

pj_status_t schedule_simulcast(ko_system_context* context, call_media_state* media, const ko_media_params& params)
{
    if (media->last_bwa_result)
        remap_last_result(context, media->last_bwa_result);
    if (const pj_status_t status = generate_device_ssrcs(context))
        return status;
    // With one peer nothing is shared out: he gets the first stream.
    const bool goes_on = media->sfu_mode && params.sfu.enable_trov_sfu_simulcast &&
                         group_call_connected_count(ko_system_context_get_group_call(context)) > 2;
    if (!goes_on) {
        if (const pj_status_t status = go_back_to_default(context, false))
            return status;
    } else if (!params.sfu.brc_params.use_server_bwa) {
        ko_trov_sfu_compute_bwa(context, true);
    }
    if (media->sfu_mode)
        return PJ_SUCCESS;
    media->sfu_mode = true;
    media->simulcast_stats.last_update = pj_now();
    if (media->sfu_controller)
        media->sfu_controller->last_group_update = pj_now();
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t schedule_and_send_simulcast_stream_subscription(ko_system_context* context)
{
    const ko_stream_mutex_guard lock;
    call_media_state* media = ko_system_context_get_call_media(context);
    if (!media)
        return pj_invalid_arg(PJ_EBUG);
    const ko_media_params& params = params_of(context);
    if (params.enable_video_simulcast || params.sfu.enable_trov_sfu_simulcast)
        return schedule_simulcast(context, media, params);
    if (!media->sfu_mode)
        return PJ_SUCCESS;
    const pj_status_t status = go_back_to_default(context, true);
    PJ_LOG(4, SENDER, "simulcast disabled and switch to broadcast mode");
    media->sfu_mode = false;
    return status;
}
