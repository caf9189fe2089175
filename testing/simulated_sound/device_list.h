/*
 * Holds the device records in one vector whose order matters: the first record of a type is what
 * get_default_device returns. Changes are made under the mutex, and the watcher's callbacks run
 * after it is released, so that a callback can ask the list for details. A new watcher first gets
 * the devices already present, reported as additions. Without a watcher the changes still take
 * effect, just unreported.
 */
#pragma once

/// A list of devices that come and go as the test says. Reports arrive on the test's thread.

#include <algorithm>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include <ko/device_list.h>

class simulated_device_list : public platform_device_list {
public:
    /// The first device of a type is its default one. A known device gets the new record.
    void plug_in(device_info device)
    {
        const device_event_kind kind = find(device.type, device.id) ? DEVICE_UPDATED : DEVICE_ADDED;
        // A copy of type and id, since the record is moved into the vector before the report needs
        // them.
        const std::pair key(device.type, device.id);
        {
            const std::lock_guard lock(mutex_);
            // The old record goes first, so a pair of type and id is listed at most once.
            std::erase_if(devices_, [&](const device_info& known) { return std::pair(known.type, known.id) == key; });
            devices_.push_back(std::move(device));
        }
        report(key.first, kind, key.second);
    }

    void plug_in(device_type type, const std::string& id)
    {
        plug_in({.name = "Name of " + id, .id = id, .type = type, .connected = true});
    }

    void pull_out(device_type type, const std::string& id)
    {
        {
            const std::lock_guard lock(mutex_);
            std::erase_if(devices_, [&](const device_info& known) { return known.type == type && known.id == id; });
        }
        // An id that wasn't listed is reported as removed too.
        report(type, DEVICE_REMOVED, id);
    }

    void make_default(device_type type, const std::string& id)
    {
        {
            const std::lock_guard lock(mutex_);
            const auto is_it = [&](const device_info& known) { return known.type == type && known.id == id; };
            // The others keep their order: C made default among A, B, C gives C, A, B.
            std::stable_partition(devices_.begin(), devices_.end(), is_it);
        }
        if (callbacks_.default_changed)
            callbacks_.default_changed(type, id);
    }

    device_error start_watching(device_list_callbacks callbacks) override
    {
        callbacks_ = std::move(callbacks);
        // Walks a copy, so the mutex is free while the callbacks run. They must be stored by now,
        // or nothing would be reported.
        for (const device_info& device : all())
            report(device.type, DEVICE_ADDED, device.id);
        return {};
    }
    void stop_watching() override { callbacks_ = {}; }

    device_error get_device_info(const std::string& id, device_type type, device_info* out) override
    {
        const std::lock_guard lock(mutex_);
        const device_info* device = find(type, id);
        // The record is copied out under the lock, because the pointer leads into the vector.
        if (!device)
            return {device_failure::NOT_FOUND, 0, "No such device"};
        *out = *device;
        return {};
    }

    std::string get_default_device(device_type type) override
    {
        for (const device_info& device : all())
            if (device.type == type)
                return device.id;
        // An empty id means that there is no device of that type.
        return {};
    }

private:
    std::vector<device_info> all()
    {
        const std::lock_guard lock(mutex_);
        return devices_;
    }

    const device_info* find(device_type type, const std::string& id) const
    {
        const auto found = std::ranges::find_if(
            devices_, [&](const device_info& device) { return device.type == type && device.id == id; });
        return found == devices_.end() ? nullptr : &*found;
    }

    void report(device_type type, device_event_kind kind, const std::string& id)
    {
        if (callbacks_.device_changed)
            callbacks_.device_changed(type, kind, id);
    }

    device_list_callbacks callbacks_;  ///< only the test's thread uses them
    std::mutex mutex_;                 ///< guards the devices
    std::vector<device_info> devices_;
};
