#pragma once

/// Which devices an add-on has is decided when it is linked: those of the computer, or simulated ones.

#include <memory>

#include <ko/camera.h>
#include <ko/sound_system.h>

std::shared_ptr<sound_system> create_platform_sound();
std::shared_ptr<camera_system> create_platform_cameras();
