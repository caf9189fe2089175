#pragma once

/// The audio drivers of a call, from the devices up to what the media framework's audio device opens.

#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include <ko/device_manager.h>
#include <ko/mic_speaker_stats.h>
#include <ko/platform_drivers.h>
#include <ko/sound_system.h>
#include <pj/sync.h>

/// Both directions of one driver, on the devices that are selected.
class audio_device_facade;

/// Builds the drivers when somebody asks for them, and shares them as long as anybody holds them.
class audio_chain {
public:
    audio_chain(std::shared_ptr<sound_system> system, std::shared_ptr<device_manager_base> manager);

    std::shared_ptr<platform_capture_driver> capture_driver();
    std::shared_ptr<platform_playback_driver> playback_driver();
    /// For the device manager: the application has chosen others.
    int32_t select_devices(const std::string& capture_id, const std::string& render_id);

    /// Of the newest drivers, also when they are gone; none before the first ones, and after release_stats().
    std::shared_ptr<mic_speaker_stats> stats();
    void release_stats();

private:
    std::shared_ptr<audio_device_facade> audio_chain_factory();

    const std::shared_ptr<sound_system> system_;
    const std::shared_ptr<device_manager_base> manager_;
    std::mutex audio_chain_mutex_;
    std::weak_ptr<audio_device_facade> audio_chain_handle_ PJ_GUARDED_BY(audio_chain_mutex_);
    std::shared_ptr<mic_speaker_stats> audio_stats_handle_ PJ_GUARDED_BY(audio_chain_mutex_);
};
