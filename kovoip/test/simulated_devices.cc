/// An add-on with this file has a camera that makes test pictures, and neither microphone nor speaker.

#include "platform_devices.h"

#include "testing/simulated_cameras/simulated_cameras.h"
#include "testing/simulated_sound/simulated_sound.h"

std::shared_ptr<sound_system> create_platform_sound()
{
    return std::make_shared<simulated_sound>();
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
