/// The time series of a video stream, in the log of its call.

#include <span>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/ts_logger.h>

#include "video/video_stream.h"

namespace {

constexpr char const* SENDER = VIDEO_STREAM_SENDER;

/// The series of a stream: two for single values, then that of events.
std::span<const ko_ts_event> series_of(const pjmedia_vid_stream* stream)
{
    // The positions matter: video_ts_value and ts_registers use them as indices, and the events
    // come last. A receiver uses three registers; a sender has a single value series and uses two.
    static constexpr ko_ts_event RECEIVING[] = {KO_TS_VIDEO_PEER_PLR, KO_TS_VIDEO_PEER_RTT, KO_TS_VIDEO_DECODE_EVENTS};
    static constexpr ko_ts_event SENDING[] = {KO_TS_VIDEO_RX_KBPS, KO_TS_VIDEO_ENCODE_EVENTS};
    return stream->sender ? std::span<const ko_ts_event>(SENDING) : std::span<const ko_ts_event>(RECEIVING);
}

// Gives PJ_EIGNORED without a logger, for an index past the stream's series, or before
// vid_stream_register_ts_events() has filled the register. The index has to belong to the stream's
// own half: 1 is VIDEO_TS_PEER_RTT for a receiver, but the events for a sender.
pj_status_t log_value(pjmedia_vid_stream* stream, size_t series, int32_t value, pj_timestamp time,
                      bool ignore_duplicate)
{
    const pj_mutex_guard lock(stream->ts_mutex);
    if (!stream->info.ts_logger || series >= series_of(stream).size() || stream->ts_registers[series] < 0)
        return PJ_EIGNORED;
    return ko_ts_logger_log_event(stream->info.ts_logger, series_of(stream)[series], stream->ts_registers[series], time,
                                  value, ignore_duplicate);
}

pj_status_t log_stream_event(pjmedia_vid_stream* stream, int32_t event, pj_timestamp time)
{
    // The last index is 1 for a sender and 2 for a receiver. Duplicates count here, because the
    // same event twice in a row is two events.
    return log_value(stream, series_of(stream).size() - 1, event, time, false);
}

}  // namespace

void vid_stream_register_ts_events(pjmedia_vid_stream* stream)
{
    const pj_mutex_guard lock(stream->ts_mutex);
    const pjmedia_vid_stream_info& info = stream->info;
    if (!info.ts_logger)
        return;
    const int32_t owner = stream->sender ? info.stream_id : info.participant_id;
    const std::span<const ko_ts_event> series = series_of(stream);
    for (size_t i = 0; i < series.size(); i++) {
        // Registers that are set already are left alone, so a second call doesn't register a
        // series twice. A failure is logged and the next series still gets its turn.
        if (stream->ts_registers[i] < 0 &&
            ko_ts_logger_register_event(info.ts_logger, series[i], owner, &stream->ts_registers[i]) != PJ_SUCCESS)
            PJ_LOG(1, SENDER, "Failed to register event_id %zu to ts_logger, pid %d, is_decoding_strm: %d", i, owner,
                   stream->receiver != nullptr);
    }
}

void vid_stream_deregister_ts_events(pjmedia_vid_stream* stream)
{
    // A stream that is only half made may come here: it can lack the mutex to lock, or the half
    // that decides which series it has.
    if (!stream->ts_mutex || !stream->info.ts_logger || !stream->channel())
        return;
    const pj_mutex_guard lock(stream->ts_mutex);
    const std::span<const ko_ts_event> series = series_of(stream);
    for (size_t i = 0; i < series.size(); i++) {
        if (stream->ts_registers[i] >= 0)
            ko_ts_logger_flush_event(stream->info.ts_logger, series[i], stream->ts_registers[i]);
        // From here on log_value() ignores this series until it is registered again.
        stream->ts_registers[i] = -1;
    }
}

void vid_stream_log_ts_value(pjmedia_vid_stream* stream, video_ts_value series, int32_t value)
{
    log_value(stream, series, value, pj_now(), true);
}

void vid_stream_log_stream_event_now(pjmedia_vid_stream* stream, int32_t event)
{
    log_stream_event(stream, event, pj_now());
}

pj_status_t pjmedia_vid_stream_log_ts_event(pjmedia_vid_stream* stream, pjmedia_vid_ts_event event, pj_timestamp time)
{
    if (!stream)
        return pj_invalid_arg();
    // A missing logger gives PJ_EINVAL here, while a missing register gives PJ_EIGNORED.
    return stream->info.ts_logger ? log_stream_event(stream, event, time) : PJ_EINVAL;
}
