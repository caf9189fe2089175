/// Opens the sound of a call: the conference bridge, and the device with what is done to its sound.

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>

#include <ko/call_status.h>
#include <ko/participant_list.h>
#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/thread.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/conference.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/resample.h>
#include <pjmedia/snd_port.h>
#include <pjmedia/sound_device.h>
#include <pjmedia/tone_playback.h>
#include <pjmedia/utils/audio_level.h>

namespace {

// Builds and takes down the sound path of a call: a conference bridge, the tone manager, and a
// sound port joined to the bridge's master port. setup_audio_device runs open_sound under the
// stream mutex, which makes the parts in that order and posts events to the application in
// between. The parts are kept in call_media_state, where close_sound finds whichever exist. The
// taps on the sound port get the same state as user data and add to its counters.
// update_ec_settings works out the canceller's settings again for an open port, by the same rules
// as at creation.
constexpr char SENDER[] = "media_api";
constexpr uint32_t BRIDGE_PORTS = 34;
constexpr uint32_t BITS_PER_SAMPLE = 16;

// ---- what is done to the sound ----

void select_echo_canceller(const ko_aec_params& aec, pjmedia_echo_settings* out)
{
    // An enable value other than 1 or 3 leaves the settings as they came in. Gain control or noise
    // suppression can still switch the canceller on afterwards.
    enum aec_switch { SOFTWARE = 1, SOFTWARE_ON_DEMAND = 3 };
    if (aec.enable != SOFTWARE && aec.enable != SOFTWARE_ON_DEMAND)
        return;
    // An unknown type is logged and sets no option bits, so echo cancellation isn't requested on
    // its account.
    if (aec.ec_type != PJMEDIA_ECHO_CLASSIC && aec.ec_type != PJMEDIA_ECHO_AEC3) {
        PJ_LOG(3, SENDER, "Invalid or deprecated echo cancellation setting");
        return;
    }
    out->options = PJMEDIA_ECHO_USE_SW_ECHO | PJMEDIA_ECHO_SUPPORTED;
    out->algorithm = static_cast<uint8_t>(aec.ec_type);
    // The mode is passed on for the classic algorithm alone; with AEC3 nlp_mode keeps its default.
    if (aec.ec_type == PJMEDIA_ECHO_CLASSIC)
        out->nlp_mode = static_cast<uint8_t>(aec.aec_nlp_mode);
}

/// Gain control, noise suppression and the high-pass filter come with the canceller: each of them switches it on.
pjmedia_echo_settings select_ec_agc_ns_options(const ko_media_params& params, uint32_t clock_rate)
{
    constexpr uint32_t NARROWBAND = 8000;
    constexpr uint8_t LOWEST_TARGET = 31, MOST_GAIN = 90;  // dB, as the canceller's library allows
    pjmedia_echo_settings settings;
    // With all three off, the default settings go back untouched, and the parameters below aren't
    // looked at.
    if (!params.aec.enable && !params.agc.enable && !params.ns.enable) {
        PJ_LOG(3, SENDER, "all aec/agc/ns are disabled, use default options");
        return settings;
    }
    select_echo_canceller(params.aec, &settings);
    // Narrowband sound gets no noise suppression even when it is asked for: ns.enable = 1 gives
    // true at 16000 Hz and false at 8000 Hz.
    settings.noise_suppression = params.ns.enable == 1 && clock_rate != NARROWBAND;
    settings.gain_control = params.agc.enable == 1;
    // Values above the limit are dropped, not clamped: a target level of 40 leaves the default
    // gain_target in place. The compression gain below is treated the same way, with 90 as its
    // limit.
    if (params.agc.target_level <= LOWEST_TARGET)
        settings.gain_target = params.agc.target_level;
    if (params.agc.compression_gain <= MOST_GAIN)
        settings.highest_gain = params.agc.compression_gain;
    settings.limits_gain = params.agc.limiter_enable;
    // The bits are or-ed in, so they join those of select_echo_canceller or stand alone. With
    // aec.enable = 0 and agc.enable = 1 the options still become nonzero, which is what makes
    // make_device_param ask for the canceller.
    if (params.agc.enable == 1 || settings.noise_suppression || params.hpf.enable)
        settings.options |= PJMEDIA_ECHO_USE_SW_ECHO | PJMEDIA_ECHO_SUPPORTED;
    return settings;
}

// ---- the device's threads ----

void on_played(const int16_t*, size_t size, void* user_data)
{
    // The size is in bytes: a frame of 320 bytes adds 160 samples.
    static_cast<call_media_state*>(user_data)->callback_counters.play_sample_count +=
        static_cast<uint32_t>(size / sizeof(int16_t));
}

// Counts what the microphone delivers, and the frames that are all zeros or very loud. It gets the
// call_media_state that connect_sound_port registered, so that state must outlive the tap.
void on_recorded(const int16_t* samples, size_t size, void* user_data)
{
    constexpr uint32_t LOUD = 19817;
    auto* media = static_cast<call_media_state*>(user_data);
    const std::span frame(samples, size / sizeof(int16_t));
    media->callback_counters.rec_sample_count += static_cast<uint32_t>(frame.size());
    // Zero silence_check_samples means that the checks are switched off; the sample count above
    // goes on regardless. An empty frame has to leave here, because all_of is true for an empty
    // range and would count it as silent.
    if (media->silence_check_samples == 0 || frame.empty())
        return;
    // One nonzero sample is enough for a frame not to be silent. Frames longer than one device
    // frame aren't examined for silence, but the loudness check below still sees them.
    if (frame.size() <= media->silence_check_samples &&
        std::ranges::all_of(frame, [](int16_t sample) { return sample == 0; }))
        media->callback_counters.silent_rec_frames++;
    if (pjmedia_average_amplitude(frame) >= LOUD)
        media->callback_counters.loud_rec_frames++;
}

// Lets close_sound go on after a step that failed: the status is logged and goes no further, so
// the remaining parts are still released.
void log_failure(const char* what, pj_status_t status)
{
    if (status != PJ_SUCCESS)
        PJ_LOG(4, SENDER, "Error %s: %d", what, status);
}

// ---- the bridge ----

pj_status_t create_bridge(ko_system_context* context)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    const ko_media_params& params = params_of(context);
    // The bridge opens no device of its own; the sound port is made later and connected to the
    // master port.
    uint32_t options = PJMEDIA_CONF_NO_DEVICE | PJMEDIA_CONF_USE_LINEAR;
    // The same parameter selects buffered capture in make_device_param, so the bridge and the
    // sound port have to be set up from the same value.
    if (params.audio_encode_offload)
        options |= PJMEDIA_CONF_DIRECT_CAPTURE;
    const ko_conf_mutex_guard lock;
    const pj_status_t status =
        pjmedia_conf_create(ko_system_context_get_call_pool(context), BRIDGE_PORTS, media->sound_rates.conf_clock_rate,
                            1, media->sound_rates.conf_samples_per_frame, BITS_PER_SAMPLE, options,
                            fill_conf_bridge_params(params), &media->conf_bridge);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "conf bridge creation failed: %d", status);
    return status;
}

