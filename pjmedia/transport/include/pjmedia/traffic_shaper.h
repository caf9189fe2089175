#pragma once

/// The traffic shaper: spreads what a call sends over time, so that a large picture doesn't fill the queues on its way.
///
/// It sends a packet at once or keeps a copy that its own thread sends later. A call has one, under the splitter. The
/// media event PJMEDIA_EVENT_KEYFRAME_REQUESTED, with the shaper as its publisher, asks for a key frame after packets
/// were given up.
///
/// Operations may be called from any thread. They take only the shaper's own lock, which is free while it sends.

#include <pj/types.h>

struct ko_traffic_shaper;
struct ko_traffic_shaper_params;

enum ko_traffic_shaper_mode : int32_t {
    KO_TRAFFIC_SHAPER_BUCKET = 0,  ///< so many bits in a sliding window, and in each of its ticks
    KO_TRAFFIC_SHAPER_PACER = 2,   ///< a pacer decides when each packet goes
};

constexpr size_t KO_SHAPER_MAX_PACKET = 1470;

// ---- life ----

/// It lives in the pool until it is destroyed.
pj_status_t ko_traffic_shaper_create(ko_traffic_shaper_mode mode, const ko_traffic_shaper_params& params,
                                     pj_pool_t* pool, ko_traffic_shaper** out);
/// PJ_EINVAL while it runs. Nobody uses it any more.
pj_status_t ko_traffic_shaper_destroy(ko_traffic_shaper* shaper);

/// What really sends. Runs on the shaper's thread or inside ko_traffic_shaper_send(), one packet after the other or at
/// the same time.
using ko_shaper_send_cb = pj_status_t (*)(void* user_data, uint8_t* packet, size_t size, uint32_t flags, int token,
                                          uint8_t payload_type);
/// Starts its thread. The splitter does this when its first stream attaches, and stops it after the last. PJ_EINVAL
/// when it runs already.
pj_status_t ko_traffic_shaper_start(ko_traffic_shaper* shaper, void* user_data, ko_shaper_send_cb send);
/// Returns when its thread has ended. What is queued waits for the next start. PJ_EINVAL when it doesn't run.
pj_status_t ko_traffic_shaper_stop(ko_traffic_shaper* shaper);

/// Its thread sends nothing until it is resumed. With `drain_on_pause` what is queued is dropped.
pj_status_t ko_traffic_shaper_pause(ko_traffic_shaper* shaper);
pj_status_t ko_traffic_shaper_resume(ko_traffic_shaper* shaper);

// ---- packets ----

/// Takes an RTP packet with its pjmedia_send_flags; the token is the stream's at the splitter. Success says that it was
/// taken, not that it went out.
pj_status_t ko_traffic_shaper_send(ko_traffic_shaper* shaper, uint8_t* packet, size_t size, uint32_t flags, int token);
/// The transport sent a packet once more by itself.
pj_status_t ko_traffic_shaper_charge_resend(ko_traffic_shaper* shaper, size_t size);

// ---- rates, in bits per second; their sum counts ----

pj_status_t ko_traffic_shaper_set_audio_bitrate(ko_traffic_shaper* shaper, int32_t bitrate);
pj_status_t ko_traffic_shaper_set_video_bitrate(ko_traffic_shaper* shaper, int32_t bitrate);

// ---- statistics ----

struct ko_traffic_shaper_stats {
    int32_t overflow_count = 0;     ///< packets that found no free place
    int32_t queue_empty_count = 0;  ///< how often the thread had nothing to wait for
    int32_t packets_all = 0;        ///< queued
    int32_t packets_audio = 0;
    int32_t packets_video = 0;
    int32_t max_delay_violations = 0;  ///< packets that waited longer than `max_delay`
    int32_t min_delay_violations = 0;  ///< packets that followed the one before too soon
    int32_t delay_ms_all = 0;          ///< time in the queue, summed
    int32_t delay_ms_audio = 0;
    int32_t delay_ms_video = 0;
};
pj_status_t ko_traffic_shaper_get_and_reset_stats(ko_traffic_shaper* shaper, ko_traffic_shaper_stats* out);
