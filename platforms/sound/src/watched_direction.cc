/// Notices that a device is silent, stands in for it, and starts it anew.

#include "watched_direction.h"

#include <algorithm>
#include <utility>

using namespace std::chrono_literals;

static constexpr auto TICK = 100ms;
static constexpr auto FIRST_CHECK = 4000ms;
static constexpr auto CHECK_PERIOD = 2000ms;
/// A device that can't be started is reported after so many frames, again and again.
static constexpr int REPORT_PERIOD = 100;

// ---- the sink or source ----

watched_callback::watched_callback(const audio_format& format, audio_frame_callback callback)
    : format_(format), callback_(std::move(callback)), frame_(format.frame_bytes())
{
}

int32_t watched_callback::call_from_device(void* frame, const audio_format& format)
{
    const std::lock_guard lock(mutex_);
    has_called_ = is_fed_by_device_ = true;
    return callback_ ? callback_(frame, format) : -1;
}

bool watched_callback::feed()
{
    const std::lock_guard lock(mutex_);
    if (is_fed_by_device_ || !callback_)
        return false;
    std::fill(frame_.begin(), frame_.end(), uint8_t{0});
    callback_(frame_.data(), format_);
    return true;
}

bool watched_callback::take_calls()
{
    const std::lock_guard lock(mutex_);
    is_fed_by_device_ = has_called_;
    return std::exchange(has_called_, false);
}

bool watched_callback::is_fed_by_device()
{
    const std::lock_guard lock(mutex_);
    return is_fed_by_device_;
}

void watched_callback::forget_calls()
{
    const std::lock_guard lock(mutex_);
    has_called_ = is_fed_by_device_ = false;
}

void watched_callback::clear()
{
    const std::lock_guard lock(mutex_);
    callback_ = {};
}

// ---- one direction ----

watched_direction::watched_direction(device_type type, const driver_operations& operations,
                                     std::shared_ptr<audio_driver> inner, std::shared_ptr<device_manager_base> manager,
                                     std::shared_ptr<mic_speaker_stats> stats)
    : type_(type),
      operations_(operations),
      inner_(std::move(inner)),
      manager_(std::move(manager)),
      stats_(std::move(stats))
{
}

watched_direction::~watched_direction()
{
    if (is_started_)
        stop();
    end_watching();
    if (callback_)
        callback_->clear();
}

audio_frame_callback watched_direction::init(const std::string& id, const audio_format& format,
                                             audio_frame_callback callback)
{
    end_watching();
    if (callback_)
        callback_->clear();
    callback_ = std::make_shared<watched_callback>(format, std::move(callback));
    id_ = id;
    frame_msec_ = std::max(format.frame_msec(), 1u);
    is_started_ = was_silent_ = false;
    return
        [watched = callback_](void* frame, const audio_format& its) { return watched->call_from_device(frame, its); };
}

/// The device opens on the timer's thread: the other direction doesn't wait for one that takes its time.
void watched_direction::start()
{
    end_watching();
    is_started_ = callback_ != nullptr;
    if (is_started_)
        watch(true);
}

void watched_direction::stop()
{
    end_watching();
    is_started_ = false;
    report(device_issue_for_device((*inner_.*operations_.stop)(), type_), DEVICE_CONTEXT_STOP);
}

void watched_direction::go_on(const std::string& id, int32_t result)
{
    id_ = id;
    was_silent_ = false;
    if (!is_started_)
        return;
    const int32_t issue = device_issue_for_device(result, type_);
    if (issue)
        feed(issue, DEVICE_CONTEXT_SELECTION);
    // A device that had failed is tried again, also when only the other direction got a new one.
    watch(!issue && state() != kAudioDriverRunning);
}

// ---- watching ----

void watched_direction::watch(bool shall_start)
{
    if (was_silent_)
        feed(DEVICE_OKAY, DEVICE_CONTEXT_STREAMING);
    // Counted from when the device is open: that alone may take longer.
    const auto first_check = was_silent_ ? CHECK_PERIOD : FIRST_CHECK;
    timer_.emplace(
        [this, shall_start, first_check, next_check = pj_time_limit(first_check)]() mutable {
            if (std::exchange(shall_start, false)) {
                start_driver();
                next_check = pj_time_limit(first_check);
            } else if (next_check.stretch() == 0ns) {
                check();
                next_check = pj_time_limit(CHECK_PERIOD);
            } else if (state() == kAudioDriverFailed && callback_->is_fed_by_device()) {
                restart_driver();  // until now it worked: many a sound server stands still for a moment
                next_check = pj_time_limit(CHECK_PERIOD);
            }
        },
        TICK, 0ms);
}

/// The timer ends first: it may start a feeder.
void watched_direction::end_watching()
{
    timer_.reset();
    feeder_.reset();
    issue_ = DEVICE_OKAY;
    if (callback_)
        callback_->forget_calls();
}

void watched_direction::feed(int32_t issue, device_issue_context context)
{
    if (feeder_ && issue == issue_)
        return;
    issue_ = issue;
    if (issue)
        callback_->forget_calls();  // they were those of the device before
    const std::chrono::milliseconds period(frame_msec_);
    feeder_.emplace(
        [this, issue, context, id = id_, callback = callback_, frames = 0]() mutable {
            if (!callback->feed())
                return;
            if (frames >= REPORT_PERIOD && issue && manager_) {
                manager_->report_device_issue(type_, id, issue, context);
                frames = 0;
            }
            frames++;
        },
        period, period);
}

void watched_direction::start_driver()
{
    const int32_t issue = device_issue_for_device((*inner_.*operations_.start)(), type_);
    if (issue || feeder_)
        feed(issue, DEVICE_CONTEXT_START);
}

/// There is silence until the device has something to say again.
void watched_direction::restart_driver()
{
    callback_->forget_calls();
    feed(issue_, DEVICE_CONTEXT_STREAMING);
    (*inner_.*operations_.stop)();
    start_driver();
}

void watched_direction::check()
{
    was_silent_ = !callback_->take_calls();
    if (!was_silent_) {
        feeder_.reset();
        return;
    }
    if (!issue_) {
        const int32_t silent = device_issue_for_device(DEVICE_AUDIO_OTHER, type_);
        report(silent, DEVICE_CONTEXT_STREAMING);
        if (stats_)
            stats_->record_issue(silent);
    }
    restart_driver();
}

void watched_direction::report(int32_t issue, device_issue_context context)
{
    if (issue && manager_)
        manager_->report_device_issue(type_, id_, issue, context);
}
