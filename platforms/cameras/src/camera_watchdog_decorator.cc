/// Watches the driver of a camera, and stands in for its pictures when it has none.

#include <ko/camera_decorators.h>
#include <pj/sync.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <utility>

#include <ko/device_issues.h>
#include <ko/thread.h>

namespace {

// Answers start, stop and switch at once, and leaves the slow work to a thread. The decorator only
// records a wish in its worker; the worker's detached thread carries out the newest wish on the
// real driver, so that quick changes merge into one. Meanwhile a timer repeats the report of a
// failure, notices a silent camera, and sends black pictures. Both kinds of pictures pass through
// hand_over(), which drops what doesn't fit the format shown now. The thread shares ownership of
// the worker, which therefore lives until the driver has been stopped.
constexpr std::chrono::milliseconds TICK{500};

// Ticks without a picture

constexpr int BLACK_AFTER = 2;
constexpr int SILENT_AFTER = 10;
// Silence is reported again every 4 ticks of 500 ms, so every 2 seconds.
constexpr int SILENT_PERIOD = 4;

}  // namespace

/// The driver with a thread that works for it. Cameras need seconds, and whoever starts and stops them holds the
/// engine's mutexes: the thread gets to know what is wanted, and outlives the decorator for as long as the driver
/// needs.
class camera_watchdog_decorator::worker : public std::enable_shared_from_this<worker> {
public:
    worker(std::shared_ptr<video_capture_driver> driver, std::shared_ptr<device_manager_base> manager,
           std::shared_ptr<camera_stats> stats)
        : driver_(std::move(driver)), manager_(std::move(manager)), stats_(std::move(stats))
    {
    }

    // ---- the decorator's operations; none waits for the camera ----

    int32_t init(const std::string& device_id, video_frame_callback callback);
    void start(const video_capability& format);
    /// No callback runs any more when these return.
    void stop();
    void finish();
    void select_camera(const std::string& device_id, const video_capability& format);
    camera_state state();

    /// The timer's thread: sees to it that there are pictures.
    void look();

private:
    // What was asked for last. `runs`, the device and the format last until they are changed;
    // `stops` and `selects` are orders for one time, which run() clears as it copies them.
    struct wish {
        bool runs = false;
        bool stops = false;    ///< first
        bool selects = false;  ///< it has another camera, or the same one was plugged in again
        std::string device_id;
        video_capability format;
        device_issue_context context = DEVICE_CONTEXT_START;
    };

    void tell_thread() PJ_UNDER(mutex_);
    void run();
    int32_t carry_out(const wish& now);
    void report(const std::string& device_id, int32_t status, device_issue_context context);
    void show(const video_capability& format);
    void take(std::span<const uint8_t> picture, const video_capability& format);
    void hand_over(std::span<const uint8_t> picture, const video_capability& format);

    const std::shared_ptr<video_capture_driver> driver_;
    const std::shared_ptr<device_manager_base> manager_;
    const std::shared_ptr<camera_stats> stats_;
    std::atomic<int> ticks_without_pictures_{0};

    // Not held together with callback_mutex_, nor while the driver, the manager or the callback is
    // called. That keeps the decorator's operations from waiting for the camera, and the two
    // mutexes need no order.
    std::mutex mutex_;
    std::condition_variable changed_;
    wish wish_ PJ_GUARDED_BY(mutex_);
    bool has_news_ PJ_GUARDED_BY(mutex_) = false;
    bool has_thread_ PJ_GUARDED_BY(mutex_) = false;
    bool is_over_ PJ_GUARDED_BY(mutex_) = false;
    camera_state state_ PJ_GUARDED_BY(mutex_) = kCameraUninitialized;
    int32_t status_ PJ_GUARDED_BY(mutex_) = DEVICE_OKAY;  ///< why the wish brought no pictures

    std::mutex callback_mutex_;  ///< held while the callback runs
    video_frame_callback callback_ PJ_GUARDED_BY(callback_mutex_);
    video_capability shown_ PJ_GUARDED_BY(callback_mutex_);  ///< without a size: none

    std::string driver_device_id_;  ///< the thread's, as the next one
    video_capability started_format_;
    std::vector<uint8_t> black_frame_;  ///< the timer's
};

/// Nothing for a success.
void camera_watchdog_decorator::worker::report(const std::string& device_id, int32_t status,
                                               device_issue_context context)
{
    manager_->report_device_issue(DEVICE_VIDEO_CAPTURE, device_id, status, context);
}