// ---- the device ----

pj_status_t make_device_param(const ko_media_params& params, const ko_sound_rates& rates,
                              const pjmedia_echo_settings& echo, pjmedia_snd_port_param* out)
{
    // The order matters: the general defaults come first, then the defaults of the capture device
    // fill the base part, and the call's own values go on top. Moved further down, either default
    // call could undo them.
    pjmedia_snd_port_param_default(out);
    // A negative id stands for the system's default device, here for capture and below for
    // playback.
    const int32_t capture_id = params.capture_dev_id < 0 ? PJMEDIA_AUD_DEFAULT_CAPTURE_DEV : params.capture_dev_id;
    pjmedia_aud_param& device = out->base;
    if (const pj_status_t status = pjmedia_aud_dev_default_param(capture_id, &device))
        return status;
    device.dir = PJMEDIA_DIR_BOTH;
    device.rec_id = capture_id;
    device.play_id = params.playback_dev_id < 0 ? PJMEDIA_AUD_DEFAULT_PLAYBACK_DEV : params.playback_dev_id;
    // The base part gets the bridge's rate and frame size, since the port has to match the master
    // port. The device's own rate and frame size travel separately in device_clock_rate and
    // device_samples_per_frame.
    device.clock_rate = rates.conf_clock_rate;
    device.channel_count = 1;
    device.samples_per_frame = rates.conf_samples_per_frame;
    device.bits_per_sample = BITS_PER_SAMPLE;
    // The canceller is requested only if some option bit is set. A tail length of 0 is still
    // stored, but without the flag that asks for a particular tail.
    if (echo.options) {
        device.flags |= PJMEDIA_AUD_DEV_CAP_EC;
        if (params.aec.tail_length)
            device.flags |= PJMEDIA_AUD_DEV_CAP_EC_TAIL;
        device.ec_tail_ms = params.aec.tail_length;
        device.ec_latency_ms = params.aec.offset;
    }
    if (params.audio_encode_offload)
        out->options = PJMEDIA_SND_PORT_BUFFERED_CAPTURE;
    out->echo = echo;
    out->device_clock_rate = rates.device_clock_rate;
    out->device_samples_per_frame = rates.device_samples_per_frame;
    out->health_log_period_sec = params.audio_health_report_interval_in_sec;
    return PJ_SUCCESS;
}

