#pragma once

/// Changes and problems of devices, on their way to script.

#include <cstdint>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include <ko/device_info.h>

#include "js_channel.h"

struct device_change_event {
    device_type type = DEVICE_NONE;
    device_event_kind kind = DEVICE_ADDED;
    std::string id;
};

/// Knows which devices there are: a later callback hears of them, too.
class device_change_channel : public js_channel<device_change_event> {
public:
    /// Any thread.
    void post(const device_change_event& event);
    /// In the place of all that waits, the devices that are there come as added ones.
    void tell_anew();

private:
    std::mutex order_mutex_;  ///< guards the next one, and is held while a change is queued
    std::set<std::pair<device_type, std::string>> there_;
};

struct device_status_event {
    device_type type = DEVICE_NONE;
    std::string id;
    int32_t status = 0;   ///< device_issue
    int32_t context = 0;  ///< device_issue_context
};

/// Keeps the newest problem of each type of device until script can be told.
class device_status_channel : public js_callback_channel {
public:
    /// Any thread.
    void post(const device_status_event& event);
    std::vector<device_status_event> take_all();

private:
    std::map<device_type, device_status_event> newest_;  ///< guarded by the channel's mutex
};

// ---- for the device manager; any thread ----

void on_device_changed(device_type type, device_event_kind kind, const std::string& id);
void on_device_status(device_type type, const std::string& id, int32_t status, int32_t context);

// ---- on the JavaScript thread ----

void flush_device_event(uv_async_t* handle);
/// Problems are told during a call, and only those of the devices that are selected.
void flush_device_status_event(uv_async_t* handle);
