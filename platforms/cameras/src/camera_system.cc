/// Which cameras this process has.

#include <ko/camera.h>

#include <utility>

namespace {

/// Never destroyed: cameras may run until the process is gone.
std::shared_ptr<camera_system>& slot()
{
    static auto& instance = *new std::shared_ptr<camera_system>;
    return instance;
}

}  // namespace

void set_camera_system(std::shared_ptr<camera_system> system)
{
    slot() = std::move(system);
}

std::shared_ptr<camera_system> get_camera_system()
{
    return slot();
}
