/// Cameras for tests.

#include "testing/simulated_cameras/simulated_cameras.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <utility>

#include "testing/simulated_cameras/clock_picture.h"
#include "testing/simulated_devices/test_picture.h"

// Plays cameras that a test can plug in, pull out, block, make fail or tick, while the code under
// test opens and reads them. All state lies under the system's one mutex, and a single condition
// variable wakes every waiter to check its own condition again. An open camera shares the device's
// record, so it outlasts a pull-out and then reports ENODEV. Pictures become due by tick() or, for
// a camera that runs by itself, by the passing of time, and next_picture() takes one per call. The
// system must outlive its open cameras, which refer to it.
class simulated_cameras::open_camera final : public camera {
public:
    open_camera(simulated_cameras* system, std::shared_ptr<known_camera> known)
        : system_(*system), device_(std::move(known))
    {
    }
    ~open_camera() override
    {
        // Must come before the lock, since stop() takes the same mutex. It also waits while the
        // device is blocked, and so does this destructor.
        stop();
        const std::lock_guard lock(system_.mutex_);
        system_.open_count_--;
    }

    std::vector<video_capability> capabilities() override
    {
        const std::lock_guard lock(system_.mutex_);
        return device_->settings.formats;
    }

    device_error start(const video_capability& format) override
    {
        std::unique_lock lock(system_.mutex_);
        wait_while_blocked(&lock);
        // Looked at only after the wait, because pulling a blocked camera out ends the block and
        // must then show as ENODEV.
        if (const int failure = device_->is_plugged_in ? device_->failure : ENODEV)
            return device_error_from_os(failure);
        if (std::ranges::count(device_->settings.formats, format) == 0)
            return {device_failure::NOT_USABLE, EINVAL, "No such format"};
        device_->format = format;
        // Ticks that were not yet fetched are dropped, so a new start does not deliver them.
        device_->pending_count = 0;
        is_running_ = true;
        return {};
    }

    device_error next_picture(std::span<const uint8_t>* out) override
    {
        std::unique_lock lock(system_.mutex_);
        // A function rather than a value, because the device can fail or be pulled out during the
        // wait. Being unplugged goes before a failure that was set.
        const auto failure = [&] { return device_->is_plugged_in ? device_->failure : ENODEV; };
        const auto can_go_on = [&] { return is_woken_ || device_->pending_count > 0 || failure(); };
        *out = {};
        if (device_->settings.runs_by_itself) {
            const std::chrono::nanoseconds interval = std::chrono::seconds(1);
            // False means that the whole interval passed without an event, and that is when the
            // next picture is due: after about 33 ms at 30 fps. The rate must not be zero, so the
            // camera must have been started.
            if (!system_.changed_.wait_for(lock, interval / device_->format.fps, can_go_on))
                device_->pending_count = 1;
        } else {
            system_.changed_.wait(lock, can_go_on);
        }
        // Failure goes first and leaves a wake pending.
        if (failure())
            return device_error_from_os(failure());
        // A wake gives no error and an empty picture, once. A picture that is due stays for the
        // next call.
        if (std::exchange(is_woken_, false))
            return {};

        device_->pending_count--;
        const video_capability& format = device_->format;
        // The bytes belong to this object, so the span handed out holds only until its next
        // picture.
        picture_ =
            make_test_picture(video_type_to_format_id(format.format), static_cast<uint32_t>(format.width),
                              static_cast<uint32_t>(format.height), device_->picture_count++ % TEST_PICTURE_NUMBERS);
        if (device_->settings.sees_clock) {
            const auto now = std::chrono::system_clock::now().time_since_epoch();
            // Draws in NV12 whatever the format says, so a camera that sees the clock should offer
            // only that.
            draw_clock_picture(picture_, format.width, format.height,
                               std::chrono::duration_cast<std::chrono::milliseconds>(now).count(),
                               device_->settings.sees_leaves);
        }
        *out = picture_;
        return {};
    }

    void stop() override
    {
        std::unique_lock lock(system_.mutex_);
        wait_while_blocked(&lock);
        // It may run for somebody else who has it open.
        if (std::exchange(is_running_, false))
            device_->format = {};
    }

    void wake() override
    {
        const std::lock_guard lock(system_.mutex_);
        // The flag stays until next_picture() takes it, so a wake that comes before the wait is
        // not lost.
        is_woken_ = true;
        system_.changed_.notify_all();
    }

private:
    void wait_while_blocked(std::unique_lock<std::mutex>* lock)
    {
        system_.changed_.wait(*lock, [&] { return !device_->is_blocked; });
    }

