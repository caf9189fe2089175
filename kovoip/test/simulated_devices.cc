/// An add-on with this file has a camera that makes test pictures, a microphone that hears a tone, and a speaker.

#include <cmath>
#include <numbers>

#include "platform_devices.h"

#include "testing/simulated_cameras/simulated_cameras.h"
#include "testing/simulated_sound/simulated_sound.h"

std::shared_ptr<sound_system> create_platform_sound()
{
    auto sound = std::make_shared<simulated_sound>();
    sound->microphone = [](std::span<int16_t> samples, const audio_format& format) {
        constexpr uint32_t FREQUENCY = 500;  // whole waves in each frame
        for (size_t i = 0; i < samples.size(); i++)
            samples[i] = static_cast<int16_t>(
                8000 * std::sin(2 * std::numbers::pi * FREQUENCY * static_cast<double>(i) / format.clock_rate));
    };
    sound->list->plug_in(DEVICE_AUDIO_CAPTURE, "microphone");
    sound->list->plug_in(DEVICE_AUDIO_PLAYBACK, "speaker");
    sound->run_by_itself();
    return sound;
}

std::shared_ptr<camera_system> create_platform_cameras()
{
    auto cameras = std::make_shared<simulated_cameras>();
    cameras->plug_in({.id = "camera",
                      .name = "Kamera für Tests",
                      .formats = {{640, 480, 30, VIDEO_TYPE_NV12}},
                      .runs_by_itself = true});
    return cameras;
}
