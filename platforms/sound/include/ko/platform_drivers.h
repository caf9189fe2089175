#pragma once

/// Where the media framework's audio device finds the drivers of this platform.

#include <functional>
#include <memory>

#include <ko/audio_driver.h>

/// Opens the microphone that is selected. Results are those of audio_driver.
class platform_capture_driver {
public:
    virtual ~platform_capture_driver() = default;
    virtual int32_t init(const audio_format& format, audio_frame_callback sink) = 0;
    virtual int32_t start() = 0;
    virtual int32_t stop() = 0;
    virtual bool has_builtin_effect(audio_effect effect) = 0;
    virtual audio_driver_state get_state() = 0;
};

/// The same for the speaker.
class platform_playback_driver {
public:
    virtual ~platform_playback_driver() = default;
    virtual int32_t init(const audio_format& format, audio_frame_callback source) = 0;
    virtual int32_t start() = 0;
    virtual int32_t stop() = 0;
    virtual audio_driver_state get_state() = 0;
};

using platform_capture_driver_factory = std::function<std::shared_ptr<platform_capture_driver>()>;
using platform_playback_driver_factory = std::function<std::shared_ptr<platform_playback_driver>()>;

/// Set before the first call, and never destroyed. Both factories may return the same driver.
void set_platform_capture_driver_factory(platform_capture_driver_factory factory);
void set_platform_playback_driver_factory(platform_playback_driver_factory factory);
/// None without a factory.
std::shared_ptr<platform_capture_driver> get_platform_capture_driver();
std::shared_ptr<platform_playback_driver> get_platform_playback_driver();
