#pragma once

/// Sound from a microphone and to a speaker, in frames of a fixed size.
///
/// Drivers are stacked: one stands on the devices, others add statistics and watch it.

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include <ko/device_issues.h>

struct audio_format {
    uint32_t channel_count = 1;
    uint32_t bits_per_sample = 16;
    uint32_t clock_rate = 0;
    uint32_t samples_per_frame = 0;  ///< of each channel

    uint32_t block_size() const
    {
        return channel_count * bits_per_sample / 8;
    }  ///< bytes of one sample of all channels
    uint32_t frame_bytes() const { return block_size() * samples_per_frame; }
    uint32_t frame_msec() const { return clock_rate ? samples_per_frame * 1000 / clock_rate : 0; }

    bool operator==(const audio_format&) const = default;
};

/// Takes a frame from the microphone, or fills one for the speaker. Negative: it did not. Called on the driver's
/// threads; it must not call the driver.
using audio_frame_callback = std::function<int32_t(void* frame, const audio_format& format)>;

enum audio_driver_state : int32_t {
    kAudioDriverUninitialized = 0,
    kAudioDriverInitialized = 1,
    kAudioDriverRunning = 2,
    kAudioDriverFailed = 3,  ///< the device failed while it ran; it can be started again
};

enum audio_effect : int32_t {
    AUDIO_EFFECT_NOISE_SUPPRESSION = 0,
    AUDIO_EFFECT_ECHO_CANCELLATION = 1,
    AUDIO_EFFECT_GAIN_CONTROL = 2,
};

/// Each operation returns a device_issue. Initialise a direction once, then start and stop it as often as needed.
class audio_driver {
public:
    virtual ~audio_driver() = default;

    virtual int32_t init_capture(const std::string& id, const audio_format& format, audio_frame_callback sink) = 0;
    virtual int32_t init_render(const std::string& id, const audio_format& format, audio_frame_callback source) = 0;
    virtual int32_t start_capture() = 0;
    virtual int32_t stop_capture() = 0;
    virtual int32_t start_render() = 0;
    virtual int32_t stop_render() = 0;
    /// What runs goes on with the new devices.
    virtual int32_t select_devices(const std::string& capture_id, const std::string& render_id) = 0;
    /// True when the microphone itself applies the effect.
    virtual bool has_builtin_effect(audio_effect effect) = 0;
    virtual audio_driver_state get_capture_state() = 0;
    virtual audio_driver_state get_render_state() = 0;
};
