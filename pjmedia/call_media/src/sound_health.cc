/// Notices when the sound device stops, runs slowly or records nothing, and starts it anew.

#include <pjmedia/sound_health.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/call_network.h>
#include <pjmedia/snd_port.h>
#include <pjmedia/sound_device.h>
#include <pjmedia/stream.h>

namespace {

// Measures the sound device from its callback counters and port statistics, decides whether it has
// to be started anew, and carries out restarts, stops and starts. check_sound_device takes a
// measurement, lets find_restart pick at most one reason and only returns it; restart_sound_device
// takes such a result and acts on it. They share media->sound_health: the ring of samples, the
// restart count that stretches later waits, and is_stopped, which suspends the checks. A
// successful restart or start empties the ring, so that rates don't span the pause. Opening,
// closing, starting and stopping the port happen under ko_conf_mutex_guard.
constexpr char SENDER[] = "ko_call";
constexpr uint32_t SETTLING_MS = 3000;     ///< a device that was just started may be slow
constexpr uint32_t LONGEST_GAP_MS = 5000;  ///< between two calls of the device
constexpr uint32_t EC_NOTIFY_MS = 2000;    ///< at the callee's beginning
constexpr double SLOW_FRAME_RATE = 49;     ///< frames a second
constexpr uint32_t LOUD_PERCENT_LOGGED = 50;
constexpr uint32_t WHITE_NOISE_PERCENT = 90;  ///< no voice is that loud for so long

// The values leave through ko_sound_restart and are also bit positions in the 16-bit
// restart_reasons, so a new one has to stay below 16.
enum class restart_reason : int32_t {
    PLAYBACK_STOPPED = 0,
    RECORDING_STOPPED = 1,
    SLOW_PLAYBACK = 2,
    SLOW_RECORDING = 3,
    SILENCE = 4,
    WHITE_NOISE = 5,
    ECHO = 6,
};

// The direction stays at both unless a check narrows it. The echo case relies on that, as it needs
// the whole device reopened.
struct restart {
    restart_reason reason;
    pjmedia_dir dir = PJMEDIA_DIR_BOTH;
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

void measure_rates(ko_sound_health& sound, device_health& health, const pj_timestamp& now)
{
    // A device may open after its start has returned, and takes its time. Rates count from when it delivers: the first
    // sample is of the moment before, and never compared.
    const ko_audio_health_sample& first = sound.samples[0];
    // As long as either counter stands still, the count falls back to 0 and slot 0 is written
    // again below. For example, after a sample with 0 recorded and 0 played, a check that finds
    // 960 and 0 starts over. When one direction delivers nothing at all, both rates therefore stay
    // at -1, and only has_stopped can notice it.
    if (sound.sample_count == 1 &&
        (health.rec_samples == first.rec_sample_count || health.play_samples == first.play_sample_count))
        sound.sample_count = 0;

    // The slot about to be overwritten holds the oldest sample of the ring.
    ko_audio_health_sample& sample = sound.samples[sound.sample_count % std::size(sound.samples)];
    // With N slots, the check at count N meets slot 0, the first sample, and the strict comparison
    // leaves it out. At count N + 1 slot 1 is compared, which is N checks old. An elapsed time of
    // 0 means that there is no rate yet, and it also guards the division.
    const uint32_t elapsed_ms = sound.sample_count > std::size(sound.samples) ? pj_elapsed_msec(&sample.time, &now) : 0;
    if (elapsed_ms > 0 && health.samples_per_frame > 0) {
        // Turns a difference in samples into frames a second. With 10000 ms and 960 samples a
        // frame, 480000 new samples give 480000 * 1000 / 10000 / 960 = 50.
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
    // This has to come after the comparison, because `sample` refers to the slot in the ring and
    // its old contents are lost here.
    sample = {now, health.rec_samples, health.play_samples};
    sound.sample_count++;
}

device_health measure_device(call_media_state* media, const pjmedia_snd_port_stat& port, uint32_t active_ms,
                             uint32_t since_restart_ms)
{
    const ko_audio_callback_counters& counters = media->callback_counters;
    device_health health;
    health.port = port;
    health.active_ms = active_ms;
    health.since_restart_ms = since_restart_ms;
    // The device delivers frames of its own size.
    const ko_sound_rates& rates = media->sound_rates;
    // The bridge's frame size stands in while the device's is not set. If both are 0, the rates
    // stay unknown and the frame counts below become 0 instead of dividing by zero.
    health.samples_per_frame =
        rates.device_samples_per_frame > 0 ? rates.device_samples_per_frame : rates.conf_samples_per_frame;
    health.rec_samples = counters.rec_sample_count;
    health.play_samples = counters.play_sample_count;
    // Needs the frame size and both counters, which are filled in above.
    measure_rates(media->sound_health, health, pj_now());

    const uint32_t frames = health.samples_per_frame > 0 ? health.rec_samples / health.samples_per_frame : 0;
    // The share is taken over all counted frames, not over the recent interval: 45 loud ones of 50
    // give 90. The product is widened to 64 bits, since times 100 it would overflow 32 bits from
    // about 43 million frames.
    health.loud_percent = frames > 0 ? static_cast<uint32_t>(uint64_t{counters.loud_rec_frames} * 100 / frames) : 0;
    if (health.loud_percent > LOUD_PERCENT_LOGGED)
        PJ_LOG(4, SENDER, "record max_audio_energy_ratio %u", health.loud_percent);
    return health;
}

// ---- what is wrong ----

/// A headset may be muted by its own switch: what didn't help is tried again more and more rarely.
bool is_time_for_restart(const ko_sound_health& sound, const device_health& health, uint32_t first_ms)
{
    // The wait doubles with each restart, whatever its reason was, and stops growing at 8. With
    // 3000 ms it is 3000 at first, 6000 after one restart, and 768000 from the eighth on. The
    // shift is done in 64 bits so that a long first wait isn't cut off.
    return health.since_restart_ms >= uint64_t{first_ms} << std::min(sound.restarts, 8U);
}

/// The microphone records nothing but zeros.
bool check_zero_sample_restart(const call_media_state& media, const ko_media_params& media_params,
                               const device_health& health)
{
    const auto& params = media_params.silence_detection;
    const uint32_t frames = health.samples_per_frame > 0 ? health.rec_samples / health.samples_per_frame : 0;
    // One frame with sound is enough to keep silent_rec_frames below the total and to rule this
    // out. Without frames > 0, a device that recorded nothing yet would pass as silent, as 0 >= 0.
    // A maximum of 0 means no limit; any other is compared with the restarts for all reasons, not
    // just for silence.
    return params.enable_silence_detection && !params.disable_audio_restart_record_silence && frames > 0 &&
           media.callback_counters.silent_rec_frames >= frames &&
           health.active_ms >= params.aud_restart_silence_det_init_ms &&
           is_time_for_restart(media.sound_health, health, params.aud_restart_silence_det_freq_ms) &&
           (params.max_aud_restarts_record_silence == 0 ||
            media.sound_health.restarts < params.max_aud_restarts_record_silence);
}

bool is_slow(const char* what, double fps, int32_t threshold)
{
    // An unknown rate is negative and isn't slow, and a threshold of 0 or less turns the check
    // off. With a threshold of 45, a rate of 44.9 is slow and 45 is not.
    if (fps < 0 || threshold <= 0 || fps >= threshold)
        return false;
    PJ_LOG(1, SENDER,
           "%s callback is running slow: %.2f fps, threshold is set to %d fps, attempting an audio stream restart",
           what, fps, threshold);
    return true;
}

bool has_stopped(const char* what, const pj_timestamp& last_callback)
{
    // A stopwatch that isn't running counts as a gap of 0, so a direction without a noted callback
    // isn't reported as stopped. A gap of exactly 5000 ms is.
    const uint32_t gap_ms = ko_stopwatch_is_running(last_callback) ? ko_stopwatch_elapsed_ms(last_callback) : 0;
    if (gap_ms < LONGEST_GAP_MS)
        return false;
    PJ_LOG(1, SENDER, "%s callback stopped for %u ms, attempting an audio stream restart", what, gap_ms);
    return true;
}

/// The device's own canceller takes over.
bool needs_builtin_canceller(int32_t& mode, pjmedia_snd_port* port, const device_health& health)
{
    constexpr int32_t ON_DEMAND = 4, BUILT_IN = 2, HIGHEST_LIKELIHOOD = 100;
    const int32_t likelihood = health.port.echo.likelihood;
    // Likelihoods outside 0 to 100 are ignored. `mode` is the call's own parameter, so once it is
    // changed below this test fails, and the switch isn't repeated unless something sets the mode
    // back.
    if (mode != ON_DEMAND || likelihood < 0 || likelihood > HIGHEST_LIKELIHOOD ||
        likelihood < pjmedia_snd_port_get_echo_likelihood_threshold(port))
        return false;
    PJ_LOG(1, SENDER, "enable builtin aec when echo_likelihood = %d", likelihood);
    mode = BUILT_IN;
    return true;
}

std::optional<restart> choose_restart(bool is_playback_bad, restart_reason playback_reason, bool is_recording_bad,
                                      restart_reason recording_reason)
{
    // When both directions are bad, they are restarted together under the playback reason, and the
    // recording reason is dropped.
    if (is_playback_bad)
        return restart{playback_reason, is_recording_bad ? PJMEDIA_DIR_BOTH : PJMEDIA_DIR_RENDER};
    if (is_recording_bad)
        return restart{recording_reason, PJMEDIA_DIR_CAPTURE};
    return std::nullopt;
}

std::optional<restart> find_restart(const call_media_state& media, ko_voip_params& params, const device_health& health)
{
    // Both times must have passed: a new call and a freshly restarted device each get 3000 ms
    // before anything is judged.
    if (health.active_ms < SETTLING_MS || health.since_restart_ms < SETTLING_MS)
        return std::nullopt;
    // The first finding wins, so a device that stopped is reported as stopped even if its rate is
    // low as well. Both directions are checked before choose_restart runs, so each bad one gets
    // its log line.
    if (const auto stopped =
            choose_restart(has_stopped("playback", health.port.last_play_callback), restart_reason::PLAYBACK_STOPPED,
                           has_stopped("record", health.port.last_rec_callback), restart_reason::RECORDING_STOPPED))
        return stopped;
    if (const auto slow = choose_restart(
            is_slow("playback", health.play_fps, params.audio_fps_threshold), restart_reason::SLOW_PLAYBACK,
            is_slow("record", health.rec_fps, params.audio_fps_threshold), restart_reason::SLOW_RECORDING))
        return slow;
    if (check_zero_sample_restart(media, params.media, health)) {
        PJ_LOG(1, SENDER, "all %u samples are filled with zero, attempting an audio stream restart",
               health.rec_samples);
        return restart{restart_reason::SILENCE, PJMEDIA_DIR_CAPTURE};
    }
    // Only the lowest bit of the parameter matters here. The back-off starts from SETTLING_MS and
    // shares its restart count with the silence check.
    if ((params.restart_audio_on_white_noise & 1) && health.loud_percent >= WHITE_NOISE_PERCENT &&
        is_time_for_restart(media.sound_health, health, SETTLING_MS)) {
        PJ_LOG(1, SENDER,
               "recorded audio with max volume, max_audio_energy_ratio %u, echo_likelihood %d, attempting an audio "
               "stream restart",
               health.loud_percent, health.port.echo.likelihood);
        return restart{restart_reason::WHITE_NOISE, PJMEDIA_DIR_CAPTURE};
    }
    // Comes last because it changes the echo canceller mode when it says yes. Asked earlier, it
    // could change the mode although another reason was returned.
    if (needs_builtin_canceller(params.media.aec.enable, media.snd_port, health))
        return restart{restart_reason::ECHO};
    return std::nullopt;
}

// ---- what is done about it ----

/// A device that is called too rarely has no time for better sound.
bool must_save_time(const ko_voip_params& params, const pjmedia_snd_port_stat& port)
{
    const int32_t threshold = params.audio_callback_threshold;
    // The three averages count together: 25 + 25 + 10 reaches a threshold of 60. Thresholds below
    // 1 are sorted out before the cast to unsigned. As agc.enable must be 1 and the caller then
    // sets it to 0, this doesn't fire again until it is turned back on.
    const uint32_t interval_ms = port.play_avg_interval_ms + port.rec_avg_interval_ms + port.clock_avg_elapsed_ms;
    if (threshold < 1 || params.media.agc.enable != 1 || interval_ms < static_cast<uint32_t>(threshold))
        return false;
    PJ_LOG(1, SENDER, "disable agc and ns when when audio_callback_threshold(play %u, record %u) greater than %d",
           port.play_avg_interval_ms, port.rec_avg_interval_ms, threshold);
    return true;
}

pj_status_t reopen_device(ko_system_context* context)
{
    pjmedia_snd_port* port = media_of(context).snd_port;
    // One guard covers closing and starting, so nobody else who takes this mutex finds the device
    // closed in between. If closing fails, starting isn't tried.
    const ko_conf_mutex_guard lock;
    if (const pj_status_t status = pjmedia_snd_port_close_audio_stream(port))
        return status;
    return start_sound_device(port, ko_system_context_get_call_pool(context));
}

pj_status_t restart_directions(ko_system_context* context, pjmedia_dir dir)
{
    const call_media_state& media = media_of(context);
    // A single direction is restarted on the open port and isn't noted as a pause. Only a restart
    // of both closes and reopens the device.
    if (dir != PJMEDIA_DIR_BOTH) {
        const ko_conf_mutex_guard lock;
        return pjmedia_snd_port_restart_audio_stream(media.snd_port, dir);
    }
    note_stream_pause(context, nullptr, true);
    // The status is kept rather than returned at once, so that the pause noted above is ended even
    // if reopening fails.
    const pj_status_t status = reopen_device(context);
    note_stream_pause(context, nullptr, false);  // without a microphone, too: the others are heard
    return status;
}

}  // namespace

std::optional<ko_sound_restart> check_sound_device(ko_system_context* context, uint32_t active_ms,
                                                   uint32_t since_restart_ms)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    pjmedia_snd_port_stat port;
    // A device that stop_sound halted on purpose would otherwise look like one whose callbacks
    // stopped. `port` is filled by the last condition, so nothing may read it before.
    if (!media->snd_port || media->sound_health.is_stopped ||
        pjmedia_snd_port_get_stat(media->snd_port, &port) != PJ_SUCCESS)
        return std::nullopt;
    const device_health health = measure_device(media, port, active_ms, since_restart_ms);
    const ko_call_info_view call = call_info_of(context);
    if (!call.is_caller && health.active_ms < EC_NOTIFY_MS)
        pjmedia_snd_port_notify_ec(media->snd_port);