    simulated_cameras& system_;
    const std::shared_ptr<known_camera> device_;
    bool is_woken_ = false;  ///< under the system's mutex, like the next
    bool is_running_ = false;
    std::vector<uint8_t> picture_;
};

/// Under the mutex.
std::shared_ptr<simulated_cameras::known_camera> simulated_cameras::find(const std::string& id) const
{
    // Devices that were pulled out are not found, and of two with the same id the first one
    // plugged in is.
    const auto found = std::ranges::find_if(
        devices_, [&](const auto& device) { return device->settings.id == id && device->is_plugged_in; });
    return found == devices_.end() ? nullptr : *found;
}

void simulated_cameras::change(const std::string& id, const std::function<void(known_camera&)>& how)
{
    const std::lock_guard lock(mutex_);
    // `how` runs under the mutex, so it must not call the methods that take it. An unknown id
    // changes nothing.
    if (const std::shared_ptr<known_camera> found = find(id))
        how(*found);
    changed_.notify_all();
}

void simulated_cameras::plug_in(simulated_camera_settings settings)
{
    const std::lock_guard lock(mutex_);
    devices_.push_back(std::make_shared<known_camera>(std::move(settings)));
    list_changed_ = true;
    changed_.notify_all();
}

void simulated_cameras::pull_out(const std::string& id)
{
    const std::lock_guard lock(mutex_);
    if (const std::shared_ptr<known_camera> found = find(id)) {
        // Open cameras still share this record, so it is marked before it leaves the list. Ending
        // the block frees those who wait in open(), start() or stop().
        found->is_plugged_in = false;
        found->is_blocked = false;
        std::erase(devices_, found);
    }
    list_changed_ = true;
    changed_.notify_all();
}

void simulated_cameras::fail_with(const std::string& id, int os_errno)
{
    change(id, [&](known_camera& device) { device.failure = os_errno; });
}

void simulated_cameras::change_formats(const std::string& id, std::vector<video_capability> formats)
{
    // A running camera keeps its format; the new list counts from the next start().
    change(id, [&](known_camera& device) { device.settings.formats = std::move(formats); });
}

void simulated_cameras::block(const std::string& id, bool on)
{
    change(id, [&](known_camera& device) { device.is_blocked = on; });
}

bool simulated_cameras::keeps_waiting(const std::string& id) const
{
    const std::lock_guard lock(mutex_);
    const std::shared_ptr<known_camera> found = find(id);
    return found && found->keeps_waiting;
}

bool simulated_cameras::tick(const std::string& id)
{
    bool is_running = false;
    change(id, [&](known_camera& device) {
        // A rate above zero is the sign of a started device, as stop() empties the format. Ticks
        // add up: three of them make three pictures due, and none is added while stopped.
        is_running = device.format.fps > 0;
        device.pending_count += is_running;
    });
    return is_running;
}

int simulated_cameras::open_count() const
{
    const std::lock_guard lock(mutex_);
    return open_count_;
}

video_capability simulated_cameras::format(const std::string& id) const
{
    const std::lock_guard lock(mutex_);
    const std::shared_ptr<known_camera> found = find(id);
    return found ? found->format : video_capability{};
}

std::vector<device_info> simulated_cameras::list()
{
    const std::lock_guard lock(mutex_);
    std::vector<device_info> devices;
    for (const auto& device : devices_) {
        devices.push_back({.name = device->settings.name,
                           .id = device->settings.id,
                           .type = DEVICE_VIDEO_CAPTURE,
                           .connected = true});
    }
    return devices;
}

device_error simulated_cameras::open(const std::string& id, std::unique_ptr<camera>* out)
{
    std::unique_lock lock(mutex_);
    const std::shared_ptr<known_camera> found = find(id);
    if (!found)
        return device_error_from_os(ENODEV);
    // The condition also notes whether somebody is held up here, which a test reads through
    // keeps_waiting(). If the camera is pulled out meanwhile, opening still succeeds and start()
    // reports ENODEV.
    changed_.wait(lock, [&] {
        found->keeps_waiting = found->is_blocked;
        return !found->is_blocked;
    });
    open_count_++;
    *out = std::make_unique<open_camera>(this, found);
    return {};
}

bool simulated_cameras::wait_for_change()
{
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return list_changed_ || is_stopped_; });
    // A stop goes before a change of the list, which stays noted for the next wait. Several
    // changes before a wait count as one.
    if (std::exchange(is_stopped_, false))
        return false;
    list_changed_ = false;
    return true;
}

void simulated_cameras::stop_waiting()
{
    const std::lock_guard lock(mutex_);
    // Kept until a wait takes it, so stopping before the wait begins works too. Each stop ends one
    // wait.
    is_stopped_ = true;
    changed_.notify_all();
}
