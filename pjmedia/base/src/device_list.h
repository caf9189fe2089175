#pragma once

/// The drivers of a registry of devices, and the global ids that it gives their devices. It has no lock, like the
/// registries.

#include <cstdint>
#include <memory>
#include <span>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>

/// Calls an operation of the driver whose stream that is. PJ_EBUG when it has none.
template <class Stream, class Op, class... Params, class... Args>
pj_status_t call_driver(Stream* stream, pj_status_t (*Op::*operation)(Stream*, Params...), Args... args)
{
    if (!stream || !stream->op || !(stream->op->*operation))
        return pj_invalid_arg(PJ_EBUG);
    return (stream->op->*operation)(stream, args...);
}

/// `Defaults` holds a driver's default devices: `add(info, index)` takes note of one and tells whether all are known.
template <class Factory, class Info, class Defaults, size_t MAX_DRIVERS, size_t MAX_DEVICES>
class device_list {
public:
    struct driver {
        Factory* factory = nullptr;  ///< none: it failed at a refresh
        char name[32] = {};
        uint32_t device_count = 0;  ///< those that have a global id
        uint32_t start_index = 0;   ///< global id of the first
        Defaults defaults{};        ///< numbers in the driver
    };

    /// What an id leads to.
    struct found_device {
        Factory* factory = nullptr;
        int32_t index = -1;  ///< in the driver
        int32_t id = -1;     ///< global
    };

    explicit constexpr device_list(const char* log_sender) : log_sender_(log_sender) {}

    std::span<const driver> drivers() const { return {drivers_, driver_count_}; }
    uint32_t device_count() const { return device_count_; }

    /// Initialises the driver and gives it the next place. One that fails is destroyed and takes none; PJ_ETOOMANY
    /// leaves it to the caller.
    pj_status_t add(Factory* factory)
    {
        if (driver_count_ == MAX_DRIVERS)
            return PJ_ETOOMANY;
        if (const pj_status_t status = factory->op->init(factory)) {
            factory->op->destroy(factory);
            return status;
        }
        drivers_[driver_count_] = {.factory = factory};
        const pj_status_t status = list_devices(driver_count_);
        if (status == PJ_SUCCESS)
            driver_count_++;
        return status;
    }

    void destroy_all()
    {
        for (driver& each : std::span(drivers_, driver_count_)) {
            if (each.factory)
                each.factory->op->destroy(each.factory);
            each = {};
        }
        driver_count_ = device_count_ = 0;
    }

    /// `caller` is named in the log.
    bool need_refresh(const char* caller) const
    {
        for (const driver& each : drivers()) {
            if (each.factory && each.factory->op->need_refresh && each.factory->op->need_refresh(each.factory)) {
                PJ_LOG(3, log_sender_, "%s: driver %s(index %zu) needs to refresh device list.", caller, each.name,
                       static_cast<size_t>(&each - drivers_));
                return true;
            }
        }
        return false;
    }

    /// Gives all devices new ids. A driver that fails is destroyed, and its place stays empty.
    void refresh()
    {
        device_count_ = 0;
        for (uint32_t i = 0; i < driver_count_; i++) {
            const driver& each = drivers_[i];
            if (!each.factory)
                continue;
            if (each.factory->op->refresh) {
                if (const pj_status_t status = each.factory->op->refresh(each.factory))
                    PJ_PERROR(4, log_sender_, status, "Unable to refresh device list for %s", each.name);
            }
            list_devices(i);
        }
    }

    /// False for an id that no device has.
    bool find(int32_t id, found_device* out) const
    {
        if (id < 0 || static_cast<uint32_t>(id) >= device_count_)
            return false;
        const device& found = devices_[id];
        *out = {drivers_[found.driver].factory, static_cast<int32_t>(found.index), id};
        return true;
    }

    /// Drivers name devices by their own numbers. Negative ids stay.
    pj_status_t make_global(int32_t driver_index, int32_t* id) const
    {
        if (*id < 0)
            return PJ_SUCCESS;
        if (driver_index < 0 || static_cast<uint32_t>(driver_index) >= driver_count_)
            return pj_invalid_arg(PJ_EBUG);
        const driver& owner = drivers_[driver_index];
        if (static_cast<uint32_t>(*id) >= owner.device_count)
            return pj_invalid_arg(PJ_EBUG);
        *id += static_cast<int32_t>(owner.start_index);
        return PJ_SUCCESS;
    }

private:
    struct device {
        uint32_t driver = 0;
        uint32_t index = 0;  ///< in the driver
    };

    /// Gives a driver's devices their global ids, behind those of the drivers before it.
    pj_status_t list_devices(uint32_t driver_index)
    {
        driver& owner = drivers_[driver_index];
        uint32_t count = owner.factory->op->get_dev_count(owner.factory);
        const auto room = static_cast<uint32_t>(MAX_DEVICES - device_count_);
        if (count > room) {
            PJ_LOG(4, log_sender_, "%d device(s) cannot be registered because there are too many devices",
                   count - room);
            count = room;
        }
        if (const pj_status_t status = find_defaults(&owner, count)) {
            owner.factory->op->destroy(owner.factory);
            owner = {};
            return status;
        }

        owner.factory->driver_index = static_cast<int32_t>(driver_index);
        owner.start_index = device_count_;
        owner.device_count = count;
        for (uint32_t i = 0; i < count; i++)
            devices_[device_count_++] = {driver_index, i};
        return PJ_SUCCESS;
    }

    /// Names the driver, too.
    static pj_status_t find_defaults(driver* owner, uint32_t count)
    {
        owner->defaults = {};
        const auto info = std::make_unique<Info>();
        for (uint32_t i = 0; i < count; i++) {
            *info = {};
            if (const pj_status_t status = owner->factory->op->get_dev_info(owner->factory, i, info.get()))
                return status;
            if (!owner->name[0])
                pj_strncpy_status(owner->name, sizeof owner->name, info->driver);
            if (owner->defaults.add(*info, static_cast<int32_t>(i)))
                break;
        }
        return PJ_SUCCESS;
    }

    const char* log_sender_;
    uint32_t driver_count_ = 0;
    driver drivers_[MAX_DRIVERS];
    uint32_t device_count_ = 0;
    device devices_[MAX_DEVICES];  ///< by global id
};
