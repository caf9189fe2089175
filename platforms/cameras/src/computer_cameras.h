#pragma once

/// The cameras behind a kernel.

#include <ko/computer_cameras.h>

#include "v4l2_calls.h"

std::shared_ptr<camera_system> computer_cameras_create(v4l2_calls calls);
