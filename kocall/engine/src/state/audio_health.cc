/// Notices when the sound device stops, runs slowly or records nothing, and starts it anew.

#include <algorithm>
#include <iterator>
#include <optional>

#include <ko/call_api.h>
#include <ko/call_events.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_network.h>
#include <pjmedia/media_api.h>
#include <pjmedia/snd_port.h>
#include <pjmedia/sound_device.h>
#include <pjmedia/stream.h>

#include "state/call_times.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/media_health.h"

namespace {

constexpr char SENDER[] = "ko_call";
constexpr uint32_t SETTLING_MS = 3000;     ///< a device that was just started may be slow
constexpr uint32_t LONGEST_GAP_MS = 5000;  ///< between two calls of the device
constexpr uint32_t EC_NOTIFY_MS = 2000;    ///< at the callee's beginning
constexpr double SLOW_FRAME_RATE = 49;     ///< frames a second
constexpr uint32_t LOUD_PERCENT_LOGGED = 50;
constexpr uint32_t WHITE_NOISE_PERCENT = 90;  ///< no voice is that loud for so long

enum class restart_reason : int32_t {
    PLAYBACK_STOPPED = 0,
    RECORDING_STOPPED = 1,
    SLOW_PLAYBACK = 2,
    SLOW_RECORDING = 3,
    SILENCE = 4,
    WHITE_NOISE = 5,
    ECHO = 6,
};

struct restart {
    restart_reason reason;
    pjmedia_dir dir = PJMEDIA_DIR_BOTH;  ///< what is started anew: a direction that works goes on
};

/// How the device fares. Rates are in frames a second, over the last few checks; negative: not known yet.
struct device_health {
    pjmedia_snd_port_stat port;
    uint32_t active_ms = 0;         ///< of the call
    uint32_t since_restart_ms = 0;  ///< of the device
    uint32_t samples_per_frame = 0;
    uint32_t rec_samples = 0;
    uint32_t play_samples = 0;
    double rec_fps = -1;
    double play_fps = -1;
    uint32_t loud_percent = 0;  ///< frames at the greatest energy
};

// ---- measuring ----

void measure_rates(ko_call_audio_state& audio, device_health& health, const pj_timestamp& now)
{
    // A device may open after its start has returned, and takes its time. Rates count from when it delivers: the first
    // sample is of the moment before, and never compared.
    const ko_audio_health_sample& first = audio.samples[0];
    if (audio.sample_count == 1 &&
        (health.rec_samples == first.rec_sample_count || health.play_samples == first.play_sample_count))
        audio.sample_count = 0;

    ko_audio_health_sample& sample = audio.samples[audio.sample_count % std::size(audio.samples)];
    const uint32_t elapsed_ms = audio.sample_count > std::size(audio.samples) ? pj_elapsed_msec(&sample.time, &now) : 0;
    if (elapsed_ms > 0 && health.samples_per_frame > 0) {
        const double frames_per_sample = 1000.0 / elapsed_ms / health.samples_per_frame;
        health.play_fps = (health.play_samples - sample.play_sample_count) * frames_per_sample;
        health.rec_fps = (health.rec_samples - sample.rec_sample_count) * frames_per_sample;
        if (health.play_fps < SLOW_FRAME_RATE || health.rec_fps < SLOW_FRAME_RATE)
            PJ_LOG(4, SENDER,
                   "voip-call/stats record frames = %u, playback frames = %u. recent interval = %ums, record fps = "
                   "%.2f, playback fps = %.2f",
                   health.rec_samples / health.samples_per_frame, health.play_samples / health.samples_per_frame,
                   elapsed_ms, health.rec_fps, health.play_fps);
    }
    sample = {now, health.rec_samples, health.play_samples};
    audio.sample_count++;
}

device_health measure_device(ko_call_ctx* ctx, const pjmedia_snd_port_stat& port)
{
    ko_call_audio_state& audio = ctx->audio;
    const ko_audio_callback_counters& counters = ctx->media.callback_counters;
    const pj_timestamp now = pj_now();
    device_health health;
    health.port = port;
    health.active_ms = get_call_active_elapsed_ms(ctx);
    health.since_restart_ms = ko_stopwatch_is_running(ctx->times.audio_restarted)
                                  ? ko_stopwatch_elapsed_ms(ctx->times.audio_restarted)
                                  : health.active_ms;
    // The device delivers frames of its own size.
    const ko_sound_rates& rates = ctx->media.sound_rates;
    health.samples_per_frame =
        rates.device_samples_per_frame > 0 ? rates.device_samples_per_frame : rates.conf_samples_per_frame;
    health.rec_samples = counters.rec_sample_count;
    health.play_samples = counters.play_sample_count;
    measure_rates(audio, health, now);

    const uint32_t frames = health.samples_per_frame > 0 ? health.rec_samples / health.samples_per_frame : 0;
    health.loud_percent = frames > 0 ? static_cast<uint32_t>(uint64_t{counters.loud_rec_frames} * 100 / frames) : 0;
    if (health.loud_percent > LOUD_PERCENT_LOGGED)
        PJ_LOG(4, SENDER, "record max_audio_energy_ratio %u", health.loud_percent);
    return health;
}

// ---- what is wrong ----

/// The microphone records nothing but zeros.
bool check_zero_sample_restart(const ko_call_ctx* ctx, const device_health& health)
{
    const auto& params = ctx->voip_params.media.silence_detection;
    const uint32_t frames = health.samples_per_frame > 0 ? health.rec_samples / health.samples_per_frame : 0;
    return params.enable_silence_detection && !params.disable_audio_restart_record_silence && frames > 0 &&
           ctx->media.callback_counters.silent_rec_frames >= frames &&
           health.active_ms >= params.aud_restart_silence_det_init_ms &&
           // A headset may be muted by its own switch: what didn't help is tried again more and more rarely.
           health.since_restart_ms >= uint64_t{params.aud_restart_silence_det_freq_ms}
                                          << std::min(ctx->audio.restarts, 8U) &&
           (params.max_aud_restarts_record_silence == 0 ||
            ctx->audio.restarts < params.max_aud_restarts_record_silence);
}

bool is_slow(const char* what, double fps, int32_t threshold)
{
    if (fps < 0 || threshold <= 0 || fps >= threshold)
        return false;
    PJ_LOG(1, SENDER,
           "%s callback is running slow: %.2f fps, threshold is set to %d fps, attempting an audio stream restart",
           what, fps, threshold);
    return true;
}

bool has_stopped(const char* what, const pj_timestamp& last_callback)
{
    const uint32_t gap_ms = ko_stopwatch_is_running(last_callback) ? ko_stopwatch_elapsed_ms(last_callback) : 0;
    if (gap_ms < LONGEST_GAP_MS)
        return false;
    PJ_LOG(1, SENDER, "%s callback stopped for %u ms, attempting an audio stream restart", what, gap_ms);
    return true;
}

/// The device's own canceller takes over.
bool needs_builtin_canceller(ko_call_ctx* ctx, const device_health& health)
{
    constexpr int32_t ON_DEMAND = 4, BUILT_IN = 2, HIGHEST_LIKELIHOOD = 100;
    int32_t& mode = ctx->voip_params.media.aec.enable;
    const int32_t likelihood = health.port.echo.likelihood;
    if (mode != ON_DEMAND || likelihood < 0 || likelihood > HIGHEST_LIKELIHOOD ||
        likelihood < pjmedia_snd_port_get_echo_likelihood_threshold(ctx->media.snd_port))
        return false;
    PJ_LOG(1, SENDER, "enable builtin aec when echo_likelihood = %d", likelihood);
    mode = BUILT_IN;
    return true;
}

std::optional<restart> choose_restart(bool is_playback_bad, restart_reason playback_reason, bool is_recording_bad,
                                      restart_reason recording_reason)
{
    if (is_playback_bad)
        return restart{playback_reason, is_recording_bad ? PJMEDIA_DIR_BOTH : PJMEDIA_DIR_RENDER};
    if (is_recording_bad)
        return restart{recording_reason, PJMEDIA_DIR_CAPTURE};
    return std::nullopt;
}

std::optional<restart> find_restart(ko_call_ctx* ctx, const device_health& health)
{
    if (health.active_ms < SETTLING_MS || health.since_restart_ms < SETTLING_MS)
        return std::nullopt;
    const ko_voip_params& params = ctx->voip_params;
    if (const auto stopped =
            choose_restart(has_stopped("playback", health.port.last_play_callback), restart_reason::PLAYBACK_STOPPED,
                           has_stopped("record", health.port.last_rec_callback), restart_reason::RECORDING_STOPPED))
        return stopped;
    if (const auto slow = choose_restart(
            is_slow("playback", health.play_fps, params.audio_fps_threshold), restart_reason::SLOW_PLAYBACK,
            is_slow("record", health.rec_fps, params.audio_fps_threshold), restart_reason::SLOW_RECORDING))
        return slow;
    if (check_zero_sample_restart(ctx, health)) {
        PJ_LOG(1, SENDER, "all %u samples are filled with zero, attempting an audio stream restart",
               health.rec_samples);
        return restart{restart_reason::SILENCE, PJMEDIA_DIR_CAPTURE};
    }
    if ((params.restart_audio_on_white_noise & 1) && health.loud_percent >= WHITE_NOISE_PERCENT) {
        PJ_LOG(1, SENDER,
               "recorded audio with max volume, max_audio_energy_ratio %u, echo_likelihood %d, attempting an audio "
               "stream restart",
               health.loud_percent, health.port.echo.likelihood);
        return restart{restart_reason::WHITE_NOISE, PJMEDIA_DIR_CAPTURE};
    }
    if (needs_builtin_canceller(ctx, health))
        return restart{restart_reason::ECHO};
    return std::nullopt;
}

// ---- what is done about it ----

void account_audio_stream_restart(ko_call_ctx* ctx)
{
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    ko_call_times& times = ctx->times;
    times.audio_restarted = pj_now();
    if (ko_stopwatch_is_running(times.audio_stopped)) {
        times.segment_audio_stopped_ms += static_cast<int32_t>(ko_stopwatch_elapsed_ms(times.audio_stopped));
        ko_stopwatch_stop_add(&times.audio_stopped, &times.audio_stopped_ms);
    }
    ctx->audio.sample_count = 0;
}

pj_status_t reopen_device(ko_call_ctx* ctx)
{
    const ko_mutex_guard lock(ko_call_engine().conf_mutex);
    if (const pj_status_t status = pjmedia_snd_port_close_audio_stream(ctx->media.snd_port))
        return status;
    return start_sound_device(ctx->media.snd_port, ctx->pool);
}

pj_status_t restart_directions(ko_call_ctx* ctx, pjmedia_dir dir)
{
    if (dir != PJMEDIA_DIR_BOTH) {
        const ko_mutex_guard lock(ko_call_engine().conf_mutex);
        return pjmedia_snd_port_restart_audio_stream(ctx->media.snd_port, dir);
    }
    note_stream_pause(&ctx->context, nullptr, true);
    const pj_status_t status = reopen_device(ctx);
    note_stream_pause(&ctx->context, nullptr, false);  // without a microphone, too: the others are heard
    return status;
}

void restart_device(ko_call_ctx* ctx, const restart& wanted)
{
    const auto number = static_cast<int32_t>(wanted.reason);
    ctx->audio.restarts++;
    ctx->audio.restart_reasons |= static_cast<uint16_t>(1U << number);
    const ko_call_watch call(ctx);
    const ko_audio_restart_event event = {number, static_cast<int32_t>(ctx->audio.restarts)};
    ko_call_send_event(ctx, KO_EVENT_AUDIO_DRIVER_RESTART, &event);
    if (call.is_over())
        return;
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ko_stopwatch_start(&ctx->times.audio_stopped);
    }
    PJ_LOG(3, SENDER, "Audio stream restarting");
    if (const pj_status_t status = restart_directions(ctx, wanted.dir)) {
        ko_call_send_event(ctx, KO_EVENT_AUDIO_INIT_ERROR, &status);
        return;
    }
    account_audio_stream_restart(ctx);
    if (pjmedia_stream* stream = call_get_self_audio_stream(ctx))
        send_bwe_reset(stream);
}