int32_t camera_watchdog_decorator::worker::init(const std::string& device_id, video_frame_callback callback)
{
    {
        const std::lock_guard lock(mutex_);
        // The state changes before the driver is asked, so a second init() is turned away even
        // while the first one runs, or after it failed.
        if (state_ != kCameraUninitialized)
            return DEVICE_ISSUE_NONE_OF_A_DEVICE;
        wish_.device_id = driver_device_id_ = device_id;
        state_ = kCameraInitialized;
    }
    {
        const std::lock_guard lock(callback_mutex_);
        callback_ = std::move(callback);
    }
    // Captures a plain `this`: with a shared pointer, the worker and the driver that it owns could
    // keep each other alive.
    const int32_t status =
        driver_->init(device_id, [this](auto picture, const auto& format) { take(picture, format); });
    report(device_id, status, DEVICE_CONTEXT_START);
    return status;
}

void camera_watchdog_decorator::worker::start(const video_capability& format)
{
    // Before the thread hears of the wish, so that the first picture in the new format isn't
    // dropped.
    show(format);
    const std::lock_guard lock(mutex_);
    wish_.runs = true;
    wish_.format = format;
    wish_.context = DEVICE_CONTEXT_START;
    state_ = kCameraRunning;
    tell_thread();
}

void camera_watchdog_decorator::worker::stop()
{
    // Takes callback_mutex_, and so waits for a callback that runs; later pictures find no size
    // and are dropped. This is why stop() can return while the driver is still busy.
    show({});
    const std::lock_guard lock(mutex_);
    if (!std::exchange(wish_.runs, false))
        return;
    // Stays set if a start() follows before the thread looks: the camera is then really stopped
    // and started again.
    wish_.stops = true;
    state_ = kCameraInitialized;
    tell_thread();
}

void camera_watchdog_decorator::worker::finish()
{
    show({});
    const std::lock_guard lock(mutex_);
    // Needs no order to stop, since run() stops the driver on its way out.
    is_over_ = true;
    changed_.notify_all();
}

void camera_watchdog_decorator::worker::select_camera(const std::string& device_id, const video_capability& format)
{
    std::unique_lock lock(mutex_);
    const bool runs = wish_.runs;
    lock.unlock();
    // A camera that stands still must stay without a shown format, or its pictures would get
    // through. The mutex is free meanwhile, because show() may wait for a callback; the
    // decorator's own mutex keeps start() and stop() out.
    if (runs)
        show(format);
    lock.lock();
    wish_.selects = true;
    wish_.device_id = device_id;
    wish_.format = format;
    wish_.context = DEVICE_CONTEXT_SELECTION;
    tell_thread();
}

camera_state camera_watchdog_decorator::worker::state()
{
    const std::lock_guard lock(mutex_);
    return state_;
}

// ---- pictures ----

/// From now on pictures have that format.
void camera_watchdog_decorator::worker::show(const video_capability& format)
{
    const std::lock_guard lock(callback_mutex_);
    shown_ = format;
    // The new format gets the full time before black pictures or a report of silence.
    ticks_without_pictures_ = 0;
}

/// The camera's thread: it works.
void camera_watchdog_decorator::worker::take(std::span<const uint8_t> picture, const video_capability& format)
{
    ticks_without_pictures_ = 0;
    {
        const std::lock_guard lock(mutex_);
        // A start that failed for lack of time may still bring pictures; the first one ends the
        // repeated reports.
        status_ = DEVICE_OKAY;
    }
    hand_over(picture, format);
}

/// Those in an earlier format come from a camera that is being changed.
void camera_watchdog_decorator::worker::hand_over(std::span<const uint8_t> picture, const video_capability& format)
{
    // Also keeps the camera's thread and the timer from running the callback at once. The rate
    // isn't compared; after a change from 1280x720 to 640x480, late pictures of the larger size
    // end here.
    const std::lock_guard lock(callback_mutex_);
    if (shown_.width > 0 && format.width == shown_.width && format.height == shown_.height &&
        format.format == shown_.format)
        callback_(picture, format);
}

void camera_watchdog_decorator::worker::look()
{
    // The value before the increment counts: the first look after a picture sees 0, the third sees
    // 2 and sends black, the eleventh sees 10 and reports silence, as do those that see 14 and 18.
    const int ticks = ticks_without_pictures_++;
    std::unique_lock lock(mutex_);
    const int32_t status = status_;
    const wish now = wish_;
    lock.unlock();

    if (status != DEVICE_OKAY) {
        report(now.device_id, status, now.context);
    } else if (ticks >= SILENT_AFTER && (ticks - SILENT_AFTER) % SILENT_PERIOD == 0) {
        report(now.device_id, DEVICE_VIDEO_OTHER, DEVICE_CONTEXT_STREAMING);
        stats_->record_issue(DEVICE_VIDEO_OTHER);
    }
    // After a failure black comes at the next tick, without waiting for BLACK_AFTER. Formats that
    // make_black_frame() refuses get no picture at all.
    if ((status != DEVICE_OKAY || ticks >= BLACK_AFTER) && make_black_frame(&black_frame_, now.format) == 0)
        hand_over(black_frame_, now.format);
}

