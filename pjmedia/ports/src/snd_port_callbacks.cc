/// The sound port: frames on their way from and to the device.

#include <cstring>

#include <ko/thread.h>
#include <pj/log.h>
#include <pj/status.h>

#include "snd_port_state.h"

// What runs on the threads of the device, and on the clock of buffered capture.

namespace {

// Moves sound between the device and the media port, on threads that the port doesn't control.
// Playback pulls a frame from the media port, converts it to the device's rate and shows it to the
// echo canceller. Capture either goes straight through conversion and echo removal to the media
// port, or is put in a buffer that a clock empties and sends the same way. Callbacks hold
// `port_rwmutex` for reading while they use the media port, and take the canceller's, the buffer's
// and the health lock inside it; keep that order to avoid deadlocks. Coded frames bypass all
// processing.
constexpr uint32_t LONG_CALL_MS = 19;
constexpr uint32_t LONG_INTERVAL_MS = 20;
constexpr uint32_t OVERFLOW_LOG_INTERVAL_MS = 1000;

void watch_health(pjmedia_snd_port* port, ko_audio_health* health, const int16_t* samples, size_t count)
{
    // Playback comes here on the device's thread and buffered capture on the clock's, so the two
    // can meet.
    const pj_mutex_guard lock(port->health_mutex);
    ko_freeze_counts(health, samples, count);
}

// ---- playback ----

/// Fills the device's frame, and play_frame when the rates differ. False when the media port gives no sound.
bool take_frame(pjmedia_snd_port* port, pjmedia_frame* frame, int16_t* port_samples)
{
    // Read once into a local, because detach_media_port() clears the member without taking the
    // lock: a second read could find null after the check.
    pjmedia_port* const media_port = port->media_port;
    if (!media_port)
        return false;
    pjmedia_frame taken;
    taken.buf = port_samples;
    // The size is that of the media port's frame, which differs from the device's when the rates
    // do.
    taken.size = taken.capacity = snd_port_frame_size(port);
    taken.timestamp = frame->timestamp;
    if (pjmedia_port_get_frame(media_port, &taken) || taken.type != PJMEDIA_FRAME_AUDIO)
        return false;
    if (port->to_device)
        pjmedia_resample_run(port->to_device, port_samples, static_cast<int16_t*>(frame->buf));
    return true;
}

/// Silence, too: a canceller that misses frames clicks when it finds its way again.
void feed_echo_reference(pjmedia_snd_port* port, const int16_t* samples)
{
    // The samples are at the media port's rate, as in deliver_frame(), so that the canceller
    // compares like with like.
    const pj_read_guard lock(port->ec_rwmutex);
    if (port->echo)
        pjmedia_echo_playback(port->echo, samples);
}

void count_play_callback(pjmedia_snd_port* port, const pj_timestamp& start)
{
    snd_port_figures& figures = port->figures;
    snd_port_callback_stats& stats = figures.play;
    // The first call has no predecessor to measure an interval from, so it is merely counted.
    if (stats.count > 0) {
        const pj_timestamp previous = {stats.last_callback};
        const uint32_t interval = pj_elapsed_msec(&previous, &start);
        const uint32_t elapsed = pj_msec_since(start);
        stats.interval_ms += interval;
        stats.elapsed_ms += elapsed;
        // Adds 1 or 0. Calls at 0, 20 and 45 ms have intervals of 20 and 25, of which the second
        // is a long one.
        figures.play_long_calls += elapsed > LONG_CALL_MS;
        figures.play_long_intervals += interval > LONG_INTERVAL_MS;
        figures.play_histogram.add(elapsed);
    }
    stats.count++;
    stats.last_callback = start.u64;
}

// ---- capture ----

/// Takes the echo out of a frame of the media port's size and hands it over.
void deliver_frame(pjmedia_snd_port* port, int16_t* samples, const pj_timestamp& timestamp)
{
    {
        // Held for the canceller's work alone and released before the media port gets the frame,
        // so a change of canceller needn't wait for the media port.
        const pj_read_guard lock(port->ec_rwmutex);
        bool flag = false;
        // The echo is removed in place. A frame counts when the canceller returns 0; if it fails,
        // the frame is delivered all the same.
        if (port->echo && !pjmedia_echo_capture(port->echo, samples, &flag))
            port->echo_counters.add(flag, port->echo_settings.mode == 3 || port->echo_settings.mode == 4);
    }
    pjmedia_frame frame;
    frame.type = PJMEDIA_FRAME_AUDIO;
    frame.buf = samples;
    frame.size = frame.capacity = snd_port_frame_size(port);
    frame.timestamp = timestamp;
    // Asked again, as the media port may have been detached since the callback began.
    if (pjmedia_port* const media_port = port->media_port)
        pjmedia_port_put_frame(media_port, &frame);
}

/// The same with a frame of the device.
void deliver_device_frame(pjmedia_snd_port* port, int16_t* samples, const pj_timestamp& timestamp)
{
    if (port->from_device) {
        // The result goes to the port's single `rec_frame`, so just one thread may deliver at a
        // time: the device's, or with buffering the clock's.
        pjmedia_resample_run(port->from_device, samples, port->rec_frame);
        samples = port->rec_frame;
    }
    deliver_frame(port, samples, timestamp);
}

void buffer_frame(pjmedia_snd_port* port, const pjmedia_frame& frame)
{
    snd_port_buffer& buffered = port->buffered;
    pj_status_t status;
    {
        const pj_mutex_guard lock(buffered.mutex);
        status = pjmedia_circ_buf_write(buffered.samples, static_cast<const int16_t*>(frame.buf),
                                        port->device.samples_per_frame);
        // The timestamp is stored only if the samples were, under the same lock. That keeps the
        // two rings in step: the n-th waiting frame belongs to the n-th waiting timestamp.
        if (status == PJ_SUCCESS) {
            buffered.timestamps[buffered.timestamp_write] = frame.timestamp;
            buffered.timestamp_write = (buffered.timestamp_write + 1) % SND_PORT_BUFFERED_FRAMES;
        }
    }
    if (status == PJ_SUCCESS)
        return;

    // The new frame is lost and the older ones stay. Logging happens outside the lock, so the
    // clock isn't held up by it.
    buffered.overflows++;
    // 0 means that nothing was logged yet. After that at most one line a second appears, with the
    // total number of failures so far.
    if (buffered.last_overflow_log.u64 == 0 || pj_msec_since(buffered.last_overflow_log) >= OVERFLOW_LOG_INTERVAL_MS) {
        PJ_LOG(3, SND_PORT_SENDER, "rec_circ_buf write failed %u times: %d", buffered.overflows.load(), status);
        buffered.last_overflow_log = pj_now();
    }
}

/// Moves the eldest buffered frame to buffered_frame. False when there is none.
bool take_buffered_frame(pjmedia_snd_port* port, pj_timestamp* timestamp)
{
    snd_port_buffer& buffered = port->buffered;
    const uint32_t size = port->device.samples_per_frame;
    const pj_mutex_guard lock(buffered.mutex);
    // Counts what waits before this frame is taken: 960 samples with frames of 320 add 3.
    port->figures.clock_buffered_frames += buffered.samples->len / size;
    if (pjmedia_circ_buf_read(buffered.samples, buffered.frame, size))
        return false;
    *timestamp = buffered.timestamps[buffered.timestamp_read];
    buffered.timestamp_read = (buffered.timestamp_read + 1) % SND_PORT_BUFFERED_FRAMES;
    return true;
}

}  // namespace

