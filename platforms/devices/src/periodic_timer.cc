/// Calls a function again and again, on a thread of its own.

#include <ko/periodic_timer.h>

#include <utility>

#include <ko/thread.h>

// Calls the callback from its own thread, first after the initial delay and then once per period,
// until the destructor wakes the thread and joins it.
periodic_timer::periodic_timer(std::function<void()> callback, std::chrono::milliseconds period,
                               std::chrono::milliseconds initial_delay)
    : callback_(std::move(callback)),
      period_(period),
      thread_(ko_thread_start([this, first = pj_time_limit(initial_delay)] { run(first); }))
{
}

periodic_timer::~periodic_timer()
{
    {
        const std::lock_guard lock(mutex_);
        is_over_ = true;
    }
    changed_.notify_all();
    if (thread_.joinable())
        thread_.join();
}

void periodic_timer::run(pj_time_limit next)
{
    ko_thread_register_if_needed("device_timer");
    std::unique_lock lock(mutex_);
    while (!pj_wait(changed_, lock, next, [this] { return is_over_; })) {
        // Set before the call, so the time the callback takes counts towards the period.
        next = pj_time_limit(period_);
        // The destructor can set is_over_ during a call, and then waits for its end.
        lock.unlock();
        callback_();
        lock.lock();
    }
}