// ---- the thread ----

void camera_watchdog_decorator::worker::tell_thread()
{
    // The thread comes with the first wish. If it can't be started, the flag stays false and the
    // next wish tries again.
    if (!has_thread_)
        has_thread_ = ko_thread_start_detached([self = shared_from_this()] { self->run(); });
    has_news_ = true;
    // The failure of an earlier wish must not be reported for this one.
    status_ = DEVICE_OKAY;
    changed_.notify_all();
}

void camera_watchdog_decorator::worker::run()
{
    ko_thread_register_if_needed("camera_driver");
    std::unique_lock lock(mutex_);
    while (true) {
        // The flag keeps a wish that arrived during carry_out(), when nobody was waiting for the
        // notification.
        changed_.wait(lock, [this]() PJ_UNDER(mutex_) { return has_news_ || is_over_; });
        if (is_over_)
            break;
        has_news_ = false;
        const wish now = wish_;
        wish_.stops = wish_.selects = false;
        lock.unlock();
        const int32_t status = carry_out(now);
        report(driver_device_id_, status, now.context);
        lock.lock();
        // If a newer wish has come, this result is out of date, and would bring back the failure
        // that tell_thread() has just cleared.
        if (!has_news_)
            status_ = status;
    }
    // The driver's stop() waits for its callback, and take() needs this mutex: holding it here
    // could block both.
    lock.unlock();
    driver_->stop();
}

// Takes the driver from what it does now to what is wanted. If it runs at 1280x720 and 640x480 is
// asked for, it is stopped and started; with the same format and no orders nothing happens. The
// state is asked for anew at each step, because the step before may have changed it.
int32_t camera_watchdog_decorator::worker::carry_out(const wish& now)
{
    const auto is_running = [this] { return driver_->get_state() == kCameraRunning; };
    if (is_running() && now.stops)
        report(driver_device_id_, driver_->stop(), DEVICE_CONTEXT_STOP);
    if (now.selects) {
        driver_device_id_ = now.device_id;
        // A running driver goes on with the new camera in this format, so the check below finds
        // nothing left to do; one that stands still is started there if the wish says so.
        started_format_ = now.format;
        if (const int32_t status = driver_->select_camera(now.device_id, now.format))
            return status;
    }
    if (!now.runs || (is_running() && now.format == started_format_))
        return DEVICE_OKAY;
    if (is_running())
        report(driver_device_id_, driver_->stop(), DEVICE_CONTEXT_STOP);
    started_format_ = now.format;
    return driver_->start(now.format);
}

// ---- the decorator ----

camera_watchdog_decorator::camera_watchdog_decorator(std::shared_ptr<video_capture_driver> inner,
                                                     std::shared_ptr<device_manager_base> manager,
                                                     std::shared_ptr<camera_stats> stats)
    : worker_(std::make_shared<worker>(std::move(inner), std::move(manager), std::move(stats)))
{
}

camera_watchdog_decorator::~camera_watchdog_decorator()
{
    // The timer goes first, since its function reaches the worker through this decorator.
    timer_.reset();
    worker_->finish();
}

int32_t camera_watchdog_decorator::init(const std::string& device_id, video_frame_callback callback)
{
    return worker_->init(device_id, std::move(callback));
}

int32_t camera_watchdog_decorator::start(const video_capability& wanted)
{
    const std::lock_guard lock(mutex_);
    // The old timer goes before another one comes, for look() uses its black picture without a
    // lock.
    timer_.reset();
    worker_->start(wanted);
    timer_ = std::make_unique<periodic_timer>([this] { worker_->look(); }, TICK, TICK);
    return DEVICE_OKAY;
}

int32_t camera_watchdog_decorator::stop()
{
    const std::lock_guard lock(mutex_);
    timer_.reset();
    worker_->stop();
    return DEVICE_OKAY;
}

int32_t camera_watchdog_decorator::select_camera(const std::string& device_id, const video_capability& wanted)
{
    const std::lock_guard lock(mutex_);
    // The timer is left alone: it goes on for a running camera, and there is none for one that
    // stands still.
    worker_->select_camera(device_id, wanted);
    return DEVICE_OKAY;
}

// Tells what was asked for, not what the camera has reached: kCameraRunning right after start(),
// even while the camera is still being opened, and not kCameraFailed when it fails.
camera_state camera_watchdog_decorator::get_state()
{
    return worker_->state();
}
