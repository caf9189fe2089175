/// Video streams: when they run, and for how long they did.

#include <bit>
#include <utility>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/vid_codec.h>

#include "video/video_stream.h"

namespace {

// Keeps the reasons for a pause as bits in the channel's `pauses`, and counts time as active while
// that word is zero. Pausing sets bits and resuming clears them, both under `state_mutex`, and
// only a change between zero and non-zero moves the clocks and the meters. What follows from such
// a change, such as emptying the jitter buffer or wanting a key frame, is done once that mutex is
// released.
constexpr char const* SENDER = VIDEO_STREAM_SENDER;

/// What waits is too old when the stream goes on.
void empty_after_pause(pjmedia_vid_stream* stream, uint32_t paused_ms)
{
    // With a limit of 500, a pause of 500 ms keeps the packets and one of 501 ms drops them. A
    // limit of 0 drops nothing here.
    const uint32_t most = stream->info.tuning.jb_reset_after_pause_ms;
    if (most > 0 && paused_ms > most)
        video_empty_jitter_buffer(stream);
}

void begin_with_key_frame(pjmedia_vid_stream* stream)
{
    const pjmedia_vid_codec_op& op = *stream->codec->op;
    // The flag is the fallback, for a codec that has no such operation or refuses. This uses
    // `sender` unchecked, so it is only for streams without a receiver.
    if (!op.request_key_frame || op.request_key_frame(stream->codec, 0) != PJ_SUCCESS)
        stream->sender->key_frames.is_wanted = true;
}

void on_running(pjmedia_vid_stream* stream, uint32_t paused_ms)
{
    video_receiver* receiver = stream->receiver;
    if (!receiver) {
        begin_with_key_frame(stream);
        return;
    }
    // video_empty_jitter_buffer() takes this mutex again, so it has to be a recursive one.
    const pj_mutex_guard lock(receiver->mutex());
    receiver->decoding.resumed_at = pj_now();
    empty_after_pause(stream, paused_ms);
}

void resume(pjmedia_vid_stream* stream, uint32_t types)
{
    video_channel* channel = stream->channel();
    uint32_t old = 0, left = 0, paused_ms = 0;
    {
        const pj_mutex_guard lock(channel->state_mutex);
        old = channel->pauses;
        // With `old` 5 and `types` 4, 1 is left and the stream stays paused.
        left = old & ~types;
        // A stream that already runs has `old` 0 and is left alone, so a second start neither
        // moves `active_since` nor wants another key frame.
        if (old && !left) {
            channel->active_since = pj_now();
            // Without a noted pause `paused_ms` stays 0, which is never over the limit.
            if (channel->paused_at.u64)
                paused_ms = pj_elapsed_msec(&channel->paused_at, &channel->active_since);
            if (stream->sender)
                stream->sender->figures.targets.resume(channel->active_since);
        }
        channel->pauses = left;
    }
    if (old && !left)
        on_running(stream, paused_ms);
    PJ_LOG(4, SENDER, "vid_stream_resume_internal: %s stream paused %u", stream->sender ? "Encoder" : "Decoder", left);
}

}  // namespace

void video_empty_jitter_buffer(pjmedia_vid_stream* stream)
{
    const pj_mutex_guard lock(stream->receiver->mutex());
    pjmedia_vid_jbuf_reset(stream->receiver->jbuf);
    stream->receiver->has_early_frame = false;
}

// Moves `active_since` on to now, so that each call adds only what is new: calls 100 ms and 250 ms
// after the start add 100 and 150. Call it with `state_mutex` held.
void video_note_active_time(video_channel* channel)
{
    if (channel->pauses || channel->active_since.u64 == 0)
        return;
    const pj_timestamp now = pj_now();
    const auto elapsed = static_cast<int32_t>(pj_elapsed_msec(&channel->active_since, &now));
    running_stat_add(&channel->active_ms.total, elapsed);
    running_stat_add(&channel->active_ms.current, elapsed);
    channel->active_since = now;
}

