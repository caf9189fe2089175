#pragma once

/// The record of a video port, and what its files share.
///
/// Threads: the port's clock makes the ticks; a camera may hand its pictures over on its driver's thread; events come
/// on the event thread, or at once on their publisher's thread, which then holds the event manager's mutex; the
/// application's operations come one at a time.
///
/// Locks are taken in this order: `client_lock`, the client port's own, `device_lock`, the event manager's,
/// that of the conversion, that of the figures. So whoever publishes holds none of the last two, and whoever gets an
/// event at once takes none of the first three: what needs them is put off to the event thread. A camera that codes by
/// itself takes `client_lock` in its callback, for which stopping it waits: capture ports never take `device_lock`
/// below that.

#include <atomic>
#include <mutex>

#include <ko/system_context.h>
#include <pj/sync.h>
#include <pjmedia/clock.h>
#include <pjmedia/converter.h>
#include <pjmedia/event.h>
#include <pjmedia/vid_port.h>
#include "av_sync.h"
#include "picture.h"
#include "render_freezes.h"

/// One subscription of the port to events.
struct vid_port_subscription {
    pjmedia_event_cb callback = nullptr;
    void* publisher = nullptr;
    std::atomic<int32_t> in_callback{0};
};

/// Both sides' formats, and what converts between them. For vid_port_convert.cc.
struct vid_port_conversion {
    std::mutex lock;  ///< held through a conversion
    pjmedia_format client_format PJ_GUARDED_BY(lock);
    pjmedia_format device_format PJ_GUARDED_BY(lock);
    int32_t filter_mode = 0;
    pj_pool_t* pool PJ_GUARDED_BY(lock) = nullptr;  ///< only the converter's: emptied whenever another one is made
    pjmedia_converter* converter PJ_GUARDED_BY(lock) = nullptr;  ///< none when both sides have the same pictures
    bool is_missing PJ_GUARDED_BY(lock) = false;                 ///< they differ, but nothing converts between them
    picture result;                                              ///< the clock's
};

/// For vid_port_capture.cc.
struct vid_port_capture {
    picture incoming;               ///< of the thread that gets the camera's pictures
    picture_ring waiting;           ///< between both
    picture outgoing;               ///< the clock's
    uint64_t last = 0;              ///< timestamp
    uint32_t pull_credit_usec = 0;  ///< by which the pictures fetched are ahead of the client
    std::atomic<int32_t> frame_interval{0};
};

/// For vid_port_render.cc: the clock's, under `client_lock`, but for the settings.
struct vid_port_rendering {
    picture pulled[2];  ///< used in turn: the renderer may still read the last one
    uint32_t pulled_size = 2;
    uint32_t pull_count = 0;
    uint64_t last_pulled = 0;  ///< timestamp
    picture held;              ///< last one shown
    av_sync sync;
    pj_timestamp last_sync_log;

    std::atomic<int32_t> av_sync_threshold_ms{600};
    std::atomic<int32_t> av_sync_delay_ms{-1};
    std::atomic<bool> checks_size{false};
    std::atomic<bool> checks_dtx{false};
    std::atomic<bool> checks_dtx_paused{false};
    std::atomic<bool> shows_screen{false};
};

/// For vid_port_stat.cc; others count().
struct vid_port_figures {
    std::mutex lock;
    pjmedia_vid_port_stat stat PJ_GUARDED_BY(lock);
    render_history history PJ_GUARDED_BY(lock);
    std::atomic<bool> tracks_resume{false};
    bool is_paused PJ_GUARDED_BY(lock) = false;
    bool is_resume_pending PJ_GUARDED_BY(lock) = false;  ///< a picture since the last pause is still to come
    bool is_resume_latency_wanted PJ_GUARDED_BY(lock) = false;
    pj_timestamp paused_since PJ_GUARDED_BY(lock);  ///< stopwatches
    pj_timestamp active_since PJ_GUARDED_BY(lock);
};

struct pjmedia_vid_port {
    pj_pool_t* pool = nullptr;
    char name[80] = {};   ///< the participant's
    char label[80] = {};  ///< in log lines
    char device_name[64] = {};
    ko_system_context context;  ///< the caller's may be gone
    pj_timestamp created;
    pjmedia_dir dir = PJMEDIA_DIR_NONE;

    pjmedia_vid_dev_stream* device = nullptr;
    uint32_t device_caps = 0;          ///< pjmedia_vid_dev_cap
    bool is_pulled = false;            ///< the clock fetches the camera's pictures
    std::mutex device_lock;            ///< held while the device starts, stops or changes its format
    std::recursive_mutex client_lock;  ///< held while the client port is in use
    pjmedia_port* client = nullptr;    ///< of a video stream
    bool destroys_client = false;

    pjmedia_clock* clock = nullptr;
    bool is_clock_running = false;
    uint32_t clock_rate = 0;  ///< Hz

    vid_port_subscription client_events;
    vid_port_subscription device_events;
    vid_port_subscription own_events;  ///< those that were put off to the event thread

    std::atomic<bool> is_first_pending{true};  ///< no picture came through yet
    std::atomic<int32_t> orientation{0};
    bool starts_clock_on_connect = false;
    vid_port_conversion conversion;
    vid_port_capture capture;
    vid_port_rendering rendering;
    vid_port_figures figures;
};

