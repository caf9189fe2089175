#pragma once

/// What both halves of video streams have: the one that sends, and the one that receives.

#include <algorithm>
#include <atomic>
#include <span>

#include <pj/sync.h>
#include <pjmedia/port.h>
#include <pjmedia/vid_pause_type.h>
#include <pjmedia/vid_stream_stat.h>

#include "stream_sessions.h"

/// What a stream attached to the transport.
struct video_attachment {
    uint8_t pt = 0;
    uint32_t ssrc = 0;
    int token = 0;
    bool is_nack = false;  ///< packets that are sent again apart
};
constexpr size_t VIDEO_MAX_ATTACHMENTS = 16;

/// A long-term reference, by the names that both sides have for it.
struct video_ltr {
    bool is_set = false;
    uint8_t index = 0;
    uint16_t rtp_id = 0;
};

struct video_channel {
    pjmedia_port port;
    char name[16] = {};
    pj_mutex_t* state_mutex = nullptr;  ///< "stream-stat"; guards pauses and times, for moments. Taken last.
    std::atomic<uint32_t> pauses{kVidPauseTypeCall};  ///< vid_pause_type
    std::atomic<uint64_t> auto_resume_at{0};          ///< ends a pause of the channel; 0: it doesn't end by itself
    pj_timestamp paused_at;
    pj_timestamp active_since;
    pjmedia_vid_period_stat active_ms;
    video_attachment attached[VIDEO_MAX_ATTACHMENTS];
    size_t attached_count = 0;
    bool has_told_fatal_error = false;  ///< of the codec; under the half's own lock
};

inline int video_find_token(const video_channel& channel, uint8_t pt)
{
    const std::span<const video_attachment> attached(channel.attached, channel.attached_count);
    const auto found = std::ranges::find(attached, pt, &video_attachment::pt);
    return found == attached.end() ? 0 : found->token;
}
