#pragma once

/// The cameras of this computer, through the kernel's video interface.

#include <memory>

#include <ko/camera.h>

std::shared_ptr<camera_system> computer_cameras_create();
