/// The sound port: its life, its media port and its settings.

#include <pjmedia/snd_port.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/errors.h>

#include "snd_port_state.h"

namespace {

// Builds a sound port from its settings, connects it to a media port and takes it down again. The
// port has two formats, that of the media port and that of the device, with resamplers between
// them when the rates differ. Everything the callbacks use is made before the device starts, and
// goes after the clock and the stream have ended. Buffered capture also has a clock, which lives
// until the media port is disconnected and is made anew at the next connection. Changes that
// running callbacks must not see half done take `port_rwmutex` for writing, while the callbacks
// hold it for reading.
constexpr const char* SENDER = SND_PORT_SENDER;
constexpr uint32_t HEALTH_POWER_INTERVAL_MS = 250;

int16_t* new_samples(pj_pool_t* pool, uint32_t count)
{
    // Zeroed, and owned by the pool, so nobody frees it singly. Null when the pool has no memory.
    return static_cast<int16_t*>(pj_pool_calloc(pool, count, sizeof(int16_t)));
}

/// One frame of the device becomes one of the media port, and back: they must last equally long. At rates like 11,025
/// Hz 20 ms are no whole number of samples, so one may be missing.
bool do_frames_match(const pjmedia_snd_port& port)
{
    // Multiplying crosswise avoids fractions. 320 samples at 16,000 Hz against 220 at 11,025 Hz
    // give 3,528,000 and 3,520,000: 8,000 apart, less than 16,000, so they match. With 219 the
    // difference is 24,000, and they don't.
    const int64_t port_time = int64_t{port.samples_per_frame} * port.device.clock_rate;
    const int64_t device_time = int64_t{port.device.samples_per_frame} * port.clock_rate;
    return std::abs(port_time - device_time) < std::max(port.clock_rate, port.device.clock_rate);
}

bool is_format_valid(const pjmedia_snd_port& port)
{
    return port.clock_rate > 0 && port.device.clock_rate > 0 && port.channel_count > 0 && port.samples_per_frame > 0 &&
           port.bits_per_sample == 16 && do_frames_match(port);
}

void take_param(pjmedia_snd_port* port, const pjmedia_snd_port_param& param)
{
    port->options = param.options;
    // Both start out equal: `echo_settings` is what deliver_frame() consults.
    port->echo_asked = port->echo_settings = param.echo;
    port->clock_rate = param.base.clock_rate;
    port->channel_count = param.base.channel_count;
    port->samples_per_frame = param.base.samples_per_frame;
    port->bits_per_sample = param.base.bits_per_sample;
    // The device gets the media port's format unless a rate of its own is given. Its frame size
    // must then be given too, or the check of the format fails.
    port->device = param.base;
    if (param.device_clock_rate > 0) {
        port->device.clock_rate = param.device_clock_rate;
        port->device.samples_per_frame = param.device_samples_per_frame;
    }
}

pj_status_t create_resamplers(pjmedia_snd_port* port)
{
    const pjmedia_aud_param& device = port->device;
    // At equal rates do_frames_match() has let through equal sizes only, so there is nothing to
    // convert. The resamplers stay null, which tells the callbacks to work in the device's own
    // buffer.
    if (device.clock_rate == port->clock_rate)
        return PJ_SUCCESS;

    // With the sizes of the frames for rates, so that exactly one frame comes out.
    if (const pj_status_t status =
            pjmedia_resample_create(port->pool, false, true, port->channel_count, device.samples_per_frame,
                                    port->samples_per_frame, device.samples_per_frame, &port->from_device))
        return status;
    // With 220 samples at 11,025 Hz and 320 at 16,000 Hz, the true rates would give 319.3 for the
    // other direction, rounded to 319: one short of a frame. The sizes give 320.
    if (const pj_status_t status =
            pjmedia_resample_create(port->pool, false, true, port->channel_count, port->samples_per_frame,
                                    device.samples_per_frame, port->samples_per_frame, &port->to_device))
        return status;
    // These hold frames at the media port's rate, one for each direction, as the two may run at
    // the same time.
    port->rec_frame = new_samples(port->pool, port->samples_per_frame);
    port->play_frame = new_samples(port->pool, port->samples_per_frame);
    if (port->rec_frame && port->play_frame)
        return PJ_SUCCESS;
    PJ_LOG(1, SENDER, "frame_buf alloc error");
    return PJ_ENOMEM;
}

void init_clock_sources(pjmedia_snd_port* port)
{
    // 640 samples of two channels at 16,000 Hz last 20,000 microseconds. The product needs 64
    // bits: from 4,295 samples on it would overflow 32. The format must have been checked, because
    // this divides by it.
    const auto frame_usec =
        static_cast<uint32_t>(uint64_t{port->samples_per_frame} * 1'000'000 / port->channel_count / port->clock_rate);
    for (pjmedia_clock_src* source : {&port->rec_clock_src, &port->play_clock_src})
        pjmedia_clock_src_init(source, PJMEDIA_TYPE_AUDIO, port->clock_rate, frame_usec);
}

pj_status_t create_locks(pjmedia_snd_port* port)
{
    // `ec_rwmutex` guards the echo canceller, `port_rwmutex` the taps and the time a callback
    // spends with the media port. They are separate, so the canceller can be exchanged without
    // waiting for the media port's work.
    if (const pj_status_t status = pj_rwmutex_create(port->pool, "ec-rwmutex", &port->ec_rwmutex)) {
        PJ_LOG(1, SENDER, "ec rwmutex create error: %d", status);
        return status;
    }
    if (const pj_status_t status = pj_rwmutex_create(port->pool, "port-rwmutex", &port->port_rwmutex))
        return status;
    return pj_mutex_create_simple(port->pool, "health_mutex", &port->health_mutex);
}

pj_status_t create_rec_clock(pjmedia_snd_port* port)
{
    // Ticks once per frame of the media port. Creating it doesn't set it going:
    // pjmedia_snd_port_connect() starts a new one explicitly.
    const pj_status_t status =
        pjmedia_clock_create(port->pool, port->clock_rate, port->channel_count, port->samples_per_frame,
                             PJMEDIA_CLOCK_NO_HIGHEST_PRIO, snd_port_on_clock, port, &port->buffered.clock);
    if (status)
        PJ_LOG(1, SENDER, "rec_clock create error: %d", status);
    return status;
}

pj_status_t create_capture_buffer(pjmedia_snd_port* port)
{
    // Without buffering the members of `buffered` stay null, and pjmedia_snd_port_disconnect() and
    // pjmedia_snd_port_destroy() test for that.
    if (!snd_port_is_buffered(port))
        return PJ_SUCCESS;

    // The buffer holds samples at the device's rate. They are converted after they are read, on
    // the clock's thread, which keeps the device's callback short.
    const uint32_t frame = port->device.samples_per_frame;
    if (const pj_status_t status =
            pjmedia_circ_buf_create(port->pool, SND_PORT_BUFFERED_FRAMES * frame, &port->buffered.samples))
        return status;
    if (const pj_status_t status = pj_mutex_create_simple(port->pool, "circ_buf_mutex", &port->buffered.mutex)) {
        PJ_LOG(1, SENDER, "circ_buf_mutex create error: %d", status);
        return status;
    }
    port->buffered.frame = new_samples(port->pool, frame);
    return port->buffered.frame ? create_rec_clock(port) : PJ_ENOMEM;
}

void init_health(pjmedia_snd_port* port, uint8_t log_period_sec) PJ_UNCHECKED
{
    port->rec_health.is_mic = true;
    for (ko_audio_health* health : {&port->rec_health, &port->play_health}) {
        health->power_interval_ms = HEALTH_POWER_INTERVAL_MS;
        health->report_interval_sec = log_period_sec;
    }
}

/// Waits for a running callback of the clock. On a machine that is too slow it would find ever more frames, but without
/// a media port it ends.
void detach_media_port(pjmedia_snd_port* port)
{
    port->media_port = nullptr;
    // Taking the pointer out first makes a second call harmless, such as destroying a port that
    // was disconnected before. Its absence also tells pjmedia_snd_port_connect() to make a new
    // clock.
    if (pjmedia_clock* clock = std::exchange(port->buffered.clock, nullptr)) {
        pjmedia_clock_stop(clock);
        pjmedia_clock_destroy(clock);
    }
}

pj_status_t check_format(const pjmedia_snd_port& port, pjmedia_port* media_port)
{
    const pjmedia_audio_format_detail* format = pjmedia_format_get_audio_format_detail(&media_port->info.fmt, true);
    if (!format)
        return PJ_EINVAL;
    // Compares with the media port's side of the sound port; the device may well run at another
    // rate.
    if (format->clock_rate != port.clock_rate)
        return PJMEDIA_ENCCLOCKRATE;
    // One channel of 20,000 microseconds at 16,000 Hz gives 320. The division rounds down, so at
    // 11,025 Hz 220.5 becomes 220, and the sound port must have been made with that number.
    const uint64_t samples_per_frame =
        uint64_t{format->channel_count} * format->frame_time_usec * format->clock_rate / 1'000'000;
    if (samples_per_frame != port.samples_per_frame)
        return PJMEDIA_ENCSAMPLESPFRAME;
    if (format->channel_count != port.channel_count)
        return PJMEDIA_ENCCHANNEL;
    return format->bits_per_sample == port.bits_per_sample ? PJ_SUCCESS : PJMEDIA_ENCBITS;
}

pj_status_t set_tap(pjmedia_snd_port* port, pjmedia_snd_port_tap pjmedia_snd_port::*tap, void* pjmedia_snd_port::*data,
                    pjmedia_snd_port_tap new_tap, void* user_data)
{
    if (!port || !new_tap)
        return pj_invalid_arg();
    // Callbacks call the taps while they hold this lock for reading. So they see function and data
    // change together, and once this returns the old tap is no longer running. A tap must not call
    // this itself, as it would wait for its own callback to end.
    const pj_write_guard lock(port->port_rwmutex);
    port->*tap = new_tap;
    port->*data = user_data;
    return PJ_SUCCESS;
}

}  // namespace

