#pragma once

/// The sound port: it joins the microphone and the speaker to one media port, the conference bridge. On the way it
/// resamples when the device runs at another rate, cancels echo, and watches how regularly the device calls.
///
/// Under the conference mutex, but for the statistics.

#include <pj/running_stat.h>
#include <pjmedia/audiodev.h>
#include <pjmedia/clock.h>
#include <pjmedia/echo.h>

struct pjmedia_port;
struct pjmedia_snd_port;

enum pjmedia_snd_port_options : uint32_t {
    PJMEDIA_SND_PORT_NO_AUTO_START = 1,  ///< the device is opened, but not started
    /// The device's thread only stores what it captured. A clock of the sound port takes it from there, cancels echo
    /// and serves the media port.
    PJMEDIA_SND_PORT_BUFFERED_CAPTURE = 2,
};

struct pjmedia_snd_port_param {
    pjmedia_aud_param base;  ///< format of the media port; the rest is for the device
    uint32_t options = 0;    ///< pjmedia_snd_port_options
    pjmedia_echo_settings echo;
    uint32_t device_clock_rate = 0;  ///< 0: the device runs like the media port
    uint32_t device_samples_per_frame = 0;
    uint8_t health_log_period_sec = 0;
};

// ---- life ----

void pjmedia_snd_port_param_default(pjmedia_snd_port_param* param);
/// Opens the device and, if not told otherwise, starts it. The port lives in the pool until it is destroyed; so long
/// the pool must not be used by another thread while one of the operations below takes it.
pj_status_t pjmedia_snd_port_create2(pj_pool_t* pool, const pjmedia_snd_port_param& param, pjmedia_snd_port** out);
/// For both directions, with the device's own settings. A negative id is the default device; so too in the next one.
pj_status_t pjmedia_snd_port_create(pj_pool_t* pool, int32_t rec_id, int32_t play_id, uint32_t clock_rate,
                                    uint32_t channel_count, uint32_t samples_per_frame, uint32_t bits_per_sample,
                                    uint32_t options, pjmedia_snd_port** out);
pj_status_t pjmedia_snd_port_create_player(pj_pool_t* pool, int32_t play_id, uint32_t clock_rate,
                                           uint32_t channel_count, uint32_t samples_per_frame, uint32_t bits_per_sample,
                                           uint32_t options, pjmedia_snd_port** out);
/// Closes the device.
pj_status_t pjmedia_snd_port_destroy(pjmedia_snd_port* port);

/// The media port must have the sound port's format.
pj_status_t pjmedia_snd_port_connect(pjmedia_snd_port* port, pjmedia_port* media_port);
/// Returns when no thread of the device uses the media port any more. Not to be called with a lock that the media port
/// needs.
pj_status_t pjmedia_snd_port_disconnect(pjmedia_snd_port* port);

// ---- the device ----

/// Opens the device anew after pjmedia_snd_port_close_audio_stream(). One that is open stays as it is.
pj_status_t start_sound_device(pjmedia_snd_port* port, pj_pool_t* pool);
pj_status_t pjmedia_snd_port_start_audio_stream(pjmedia_snd_port* port);
pj_status_t pjmedia_snd_port_stop_audio_stream(pjmedia_snd_port* port);
pj_status_t pjmedia_snd_port_close_audio_stream(pjmedia_snd_port* port);
/// Starts these directions of the device anew; the other one goes on.
pj_status_t pjmedia_snd_port_restart_audio_stream(pjmedia_snd_port* port, pjmedia_dir dir);
/// None while the device is closed.
pjmedia_aud_stream* pjmedia_snd_port_get_snd_stream(pjmedia_snd_port* port);
/// How far capture, or else playback, has come: pictures follow it.
pjmedia_clock_src* pjmedia_snd_port_get_clock_src(pjmedia_snd_port* port, pjmedia_dir dir);

