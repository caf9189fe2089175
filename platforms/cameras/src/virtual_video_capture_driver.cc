/// Cameras that the host application drives.

#include <ko/virtual_video_capture_driver.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <utility>

#include <ko/device_issues.h>
#include <pj/log.h>

#include "offered_capabilities.h"

namespace {

using adapter_type = virtual_video_capture_driver_electron_adapter;

/// Never destroyed: threads of devices run until the process is gone.
virtual_video_driver_factory& driver_factory()
{
    static auto* const factory = new virtual_video_driver_factory;
    return *factory;
}

/// What all adapters share. The mutex guards it, and is held while the drivers work and the consumers are told.
struct shared_choice {
    std::mutex mutex;
    std::string device_id;
    std::vector<video_capability> capabilities;
    video_capability current;
    std::map<const adapter_type*, video_capability_consumer> consumers;
    int adapter_count = 0;

    void set_device(const std::string& id)
    {
        device_id = id;
        capabilities = choose_offered_capabilities(get_video_capabilities(id));
    }
};

/// Never destroyed either.
shared_choice& choice()
{
    static auto* const instance = new shared_choice;
    return *instance;
}

}  // namespace

void set_virtual_video_driver_factory(virtual_video_driver_factory factory)
{
    driver_factory() = std::move(factory);
}

std::shared_ptr<virtual_video_capture_driver> create_virtual_video_driver(int32_t source)
{
    if (driver_factory())
        return driver_factory()(source);
    PJ_LOG(3, "virtual_video_capture_driver_base", "The virtual video driver factory is not registered");
    return nullptr;
}

adapter_type::virtual_video_capture_driver_electron_adapter(std::shared_ptr<video_capture_driver> inner,
                                                            const std::string& device_id)
    : inner_(std::move(inner))
{
    const std::lock_guard lock(choice().mutex);
    is_first_ = ++choice().adapter_count == 1;
    choice().set_device(device_id);
}

adapter_type::~virtual_video_capture_driver_electron_adapter()
{
    const std::lock_guard lock(choice().mutex);
    choice().consumers.erase(this);
    choice().adapter_count--;
}

/// Under the mutex.
void adapter_type::choose_capability()
{
    const std::vector<video_capability>& offered = choice().capabilities;
    const auto found = std::ranges::find(offered, wanted_);
    choice().current = found == offered.end() ? offered.front() : *found;
}

int32_t adapter_type::init(video_frame_callback callback, video_capability_consumer consumer,
                           const video_capability& wanted)
{
    const std::lock_guard lock(choice().mutex);
    if (const int32_t status = inner_->init(choice().device_id, std::move(callback)))
        return status;
    if (is_first_)
        wanted_ = wanted;
    choice().consumers[this] = std::move(consumer);
    choose_capability();
    return DEVICE_OKAY;
}

int32_t adapter_type::start()
{
    const std::lock_guard lock(choice().mutex);
    return inner_->start(choice().current);
}

int32_t adapter_type::stop()
{
    return inner_->stop();
}

camera_state adapter_type::get_state()
{
    return inner_->get_state();
}

int32_t adapter_type::update_request(const video_capability& wanted)
{
    const std::lock_guard lock(choice().mutex);
    if (is_first_)
        wanted_ = wanted;
    const video_capability before = choice().current;
    choose_capability();
    if (choice().current == before || inner_->get_state() == kCameraUninitialized)
        return DEVICE_OKAY;
    return inner_->select_camera(choice().device_id, choice().current);
}

video_capability adapter_type::get_current_capability()
{
    const std::lock_guard lock(choice().mutex);
    return choice().current;
}

void adapter_type::detach()
{
    const std::lock_guard lock(choice().mutex);
    choice().consumers.erase(this);
    inner_->stop();
}

int32_t electron_adapter_select_device(adapter_type* adapter, const std::string& device_id)
{
    const std::lock_guard lock(choice().mutex);
    choice().set_device(device_id);
    adapter->choose_capability();
    if (const int32_t status = adapter->inner_->select_camera(device_id, choice().current))
        return status;
    for (const auto& [each, consumer] : choice().consumers) {
        if (consumer)
            consumer(choice().current);
    }
    return DEVICE_OKAY;
}