// ---- life ----

void pjmedia_snd_port_param_default(pjmedia_snd_port_param* param)
{
    *param = {};
}

pj_status_t pjmedia_snd_port_create2(pj_pool_t* pool, const pjmedia_snd_port_param& param, pjmedia_snd_port** out)
{
    if (!pool || !out)
        return pj_invalid_arg();
    auto* port = pj_pool_new<pjmedia_snd_port>(pool);
    if (!port)
        return PJ_ENOMEM;
    port->pool = pool;
    take_param(port, param);
    PJ_LOG(3, SENDER,
           "pjmedia_snd_port_create2: sampling_rate %d, samples_per_frame %d, device_sampling_rate %d, "
           "device_samples_per_frame %d",
           port->clock_rate, port->samples_per_frame, port->device.clock_rate, port->device.samples_per_frame);
    // Comes before the clock sources, which divide by the rate and the channel count. Nothing but
    // pool memory has been taken so far, so there is nothing to destroy.
    if (!is_format_valid(*port))
        return pj_invalid_arg();
    init_clock_sources(port);
    init_health(port, param.health_log_period_sec);

    pj_status_t status = create_resamplers(port);
    if (status == PJ_SUCCESS)
        status = create_locks(port);
    if (status == PJ_SUCCESS)
        status = create_capture_buffer(port);
    // The device goes last, because its callbacks may come as soon as it starts and use all that
    // was made above.
    if (status == PJ_SUCCESS)
        status = start_sound_device(port, pool);
    if (status) {
        // Copes with a port that is half built: what wasn't made is still null and is skipped.
        // `out` is left as it was.
        pjmedia_snd_port_destroy(port);
        return status;
    }
    *out = port;
    return PJ_SUCCESS;
}

