#pragma once

/// The cameras as the device manager sees them.

#include <memory>

#include <ko/camera.h>
#include <ko/device_list.h>

std::shared_ptr<platform_device_list> camera_list_create(std::shared_ptr<camera_system> cameras);
