/// Where the media framework's devices find the device manager.

#include <utility>

#include <ko/device_manager.h>

namespace {

/// Never destroyed: threads of devices run until the process is gone.
platform_device_manager_factory& manager_factory()
{
    static auto* const factory = new platform_device_manager_factory;
    return *factory;
}

}  // namespace

void set_platform_device_manager_factory(platform_device_manager_factory factory)
{
    manager_factory() = std::move(factory);
}

std::shared_ptr<device_manager_base> get_platform_device_manager()
{
    return manager_factory() ? manager_factory()() : nullptr;
}
