/// Applications get the computer's own devices.

#include <ko/computer_cameras.h>
#include <ko/computer_sound.h>

#include "platform_devices.h"

std::shared_ptr<sound_system> create_platform_sound()
{
    return computer_sound_create();
}

std::shared_ptr<camera_system> create_platform_cameras()
{
    return computer_cameras_create();
}
