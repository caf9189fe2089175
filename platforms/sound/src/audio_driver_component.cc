/// The microphone or the speaker of an audio driver.

#include "audio_driver_component.h"

#include <utility>

#include <pj/log.h>

using namespace std::chrono_literals;

// Keeps what a microphone or speaker needs to run (id, format, callback) and makes a new audio_run
// for each start. The state isn't stored but follows from two members: without a callback it is
// uninitialised, without a run initialised, and otherwise the run tells whether it has failed.
// init_driver() has to come first, since start() and stop() refuse to work without a callback.
static constexpr char SENDER[] = "audio_driver_component";
static constexpr auto LONGEST_STOP = 2000ms;

audio_driver_component::audio_driver_component(std::shared_ptr<sound_system> system, device_type type)
    : system_(std::move(system)), type_(type)
{
}

void audio_driver_component::init_driver(const std::string& id, const audio_format& format,
                                         audio_frame_callback callback)
{
    const std::lock_guard lock(mutex_);
    end_run();
    // end_run() may just have put sound here, which must not be played or delivered in the new
    // format.
    leftover_.clear();
    id_ = id;
    format_ = format;
    callback_ = std::move(callback);
}

int32_t audio_driver_component::start()
{
    const std::lock_guard lock(mutex_);
    // A failed run doesn't count as running, so start() is also the way to recover from a failure.
    if (!callback_ || state() == kAudioDriverRunning) {
        PJ_LOG(3, SENDER, "audio_driver_component::start(): called on invalid driver's state");
        return callback_ ? device_issue_for_device(DEVICE_AUDIO_OTHER, type_) : DEVICE_ISSUE_NONE_OF_A_DEVICE;
    }
    return start_run();
}

int32_t audio_driver_component::start_run()
{
    end_run();
    const auto run =
        type_ == DEVICE_AUDIO_CAPTURE ? make_capture_run(format_, callback_) : make_render_run(format_, callback_);
    // Hands over the leftover and empties the member, so that no second run gets the same sound.
    device_error error = run->open(*system_, id_, std::exchange(leftover_, {}));
    log_device_error(error, SENDER, "Failed to Activate Audio Interface");
    if (!error) {
        error = run->start();
        // After a timeout the run's thread may still be busy; end() tells it to stop. run_ stays
        // empty, so the state is initialised, not failed.
        if (error)
            run->end();
        else
            run_ = run;
    }
    if (!error)
        PJ_LOG(4, SENDER, "audio_driver_component::start(): success");
    return device_failure_to_issue(error.cause, type_);
}

void audio_driver_component::end_run()
{
    if (!run_)
        return;
    run_->end();
    // Only after end(): from then on the run stores no more leftover, so this takes the final one.
    leftover_ = run_->take_leftover();
    run_ = nullptr;
}

int32_t audio_driver_component::stop()
{
    const std::lock_guard lock(mutex_);
    if (!callback_) {
        PJ_LOG(3, SENDER, "audio_driver_component::stop(): called on invalid driver's state");
        return DEVICE_ISSUE_NONE_OF_A_DEVICE;
    }
    // end_run() drops run_, but the wait below still needs the run.
    const std::shared_ptr<audio_run> run = run_;
    end_run();
    if (run && !run->wait_until_closed(LONGEST_STOP)) {
        PJ_LOG(3, SENDER, "audio_driver_component::stop(): failed to close loop thread");
        return device_issue_for_device(DEVICE_AUDIO_OTHER, type_);
    }
    PJ_LOG(4, SENDER, "audio_driver_component::stop(): success");
    return DEVICE_OKAY;
}

int32_t audio_driver_component::select_device(const std::string& id)
{
    const std::lock_guard lock(mutex_);
    if (!callback_ || id == id_)
        return DEVICE_OKAY;
    id_ = id;
    // True for a failed run too, so choosing another device revives it.
    const bool was_active = run_ != nullptr;
    end_run();
    leftover_.clear();
    return was_active ? start_run() : DEVICE_OKAY;
}

audio_driver_state audio_driver_component::get_state()
{
    const std::lock_guard lock(mutex_);
    return state();
}

audio_driver_state audio_driver_component::state() const
{
    if (!callback_)
        return kAudioDriverUninitialized;
    if (!run_)
        return kAudioDriverInitialized;
    return run_->has_failed() ? kAudioDriverFailed : kAudioDriverRunning;
}