pj_status_t snd_port_on_play(void* user_data, pjmedia_frame* frame)
{
    auto* port = static_cast<pjmedia_snd_port*>(user_data);
    // The audio system made this thread, and PJLIB's locks expect threads that are registered with
    // it.
    ko_thread_register_if_needed();
    const pj_timestamp start = pj_now();
    pjmedia_clock_src_update(&port->play_clock_src, &frame->timestamp);

    const size_t device_size = snd_port_device_frame_size(port);
    auto* device_samples = static_cast<int16_t*>(frame->buf);
    // At equal rates both names mean the same buffer, and the media port writes straight into the
    // device's frame.
    int16_t* port_samples = port->to_device ? port->play_frame : device_samples;
    {
        const pj_read_guard lock(port->port_rwmutex);
        const bool has_sound = take_frame(port, frame, port_samples);
        if (has_sound) {
            watch_health(port, &port->play_health, device_samples, port->device.samples_per_frame);
        } else {
            // The media port may have written part of a frame before it failed, so the buffer is
            // cleared rather than left.
            std::memset(device_samples, 0, device_size);
            if (port->to_device)
                std::memset(port_samples, 0, snd_port_frame_size(port));
        }
        frame->type = PJMEDIA_FRAME_AUDIO;
        frame->size = device_size;
        // The tap gets what the device will play, after conversion, and silence as well.
        if (port->play_tap)
            port->play_tap(device_samples, device_size, port->play_tap_data);
        feed_echo_reference(port, port_samples);
    }
    // Measured from the start of the callback, so time spent waiting for the lock is included.
    count_play_callback(port, start);
    return PJ_SUCCESS;
}

