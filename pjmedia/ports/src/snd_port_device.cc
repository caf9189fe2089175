/// The sound port: its devices, and how they are opened.

#include <algorithm>
#include <utility>

#include <pj/log.h>
#include <pj/status.h>

#include "snd_port_state.h"

// Opening and closing the device, and the choice of who cancels echo: the device or the software.

namespace {

constexpr const char* SENDER = SND_PORT_SENDER;
constexpr uint32_t DEFAULT_TAIL_MS = 128;

bool does_device_cancel_echo(const pjmedia_snd_port* port)
{
    return !(port->echo_asked.options & PJMEDIA_ECHO_USE_SW_ECHO) && port->rec_device_caps & PJMEDIA_AUD_DEV_CAP_EC;
}

pj_status_t read_device_caps(pjmedia_snd_port* port)
{
    port->rec_device_caps = 0;
    if (!(port->device.dir & PJMEDIA_DIR_CAPTURE))
        return PJ_SUCCESS;
    pjmedia_aud_dev_info info;
    if (const pj_status_t status = pjmedia_aud_dev_get_info(port->device.rec_id, &info))
        return status;
    port->rec_device_caps = info.caps;
    return PJ_SUCCESS;
}

pj_status_t open_device(pjmedia_snd_port* port)
{
    pjmedia_aud_param param = port->device;
    if (!does_device_cancel_echo(port))
        param.flags &= ~(PJMEDIA_AUD_DEV_CAP_EC | PJMEDIA_AUD_DEV_CAP_EC_TAIL);
    std::copy(std::begin(port->echo_asked.device_processing), std::end(port->echo_asked.device_processing),
              param.processing_settings);

    PJ_LOG(3, SENDER, "Creating audio stream");
    const bool is_pcm = param.ext_fmt.id == PJMEDIA_FORMAT_PCM;
    return pjmedia_aud_stream_create(&param, is_pcm ? snd_port_on_capture : snd_port_on_capture_coded,
                                     is_pcm ? snd_port_on_play : snd_port_on_play_coded, port, &port->stream);
}

/// Makes the software canceller when the settings ask for one. There is no echo without both directions.
pj_status_t start_software_echo(pjmedia_snd_port* port, pj_pool_t* pool)
{
    pjmedia_aud_param& device = port->device;
    if (!(device.flags & PJMEDIA_AUD_DEV_CAP_EC) || does_device_cancel_echo(port) || device.dir != PJMEDIA_DIR_BOTH ||
        device.ext_fmt.id != PJMEDIA_FORMAT_PCM)
        return PJ_SUCCESS;

    if (!(device.flags & PJMEDIA_AUD_DEV_CAP_EC_TAIL) || device.ec_tail_ms == 0) {
        device.ec_tail_ms = DEFAULT_TAIL_MS;
        device.flags |= PJMEDIA_AUD_DEV_CAP_EC_TAIL;
        PJ_LOG(3, SENDER, "AEC tail is set to default %u ms", device.ec_tail_ms);
    }
    const pj_status_t status =
        pjmedia_snd_port_set_ec(port, pool, device.ec_tail_ms, device.ec_latency_ms, port->echo_asked);
    if (status == PJ_SUCCESS)
        PJ_LOG(3, SENDER, "Software EC created");
    return status;
}

pj_status_t start_streaming(pjmedia_snd_port* port)
{
    PJ_LOG(3, SENDER, "Starting audio stream");
    if (!(port->options & PJMEDIA_SND_PORT_NO_AUTO_START)) {
        if (const pj_status_t status = pjmedia_aud_stream_start(port->stream))
            return status;
    }
    // In step with the device: frames wait for as short a time as they can.
    if (port->buffered.clock) {
        if (const pj_status_t status = snd_port_start_rec_clock(port))
            return status;
    }
    PJ_LOG(3, SENDER, "Audio stream started");
    return PJ_SUCCESS;
}

pj_status_t set_device_echo(pjmedia_snd_port* port, uint32_t tail_ms)
{
    PJ_LOG(3, SENDER, "pjmedia_snd_port_set_ec() echo cancellation provided by the device");
    uint32_t is_on = 0;
    if (const pj_status_t status = pjmedia_aud_stream_get_cap(port->stream, PJMEDIA_AUD_DEV_CAP_EC, &is_on))
        return status;
    const uint32_t shall_be_on = tail_ms > 0;
    if ((is_on != 0) != (shall_be_on != 0)) {
        if (const pj_status_t status = pjmedia_aud_stream_set_cap(port->stream, PJMEDIA_AUD_DEV_CAP_EC, &shall_be_on))
            return status;
    }
    if (!shall_be_on)
        return PJ_SUCCESS;
    return port->rec_device_caps & PJMEDIA_AUD_DEV_CAP_EC_TAIL
               ? pjmedia_aud_stream_set_cap(port->stream, PJMEDIA_AUD_DEV_CAP_EC_TAIL, &tail_ms)
               : PJMEDIA_EAUD_INVCAP;
}

pj_status_t set_software_echo(pjmedia_snd_port* port, pj_pool_t* pool, uint32_t tail_ms,
                              const pjmedia_echo_settings& settings)
{
    PJ_LOG(3, SENDER, "pjmedia_snd_port_set_ec() use software echo cancellation");
    pjmedia_aud_param param;
    if (const pj_status_t status = pjmedia_aud_stream_get_param(port->stream, &param))
        return status;
    PJ_LOG(3, SENDER, "The audio format of this audio stream is %d", param.ext_fmt.id);
    if (param.ext_fmt.id != PJMEDIA_FORMAT_PCM)
        return pj_invalid_arg(PJ_EINVALIDOP);

    // Made and destroyed outside the lock, which the device's threads want.
    pjmedia_echo_state* echo = nullptr;
    pj_status_t status = PJ_SUCCESS;
    if (tail_ms > 0)
        status = pjmedia_echo_create2(pool, port->clock_rate, port->channel_count, port->samples_per_frame, tail_ms,
                                      &settings, &echo);
    else
        PJ_LOG(3, SENDER, "pjmedia_snd_port_set_ec: Echo canceller is now disabled in the sound port");
    {
        const pj_write_guard lock(port->ec_rwmutex);
        std::swap(echo, port->echo);
        if (port->echo)
            port->echo_settings = settings;
    }
    if (echo)
        pjmedia_echo_destroy(echo);
    return status;
}

/// The open device, or none with a log line that names the operation.
pjmedia_aud_stream* find_stream(pjmedia_snd_port* port, const char* operation)
{
    if (port && port->stream)
        return port->stream;
    PJ_LOG(3, SENDER, "%s audio stream is NULL", operation);
    return nullptr;
}

}  // namespace

