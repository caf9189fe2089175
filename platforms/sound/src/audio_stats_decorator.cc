/// Counts what the audio driver inside it does.

#include <utility>

#include "audio_drivers.h"

namespace {

// Wraps an audio driver and reports the begin and the result of each start, stop and switch to the
// shared statistics, handing results on unchanged. Initialising, state and effect queries pass
// through uncounted, except that the speaker's source is wrapped to note each request for sound.
// It has no lock of its own, so the order of begin and done relies on one thread at a time using
// it. A failed driver counts as active, since it was started and not stopped.
bool is_active(audio_driver_state state)
{
    return state == kAudioDriverRunning || state == kAudioDriverFailed;
}

class audio_driver_stats_decorator : public audio_driver {
public:
    audio_driver_stats_decorator(std::shared_ptr<audio_driver> inner, std::shared_ptr<mic_speaker_stats> stats)
        : inner_(std::move(inner)), stats_(std::move(stats))
    {
    }

    int32_t init_capture(const std::string& id, const audio_format& format, audio_frame_callback sink) override
    {
        return inner_->init_capture(id, format, std::move(sink));
    }

    int32_t init_render(const std::string& id, const audio_format& format, audio_frame_callback source) override
    {
        // The wrapper holds the statistics and the source themselves, not this object, so it stays
        // valid for as long as the inner driver keeps it.
        return inner_->init_render(id, format,
                                   [stats = stats_, source = std::move(source)](void* frame, const audio_format& its) {
                                       // Noted before the source runs, so the time the source
                                       // takes to fill the frame isn't part of the wait for first
                                       // output.
                                       stats->on_output();
                                       return source(frame, its);
                                   });
    }

    int32_t start_capture() override
    {
        stats_->on_mic_start_begin();
        // Nothing but the inner call stands between begin and done, so the time measured is the
        // driver's own.
        const int32_t result = inner_->start_capture();
        stats_->on_mic_start_done(result);
        return result;
    }

    int32_t stop_capture() override
    {
        stats_->on_mic_stop_begin();
        const int32_t result = inner_->stop_capture();
        stats_->on_mic_stop_done(result);
        return result;
    }

    int32_t start_render() override
    {
        stats_->on_speaker_start_begin();
        const int32_t result = inner_->start_render();
        stats_->on_speaker_start_done(result);
        return result;
    }

    int32_t stop_render() override
    {
        stats_->on_speaker_stop_begin();
        const int32_t result = inner_->stop_render();
        stats_->on_speaker_stop_done(result);
        return result;
    }

    int32_t select_devices(const std::string& capture_id, const std::string& render_id) override
    {
        stats_->on_switch_begin();
        const int32_t result = inner_->select_devices(capture_id, render_id);
        // Asked after the switch, and one active direction is enough: with a running speaker and
        // an idle microphone this is true, with both only initialised it is false.
        stats_->on_switch_done(result, is_active(inner_->get_render_state()) || is_active(inner_->get_capture_state()));
        return result;
    }

    bool has_builtin_effect(audio_effect effect) override { return inner_->has_builtin_effect(effect); }
    audio_driver_state get_capture_state() override { return inner_->get_capture_state(); }
    audio_driver_state get_render_state() override { return inner_->get_render_state(); }

private:
    const std::shared_ptr<audio_driver> inner_;
    const std::shared_ptr<mic_speaker_stats> stats_;
};

}  // namespace

std::shared_ptr<audio_driver> audio_driver_stats_decorator_create(std::shared_ptr<audio_driver> inner,
                                                                  std::shared_ptr<mic_speaker_stats> stats)
{
    return std::make_shared<audio_driver_stats_decorator>(std::move(inner), std::move(stats));
}