pj_status_t snd_port_on_capture(void* user_data, pjmedia_frame* frame)
{
    auto* port = static_cast<pjmedia_snd_port*>(user_data);
    ko_thread_register_if_needed();
    const pj_timestamp start = pj_now();
    snd_port_callback_stats& stats = port->figures.rec;
    // Stored even when no media port is there. Otherwise the first interval after a new connection
    // would span the whole pause.
    const pj_timestamp previous = {stats.last_callback.exchange(start.u64)};
    // The device's own timestamp is replaced by the time of arrival, which then travels with the
    // frame through the buffer.
    frame->timestamp = start;
    pjmedia_clock_src_update(&port->rec_clock_src, &frame->timestamp);

    const pj_read_guard lock(port->port_rwmutex);
    if (!port->media_port)
        return PJ_SUCCESS;
    auto* samples = static_cast<int16_t*>(frame->buf);
    // The tap hears the sound as captured, before conversion and echo removal.
    if (port->rec_tap)
        port->rec_tap(samples, snd_port_device_frame_size(port), port->rec_tap_data);
    if (snd_port_is_buffered(port))
        buffer_frame(port, *frame);
    else
        deliver_device_frame(port, samples, frame->timestamp);

    if (stats.count > 0)
        stats.interval_ms += pj_elapsed_msec(&previous, &start);
    stats.elapsed_ms += pj_msec_since(start);
    stats.count++;
    return PJ_SUCCESS;
}

void snd_port_on_clock(const pj_timestamp*, void* user_data)
{
    auto* port = static_cast<pjmedia_snd_port*>(user_data);
    // Held for the whole catch-up, so pjmedia_snd_port_disconnect() must stop the clock before it
    // asks for the lock.
    const pj_read_guard lock(port->port_rwmutex);
    if (!port->media_port) {
        PJ_LOG(2, "rec_clock", "snd_port or snd_port->port is NULL");
        return;
    }

    const pj_timestamp start = pj_now();
    uint32_t frames = 0;
    // Whatever waits: a late tick catches up.
    for (pj_timestamp timestamp; port->media_port && take_buffered_frame(port, &timestamp); frames++) {
        // Comes before delivery, because the canceller may change these samples in place.
        watch_health(port, &port->rec_health, port->buffered.frame, port->device.samples_per_frame);
        deliver_device_frame(port, port->buffered.frame, timestamp);
    }
    const uint32_t elapsed = pj_msec_since(start);
    // Ticks that found nothing stay out of the sums, so they don't lower the average per frame.
    // The histogram below takes them in.
    if (frames > 0) {
        port->figures.clock_frames += frames;
        port->figures.clock_elapsed_ms += elapsed;
    }
    port->figures.clock_histogram.add(elapsed);
}

pj_status_t snd_port_on_play_coded(void* user_data, pjmedia_frame* frame)
{
    auto* port = static_cast<pjmedia_snd_port*>(user_data);
    ko_thread_register_if_needed();
    const pj_read_guard lock(port->port_rwmutex);
    // The media port's status goes back to the device unchanged. Without a media port the frame is
    // marked as holding nothing, and the call still succeeds.
    if (pjmedia_port* const media_port = port->media_port)
        return pjmedia_port_get_frame(media_port, frame);
    frame->type = PJMEDIA_FRAME_NONE;
    return PJ_SUCCESS;
}

pj_status_t snd_port_on_capture_coded(void* user_data, pjmedia_frame* frame)
{
    auto* port = static_cast<pjmedia_snd_port*>(user_data);
    ko_thread_register_if_needed();
    const pj_read_guard lock(port->port_rwmutex);
    pjmedia_port* const media_port = port->media_port;
    // Without a media port the frame is dropped and the device is told that all went well.
    return media_port ? pjmedia_port_put_frame(media_port, frame) : PJ_SUCCESS;
}
