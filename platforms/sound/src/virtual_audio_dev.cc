/// The media framework's audio device. It only translates between the calls of the platform's drivers and those of the
/// framework.

#include <cstring>
#include <memory>

#include <ko/platform_drivers.h>
#include <ko/virtual_audio_dev.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>

namespace {

// Presents the platform's capture and playback drivers to the media framework as a single device.
// The factory's table of operations leads the framework to create_stream, which fills in a stream
// and has init_drivers give a callback to the driver of each direction wanted. The stream's own
// table then starts and stops those drivers. While they run, they call hand_over, which wraps
// their samples in a frame for the framework's callback. Factory and stream each live in a pool of
// their own, so releasing that pool is the last step of destroying them.
constexpr char SENDER[] = "virtual_audio_dev";
constexpr char DEVICE_NAME[] = "default";
constexpr uint32_t DEFAULT_CLOCK_RATE = 8000;
constexpr uint32_t DEFAULT_FRAME_MSEC = 20;
constexpr pj_status_t DRIVER_REFUSED = 420014;  ///< has no text of its own

struct virtual_audio_factory : pjmedia_aud_dev_factory {
    pj_pool_t* pool = nullptr;
};

// Lies in its own pool but holds shared pointers, so its destructor must run before the pool is
// released.
struct virtual_audio_stream : pjmedia_aud_stream {
    pj_pool_t* pool = nullptr;
    pjmedia_aud_param param;
    // Unlike in param, samples_per_frame counts the samples of each channel here.
    audio_format format;
    pjmedia_aud_rec_cb rec_cb = nullptr;
    pjmedia_aud_play_cb play_cb = nullptr;
    void* user_data = nullptr;
    // restart() needs it set, and destroy() stops the drivers only if it is.
    bool is_running = false;
    uint64_t capture_timestamp = 0;   ///< only the thread of the microphone uses it
    uint64_t playback_timestamp = 0;  ///< the same for the speaker
    std::shared_ptr<platform_capture_driver> capture_driver;
    std::shared_ptr<platform_playback_driver> playback_driver;
};

virtual_audio_stream* from(pjmedia_aud_stream* stream)
{
    // Holds only for streams made by create_stream(), which are the ones that carry this table of
    // operations.
    return static_cast<virtual_audio_stream*>(stream);
}

// ---- frames, on the threads of the drivers ----

int32_t hand_over(virtual_audio_stream* stream, pj_status_t (*callback)(void*, pjmedia_frame*), uint64_t* timestamp,
                  void* samples)
{
    pjmedia_frame frame;
    frame.type = PJMEDIA_FRAME_AUDIO;
    frame.buf = samples;
    // The driver must pass memory for one whole frame, as its size is not checked here.
    frame.size = frame.capacity = stream->format.frame_bytes();
    frame.timestamp.u64 = *timestamp;
    // The timestamp moves on below even when the callback fails, so that time keeps pace with the
    // device: with 160 samples per frame it goes 0, 160, 320.
    const pj_status_t status = callback(stream->user_data, &frame);
    *timestamp += stream->format.samples_per_frame;
    return status;
}

// ---- streams ----

/// A driver that the platform lacks, or that fails, fails the stream.
pj_status_t init_playback(virtual_audio_stream* stream)
{
    // The callback holds a bare pointer to the stream, so the driver must have stopped calling
    // before the stream is destroyed. The format that the driver passes is ignored in favour of
    // the stream's own.
    const int32_t issue = stream->playback_driver->init(stream->format, [stream](void* samples, const audio_format&) {
        return hand_over(stream, stream->play_cb, &stream->playback_timestamp, samples);
    });
    if (issue) {
        PJ_LOG(4, SENDER, "Error: failed to initialize playback driver with platform-supplied-driver, error code: %d",
               issue);
        // The driver's own code appears only in the log; create_stream() turns any failure here
        // into PJMEDIA_EAUD_SYSERR.
        return pj_invalid_arg();
    }
    PJ_LOG(4, SENDER, "Successfully initialize playback driver with platform-supplied_driver");
    return PJ_SUCCESS;
}

pj_status_t init_capture(virtual_audio_stream* stream)
{
    // The mirror of init_playback(): here the driver brings the samples and rec_cb takes them,
    // while play_cb has to fill them in.
    const int32_t issue = stream->capture_driver->init(stream->format, [stream](void* samples, const audio_format&) {
        return hand_over(stream, stream->rec_cb, &stream->capture_timestamp, samples);
    });
    if (issue) {
        PJ_LOG(4, SENDER, "Error: failed to initialize capture driver with platform-supplied-driver, error code: %d",
               issue);
        return pj_invalid_arg();
    }
    PJ_LOG(4, SENDER, "Successfully initialize capture driver with platform-supplied-driver");
    return PJ_SUCCESS;
}

pj_status_t init_drivers(virtual_audio_stream* stream)
{
    stream->capture_driver = get_platform_capture_driver();
    stream->playback_driver = get_platform_playback_driver();
    // Both must exist even for a stream of one direction. The capture driver is asked about its
    // effects below in any case.
    if (!stream->capture_driver || !stream->playback_driver)
        return pj_invalid_arg();

    if (stream->param.dir & PJMEDIA_DIR_RENDER)
        if (const pj_status_t status = init_playback(stream))
            return status;
    if (stream->param.dir & PJMEDIA_DIR_CAPTURE)
        if (const pj_status_t status = init_capture(stream))
            return status;
    // Only logged: nothing here depends on the answer.
    PJ_LOG(4, SENDER, "Builtin AEC capability: %d",
           stream->capture_driver->has_builtin_effect(AUDIO_EFFECT_ECHO_CANCELLATION));
    return PJ_SUCCESS;
}

pj_status_t get_param(pjmedia_aud_stream* stream, pjmedia_aud_param* out)
{
    if (!stream || !out)
        return pj_invalid_arg();
    *out = from(stream)->param;
    return PJ_SUCCESS;
}

/// The volume belongs to the user's desktop.
pj_status_t get_cap(pjmedia_aud_stream* stream, pjmedia_aud_dev_cap cap, void* value)
{
    if (!stream || !value)
        return pj_invalid_arg();
    // The volume is the one capability that gets an answer, and that is a fixed 0.
    if (cap != PJMEDIA_AUD_DEV_CAP_OUTPUT_VOLUME)
        return PJMEDIA_EAUD_INVCAP;
    *static_cast<uint32_t*>(value) = 0;
    return PJ_SUCCESS;
}

pj_status_t set_cap(pjmedia_aud_stream* stream, pjmedia_aud_dev_cap, const void* value)
{
    // With both pointers given, every capability is refused, the volume too.
    return stream && value ? PJMEDIA_EAUD_INVCAP : pj_invalid_arg();
}

pj_status_t stop_directions(virtual_audio_stream* stream, int dir)
{
    // A refusal is remembered but does not end the function, so a speaker that won't stop does not
    // keep the microphone running.
    pj_status_t status = PJ_SUCCESS;
    // A direction counts only if the stream was made with it and the caller asks for it: a stream
    // that only captures leaves the playback driver alone, even with PJMEDIA_DIR_BOTH.
    if (stream->param.dir & dir & PJMEDIA_DIR_RENDER) {
        if (const int32_t issue = stream->playback_driver->stop()) {
            PJ_LOG(4, SENDER, "[pb] Error stopping virtual audio playback stream:%d", issue);
            status = DRIVER_REFUSED;
        } else {
            PJ_LOG(4, SENDER, "[pb] Stopped virtual audio playback stream");
        }
    }
    if (stream->param.dir & dir & PJMEDIA_DIR_CAPTURE) {
        if (const int32_t issue = stream->capture_driver->stop()) {
            PJ_LOG(4, SENDER, "[cap ] Error stopping virtual audio capture stream:%d", issue);
            status = DRIVER_REFUSED;
        } else {
            PJ_LOG(4, SENDER, "[cap ] Stopped virtual audio capture stream");
        }
    }
    return status;
}

pj_status_t start_directions(virtual_audio_stream* stream, int dir)
{
    // Unlike stopping, this ends at the first refusal. The speaker may be running by then when the
    // microphone fails, and the caller has to deal with that.
    if (stream->param.dir & dir & PJMEDIA_DIR_RENDER) {
        if (const int32_t issue = stream->playback_driver->start()) {
            PJ_LOG(4, SENDER, "[pb] Error starting virtual audio playback stream:%d", issue);
            return DRIVER_REFUSED;
        }
        PJ_LOG(4, SENDER, "[pb] Started virtual audio playback stream");
    }
    if (stream->param.dir & dir & PJMEDIA_DIR_CAPTURE) {
        if (const int32_t issue = stream->capture_driver->start()) {
            PJ_LOG(4, SENDER, "[cap ] Error starting virtual audio capture stream:%d", issue);
            return DRIVER_REFUSED;
        }
        PJ_LOG(4, SENDER, "[cap ] Started virtual audio capture stream");
    }
    return PJ_SUCCESS;
}

pj_status_t stop(pjmedia_aud_stream* stream)
{
    if (!stream)
        return pj_invalid_arg();
    // Cleared whatever the drivers answer, so destroy() does not stop them a second time.
    from(stream)->is_running = false;
    return stop_directions(from(stream), PJMEDIA_DIR_BOTH);
}

pj_status_t start(pjmedia_aud_stream* stream)
{
    if (!stream)
        return pj_invalid_arg();
    from(stream)->is_running = true;
    const pj_status_t status = start_directions(from(stream), PJMEDIA_DIR_BOTH);
    // Stops the direction that did start as well. The caller gets the reason why starting failed,
    // not the result of stopping.
    if (status)
        stop(stream);
    return status;
}

pj_status_t restart(pjmedia_aud_stream* stream, pjmedia_dir dir)
{
    if (!stream || !from(stream)->is_running)
        return pj_invalid_arg();
    // A refusal to stop is only logged, and starting is tried anyway. If that fails, is_running
    // stays set, since the other direction may still be going.
    stop_directions(from(stream), dir);
    return start_directions(from(stream), dir);
}

pj_status_t destroy(pjmedia_aud_stream* stream)
{
    if (!stream)
        return pj_invalid_arg();
    if (from(stream)->is_running)
        stop(stream);  // others may hold the drivers too
    // The stream lies in this pool, so the pointer is saved before the stream is destroyed.
    // Releasing the pool alone would not run the destructor, and the references to the drivers
    // would never be given up.
    pj_pool_t* pool = from(stream)->pool;
    std::destroy_at(from(stream));
    pj_pool_release(pool);
    return PJ_SUCCESS;
}

constexpr pjmedia_aud_stream_op STREAM_OPERATIONS = {.get_param = get_param,
                                                     .get_cap = get_cap,
                                                     .set_cap = set_cap,
                                                     .start = start,
                                                     .stop = stop,
                                                     .restart = restart,
                                                     .destroy = destroy};

// ---- the driver ----

pj_status_t refresh(pjmedia_aud_dev_factory*)
{
    // The one device is fixed, so there is nothing to look for.
    PJ_LOG(4, SENDER, "virtual_audio_factory_refresh()");
    PJ_LOG(4, SENDER, "Added sound device %s", DEVICE_NAME);
    return PJ_SUCCESS;
}

pj_status_t init(pjmedia_aud_dev_factory* factory)
{
    refresh(factory);
    PJ_LOG(4, SENDER, "Virtual audio factory initialized");
    return PJ_SUCCESS;
}

pj_status_t destroy_factory(pjmedia_aud_dev_factory* factory)
{
    PJ_LOG(4, SENDER, "virtual_audio_factory_destroy()");
    // The factory itself lies in this pool and must not be touched afterwards.
    pj_pool_release(static_cast<virtual_audio_factory*>(factory)->pool);
    return PJ_SUCCESS;
}

uint32_t get_dev_count(pjmedia_aud_dev_factory*)
{
    return 1;
}

pj_status_t get_dev_info(pjmedia_aud_dev_factory* factory, uint32_t index, pjmedia_aud_dev_info* out)
{
    // With one device only index 0 passes; a negative number turned unsigned is too large as well.
    if (index >= get_dev_count(factory))
        return pj_invalid_arg();
    *out = {};
    strcpy(out->name, DEVICE_NAME);
    strcpy(out->driver, "virtual");
    out->input_count = out->output_count = 1;
    out->caps = PJMEDIA_AUD_DEV_CAP_OUTPUT_VOLUME;
    return PJ_SUCCESS;
}

pj_status_t default_param(pjmedia_aud_dev_factory* factory, uint32_t index, pjmedia_aud_param* out)
{
    if (index >= get_dev_count(factory))
        return pj_invalid_arg();
    *out = {};
    out->dir = PJMEDIA_DIR_BOTH;
    out->rec_id = out->play_id = static_cast<int32_t>(index);
    out->clock_rate = DEFAULT_CLOCK_RATE;
    out->channel_count = 1;
    // 8000 * 20 / 1000 = 160 samples. With one channel this is both the total and the count for
    // each channel.
    out->samples_per_frame = DEFAULT_CLOCK_RATE * DEFAULT_FRAME_MSEC / 1000;
    out->bits_per_sample = 16;
    out->flags = PJMEDIA_AUD_DEV_CAP_OUTPUT_VOLUME;
    PJ_LOG(4, SENDER, "virtual_audio_factory_default_param clock = %u flags = %u spf = %u", out->clock_rate, out->flags,
           out->samples_per_frame);
    return PJ_SUCCESS;
}

pj_status_t create_stream(pjmedia_aud_dev_factory* factory, const pjmedia_aud_param* param, pjmedia_aud_rec_cb rec_cb,
                          pjmedia_aud_play_cb play_cb, void* user_data, pjmedia_aud_stream** out)
{
    // The count is a divisor below.
    if (param->channel_count == 0)
        return pj_invalid_arg();
    // A pool for each stream lets destroy() free all of it at once, whatever becomes of the
    // factory's other streams.
    pj_pool_t* pool =
        pj_pool_create(static_cast<virtual_audio_factory*>(factory)->pool->factory, "virtual-audio-dev", 1024, 1024);
    auto* stream = pool ? pj_pool_new<virtual_audio_stream>(pool) : nullptr;
    if (!stream) {
        // Copes with a null pool, so it serves both failures: no pool, and no room in it.
        pj_pool_safe_release(&pool);
        return pj_invalid_arg(PJ_ENOMEM);
    }
    stream->op = &STREAM_OPERATIONS;
    stream->pool = pool;
    stream->param = *param;
    // The framework counts the samples of all channels together: 320 in stereo become 160 for
    // each.
    stream->format = {.channel_count = param->channel_count,
                      .bits_per_sample = param->bits_per_sample,
                      .clock_rate = param->clock_rate,
                      .samples_per_frame = param->samples_per_frame / param->channel_count};
    stream->rec_cb = rec_cb;
    stream->play_cb = play_cb;
    stream->user_data = user_data;

    // Comes after all fields are set, because the callbacks given to the drivers use them. On
    // failure destroy() only lets go of the drivers, as is_running is still false, and *out is not
    // written.
    if (const pj_status_t status = init_drivers(stream)) {
        destroy(stream);
        PJ_LOG(1, SENDER, "Error creating devices : %d", status);
        return PJMEDIA_EAUD_SYSERR;
    }
    *out = stream;
    return PJ_SUCCESS;
}

constexpr pjmedia_aud_dev_factory_op FACTORY_OPERATIONS = {.init = init,
                                                           .destroy = destroy_factory,
                                                           .get_dev_count = get_dev_count,
                                                           .get_dev_info = get_dev_info,
                                                           .default_param = default_param,
                                                           .create_stream = create_stream,
                                                           .refresh = refresh};

}  // namespace

pjmedia_aud_dev_factory* virtual_audio_factory_create(pj_pool_factory* pool_factory)
{
    pj_pool_t* pool = pj_pool_create(pool_factory, "virtual audio base", 744, 256);
    auto* factory = pool ? pj_pool_new<virtual_audio_factory>(pool) : nullptr;
    if (!factory) {
        pj_pool_safe_release(&pool);
        return nullptr;
    }
    factory->op = &FACTORY_OPERATIONS;
    // create_stream() finds the pool factory through this pool, and destroy_factory() releases it.
    factory->pool = pool;
    return factory;
}
