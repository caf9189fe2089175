/// Audio devices that exist in memory only.

#include "testing/simulated_devices/audio_devices.h"

#include <chrono>
#include <cmath>
#include <numbers>
#include <thread>
#include <utility>

#include <pj/string.h>
#include <pjmedia/dev_cap_value.h>

/// A stream's two directions run on threads of their own, like those of real devices.
struct simulated_audio_stream : pjmedia_aud_stream {
    simulated_audio* driver = nullptr;
    pjmedia_aud_param param;
    pjmedia_aud_rec_cb rec_cb = nullptr;
    pjmedia_aud_play_cb play_cb = nullptr;
    void* user_data = nullptr;

    struct direction {
        // stop() takes it as well, so that no callback of this direction is under way once the
        // stream is stopped. For the same reason a callback must not stop its own direction: it
        // would wait for itself.
        std::mutex mutex;  ///< held during the callback
        bool is_running = false;
        std::vector<int16_t> samples;
        // Counts samples per channel. Stopping doesn't reset it, so a restarted stream goes on
        // where it was.
        uint64_t timestamp = 0;
        std::thread clock;  ///< when the driver has one
    };
    direction playback;
    direction recording;

    /// The next frame, still silent.
    pjmedia_frame next_frame(direction* way) const
    {
        // Wipes what the last callback left. The frame only borrows this memory, so it is good
        // until the next call for the same direction.
        way->samples.assign(param.samples_per_frame, 0);
        pjmedia_frame frame;
        frame.type = PJMEDIA_FRAME_AUDIO;
        frame.buf = way->samples.data();
        frame.size = frame.capacity = way->samples.size() * sizeof(int16_t);
        frame.timestamp.u64 = way->timestamp;
        // samples_per_frame counts all channels together: 640 samples in stereo move the time on
        // by 320.
        way->timestamp += param.samples_per_frame / param.channel_count;
        return frame;
    }

    /// Both return false when the stream stands still.
    bool play()
    {
        const std::lock_guard lock(playback.mutex);
        if (!playback.is_running)
            return false;
        pjmedia_frame frame = next_frame(&playback);
        play_cb(user_data, &frame);
        // Taken after the callback, which may therefore call take_played(). The samples are read
        // from the stream's own buffer, where the callback wrote them through frame.buf. Several
        // streams aren't mixed; their frames follow one another.
        const std::lock_guard driver_lock(driver->mutex_);
        driver->played_.insert(driver->played_.end(), playback.samples.begin(), playback.samples.end());
        return true;
    }

    bool capture()
    {
        const std::lock_guard lock(recording.mutex);
        if (!recording.is_running)
            return false;
        pjmedia_frame frame = next_frame(&recording);
        // Writes into the buffer that the frame already points to. Without a microphone the zeros
        // from next_frame() go out.
        if (driver->microphone)
            driver->microphone(recording.samples, param.clock_rate);
        rec_cb(user_data, &frame);
        return true;
    }

    void start(direction* way, bool (simulated_audio_stream::*tick)())
    {
        // A second start changes nothing, so a direction never gets two clocks. While is_running
        // is false, way->clock is empty, since stop() moves it out under the same lock; assigning
        // to a thread that is still joinable would end the program.
        const std::lock_guard lock(way->mutex);
        if (way->is_running)
            return;
        way->is_running = true;
        if (driver->has_a_clock)
            way->clock = std::thread([this, tick] { run_clock(tick); });
    }

    void run_clock(bool (simulated_audio_stream::*tick)())
    {
        // The time that one frame lasts: 320 samples of one channel at 16000 Hz give 320 *
        // 1'000'000'000 / 1 / 16000 = 20'000'000 ns, or 20 ms. The product needs 64 bits.
        const std::chrono::nanoseconds interval(uint64_t{param.samples_per_frame} * 1'000'000'000 /
                                                param.channel_count / param.clock_rate);
        auto next = std::chrono::steady_clock::now();
        do {
            // Waits for a point in time rather than for a duration, so that a slow callback
            // shortens the next wait and the delays don't add up. The first frame comes after one
            // interval. The loop ends at the first tick that finds the direction stopped.
            std::this_thread::sleep_until(next += interval);
        } while ((this->*tick)());
    }

    void stop(direction* way)
    {
        // The thread is moved out under the lock but joined without it: its tick needs the same
        // mutex to see that it should end, and would wait forever. Joining can take up to an
        // interval, as the clock may be asleep. A second stop finds no thread and returns.
        std::thread clock;
        {
            const std::lock_guard lock(way->mutex);
            way->is_running = false;
            clock.swap(way->clock);
        }
        if (clock.joinable())
            clock.join();
    }

    // ---- operations ----

    static simulated_audio_stream* from(pjmedia_aud_stream* stream)
    {
        return static_cast<simulated_audio_stream*>(stream);
    }

