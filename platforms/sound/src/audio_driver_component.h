#pragma once

/// The microphone or the speaker of an audio driver.

#include <memory>
#include <mutex>
#include <string>

#include <pj/sync.h>

#include "audio_run.h"

/// Operations return a device_issue.
class audio_driver_component {
public:
    audio_driver_component(std::shared_ptr<sound_system> system, device_type type);
    /// No callback runs afterwards.
    ~audio_driver_component() { init_driver({}, {}, {}); }
    audio_driver_component(const audio_driver_component&) = delete;
    audio_driver_component& operator=(const audio_driver_component&) = delete;

    /// Ends what ran before.
    void init_driver(const std::string& id, const audio_format& format, audio_frame_callback callback);
    int32_t start();
    int32_t stop();
    /// What runs, or has failed, goes on with the other device. Doesn't wait until the old one is closed.
    int32_t select_device(const std::string& id);
    audio_driver_state get_state();

private:
    audio_driver_state state() const PJ_UNDER(mutex_);
    int32_t start_run() PJ_UNDER(mutex_);
    void end_run() PJ_UNDER(mutex_);

    const std::shared_ptr<sound_system> system_;
    const device_type type_;
    std::mutex mutex_;  ///< held while a device opens or closes, and never by a run
    std::string id_ PJ_GUARDED_BY(mutex_);
    audio_format format_ PJ_GUARDED_BY(mutex_);
    audio_frame_callback callback_ PJ_GUARDED_BY(mutex_);
    std::shared_ptr<audio_run> run_ PJ_GUARDED_BY(mutex_);  ///< none when it was asked to end
    std::vector<uint8_t> leftover_ PJ_GUARDED_BY(mutex_);   ///< of a run that failed, for the next one
};
