#pragma once

/// One run of a microphone or speaker, from its start to its end. The driver and the run's own thread share it.

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include <ko/sound_system.h>
#include <pj/sync.h>

class audio_run : public std::enable_shared_from_this<audio_run> {
public:
    audio_run(const audio_format& format, audio_frame_callback callback);
    virtual ~audio_run() = default;
    audio_run(const audio_run&) = delete;
    audio_run& operator=(const audio_run&) = delete;

    /// Opens the device. `leftover` is what the run before it could not deliver.
    virtual device_error open(sound_system& system, const std::string& id, const std::vector<uint8_t>& leftover) = 0;
    /// Waits until sound flows, or until it is clear that it doesn't.
    device_error start();
    /// When it returns, no callback runs any more. The device closes a moment later.
    void end();
    /// False when the device didn't close in time.
    bool wait_until_closed(std::chrono::milliseconds longest);

    /// It ended without being asked to.
    bool has_failed();
    /// What a run that failed could not deliver.
    std::vector<uint8_t> take_leftover();

protected:
    /// For the device's system.
    sound_system::event_callback event_callback();

    /// Moves what there is room or sound for.
    virtual device_error serve() = 0;
    virtual device_error start_client() = 0;
    /// Closes the device. Returns the sound that is still here.
    virtual std::vector<uint8_t> close() = 0;

    /// Calls the sink or source; `result` is what it returned. An error when the run is over.
    device_error call(void* frame, int32_t* result);

    const audio_format format_;

private:
    enum class event { STOP, AUDIO, NONE };

    void run();
    device_error runloop();
    event wait_for_event(std::chrono::milliseconds longest);

    std::mutex callback_mutex_;  ///< held while it runs
    audio_frame_callback callback_ PJ_GUARDED_BY(callback_mutex_);

    std::mutex mutex_;
    std::condition_variable changed_;
    bool has_audio_event_ PJ_GUARDED_BY(mutex_) = false;
    bool is_started_ PJ_GUARDED_BY(mutex_) = false;
    bool is_stopped_ PJ_GUARDED_BY(mutex_) = false;  ///< it was asked to end
    bool is_closed_ PJ_GUARDED_BY(mutex_) = false;
    device_error result_ PJ_GUARDED_BY(mutex_);  ///< why it ended by itself
    std::vector<uint8_t> leftover_ PJ_GUARDED_BY(mutex_);
};

std::shared_ptr<audio_run> make_capture_run(const audio_format& format, audio_frame_callback sink);
std::shared_ptr<audio_run> make_render_run(const audio_format& format, audio_frame_callback source);