/// Another application may be about to let go of the device.
pj_status_t create_sound_port_with_retries(pj_pool_t* pool, const pjmedia_snd_port_param& param, pjmedia_snd_port** out)
{
    // Three attempts with a pause after the first and the second, so up to 400 ms of sleep in all.
    // setup_audio_device holds the stream mutex during that time.
    constexpr int TRIES = 3;
    constexpr uint32_t PAUSE_MS = 200;
    for (int attempt = 0;; attempt++) {
        pj_status_t status;
        {
            // The inner block releases the conference mutex before the sleep, so those who wait
            // for it aren't held up by the pause.
            const ko_conf_mutex_guard lock;
            status = pjmedia_snd_port_create2(pool, param, out);
        }
        // A refused access ends the loop at once, like success; other errors get another attempt.
        if (status == PJ_SUCCESS || status == KO_ECALL_AUDIO_ACCESS_DENIED)
            return status;
        PJ_LOG(1, SENDER, "Error creating sound port: %d (attempt: %d)", status, attempt);
        // Attempt numbers start at 0, so the one numbered 2 is the last, and its error is returned
        // without another pause.
        if (attempt + 1 == TRIES)
            return status;
        pj_thread_sleep(PAUSE_MS);
    }
}

// Leaves the new port in media->snd_port. A failure to fill the parameters skips the creation and
// is logged in the same way as a failed creation.
pj_status_t create_sound_port(ko_system_context* context)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    const ko_media_params& params = params_of(context);
    const pjmedia_echo_settings echo = select_ec_agc_ns_options(params, media->sound_rates.conf_clock_rate);
    // Stored before the port exists, so the field holds the chosen options even if the creation
    // fails.
    media->ec_options = echo.options;
    pjmedia_snd_port_param param;
    pj_status_t status = make_device_param(params, media->sound_rates, echo, &param);
    if (status == PJ_SUCCESS)
        status = create_sound_port_with_retries(ko_system_context_get_call_pool(context), param, &media->snd_port);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "sound port create error: %d", status);
    return status;
}

pj_status_t connect_sound_port(ko_system_context* context)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    const bool checks_silence = params_of(context).silence_detection.enable_silence_detection;
    // Has to be set before the taps go in, because on_recorded reads it. It is both the switch,
    // with 0 for off, and the longest frame that is tested for silence.
    media->silence_check_samples = checks_silence ? media->sound_rates.device_samples_per_frame : 0;

    const ko_conf_mutex_guard lock;
    // The taps are in place before the port is connected, so the counters cover the sound from the
    // moment it reaches the bridge.
    pjmedia_snd_port_set_rec_tap(media->snd_port, on_recorded, media);
    pjmedia_snd_port_set_play_tap(media->snd_port, on_played, media);
    const pj_status_t status =
        pjmedia_snd_port_connect(media->snd_port, pjmedia_conf_get_master_port(media->conf_bridge));
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "sound port connect error: %d", status);
    return status;
}

// ---- all of it ----

