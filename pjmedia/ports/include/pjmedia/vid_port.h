#pragma once

/// Video ports: each joins a camera or a renderer to one port of a video stream.
///
/// A port opens its device in the format nearest to the one asked for, converts between both sides, paces the pictures
/// with a clock of its own and follows when either side changes its format. Capture ports push pictures into the
/// stream; render ports pull them out of it, in step with the peer's sound.
///
/// The caller serialises all operations on a port, as the engine's stream mutex does. Those that wait for the port's
/// threads (connect, disconnect, stop, destroy) are not for callbacks of the port, its device or its stream, nor for
/// holders of the stream port's lock.

#include <pj/running_stat.h>
#include <pjmedia/port.h>
#include <pjmedia/videodev.h>

struct ko_system_context;
struct ko_video_quality_query;
struct pjmedia_vid_port;

struct pjmedia_vid_port_param {
    pjmedia_vid_dev_param device;  ///< one direction; `fmt` is what the stream wants or gives
    /// Capture: every so many pictures one is marked for measuring the encoder's quality; 0: none.
    int32_t frame_interval = 0;
    int32_t filter_mode = 0;           ///< of the scaling, see pjmedia_conversion_param
    bool enable_size_check = false;    ///< see pjmedia_vid_port_set_size_check()
    uint32_t render_buffer_count = 0;  ///< pictures that the renderer may still use: 1 or 2, 0 means 2
    int32_t stream_id = 0;             ///< only for log lines
    bool enable_dtx_check = false;     ///< see pjmedia_vid_port_set_enable_av_sync_dtx_check()
    bool enable_dtx_check_paused = false;
    bool track_resume_latency = false;
    bool start_clock_on_connect = false;
};

/// What a port did so far. Times are in milliseconds unless more is told.
struct pjmedia_vid_port_stat {
    uint32_t device_callbacks = 0;  ///< pictures that the camera handed over, or times that one was to be shown
    uint32_t clock_ticks = 0;
    int32_t device_fps = 0;  ///< average, told by the device
    uint32_t converted = 0;  ///< pictures
    uint32_t conversion_usec = 0;

    // Capture

    uint32_t overwritten = 0;  ///< pictures that nobody fetched in time
    uint32_t get_empty = 0;    ///< times that there was no picture

    // Rendering

    uint32_t rendered = 0;       ///< new pictures shown
    uint32_t green_skips = 0;    ///< pictures left out because they were nothing but green
    uint32_t early_skips = 0;    ///< ticks that waited for the sound
    uint32_t late_skips = 0;     ///< pictures left out to catch up with the sound
    running_stat av_offset;      ///< between picture and sound
    running_stat av_offset_now;  ///< the same since the last reset

    // Freezes: gaps of 500 ms and more between two pictures.

    uint32_t freezes = 0;
    uint32_t freeze_ms[4] = {};      ///< in freezes of at least 500, 1000, 2000 and 4000 ms
    uint32_t ltr_freeze_ms[4] = {};  ///< the same, of the time in which the peer switches between its streams
    uint32_t freeze_gap_sum = 0;     ///< from the end of one freeze to the end of the next
    uint32_t freeze_gaps[3] = {};    ///< how many of these were below 5, 10 and 30 s
    uint32_t early_freeze_3s = 0;    ///< within the port's first 3 s
    uint32_t early_freeze[4] = {};   ///< within its first 2, 4, 8 and 16 s
    bool is_frozen = false;          ///< now

    // Pauses

    int32_t paused_ms = 0;
    int32_t active_ms = 0;
    running_stat resume_latency;  ///< from a resume to the first picture
};

void pjmedia_vid_port_param_default(pjmedia_vid_port_param* param);

/// Opens the device and makes the port, which stands still. `name` is the participant's; `block` goes to the device's
/// driver and may be none. On return `param->device` tells the device and the format in use.
pj_status_t pjmedia_vid_port_create(pj_pool_t* pool, const char* name, ko_system_context* context,
                                    pjmedia_vid_port_param* param, pjmedia_vid_port** out, const uint8_t (*block)[256]);
/// The port's clock and callbacks have ended when it returns.
void pjmedia_vid_port_destroy(pjmedia_vid_port* port);

/// `destroy_with_port`: the stream's port goes with this one.
pj_status_t pjmedia_vid_port_connect(pjmedia_vid_port* port, pjmedia_port* client, bool destroy_with_port);
/// Nothing of the port uses the stream's port any more when it returns.
pj_status_t pjmedia_vid_port_disconnect(pjmedia_vid_port* port);

