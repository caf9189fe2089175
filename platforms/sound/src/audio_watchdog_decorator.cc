/// Hides failures of the audio driver inside it, and ends them where it can.

#include <utility>

#include "audio_drivers.h"
#include "watched_direction.h"

namespace {

// Puts a watched_direction between the caller and each half of the inner driver. Starts and stops
// go to the direction, which has the inner driver's matching methods as member pointers, and the
// caller is told that all is well whatever happened. One mutex covers both directions, so
// operations on microphone and speaker come one after another. Only the two init methods hand back
// the inner driver's own result.
class audio_driver_watchdog_decorator : public audio_driver {
public:
    audio_driver_watchdog_decorator(const std::shared_ptr<device_manager_base>& manager,
                                    const std::shared_ptr<audio_driver>& inner,
                                    const std::shared_ptr<mic_speaker_stats>& stats)
        : inner_(inner),
          capture_(DEVICE_AUDIO_CAPTURE,
                   {&audio_driver::start_capture, &audio_driver::stop_capture, &audio_driver::get_capture_state}, inner,
                   manager, stats),
          render_(DEVICE_AUDIO_PLAYBACK,
                  {&audio_driver::start_render, &audio_driver::stop_render, &audio_driver::get_render_state}, inner,
                  manager, stats)
    {
    }

    int32_t init_capture(const std::string& id, const audio_format& format, audio_frame_callback sink) override
    {
        const std::lock_guard lock(mutex_);
        // The direction is initialised first, as its init() returns the callback that the inner
        // driver gets in place of the sink. It also receives the id and format.
        return inner_->init_capture(id, format, capture_.init(id, format, std::move(sink)));
    }

    int32_t init_render(const std::string& id, const audio_format& format, audio_frame_callback source) override
    {
        const std::lock_guard lock(mutex_);
        return inner_->init_render(id, format, render_.init(id, format, std::move(source)));
    }

    int32_t start_capture() override { return run(&watched_direction::start, capture_); }
    int32_t stop_capture() override { return run(&watched_direction::stop, capture_); }
    int32_t start_render() override { return run(&watched_direction::start, render_); }
    int32_t stop_render() override { return run(&watched_direction::stop, render_); }

    int32_t select_devices(const std::string& capture_id, const std::string& render_id) override
    {
        const std::lock_guard lock(mutex_);
        // Both directions stop watching before the inner driver changes devices, and go on only
        // once the result is known.
        capture_.end_watching();
        render_.end_watching();
        const int32_t result = inner_->select_devices(capture_id, render_id);
        // The inner driver gives one result for both devices, so each direction gets the same one
        // with its own id. The caller doesn't see it.
        render_.go_on(render_id, result);
        capture_.go_on(capture_id, result);
        return DEVICE_OKAY;
    }

    bool has_builtin_effect(audio_effect effect) override { return inner_->has_builtin_effect(effect); }
    // States come straight from the inner driver and without the mutex, so a failure shows here
    // even though the operations report success.
    audio_driver_state get_capture_state() override { return inner_->get_capture_state(); }
    audio_driver_state get_render_state() override { return inner_->get_render_state(); }

private:
    int32_t run(void (watched_direction::*operation)(), watched_direction& direction)
    {
        // Held for the whole operation: a microphone that is slow to start also delays a stop of
        // the speaker.
        const std::lock_guard lock(mutex_);
        (direction.*operation)();
        return DEVICE_OKAY;
    }

    const std::shared_ptr<audio_driver> inner_;
    std::mutex mutex_;  ///< guards the next two
    watched_direction capture_;
    watched_direction render_;
};

}  // namespace

std::shared_ptr<audio_driver> audio_driver_watchdog_decorator_create(std::shared_ptr<device_manager_base> manager,
                                                                     std::shared_ptr<audio_driver> inner,
                                                                     std::shared_ptr<mic_speaker_stats> stats)
{
    // Not moved, because the constructor passes the same pointers on to both directions.
    return std::make_shared<audio_driver_watchdog_decorator>(manager, inner, stats);
}