pj_status_t pjmedia_vid_stream_start(pjmedia_vid_stream* stream)
{
    if (!stream)
        return PJ_EINVALIDOP;
    if (stream->started_at.u64 == 0)
        stream->started_at = pj_now();
    // Clears every reason for a pause, whoever set it.
    resume(stream, ~0U);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_stream_pause_with_type(pjmedia_vid_stream* stream, uint32_t type)
{
    if (!stream || type == 0)
        return pj_invalid_arg();
    video_channel* channel = stream->channel();
    uint32_t old = 0;
    {
        const pj_mutex_guard lock(channel->state_mutex);
        old = channel->pauses;
        if (!old) {
            // Has to come before `pauses` is set, because nothing is added for a channel that is
            // already paused.
            video_note_active_time(channel);
            channel->paused_at = pj_now();
            if (stream->sender) {
                stream->sender->figures.targets.pause();
                stream->sender->figures.input.forget();
            }
        }
        // A further type on a paused stream only adds its bit; `paused_at` still tells when the
        // first one came.
        channel->pauses = old | type;
    }
    PJ_LOG(4, SENDER, "vid_stream_pause_internal: %s stream paused %u", stream->sender ? "Encoder" : "Decoder",
           old | type);
    // With a limit set the choice is left to the resume, when the length of the pause is known.
    const bool keeps_packets = stream->info.tuning.jb_reset_after_pause_ms > 0 || type == kVidPauseTypeScheduling;
    if (stream->receiver && !old && !keeps_packets)
        video_empty_jitter_buffer(stream);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_stream_resume_with_type(pjmedia_vid_stream* stream, uint32_t type)
{
    if (!stream || type == 0)
        return pj_invalid_arg();
    resume(stream, type);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_stream_pause_channel(pjmedia_vid_stream* stream, pj_timestamp auto_resume_at)
{
    if (const pj_status_t status = pjmedia_vid_stream_pause_with_type(stream, kVidPauseTypeChannel))
        return status;
    stream->channel()->auto_resume_at = auto_resume_at.u64;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_stream_resume_channel(pjmedia_vid_stream* stream)
{
    if (const pj_status_t status = pjmedia_vid_stream_resume_with_type(stream, kVidPauseTypeChannel))
        return status;
    stream->channel()->auto_resume_at = 0;
    // exchange() clears the flag as it reads it, so one pending switch gives one event.
    if (stream->sender && stream->codec_switch_is_pending.exchange(false))
        video_stream_publish<PJMEDIA_EVENT_VIDEO_CODEC_STATE_CHANGED>(stream, 0);
    return PJ_SUCCESS;
}

uint32_t vid_stream_check_auto_resume(pjmedia_vid_stream* stream)
{
    const video_channel* channel = stream->channel();
    const pj_timestamp now = pj_now();
    const uint64_t end = channel->auto_resume_at;
    // An `end` of 0 means that the pause has no end of its own.
    if ((channel->pauses & kVidPauseTypeChannel) && end && end < now.u64) {
        PJ_LOG(3, SENDER, "Auto resuming video stream %s", stream->sender ? "encoding" : "decoding");
        pjmedia_vid_stream_resume_channel(stream);
    }
    // May still be non-zero after an automatic resume, as that clears only the channel's bit.
    return channel->pauses;
}

bool pjmedia_vid_stream_is_running(const pjmedia_vid_stream* stream)
{
    return stream && stream->is_running();
}

uint32_t pjmedia_vid_stream_get_pause_type(const pjmedia_vid_stream* stream)
{
    return stream ? stream->channel()->pauses.load() : 0;
}

void pjmedia_vid_stream_set_capture_active(pjmedia_vid_stream* stream, bool is_paused)
{
    video_receiver* receiver = stream ? stream->receiver : nullptr;
    if (!receiver) {
        pj_invalid_arg();
        return;
    }
    const pj_mutex_guard lock(receiver->mutex());
    // Telling the same state twice neither counts nor publishes anything.
    if (std::exchange(receiver->decoding.is_unseen, is_paused) == is_paused)
        return;
    if (is_paused)
        receiver->stat.render_pause_count++;
    else
        receiver->decoding.resumed_at = pj_now();
    video_stream_publish<PJMEDIA_EVENT_PEER_VIDEO_PAUSED>(stream, is_paused);
}

uint32_t pjmedia_vid_stream_get_total_active_time(pjmedia_vid_stream* stream)
{
    video_channel* channel = stream->channel();
    const pj_mutex_guard lock(channel->state_mutex);
    // Brings the sum up to this moment; without it the running stretch would be missing.
    video_note_active_time(channel);
    const vid_stream_carried_stat& carried = stream->info.carried;
    return static_cast<uint32_t>(channel->active_ms.total.sum) +
           (stream->sender ? carried.enc_active_ms : carried.dec_active_ms);
}
