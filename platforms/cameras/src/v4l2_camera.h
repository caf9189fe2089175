#pragma once

/// One camera of the computer.

#include <memory>

#include <ko/camera.h>

#include "v4l2_calls.h"
#include "wake_event.h"

/// Takes the open node.
std::unique_ptr<camera> v4l2_camera_create(std::shared_ptr<const v4l2_calls> calls, file_descriptor node);