/// Hears every frame of the device, on its thread: samples of 16 bits, `size` in bytes.
using pjmedia_snd_port_tap = void (*)(const int16_t* samples, size_t size, void* user_data);
pj_status_t pjmedia_snd_port_set_rec_tap(pjmedia_snd_port* port, pjmedia_snd_port_tap tap, void* user_data);
pj_status_t pjmedia_snd_port_set_play_tap(pjmedia_snd_port* port, pjmedia_snd_port_tap tap, void* user_data);

// ---- echo ----

/// Replaces the echo canceller. A tail of 0 switches it off.
pj_status_t pjmedia_snd_port_set_ec(pjmedia_snd_port* port, pj_pool_t* pool, uint32_t tail_ms, uint32_t latency_ms,
                                    const pjmedia_echo_settings& settings);
void pjmedia_snd_port_notify_ec(pjmedia_snd_port* port);
int32_t pjmedia_snd_port_get_echo_likelihood_threshold(pjmedia_snd_port* port);

// ---- statistics; from any thread ----

/// Times by their length: at most 5, 10, 15 and 20 ms, and more.
constexpr size_t PJMEDIA_SND_PORT_TIME_BUCKETS = 5;

struct pjmedia_snd_port_stat {
    pjmedia_echo_stat echo;  ///< likelihood -1: there is no echo canceller

    // Frames in which the canceller found echo, and how many came in a row

    uint32_t echo_runs = 0;
    uint32_t longest_echo_run = 0;
    uint32_t echo_frames = 0;
    uint32_t echo_frames_checked = 0;
    uint32_t echo_frames_speaker_mode = 0;

    // The device's callbacks. "Elapsed" is the time spent inside, "interval" that from one to the next

    uint32_t play_avg_elapsed_ms = 0;
    uint32_t play_avg_interval_ms = 0;
    uint64_t play_long_calls = 0;      ///< more than 19 ms inside
    uint64_t play_long_intervals = 0;  ///< above 20 ms
    uint32_t rec_avg_elapsed_ms = 0;
    uint32_t rec_avg_interval_ms = 0;
    pj_timestamp last_rec_callback;
    pj_timestamp last_play_callback;
    uint64_t play_elapsed_histogram[PJMEDIA_SND_PORT_TIME_BUCKETS] = {};

    // Buffered capture

    uint32_t clock_avg_buffered_frames = 0;
    uint32_t clock_avg_elapsed_ms = 0;  ///< for each frame
    uint64_t clock_elapsed_histogram[PJMEDIA_SND_PORT_TIME_BUCKETS] = {};
    uint32_t buffer_overflows = 0;

    // Loudness in dB, and gaps in capture

    running_stat rec_recent_power;  ///< since pjmedia_snd_port_reset_stat()
    running_stat play_recent_power;
    uint32_t short_freezes = 0;
    uint32_t reconnect_freezes = 0;
    uint32_t long_freezes = 0;
};

/// Values that the device tells about itself, in the order of pjmedia_snd_port_get_device_stats().
constexpr size_t PJMEDIA_SND_PORT_DEVICE_STATS = 10;

pj_status_t pjmedia_snd_port_get_stat(pjmedia_snd_port* port, pjmedia_snd_port_stat* out);
/// The recent loudness begins anew.
void pjmedia_snd_port_reset_stat(pjmedia_snd_port* port);
/// The counters of callbacks, of buffered capture and of echo begin anew.
void pjmedia_snd_port_reset_health(pjmedia_snd_port* port);
/// Issues, last issue, number and length of switches, permission (0 or 1), how long microphone and speaker took to
/// start and to stop, and the time to the first sound. What the device doesn't tell stays as it is; the status is that
/// of the last value. The device must not be closed meanwhile.
pj_status_t pjmedia_snd_port_get_device_stats(pjmedia_snd_port* port, double (&out)[PJMEDIA_SND_PORT_DEVICE_STATS]);
