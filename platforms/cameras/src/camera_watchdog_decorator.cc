/// Watches the driver of a camera, and stands in for its pictures when it has none.

#include <ko/camera_decorators.h>

#include <ko/device_issues.h>
#include <ko/thread.h>

namespace {

constexpr std::chrono::milliseconds WATCH_PERIOD{2000};
constexpr std::chrono::milliseconds WATCH_DELAY{5000};
constexpr std::chrono::milliseconds FEED_PERIOD{500};

}  // namespace

camera_watchdog_decorator::camera_watchdog_decorator(std::shared_ptr<video_capture_driver> inner,
                                                     std::shared_ptr<device_manager_base> manager,
                                                     std::shared_ptr<camera_stats> stats)
    : inner_(std::move(inner)), manager_(std::move(manager)), stats_(std::move(stats))
{
}

/// The callbacks of timer and camera use this object.
camera_watchdog_decorator::~camera_watchdog_decorator()
{
    end_start();
    timer_.reset();
    inner_->stop();
}

/// Nothing for a success.
void camera_watchdog_decorator::report(int32_t status, device_issue_context context)
{
    manager_->report_device_issue(DEVICE_VIDEO_CAPTURE, device_id_, status, context);
}

int32_t camera_watchdog_decorator::init(const std::string& device_id, video_frame_callback callback)
{
    const std::lock_guard lock(mutex_);
    if (state_ != kCameraUninitialized)
        return DEVICE_ISSUE_NONE_OF_A_DEVICE;
    callback_ = std::move(callback);
    const auto count_and_pass_on = [this](std::span<const uint8_t> picture, const video_capability& format) {
        frames_seen_++;
        callback_(picture, format);
    };
    device_id_ = device_id;
    const int32_t status = inner_->init(device_id, count_and_pass_on);
    report(status, DEVICE_CONTEXT_START);
    state_ = kCameraInitialized;
    return status;
}

/// The camera was to run: it is watched from now on, or replaced by black pictures.
void camera_watchdog_decorator::follow_up(const outcome& start)
{
    if (start.status == DEVICE_OKAY) {
        state_ = kCameraRunning;
        timer_ = std::make_unique<periodic_timer>([this] { watch_frames(); }, WATCH_PERIOD, WATCH_DELAY);
        return;
    }
    state_ = kCameraFailed;
    report(start.status, start.context);
    timer_ = std::make_unique<periodic_timer>([this, start] { feed_black_frame(start); }, FEED_PERIOD, FEED_PERIOD);
}

/// Cameras take a second and more, and whoever calls holds the engine's mutexes: nobody waits for the result.
int32_t camera_watchdog_decorator::start(const video_capability& wanted)
{
    const std::lock_guard lock(mutex_);
    end_start();
    timer_.reset();
    starter_ = std::thread([this, wanted] {
        ko_thread_register_if_needed();
        follow_up({wanted, inner_->start(wanted), DEVICE_CONTEXT_START});
    });
    return DEVICE_OKAY;
}

void camera_watchdog_decorator::end_start()
{
    if (starter_.joinable())
        starter_.join();
}

int32_t camera_watchdog_decorator::stop()
{
    const std::lock_guard lock(mutex_);
    end_start();
    timer_.reset();
    report(inner_->stop(), DEVICE_CONTEXT_STOP);
    state_ = kCameraInitialized;
    return DEVICE_OKAY;
}

int32_t camera_watchdog_decorator::select_camera(const std::string& device_id, const video_capability& wanted)
{
    const std::lock_guard lock(mutex_);
    end_start();
    timer_.reset();
    device_id_ = device_id;
    int32_t status = inner_->select_camera(device_id, wanted);
    // A driver whose start failed stands still, and only changes the camera.
    if (state_ == kCameraFailed && status == DEVICE_OKAY && inner_->get_state() != kCameraRunning)
        status = inner_->start(wanted);

    if (state_ == kCameraRunning || state_ == kCameraFailed)
        follow_up({wanted, status, DEVICE_CONTEXT_SELECTION});
    else
        report(status, DEVICE_CONTEXT_SELECTION);
    return DEVICE_OKAY;
}

camera_state camera_watchdog_decorator::get_state()
{
    return inner_->get_state();
}

// ---- on the timer's thread ----

void camera_watchdog_decorator::watch_frames()
{
    if (frames_seen_.exchange(0) > 0)
        return;
    report(DEVICE_VIDEO_OTHER, DEVICE_CONTEXT_STREAMING);
    stats_->record_issue(DEVICE_VIDEO_OTHER);
}

void camera_watchdog_decorator::feed_black_frame(const outcome& failed_start)
{
    if (make_black_nv12_frame(&black_frame_, failed_start.wanted) == 0)
        callback_(black_frame_, failed_start.wanted);
    report(failed_start.status, failed_start.context);
}