static pj_status_t create_with_device_defaults(pj_pool_t* pool, pjmedia_dir dir, int32_t rec_id, int32_t play_id,
                                               uint32_t clock_rate, uint32_t channel_count, uint32_t samples_per_frame,
                                               uint32_t bits_per_sample, uint32_t options, pjmedia_snd_port** out)
{
    pjmedia_snd_port_param param;
    pjmedia_snd_port_param_default(&param);
    // For both directions the defaults come from the capture device, for a player from the
    // playback device. The caller's format then replaces theirs, and the remaining settings of the
    // device stay.
    const int32_t device = dir == PJMEDIA_DIR_BOTH ? rec_id : play_id;
    if (const pj_status_t status = pjmedia_aud_dev_default_param(device, &param.base))
        return status;
    param.base.dir = dir;
    param.base.rec_id = rec_id;
    param.base.play_id = play_id;
    param.base.clock_rate = clock_rate;
    param.base.channel_count = channel_count;
    param.base.samples_per_frame = samples_per_frame;
    param.base.bits_per_sample = bits_per_sample;
    param.options = options;
    return pjmedia_snd_port_create2(pool, param, out);
}

pj_status_t pjmedia_snd_port_create(pj_pool_t* pool, int32_t rec_id, int32_t play_id, uint32_t clock_rate,
                                    uint32_t channel_count, uint32_t samples_per_frame, uint32_t bits_per_sample,
                                    uint32_t options, pjmedia_snd_port** out)
{
    // A negative id stands for the system's default device.
    return create_with_device_defaults(pool, PJMEDIA_DIR_BOTH, rec_id < 0 ? PJMEDIA_AUD_DEFAULT_CAPTURE_DEV : rec_id,
                                       play_id < 0 ? PJMEDIA_AUD_DEFAULT_PLAYBACK_DEV : play_id, clock_rate,
                                       channel_count, samples_per_frame, bits_per_sample, options, out);
}

