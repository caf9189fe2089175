/// Where the media framework's audio device finds the drivers of this platform.

#include <ko/platform_drivers.h>

#include <utility>

namespace {

struct driver_factories {
    platform_capture_driver_factory capture;
    platform_playback_driver_factory playback;
};

/// Never destroyed: threads of devices run until the process is gone.
driver_factories& factories()
{
    static auto* const slots = new driver_factories;
    return *slots;
}

}  // namespace

void set_platform_capture_driver_factory(platform_capture_driver_factory factory)
{
    factories().capture = std::move(factory);
}

void set_platform_playback_driver_factory(platform_playback_driver_factory factory)
{
    factories().playback = std::move(factory);
}

std::shared_ptr<platform_capture_driver> get_platform_capture_driver()
{
    return factories().capture ? factories().capture() : nullptr;
}

std::shared_ptr<platform_playback_driver> get_platform_playback_driver()
{
    return factories().playback ? factories().playback() : nullptr;
}