/// A device that is called too rarely has no time for better sound.
bool must_save_time(const ko_call_ctx* ctx, const pjmedia_snd_port_stat& port)
{
    const int32_t threshold = ctx->voip_params.audio_callback_threshold;
    const uint32_t interval_ms = port.play_avg_interval_ms + port.rec_avg_interval_ms + port.clock_avg_elapsed_ms;
    if (threshold < 1 || ctx->voip_params.media.agc.enable != 1 || interval_ms < static_cast<uint32_t>(threshold))
        return false;
    PJ_LOG(1, SENDER, "disable agc and ns when when audio_callback_threshold(play %u, record %u) greater than %d",
           port.play_avg_interval_ms, port.rec_avg_interval_ms, threshold);
    return true;
}

void switch_processing_off(ko_call_ctx* ctx)
{
    ctx->audio.agc_ns_switch_offs++;
    update_ec_settings(&ctx->context);
    ctx->audio.agc_ns_switched_off = pj_now();
}

}  // namespace

void check_audio_callback_health(ko_call_ctx* ctx)
{
    const ko_call_participant* self = call_get_self(ctx);
    pjmedia_snd_port_stat port;
    if (ctx->state != kCallStateCallActive || !self || self->info.is_interrupted || !ctx->media.snd_port ||
        pjmedia_snd_port_get_stat(ctx->media.snd_port, &port) != PJ_SUCCESS)
        return;
    const device_health health = measure_device(ctx, port);
    if (!ctx->is_caller && health.active_ms < EC_NOTIFY_MS)
        pjmedia_snd_port_notify_ec(ctx->media.snd_port);

    const bool saves_time = must_save_time(ctx, port);
    if (saves_time) {
        ko_media_params& params = ctx->voip_params.media;
        params.agc.enable = params.ns.enable = 0;
        params.hpf.enable = false;
    }
    if (const std::optional<restart> wanted = find_restart(ctx, health))
        restart_device(ctx, *wanted);
    else if (saves_time)
        switch_processing_off(ctx);
}

pj_status_t ko_call_aud_dev_refresh()
{
    PJ_LOG(4, SENDER, "pjmedia_aud_dev_refresh Enter");
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_stream_mutex_guard stream_lock;
    const pj_status_t status = pjmedia_aud_dev_refresh();
    PJ_LOG(4, SENDER, "pjmedia_aud_dev_refresh Exit");
    return status;
}
