#pragma once

/// The inside of the sound port, for its own files.

#include <atomic>

#include <pj/pool.h>
#include <pj/sync.h>
#include <pj/time.h>
#include <pjmedia/audio_health.h>
#include <pjmedia/circ_buf.h>
#include <pjmedia/port.h>
#include <pjmedia/resample.h>
#include <pjmedia/snd_port.h>

constexpr char SND_PORT_SENDER[] = "snd_port";

/// Frames of the device that buffered capture holds when its clock is late.
constexpr uint32_t SND_PORT_BUFFERED_FRAMES = 32;

/// Written by the thread of the callback, read by others.
struct snd_port_histogram {
    std::atomic<uint64_t> buckets[PJMEDIA_SND_PORT_TIME_BUCKETS];

    void add(uint32_t msec);
    void copy_to(uint64_t (&out)[PJMEDIA_SND_PORT_TIME_BUCKETS]) const;
    void reset();
};

/// The same, about one of the device's callbacks.
struct snd_port_callback_stats {
    std::atomic<uint32_t> count{0};
    std::atomic<uint64_t> elapsed_ms{0};     ///< inside the callback, summed
    std::atomic<uint64_t> interval_ms{0};    ///< from one to the next, summed
    std::atomic<uint64_t> last_callback{0};  ///< counter

    uint32_t avg_elapsed_ms() const;
    uint32_t avg_interval_ms() const;
    void reset();
};

/// The same, about captured frames and the echo in them.
struct snd_port_echo_counters {
    std::atomic<uint32_t> frames{0};
    std::atomic<uint32_t> flagged{0};
    std::atomic<uint32_t> speaker_mode{0};
    std::atomic<uint32_t> run{0};  ///< flagged ones in a row, up to now
    std::atomic<uint32_t> longest_run{0};
    std::atomic<uint32_t> runs{0};

    void add(bool is_flagged, bool is_speaker_mode);
    void reset();
};

/// Capture that a clock of its own takes on, so that a late one loses nothing.
struct snd_port_buffer {
    pjmedia_clock* clock = nullptr;
    int16_t* frame = nullptr;                                                ///< the one that the clock is busy with
    pj_mutex_t* mutex = nullptr;                                             ///< only held to copy one frame
    pjmedia_circ_buf* samples = nullptr;                                     ///< they change under the mutex, too
    pj_timestamp timestamps[SND_PORT_BUFFERED_FRAMES] PJ_GUARDED_BY(mutex);  ///< of the frames in the buffer
    uint32_t timestamp_read PJ_GUARDED_BY(mutex) = 0;
    uint32_t timestamp_write PJ_GUARDED_BY(mutex) = 0;
    pj_timestamp last_overflow_log;  ///< the capture thread's
    std::atomic<uint32_t> overflows{0};
};

/// What the callbacks and the clock count.
struct snd_port_figures {
    snd_port_callback_stats play;
    std::atomic<uint64_t> play_long_calls{0};
    std::atomic<uint64_t> play_long_intervals{0};
    snd_port_histogram play_histogram;
    snd_port_callback_stats rec;
    std::atomic<uint32_t> clock_frames{0};
    std::atomic<uint64_t> clock_elapsed_ms{0};
    std::atomic<uint64_t> clock_buffered_frames{0};  ///< found in the buffer, summed
    snd_port_histogram clock_histogram;
};

struct pjmedia_snd_port {
    // ---- set at creation ----

    pj_pool_t* pool = nullptr;
    uint32_t options = 0;              ///< pjmedia_snd_port_options
    pjmedia_echo_settings echo_asked;  ///< decides whether the device or the software cancels echo
    uint32_t clock_rate = 0;           ///< of the media port, like the next three
    uint32_t channel_count = 0;
    uint32_t samples_per_frame = 0;
    uint32_t bits_per_sample = 0;
    /// What the device is opened with. Its clock rate and frame size are the device's.
    pjmedia_aud_param device;

    pjmedia_resample* from_device = nullptr;  ///< both none when the rates are equal
    pjmedia_resample* to_device = nullptr;
    int16_t* rec_frame = nullptr;  ///< of the media port's size: what comes out of, or goes into, the resamplers
    int16_t* play_frame = nullptr;

    // ---- the device; guarded by the owner ----

    pjmedia_aud_stream* stream = nullptr;
    uint32_t rec_device_caps = 0;  ///< pjmedia_aud_dev_cap
    pjmedia_clock_src rec_clock_src;
    pjmedia_clock_src play_clock_src;

    // ---- the media port ----

    /// Callbacks hold it for reading as long as they use what is here.
    pj_rwmutex_t* port_rwmutex = nullptr;
    /// Emptied before the lock is taken for writing, so each callback may find it gone at any time. Callbacks that
    /// overlap on a slow machine would never let the writer in as long as they had something to do.
    std::atomic<pjmedia_port*> media_port{nullptr};
    pjmedia_snd_port_tap rec_tap = nullptr;
    void* rec_tap_data = nullptr;
    pjmedia_snd_port_tap play_tap = nullptr;
    void* play_tap_data = nullptr;

    // ---- echo ----

    /// The same for the echo canceller. Inside port_rwmutex.
    pj_rwmutex_t* ec_rwmutex = nullptr;
    pjmedia_echo_state* echo = nullptr;
    pjmedia_echo_settings echo_settings;
    snd_port_echo_counters echo_counters;

    snd_port_buffer buffered;

    // ---- statistics ----

    snd_port_figures figures;
    pj_mutex_t* health_mutex = nullptr;
    ko_audio_health rec_health PJ_GUARDED_BY(health_mutex);
    ko_audio_health play_health PJ_GUARDED_BY(health_mutex);
};

inline bool snd_port_is_buffered(const pjmedia_snd_port* port)
{
    return port->options & PJMEDIA_SND_PORT_BUFFERED_CAPTURE;
}

/// Bytes of a frame of the media port.
inline size_t snd_port_frame_size(const pjmedia_snd_port* port)
{
    return port->samples_per_frame * sizeof(int16_t);
}

/// Bytes of a frame of the device.
inline size_t snd_port_device_frame_size(const pjmedia_snd_port* port)
{
    return port->device.samples_per_frame * sizeof(int16_t);
}

pj_status_t snd_port_start_rec_clock(pjmedia_snd_port* port);
/// For each frame that it handled.
uint32_t snd_port_clock_avg_elapsed_ms(const pjmedia_snd_port* port);

// The callbacks. `user_data` is the sound port.

pj_status_t snd_port_on_play(void* user_data, pjmedia_frame* frame);
pj_status_t snd_port_on_capture(void* user_data, pjmedia_frame* frame);
/// For formats other than plain samples: the frame only passes through.
pj_status_t snd_port_on_play_coded(void* user_data, pjmedia_frame* frame);
pj_status_t snd_port_on_capture_coded(void* user_data, pjmedia_frame* frame);
void snd_port_on_clock(const pj_timestamp* timestamp, void* user_data);