    static pj_status_t get_cap(pjmedia_aud_stream* stream, pjmedia_aud_dev_cap cap, void* value)
    {
        // What the caller must pass depends on the capability: a plain uint32_t for a setting, a
        // pjmedia_vid_dev_cap_value for something from stats. If both maps have it, the setting
        // wins.
        const simulated_audio& audio = *from(stream)->driver;
        if (const auto setting = audio.settings.find(cap); setting != audio.settings.end()) {
            *static_cast<uint32_t*>(value) = setting->second;
            return PJ_SUCCESS;
        }
        const auto told = audio.stats.find(cap);
        if (told == audio.stats.end())
            return PJMEDIA_EAUD_INVCAP;
        auto* record = static_cast<pjmedia_vid_dev_cap_value*>(value);
        // stats holds doubles only; the permission is told as a yes or no, so that whatever isn't
        // 0 becomes 1.
        if (cap == PJMEDIA_AUD_DEV_CAP_PERMISSION) {
            record->kind = PJMEDIA_CAP_VALUE_BOOL;
            record->value.as_int = told->second != 0;
        } else {
            record->kind = PJMEDIA_CAP_VALUE_DOUBLE;
            record->value.as_double = told->second;
        }
        return PJ_SUCCESS;
    }

    static pj_status_t set_cap(pjmedia_aud_stream* stream, pjmedia_aud_dev_cap cap, const void* value)
    {
        // Changes what is there but adds nothing: a setting that the test didn't list is refused.
        // The values belong to the driver, so its other streams see the change too.
        const auto setting = from(stream)->driver->settings.find(cap);
        if (setting == from(stream)->driver->settings.end())
            return PJMEDIA_EAUD_INVCAP;
        setting->second = *static_cast<const uint32_t*>(value);
        return PJ_SUCCESS;
    }

    pj_status_t start(int dir)
    {
        // Starts a direction only if it is asked for and the stream was opened with it. A stream
        // for capturing that is started with PJMEDIA_DIR_BOTH leaves play_cb alone, which may be
        // null then.
        if (param.dir & dir & PJMEDIA_DIR_RENDER)
            start(&playback, &simulated_audio_stream::play);
        if (param.dir & dir & PJMEDIA_DIR_CAPTURE)
            start(&recording, &simulated_audio_stream::capture);
        return PJ_SUCCESS;
    }

    pj_status_t stop(int dir)
    {
        // Needs no look at param.dir, because stopping a direction that never ran does nothing.
        if (dir & PJMEDIA_DIR_RENDER)
            stop(&playback);
        if (dir & PJMEDIA_DIR_CAPTURE)
            stop(&recording);
        return PJ_SUCCESS;
    }

    static pj_status_t restart(pjmedia_aud_stream* stream, pjmedia_dir dir)
    {
        from(stream)->stop(dir);
        return from(stream)->start(dir);
    }

    static pj_status_t destroy(pjmedia_aud_stream* stream)
    {
        // Before the driver's mutex is taken: a clock that is just playing needs that mutex to
        // finish, and stop() waits for the clock.
        from(stream)->stop(PJMEDIA_DIR_BOTH);
        // Fetched now, because erasing below may free the stream. If play() or capture() of the
        // driver is going through its copy of the list, the stream lives until that is done, and
        // merely stands still.
        simulated_audio* audio = from(stream)->driver;
        audio->open_streams--;
        const std::lock_guard lock(audio->mutex_);
        std::erase_if(audio->streams_, [stream](const auto& each) { return each.get() == stream; });
        return PJ_SUCCESS;
    }

    static constexpr pjmedia_aud_stream_op OPERATIONS = {
        .get_param =
            [](pjmedia_aud_stream* stream, pjmedia_aud_param* out) {
                *out = from(stream)->param;
                return PJ_SUCCESS;
            },
        .get_cap = get_cap,
        .set_cap = set_cap,
        .start = [](pjmedia_aud_stream* stream) { return from(stream)->start(PJMEDIA_DIR_BOTH); },
        .stop = [](pjmedia_aud_stream* stream) { return from(stream)->stop(PJMEDIA_DIR_BOTH); },
        .restart = restart,
        .destroy = destroy,
    };

    static pj_status_t create(pjmedia_aud_dev_factory* factory, const pjmedia_aud_param* param,
                              pjmedia_aud_rec_cb rec_cb, pjmedia_aud_play_cb play_cb, void* user_data,
                              pjmedia_aud_stream** out)
    {
        auto* audio = static_cast<simulated_audio*>(factory);
        // Noted before the status is looked at, so that a test can also see what was asked for
        // when opening fails.
        audio->last_param = *param;
        if (audio->stream_status)
            return audio->stream_status;

        // The driver's list owns the stream, and the caller gets a bare pointer that is good until
        // destroy(). It stands still until it is started.
        const auto stream = std::make_shared<simulated_audio_stream>();
        stream->op = &OPERATIONS;
        stream->driver = audio;
        stream->param = *param;
        stream->rec_cb = rec_cb;
        stream->play_cb = play_cb;
        stream->user_data = user_data;
        audio->open_streams++;
        const std::lock_guard lock(audio->mutex_);
        audio->streams_.push_back(stream);
        *out = stream.get();
        return PJ_SUCCESS;
    }
};

