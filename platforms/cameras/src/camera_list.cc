/// Watches which cameras there are.

#include <ko/camera_list.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>

#include <ko/thread.h>
#include <ko/video_capture_driver.h>
#include <pj/sync.h>
#include <pj/time_limit.h>

namespace {

// Turns the list of a camera system into events for the device manager. A watcher thread takes a
// list, compares it by id with the one before, reports the differences, and blocks until the
// system says that something may have changed. Queries are answered from the last list under the
// mutex, without asking the system. Starting waits a limited time for the first pass; stopping
// ends the thread and forgets the list.
constexpr std::chrono::milliseconds LONGEST_FIRST_LIST{2000};

// The result points into `devices`, and is valid only while that vector stays unchanged.
const device_info* find(const std::vector<device_info>& devices, const std::string& id)
{
    const auto found = std::ranges::find(devices, id, &device_info::id);
    return found == devices.end() ? nullptr : &*found;
}

class camera_list final : public platform_device_list {
public:
    explicit camera_list(std::shared_ptr<camera_system> cameras) : cameras_(std::move(cameras)) {}
    ~camera_list() override { stop_watching(); }

    device_error start_watching(device_list_callbacks callbacks) override;
    void stop_watching() override;
    device_error get_device_info(const std::string& id, device_type type, device_info* out) override;
    std::string get_default_device(device_type type) override;

private:
    void watch(const device_list_callbacks& callbacks);
    void report_changes(const device_list_callbacks& callbacks);

    const std::shared_ptr<camera_system> cameras_;
    std::thread watcher_;

    std::mutex mutex_;
    std::condition_variable listed_;
    bool is_listed_ PJ_GUARDED_BY(mutex_) = false;
    std::vector<device_info> known_ PJ_GUARDED_BY(mutex_);  ///< as it was reported last
};

device_error camera_list::start_watching(device_list_callbacks callbacks)
{
    // A second start replaces the first one: assigning to a std::thread that is still joinable
    // would terminate the process.
    stop_watching();
    watcher_ = ko_thread_start([this, callbacks = std::move(callbacks)] { watch(callbacks); });
    if (!watcher_.joinable())
        return device_error_from_os(EAGAIN);
    std::unique_lock lock(mutex_);
    const bool in_time =
        pj_wait(listed_, lock, pj_time_limit(LONGEST_FIRST_LIST), [&]() PJ_UNDER(mutex_) { return is_listed_; });
    // After a timeout the watcher goes on, and its reports still come; only the caller waits no
    // longer.
    return in_time ? device_error() : DEVICE_TIMED_OUT;
}

void camera_list::stop_watching()
{
    if (!watcher_.joinable())
        return;
    // Has to precede the join, for the thread may be blocked in wait_for_change(). If it is still
    // reporting, its next wait ends at once.
    cameras_->stop_waiting();
    watcher_.join();
    const std::lock_guard lock(mutex_);
    // A later start thus waits for a list of its own, and reports each camera as added again.
    is_listed_ = false;
    known_.clear();
}

void camera_list::watch(const device_list_callbacks& callbacks)
{
    ko_thread_register_if_needed("camera_list");
    do {
        report_changes(callbacks);
    } while (cameras_->wait_for_change());
}

void camera_list::report_changes(const device_list_callbacks& callbacks)
{
    const std::vector<device_info> now = cameras_->list();
    std::vector<device_info> before;
    {
        const std::lock_guard lock(mutex_);
        // The new list is in place, and the mutex free, before the callbacks run: one that calls
        // get_device_info() finds the new state and doesn't lock up.
        before = std::exchange(known_, now);
    }
    const auto report = [&](device_event_kind kind, const device_info& device) {
        callbacks.device_changed(DEVICE_VIDEO_CAPTURE, kind, device.id);
    };
    // With a and b before, and b and c now, a is removed and c added; b is updated only if its
    // description differs.
    for (const device_info& device : before) {
        if (find(now, device.id))
            continue;
        forget_video_capabilities(device.id);
        report(DEVICE_REMOVED, device);
    }
    for (const device_info& device : now) {
        const device_info* old = find(before, device.id);
        if (!old)
            report(DEVICE_ADDED, device);
        else if (*old != device)
            report(DEVICE_UPDATED, device);
    }
    const std::lock_guard lock(mutex_);
    // Set after the reports, so that a start that returned in time has already announced the first
    // cameras.
    is_listed_ = true;
    listed_.notify_all();
}

device_error camera_list::get_device_info(const std::string& id, device_type type, device_info* out)
{
    const std::lock_guard lock(mutex_);
    const device_info* found = type == DEVICE_VIDEO_CAPTURE ? find(known_, id) : nullptr;
    if (!found)
        return device_error_from_os(ENODEV);
    *out = *found;
    return {};
}

std::string camera_list::get_default_device(device_type type)
{
    const std::lock_guard lock(mutex_);
    return type == DEVICE_VIDEO_CAPTURE && !known_.empty() ? known_.front().id : std::string();
}

}  // namespace

std::shared_ptr<platform_device_list> camera_list_create(std::shared_ptr<camera_system> cameras)
{
    return std::make_shared<camera_list>(std::move(cameras));
}
