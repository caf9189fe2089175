/// One run of a microphone or speaker, from its start to its end.

#include "audio_run.h"

#include <cerrno>
#include <utility>

#include <ko/thread.h>
#include <pj/log.h>
#include <pj/thread.h>
#include <pj/time_limit.h>

using namespace std::chrono_literals;

// Runs one microphone or speaker on a detached thread: it starts the client, then waits for events
// from the sound system and serves each one until it is stopped, an error occurs or the device
// falls silent. The owner calls open(), start() and end() in that order. mutex_ guards the flags
// through which the two threads talk, and changed_ announces them; a separate mutex covers the
// callback, so a slow one doesn't block the flags.
static constexpr char SENDER[] = "audio_driver_component";
static constexpr auto LONGEST_START = 3000ms;
/// A device that has nothing to say for so long has failed. Some, such as Bluetooth headsets, take longer to begin.
static constexpr auto LONGEST_SILENCE = 500ms;

audio_run::audio_run(const audio_format& format, audio_frame_callback callback)
    : format_(format), callback_(std::move(callback))
{
}

// ---- for the driver ----

device_error audio_run::start()
{
    // The thread owns a reference, so the run outlives an owner that lets go of it early. Without
    // a thread nobody else would close the device.
    if (!ko_thread_start_detached([self = shared_from_this()] { self->run(); })) {
        close();
        return device_error_from_os(EAGAIN);
    }

    std::unique_lock lock(mutex_);
    const bool is_decided = pj_wait(changed_, lock, pj_time_limit(LONGEST_START),
                                    [this]() PJ_UNDER(mutex_) { return is_started_ || is_closed_; });
    // If the client failed to start, the wait ends through is_closed_ and result_ says why; after
    // a good start result_ is empty.
    return is_decided ? result_ : DEVICE_TIMED_OUT;
}

void audio_run::end()
{
    {
        const std::lock_guard lock(mutex_);
        is_stopped_ = true;
    }
    changed_.notify_all();
    // Waits for a callback that is just running, then removes it so that call() finds none.
    // Calling end() from inside the callback would therefore deadlock.
    const std::lock_guard lock(callback_mutex_);
    callback_ = {};
}

bool audio_run::wait_until_closed(std::chrono::milliseconds longest)
{
    std::unique_lock lock(mutex_);
    return pj_wait(changed_, lock, pj_time_limit(longest), [this]() PJ_UNDER(mutex_) { return is_closed_; });
}

bool audio_run::has_failed()
{
    const std::lock_guard lock(mutex_);
    return static_cast<bool>(result_);
}

std::vector<uint8_t> audio_run::take_leftover()
{
    const std::lock_guard lock(mutex_);
    return std::exchange(leftover_, {});
}

// ---- for the device ----

sound_system::event_callback audio_run::event_callback()
{
    return [weak = weak_from_this()] {
        const std::shared_ptr<audio_run> self = weak.lock();
        if (!self)
            return;
        {
            const std::lock_guard lock(self->mutex_);
            // A flag, not a count: several events before the thread wakes become one, so serve()
            // has to move all there is.
            self->has_audio_event_ = true;
        }
        self->changed_.notify_all();
    };
}

device_error audio_run::call(void* frame, int32_t* result)
{
    const std::lock_guard lock(callback_mutex_);
    if (!callback_)
        return {device_failure::OTHER, 0, "Nobody takes or gives sound"};
    *result = callback_(frame, format_);
    return {};
}

// ---- the thread ----

void audio_run::run()
{
    ko_thread_register_if_needed("sound_driver");
    pj_thread_set_prio(pj_thread_this(), pj_thread_get_prio_max());

    const device_error error = runloop();
    std::vector<uint8_t> leftover = close();
    bool is_stopped = false;
    {
        const std::lock_guard lock(mutex_);
        // Set only after close(), so whoever waits for it knows that the device is closed.
        is_closed_ = true;
        is_stopped = is_stopped_;
        // A run that was asked to end has not failed: its error and leftover are dropped, and
        // has_failed() stays false.
        if (!is_stopped) {
            result_ = error;
            leftover_ = std::move(leftover);
        }
    }
    changed_.notify_all();
    if (!is_stopped)
        log_device_error(error, SENDER, "Error in thread loop");
}

device_error audio_run::runloop()
{
    if (const device_error error = start_client())
        return error;
    {
        const std::lock_guard lock(mutex_);
        is_started_ = true;
    }
    changed_.notify_all();

    // The first event may take 3,000 ms, each later one 500 ms, counted anew from the end of the
    // last serve().
    for (auto longest = LONGEST_START;; longest = LONGEST_SILENCE) {
        switch (wait_for_event(longest)) {
            case event::STOP:
                return {};
            case event::NONE:
                return DEVICE_TIMED_OUT;
            case event::AUDIO:
                if (const device_error error = serve())
                    return error;
        }
    }
}

audio_run::event audio_run::wait_for_event(std::chrono::milliseconds longest)
{
    std::unique_lock lock(mutex_);
    if (!pj_wait(changed_, lock, pj_time_limit(longest),
                 [this]() PJ_UNDER(mutex_) { return is_stopped_ || has_audio_event_; }))
        return event::NONE;
    // Cleared before serving, so an event that arrives during serve() ends the next wait at once.
    // A stop wins over a waiting event.
    has_audio_event_ = false;
    return is_stopped_ ? event::STOP : event::AUDIO;
}