/// Starts the device and the port's clock.
pj_status_t pjmedia_vid_port_start(pjmedia_vid_port* port);
pj_status_t pjmedia_vid_port_stop(pjmedia_vid_port* port);
pj_status_t pjmedia_vid_port_start_clock(pjmedia_vid_port* port);
pj_status_t pjmedia_vid_port_stop_clock(pjmedia_vid_port* port);

// The time between pause and resume is no freeze.

void pjmedia_vid_port_pause(pjmedia_vid_port* port);
void pjmedia_vid_port_resume(pjmedia_vid_port* port);
/// The time to the next picture is a latency of the resume.
void pjmedia_vid_port_mark_resume_pending(pjmedia_vid_port* port);

/// Shows the last picture once more. PJ_EIGNORED when there is none.
pj_status_t pjmedia_vid_port_render_last_frame(pjmedia_vid_port* port);

// ---- settings ----

/// Capture ports only. A port that was made with an interval keeps it or gives it up.
void pjmedia_vid_port_set_frame_interval(pjmedia_vid_port* port, int32_t frames);
/// Pictures to render whose size differs from the port's format change that format; otherwise they are left out.
void pjmedia_vid_port_set_size_check(pjmedia_vid_port* port, bool on);
/// Pictures don't wait for the sound while the peer sends none because it is silent; the second: only while its sound
/// is paused.
void pjmedia_vid_port_set_enable_av_sync_dtx_check(pjmedia_vid_port* port, bool on);
void pjmedia_vid_port_set_enable_av_sync_dtx_check_paused(pjmedia_vid_port* port, bool on);
/// Shared screens don't wait for the sound.
void pjmedia_vid_port_set_rendering_screen_share_content(pjmedia_vid_port* port, bool on);
void pjmedia_vid_port_set_resume_latency_tracking(pjmedia_vid_port* port, bool on);
/// The clock runs only while the port is connected.
void pjmedia_vid_port_set_start_clock_on_connect(pjmedia_vid_port* port, bool on);

/// Quarter turns by which the pictures are to be rotated, 0 to 3. Capture ports tell it to the peers; render ports
/// learn it from them.
void pjmedia_vid_port_set_orientation(pjmedia_vid_port* port, int32_t orientation);
int32_t pjmedia_vid_port_get_orientation(const pjmedia_vid_port* port);

enum pjmedia_av_sync_param : int32_t {
    PJMEDIA_AV_SYNC_THRESHOLD = 0,  ///< ms that picture and sound may be apart
    PJMEDIA_AV_SYNC_DELAY = 1,      ///< ms by which pictures come later; -1: none
};
pj_status_t pjmedia_vid_port_set_av_sync_param(pjmedia_vid_port* port, int32_t kind, int32_t msec);

// ---- the device ----

pjmedia_vid_dev_stream* pjmedia_vid_port_get_stream(pjmedia_vid_port* port);
/// The device shows its pictures in that window of the application.
pj_status_t pjmedia_vid_port_set_window(pjmedia_vid_port* port, void* window);

/// How a camera is mounted.
struct pjmedia_vid_camera {
    int32_t rotation = 1;  ///< of its pictures: 1 none, then a quarter turn each up to 4
    bool is_front_facing = false;
};
/// Of a capture port's device; without a port, of the default one.
pj_status_t pjmedia_vid_port_get_camera(pjmedia_vid_port* port, pjmedia_vid_camera* out);

/// How many formats the camera has.
pj_status_t pjmedia_vid_port_get_device_stat(pjmedia_vid_port* port, double* out);
/// What the camera counted: formats, issues, last issue, permission (0 or 1), then the times and counts of starts,
/// stops and switches. What it doesn't tell stays as it is. Returns the status of the last one.
pj_status_t pjmedia_vid_port_get_device_stats(pjmedia_vid_port* port, double (*out)[12]);

// ---- statistics ----

pj_status_t pjmedia_vid_port_get_stat(pjmedia_vid_port* port, pjmedia_vid_port_stat* out);
/// Without `all` only the offset between picture and sound since the last reset.
void pjmedia_vid_port_reset_stats(pjmedia_vid_port* port, bool all);
/// Milliseconds of all freezes that lasted at least so many half seconds (1, 2, 4 or 8), the present one included.
uint32_t pjmedia_vid_port_get_freeze_time(pjmedia_vid_port* port, uint32_t half_seconds);
/// 3 while the pictures stand still or freeze too often, else 0.
int32_t pjmedia_vid_port_check_render_health(pjmedia_vid_port* port, const ko_video_quality_query& query);
