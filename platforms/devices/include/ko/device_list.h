#pragma once

/// The devices of this computer, as the platform knows them. The device manager stands on one list for microphones and
/// speakers, and one for cameras.

#include <functional>
#include <string>

#include <ko/device_info.h>
#include <ko/device_issues.h>

/// Called one at a time, on a thread of the list's own. There they may ask the list.
struct device_list_callbacks {
    std::function<void(device_type type, device_event_kind kind, const std::string& id)> device_changed;
    std::function<void(device_type type, const std::string& id)> default_changed;  ///< microphones and speakers
};

class platform_device_list {
public:
    virtual ~platform_device_list() = default;

    /// Reports the devices that exist as added, and from then on every change. Returns when the first ones were
    /// reported, at the latest after 2,000 ms. An error says why there are none yet; the list goes on trying.
    virtual device_error start_watching(device_list_callbacks callbacks) = 0;
    /// When it returns, no callback runs any more.
    virtual void stop_watching() = 0;

    /// Everything but whether it is the default or the selected one.
    virtual device_error get_device_info(const std::string& id, device_type type, device_info* out) = 0;
    /// Empty when there is none.
    virtual std::string get_default_device(device_type type) = 0;
};