/// KO_ECALL_NOT_ACTIVE when the application ended the call meanwhile: whatever was made is gone with it.
pj_status_t open_sound(ko_system_context* context)
{
    // Made before the first event is posted, because the application may end the call while it
    // handles one. Each check of is_over comes after an event and before the context is used
    // again.
    const ko_call_watch watch(context->call_ctx);
    if (const pj_status_t status = create_bridge(context))
        return status;
    if (const pj_status_t status = ko_system_context_create_tone_playback_manager(context)) {
        PJ_LOG(1, SENDER, "tone_playback_manager_create error: %d", status);
        close_sound(context);
        return status;
    }

    ko_system_context_post_media_event(context, KO_MEDIA_ABOUT_TO_CREATE_SOUND_PORT, nullptr);
    // There is no close_sound on this path: the parts went with the call, and the context must not
    // be used for them any more.
    if (watch.is_over())
        return KO_ECALL_NOT_ACTIVE;
    if (const pj_status_t status = create_sound_port(context)) {
        // The parts are closed before the failure is announced, so the application's handler finds
        // no half-open sound. The handler may end the call too, hence the check of the watch on
        // return.
        close_sound(context);
        ko_system_context_post_media_event(context, KO_MEDIA_SOUND_PORT_CREATE_FAILED, nullptr);
        return watch.is_over() ? KO_ECALL_NOT_ACTIVE : status;
    }
    ko_system_context_post_media_event(context, KO_MEDIA_SOUND_PORT_CREATED, nullptr);
    if (watch.is_over())
        return KO_ECALL_NOT_ACTIVE;
    const pj_status_t status = connect_sound_port(context);
    if (status != PJ_SUCCESS)
        close_sound(context);
    return status;
}

// The time runs from the start that setup_audio_device took, so it includes the pauses between
// attempts and the application's handling of the events.
void note_setup_time(ko_system_context* context, const pj_timestamp& start)
{
    ko_system_context_lock_call_info_mutex();
    media_of(context).audio_setup_ms = pj_msec_since(start);
    ko_system_context_unlock_call_info_mutex();
}

}  // namespace

// Works on sound that is complete or half-made, since each step first checks that its part exists.
// Fields are set to null by std::exchange before the destroying call runs, so a second call finds
// nothing to destroy.
void close_sound(ko_system_context* context)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    // The streams' ports have to leave while there is still a bridge to remove them from.
    if (media->conf_bridge)
        participant_remove_stream_port(context, KO_PORTS_SELF | KO_PORTS_PEERS);

    const ko_conf_mutex_guard lock;
    // Needs both ends: after a failed creation there is a bridge but no port to disconnect.
    if (media->conf_bridge && media->snd_port)
        log_failure("removing sound port", pjmedia_snd_port_disconnect(media->snd_port));
    if (media->tones)
        log_failure("tone_playback_manager_cleanup",
                    tone_playback_manager_destroy_ringback_port(std::exchange(media->tones, nullptr)));
    if (media->snd_port)
        log_failure("closing sound port", pjmedia_snd_port_destroy(std::exchange(media->snd_port, nullptr)));
    // The bridge goes last, as the tone manager and the sound port were both set up to work with
    // it.
    if (media->conf_bridge)
        log_failure("destroying conf bridge", pjmedia_conf_destroy(std::exchange(media->conf_bridge, nullptr)));
}

pj_status_t setup_audio_device(ko_system_context* context)
{
    if (!ko_system_context_get_call_ctx(context))
        return PJ_EINVAL;
    const ko_stream_mutex_guard lock;
    // An existing bridge means that the sound is set up already, so a repeated call succeeds
    // without doing anything. The same answer is given for a call that is ending.
    if (ko_system_context_is_call_ending(context) || media_of(context).conf_bridge)
        return PJ_SUCCESS;
    const pj_timestamp start = pj_now();
    pjmedia_resample_set_default_library(static_cast<uint32_t>(params_of(context).encode.resample));
    // Slots are numbers within one bridge. The new bridge has no participants yet, so a number
    // kept from before would point to the wrong port.
    for (const ko_participant_snapshot& participant : ko_participants_of(ko_system_context_get_group_call(context)))
        participant.media->conf_slot = -1;

    const pj_status_t status = open_sound(context);
    // When the call is over its media must not be written to. Other failures are timed just like a
    // success.
    if (status != KO_ECALL_NOT_ACTIVE)
        note_setup_time(context, start);
    return status;
}

pj_status_t update_ec_settings(ko_system_context* context)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    // Settings can be changed only on a port that exists; before setup or after close_sound this
    // gives PJ_EBUG and leaves ec_options alone.
    if (!media || !media->snd_port) {
        PJ_LOG(1, SENDER, "update_ec_settings error, sound port is not created");
        return PJ_EBUG;
    }
    const ko_media_params& params = params_of(context);
    const pjmedia_echo_settings echo = select_ec_agc_ns_options(params, media->sound_rates.conf_clock_rate);
    media->ec_options = echo.options;
    PJ_LOG(4, SENDER, "update_ec_settings");
    const ko_conf_mutex_guard lock;
    return pjmedia_snd_port_set_ec(media->snd_port, ko_system_context_get_call_pool(context), params.aec.tail_length,
                                   params.aec.offset, echo);
}