namespace {

simulated_audio* driver_of(pjmedia_aud_dev_factory* factory)
{
    return static_cast<simulated_audio*>(factory);
}

pj_status_t get_info(pjmedia_aud_dev_factory* factory, uint32_t index, pjmedia_aud_dev_info* out)
{
    const simulated_audio& audio = *driver_of(factory);
    // The index must be below what get_dev_count tells; it isn't checked here.
    const simulated_audio_device& device = audio.devices[index];
    *out = {};
    pj_strncpy_status(out->name, sizeof out->name, device.name.c_str());
    pj_strncpy_status(out->driver, sizeof out->driver, audio.name.c_str());
    out->input_count = device.input_count;
    out->output_count = device.output_count;
    // The keys are capability bits, so together they make the mask. What is in stats isn't
    // announced here.
    for (const auto& [cap, value] : audio.settings)
        out->caps |= cap;
    // The record is filled in even if the test wants a failure.
    return audio.info_status;
}

pj_status_t get_default_param(pjmedia_aud_dev_factory* factory, uint32_t index, pjmedia_aud_param* out)
{
    const simulated_audio_device& device = driver_of(factory)->devices[index];
    const auto id = static_cast<int32_t>(index);
    *out = {};
    out->dir = static_cast<pjmedia_dir>((device.input_count > 0 ? PJMEDIA_DIR_CAPTURE : 0) |
                                        (device.output_count > 0 ? PJMEDIA_DIR_RENDER : 0));
    // A direction without channels gets the invalid id, which matches the bits in dir.
    out->rec_id = device.input_count > 0 ? id : PJMEDIA_AUD_INVALID_DEV;
    out->play_id = device.output_count > 0 ? id : PJMEDIA_AUD_INVALID_DEV;
    out->clock_rate = device.clock_rate;
    out->channel_count = 1;
    // A fiftieth of a second: 16000 / 50 = 320 samples, with the single channel set above.
    out->samples_per_frame = device.clock_rate / 50;
    out->bits_per_sample = 16;
    return PJ_SUCCESS;
}

constexpr pjmedia_aud_dev_factory_op OPERATIONS = {
    .init =
        [](pjmedia_aud_dev_factory* factory) {
            driver_of(factory)->is_plugged_in = true;
            return driver_of(factory)->init_status;
        },
    .destroy =
        [](pjmedia_aud_dev_factory* factory) {
            // Frees nothing, since the driver belongs to the test, which can look at it
            // afterwards.
            driver_of(factory)->is_plugged_in = false;
            return PJ_SUCCESS;
        },
    .get_dev_count =
        [](pjmedia_aud_dev_factory* factory) { return static_cast<uint32_t>(driver_of(factory)->devices.size()); },
    .get_dev_info = get_info,
    .default_param = get_default_param,
    .create_stream = simulated_audio_stream::create,
    .refresh =
        [](pjmedia_aud_dev_factory* factory) {
            // Only the mark goes. The list of devices is read directly, so a change to it shows
            // even before the refresh.
            driver_of(factory)->devices_changed = false;
            return PJ_SUCCESS;
        },
    .need_refresh = [](pjmedia_aud_dev_factory* factory) { return driver_of(factory)->devices_changed; },
};

}  // namespace

simulated_audio::simulated_audio()
{
    op = &OPERATIONS;
}

simulated_audio::~simulated_audio() = default;

pj_status_t simulated_audio::plug_in()
{
    // The registry takes a plain function, which can't carry `this` along, so the function finds
    // the driver here. It hands out whichever was plugged in last.
    static simulated_audio* newest;
    newest = this;
    return pjmedia_aud_register_factory([](pj_pool_factory*) -> pjmedia_aud_dev_factory* { return newest; });
}

std::vector<std::shared_ptr<simulated_audio_stream>> simulated_audio::running_streams()
{
    // A copy, so that callbacks run without the mutex: play() of a stream takes it itself, and a
    // callback may open or close streams. It also contains those that stand still; they skip their
    // turn.
    const std::lock_guard lock(mutex_);
    return streams_;
}

void simulated_audio::play()
{
    for (const auto& stream : running_streams())
        stream->play();
}

void simulated_audio::capture()
{
    for (const auto& stream : running_streams())
        stream->capture();
}

std::vector<int16_t> simulated_audio::take_played()
{
    const std::lock_guard lock(mutex_);
    return std::exchange(played_, {});
}

simulated_audio::source simulated_tone(double frequency, double amplitude)
{
    // The phase lives in the function, so the wave goes on smoothly from one frame to the next. A
    // copy of the function counts on its own from there.
    return [=, phase = 0.0](std::span<int16_t> frame, uint32_t clock_rate) mutable {
        for (int16_t& sample : frame) {
            // The amplitude must stay within 32767 to fit. With 440 Hz, 8000 and a rate of 16000,
            // the phase grows by about 0.173 per sample, and the first two samples are 0 and 1375.
            sample = static_cast<int16_t>(std::lround(amplitude * std::sin(phase)));
            // Kept below a full turn, so that a long run doesn't lose precision.
            phase = std::fmod(phase + 2 * std::numbers::pi * frequency / clock_rate, 2 * std::numbers::pi);
        }
    };
}
