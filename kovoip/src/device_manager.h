#pragma once

/// The binding's device manager: it lists the audio and video devices and keeps the user's choice among them.

#include <memory>

#include <ko/camera_stats.h>
#include <ko/device_manager.h>
#include <ko/mic_speaker_stats.h>

struct device_manager_options {
    bool stateful_enumeration = false;  ///< without effect: the lists are always kept
    bool use_virtual_video_driver = false;
};

/// The media framework gets this platform's devices. Before voip_init().
void register_device_drivers();

bool has_device_manager();
/// None before it was created.
std::shared_ptr<device_manager_base> device_manager_handle();
/// A task. Does nothing when there is one: init() may run again before the first of these tasks does.
void create_device_manager(const device_manager_options& options);

// ---- what happened to the devices of the call: none when it used no such device, and after the call ----

std::shared_ptr<mic_speaker_stats> audio_stats_handle();
std::shared_ptr<camera_stats> camera_stats_handle();
void release_device_stats();
