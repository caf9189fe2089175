/// The sound port: how regularly the device calls.

#include <algorithm>

#include <pj/status.h>
#include <pjmedia/dev_cap_value.h>

#include "snd_port_state.h"

namespace {

uint32_t average(uint64_t sum, uint32_t count)
{
    return count > 0 ? static_cast<uint32_t>(sum / count) : 0;
}

pj_status_t read_device_stat(pjmedia_aud_stream* stream, pjmedia_aud_dev_cap cap, double* out)
{
    pjmedia_vid_dev_cap_value record;
    if (const pj_status_t status = pjmedia_aud_stream_get_cap(stream, cap, &record))
        return status;
    if (cap != PJMEDIA_AUD_DEV_CAP_PERMISSION)
        return pjmedia_vid_dev_cap_value_get_double(&record, out);
    int32_t is_allowed = 0;
    const pj_status_t status = pjmedia_vid_dev_cap_value_get_bool(&record, &is_allowed);
    if (status == PJ_SUCCESS)
        *out = is_allowed;
    return status;
}

}  // namespace

// ---- counters ----

void snd_port_histogram::add(uint32_t msec)
{
    constexpr uint32_t LIMITS[] = {5, 10, 15, 20};
    buckets[std::ranges::lower_bound(LIMITS, msec) - LIMITS]++;
}

void snd_port_histogram::copy_to(uint64_t (&out)[PJMEDIA_SND_PORT_TIME_BUCKETS]) const
{
    std::copy(std::begin(buckets), std::end(buckets), out);
}

void snd_port_histogram::reset()
{
    for (auto& bucket : buckets)
        bucket = 0;
}

uint32_t snd_port_callback_stats::avg_elapsed_ms() const
{
    return average(elapsed_ms, count);
}

uint32_t snd_port_callback_stats::avg_interval_ms() const
{
    const uint32_t callbacks = count;
    return callbacks < 2 ? 0 : average(interval_ms, callbacks - 1);
}

void snd_port_callback_stats::reset()
{
    count = 0;
    elapsed_ms = interval_ms = 0;
    last_callback = pj_now().u64;
}

void snd_port_echo_counters::add(bool is_flagged, bool is_speaker_mode)
{
    frames++;
    speaker_mode += is_speaker_mode;
    if (is_flagged) {
        flagged++;
        run++;
    } else if (const uint32_t length = run.exchange(0)) {
        runs++;
        longest_run = std::max(longest_run.load(), length);
    }
}

void snd_port_echo_counters::reset()
{
    frames = flagged = speaker_mode = run = longest_run = runs = 0;
}

uint32_t snd_port_clock_avg_elapsed_ms(const pjmedia_snd_port* port)
{
    return average(port->figures.clock_elapsed_ms, port->figures.clock_frames);
}

// ---- statistics ----

pj_status_t pjmedia_snd_port_get_stat(pjmedia_snd_port* port, pjmedia_snd_port_stat* out)
{
    if (!port || !out)
        return pj_invalid_arg();
    *out = {};
    {
        const pj_read_guard lock(port->ec_rwmutex);
        if (port->echo)
            pjmedia_echo_get_stat(port->echo, &out->echo);
        else
            out->echo.likelihood = -1;
    }
    out->echo_runs = port->echo_counters.runs;
    out->longest_echo_run = port->echo_counters.longest_run;
    out->echo_frames = port->echo_counters.flagged;
    out->echo_frames_checked = port->echo_counters.frames;
    out->echo_frames_speaker_mode = port->echo_counters.speaker_mode;

    out->play_avg_elapsed_ms = port->figures.play.avg_elapsed_ms();
    out->play_avg_interval_ms = port->figures.play.avg_interval_ms();
    out->play_long_calls = port->figures.play_long_calls;
    out->play_long_intervals = port->figures.play_long_intervals;
    out->rec_avg_elapsed_ms = port->figures.rec.avg_elapsed_ms();
    out->rec_avg_interval_ms = port->figures.rec.avg_interval_ms();
    out->last_rec_callback = {port->figures.rec.last_callback};
    out->last_play_callback = {port->figures.play.last_callback};
    port->figures.play_histogram.copy_to(out->play_elapsed_histogram);

    out->clock_avg_buffered_frames = average(port->figures.clock_buffered_frames, port->figures.clock_frames);
    out->clock_avg_elapsed_ms = snd_port_clock_avg_elapsed_ms(port);
    port->figures.clock_histogram.copy_to(out->clock_elapsed_histogram);
    out->buffer_overflows = port->buffered.overflows;

    const pj_mutex_guard lock(port->health_mutex);
    out->rec_recent_power = port->rec_health.recent_power;
    out->play_recent_power = port->play_health.recent_power;
    out->short_freezes = port->rec_health.short_freezes;
    out->reconnect_freezes = port->rec_health.reconnect_freezes;
    out->long_freezes = port->rec_health.long_freezes;
    return PJ_SUCCESS;
}

void pjmedia_snd_port_reset_stat(pjmedia_snd_port* port)
{
    if (!port)
        return;
    const pj_mutex_guard lock(port->health_mutex);
    port->rec_health.recent_power = port->play_health.recent_power = {};
}

void pjmedia_snd_port_reset_health(pjmedia_snd_port* port)
{
    if (!port)
        return;
    port->figures.play.reset();
    port->figures.play_long_calls = port->figures.play_long_intervals = 0;
    port->figures.play_histogram.reset();
    port->figures.rec.reset();
    port->figures.clock_frames = 0;
    port->figures.clock_elapsed_ms = port->figures.clock_buffered_frames = 0;
    port->figures.clock_histogram.reset();
    port->buffered.overflows = 0;
    port->echo_counters.reset();
}

pj_status_t pjmedia_snd_port_get_device_stats(pjmedia_snd_port* port, double (&out)[PJMEDIA_SND_PORT_DEVICE_STATS])
{
    if (!port || !port->stream)
        return pj_invalid_arg();
    constexpr pjmedia_aud_dev_cap CAPS[] = {
        PJMEDIA_AUD_DEV_CAP_ISSUES,
        PJMEDIA_AUD_DEV_CAP_LAST_ISSUE,
        PJMEDIA_AUD_DEV_CAP_SWITCH_COUNT,
        PJMEDIA_AUD_DEV_CAP_SWITCH_DURATION,
        PJMEDIA_AUD_DEV_CAP_PERMISSION,
        PJMEDIA_AUD_DEV_CAP_MIC_START_DURATION,
        PJMEDIA_AUD_DEV_CAP_MIC_STOP_DURATION,
        PJMEDIA_AUD_DEV_CAP_SPEAKER_START_DURATION,
        PJMEDIA_AUD_DEV_CAP_SPEAKER_STOP_DURATION,
        PJMEDIA_AUD_DEV_CAP_FIRST_OUTPUT_DURATION,
    };
    static_assert(std::size(CAPS) == PJMEDIA_SND_PORT_DEVICE_STATS);
    pj_status_t status = PJ_SUCCESS;
    for (size_t i = 0; i < std::size(CAPS); i++)
        status = read_device_stat(port->stream, CAPS[i], &out[i]);
    return status;
}
