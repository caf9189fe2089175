#pragma once

/// The record of one microphone, speaker or camera.

#include <cstdint>
#include <string>

enum device_type : int32_t {
    DEVICE_AUDIO_CAPTURE = 0,
    DEVICE_AUDIO_PLAYBACK = 1,
    DEVICE_VIDEO_CAPTURE = 2,
    DEVICE_NONE = 3,
};

enum device_event_kind : int32_t {
    DEVICE_ADDED = 0,
    DEVICE_REMOVED = 1,
    DEVICE_UPDATED = 2,  ///< it changed, or it is the new default device
};

/// Names and ids are UTF-8, handed on as the platform gives them.
struct device_info {
    std::string name;
    std::string id;  ///< under which drivers open it
    device_type type = DEVICE_NONE;
    bool connected = false;
    bool is_default = false;
    bool is_selected = false;  ///< the application's choice
    int32_t weight = 100;      ///< 0 for sound over Bluetooth
    int32_t panel = 0;         ///< where the camera sits: 1 front, 2 back, 3 top, 4 bottom, 5 left, 6 right

    bool operator==(const device_info&) const = default;
};
