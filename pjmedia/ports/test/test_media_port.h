#pragma once

/// A media port for tests: it says what a source gives it, and keeps what it hears.

#include <atomic>
#include <mutex>
#include <span>
#include <vector>

#include <pj/thread.h>
#include <pjmedia/port.h>
#include <pjmedia/snd_port.h>
#include <testing/simulated_devices/audio_devices.h>

#include "waves.h"

class test_media_port : public pjmedia_port {
public:
    test_media_port(uint32_t clock_rate, uint32_t samples_per_frame)
    {
        const pj_str_t name = pj_str_of("test");
        pjmedia_port_info_init(&info, &name, pjmedia_fourcc("TEST"), clock_rate, 1, 16, samples_per_frame);
        get_frame = [](pjmedia_port* port, pjmedia_frame* frame) {
            return static_cast<test_media_port*>(port)->say(frame);
        };
        put_frame = [](pjmedia_port* port, pjmedia_frame* frame) {
            return static_cast<test_media_port*>(port)->hear(*frame);
        };
    }
    /// Whoever still uses the port now has missed its end.
    ~test_media_port() { get_frame = put_frame = nullptr; }

    simulated_audio::source voice;  ///< none: the port gives no frames

    std::vector<int16_t> heard()
    {
        const std::lock_guard guard(mutex_);
        return heard_;
    }
    /// How much of a tone is in what was heard lately.
    double hears(double frequency) { return amplitude_of(second_half(heard()), frequency, clock_rate()); }

    /// Without the beginning, when buffers and resamplers fill.
    static std::vector<int16_t> second_half(const std::vector<int16_t>& samples)
    {
        return {samples.begin() + static_cast<ptrdiff_t>(samples.size() / 2), samples.end()};
    }

private:
    uint32_t clock_rate() const { return info.fmt.aud.clock_rate; }

    pj_status_t say(pjmedia_frame* frame)
    {
        frame->type = voice ? PJMEDIA_FRAME_AUDIO : PJMEDIA_FRAME_NONE;
        if (voice)
            voice({static_cast<int16_t*>(frame->buf), frame->capacity / sizeof(int16_t)}, clock_rate());
        return PJ_SUCCESS;
    }

    pj_status_t hear(const pjmedia_frame& frame)
    {
        const auto* samples = static_cast<const int16_t*>(frame.buf);
        const std::lock_guard guard(mutex_);
        if (frame.type == PJMEDIA_FRAME_AUDIO)
            heard_.insert(heard_.end(), samples, samples + frame.size / sizeof(int16_t));
        return PJ_SUCCESS;
    }

    std::mutex mutex_;
    std::vector<int16_t> heard_;
};

/// A sound port on the default microphone and speaker, with frames of 20 ms.
inline pjmedia_snd_port_param sound_port_param(uint32_t clock_rate)
{
    pjmedia_snd_port_param param;
    pjmedia_snd_port_param_default(&param);
    param.base.dir = PJMEDIA_DIR_BOTH;
    param.base.rec_id = PJMEDIA_AUD_DEFAULT_CAPTURE_DEV;
    param.base.play_id = PJMEDIA_AUD_DEFAULT_PLAYBACK_DEV;
    param.base.clock_rate = clock_rate;
    param.base.channel_count = 1;
    param.base.samples_per_frame = clock_rate / 50;
    param.base.bits_per_sample = 16;
    return param;
}

/// A device's thread, in a hurry. Like a real one it pauses between two frames.
template <class Tick>
void run_until(const std::atomic<bool>& is_over, const Tick& tick)
{
    while (!is_over) {
        tick();
        pj_thread_sleep(1);
    }
}