    ko_voip_params& params = *ko_system_context_get_voip_params(context);
    const bool saves_time = must_save_time(params, port);
    if (saves_time) {
        params.media.agc.enable = params.media.ns.enable = 0;
        params.media.hpf.enable = false;
    }
    const std::optional<restart> wanted = find_restart(*media, params, health);
    if (!wanted) {
        if (saves_time)
            update_ec_settings(context);
        return std::nullopt;
    }
    const auto reason = static_cast<int32_t>(wanted->reason);
    // Restarts are counted when they are asked for, not when they succeed, so the waits grow even
    // if the device can't be restarted. Each reason sets its own bit: silence, 4, sets 0x10.
    media->sound_health.restarts++;
    media->sound_health.restart_reasons |= static_cast<uint16_t>(1U << reason);
    return ko_sound_restart{reason, static_cast<int32_t>(media->sound_health.restarts), wanted->dir};
}

pj_status_t restart_sound_device(ko_system_context* context, const ko_sound_restart& restart)
{
    if (const pj_status_t status = restart_directions(context, restart.dir))
        return status;
    // Old samples would count the pause of the restart as slow callbacks. The ring fills anew from
    // the first check after this.
    media_of(context).sound_health.sample_count = 0;
    if (pjmedia_stream* stream = ko_system_context_get_self_audio_stream(context))
        send_bwe_reset(stream);
    return PJ_SUCCESS;
}

pj_status_t stop_sound(ko_system_context* context, bool closes_device)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    if (!media->snd_port)
        return KO_ECALL_NO_AUDIO_STREAM;
    {
        const ko_conf_mutex_guard lock;
        if (const pj_status_t status = closes_device ? pjmedia_snd_port_close_audio_stream(media->snd_port)
                                                     : pjmedia_snd_port_stop_audio_stream(media->snd_port))
            return status;
    }
    // Set only once the port has obeyed: after a failure the device is still checked and no pause
    // is noted.
    media->sound_health.is_stopped = true;
    note_stream_pause(context, nullptr, true);
    return PJ_SUCCESS;
}

pj_status_t start_sound(ko_system_context* context, bool opens_device)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    if (!media->snd_port)
        return KO_ECALL_NO_AUDIO_STREAM;
    const bool was_stopped = std::exchange(media->sound_health.is_stopped, false);  // one that fails is tried again
    // A stream that was stopped but not closed is still in the port. It is then started again
    // below, even if the caller asked for the device to be opened.
    const bool stands_still = was_stopped && pjmedia_snd_port_get_snd_stream(media->snd_port);
    pj_status_t status = PJ_SUCCESS;
    {
        const ko_conf_mutex_guard lock;
        status = opens_device && !stands_still
                     ? start_sound_device(media->snd_port, ko_system_context_get_call_pool(context))
                     : pjmedia_snd_port_start_audio_stream(media->snd_port);
    }
    // Unlike in restart_directions, the pause ends only when the start succeeded.
    if (status == PJ_SUCCESS) {
        media->sound_health.sample_count = 0;
        note_stream_pause(context, nullptr, false);
    }
    if (pjmedia_stream* stream = ko_system_context_get_self_audio_stream(context))
        send_bwe_reset(stream);
    return status;
}
