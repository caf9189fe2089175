#pragma once

/// The binding's device manager: it lists the audio and video devices and keeps the user's choice among them.

#include <memory>

#include <ko/device_manager.h>

struct device_manager_options {
    bool stateful_enumeration = false;
    bool use_virtual_video_driver = false;
};

bool has_device_manager();
/// None before it was created.
std::shared_ptr<device_manager_base> device_manager_handle();
/// A task. Does nothing when there is one: init() may run again before the first of these tasks does.
void create_device_manager(const device_manager_options& options);