pj_status_t snd_port_start_rec_clock(pjmedia_snd_port* port)
{
    const pj_status_t status = pjmedia_clock_start(port->buffered.clock, "rec_clock");
    if (status)
        PJ_LOG(1, SENDER, "rec_clock start error: %d", status);
    return status;
}

// ---- the device ----

pj_status_t start_sound_device(pjmedia_snd_port* port, pj_pool_t* pool)
{
    if (!port || !pool)
        return pj_invalid_arg();
    if (port->stream)
        return PJ_SUCCESS;
    if (port->device.dir < PJMEDIA_DIR_CAPTURE || port->device.dir > PJMEDIA_DIR_BOTH)
        return pj_invalid_arg(PJ_EBUG);
    if (pjmedia_aud_dev_need_refresh())
        pjmedia_aud_dev_refresh();

    if (const pj_status_t status = read_device_caps(port))
        return status;
    if (const pj_status_t status = open_device(port))
        return status;

    pj_status_t status = start_software_echo(port, pool);
    if (status == PJ_SUCCESS)
        status = start_streaming(port);
    if (status)
        pjmedia_aud_stream_destroy(std::exchange(port->stream, nullptr));
    return status;
}

pj_status_t pjmedia_snd_port_start_audio_stream(pjmedia_snd_port* port)
{
    pjmedia_aud_stream* stream = find_stream(port, "pjmedia_snd_port_start_audio_stream");
    if (!stream)
        return PJ_EBUG;
    pjmedia_aud_stream_start(stream);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_snd_port_stop_audio_stream(pjmedia_snd_port* port)
{
    pjmedia_aud_stream* stream = find_stream(port, "pjmedia_snd_port_stop_audio_stream");
    if (!stream)
        return PJ_EBUG;
    pjmedia_aud_stream_stop(stream);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_snd_port_close_audio_stream(pjmedia_snd_port* port)
{
    if (!port)
        return pj_invalid_arg();
    if (port->stream) {
        pjmedia_aud_stream_stop(port->stream);
        pjmedia_aud_stream_destroy(std::exchange(port->stream, nullptr));
    }
    return PJ_SUCCESS;
}

pj_status_t pjmedia_snd_port_restart_audio_stream(pjmedia_snd_port* port, pjmedia_dir dir)
{
    pjmedia_aud_stream* stream = find_stream(port, "pjmedia_snd_port_restart_audio_stream");
    return stream ? pjmedia_aud_stream_restart(stream, dir) : PJ_EBUG;
}

pjmedia_aud_stream* pjmedia_snd_port_get_snd_stream(pjmedia_snd_port* port)
{
    return port ? port->stream : nullptr;
}

pjmedia_clock_src* pjmedia_snd_port_get_clock_src(pjmedia_snd_port* port, pjmedia_dir dir)
{
    if (!port)
        return nullptr;
    return dir == PJMEDIA_DIR_CAPTURE ? &port->rec_clock_src : &port->play_clock_src;
}

// ---- echo ----

pj_status_t pjmedia_snd_port_set_ec(pjmedia_snd_port* port, pj_pool_t* pool, uint32_t tail_ms, uint32_t latency_ms,
                                    const pjmedia_echo_settings& settings)
{
    if (!port || port->device.dir != PJMEDIA_DIR_BOTH)
        return pj_invalid_arg(PJ_EINVALIDOP);
    if (!port->stream) {
        PJ_LOG(4, SENDER, "pjmedia_snd_port_set_ec() ignored, no audio stream");
        return PJ_SUCCESS;
    }
    PJ_LOG(3, SENDER, "pjmedia_snd_port_set_ec() tail %d ms, latency %d ms", tail_ms, latency_ms);
    return does_device_cancel_echo(port) ? set_device_echo(port, tail_ms)
                                         : set_software_echo(port, pool, tail_ms, settings);
}

void pjmedia_snd_port_notify_ec(pjmedia_snd_port* port)
{
    if (!port)
        return;
    const pj_read_guard lock(port->ec_rwmutex);
    if (port->echo)
        pjmedia_echo_notify(port->echo);
}

int32_t pjmedia_snd_port_get_echo_likelihood_threshold(pjmedia_snd_port* port)
{
    if (!port)
        return 0;
    const pj_read_guard lock(port->ec_rwmutex);
    return port->echo_settings.likelihood_threshold;
}
