/// What is measured while a video stream runs: pictures a second, how long each codec and target held, and freezes by
/// the peer's quality.

#include <algorithm>

#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/afb_module.h>

#include "video/video_stream.h"

namespace {

constexpr char const* SENDER = VIDEO_STREAM_SENDER;

/// None when the codec has no such setting, or another one.
uint32_t* find_effort(pjmedia_vid_target_stat* stat, const video_target& target)
{
    if (target.fmt_id == PJMEDIA_FORMAT_VP8 && target.effort <= -4 && target.effort >= -12 && target.effort % 2 == 0)
        return &stat->vp8_speed_msec[(-4 - target.effort) / 2];
    if (target.fmt_id == PJMEDIA_FORMAT_H264 && target.effort >= 0 && target.effort < 4)
        return &stat->h264_complexity_msec[target.effort];
    return nullptr;
}

void add_target_time(pjmedia_vid_target_stat* stat, const video_target& target, uint64_t msec)
{
    if (msec == 0)
        return;
    stat->min_bitrate = stat->msec ? std::min(stat->min_bitrate, target.bitrate) : target.bitrate;
    stat->max_bitrate = std::max(stat->max_bitrate, target.bitrate);
    stat->msec += msec;
    stat->bitrate_msec += msec * target.bitrate;
    stat->fps_msec += msec * target.fps;
    if (uint32_t* effort = find_effort(stat, target))
        *effort += static_cast<uint32_t>(msec);
}

}  // namespace

void vid_stat_update_frame_rate(pjmedia_vid_rate_meter* meter)
{
    constexpr uint32_t WINDOW_MS = 1000;
    meter->last = pj_now();
    if (meter->since.u64 == 0) {
        meter->since = meter->last;
        meter->base = meter->count;
        return;
    }
    const uint32_t elapsed = pj_elapsed_msec(&meter->since, &meter->last);
    if (elapsed < WINDOW_MS)
        return;
    meter->rate = static_cast<float>((meter->count - meter->base) * 1000 / elapsed);
    meter->since = meter->last;
    meter->base = meter->count;
}

void video_note_codec(video_sender* sender, uint32_t fmt_id)
{
    const pj_timestamp now = pj_now();
    const int32_t index = vid_codec_fourcc_to_index(sender->codec_fmt_id);
    if (sender->codec_since.u64 && index >= 0)
        sender->stat.codec_ms[index] += pj_elapsed_msec(&sender->codec_since, &now);
    sender->codec_fmt_id = fmt_id;
    sender->codec_since = now;
}

void video_note_target(video_sender* sender)
{
    const pj_timestamp now = pj_now();
    if (sender->rated_since.u64) {
        const uint64_t elapsed = pj_elapsed_msec64(&sender->rated_since, &now);
        sender->rated_ms += elapsed;
        sender->bitrate_ms += elapsed * sender->target.bitrate;
        add_target_time(&sender->target_stat, sender->target, elapsed);
    }
    sender->rated_since = now;
}

void video_set_target(video_sender* sender, const pjmedia_vid_codec_param& param)
{
    if (!sender->pauses)
        video_note_target(sender);
    const pjmedia_video_format_detail& video = param.enc_fmt.vid;
    sender->target = {
        .bitrate = video.avg_bps,
        .fps = video.fps.den > 0 ? static_cast<uint32_t>(video.fps.num / video.fps.den) : 0,
        .fmt_id = param.enc_fmt.id,
        .effort = param.enc_fmt.id == PJMEDIA_FORMAT_H264 ? param.encoder_param.openh264.complexity
                                                          : param.encoder_param.vpx_cpu,
    };
}

// ---- by the peer's quality ----

void video_update_afb_module(pjmedia_vid_stream* stream)
{
    video_receiver* receiver = stream->receiver;
    const pjmedia_vid_stream_tuning& tuning = stream->info.tuning;
    if (tuning.afb_interval <= 0)
        return;
    const afb_event_desc desc = {.event_id = VIDEO_AFB_FREEZE,
                                 .bucket_count = 3,
                                 .bounds = {double(tuning.peer_low_bwe), double(tuning.peer_high_bwe)},
                                 .counter_count = 1,
                                 .kinds = {AFB_FREEZE_TIME}};
    const auto interval = static_cast<uint32_t>(tuning.afb_interval);
    if (receiver->afb) {
        PJ_LOG(3, SENDER, "resetting afb stats");
        ko_afb_module_begin(receiver->afb, interval, {&desc, 1});
    } else if (ko_afb_module_create(stream->pool, interval, {&desc, 1}, &receiver->afb) != PJ_SUCCESS) {
        PJ_LOG(3, SENDER, "Failed to initialize video afb module");
    }
}

ko_afb_module* pjmedia_vid_stream_get_afb_module(const pjmedia_vid_stream* stream)
{
    return stream && stream->receiver ? stream->receiver->afb : nullptr;
}

pj_status_t pjmedia_vid_stream_afb_add_event(pjmedia_vid_stream* stream, int32_t event_id, double value)
{
    constexpr uint32_t ALL_FREEZES = 1;
    if (!stream || !stream->receiver)
        return pj_invalid_arg();
    if (!stream->receiver->afb || stream->info.tuning.afb_interval <= 0)
        return PJ_ENOTSUP;
    if (event_id != VIDEO_AFB_FREEZE) {
        PJ_LOG(3, SENDER, "event_id %d not defined", event_id);
        return PJ_SUCCESS;
    }
    uint32_t frozen_ms = 0;
    if (ko_system_context_video_quality_value(ALL_FREEZES, &frozen_ms) != PJ_SUCCESS)
        return PJ_SUCCESS;
    const double counter = frozen_ms;
    const pj_timestamp now = pj_now();
    return ko_afb_module_update_counter(stream->receiver->afb, VIDEO_AFB_FREEZE, value, {&counter, 1}, now);
}