pj_status_t pjmedia_snd_port_create_player(pj_pool_t* pool, int32_t play_id, uint32_t clock_rate,
                                           uint32_t channel_count, uint32_t samples_per_frame, uint32_t bits_per_sample,
                                           uint32_t options, pjmedia_snd_port** out)
{
    // The capture device is explicitly invalid, as a player has none.
    return create_with_device_defaults(pool, PJMEDIA_DIR_RENDER, PJMEDIA_AUD_INVALID_DEV,
                                       play_id < 0 ? PJMEDIA_AUD_DEFAULT_PLAYBACK_DEV : play_id, clock_rate,
                                       channel_count, samples_per_frame, bits_per_sample, options, out);
}

pj_status_t pjmedia_snd_port_destroy(pjmedia_snd_port* port)
{
    if (!port)
        return pj_invalid_arg();
    PJ_LOG(4, SENDER,
           "Sound port stats: play_cb/rec_cb/clock avg elapsed: %d/%d/%d ms, play_cb/rec_cb avg interval: %d/%d ms",
           port->figures.play.avg_elapsed_ms(), port->figures.rec.avg_elapsed_ms(), snd_port_clock_avg_elapsed_ms(port),
           port->figures.play.avg_interval_ms(), port->figures.rec.avg_interval_ms());

    // The clock ends first, then the stream: their callbacks use the canceller, the resamplers and
    // the locks that are released below.
    detach_media_port(port);
    pjmedia_snd_port_close_audio_stream(port);
    if (port->echo)
        pjmedia_echo_destroy(std::exchange(port->echo, nullptr));
    pjmedia_resample_destroy(std::exchange(port->from_device, nullptr));
    pjmedia_resample_destroy(std::exchange(port->to_device, nullptr));
    // Locks go last, when no callback is left to take them. The memory of the port itself stays
    // with the pool, which the caller releases.
    for (pj_rwmutex_t* mutex : {port->ec_rwmutex, port->port_rwmutex}) {
        if (mutex)
            pj_rwmutex_destroy(mutex);
    }
    for (pj_mutex_t* mutex : {port->buffered.mutex, port->health_mutex}) {
        if (mutex)
            pj_mutex_destroy(mutex);
    }
    return PJ_SUCCESS;
}

// ---- the media port ----

pj_status_t pjmedia_snd_port_connect(pjmedia_snd_port* port, pjmedia_port* media_port)
{
    if (!port || !media_port)
        return pj_invalid_arg();
    // Checked before anything changes, so a media port that doesn't fit leaves the present
    // connection alone.
    if (const pj_status_t status = check_format(*port, media_port))
        return status;
    if (snd_port_is_buffered(port) && !port->buffered.clock) {  // gone since the last port was disconnected
        pj_status_t status = create_rec_clock(port);
        // If no stream is open, there is nothing to capture yet and the new clock isn't started
        // here.
        if (status == PJ_SUCCESS && port->stream)
            status = snd_port_start_rec_clock(port);
        if (status)
            return status;
    }
    // Set after the clock is there, so a failure above connects nothing. A tick that comes earlier
    // finds no media port and returns.
    port->media_port = media_port;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_snd_port_disconnect(pjmedia_snd_port* port)
{
    if (!port)
        return pj_invalid_arg();
    // Must happen before the lock is taken: this waits for the clock's callback, which itself
    // needs the lock for reading, and both would wait forever.
    detach_media_port(port);
    // Callbacks that still work with the old media port hold the lock for reading. Once it is
    // gained they are done, and those that follow find no media port, so the caller may release it
    // after this returns.
    const pj_write_guard callbacks_have_left(port->port_rwmutex);
    if (port->buffered.samples) {  // the next media port hears nothing of what this one missed
        const pj_mutex_guard lock(port->buffered.mutex);
        pjmedia_circ_buf_reset(port->buffered.samples);
        // Timestamps are kept beside the samples and must be emptied with them, or later frames
        // would carry the times of dropped ones.
        port->buffered.timestamp_read = port->buffered.timestamp_write;
    }
    return PJ_SUCCESS;
}

pj_status_t pjmedia_snd_port_set_rec_tap(pjmedia_snd_port* port, pjmedia_snd_port_tap tap, void* user_data)
{
    return set_tap(port, &pjmedia_snd_port::rec_tap, &pjmedia_snd_port::rec_tap_data, tap, user_data);
}

pj_status_t pjmedia_snd_port_set_play_tap(pjmedia_snd_port* port, pjmedia_snd_port_tap tap, void* user_data)
{
    return set_tap(port, &pjmedia_snd_port::play_tap, &pjmedia_snd_port::play_tap_data, tap, user_data);
}