inline bool is_coded(uint32_t format_id)
{
    return format_id == PJMEDIA_FORMAT_H264 || format_id == PJMEDIA_FORMAT_H265;
}
inline bool has_same_pictures(const pjmedia_format& a, const pjmedia_format& b)
{
    return a.id == b.id && a.vid.width == b.vid.width && a.vid.height == b.vid.height;
}
inline bool has_same_rate(const pjmedia_format& a, const pjmedia_format& b)
{
    return int64_t{a.vid.fps.num} * b.vid.fps.den == int64_t{b.vid.fps.num} * a.vid.fps.den;
}
/// Whether pictures of that format can be laid out and come at some rate.
bool is_usable(const pjmedia_format& format);
/// Time between two pictures, at least 1.
uint32_t frame_usec(const pjmedia_format& format);

/// Adds one to a counter, and tells it.
inline uint32_t count(pjmedia_vid_port* port, uint32_t pjmedia_vid_port_stat::*counter)
{
    const std::lock_guard lock(port->figures.lock);
    return port->figures.stat.*counter += 1;
}

/// Holds the lock that the client port lends, if it does.
class client_port_guard {
public:
    explicit client_port_guard(pjmedia_port* client) : client_(client->lock ? client : nullptr)
    {
        if (client_)
            pjmedia_port_lock(client_);
    }
    ~client_port_guard()
    {
        if (client_)
            pjmedia_port_unlock(client_);
    }
    client_port_guard(const client_port_guard&) = delete;
    client_port_guard& operator=(const client_port_guard&) = delete;

private:
    pjmedia_port* client_;
};

// ---- vid_port_device.cc ----

/// Opens the device in the format nearest to the one asked for, which `param` tells afterwards.
pj_status_t vid_port_open_device(pjmedia_vid_port* port, pjmedia_vid_dev_param* param);
uint32_t find_best_format_id(uint32_t wanted, const pjmedia_vid_dev_info& device);
/// The device's format nearest to the wanted one, at the wanted rate.
pjmedia_format find_closest_fmt(const pjmedia_format& wanted, const pjmedia_vid_dev_info& device);
/// The same among those of a default device. The wanted one when there is none.
pjmedia_format find_closest_default_fmt(const pjmedia_format& wanted, int32_t device_id);

// ---- vid_port_convert.cc ----

struct vid_port_formats {
    pjmedia_format client;
    pjmedia_format device;
};
vid_port_formats vid_port_get_formats(pjmedia_vid_port* port);
/// Both sides have these formats from now on. `reason` names the cause when pictures grow.
pj_status_t vid_port_set_formats(pjmedia_vid_port* port, const vid_port_formats& formats, const char* reason);
/// The picture as the other side wants it: itself when both sides have the same format, otherwise
/// `port->conversion.result`. None when the picture is lost.
picture* vid_port_convert(pjmedia_vid_port* port, picture* source);

// ---- vid_port_capture.cc ----

pj_status_t vidstream_cap_cb(pjmedia_vid_dev_stream* device, void* user_data, pjmedia_frame* frame);
void enc_clock_cb(const pj_timestamp* timestamp, void* user_data);

// ---- vid_port_render.cc ----

void vid_port_render_clock_cb(const pj_timestamp* timestamp, void* user_data);
/// The client's pictures have another format from now on. Under the client port's lock.
pj_status_t vid_port_update_render_fmt(pjmedia_vid_port* port, const pjmedia_format& format);
/// Nothing but green, in a format with 4 bytes for each pixel.
bool is_all_green(const uint8_t* picture, size_t size);

// ---- vid_port_events.cc ----

/// Whatever the port's clock does next, it does at that rate.
void vid_port_set_clock_rate(pjmedia_vid_port* port, const pjmedia_format& format);
/// A device that refuses keeps its format.
pj_status_t vid_port_set_device_format(pjmedia_vid_port* port, const pjmedia_format& format);

pj_status_t vid_port_subscribe(pjmedia_vid_port* port, vid_port_subscription* subscription, pjmedia_event_cb callback,
                               void* publisher);
/// Returns when its callback has ended. `caller` is for the log.
void vid_port_unsubscribe(pjmedia_vid_port* port, vid_port_subscription* subscription, const char* caller);
/// Stops a running device for the time of its life. Under `device_lock`.
class device_pause {
public:
    explicit device_pause(pjmedia_vid_dev_stream* device)
        : device_(pjmedia_vid_dev_stream_is_running(device) ? device : nullptr)
    {
        if (device_)
            pjmedia_vid_dev_stream_stop(device_);
    }
    ~device_pause()
    {
        if (device_)
            pjmedia_vid_dev_stream_start(device_);
    }
    device_pause(const device_pause&) = delete;
    device_pause& operator=(const device_pause&) = delete;

private:
    pjmedia_vid_dev_stream* device_;
};

pj_status_t vid_port_on_device_event(const pjmedia_event* event, void* user_data);
pj_status_t vid_port_on_client_event(const pjmedia_event* event, void* user_data);
pj_status_t vid_port_on_own_event(const pjmedia_event* event, void* user_data);
/// Tells whoever subscribed to the port, on the event thread.
void vid_port_post_event(pjmedia_vid_port* port, pjmedia_event_type type, const void* source = nullptr);

// ---- vid_port_stat.cc ----

/// Milliseconds since the port was made.
int64_t vid_port_moment(const pjmedia_vid_port* port, const pj_timestamp& time);
/// A new picture was shown, or someone wants to know the figures now.
void dec_clock_cb(pjmedia_vid_port* port, bool with_picture);
